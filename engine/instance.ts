import type { CanvasKit } from 'canvaskit-wasm'
import { isLayer } from '../src/shared/document/layer-kinds.ts'
import { IDENTITY_MATRIX, invert, transformPoint } from '../src/shared/geometry/matrix.ts'
import { guidKey, type Message, messageToEngineForm } from '../src/shared/schema/index.ts'
import type {
  CameraMove,
  CanvasInputHandler,
  CanvasView,
  InputMode,
  InteractionRef,
  LinkRef,
  PaintOrders,
  PlayerView,
} from './core-interfaces.ts'
import { Doc } from './doc/doc.ts'
import { LayerChangeLog } from './doc/layer-change-log.ts'
import { hasLeftPage, pageOf, withAncestors } from './doc/layer-tree.ts'
import type { NodesWithBits } from './doc/marked-nodes.ts'
import { createMessageFromNodes, encodeChange, nodesInStoredOrder } from './doc/message.ts'
import type { DocNode } from './doc/node.ts'
import { markSourceUsersForRedraw } from './doc/paint-sources.ts'
import { IndexedChangeLog } from './doc/trace.ts'
import type {
  BoardGrid,
  Camera,
  DocumentChange,
  EngineEvent,
  EngineToolName,
  Peer,
  Refusal,
  SafeArea,
  UndoState,
  ViewOptions,
} from './engine.ts'
import { hooks, type VisibleArea } from './hooks.ts'
import type { Box, GUID, Layer, Vector } from './layer.ts'
import { DEV_FIELDS } from './steps/dev-fields.ts'
import { PlainChange } from './steps/plain-change.ts'
import { splitMessage } from './steps/split-message.ts'
import { type CommittedStep, Steps, type StepsHost } from './steps/steps.ts'
import type { Write } from './steps/write.ts'

/** The view options that apply until a page sets others. */
export const DEFAULT_VIEW: Required<ViewOptions> = {
  pixelGrid: false,
  outlines: false,
  layoutGuides: true,
  rulers: false,
  snapToPixelGrid: true,
  showSlices: true,
  pixelPreview: 0,
  snapToGeometry: true,
  snapToObjects: true,
  keepToolSelected: false,
  showDimensions: true,
  flipWhileResizing: true,
  keyboardZoomsIntoSelection: false,
  invertZoom: false,
  scrollWheelZoom: false,
  rightDragPan: true,
  frameOutlines: false,
  maskOutlines: false,
  outlineHiddenLayers: false,
  outlineObjectBounds: false,
  assetChrome: false,
  highlightOnHover: true,
  hideCanvasUI: false,
  renameDuplicatedLayers: false,
  smartQuotes: false,
  rotateWithArrows: false,
  ctrlClickMenus: false,
  prototypeLinks: false,
}

/** View options that change how layers themselves are painted. A change of these discards all cached pixels. */
const PAINTED_OPTIONS = [
  'outlines',
  'frameOutlines',
  'maskOutlines',
  'outlineHiddenLayers',
  'outlineObjectBounds',
] as const

/**
 * In documents with more nodes than this, pages open with the positions and sizes that were stored. Layout follows in
 * time slices.
 */
const MAX_IMMEDIATE_LAYOUT = 4000
const NO_REFS: readonly string[] = []
const NO_FIELDS: ReadonlySet<string> = new Set()

/** Thrown to refuse a command or write with a reason, which the user sees. */
export class Refused extends Error {
  constructor(readonly refusal: Refusal) {
    super(refusal.code)
  }
}

/** Thrown to end a command with a status code instead of a reason. */
export class FailedWithStatus extends Error {
  constructor(readonly status: number) {
    super(`status ${status}`)
  }
}

export interface Viewport {
  /** The canvas size in CSS pixels. */
  width: number
  height: number
  /** Device pixels per CSS pixel. */
  ratio: number
  pixelWidth: number
  pixelHeight: number
}

const NO_POSTS: ReadonlySet<string> = new Set()

type Insets = [left: number, top: number, right: number, bottom: number]
const PANEL_MARGIN = 16

export interface InstanceOptions {
  sessionID: number
  theme: 'LIGHT' | 'DARK'
  wire: 'json' | 'kiwi'
}

/**
 * One running engine with one document. It can run without a canvas, and without CanvasKit unless something is drawn.
 */
export class EngineInstance implements StepsHost {
  handle = 0
  readonly doc: Doc
  readonly steps: Steps
  theme: 'LIGHT' | 'DARK'
  wire: 'json' | 'kiwi'
  view: Required<ViewOptions> = { ...DEFAULT_VIEW }
  camera: Camera = { x: 0, y: 0, zoom: 1 }
  viewport: Viewport = { width: 0, height: 0, ratio: 1, pixelWidth: 0, pixelHeight: 0 }
  /** How much of the canvas panels cover on each side, in CSS pixels. */
  insets: Insets = [0, 0, 0, 0]
  /** Height of the toolbar that floats over the bottom of the canvas, in CSS pixels. */
  bottomBar = 0
  /** Width that a floating panel covers at the right of the canvas, in CSS pixels. */
  rightCard = 0
  /** Height that the card above a board of posts covers at the top of the canvas, in CSS pixels. */
  boardCard = 0
  /** The camera position that "Zoom to fit" chose last. Equal to `camera` until the view moves. */
  zoomToFitCamera: Camera | null = null
  tool: EngineToolName = 'MOVE'
  hover: string | null = null
  /** Ids of further layers that a panel highlights together with the layer `hover`. */
  moreHighlighted: readonly string[] = []
  mode: InputMode | null = null
  /** What draws the canvas; null without one. */
  canvas: CanvasView | null = null
  input: CanvasInputHandler | null = null
  /** The pages' layers in paint order; null until first needed. */
  scenes: PaintOrders | null = null
  /** The prototype player; null until a prototype is first played. */
  player: PlayerView | null = null
  viewer: { devEdits: boolean; inspect: boolean } | null = null
  nudge = { small: 1, big: 10 }
  /**
   * The id of a design that is shown alone. Everything else on the page is neither drawn nor clickable. Null shows the
   * whole page.
   */
  focus: string | null = null
  /** The id of the ruler guide that was clicked last. Delete removes it. */
  guide: GUID | null = null
  /** The prototype interaction that is open in the panel, or the single arrow that was clicked. Delete removes it. */
  link: InteractionRef | LinkRef | null = null
  /** The id of the pinned measurement that was clicked last. Delete removes it. */
  measurement: string | null = null
  /** The movable centre for rotating the selection, in page coordinates. */
  turningPoint: Vector | null = null
  glide: CameraMove | null = null
  peers: readonly Peer[] = []
  /** The cursor chat that this user is typing. Without a point, the bubble follows the pointer. */
  chat: { text: string; point: Vector | null; opacity: number } | null = null
  safeAreas: readonly SafeArea[] = []
  /** The grids of posts on a page of the social media editor. */
  board: readonly BoardGrid[] = []
  boardDrop: { grid: string; ids: string[] } | null = null
  readonly layerLog = new LayerChangeLog()
  lastError = ''

  #kit: CanvasKit | null
  #page: string | null = null
  #selections = new Map<string, readonly string[]>()
  /** The current page and selection of an agent or program while it writes; null otherwise. */
  #actor: { page: string | null; refs: readonly string[] } | null = null
  #events: EngineEvent[] = []
  #reported: { page: string | null; refs: readonly string[]; undo: UndoState }
  #laidPages = new Set<DocNode>()
  /** Whether stored positions are still being replaced by computed ones on a large page that was just opened. */
  #isCorrectingLayout = false
  /** Whether the next frame has anything new to draw. */
  dirty = true

  constructor(options: InstanceOptions, kit: CanvasKit | null = null) {
    this.doc = new Doc(options.sessionID)
    this.theme = options.theme
    this.wire = options.wire
    this.#kit = kit
    this.steps = new Steps(this)
    this.#reported = { page: null, refs: [], undo: this.steps.undoState() }
  }

  get kit(): CanvasKit {
    if (!this.#kit) throw new Error('this engine runs without CanvasKit')
    return this.#kit
  }
  /** The design that is shown alone, or null if the whole page is shown. */
  get focused(): DocNode | null {
    const design = this.focus ? this.doc.node(this.focus) : null
    return design?.page && design.page === this.shownPage ? design : null
  }
  #posts: { board: readonly BoardGrid[]; ids: ReadonlySet<string> } | null = null
  /**
   * Ids of the posts on a board while the whole board is shown. Each post then behaves as one object, without a name
   * above it.
   */
  get postIds(): ReadonlySet<string> {
    if (!this.view.assetChrome || !this.board.length || this.focused) return NO_POSTS
    if (this.#posts?.board !== this.board)
      this.#posts = { board: this.board, ids: new Set(this.board.flatMap(({ ids }) => ids)) }
    return this.#posts.ids
  }
  get headless() {
    return this.canvas === null
  }
  /** Whether the user can't edit the file. Agents may still be writing to it. */
  get readOnly(): boolean {
    return this.viewer !== null && this.#actor === null
  }
  /** Whether nothing can be written at all, not even annotations. */
  get isStrictlyReadOnly(): boolean {
    return this.viewer !== null && !this.viewer.devEdits
  }
  /** Whether the user may write what Dev Mode writes, such as annotations, measurements and statuses. */
  get canWriteAnnotations(): boolean {
    return this.viewer?.devEdits ?? true
  }
  get busy(): boolean {
    return this.steps.open !== null || (this.mode?.busy ?? false)
  }

  // ---------------------------------------------------------------- page and selection

  get page(): DocNode | null {
    return this.doc.node(this.#actor ? this.#actor.page : this.#page)
  }
  get pageKey(): string | null {
    return this.#actor ? this.#actor.page : this.#page
  }
  /** Whether `selection` and `page` currently belong to a program or agent instead of the user. */
  get isProgramActing(): boolean {
    return this.#actor !== null
  }
  /** The page that the canvas shows, even while an agent works on another one. */
  get shownPage(): DocNode | null {
    return this.doc.node(this.#page)
  }
  get selection(): readonly string[] {
    return this.#actor ? this.#actor.refs : this.shownSelection
  }
  get shownSelection(): readonly string[] {
    return (this.#page && this.#selections.get(this.#page)) || NO_REFS
  }
  get selected(): Layer[] {
    return this.layers(this.selection)
  }

  #shownLayersCache: { refs: readonly string[]; population: number; layers: readonly Layer[] } | null = null
  /** The layers that the user selected, cached because every frame needs them. */
  get userSelectedLayers(): readonly Layer[] {
    const refs = this.shownSelection
    const { nodesVersion } = this.doc
    if (this.#shownLayersCache?.refs === refs && this.#shownLayersCache.population === nodesVersion)
      return this.#shownLayersCache.layers
    const layers = this.layers(refs)
    // layers inside instances get new objects when the instance changes, so they can't be cached
    this.#shownLayersCache = layers.some(({ containingInstance }) => containingInstance)
      ? null
      : { refs, population: nodesVersion, layers }
    return layers
  }

  layers(layerIds: readonly string[]): Layer[] {
    const layers: Layer[] = []
    for (const ref of layerIds) {
      const layer = this.doc.layer(ref)
      if (layer) layers.push(layer)
    }
    return layers
  }

  select(layerIds: readonly string[]) {
    const kept = this.#outermost(layerIds)
    if (this.#actor) this.#actor.refs = kept
    else if (this.#page) {
      if (!sameRefs(kept, this.shownSelection)) this.turningPoint = this.link = this.measurement = null
      if (kept.length) this.guide = null
      this.#selections.set(this.#page, kept)
    }
    this.redraw()
  }

  /** Selects layers for the user. If other layers are selected than before, this ends editing a text or path. */
  selectAsUser(layerIds: readonly string[]) {
    if (!sameRefs(layerIds, this.shownSelection)) this.leaveMode()
    this.select(layerIds)
  }

  /** Cancels the user's current drag and any open write, and leaves text or path editing. */
  cancelUserInput() {
    this.input?.cancel()
    if (this.steps.open && this.steps.open !== 'system') this.steps.cancel()
    this.setMode(null)
  }

  /** Ends editing a text or path, because the user turned to something else. */
  leaveMode() {
    if (this.mode && !this.#actor) this.setMode(null)
  }

  /** Returns the ids of layers that exist, and leaves out layers inside another listed layer. */
  #outermost(refs: readonly string[]): string[] {
    const layers = new Map<string, Layer>()
    for (const ref of refs) {
      const layer = this.doc.layer(ref)
      if (layer && isLayer(layer.node.type)) layers.set(ref, layer)
    }
    const kept: string[] = []
    for (const [ref, { parent }] of layers)
      if (!withAncestors(parent).some((up) => layers.has(up.id))) kept.push(ref)
    return kept
  }

  showPage(page: DocNode) {
    if (this.#actor) {
      if (this.#actor.page !== page.key) this.#actor = { page: page.key, refs: [] }
      return
    }
    if (this.#page === page.key) return
    this.mode?.end()
    this.#page = page.key
    this.hover = null
    this.preparePageLayout(page)
    this.canvas?.onPageShown()
    this.redraw()
  }

  showPageAndSelect(pageId: string | null, layerIds: readonly string[]) {
    const node = this.doc.node(pageId)
    if (node && node.page === node) this.showPage(node)
    this.select(layerIds)
  }

  setProgramContext(context: { page: string | null; refs: readonly string[] } | null) {
    this.#actor = context && { page: context.page, refs: [] }
    if (context) this.select(context.refs)
  }

  // ---------------------------------------------------------------- writing

  /** What undo and redo would do now. In a read-only file, the user can only undo annotations and the like. */
  undoState(): UndoState {
    return this.steps.undoState(!this.readOnly ? null : this.canWriteAnnotations ? DEV_FIELDS : NO_FIELDS)
  }

  write<T>(label: string, fn: (write: Write) => T): T {
    return this.steps.run(label, fn)
  }

  writeSystem<T>(fn: (write: Write) => T): T {
    return this.steps.run('', fn, 'system')
  }

  refuse(refusal: Refusal): never {
    throw new Refused(refusal)
  }

  refused(refusal: Refusal, toPerson: boolean) {
    if (!toPerson) this.refuse(refusal)
    this.emit({ type: 'REFUSED', ...refusal })
  }

  /** Whether layout and indexes are up to date with all changes. */
  get isUpToDate(): boolean {
    return this.doc.recentChanges.size === 0 && this.doc.pendingForLayout.size === 0
  }

  updateDerivedState() {
    const { doc } = this
    if (doc.trace) hooks.keepInstanceSizes(doc)
    const view = this.#gestureView()
    const changed = doc.recentChanges.size > 0
    // handling changes can mark further layers as changed, so repeat this until there are none
    for (let round = 0; round < 4 && doc.recentChanges.size; round++) {
      const recent = doc.recentChanges
      doc.recentChanges = new IndexedChangeLog(true, recent.size)
      hooks.changed(doc, recent, view)
    }
    hooks.updateSkippedInstances(doc, view)
    doc.animation?.updateAnimatedLayers(changed)
    const isLaidOut = doc.pendingForLayout.size > 0
    if (isLaidOut) hooks.layout(doc, doc.pendingForLayout.take())
    const isPlayed = doc.animation?.updateInstanceAnimation(isLaidOut) ?? false
    // animation inside instances doesn't change the layout around them
    if (isPlayed) doc.pendingForLayout.take()
    if ((isLaidOut || isPlayed || doc.stalePaintOrder.colors.size) && markSourceUsersForRedraw(doc))
      this.updateDerivedState()
  }

  #gestureView(): VisibleArea | null {
    const { viewport, camera } = this
    if (this.player?.view) return this.player.view
    if (this.steps.open !== 'gesture' || !viewport.width) return null
    const [width, height] = [viewport.width / camera.zoom, viewport.height / camera.zoom]
    return { page: this.shownPage, boxes: [{ ...this.toPage(0, 0), width, height }] }
  }

  /** Runs `fn` with all layers as they are in the document, without the animation that the canvas shows. */
  withoutAnimation<T>(fn: () => T): T {
    return this.doc.animation ? this.doc.animation.withoutAnimation(fn) : fn()
  }

  /** Runs writes that refer to what the user sees, including the animation at the current time. */
  asShown<T>(fn: () => T): T {
    return this.doc.animation ? this.doc.animation.asShown(fn) : fn()
  }

  /**
   * Frees shared layer trees of instances, with their cached pixels. `what` selects the trees, as in
   * `Hooks.freeSharedLayers`.
   */
  freeSharedLayers(what: 'idle' | 'unused' | 'all') {
    if (hooks.freeSharedLayers(this.doc, what)) this.canvas?.dropUnusedSharedLayers()
  }

  /**
   * Prepares a page for being shown or read. In a small document its layout runs next; in a large one it follows later,
   * in time slices.
   */
  preparePageLayout(page: DocNode) {
    if (this.#laidPages.has(page)) return
    this.#laidPages.add(page)
    if (this.doc.size <= MAX_IMMEDIATE_LAYOUT) this.doc.pendingForLayout.add(page, 255)
    else for (const top of page.nodes) this.doc.pendingTopLayers.add(top)
    this.#isCorrectingLayout ||= this.doc.pendingTopLayers.size > 0
  }

  /** Lays out a whole page now. */
  layOutPage(page: DocNode) {
    this.preparePageLayout(page)
    const { pendingTopLayers, pendingForLayout } = this.doc
    for (const top of pendingTopLayers)
      if (top.page === page && pendingTopLayers.delete(top)) pendingForLayout.add(top, 255)
    this.updateDerivedState()
  }

  /** Whether some layers still show stored positions and sizes instead of computed ones. */
  get hasPendingLayout(): boolean {
    return this.#isCorrectingLayout || this.doc.instancesToMeasure.size > 0
  }

  /** Continues indexing and laying out a large document until the time `deadline`. */
  continuePendingLayout(deadline: number) {
    const { doc } = this
    if (!hooks.index(doc, deadline)) return
    this.updateDerivedState()
    this.scenes?.applyPendingChanges()
    // repaint only once, when all corrections are done
    this.#isCorrectingLayout = true
    this.scenes?.postponeDamage(true)
    try {
      for (const top of doc.pendingTopLayers) {
        doc.completePendingLayout(top)
        this.scenes?.applyPendingChanges()
        if (performance.now() >= deadline) break
      }
      if (!doc.pendingTopLayers.size) this.#remeasureUnsureInstances(deadline)
    } finally {
      this.scenes?.postponeDamage(false)
    }
    if (doc.pendingTopLayers.size || doc.instancesToMeasure.size) return
    this.#isCorrectingLayout = false
    this.scenes?.releaseDamage()
    this.redraw()
  }

  /** Measures instances that may show content outside their boxes, until the time `deadline`. */
  #remeasureUnsureInstances(deadline: number) {
    const { doc, view } = this
    for (const instance of doc.instancesToMeasure) {
      doc.instancesToMeasure.delete(instance)
      if (hooks.remeasureOverhang(instance, !!view.outlines)) doc.markChanged(instance, 0)
      if (performance.now() >= deadline) break
    }
    this.scenes?.applyPendingChanges()
  }

  /** Completes the pending layout around a layer before its position or size is read. */
  completeLayoutAround({ node }: Layer) {
    if (!node.page) return
    this.preparePageLayout(node.page)
    this.doc.completePendingLayout(node)
  }

  completeSelectionLayout() {
    if (this.doc.pendingTopLayers.size) for (const layer of this.selected) this.completeLayoutAround(layer)
  }

  /** Pages that were never shown or read, and so have no layout yet. */
  pagesWithoutLayout(): DocNode[] {
    return this.doc.pages.filter((page) => !this.#laidPages.has(page))
  }

  reportCommittedStep({ kind, label, actor, message, refs }: CommittedStep) {
    for (const part of message instanceof PlainChange ? [message] : splitMessage(message)) {
      const plain = part instanceof PlainChange
      const event = { type: 'DOCUMENT_CHANGED', kind, label, plain, ...(actor && { actor }) }
      this.emit(withLazyMessage(event, part, this.wire, part === message ? refs : null))
    }
  }

  /** Reports that a change by another user was applied. */
  peerChanged(message: Message) {
    this.emit(withLazyMessage({ type: 'PEER_CHANGED', kind: 'SYSTEM' }, message, this.wire))
  }

  historyChanged() {}

  /** Measures and draws all texts again, because fonts were loaded. */
  updateForNewFonts() {
    const pages = [...this.#laidPages]
    this.#laidPages.clear()
    for (const page of pages) this.preparePageLayout(page)
    this.#hasNewFonts = true
    this.#storeFontResults()
    this.canvas?.repaintTexts()
    this.redraw()
  }

  #hasNewFonts = false

  /** Lets layout and text store their results for new fonts, as soon as no write is open. */
  #storeFontResults() {
    if (!this.#hasNewFonts || this.steps.open) return
    this.#hasNewFonts = false
    hooks.onFontsLoaded(this)
  }

  /**
   * Resets all state after a whole document was loaded. `isSameDocument`: it is the same document as before, so text
   * editing can continue.
   */
  resetAfterLoad(pageId: string | null, isSameDocument = false) {
    this.steps.forget()
    this.doc.animation?.forget()
    this.mode = isSameDocument && this.mode?.readAnew ? this.mode : null
    this.#selections.clear()
    this.#laidPages.clear()
    this.#isCorrectingLayout = false
    this.scenes?.discardAll()
    this.#actor = null
    this.hover = null
    this.layerLog.reset()
    hooks.onDocumentLoaded(this.doc)
    const shown = this.doc.node(pageId) ?? this.doc.pages[0] ?? null
    this.#page = shown?.key ?? null
    if (shown) this.preparePageLayout(shown)
    this.updateDerivedState()
    this.doc.changes.pages = true
    this.doc.unreportedChanges.clear()
    this.#reported = {
      page: null,
      refs: ['none'],
      undo: { canUndo: true, canRedo: true, undoLabel: '', redoLabel: '' },
    }
    this.canvas?.onDocumentLoaded()
    this.emit({ type: 'STRUCTURE_CHANGED', parents: null, gone: [] })
    this.#wasLoadedAgain = isSameDocument
    this.redraw()
  }

  /**
   * Whether the open document was just loaded again. Once the changes made since the loaded state have been applied
   * too, the text editor reads its text again and continues.
   */
  #wasLoadedAgain = false

  encode({ derived = false } = {}): Message {
    return createMessageFromNodes(this.doc, nodesInStoredOrder(this.doc), { derived })
  }

  // ---------------------------------------------------------------- events

  emit(event: EngineEvent) {
    this.#events.push(event)
  }

  redraw() {
    this.dirty = true
  }

  setViewOptions(view: Required<ViewOptions>) {
    const old = this.view
    this.view = view
    this.redraw()
    if (PAINTED_OPTIONS.every((name) => old[name] === view[name])) return
    // discard the lists of painted layers, because outline mode also shows layers that frames clip
    this.scenes?.discardAll()
    this.canvas?.discardCachedPixels()
  }

  setMode(mode: InputMode | null) {
    if (this.mode === mode) return
    const old = this.mode
    this.mode = mode
    old?.end()
    this.redraw()
  }

  setTool(tool: EngineToolName) {
    if (this.tool === tool) return
    this.tool = tool
    this.emit({ type: 'TOOL_CHANGED', tool })
    this.redraw()
  }

  setCamera(camera: Camera) {
    // what a program creates must not move the user's view
    if (this.isProgramActing) return
    const { x, y, zoom } = this.camera
    if (camera.x === x && camera.y === y && camera.zoom === zoom) return
    this.camera = camera
    this.redraw()
  }

  /**
   * Sets the layer under the pointer. `alsoHighlighted`: other layers to highlight with it until the pointer moves over
   * the canvas.
   */
  setHover(layerId: string | null, alsoHighlighted = NO_REFS) {
    const same = this.hover === layerId
    if (same && !alsoHighlighted.length && !this.moreHighlighted.length) return
    this.hover = layerId
    this.moreHighlighted = alsoHighlighted
    if (!same) this.emit({ type: 'HOVER_CHANGED', ref: layerId })
    this.redraw()
  }

  /** The part of the canvas that no panel covers, in CSS pixels, extended by a small margin under the panels. */
  get visibleCanvasArea(): Box {
    const [left, top, right, bottom] = this.insets.map((inset) => Math.max(0, inset - PANEL_MARGIN)) as Insets
    const { width, height } = this.viewport
    return {
      x: left,
      y: top,
      width: Math.max(0, width - left - right),
      height: Math.max(0, height - top - bottom),
    }
  }

  toPage(x: number, y: number): Vector {
    const { camera } = this
    return { x: (x - camera.x) / camera.zoom, y: (y - camera.y) / camera.zoom }
  }
  toScreen(x: number, y: number): Vector {
    const { camera } = this
    return { x: x * camera.zoom + camera.x, y: y * camera.zoom + camera.y }
  }
  /** Converts a position on the canvas into a layer's own coordinates. */
  toLayer(layer: Layer, x: number, y: number): Vector {
    const page = this.toPage(x, y)
    return transformPoint(
      invert(layer.node.type === 'CANVAS' ? IDENTITY_MATRIX : this.doc.pageMatrix(layer)),
      page.x,
      page.y,
    )
  }

  #reportedMotionVersion = 0
  #reportedCamera: Camera = this.camera

  /** Returns all events since the last call, in the order in which pages must receive them. */
  takeEvents(): EngineEvent[] {
    this.#collectEvents()
    if (!this.#events.length) return []
    const events = this.#events
    this.#events = []
    // the sort is stable: events of equal rank keep their order
    return events.sort((a, b) => eventOrderOf(a) - eventOrderOf(b))
  }

  get hasEvents(): boolean {
    this.#collectEvents()
    return this.#events.length > 0
  }

  #collectEvents() {
    this.#storeFontResults()
    this.updateDerivedState()
    const changes = this.doc.takeChanges()
    const { groups, parents, gone } = changes
    if (changes.variables) this.emit({ type: 'VARIABLES_CHANGED' })
    if (changes.styles) this.emit({ type: 'STYLES_CHANGED' })
    if (this.#reportedMotionVersion !== this.doc.animationVersion) {
      this.#reportedMotionVersion = this.doc.animationVersion
      this.emit({ type: 'MOTION_CHANGED' })
    }
    if (changes.components.size)
      this.emit({ type: 'COMPONENTS_CHANGED', refs: [...changes.components].map((node) => node.key) })
    if (gone.size) this.#forgetRemovedLayers()
    this.layerLog.addChanges(changes)
    if (parents.size || gone.size)
      this.emit({
        type: 'STRUCTURE_CHANGED',
        parents: parents.size > 1000 ? null : [...parents].map((node) => node.key),
        gone: listRemovedLayers(gone),
      })
    if (groups.nodes.length) {
      const { refs, masks } = listChangedLayers(groups)
      if (refs.length) this.emit({ type: 'NODES_CHANGED', refs, fieldGroupMask: masks })
    }
    if (groups.nodes.length || parents.size || gone.size) {
      this.canvas?.documentChanged(changes)
      this.freeSharedLayers('idle')
      this.mode?.outside?.(groups.nodes)
      this.redraw()
    }
    if (this.#wasLoadedAgain) {
      this.#wasLoadedAgain = false
      this.mode?.readAnew?.()
    }
    if (changes.pages) this.emit({ type: 'PAGES_CHANGED' })
    if (this.#reportedCamera !== this.camera) {
      this.#reportedCamera = this.camera
      this.emit({ type: 'CAMERA_CHANGED', ...this.camera })
      this.mode?.cameraMoved?.()
    }
    if (this.#actor) return
    const reported = this.#reported
    if (reported.page !== this.#page) {
      reported.page = this.#page
      if (this.#page) this.emit({ type: 'CURRENT_PAGE_CHANGED', pageId: this.#page })
      reported.refs = ['none']
    }
    const refs = this.selection
    const known = sameRefs(reported.refs, refs)
    // keep the new array even if its content is the same: comparing the same array again is fast
    reported.refs = refs
    if (!known) this.emit({ type: 'SELECTION_CHANGED', pageId: this.#page ?? '', refs: [...refs] })
    const undo = this.undoState()
    const old = reported.undo
    if (
      undo.canUndo !== old.canUndo ||
      undo.canRedo !== old.canRedo ||
      undo.undoLabel !== old.undoLabel ||
      undo.redoLabel !== old.redoLabel
    ) {
      reported.undo = undo
      this.emit({ type: 'UNDO_STATE', ...undo })
    }
  }

  #forgetRemovedLayers() {
    for (const [page, refs] of this.#selections) {
      const kept = refs.filter((ref) => {
        const layer = this.doc.layer(ref)
        return layer && pageOf(layer)?.key === page
      })
      if (kept.length < refs.length) this.#selections.set(page, kept)
    }
    const hovered = this.hover && this.doc.layer(this.hover)
    if (this.hover && (!hovered || hasLeftPage(this.shownPage, hovered))) this.setHover(null)
    const shown = this.shownPage
    if (shown?.page === shown && shown) return
    const next = this.doc.pages[0] ?? null
    this.#page = next?.key ?? null
    if (next) this.preparePageLayout(next)
    this.canvas?.onPageShown()
  }
}

/** Returns the ids of the changed layers that pages know, with the groups of their fields that changed. */
function listChangedLayers({ nodes, bits }: NodesWithBits) {
  // allocate the full length, as growing arrays would be copied several times
  const refs = new Array<string>(nodes.length)
  const masks = new Array<number>(nodes.length)
  let count = 0
  for (let i = 0; i < nodes.length; i++) {
    const node = nodes[i]!
    if (!node.page) continue
    refs[count] = node.key
    masks[count++] = bits[i]!
    if (node.type !== 'INSTANCE') continue
    for (const id of hooks.trackedInnerLayers(node)) {
      refs[count] = id
      masks[count++] = bits[i]!
    }
  }
  refs.length = masks.length = count
  return { refs, masks }
}

/** Returns the ids of removed nodes, and of the layers that pages have read inside removed instances. */
function listRemovedLayers(gone: ReadonlySet<DocNode>): string[] {
  const refs: string[] = []
  for (const node of gone) {
    refs.push(node.key)
    if (node.type === 'INSTANCE') for (const id of hooks.trackedInnerLayers(node)) refs.push(id)
  }
  return refs
}

const EVENT_ORDER: Partial<Record<EngineEvent['type'], number>> = {
  REQUEST_FONT: 0,
  REQUEST_IMAGE: 0,
  REQUEST_INLINE_EDIT: 0,
  REQUEST_RENAME: 0,
  STYLES_CHANGED: 1,
  VARIABLES_CHANGED: 1,
  MOTION_CHANGED: 1,
  COMPONENTS_CHANGED: 1,
  STRUCTURE_CHANGED: 2,
  NODES_CHANGED: 3,
  PAGES_CHANGED: 4,
  CURRENT_PAGE_CHANGED: 5,
  SELECTION_CHANGED: 6,
  UNDO_STATE: 8,
  DOCUMENT_CHANGED: 9,
  PEER_CHANGED: 9,
}

function eventOrderOf(event: EngineEvent): number {
  return EVENT_ORDER[event.type] ?? 7
}

function sameRefs(a: readonly string[], b: readonly string[]): boolean {
  if (a === b) return true
  if (a.length !== b.length) return false
  for (let i = 0; i < a.length; i++) if (a[i] !== b[i]) return false
  return true
}

/** Adds the message to an event. It is encoded and converted only when a listener reads it. */
function withLazyMessage(
  event: object,
  change: Message | PlainChange,
  wire: 'json' | 'kiwi',
  refs: string[] | null = null,
): EngineEvent {
  let bytes: Uint8Array | null = null
  let shown: DocumentChange['message'] | null = null
  const read = () => (change instanceof PlainChange ? change.message : change)
  return Object.defineProperties(event as EngineEvent, {
    refs: { get: () => (refs ??= (read().nodeChanges ?? []).map(({ guid }) => guidKey(guid!))) },
    bytes: {
      enumerable: true,
      get: () => (bytes ??= change instanceof PlainChange ? change.encode() : encodeChange(change)),
    },
    message: {
      enumerable: true,
      get: () => (shown ??= wire === 'json' ? messageToEngineForm(read()) : read()),
    },
  })
}
