import { firstProvider } from '../../../../shared/ai/automatic.ts'
import { agentsOf } from '../../agents/index.ts'
import type { AiActions, AiForm } from '../../ai/service.ts'
import type { EditorController, FlushFor } from '../../controller/controller.ts'
import { endAll } from '../../ends.ts'
import { perFile } from '../../per-file.ts'
import type { TextTask } from './asking/prompts.ts'
import type { AiBackend } from './backend.ts'
import { followBanners } from './banners.ts'
import type { DraftRestyle } from './draft/plan.ts'
import { AiRunner, isForSettings, type Started } from './runner.ts'
import { ADD_INTERACTIONS } from './state.ts'

type Actions = typeof import('./actions/index.ts')

/** So long a file that is closed waits for texts and names to be put back. */
const LEAVE_MS = 2000

/** What people can ask of AI in an open file, and what menu and banners show of it. */
export class AiActionsController extends AiRunner implements AiActions {
  /** Until somebody doesn't want that for their copies. */
  offersContent = true
  #actions: Actions | null = null
  #again: (() => Promise<unknown>) | null = null
  readonly #offs: (() => void)[]

  constructor(ed: EditorController, backend?: AiBackend) {
    super(ed, backend)
    const works = () => this.get().run !== null
    // a file isn't left with half an answer in it, nor copied
    const flush = async (why: FlushFor) => {
      // a hand that doesn't let go keeps nobody from closing: the next opening puts back what was begun
      if (why === 'leave') await Promise.race([this.end(), new Promise((done) => setTimeout(done, LEAVE_MS))])
      else if (why === 'copy') await this.end()
    }
    ed.atWork.add(works)
    ed.beforeFlush.add(flush)
    this.#offs = [
      followBanners(this),
      () => void ed.atWork.delete(works),
      () => void ed.beforeFlush.delete(flush),
    ]
  }

  dispose(): void {
    this.stop()
    endAll(this.#offs)
  }

  // ---------------------------------------------------------------- the menu

  openForm(form: AiForm | null): void {
    this.state.set({ form, error: null })
    if (form) void this.lookForProviders()
  }

  /** So that nobody writes a long request for nobody. */
  async lookForProviders(): Promise<void> {
    const agents = agentsOf(this.ed)
    await agents.refreshProviders({ fresh: true, quietly: true })
    this.state.set({ hasProvider: firstProvider(agents.get().providers) !== null })
  }

  dismissError(): void {
    this.state.set({ error: null })
  }

  /** After a failure: back to the form, or the same once more where there is none. */
  async retry(): Promise<unknown> {
    const { form, error } = this.get()
    // whoever answers may have come since
    if (error && isForSettings(error)) await this.lookForProviders()
    this.dismissError()
    return form ? null : (this.#again?.() ?? null)
  }

  panelClosed(): void {
    if (this.get().run?.fromPanel) this.stop()
    this.typed.clear()
    this.#again = null
    this.state.set({ form: null, error: null, draft: null })
  }

  // ---------------------------------------------------------------- banners

  closeBanner(undo = false): void {
    const { banner } = this.get()
    this.state.set({ banner: null })
    if (banner?.kind === 'replace-content') this.offersContent = false
    else if (undo && banner?.isNewest && this.ed.engine.undoState().undoLabel === ADD_INTERACTIONS)
      this.ed.engine.undo()
  }

  previewInteractions(): void {
    const { banner } = this.get()
    if (banner?.kind !== 'interactions') return
    this.ed.ui.set({ preview: { page: this.ed.store.page, node: banner.start } })
  }

  // ---------------------------------------------------------------- the actions

  /** Loaded when somebody first asks for one. */
  async #start<T>({ fromPanel = false }: Started, run: (actions: Actions) => Promise<T>): Promise<T | null> {
    if (this.get().run) return null
    const start = async () => run((this.#actions ??= await import('./actions/index.ts')))
    if (fromPanel) this.#again = start
    return start()
  }

  renameLayers = (options: Started & { refs?: readonly string[]; anyway?: boolean } = {}) =>
    this.#start(options, (actions) => actions.renameLayers(this, options))
  editTexts = (task: TextTask, options: Started = {}) =>
    this.#start(options, (actions) => actions.editTexts(this, task, options))
  replaceContent = (about = '', options: Started & { refs?: readonly string[] } = {}) =>
    this.#start(options, (actions) => actions.replaceContent(this, about, options))
  addInteractions = (options: Started = {}) =>
    this.#start(options, (actions) => actions.addInteractions(this, options))
  firstDraft = (prompt: string, library = 'auto') =>
    this.#start({ fromPanel: true }, (actions) => actions.firstDraft(this, prompt, library))
  changeDraft = (prompt: string) =>
    this.#start({ fromPanel: true }, (actions) => actions.changeDraft(this, prompt))
  /** Asks nobody, and is done at once. */
  restyleDraft = (style: DraftRestyle): string | null => this.#actions?.restyleDraft(this, style) ?? null
}

export const aiOf = perFile((ed: EditorController) => new AiActionsController(ed))
