/*
 * Turns the ID of a menu command into an action in one window. `runCommand` picks the page it
 * applies to, then tries the tab digits, the local copy, the table of commands run by this
 * process, the browser's editing commands and at last a message to the page. The first match wins,
 * so an ID in the table never reaches a page as a message. Callers don't wait for the work; a
 * promise that fails in the table ends in an error dialog or the log.
 */
import { findMenuCommand } from '../../shared/commands/menu.ts'
import { missingContentMessage } from '../../shared/export/loss-messages.ts'
import { LOCALES, t } from '../../shared/i18n/index.ts'
import { errorMessageForUsers } from '../../shared/store/index.ts'
import { HOME_TAB_ID } from '../../shared/tabs.ts'
import type { Troubleshooting } from '../help/troubleshooting.ts'
import type { Lifecycle } from '../lifecycle/lifecycle.ts'
import type { Platform, View } from '../platform/types.ts'
import type { Appearance } from '../settings/appearance.ts'
import type { GraphicsBackend } from '../settings/settings.ts'
import { createAndOpenFile, reopenLastClosedTab } from '../tabs/open-tabs.ts'
import type { TabManager } from '../tabs/tab-manager.ts'
import { importFilesAndShowErrors, saveLocalCopy, type TransferServices } from '../transfer/transfer.ts'
import type { Windows } from '../windows/windows.ts'

type Source = 'menu' | 'accelerator'

/**
 * Maps editing commands to the browser's built-in versions. These run in pages that don't handle the commands
 * themselves.
 */
const NATIVE_EDIT = {
  'edit.undo': 'undo',
  'edit.redo': 'redo',
  'edit.select-all': 'selectAll',
  'edit.delete': 'delete',
} as const
/**
 * Editing commands that Home applies to its files if the user chooses them from the menu. As keyboard shortcuts, they
 * apply to text.
 */
const HOME_EDIT = ['edit.select-all', 'edit.delete']

/**
 * Returns the ID of the next or previous tab. Home counts as the first tab, and the last tab is followed by Home again.
 */
function neighbourTab(tabs: TabManager, step: 1 | -1): string {
  const ids = [HOME_TAB_ID, ...tabs.state.tabs.map((tab) => tab.id)]
  // Adding the length keeps the sum from going negative, since `%` keeps the sign in JavaScript.
  // With Home and two tabs, a step back from Home gives (0 - 1 + 3) % 3 = 2, the last tab; a step
  // on from there gives (2 + 1 + 3) % 3 = 0, Home.
  return ids[(ids.indexOf(tabs.state.active) + step + ids.length) % ids.length]!
}

/** Returns the ID of the tab for a shortcut with a digit: 1 is the first tab after Home, 9 always the last one. */
const tabAtShortcut = (tabs: TabManager, digit: number) =>
  (digit === 9 ? tabs.state.tabs.at(-1) : tabs.state.tabs[digit - 1])?.id

export interface CommandNeeds extends TransferServices {
  platform: Platform
  look: Appearance
  windows: Windows
  lifecycle: Lifecycle
  troubleshooting: Troubleshooting
}

/**
 * `tabs` belongs to the window of the command, `target` is the page it applies to. Return the
 * promise of any asynchronous work: `runCommand` can only report failures of what it gets back.
 */
type Run = (tabs: TabManager, needs: CommandNeeds, target: View) => unknown

/**
 * Does nothing without an ID, as when the shortcut for tab 5 is used with three tabs open.
 */
const activateTab = (tabs: TabManager, id: string | undefined) =>
  id && tabs.dispatch({ type: 'activate', id, at: Date.now() })

const setBackendCommand = (name: GraphicsBackend): Run => {
  return (tabs, needs) => needs.troubleshooting.applyGraphicsBackend(tabs.ctl.win, name)
}

/**
 * One command for each language, with the same IDs that the application menu builds for its
 * language items.
 */
const languageCommands = LOCALES.map(({ id }): [string, Run] => [
  `app.language-${id}`,
  (_, needs) => needs.look.setLocale(id),
])

const COMMANDS: Record<string, Run> = {
  'file.new': (tabs) => createAndOpenFile(tabs).catch((error) => console.error('[tabs] new file:', error)),
  'file.new-social': (tabs) =>
    createAndOpenFile(tabs, { editorType: 'buzz' }).catch((error) =>
      console.error('[tabs] new file:', error),
    ),
  'file.new-tab': (tabs) => tabs.newTab(),
  'file.new-window': (tabs, needs) => needs.windows.openNewWindow(tabs.ctl),
  'file.open-file-browser': (tabs) => tabs.goHome(),
  'file.import': async (tabs, needs) => {
    const { files } = await importFilesAndShowErrors(needs, tabs, null)
    // Home shows the first of the imported files; if none came in, the page in front stays.
    if (files[0]) tabs.goHome(files[0].fileKey)
  },
  'file.open-link': (tabs) => tabs.showOpenLinkDialog(),
  'file.close-tab': (tabs) => {
    // Without a tab in front, Home is showing. The window then closes only if no tabs are open;
    // otherwise nothing happens, which matches `isCommandEnabled` in the menu.
    if (tabs.front) return tabs.saver.saveAndCloseActiveTab()
    return tabs.state.tabs.length === 0 ? tabs.ctl.requestClose() : undefined
  },
  'file.reopen-closed-tab': (tabs) => reopenLastClosedTab(tabs),
  'file.close-window': (tabs) => tabs.ctl.requestClose(),
  'app.theme-light': (_, needs) => needs.look.setTheme('light'),
  'app.theme-dark': (_, needs) => needs.look.setTheme('dark'),
  'app.theme-system': (_, needs) => needs.look.setTheme('system'),
  ...Object.fromEntries(languageCommands),
  'help.open-data-folder': (_, needs) => needs.platform.system.openPath(needs.store.workspace),
  'app.interface-scale-reset': (_, needs) => needs.look.setScale(0),
  'app.interface-scale-larger': (_, needs) => needs.look.stepScale(1),
  'app.interface-scale-smaller': (_, needs) => needs.look.stepScale(-1),
  'app.disable-hardware-acceleration': (tabs, needs) =>
    needs.troubleshooting.toggleAccelerationAndRestart(tabs.ctl.win),
  'app.graphics-backend-default': setBackendCommand('default'),
  'app.graphics-backend-webgl2': setBackendCommand('webgl2'),
  'app.reload-all-tabs': (_, needs) => {
    // Covers the tabs of all windows, not just the one in which the command was chosen.
    for (const window of needs.windows.controllers.values()) void window.tabs.saver.saveAndReloadAll()
  },
  'app.save-debug-info': (tabs, needs) => needs.troubleshooting.saveDebugInfo(tabs.ctl.win),
  'app.save-network-log': (tabs, needs) => needs.troubleshooting.recordNetworkLog(tabs.ctl.win),
  'app.performance-log': (tabs, needs) => needs.troubleshooting.togglePerformanceLog(tabs.ctl.win),
  'window.next-tab': (tabs) => activateTab(tabs, neighbourTab(tabs, 1)),
  'window.next-tab-alt': (tabs) => activateTab(tabs, neighbourTab(tabs, 1)),
  'window.previous-tab': (tabs) => activateTab(tabs, neighbourTab(tabs, -1)),
  'window.previous-tab-alt': (tabs) => activateTab(tabs, neighbourTab(tabs, -1)),
  'view.reload-tab': (tabs, _, target) => {
    // A page that belongs to a tab is saved before it reloads; one without a tab ID reloads
    // directly.
    const id = tabs.tabIdOf(target)
    return id ? tabs.saver.saveAndReload(id) : target.reload()
  },
  'view.toggle-devtools': (_tabs, _needs, target) => target.toggleDevTools(),
  'view.toggle-tabbar-devtools': (tabs) => tabs.ctl.tabbar.toggleDevTools(),
}

/**
 * Titles of the error dialogs for commands whose failure the user must see. Failures of other
 * commands in the table are only logged. The texts are translated when shown, so they follow a
 * change of language.
 */
const FAILURES: Record<string, string> = {
  'app.save-debug-info': 'The debug info couldn’t be saved.',
  'app.save-network-log': 'The network log couldn’t be saved.',
  'app.performance-log': 'The performance log couldn’t be saved.',
}

async function saveCopyAndWarn(services: CommandNeeds, tabs: TabManager, fileKey: string): Promise<void> {
  // `saveLocalCopy` shows an error itself if the copy can't be written.
  const saved = await saveLocalCopy(services, tabs, fileKey).catch(() => null)
  // Null stands for a failed save. The warning appears only if the copy was written and at least
  // one image is missing from it.
  if (!saved || !('missing' in saved) || saved.missing === 0) return
  const lacking = missingContentMessage({ images: saved.missing, texts: 0 })
  await services.questions.showFileError(tabs.ctl.win, t('Some images aren’t in the copy.'), lacking)
}

/** Runs a command of the menu bar in a window. `focused` is the page that has the keyboard focus, if known. */
export function runCommand(
  services: CommandNeeds,
  tabs: TabManager,
  commandId: string,
  source: Source,
  focused: View | null = null,
) {
  const { front } = tabs
  const { frontView } = tabs
  // The focused page may have been closed or belong to another window by now, for example while
  // the popup menu was open. The page in front takes its place then.
  const target = focused && !focused.destroyed && focused.window === tabs.ctl.win ? focused : frontView
  const send = (view: View) => view.push('menu:command', { id: commandId, source })

  const digit = /^window\.tab-(\d)$/.exec(commandId)
  // The digit comes from the ID: with three tabs open, `window.tab-2` goes to the second and
  // `window.tab-9` to the third.
  if (digit) return void activateTab(tabs, tabAtShortcut(tabs, Number(digit[1])))
  // False at Home, and also for a page that has not reported any menu states.
  const isOffered = front && tabs.menuStates.get(front.id)?.enabled[commandId] === true
  // Normally the editor saves the copy itself. If the page in front doesn't offer the command, save the copy here.
  if (commandId === 'file.save-local-copy' && front && !isOffered) {
    // A page without a file key has nothing to copy. If the page does offer the command, it isn't
    // handled here and goes on to the message at the end.
    return front.fileKey ? void saveCopyAndWarn(services, tabs, front.fileKey) : undefined
  }
  const own = COMMANDS[commandId]
  if (own) {
    // `Promise.resolve` lets commands with plain results and those with promises share one error
    // handler.
    return void Promise.resolve(own(tabs, services, target)).catch((error: Error) => {
      const failure = FAILURES[commandId]
      if (failure)
        return services.questions.showFileError(tabs.ctl.win, t(failure), errorMessageForUsers(error) ?? '')
      console.error(`[command] ${commandId}:`, error)
    })
  }

  const scope = findMenuCommand(commandId)?.scope
  if (Object.hasOwn(NATIVE_EDIT, commandId)) {
    const isHome = target === tabs.home
    // Editors handle these commands themselves. Home gets only Select all and Delete, and only
    // from the menu: Delete chosen there reaches Home as a message, while its shortcut runs the
    // browser's own command on the text. Undo and redo at Home use the browser's version either
    // way.
    if (target.role === 'editor' || (isHome && source === 'menu' && HOME_EDIT.includes(commandId)))
      return send(target)
    return target.runEditCommand(NATIVE_EDIT[commandId as keyof typeof NATIVE_EDIT])
  }
  // With Home in front, commands of scope `view` go to Home, and those of scope `editor` are
  // dropped because no editor could take them.
  if (!front) return scope === 'view' ? send(tabs.home) : undefined
  // Goes to the page in front, not to `target`, even if another page of the window has the focus.
  if (scope === 'view' || scope === 'editor') send(frontView)
}
