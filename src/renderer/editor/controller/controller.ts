import { createContext } from 'react'
import {
  DETAIL_GROUPS,
  E_READONLY,
  ENGINE_TOOLS,
  type Engine,
  type EngineToolName,
  FieldGroup,
  KEY_HANDLED,
  type NodeRecord,
  OK,
  refusalSentence,
  type Status,
  type WrittenFields,
} from '../../../../engine/index.ts'
import type { ChangeInfo } from '../../../shared/design/interaction.ts'
import { disposeServices } from '../file-services.ts'
import { ImageService } from '../images/image-service.ts'
import { isEditable, isInChat } from '../input/key-targets.ts'
import { FrameQueue } from '../session/frame-queue.ts'
import type { DocumentSource } from '../source/document-source.ts'
import type { EngineStore } from './engine-store.ts'
import { applyLayerChanges, createLayerTree, type LayerTree } from './layer-tree.ts'
import { PendingContent } from './pending-content.ts'
import { loadPreferences } from './preferences.ts'
import { Store } from './store.ts'
import { type EditorUiState, initialUiState } from './ui-state.ts'
import { VectorEditor } from './vector-editor.ts'

const RESIZED_ROWS_INTERVAL_MS = 250
const FREE_POLL_MS = 30

/**
 * Thrown if the engine can't take a change now: the file is read-only, or a gesture or another undo step is in
 * progress.
 */
export class WriteRefused extends Error {
  override readonly name = 'WriteRefused'
  constructor(status: Status) {
    super(
      status === E_READONLY
        ? refusalSentence({ code: 'read-only' })
        : 'Something else is being changed. Try again.',
    )
  }
}

/**
 * Why a file is saved: the user asked for it (`save`), its present content is needed (`copy`), the page is hidden for a
 * while (`hide`), or the file is being closed (`leave`).
 */
export type FlushReason = 'save' | 'copy' | 'hide' | 'leave'

/** Gives React components access to the open file's controller. They read it with `useEditor`. */
export const EditorContext = createContext<EditorController | null>(null)

/**
 * Controls an open file: its canvas, tools, selection, undo steps and saving. Features attach their own services to it
 * with `perFileService`. `dispose` doesn't close the engine, the engine store and the source. Their creator has to do
 * that.
 */
export class EditorController {
  readonly ui: Store<EditorUiState>
  readonly images: ImageService
  readonly vector: VectorEditor
  /** The canvas tools that the engine supports. */
  readonly tools: ReadonlySet<EngineToolName> = new Set(ENGINE_TOOLS)
  /**
   * Functions that run before the file is saved. They write data that is otherwise saved only from time to time, such
   * as the chats with agents.
   */
  readonly beforeFlush = new Set<(why: FlushReason) => Promise<unknown>>()
  /**
   * Functions that return whether something is still running in this page, such as an agent or a call. While one of
   * them returns true, the page isn't unloaded to free memory.
   */
  readonly backgroundWork = new Set<() => boolean>()
  readonly pendingContent: PendingContent
  readonly #exports = new Set<Promise<unknown>>()
  /** Runs updates that may appear some frames later than a change on the canvas, such as those of panels. */
  readonly frameQueue = new FrameQueue()

  #canvas: HTMLCanvasElement | null
  readonly #cleanups: (() => void)[] = []
  readonly #beforeCommit = new Set<() => void>()
  #backToFiles: (() => void) | null = null

  #tree: LayerTree | null = null
  #treeVersion = 0
  #treeStale = true
  #treeFrame = 0
  #treeDirty = false
  #resizing: ReturnType<typeof setTimeout> | undefined
  readonly #treeListeners = new Set<() => void>()
  #gesture = false
  #isLeaving = false

  /** The undo label of the panel edit that is in progress, or null. */
  #openEdit: string | null = null
  #writing = false
  #batching = false

  constructor(
    readonly engine: Engine,
    readonly store: EngineStore,
    readonly source: DocumentSource,
    ui: Partial<EditorUiState> = {},
  ) {
    const social = source.editorType === 'buzz'
    this.ui = new Store<EditorUiState>({
      ...initialUiState(source.fileName),
      ...loadPreferences(),
      ...ui,
      ...(social
        ? { mode: 'social', railTab: ui.railTab && ui.railTab !== 'file' ? ui.railTab : 'agents' }
        : {}),
    })
    this.#canvas = engine.canvas
    this.images = new ImageService(engine, source.images)
    this.vector = new VectorEditor(engine)
    this.pendingContent = new PendingContent(engine)
    this.#cleanups.push(
      engine.onCanvasChange((canvas) => {
        this.#canvas = canvas
      }),
      store.subscribe('structure', () => this.invalidateLayerTree()),
      store.subscribe('page', () => this.invalidateLayerTree({ now: true })),
      engine.on('NODES_CHANGED', ({ refs, fieldGroupMask }) => {
        if (fieldGroupMask.some((mask) => mask & DETAIL_GROUPS)) this.invalidateLayerTree()
        this.#refreshResizedRows(refs, fieldGroupMask)
      }),
    )
  }

  // ---------------------------------------------------------------- canvas, tools and keyboard

  get canvas(): HTMLCanvasElement | null {
    return this.#canvas
  }

  /** Moves the keyboard focus back to the canvas, after an action in a panel or a menu. */
  readonly focusCanvas = (): void => {
    this.#canvas?.focus({ preventScroll: true })
  }

  /** Switches to another canvas tool. If the user was about to place images, this is cancelled. */
  setTool(tool: EngineToolName): void {
    if (this.ui.get().placingImages) this.ui.set({ placingImages: null })
    if (this.tools.has(tool)) this.engine.setTool(tool)
  }

  /** Passes a key event to the engine, before the editor handles it. Returns true if the engine used it. */
  sendKeyToEngine(
    phase: 'down' | 'up',
    event: Pick<KeyboardEvent, 'code' | 'key' | 'repeat'>,
    modifiers: number,
  ): boolean {
    return (this.engine.key(phase, event.code, event.key, modifiers, event.repeat) & KEY_HANDLED) !== 0
  }

  get gestureActive(): boolean {
    return this.#gesture
  }

  /**
   * Whether the user is holding a mouse button on the canvas or trying out a value in a panel. Work that isn't urgent
   * should wait until this is false.
   */
  get isUserDragging(): boolean {
    return this.#gesture || this.#openEdit !== null
  }

  /**
   * Waits until the user isn't dragging anything and the engine accepts changes. To be called before content that was
   * loaded in the background is written to the document. Returns false if the file has been closed.
   */
  async whenFree(isBlocked = () => false): Promise<boolean> {
    while (!this.engine.destroyed && (this.isUserDragging || !this.engine.idle() || isBlocked()))
      await new Promise((done) => setTimeout(done, FREE_POLL_MS))
    return !this.engine.destroyed
  }

  /**
   * Like `whenFree`, but also waits until the user has left the text field in use. To be called before content is added
   * that takes the selection and the focus, such as a photo. Otherwise a half-typed number would be applied. While the
   * file is being closed, text fields are ignored.
   */
  whenFreeAndFieldLeft(): Promise<boolean> {
    return this.whenFree(() => {
      const field = this.#canvas?.ownerDocument.activeElement ?? null
      return !this.#isLeaving && isEditable(field) && !isInChat(field)
    })
  }

  /**
   * Tracks whether a mouse button is held on the canvas. Updates of the layers list and snapshots of the document wait
   * until it is released.
   */
  attachGestureTracking(canvas: HTMLCanvasElement): () => void {
    const begin = (event: PointerEvent) => {
      if (event.button === 0 || event.button === 1) this.#gesture = true
    }
    const end = () => {
      if (!this.#gesture) return
      this.#gesture = false
      if (this.#treeDirty) this.invalidateLayerTree()
    }
    const ends = ['pointerup', 'pointercancel', 'lostpointercapture'] as const
    canvas.addEventListener('pointerdown', begin)
    for (const type of ends) canvas.addEventListener(type, end)
    window.addEventListener('blur', end)
    return () => {
      canvas.removeEventListener('pointerdown', begin)
      for (const type of ends) canvas.removeEventListener(type, end)
      window.removeEventListener('blur', end)
      end()
    }
  }

  get selection(): string[] {
    return this.engine.destroyed ? [] : this.engine.getSelection().refs
  }

  selectedNodes(): NodeRecord[] {
    return this.store.readNodes(this.selection).filter((node) => node !== null)
  }

  // ---------------------------------------------------------------- layers of the current page, for the layers list

  /** Returns the layers of the current page. Returns the same object as long as none of them has changed. */
  readonly getTree = (): LayerTree => {
    const { engine, store } = this
    const { page } = store
    if (engine.destroyed) return createLayerTree(engine, '')
    if (this.#tree?.page === page && !this.#treeStale) return this.#tree
    this.#treeStale = false
    const known = this.#tree?.page === page ? this.#tree : null
    const changes = known && engine.layerChanges(page, this.#treeVersion)
    if (known && changes && !changes.full) {
      this.#treeVersion = changes.version
      this.#tree = applyLayerChanges(known, changes)
    } else {
      this.#treeVersion = engine.layerRows(page, []).version
      this.#tree = createLayerTree(engine, page)
    }
    return this.#tree
  }

  readonly subscribeTree = (listener: () => void): (() => void) => {
    this.#treeListeners.add(listener)
    return () => void this.#treeListeners.delete(listener)
  }

  /**
   * Updates the layers list in the next animation frame, or immediately with `now`. While a mouse button is held on the
   * canvas, the update waits for its release.
   */
  invalidateLayerTree({ now = false } = {}): void {
    this.#treeStale = true
    this.#treeDirty = true
    if (now) return this.#refreshTree()
    if (this.#gesture || this.#treeFrame) return
    this.#treeFrame = requestAnimationFrame(() => {
      this.#treeFrame = 0
      if (!this.#gesture) this.#refreshTree()
    })
  }

  /**
   * Updates the rows of shapes that were resized, because their icons show the proportions of the shape. Happens at
   * most every `RESIZED_ROWS_INTERVAL_MS`.
   */
  #refreshResizedRows(refs: readonly string[], masks: ArrayLike<number>) {
    const details = this.#tree?.details
    let shown = false
    for (let i = 0; i < refs.length; i++) {
      if (!(masks[i] & FieldGroup.GEOMETRY) || !details?.showsSize(refs[i])) continue
      details.invalidate(refs[i])
      shown = true
    }
    if (shown)
      this.#resizing ??= setTimeout(() => {
        this.#resizing = undefined
        this.invalidateLayerTree()
      }, RESIZED_ROWS_INTERVAL_MS)
  }

  #refreshTree() {
    this.#treeDirty = false
    for (const listener of [...this.#treeListeners]) listener()
  }

  // ---------------------------------------------------------------- changing the document, with undo

  /**
   * Runs `write` for an agent that has opened an undo step. All changes made by `write` become part of that step, and
   * `write` sees the agent's selection and page instead of the user's.
   */
  asActor<T>(write: () => T): T {
    const { store } = this
    const before = store.isAgentWriting
    store.isAgentWriting = true
    try {
      return write()
    } finally {
      store.isAgentWriting = before
    }
  }

  /**
   * Writes a value from a panel. While the user drags a control, all its values belong to one undo step, which ends
   * with the value that has `info.final` set. If an edit with another label is unfinished, it is ended first and
   * becomes a separate undo step. If `write` throws, the whole step is rolled back. Returns false if the engine can't
   * take a change now.
   */
  edit(undoLabel: string, info: Pick<ChangeInfo, 'final'>, write: () => void): boolean {
    if (this.store.isAgentWriting) {
      write()
      return true
    }
    if (this.#openEdit !== undoLabel) this.finishEdit()
    if (this.#openEdit === null) {
      if (this.engine.txnBegin(undoLabel) !== OK) return false
      this.#openEdit = undoLabel
    }
    this.#writing = true
    try {
      write()
    } catch (error) {
      this.cancelEdit()
      throw error
    } finally {
      this.#writing = false
    }
    if (info.final) {
      this.#openEdit = null
      this.#commit()
    }
    return true
  }

  /** Rolls back the panel edit that is in progress. */
  cancelEdit(): void {
    if (this.#openEdit === null) return
    this.#openEdit = null
    this.engine.txnCancel()
  }

  /** Ends the panel edit that is in progress and keeps its values. For drags that never send a final value. */
  finishEdit(): void {
    // `write` itself may change the selection, which calls this method before the edit is complete
    if (this.#openEdit === null || this.#writing) return
    this.#openEdit = null
    this.#commit()
  }

  /** Runs `write` and makes all its changes one undo step. Inside another batch or edit, the changes join that step. */
  batch<T>(label: string, write: () => T): T {
    if (this.#batching || this.#openEdit !== null || this.store.isAgentWriting) return write()
    const status = this.engine.txnBegin(label)
    if (status !== OK) throw new WriteRefused(status)
    this.#batching = true
    try {
      const result = write()
      this.#commit()
      return result
    } catch (error) {
      this.engine.txnCancel()
      throw error
    } finally {
      this.#batching = false
    }
  }

  /** Sets the same fields on several layers, as one undo step. */
  setProps(refs: readonly string[], fields: WrittenFields, label: string): void {
    this.batch(label, () => this.engine.setProps(refs, fields))
  }

  #commit() {
    this.runBeforeCommit()
    this.engine.txnCommit()
  }

  /**
   * Registers a function that runs just before each undo step of the user is committed, and may add changes to the
   * step.
   */
  onBeforeCommit(run: () => void): () => void {
    this.#beforeCommit.add(run)
    return () => void this.#beforeCommit.delete(run)
  }

  runBeforeCommit(): void {
    for (const run of [...this.#beforeCommit]) run()
  }

  // ---------------------------------------------------------------- saving and closing the file

  setBackToFiles(go: (() => void) | null): void {
    this.#backToFiles = go
  }

  get backToFiles(): (() => void) | null {
    return this.#backToFiles
  }

  /**
   * Registers content that is still being read, such as a photo or a sound. The file isn't closed until the content is
   * in the document.
   */
  trackLoading<T>(work: Promise<T>, how?: Parameters<PendingContent['add']>[1]): Promise<T> {
    return this.pendingContent.add(work, how)
  }

  get isContentLoading(): boolean {
    return this.pendingContent.any
  }

  /** Registers a running export. The file isn't closed until the export has finished. */
  trackExport<T>(work: Promise<T>): Promise<T> {
    this.#exports.add(work)
    const end = () => void this.#exports.delete(work)
    work.then(end, end)
    return work
  }

  /**
   * Whether closing the page now would lose something that isn't in the document: content that is still being read, or
   * a running export.
   */
  get hasUnfinishedWork(): boolean {
    return this.isContentLoading || this.#exports.size > 0
  }

  /**
   * Saves the file. Throws an error if something can't be saved. If the file is being closed, this also waits for
   * content that is still loading and for running exports. `onWait` is called whenever the user has to wait for these.
   */
  async flush(reason: FlushReason = 'copy', onWait?: () => void): Promise<void> {
    // finish the path that is being drawn first: this may change the auto layout around it, which has to be saved, too
    if (reason === 'leave') this.engine.endVectorEdit()
    await this.#store(reason)
    if (reason !== 'leave') return
    this.#isLeaving = true
    try {
      // the rest of the file is already saved, in case the user closes it without waiting
      while (this.hasUnfinishedWork) {
        onWait?.()
        await Promise.allSettled([this.pendingContent.whenAllSettled(), ...this.#exports])
        await this.#store(reason)
      }
    } finally {
      this.#isLeaving = false
    }
  }

  async #store(why: FlushReason): Promise<void> {
    await Promise.allSettled([...this.beforeFlush].map((task) => task(why)))
    await this.source.flush()
    const failed = this.source.saveState?.().failed
    if (failed) throw failed
  }

  dispose(): void {
    this.cancelEdit()
    disposeServices(this)
    for (const off of this.#cleanups.splice(0)) off()
    cancelAnimationFrame(this.#treeFrame)
    clearTimeout(this.#resizing)
    this.frameQueue.clear()
    this.#treeListeners.clear()
    this.images.dispose()
    this.vector.dispose()
  }
}
