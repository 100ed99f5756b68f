import { selectDefaultProvider } from '../../../../shared/ai/default-provider.ts'
import { agentsOf } from '../../agents/index.ts'
import type { AiActions, AiForm } from '../../ai/service.ts'
import type { EditorController, FlushReason } from '../../controller/controller.ts'
import { perFileService } from '../../file-services.ts'
import { runCleanups } from '../../run-cleanups.ts'
import type { TextTask } from './asking/prompts.ts'
import type { AiBackend } from './backend.ts'
import { attachBannerUpdates } from './banners.ts'
import type { DraftRestyle } from './draft/plan.ts'
import { AiRunner, isSolvedInSettings, type StartOptions } from './runner.ts'
import { ADD_INTERACTIONS } from './state.ts'

type Actions = typeof import('./actions/index.ts')

/** How long closing a file may wait for incomplete texts and names to be restored, in ms. */
const MAX_CLOSING_DELAY_MS = 2000

/** The AI actions of an open file, with the state of their menu and banners. */
export class AiActionsController extends AiRunner implements AiActions {
  /** Whether to offer new texts for duplicated layers. False after the user has dismissed the offer. */
  offersContent = true
  #actions: Actions | null = null
  #again: (() => Promise<unknown>) | null = null
  readonly #offs: (() => void)[]

  constructor(ed: EditorController, backend?: AiBackend) {
    super(ed, backend)
    const works = () => this.get().run !== null
    // before the file is copied or closed, remove incomplete AI answers from the document
    const flush = async (why: FlushReason) => {
      // the original values can only be restored after a drag has ended; if that takes too long, close the file anyway
      // and restore them when it is opened again
      if (why === 'leave')
        await Promise.race([this.end(), new Promise((done) => setTimeout(done, MAX_CLOSING_DELAY_MS))])
      else if (why === 'copy') await this.end()
    }
    ed.backgroundWork.add(works)
    ed.beforeFlush.add(flush)
    this.#offs = [
      attachBannerUpdates(this),
      () => void ed.backgroundWork.delete(works),
      () => void ed.beforeFlush.delete(flush),
    ]
  }

  dispose(): void {
    this.stop()
    runCleanups(this.#offs)
  }

  // ---------------------------------------------------------------- forms and errors in the Actions menu

  openForm(form: AiForm | null): void {
    this.state.set({ form, error: null })
    if (form) void this.lookForProviders()
  }

  /** Searches for available AI services, so that the form can show a warning before the user writes a long request. */
  async lookForProviders(): Promise<void> {
    const agents = agentsOf(this.ed)
    await agents.refreshProviders({ fresh: true, quietly: true })
    this.state.set({ hasProvider: selectDefaultProvider(agents.get().providers) !== null })
  }

  dismissError(): void {
    this.state.set({ error: null })
  }

  /** Closes an error message. If the action has a form, shows it again; otherwise runs the action again. */
  async retry(): Promise<unknown> {
    const { form, error } = this.get()
    // the user may have connected an AI service in the settings, so search again
    if (error && isSolvedInSettings(error)) await this.lookForProviders()
    this.dismissError()
    return form ? null : (this.#again?.() ?? null)
  }

  handlePanelClosed(): void {
    if (this.get().run?.fromPanel) this.stop()
    this.typedTexts.clear()
    this.#again = null
    this.state.set({ form: null, error: null, draft: null })
  }

  // ---------------------------------------------------------------- banners below the canvas

  closeBanner(undoInteractions = false): void {
    const { banner } = this.get()
    this.state.set({ banner: null })
    if (banner?.kind === 'replace-content') this.offersContent = false
    else if (
      undoInteractions &&
      banner?.isNewest &&
      this.ed.engine.undoState().undoLabel === ADD_INTERACTIONS
    )
      this.ed.engine.undo()
  }

  previewInteractions(): void {
    const { banner } = this.get()
    if (banner?.kind !== 'interactions') return
    this.ed.ui.set({ preview: { page: this.ed.store.page, node: banner.start } })
  }

  // ---------------------------------------------------------------- starting actions

  /** Starts an action unless another one is running. The code of the actions is loaded when the first one starts. */
  async #start<T>(
    { fromPanel = false }: StartOptions,
    run: (actions: Actions) => Promise<T>,
  ): Promise<T | null> {
    if (this.get().run) return null
    const start = async () => run((this.#actions ??= await import('./actions/index.ts')))
    if (fromPanel) this.#again = start
    return start()
  }

  renameLayers = (options: StartOptions & { refs?: readonly string[]; anyway?: boolean } = {}) =>
    this.#start(options, (actions) => actions.renameLayers(this, options))
  editTexts = (task: TextTask, options: StartOptions = {}) =>
    this.#start(options, (actions) => actions.editTexts(this, task, options))
  replaceContent = (about = '', options: StartOptions & { refs?: readonly string[] } = {}) =>
    this.#start(options, (actions) => actions.replaceContent(this, about, options))
  addInteractions = (options: StartOptions = {}) =>
    this.#start(options, (actions) => actions.addInteractions(this, options))
  firstDraft = (prompt: string, library = 'auto') =>
    this.#start({ fromPanel: true }, (actions) => actions.createFirstDraft(this, prompt, library))
  changeDraft = (prompt: string) =>
    this.#start({ fromPanel: true }, (actions) => actions.changeDraft(this, prompt))
  /** Changes the style of the current draft. Needs no model and takes effect immediately. */
  restyleDraft = (style: DraftRestyle): string | null => this.#actions?.restyleDraft(this, style) ?? null
}

export const aiActionsOf = perFileService((ed: EditorController) => new AiActionsController(ed))
