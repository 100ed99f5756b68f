import type { CanvasKit } from 'canvaskit-wasm'
import { isLayer } from '../src/shared/document/kinds.ts'
import { apply, IDENTITY, invert } from '../src/shared/geometry/matrix.ts'
import { guidKey, type Message, messageToEngine } from '../src/shared/schema/index.ts'
import { Doc } from './doc/doc.ts'
import { LayerLog } from './doc/layer-log.ts'
import { chain, hasLeft, pageOf } from './doc/layers.ts'
import type { Marked } from './doc/marks.ts'
import { encodeChange, encodeNodes, orderedNodes } from './doc/message.ts'
import type { DocNode } from './doc/node.ts'
import { followSources } from './doc/sources.ts'
import { Trace } from './doc/trace.ts'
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
import { type GestureView, hooks } from './hooks.ts'
import type {
  CameraMove,
  CanvasView,
  Hands,
  InputMode,
  InteractionRef,
  LinkRef,
  PaintOrders,
  PlayerView,
} from './kernel.ts'
import type { Box, GUID, Layer, Vector } from './layer.ts'
import { DEV_FIELDS } from './steps/dev-fields.ts'
import { PlainChange } from './steps/plain.ts'
import { splitMessage } from './steps/split.ts'
import { type Commit, Steps, type StepsHost } from './steps/steps.ts'
import type { Write } from './steps/write.ts'

/** What a view option is worth when nobody sets it. */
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

/** Options that change how layers are painted, not what is drawn over them. */
const PAINTED_OPTIONS = [
  'outlines',
  'frameOutlines',
  'maskOutlines',
  'outlineHiddenLayers',
  'outlineObjectBounds',
] as const

/** A document with more nodes opens with the boxes it was stored with; layout follows in slices. */
const MOST_AT_ONCE = 4000
const NOTHING: readonly string[] = []
const NO_FIELDS: ReadonlySet<string> = new Set()

/** A command or write that was refused with a reason. */
export class Refused extends Error {
  constructor(readonly refusal: Refusal) {
    super(refusal.code)
  }
}

/** A write that ends with a status of its own. */
export class Failed extends Error {
  constructor(readonly status: number) {
    super(`status ${status}`)
  }
}

export interface Viewport {
  /** CSS pixels. */
  width: number
  height: number
  /** Device pixels per CSS pixel. */
  ratio: number
  pixelWidth: number
  pixelHeight: number
}

const NO_POSTS: ReadonlySet<string> = new Set()

type Insets = [left: number, top: number, right: number, bottom: number]
const RIM = 16

export interface InstanceOptions {
  sessionID: number
  theme: 'LIGHT' | 'DARK'
  wire: 'json' | 'kiwi'
}

/** One live engine. It runs without a canvas, and without CanvasKit as long as nobody asks for a picture. */
export class EngineInstance implements StepsHost {
  handle = 0
  readonly doc: Doc
  readonly steps: Steps
  theme: 'LIGHT' | 'DARK'
  wire: 'json' | 'kiwi'
  view: Required<ViewOptions> = { ...DEFAULT_VIEW }
  camera: Camera = { x: 0, y: 0, zoom: 1 }
  viewport: Viewport = { width: 0, height: 0, ratio: 1, pixelWidth: 0, pixelHeight: 0 }
  /** Covered by panels. */
  insets: Insets = [0, 0, 0, 0]
  /** What a bar over the canvas leaves free ends so far above the panels' lower edge. */
  bottomBar = 0
  /** How far a panel that floats over the canvas reaches in from the right; around it the canvas shows. */
  rightCard = 0
  /** How far the card over a board's first grid reaches up from there. */
  boardCard = 0
  /** The view that shows everything, until it moves. */
  fitted: Camera | null = null
  tool: EngineToolName = 'MOVE'
  hover: string | null = null
  /** More layers that a page points out with that one. */
  hoverMore: readonly string[] = []
  mode: InputMode | null = null
  /** The canvas and what it shows; null headless. */
  canvas: CanvasView | null = null
  input: Hands | null = null
  /** Null until somebody asks for one. */
  scenes: PaintOrders | null = null
  /** Null until somebody plays a prototype. */
  player: PlayerView | null = null
  viewer: { devEdits: boolean; inspect: boolean } | null = null
  nudge = { small: 1, big: 10 }
  /** Only this design is drawn, hit and fitted. */
  focus: string | null = null
  /** The ruler guide last clicked. */
  guide: GUID | null = null
  /** The interaction whose details are open, or its one link that was chosen on the canvas, where Delete means it. */
  link: InteractionRef | LinkRef | null = null
  /** The distance for developers that was last pressed, by its id. Delete means it. */
  measurement: string | null = null
  /** The point shown for turning the selection, on the page. */
  turningPoint: Vector | null = null
  glide: CameraMove | null = null
  peers: readonly Peer[] = []
  /** What this person says beside their pointer; without a point it stands where the pointer was last. */
  chat: { text: string; point: Vector | null; opacity: number } | null = null
  safeAreas: readonly SafeArea[] = []
  /** A Social page's grids of posts. */
  board: readonly BoardGrid[] = []
  boardDrop: { grid: string; ids: string[] } | null = null
  readonly layerLog = new LayerLog()
  /** The text behind the last failure. */
  lastError = ''

  #kit: CanvasKit | null
  #page: string | null = null
  #selections = new Map<string, readonly string[]>()
  /** An actor's own page and selection while it writes. */
  #actor: { page: string | null; refs: readonly string[] } | null = null
  #events: EngineEvent[] = []
  #told: { page: string | null; refs: readonly string[]; undo: UndoState }
  #laidPages = new Set<DocNode>()
  /** From the opening of a large page until its layout is done and shows. */
  #correcting = false
  /** Whether the next tick has something new to draw. */
  dirty = true

  constructor(options: InstanceOptions, kit: CanvasKit | null = null) {
    this.doc = new Doc(options.sessionID)
    this.theme = options.theme
    this.wire = options.wire
    this.#kit = kit
    this.steps = new Steps(this)
    this.#told = { page: null, refs: [], undo: this.steps.undoState() }
  }

  get kit(): CanvasKit {
    if (!this.#kit) throw new Error('this engine runs without CanvasKit')
    return this.#kit
  }
  /** The design in focus, while its page shows. */
  get focused(): DocNode | null {
    const design = this.focus ? this.doc.node(this.focus) : null
    return design?.page && design.page === this.shownPage ? design : null
  }
  #posts: { board: readonly BoardGrid[]; ids: ReadonlySet<string> } | null = null
  /** The posts of a board while all of it shows: each is one thing there, without a name of its own. */
  get posts(): ReadonlySet<string> {
    if (!this.view.assetChrome || !this.board.length || this.focused) return NO_POSTS
    if (this.#posts?.board !== this.board)
      this.#posts = { board: this.board, ids: new Set(this.board.flatMap(({ ids }) => ids)) }
    return this.#posts.ids
  }
  get headless() {
    return this.canvas === null
  }
  /** The person only looks at the file; an agent may be working on it all the same. */
  get readOnly(): boolean {
    return this.viewer !== null && this.#actor === null
  }
  /** Nobody may write here, not even notes: the store would have to keep that in a copy of its own. */
  get viewsOnly(): boolean {
    return this.viewer !== null && !this.viewer.devEdits
  }
  /** Whether the person may write what Dev Mode writes: notes, distances, statuses. */
  get mayNote(): boolean {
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
  /** Whether selection and page are a program's own now, and not the person's. */
  get aside(): boolean {
    return this.#actor !== null
  }
  /** The page on the canvas, whoever writes. */
  get shownPage(): DocNode | null {
    return this.doc.node(this.#page)
  }
  get selection(): readonly string[] {
    return this.#actor ? this.#actor.refs : this.shownSelection
  }
  get shownSelection(): readonly string[] {
    return (this.#page && this.#selections.get(this.#page)) || NOTHING
  }
  get selected(): Layer[] {
    return this.layers(this.selection)
  }

  #found: { refs: readonly string[]; population: number; layers: readonly Layer[] } | null = null
  /** The layers selected on the canvas, looked up once for all frames that show them. */
  get shownLayers(): readonly Layer[] {
    const refs = this.shownSelection
    const { population } = this.doc
    if (this.#found?.refs === refs && this.#found.population === population) return this.#found.layers
    const layers = this.layers(refs)
    // those in instances are named anew as these change
    this.#found = layers.some(({ holder }) => holder) ? null : { refs, population, layers }
    return layers
  }

  layers(refs: readonly string[]): Layer[] {
    const layers: Layer[] = []
    for (const ref of refs) {
      const layer = this.doc.layer(ref)
      if (layer) layers.push(layer)
    }
    return layers
  }

  select(refs: readonly string[]) {
    const kept = this.#outermost(refs)
    if (this.#actor) this.#actor.refs = kept
    else if (this.#page) {
      if (!sameRefs(kept, this.shownSelection)) this.turningPoint = this.link = this.measurement = null
      if (kept.length) this.guide = null
      this.#selections.set(this.#page, kept)
    }
    this.redraw()
  }

  /** Selects for a person: whoever was editing the text or the points of other layers is done with them. */
  choose(refs: readonly string[]) {
    if (!sameRefs(refs, this.shownSelection)) this.leaveMode()
    this.select(refs)
  }

  /** Ends what somebody has in hand, and writes nothing more of it. */
  letGo() {
    this.input?.cancel()
    if (this.steps.open && this.steps.open !== 'system') this.steps.cancel()
    this.setMode(null)
  }

  /** A person turns to something else than the text or the points that are being edited. */
  leaveMode() {
    if (this.mode && !this.#actor) this.setMode(null)
  }

  /** Known ids in their order, without layers below another listed one. */
  #outermost(refs: readonly string[]): string[] {
    const layers = new Map<string, Layer>()
    for (const ref of refs) {
      const layer = this.doc.layer(ref)
      if (layer && isLayer(layer.node.type)) layers.set(ref, layer)
    }
    const kept: string[] = []
    for (const [ref, { parent }] of layers) if (!chain(parent).some((up) => layers.has(up.id))) kept.push(ref)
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
    this.open(page)
    this.canvas?.pageShown()
    this.redraw()
  }

  restoreSelection(page: string | null, refs: readonly string[]) {
    const node = this.doc.node(page)
    if (node && node.page === node) this.showPage(node)
    this.select(refs)
  }

  actAs(scene: { page: string | null; refs: readonly string[] } | null) {
    this.#actor = scene && { page: scene.page, refs: [] }
    if (scene) this.select(scene.refs)
  }

  // ---------------------------------------------------------------- writing

  /** What undo and redo would do now. Whoever only looks takes back notes and the like alone. */
  undoState(): UndoState {
    return this.steps.undoState(!this.readOnly ? null : this.mayNote ? DEV_FIELDS : NO_FIELDS)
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
    this.raise({ type: 'REFUSED', ...refusal })
  }

  /** Whether nothing changed since boxes and views were last brought up to date. */
  get settled(): boolean {
    return this.doc.recent.size === 0 && this.doc.marked.size === 0
  }

  settle() {
    const { doc } = this
    if (doc.trace) hooks.keepSizes(doc)
    const view = this.#gestureView()
    const changed = doc.recent.size > 0
    // a part may touch further layers while it hears of the changes
    for (let round = 0; round < 4 && doc.recent.size; round++) {
      const recent = doc.recent
      doc.recent = new Trace(true, recent.size)
      hooks.changed(doc, recent, view)
    }
    hooks.catchUp(doc, view)
    doc.pose?.follow(changed)
    const isLaidOut = doc.marked.size > 0
    if (isLaidOut) hooks.layout(doc, doc.marked.take())
    const isPlayed = doc.pose?.playInstances(isLaidOut) ?? false
    // what plays in instances changes no layout around them
    if (isPlayed) doc.marked.take()
    if ((isLaidOut || isPlayed || doc.stale.colors.size) && followSources(doc)) this.settle()
  }

  #gestureView(): GestureView | null {
    const { viewport, camera } = this
    if (this.player?.view) return this.player.view
    if (this.steps.open !== 'gesture' || !viewport.width) return null
    const [width, height] = [viewport.width / camera.zoom, viewport.height / camera.zoom]
    return { page: this.shownPage, boxes: [{ ...this.toPage(0, 0), width, height }] }
  }

  /** Runs with all layers as the document has them, whatever time of a timeline they show. */
  atRest<T>(fn: () => T): T {
    return this.doc.pose ? this.doc.pose.atRest(fn) : fn()
  }

  /** Runs writes that go by what people see at such a time. */
  asShown<T>(fn: () => T): T {
    return this.doc.pose ? this.doc.pose.asShown(fn) : fn()
  }

  /** Frees what instances have shown, with its pictures. */
  release(what: 'idle' | 'unused' | 'all') {
    if (hooks.release(this.doc, what)) this.canvas?.dropEnded()
  }

  /** A page is laid out when it is first shown or read: a small one at once, a large one while it shows already. */
  open(page: DocNode) {
    if (this.#laidPages.has(page)) return
    this.#laidPages.add(page)
    if (this.doc.size <= MOST_AT_ONCE) this.doc.marked.add(page, 255)
    else for (const top of page.nodes) this.doc.owed.add(top)
    this.#correcting ||= this.doc.owed.size > 0
  }

  /** Lays a page out whole, now. */
  layOut(page: DocNode) {
    this.open(page)
    const { owed, marked } = this.doc
    for (const top of owed) if (top.page === page && owed.delete(top)) marked.add(top, 255)
    this.settle()
  }

  /** Whether some layers still have, or show with, the boxes that they were stored with. */
  get owesLayout(): boolean {
    return this.#correcting || this.doc.unsure.size > 0
  }

  /** Goes on with the indexes of a large document and the layout of its pages until the time is up. */
  layOutOwed(until: number) {
    const { doc } = this
    if (!hooks.index(doc, until)) return
    this.settle()
    this.scenes?.follow()
    // what this corrects is painted once, at its end, also when the rest is deleted meanwhile
    this.#correcting = true
    this.scenes?.postponeDamage(true)
    try {
      for (const top of doc.owed) {
        doc.layOutOwed(top)
        this.scenes?.follow()
        if (performance.now() >= until) break
      }
      if (!doc.owed.size) this.#lookBeyond(until)
    } finally {
      this.scenes?.postponeDamage(false)
    }
    if (doc.owed.size || doc.unsure.size) return
    this.#correcting = false
    this.scenes?.releaseDamage()
    this.redraw()
  }

  /** Learns what many instances show outside their boxes. */
  #lookBeyond(until: number) {
    const { doc, view } = this
    for (const instance of doc.unsure) {
      doc.unsure.delete(instance)
      if (hooks.hasOtherOverhang(instance, !!view.outlines)) doc.touch(instance, 0)
      if (performance.now() >= until) break
    }
    this.scenes?.follow()
  }

  /** Lays out what a layer lies in, for somebody who reads it or goes by its box. */
  layOutAround({ node }: Layer) {
    if (!node.page) return
    this.open(node.page)
    this.doc.layOutOwed(node)
  }

  layOutSelection() {
    if (this.doc.owed.size) for (const layer of this.selected) this.layOutAround(layer)
  }

  /** Pages nobody looked at yet. */
  unlaidPages(): DocNode[] {
    return this.doc.pages.filter((page) => !this.#laidPages.has(page))
  }

  committed({ kind, label, actor, message, refs }: Commit) {
    for (const part of message instanceof PlainChange ? [message] : splitMessage(message)) {
      const plain = part instanceof PlainChange
      const event = { type: 'DOCUMENT_CHANGED', kind, label, plain, ...(actor && { actor }) }
      this.raise(withMessage(event, part, this.wire, part === message ? refs : null))
    }
  }

  /** A change from elsewhere was applied. */
  peerChanged(message: Message) {
    this.raise(withMessage({ type: 'PEER_CHANGED', kind: 'SYSTEM' }, message, this.wire))
  }

  historyChanged() {}

  /** Texts set in another face now: measured and drawn anew. */
  fontsChanged() {
    const pages = [...this.#laidPages]
    this.#laidPages.clear()
    for (const page of pages) this.open(page)
    this.#fontsCame = true
    this.#takeFonts()
    this.canvas?.textsChanged()
    this.redraw()
  }

  #fontsCame = false

  /** What the parts store for a new font waits until no write is open. */
  #takeFonts() {
    if (!this.#fontsCame || this.steps.open) return
    this.#fontsCame = false
    hooks.fontsBound(this)
  }

  /** After a whole document came in; `again`: the same one as before. */
  loaded(page: string | null, again = false) {
    this.steps.forget()
    this.doc.pose?.forget()
    this.mode = again && this.mode?.readAnew ? this.mode : null
    this.#selections.clear()
    this.#laidPages.clear()
    this.#correcting = false
    this.scenes?.forget()
    this.#actor = null
    this.hover = null
    this.layerLog.reset()
    hooks.loaded(this.doc)
    const shown = this.doc.node(page) ?? this.doc.pages[0] ?? null
    this.#page = shown?.key ?? null
    if (shown) this.open(shown)
    this.settle()
    this.doc.changes.pages = true
    this.doc.told.clear()
    this.#told = {
      page: null,
      refs: ['none'],
      undo: { canUndo: true, canRedo: true, undoLabel: '', redoLabel: '' },
    }
    this.canvas?.loaded()
    this.raise({ type: 'STRUCTURE_CHANGED', parents: null, gone: [] })
    this.#isReadAnew = again
    this.redraw()
  }

  /** The changes that followed the document may still come. */
  #isReadAnew = false

  encode({ derived = false } = {}): Message {
    return encodeNodes(this.doc, orderedNodes(this.doc), { derived })
  }

  // ---------------------------------------------------------------- events

  raise(event: EngineEvent) {
    this.#events.push(event)
  }

  redraw() {
    this.dirty = true
  }

  setView(view: Required<ViewOptions>) {
    const old = this.view
    this.view = view
    this.redraw()
    if (PAINTED_OPTIONS.every((name) => old[name] === view[name])) return
    // outlines reach beyond frames that cut off what lies in them
    this.scenes?.forget()
    this.canvas?.lookChanged()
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
    this.raise({ type: 'TOOL_CHANGED', tool })
    this.redraw()
  }

  setCamera(camera: Camera) {
    // nobody's view follows what a program makes
    if (this.aside) return
    const { x, y, zoom } = this.camera
    if (camera.x === x && camera.y === y && camera.zoom === zoom) return
    this.camera = camera
    this.redraw()
  }

  /** `more`: outlined with it until the pointer moves over the canvas. */
  setHover(ref: string | null, more = NOTHING) {
    const same = this.hover === ref
    if (same && !more.length && !this.hoverMore.length) return
    this.hover = ref
    this.hoverMore = more
    if (!same) this.raise({ type: 'HOVER_CHANGED', ref })
    this.redraw()
  }

  /** The part of the canvas that no panel covers, in CSS pixels, with a rim for whoever magnifies its edge. */
  get seen(): Box {
    const [left, top, right, bottom] = this.insets.map((inset) => Math.max(0, inset - RIM)) as Insets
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
  /** From canvas pixels into a layer's own space. */
  toLayer(layer: Layer, x: number, y: number): Vector {
    const page = this.toPage(x, y)
    return apply(invert(layer.node.type === 'CANVAS' ? IDENTITY : this.doc.pageMatrix(layer)), page.x, page.y)
  }

  #toldMotion = 0
  #toldCamera: Camera = this.camera

  /** Everything that happened since the last call, in the order in which pages must hear it. */
  takeEvents(): EngineEvent[] {
    this.#collect()
    if (!this.#events.length) return []
    const events = this.#events
    this.#events = []
    // stable: events of one rank stay in the order in which they were raised
    return events.sort((a, b) => rankOf(a) - rankOf(b))
  }

  get hasEvents(): boolean {
    this.#collect()
    return this.#events.length > 0
  }

  #collect() {
    this.#takeFonts()
    this.settle()
    const changes = this.doc.takeChanges()
    const { groups, parents, gone } = changes
    if (changes.variables) this.raise({ type: 'VARIABLES_CHANGED' })
    if (changes.styles) this.raise({ type: 'STYLES_CHANGED' })
    if (this.#toldMotion !== this.doc.motion) {
      this.#toldMotion = this.doc.motion
      this.raise({ type: 'MOTION_CHANGED' })
    }
    if (changes.components.size)
      this.raise({ type: 'COMPONENTS_CHANGED', refs: [...changes.components].map((node) => node.key) })
    if (gone.size) this.#dropGone()
    this.layerLog.note(changes)
    if (parents.size || gone.size)
      this.raise({
        type: 'STRUCTURE_CHANGED',
        parents: parents.size > 1000 ? null : [...parents].map((node) => node.key),
        gone: goneLayers(gone),
      })
    if (groups.nodes.length) {
      const { refs, masks } = changedLayers(groups)
      if (refs.length) this.raise({ type: 'NODES_CHANGED', refs, fieldGroupMask: masks })
    }
    if (groups.nodes.length || parents.size || gone.size) {
      this.canvas?.documentChanged(changes)
      this.release('idle')
      this.mode?.outside?.(groups.nodes)
      this.redraw()
    }
    if (this.#isReadAnew) {
      this.#isReadAnew = false
      this.mode?.readAnew?.()
    }
    if (changes.pages) this.raise({ type: 'PAGES_CHANGED' })
    if (this.#toldCamera !== this.camera) {
      this.#toldCamera = this.camera
      this.raise({ type: 'CAMERA_CHANGED', ...this.camera })
      this.mode?.cameraMoved?.()
    }
    if (this.#actor) return
    const told = this.#told
    if (told.page !== this.#page) {
      told.page = this.#page
      if (this.#page) this.raise({ type: 'CURRENT_PAGE_CHANGED', pageId: this.#page })
      told.refs = ['none']
    }
    const refs = this.selection
    const known = sameRefs(told.refs, refs)
    // equal ones also take the old ones' place: comparing them again and again, each by its letters, takes long
    told.refs = refs
    if (!known) this.raise({ type: 'SELECTION_CHANGED', pageId: this.#page ?? '', refs: [...refs] })
    const undo = this.undoState()
    const old = told.undo
    if (
      undo.canUndo !== old.canUndo ||
      undo.canRedo !== old.canRedo ||
      undo.undoLabel !== old.undoLabel ||
      undo.redoLabel !== old.redoLabel
    ) {
      told.undo = undo
      this.raise({ type: 'UNDO_STATE', ...undo })
    }
  }

  #dropGone() {
    for (const [page, refs] of this.#selections) {
      const kept = refs.filter((ref) => {
        const layer = this.doc.layer(ref)
        return layer && pageOf(layer)?.key === page
      })
      if (kept.length < refs.length) this.#selections.set(page, kept)
    }
    const hovered = this.hover && this.doc.layer(this.hover)
    if (this.hover && (!hovered || hasLeft(this.shownPage, hovered))) this.setHover(null)
    const shown = this.shownPage
    if (shown?.page === shown && shown) return
    const next = this.doc.pages[0] ?? null
    this.#page = next?.key ?? null
    if (next) this.open(next)
    this.canvas?.pageShown()
  }
}

/** The layers that pages know of, with the groups of their fields that changed. */
function changedLayers({ nodes, bits }: Marked) {
  // with all its room from the start: growing would copy them several times
  const refs = new Array<string>(nodes.length)
  const masks = new Array<number>(nodes.length)
  let count = 0
  for (let i = 0; i < nodes.length; i++) {
    const node = nodes[i]!
    if (!node.page) continue
    refs[count] = node.key
    masks[count++] = bits[i]!
    if (node.type !== 'INSTANCE') continue
    for (const id of hooks.readInside(node)) {
      refs[count] = id
      masks[count++] = bits[i]!
    }
  }
  refs.length = masks.length = count
  return { refs, masks }
}

/** With what pages read inside of instances. */
function goneLayers(gone: ReadonlySet<DocNode>): string[] {
  const refs: string[] = []
  for (const node of gone) {
    refs.push(node.key)
    if (node.type === 'INSTANCE') for (const id of hooks.readInside(node)) refs.push(id)
  }
  return refs
}

const RANKS: Partial<Record<EngineEvent['type'], number>> = {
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

function rankOf(event: EngineEvent): number {
  return RANKS[event.type] ?? 7
}

function sameRefs(a: readonly string[], b: readonly string[]): boolean {
  if (a === b) return true
  if (a.length !== b.length) return false
  for (let i = 0; i < a.length; i++) if (a[i] !== b[i]) return false
  return true
}

/** The message is encoded, and turned into the page's form, only when somebody reads it. */
function withMessage(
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
      get: () => (shown ??= wire === 'json' ? messageToEngine(read()) : read()),
    },
  })
}
