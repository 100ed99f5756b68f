/**
 * Question dialogs of the main process. Each returns the chosen button's label in English, even if the dialog was shown
 * in another language.
 */
import { SIGN_IN_BY_LINK_TEXTS } from '../shared/account/sign-in.ts'
import type { UpdaterStatus } from '../shared/bridge.ts'
import { t } from '../shared/i18n/index.ts'
import { explainSystemError } from '../shared/store/index.ts'
import type { AppWindow, BoxOptions, Platform } from './platform/types.ts'

/**
 * A question recorded for tests. `buttons` and `answer` hold the untranslated labels, while
 * `message` is the text exactly as it was handed to `ask`.
 */
export interface AskedQuestion {
  message: string
  buttons: string[]
  answer: string
}

/**
 * Every dialog goes through `ask`, which returns a label, and the other public methods turn that
 * label into a result. They compare it with the string they put into `buttons`, so a label must be
 * changed in both places. Texts other than labels must be translated before they are passed in.
 */
export class QuestionDialogs {
  #platform: Platform
  /** Labels of the buttons that a test wants to press in the next dialogs, in order. */
  readonly preparedAnswers: string[] = []
  /**
   * Filled only while `QUORIX_TEST` is `1`, also for questions that were answered by a real
   * dialog.
   */
  readonly askedQuestions: AskedQuestion[] = []

  constructor(platform: Platform) {
    this.#platform = platform
  }

  async ask(window: AppWindow | null, options: BoxOptions): Promise<string> {
    const { message, buttons, cancelId } = options
    const testing = process.env.QUORIX_TEST === '1'
    const given = testing ? this.preparedAnswers.shift() : undefined
    if (given !== undefined) console.log(`[dialog] ${message} → ${given}`)
    // A prepared answer is used as it is, and no dialog appears. Otherwise the dialog decides, and
    // if its result matches no button, the cancel button's label counts, then the first label.
    const answer = given ?? (await this.#show(window, options)) ?? buttons[cancelId] ?? buttons[0]!
    if (testing) this.askedQuestions.push({ message, buttons, answer })
    return answer
  }

  async #show(window: AppWindow | null, options: BoxOptions) {
    // Translates a copy, so that `options.buttons` keeps the English labels that are needed below.
    const shown = { ...options, buttons: options.buttons.map((label) => t(label)) }
    // The window may have been closed by the time the question is asked. The dialog is then shown
    // without a parent window.
    const chosen = await this.#platform.dialogs.showMessageBox(
      window && !window.closed ? window : null,
      shown,
    )
    // The position links the translated labels to the English ones: 1 in `['Wait', 'Reload Tab']`
    // gives `Reload Tab`, whatever text was shown. A position without a button gives undefined,
    // which `ask` handles.
    return options.buttons[chosen]
  }

  askAfterCrash(window: AppWindow, title: string): Promise<'close' | 'reload'> {
    const detail = t('Your work is saved up to the moment the tab stopped. Your other tabs are fine.')
    return this.#askToReload('Close Tab', window, title, detail)
  }

  /** Asks what to do after a part of the window itself, such as its tab strip, has crashed several times. */
  askAfterRepeatedCrashes(window: AppWindow, title: string): Promise<'close' | 'reload'> {
    const detail = t('This part of the window stopped several times. Your files are fine.')
    return this.#askToReload('Close window', window, title, detail)
  }

  /**
   * `closeLabel` is both the second button and the value compared at the end, so the two callers
   * can word it differently. Cancelling counts as `Reload`, so closing takes an explicit choice.
   */
  async #askToReload(closeLabel: string, window: AppWindow, title: string, detail: string) {
    const answer = await this.ask(window, {
      type: 'error',
      message: t('“{title}” crashed.', { title }),
      detail,
      buttons: ['Reload', closeLabel],
      defaultId: 0,
      cancelId: 0,
    })
    return answer === closeLabel ? 'close' : 'reload'
  }

  /**
   * Waiting is both the default and the result of cancelling, so the page is reloaded only if that
   * button is chosen. The signal is passed on to the platform's dialog along with the other
   * options.
   */
  async askAboutUnresponsivePage(
    window: AppWindow,
    title: string,
    signal: AbortSignal,
  ): Promise<'reload' | 'wait'> {
    const answer = await this.ask(window, {
      type: 'warning',
      message: t('“{title}” isn’t responding.', { title }),
      detail: t('You can wait for it or reload the tab. Changes from the last few seconds may not be saved.'),
      buttons: ['Wait', 'Reload Tab'],
      defaultId: 0,
      cancelId: 0,
      signal,
    })
    return answer === 'Reload Tab' ? 'reload' : 'wait'
  }

  /** Shows the result of a check for updates. Returns true if the user wants to restart with the new version now. */
  async showUpdateStatus(window: AppWindow | null, { state, current }: UpdaterStatus): Promise<boolean> {
    const name = 'Mirelo'
    // Shared by the two dialogs that only inform. Their answer is ignored.
    const ok = { buttons: ['OK'], defaultId: 0, cancelId: 0 }
    if (state.kind === 'upToDate') {
      const detail = t('{name} {version} is the latest version.', { name, version: current })
      await this.ask(window, { type: 'info', message: t('You’re up to date'), detail, ...ok })
    } else if (state.kind === 'error') {
      const detail = `${t('Check your internet connection and try again.')}\n\n${state.message}`
      await this.ask(window, { type: 'warning', message: t('Couldn’t check for updates'), detail, ...ok })
    } else if (state.kind === 'ready') {
      // `state.version` is the version that is ready, whereas the message for an up-to-date app
      // shows `current`, the running one.
      const answer = await this.ask(window, {
        type: 'info',
        message: t('{name} {version} is ready to install', { name, version: state.version }),
        detail: t('Restart to update now, or it installs the next time you quit.'),
        buttons: ['Restart to Update', 'Later'],
        defaultId: 0,
        cancelId: 1,
      })
      return answer === 'Restart to Update'
    }
    // Reached after the two informing dialogs, and also for any other state, which shows no dialog
    // at all.
    return false
  }

  async confirmSignInByLink(window: AppWindow | null): Promise<boolean> {
    // `action` stays untranslated here because `#show` translates button labels itself. The same
    // constant is compared below, so new wording in the shared texts can't break the check.
    const { title, detail, action } = SIGN_IN_BY_LINK_TEXTS
    const answer = await this.ask(window, {
      type: 'info',
      message: t(title),
      detail: t(detail),
      buttons: [action, 'Cancel'],
      defaultId: 0,
      cancelId: 1,
    })
    return answer === action
  }

  async confirmOfflineLogOut(window: AppWindow | null, server: string): Promise<boolean> {
    // `Cancel` is the default here as well as the cancel button, unlike in the other
    // confirmations, so logging out takes a deliberate choice. The message shows only the host and
    // any port of `server`, which must be an absolute URL, or `new URL` throws.
    const answer = await this.ask(window, {
      type: 'warning',
      message: t('Log out though {server} can’t be reached?', { server: new URL(server).host }),
      detail: t(
        'This account’s files stay on this computer, but open again only once you log in. Save local copies of what you need until then.',
      ),
      buttons: ['Log out', 'Cancel'],
      defaultId: 1,
      cancelId: 1,
    })
    return answer === 'Log out'
  }

  async confirmRestart(window: AppWindow): Promise<boolean> {
    // Only returns the decision. Saving and restarting are left to the caller.
    const answer = await this.ask(window, {
      type: 'info',
      message: t('Restart required'),
      detail: t('The change takes effect when the app restarts. Your files are saved first.'),
      buttons: ['Restart', 'Cancel'],
      defaultId: 0,
      cancelId: 1,
    })
    return answer === 'Restart'
  }

  async askAfterFailedSave(
    window: AppWindow,
    title: string,
    reason: string,
    action: 'close' | 'quit' | 'reload',
  ): Promise<'retry' | 'go' | 'cancel'> {
    // The label names what goes on without saving. It is kept in a variable because the answer is
    // compared with it below.
    const go = { close: 'Close Anyway', quit: 'Quit Anyway', reload: 'Reload Anyway' }[action]
    const answer = await this.ask(window, {
      type: 'warning',
      message: t('Your recent changes to “{title}” couldn’t be saved.', { title }),
      detail: t(explainSystemError(reason)),
      buttons: ['Try Again', go, 'Cancel'],
      defaultId: 0,
      cancelId: 2,
    })
    // `go` means to carry out the action despite the failed save. Whatever is neither of the first
    // two labels counts as `cancel`, which is also the dialog's cancel button.
    return answer === 'Try Again' ? 'retry' : answer === go ? 'go' : 'cancel'
  }

  /**
   * `isStillWorking` changes only the texts: if true, the changes are saved and just unfinished
   * files would be missing; if false, recent changes may be lost. The buttons and results are the
   * same, and cancelling means `wait`.
   */
  async askAfterSaveTimeout(
    window: AppWindow,
    title: string,
    action: 'close' | 'quit',
    isStillWorking: boolean,
    signal: AbortSignal,
  ): Promise<'go' | 'wait'> {
    const go = action === 'quit' ? 'Quit Anyway' : 'Close Tab'
    const answer = await this.ask(window, {
      type: 'warning',
      message: isStillWorking
        ? t('“{title}” is still exporting or adding files.', { title })
        : t('“{title}” isn’t responding.', { title }),
      detail: isStillWorking
        ? t('Your changes are saved. Files that aren’t finished will be missing.')
        : t('Changes from the last few seconds may not be saved.'),
      buttons: ['Wait', go],
      defaultId: 0,
      cancelId: 0,
      signal,
    })
    return answer === go ? 'go' : 'wait'
  }

  async askAfterStoreFailure(reason: string | null): Promise<'quit' | 'retry'> {
    const detail = t(
      'The part of Mirelo that saves your files stopped several times. Changes made since then may not be saved.',
    )
    // Belongs to no window, as the failure affects all files. Cancelling counts as `Try Again`, so
    // the app quits only on request. Without a reason, the general explanation stands alone.
    const answer = await this.ask(null, {
      type: 'error',
      message: t('Mirelo can’t save changes right now.'),
      detail: reason ? `${detail}\n\n${t(explainSystemError(reason))}` : detail,
      buttons: ['Try Again', 'Quit'],
      defaultId: 0,
      cancelId: 0,
    })
    return answer === 'Quit' ? 'quit' : 'retry'
  }

  async confirmQuitDuringUploads(count: number): Promise<boolean> {
    // False means that the app should stay open, which is also the result of cancelling.
    const answer = await this.ask(null, {
      type: 'warning',
      message: t('Files are still uploading'),
      detail: t('{n} uploads aren’t finished. They go on when you open Mirelo again.', { n: count }),
      buttons: ['Quit Anyway', 'Cancel'],
      defaultId: 0,
      cancelId: 1,
    })
    return answer === 'Quit Anyway'
  }

  async showFileError(window: AppWindow, message: string, detail: string) {
    // Only the label `OK` is translated on the way, so callers pass `message` and `detail` in the
    // user's language.
    await this.ask(window, { type: 'error', message, detail, buttons: ['OK'], defaultId: 0, cancelId: 0 })
  }
}
