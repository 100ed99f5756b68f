import { createCancelledError } from '../../../shared/ai/errors.ts'
import type { AiModelInfo } from '../../../shared/ai/models.ts'
import type { AiRoute } from '../../../shared/ai/settings.ts'
import { loadAiPolicy } from '../../../shared/cloud/orgs/ai-policy.ts'
import { t } from '../../../shared/i18n/index.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { showToast } from '../../design/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { Store } from '../controller/store.ts'
import { perFileService } from '../file-services.ts'
import { editorBridge } from '../route/spare-page.ts'
import { runCleanups } from '../run-cleanups.ts'
import { assertAiActionAllowed, type DownloadAnswer, type ToolHooks } from './app-hooks.ts'
import { type ImageTarget, selectedImages, topmostImageFillOf } from './image-target.ts'
import { reloadModelsInWorker, runImageTask } from './image-worker.ts'
import { createEditorImageAccess } from './io.ts'
import type { Point } from './pixels/image-in-layer.ts'
import type { Margins } from './pixels/pixel-image.ts'
import { closeToolError, showToolError } from './show-error.ts'
import type { ImageToolEnv, ToolRun } from './tool-env.ts'
import { blurAreas, eraseArea, isolateArea } from './tools/areas.ts'
import { BoostAlreadyMaxError, boostResolution } from './tools/boost.ts'
import { editImage, expandImage, generateAndPlaceImage, type PromptOptions } from './tools/prompted.ts'
import { removeBackground } from './tools/remove-background.ts'
import { VectorizeSession } from './vectorize.ts'

/** The image tool that is open. With "select-area", the user draws a lasso on the image. */
export type OpenImageTool = 'select-area' | 'expand' | 'vectorize' | 'edit' | 'make'
/** The tools that change the part of an image within a lasso. */
export type AreaTool = 'erase' | 'isolate' | 'blur'

export interface ImageToolsState {
  mode: OpenImageTool | null
  /** The id of the layer that the open tool works on. */
  target: string | null
  /** The points of the lasso, in the layer's coordinates. It needs at least three. */
  lasso: Point[]
  /**
   * The tool for which the user is drawing the lasso. Afterwards, the lasso can also be used with the other area tools.
   */
  areaTool: AreaTool
  pad: Margins
  aspect: string
  vectorize: VectorizeSession | null
  busy: { label: string; ids: string[]; progress?: number; secondsLeft?: number } | null
  /**
   * Set while the user is asked whether to download a model. `provider` is the name of an online provider that could be
   * used instead.
   */
  confirm: { info: AiModelInfo; provider?: string } | null
  download: { id: string; label: string; share: number } | null
}

export const NO_MARGINS: Margins = { left: 0, top: 0, right: 0, bottom: 0 }
const INITIAL_STATE: ImageToolsState = {
  mode: null,
  target: null,
  lasso: [],
  areaTool: 'erase',
  pad: NO_MARGINS,
  aspect: 'freeform',
  vectorize: null,
  busy: null,
  confirm: null,
  download: null,
}

const MAX_IMAGES_PER_RUN = 25

/**
 * Answers the pending question whether to download a model. Only one question can be open: when another one appears or
 * the file is closed, the pending one is answered with "no".
 */
let answerPendingDownload: ((answer: DownloadAnswer) => void) | null = null

function createToolHooks(ed: EditorController, state: Store<ImageToolsState>): ToolHooks {
  const api = editorBridge()?.ai ?? null
  return {
    api,
    checkCredits: (action) =>
      assertAiActionAllowed(action, {
        api,
        policy: () => loadAiPolicy(getStoreClient()),
        balance: async (allowance) => getStoreClient().ai.balance(allowance),
      }),
    record(spent) {
      const entry = { ...spent, input: 0, output: 0, fileKey: ed.source.fileKey ?? null, orgId: null }
      void Promise.resolve()
        .then(() => getStoreClient().ai.record(entry))
        .catch(() => {})
    },
    confirmDownload(info, provider) {
      answerPendingDownload?.('no')
      return new Promise((done) => {
        state.set({ confirm: { info, provider } })
        answerPendingDownload = (answer) => {
          answerPendingDownload = null
          state.set({ confirm: null })
          done(answer)
        }
      })
    },
    onDownload: ({ id, label }) => state.set({ download: { id, label, share: 0 } }),
  }
}

/**
 * Runs the tools that generate images or edit images in layers. `state` describes what the toolbar and the canvas show.
 */
export class ImageTools {
  readonly state = new Store<ImageToolsState>(INITIAL_STATE)
  readonly env: ImageToolEnv
  #abort: AbortController | null = null
  readonly #offs: (() => void)[] = []

  constructor(
    readonly ed: EditorController,
    given: Partial<Omit<ImageToolEnv, 'ed'>> = {},
  ) {
    const hooks = given.hooks ?? createToolHooks(ed, this.state)
    this.env = { io: createEditorImageAccess(ed), pictures: runImageTask, ...given, ed, hooks }
    const leave = () => this.#closeIfSelectionChanged()
    this.#offs.push(ed.store.subscribe('selection', leave), ed.store.subscribe('tool', leave))
    const off = hooks.api?.onModelState(({ id, state, bytes, received = 0 }) => {
      if (state !== 'downloading') reloadModelsInWorker()
      const { download } = this.state.get()
      if (download?.id !== id) return
      const share = received / Math.max(1, bytes)
      this.state.set({ download: state === 'downloading' ? { ...download, share } : null })
    })
    if (off) this.#offs.push(off)
  }

  // ---------------------------------------------------------------- opening and closing tools

  open(mode: OpenImageTool | null, targetId: string | null = this.ed.selection[0] ?? null): void {
    if (mode !== 'vectorize') this.state.get().vectorize?.cancel()
    const { vectorize } = this.state.get()
    this.state.set({
      mode,
      target: targetId,
      lasso: [],
      pad: NO_MARGINS,
      aspect: 'freeform',
      vectorize: mode === 'vectorize' ? vectorize : null,
    })
  }

  openWithLasso(areaTool: AreaTool): void {
    this.open('select-area')
    this.state.set({ areaTool })
  }

  close(): void {
    this.open(null, null)
  }

  /** Closes the open tool if the user has selected another layer or another tool of the editor. */
  #closeIfSelectionChanged() {
    const { mode, target, busy } = this.state.get()
    if (!mode || busy || this.ed.engine.destroyed) return
    const { selection, store } = this.ed
    const left = target !== null && (!selection.includes(target) || !store.readNode(target))
    if (left || store.tool !== 'MOVE') this.close()
  }

  /**
   * Called after a run. If its layer was deleted in the meantime, the tool closes. The tool for new images stays open,
   * because it needs no layer and the user's prompt would be lost.
   */
  #closeIfLayerDeleted() {
    const { mode, target } = this.state.get()
    if (!target || this.ed.engine.destroyed || this.ed.store.readNode(target)) return
    if (mode === 'make') this.state.set({ target: null })
    else this.close()
  }

  /**
   * Returns the image that the open tool works on. It is read from the document each time, because colleagues may have
   * changed it.
   */
  currentTarget(): ImageTarget | null {
    const id = this.state.get().target ?? this.ed.selection[0]
    return id ? topmostImageFillOf(this.ed.store.readNode(id)) : null
  }

  // ---------------------------------------------------------------- running tools

  get running(): boolean {
    return this.state.get().busy !== null
  }

  cancel(): void {
    this.answerDownload('no')
    this.#abort?.abort(createCancelledError())
  }

  answerDownload(answer: DownloadAnswer): void {
    if (this.state.get().confirm) answerPendingDownload?.(answer)
  }

  /** Runs a tool, and shows its progress and errors. Only one can run at a time. Resolves to true if it succeeded. */
  async run(label: string, layerIds: string[], work: (run: ToolRun) => Promise<unknown>): Promise<boolean> {
    if (this.running) return false
    closeToolError()
    const abort = new AbortController()
    this.#abort = abort
    this.state.set({ busy: { label, ids: layerIds } })
    let first: { progress: number; at: number } | undefined
    const onProgress = (progress: number) => {
      const { busy } = this.state.get()
      if (!busy || this.#abort !== abort) return
      const at = performance.now()
      // The first step includes loading the model, so estimate the remaining time only from the steps after it.
      if (progress > 0) first ??= { progress, at }
      const done = first ? progress - first.progress : 0
      const secondsLeft = first && done > 0 ? ((at - first.at) / 1000 / done) * (1 - progress) : undefined
      this.state.set({ busy: { ...busy, progress, secondsLeft } })
    }
    try {
      await work({ signal: abort.signal, onProgress })
      return true
    } catch (error) {
      if (abort.signal.aborted || this.ed.engine.destroyed) return false
      if (error instanceof BoostAlreadyMaxError)
        showToast({
          kind: 'error',
          message: error.message,
          action: { label: t('Boost anyway'), onAction: () => void this.boostResolution(true) },
        })
      else showToolError(error)
      return false
    } finally {
      this.#abort = null
      this.state.set({ busy: null, download: null })
      this.#closeIfLayerDeleted()
    }
  }

  warnIfTooManyImages(count: number): boolean {
    if (count <= MAX_IMAGES_PER_RUN) return false
    const message = t('You can only run AI on {count} images at a time.', { count: MAX_IMAGES_PER_RUN })
    showToast({ kind: 'error', message })
    return true
  }

  async #runOnSelected(
    label: string,
    work: (targets: ImageTarget[], run: ToolRun) => Promise<unknown>,
  ): Promise<boolean> {
    const targets = selectedImages(this.ed)
    if (targets.length === 0 || this.warnIfTooManyImages(targets.length)) return false
    return this.run(
      label,
      targets.map(({ id }) => id),
      (run) => work(targets, run),
    )
  }

  /** Runs a tool on the image for which the tool was opened, and closes the tool after a success. */
  async #runOnTarget(
    label: string,
    work: (target: ImageTarget, run: ToolRun) => Promise<unknown>,
  ): Promise<boolean> {
    const target = this.currentTarget()
    if (!target) return false
    const done = await this.run(label, [target.id], (run) => work(target, run))
    if (done) this.close()
    return done
  }

  async #runOnLasso(
    label: string,
    work: (target: ImageTarget, area: Point[], run: ToolRun) => Promise<unknown>,
  ) {
    const { lasso } = this.state.get()
    return lasso.length >= 3 && this.#runOnTarget(label, (target, run) => work(target, lasso, run))
  }

  removeBackground(): Promise<boolean> {
    return this.#runOnSelected('Removing background…', (targets, run) =>
      removeBackground(this.env, targets, run),
    )
  }

  boostResolution(force = false): Promise<boolean> {
    return this.#runOnSelected('Boosting resolution…', (targets, run) =>
      boostResolution(this.env, targets, { ...run, anyway: force }),
    )
  }

  erase(route?: AiRoute): Promise<boolean> {
    return this.#runOnLasso('Erasing…', (target, area, run) =>
      eraseArea(this.env, target, area, { ...run, route }),
    )
  }

  isolate(): Promise<boolean> {
    return this.#runOnLasso('Isolating…', (target, area, run) => isolateArea(this.env, target, area, run))
  }

  blur(): Promise<boolean> {
    return this.#runOnLasso('Blurring…', (target, area, run) => blurAreas(this.env, target, [area], run))
  }

  expandImage(prompt = ''): Promise<boolean> {
    const { pad } = this.state.get()
    return this.#runOnTarget('Expanding…', (target, run) =>
      expandImage(this.env, target, pad, { ...run, prompt }),
    )
  }

  editWithPrompt(prompt: string, options: Partial<PromptOptions> = {}): Promise<boolean> {
    return this.#runOnTarget('Editing image…', (target, run) =>
      editImage(this.env, target, prompt, { ...options, ...run }),
    )
  }

  async makeImage(
    prompt: string,
    options: Partial<PromptOptions> & { target?: string | null } = {},
  ): Promise<boolean> {
    const swept = options.target === undefined ? this.ed.selection[0] : options.target
    const done = await this.run('Making an image…', swept ? [swept] : [], (run) =>
      generateAndPlaceImage(this.env, prompt, { ...options, ...run }),
    )
    if (done) this.close()
    return done
  }

  // ---------------------------------------------------------------- converting images to vector shapes

  async startVectorize(): Promise<boolean> {
    const target = this.currentTarget()
    if (!target) return false
    closeToolError()
    this.open('vectorize', target.id)
    const opened = this.state.get()
    const left = () => this.state.get().mode !== 'vectorize' || this.state.get().target !== target.id
    try {
      const session = await VectorizeSession.begin(this.env, target.id, { left })
      if (!session) return false
      this.state.set({ vectorize: session })
      const followEnd = () => {
        if (!session.active && this.state.get().vectorize === session) this.close()
      }
      session.subscribe(followEnd)
      followEnd()
      return true
    } catch (error) {
      if (this.state.get().mode === opened.mode && !left()) this.close()
      if (!this.ed.engine.destroyed) showToolError(error)
      return false
    }
  }

  async applyVectorize(): Promise<string | null> {
    const session = this.state.get().vectorize
    // The user pressed Enter before the preview appeared, so there is nothing to apply.
    if (!session) return null
    const frame = await session.apply()
    this.state.set({ vectorize: null, mode: null, target: null })
    return frame
  }

  cancelVectorize(): void {
    this.close()
  }

  dispose(): void {
    this.cancel()
    this.state.get().vectorize?.cancel()
    runCleanups(this.#offs)
  }
}

export const imageToolsOf = perFileService((ed: EditorController) => new ImageTools(ed))
