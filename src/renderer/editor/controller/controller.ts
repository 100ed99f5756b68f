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
import { ImageService } from '../images/service.ts'
import { inChat, isEditable } from '../input/targets.ts'
import { endServices } from '../per-file.ts'
import { FrameQueue } from '../session/frame-queue.ts'
import type { DocumentSource } from '../source/contract.ts'
import { Arrivals } from './arrivals.ts'
import type { EngineStore } from './engine-store.ts'
import { type LayerTree, patchTree, treeOf } from './layer-tree.ts'
import { loadPreferences } from './preferences.ts'
import { Store } from './store.ts'
import { type EditorUiState, initialUiState } from './ui-state.ts'
import { VectorEditor } from './vector-editor.ts'

const RESIZED_MS = 250
const FREE_POLL_MS = 30

/** A write that the engine doesn't take: in a file that is only viewed, or while a gesture or another step is open. */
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
 * Why a file is stored: somebody wants to be sure, takes it as it is now, looks into another tab for a while, or leaves.
 */
export type FlushFor = 'save' | 'copy' | 'hide' | 'leave'

/** The open file's controller; `useEditor` reads it. */
export const EditorContext = createContext<EditorController | null>(null)

/**
 * The root object of one open file: what the canvas itself needs. All else hangs on it by `perFile`, beside the feature
 * it belongs to. Its engine, engine store and source belong to whoever made them.
 */
export class EditorController {
  readonly ui: Store<EditorUiState>
  readonly images: ImageService
  readonly vector: VectorEditor
  /** The canvas tools of this engine. */
  readonly tools: ReadonlySet<EngineToolName> = new Set(ENGINE_TOOLS)
  /** Run before the file is flushed: what writes itself down only now and then. */
  readonly beforeFlush = new Set<(why: FlushFor) => Promise<unknown>>()
  /** Answer true while something goes on in the file though nobody looks: its page keeps its memory then. */
  readonly atWork = new Set<() => boolean>()
  readonly arrivals: Arrivals
  readonly #exports = new Set<Promise<unknown>>()
  /** What follows the canvas a frame or a few later. */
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

  /** The label of the panel edit whose step is open. */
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
    this.arrivals = new Arrivals(engine)
    this.#cleanups.push(
      engine.onCanvasChange((canvas) => {
        this.#canvas = canvas
      }),
      store.subscribe('structure', () => this.invalidateTree()),
      store.subscribe('page', () => this.invalidateTree({ now: true })),
      engine.on('NODES_CHANGED', ({ refs, fieldGroupMask }) => {
        if (fieldGroupMask.some((mask) => mask & DETAIL_GROUPS)) this.invalidateTree()
        this.#followSizes(refs, fieldGroupMask)
      }),
    )
  }

  // ---------------------------------------------------------------- the canvas

  get canvas(): HTMLCanvasElement | null {
    return this.#canvas
  }

  /** Gives the keyboard back to the canvas, after an action in a panel or a menu. */
  readonly focusCanvas = (): void => {
    this.#canvas?.focus({ preventScroll: true })
  }

  /** Whoever takes another tool doesn't want to put down the pictures that still wait. */
  setTool(tool: EngineToolName): void {
    if (this.ui.get().placingImages) this.ui.set({ placingImages: null })
    if (this.tools.has(tool)) this.engine.setTool(tool)
  }

  /** Offers a key to the engine first; true when it used it. */
  engineKey(
    phase: 'down' | 'up',
    event: Pick<KeyboardEvent, 'code' | 'key' | 'repeat'>,
    modifiers: number,
  ): boolean {
    return (this.engine.key(phase, event.code, event.key, modifiers, event.repeat) & KEY_HANDLED) !== 0
  }

  get gestureActive(): boolean {
    return this.#gesture
  }

  /** A press on the canvas is held, or a value of a panel is dragged or tried: what can wait, waits. */
  get handsBusy(): boolean {
    return this.#gesture || this.#openEdit !== null
  }

  /** For what was read in the background: the hand may have begun a drag since. False when the file was closed. */
  async whenFree(isHeld = () => false): Promise<boolean> {
    while (!this.engine.destroyed && (this.handsBusy || !this.engine.idle() || isHeld()))
      await new Promise((done) => setTimeout(done, FREE_POLL_MS))
    return !this.engine.destroyed
  }

  /**
   * The same for what takes selection and keyboard as it comes, such as a photo: a field is left first, or half a number
   * would count and the rest of it mean something else. Who leaves the file has left its fields.
   */
  whenFieldLeft(): Promise<boolean> {
    return this.whenFree(() => {
      const field = this.#canvas?.ownerDocument.activeElement ?? null
      return !this.#isLeaving && isEditable(field) && !inChat(field)
    })
  }

  /** Knows when a press on the canvas is held: lists and snapshots wait for its end. */
  attachGestureTracking(canvas: HTMLCanvasElement): () => void {
    const begin = (event: PointerEvent) => {
      if (event.button === 0 || event.button === 1) this.#gesture = true
    }
    const end = () => {
      if (!this.#gesture) return
      this.#gesture = false
      if (this.#treeDirty) this.invalidateTree()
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

  // ---------------------------------------------------------------- the selection

  get selection(): string[] {
    return this.engine.destroyed ? [] : this.engine.getSelection().refs
  }

  selectedNodes(): NodeRecord[] {
    return this.store.readNodes(this.selection).filter((node) => node !== null)
  }

  // ---------------------------------------------------------------- the layer tree

  /** The current page's layers; the same object while nothing of them changed. */
  readonly getTree = (): LayerTree => {
    const { engine, store } = this
    const { page } = store
    if (engine.destroyed) return treeOf(engine, '')
    if (this.#tree?.page === page && !this.#treeStale) return this.#tree
    this.#treeStale = false
    const known = this.#tree?.page === page ? this.#tree : null
    const changes = known && engine.layerChanges(page, this.#treeVersion)
    if (known && changes && !changes.full) {
      this.#treeVersion = changes.version
      this.#tree = patchTree(known, changes)
    } else {
      this.#treeVersion = engine.layerRows(page, []).version
      this.#tree = treeOf(engine, page)
    }
    return this.#tree
  }

  readonly subscribeTree = (listener: () => void): (() => void) => {
    this.#treeListeners.add(listener)
    return () => void this.#treeListeners.delete(listener)
  }

  /** The lists draw again in the next frame; never while a press on the canvas is held. */
  invalidateTree({ now = false } = {}): void {
    this.#treeStale = true
    this.#treeDirty = true
    if (now) return this.#refreshTree()
    if (this.#gesture || this.#treeFrame) return
    this.#treeFrame = requestAnimationFrame(() => {
      this.#treeFrame = 0
      if (!this.#gesture) this.#refreshTree()
    })
  }

  /** A shape's row shows its proportions: anew a few times a second while its size changes. */
  #followSizes(refs: readonly string[], masks: ArrayLike<number>) {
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
        this.invalidateTree()
      }, RESIZED_MS)
  }

  #refreshTree() {
    this.#treeDirty = false
    for (const listener of [...this.#treeListeners]) listener()
  }

  // ---------------------------------------------------------------- writes

  /**
   * While `write` runs, inside a step that an agent opened, edits and batches of whatever it calls belong to that step,
   * and selection and page are the agent's.
   */
  asActor<T>(write: () => T): T {
    const { store } = this
    const before = store.aside
    store.aside = true
    try {
      return write()
    } finally {
      store.aside = before
    }
  }

  /**
   * A value from a panel. Live values of a gesture share one open step, which the final one ends: a gesture is
   * one undo step. What fails is taken back whole. False when the engine takes no write now. An edit of another
   * name that somebody left open is a step of its own.
   */
  edit(label: string, info: Pick<ChangeInfo, 'final'>, write: () => void): boolean {
    if (this.store.aside) {
      write()
      return true
    }
    if (this.#openEdit !== label) this.finishEdit()
    if (this.#openEdit === null) {
      if (this.engine.txnBegin(label) !== OK) return false
      this.#openEdit = label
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

  /** Takes the live values of an open edit back. */
  cancelEdit(): void {
    if (this.#openEdit === null) return
    this.#openEdit = null
    this.engine.txnCancel()
  }

  /** Keeps the live values of an open edit, for a gesture whose end will not come. */
  finishEdit(): void {
    // a write that changes the selection is not over yet
    if (this.#openEdit === null || this.#writing) return
    this.#openEdit = null
    this.#commit()
  }

  /** Everything `write` changes is one undo step; inside another batch or edit it joins that one. */
  batch<T>(label: string, write: () => T): T {
    if (this.#batching || this.#openEdit !== null || this.store.aside) return write()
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

  /** Writes the same fields on layers as one undo step. */
  setProps(refs: readonly string[], fields: WrittenFields, label: string): void {
    this.batch(label, () => this.engine.setProps(refs, fields))
  }

  #commit() {
    this.runBeforeCommit()
    this.engine.txnCommit()
  }

  /** Runs just before a step of the user is committed, and may add to it. */
  beforeCommit(run: () => void): () => void {
    this.#beforeCommit.add(run)
    return () => void this.#beforeCommit.delete(run)
  }

  runBeforeCommit(): void {
    for (const run of [...this.#beforeCommit]) run()
  }

  // ---------------------------------------------------------------- the file

  setBackToFiles(go: (() => void) | null): void {
    this.#backToFiles = go
  }

  get backToFiles(): (() => void) | null {
    return this.#backToFiles
  }

  /** Photos, sounds and the like take seconds to read: who leaves meanwhile waits until they stand in the file. */
  arriving<T>(work: Promise<T>, how?: Parameters<Arrivals['add']>[1]): Promise<T> {
    return this.arrivals.add(work, how)
  }

  get isArriving(): boolean {
    return this.arrivals.any
  }

  /** Files that somebody asked for and doesn't have yet: who leaves meanwhile waits for these, too. */
  exporting<T>(work: Promise<T>): Promise<T> {
    this.#exports.add(work)
    const end = () => void this.#exports.delete(work)
    work.then(end, end)
    return work
  }

  /** Something would be lost with the page that the document doesn't hold. */
  get isUnfinished(): boolean {
    return this.isArriving || this.#exports.size > 0
  }

  /**
   * Everything of the file is stored; fails with the reason when something isn't. `works` is called when it is, and whoever
   * leaves has to wait for something else.
   */
  async flush(why: FlushFor = 'copy', works?: () => void): Promise<void> {
    // a row makes room for a path once that is done
    if (why === 'leave') this.engine.endVectorEdit()
    await this.#store(why)
    if (why !== 'leave') return
    this.#isLeaving = true
    try {
      // not before: whoever doesn't wait for the rest still has all else
      while (this.isUnfinished) {
        works?.()
        await Promise.allSettled([this.arrivals.settled(), ...this.#exports])
        await this.#store(why)
      }
    } finally {
      this.#isLeaving = false
    }
  }

  async #store(why: FlushFor): Promise<void> {
    await Promise.allSettled([...this.beforeFlush].map((task) => task(why)))
    await this.source.flush()
    const failed = this.source.saveState?.().failed
    if (failed) throw failed
  }

  dispose(): void {
    this.cancelEdit()
    endServices(this)
    for (const off of this.#cleanups.splice(0)) off()
    cancelAnimationFrame(this.#treeFrame)
    clearTimeout(this.#resizing)
    this.frameQueue.clear()
    this.#treeListeners.clear()
    this.images.dispose()
    this.vector.dispose()
  }
}
