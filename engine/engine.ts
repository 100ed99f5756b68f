import type { Awaited } from '../src/shared/export/settings.ts'
import type { Box, Point } from '../src/shared/geometry/matrix.ts'
import type { PictureCopy } from '../src/shared/look/copies.ts'
import type { PathData } from '../src/shared/look/path.ts'
import type { TimelineModel } from '../src/shared/motion/model.ts'
import type { ResolvedMotion } from '../src/shared/motion/resolved.ts'
import type { MotionSamples, MotionShape, RasterPart } from '../src/shared/motion/scene.ts'
import type { DerivedTextData, EngineMessage, EngineNodeChange, Message } from '../src/shared/schema/index.ts'
import type { CommandName } from './commands/names.ts'
import type { Moment } from './doc/doc.ts'
import type { FileNames } from './doc/names.ts'
import type { PresentCalls } from './player/types.ts'

/**
 * The engine as pages see it: every call, event and number. References are GUID texts "s:l" ("I…;…" inside
 * instances), records are in engine form: texts for GUIDs, names for enumerations.
 */

// ---------------------------------------------------------------- numbers

export const OK = 0
export const E_HANDLE = -1
export const E_NOT_FOUND = -2
export const E_INVALID = -3
export const E_BUSY = -4
export const E_MEMORY = -5
export const E_READONLY = -6
export const E_INTERNAL = -7
export const E_UNSUPPORTED = -8
/** 0 for success, a negative code otherwise. */
export type Status = number
export const Status = {
  OK,
  E_HANDLE,
  E_NOT_FOUND,
  E_INVALID,
  E_BUSY,
  E_MEMORY,
  E_READONLY,
  E_INTERNAL,
  E_UNSUPPORTED,
} as const

export const PointerType = { DOWN: 0, MOVE: 1, UP: 2, CANCEL: 3, ENTER: 4, LEAVE: 5 } as const
export type PointerType = (typeof PointerType)[keyof typeof PointerType]

export const MOD_SHIFT = 1
export const MOD_ALT = 2
export const MOD_CTRL = 4
export const MOD_META = 8
/** Command on a Mac, Control elsewhere; set beside the key it stands for. */
export const MOD_PRIMARY = 16

export const POINTER_CAPTURE = 1
export const POINTER_HANDLED = 2
export const KEY_HANDLED = 1
export const TICK_NEEDS_RENDER = 1
export const CMD_ENABLED = 1
export const CMD_CHECKED = 2

export const WHEEL_MOUSE = 1
export const WHEEL_TRACKPAD = 2
export const WHEEL_PINCH = 4

export const INCLUDE_CHILD_IDS = 1
export const READ_SUBTREE = 2
export const READ_VISIBLE_ONLY = 4

export const OUTLINE_FLAGS = { group: 1, stateGroup: 2, derived: 4, slotHost: 8, flow: 16 } as const

/** Field groups of NODES_CHANGED; the two lowest are all that a canvas drag changes. */
export const FieldGroup = {
  GEOMETRY: 1,
  SHAPE: 2,
  DETAILS: 4,
  LAYOUT: 8,
  COLORS: 16,
  COMPONENT: 32,
  TEXT: 64,
  REST: 128,
} as const
/** What a row of the layer list shows. */
export const DETAIL_GROUPS = FieldGroup.DETAILS
export const LAYOUT_GROUP = FieldGroup.LAYOUT
export const COLOR_GROUPS = FieldGroup.COLORS

export const IMAGE_STRAIGHT = 1
export const IMAGE_DISPLAY_P3 = 2

/** In this order: the engine takes a tool as its place in the list. */
export const ENGINE_TOOLS = [
  'MOVE',
  'SCALE',
  'HAND',
  'FRAME',
  'SECTION',
  'SLICE',
  'RECTANGLE',
  'LINE',
  'ARROW',
  'ELLIPSE',
  'POLYGON',
  'STAR',
  'IMAGE',
  'PEN',
  'PENCIL',
  'TEXT',
  'COMMENT',
  'ANNOTATION',
  'MEASUREMENT',
  'EYEDROPPER',
  'BRUSH',
  'TEXT_PATH',
  'ANCHOR_POINT',
] as const
export type EngineToolName = (typeof ENGINE_TOOLS)[number]

/** The tools for a path that is being edited. */
export const VECTOR_TOOLS = [
  'MOVE',
  'LASSO',
  'PEN',
  'BEND',
  'PAINT_BUCKET',
  'CUT',
  'ERASE',
  'SHAPE_BUILDER',
  'VARIABLE_WIDTH',
] as const
export type VectorTool = (typeof VECTOR_TOOLS)[number]

// ---------------------------------------------------------------- records

export type { Point }
export interface Camera {
  /** screen = page × zoom + (x, y), in canvas CSS pixels. */
  x: number
  y: number
  zoom: number
}
export interface PageRow {
  guid: string
  name: string
  backgroundColor: { r: number; g: number; b: number; a: number }
  backgroundOpacity: number
  backgroundEnabled: boolean
}
export interface NodeRecord extends EngineNodeChange {
  guid: string
  type: NonNullable<EngineNodeChange['type']>
  childIds?: string[]
  /** A layer inside an instance. */
  derived?: boolean
  slotHost?: boolean
}
export interface Refusal {
  code: string
  name?: string
  n?: number
}
export interface CommandResult {
  status: Status
  /** What the command made, the principal one first. */
  created: string[]
  /** Only with E_INVALID. */
  error?: Refusal
}
export interface EnginePixels {
  /** Straight alpha, rows from the top. */
  pixels: Uint8ClampedArray<ArrayBuffer>
  width: number
  height: number
}
export interface TraceOptions {
  mode: 'FULL_COLOR' | 'GRAYSCALE' | 'BLACK_WHITE'
  colors: number
  grays: number
  /** BLACK_WHITE: from here on it is white */
  threshold: number
}

/** Shapes found in a picture. */
export interface Traced {
  layers: { color: [r: number, g: number, b: number]; path: PathData }[]
  /** Too detailed: traced at half size */
  exceeded: boolean
}

export interface LayerOutline {
  version: number
  ids: string[]
  parents: Int32Array
  kinds: Int32Array
  types: string[]
}
export interface LayerChanges {
  full: boolean
  version: number
  nodes: NodeRecord[]
  removed: string[]
}
export interface EngineStats {
  /** 'software': drawn by the processor, since the graphics card is a program or missing. */
  gfx: 'webgpu' | 'webgl2' | 'software' | 'none'
  nodes: number
  /** Script time of the last frame in ms. */
  frame: number
  /** Layers painted for the last frame. */
  layers: number
  pictures: number
  tiles: number
  /** Living CanvasKit objects that this engine owns. */
  objects: number
  /** Texts whose letters were outlined for copies of the document so far. */
  outlinedTexts: number
  [count: string]: number | string
}
export interface Peer {
  id: string
  name: string
  color: string
  cursor: Point | null
  selection: string[]
  chat: string | null
  chatOpacity?: number
}
export type BoxNumbers = [x: number, y: number, width: number, height: number]
export interface BoardGrid {
  key: string
  ids: string[]
  cells: BoxNumbers[]
  more: BoxNumbers[]
  frame?: BoxNumbers
}
/** Bands along a post's edges that platforms lay their own controls over. */
export interface SafeArea {
  id: string
  insets: { top: number; right: number; bottom: number; left: number }
  color: string
}
export interface ViewOptions {
  pixelGrid?: boolean
  outlines?: boolean
  layoutGuides?: boolean
  rulers?: boolean
  snapToPixelGrid?: boolean
  showSlices?: boolean
  pixelPreview?: 0 | 1 | 2
  snapToGeometry?: boolean
  snapToObjects?: boolean
  keepToolSelected?: boolean
  showDimensions?: boolean
  flipWhileResizing?: boolean
  keyboardZoomsIntoSelection?: boolean
  invertZoom?: boolean
  scrollWheelZoom?: boolean
  rightDragPan?: boolean
  frameOutlines?: boolean
  maskOutlines?: boolean
  outlineHiddenLayers?: boolean
  outlineObjectBounds?: boolean
  assetChrome?: boolean
  highlightOnHover?: boolean
  hideCanvasUI?: boolean
  renameDuplicatedLayers?: boolean
  smartQuotes?: boolean
  rotateWithArrows?: boolean
  ctrlClickMenus?: boolean
  /** Where interactions lead, and handles that pull new ones out of layers. */
  prototypeLinks?: boolean
}

export interface EngineOptions {
  sessionID?: number
  theme?: 'DARK' | 'LIGHT'
  wire?: 'json' | 'kiwi'
  /** `software` draws in memory, beside a canvas that has the graphics card. */
  gfx?: 'auto' | 'webgpu' | 'webgl2' | 'software'
}

export type ChangeKind = 'user' | 'system' | 'peer' | 'remote' | 'load' | 'restore'

// ---------------------------------------------------------------- events

interface Field {
  ref: string
  x: number
  y: number
  width: number
  height: number
}
export interface EngineEvents {
  /** One committed change that must be stored. Comes last of all events of its call. */
  DOCUMENT_CHANGED: DocumentChange
  /** A peer's change was applied; nothing to store. */
  PEER_CHANGED: DocumentChange
  NODES_CHANGED: { refs: string[]; fieldGroupMask: number[] }
  /** `parents`: null for an unknown extent. `gone`: what left the document, or its page. */
  STRUCTURE_CHANGED: { parents: string[] | null; gone: string[] }
  SELECTION_CHANGED: { pageId: string; refs: string[] }
  CURRENT_PAGE_CHANGED: { pageId: string }
  PAGES_CHANGED: object
  CAMERA_CHANGED: Camera
  HOVER_CHANGED: { ref: string | null }
  TOOL_CHANGED: { tool: EngineToolName }
  UNDO_STATE: UndoState
  TEXT_EDIT: {
    active: boolean
    ref: string
    selStart?: number
    selEnd?: number
    caretRectCss?: Box
    composing?: boolean
  }
  VECTOR_EDIT: { active: boolean; [state: string]: unknown }
  PAINT_EDIT: { active: boolean; ref?: string; paints?: string; index?: number; stop?: number }
  PATH_TOOL: { active: boolean; [state: string]: unknown }
  INSTANCE_NAVIGATION: { returnTo?: string | null }
  REQUEST_FONT: { family: string; style: string }
  REQUEST_IMAGE: {
    hash: string
    thumbHash?: string
    thumbnailHash?: string
    maxDevicePx?: number
    /** The canvas draws from a copy in memory, whose longer side has at least so many pixels. */
    copySide?: number
  }
  COMPONENTS_CHANGED: { refs: string[] }
  STYLES_CHANGED: object
  VARIABLES_CHANGED: object
  MOTION_CHANGED: object
  /** What a person set became a keyframe at the playhead. */
  KEYFRAME_SET: object
  COLOR_PICK: Point
  REQUEST_INLINE_EDIT: Field & { field: string; value: number | string }
  REQUEST_RENAME: Field
  GRID_TRACKS: { frame: string; axis: string; tracks: number[]; edit?: boolean; [box: string]: unknown }
  /** A note on a layer was pressed, or a layer with the tool for notes: `index` is -1 then. `dot`: it has no card. */
  ANNOTATION_OPEN: Box & { ref: string; index: number; dot: boolean }
  /** A distance's label was pressed. */
  MEASUREMENT_EDIT: Box & { id: string; text: string }
  /** A design's status was pressed, its mark of changes, or the place where it gets one. */
  DEV_STATUS: Box & { ref: string; action: 'status' | 'changed' | 'mark' }
  PROTOTYPE_CONNECTED: { refs: string[] }
  /** `label`: the link's middle on the canvas. */
  PROTOTYPE_CONNECTION_SELECTED: {
    node: string
    index: number
    label: { x: number; y: number; width: number; height: number }
  }
  DRAW_TOOL_SAMPLED: Record<string, unknown>
  HAPTIC: object
  AI_BUTTON: object
  /** The canvas asks for a cursor; `onCursor` hears it. */
  CURSOR: { kind: string; angle: number }
  /** A canvas gesture was refused. */
  REFUSED: Refusal
  /** A right click without a drag. `misspelled`: on that word of the text being edited, which is selected now. */
  CONTEXT_MENU: { x: number; y: number; refs: string[]; guide: string | null; misspelled?: string }
}
/** What can be seen of a picture before it is there. */
export interface Placeholder {
  /** Of the picture, as 40 hexadecimal digits. */
  hash: string
  thumbHash: Uint8Array | null
  /** The hash of its small copy. */
  thumbnail: string | null
}
export interface DocumentChange {
  kind: 'USER' | 'SYSTEM' | 'UNDO' | 'REDO'
  label?: string
  /** Whose write it was; absent for the user's own. */
  actor?: number
  /** Engine form on the JSON wire, schema form (decoded on first read) on the binary one. */
  readonly message: EngineMessage | Message
  /** The nodes that the message names. */
  readonly refs: readonly string[]
  /** The encoded message. */
  readonly bytes: Uint8Array
  /** It gives layers other places and plain values alone: no pictures are named. */
  readonly plain?: boolean
  payload?: number
}
export interface UndoState {
  canUndo: boolean
  canRedo: boolean
  undoLabel: string
  redoLabel: string
}
export type EngineEventType = keyof EngineEvents
export type EngineEvent<T extends EngineEventType = EngineEventType> = {
  [K in T]: { type: K } & EngineEvents[K]
}[T]

// ---------------------------------------------------------------- calls

/** For whoever reads whole records again: to compare thousands takes as long as to read them. */
export interface Reread {
  /** The records that the reader has, in the order of the layers it asks for. */
  known: readonly (NodeRecord | null)[]
  /** Gets the names of the fields that are others in some layer, or `ANY_FIELD` where that isn't known. */
  changed: Set<string>
}
export const ANY_FIELD = '*'

export interface ReadCalls {
  readNode(ref: string, options?: { fields?: string[]; childIds?: boolean }): NodeRecord | null
  /** Missing nodes are left out: match by `guid`, never by place. */
  readNodes(
    refs: readonly string[],
    options?: {
      fields?: string[]
      childIds?: boolean
      subtree?: boolean
      visibleOnly?: boolean
      /** For lists: on a large page just opened, boxes may still be the stored ones. */
      rough?: boolean
      /**
       * For searches through whole pages: just the named fields, with their defaults, or all that are stored. Reading
       * leaves no note, so that changes of what instances show aren't told because of it.
       */
      glance?: boolean
      limit?: number
      reread?: Reread
    },
  ): NodeRecord[]
  readFacets(refs: readonly string[], facets: readonly FacetName[]): (Partial<NodeRecord> | null)[]
  pages(): PageRow[]
  getSelection(): { pageId: string; refs: string[] }
  componentInfo(ref: string): ComponentInfo | null
  documentFonts(): FontName[]
  /** The same in parts: reads on for up to so many ms, and answers null while something remains. */
  documentFontsNext(ms: number): FontName[] | null
  fontInfo(family: string, style: string): FontInfo | null
  textLayout(ref: string): TextLayoutInfo | null
  textRangeStyle(
    ref: string,
    range: { from: number; to: number },
  ): { values: Partial<EngineNodeChange>; mixed: string[] } | null
  textSelection(): string
  /** The same with their look, as plain data. */
  copiedWords(): CopiedWords | null
  /** The words that the selected layers show, a paragraph a text: what other programs get of a copy. */
  selectionWords(): string
  variableCollections(options?: { includeRemote?: boolean }): VariableCollectionInfo[]
  variables(collection?: string | null, options?: { includeRemote?: boolean }): VariableInfo[]
  variable(id: string): VariableInfo | null
  variableModes(
    ref: string,
  ): { collectionId: string; resolvedModeId: string; explicitModeId: string | null }[]
  boundVariables(ref: string): { target: string; variable: string; resolved: unknown }[]
  resolveVariable(variable: string, ref?: string): unknown
  styles(kind?: string | null, options?: { includeRemote?: boolean }): StyleInfo[]
  /** `within`: only the components in these layers, for whoever looks through a large file piece by piece. */
  localAssets(options?: { listOnly?: boolean; hashMains?: boolean; within?: readonly string[] }): AssetInfo[]
  /** Within an open step the keys belong to that step. Empty where the person may not edit. */
  ensureAssetKeys(ids?: string[]): { id: string; key: string }[]
  libraryUsage(): Record<string, unknown>[]
  layerTree(page?: string): NodeRecord[]
  layerChanges(page: string, version: number): LayerChanges | null
  /** Places, kinds and children of some layers of a page, without laying anything out. */
  layerRows(page: string, refs: readonly string[]): { version: number; nodes: NodeRecord[] }
  layerOutline(page?: string): LayerOutline | null
  /** Topmost first, locked layers and containers included, never the page. */
  hitTest(x: number, y: number): string[]
  screenToWorld(x: number, y: number): Point
  getCamera(): Camera
  viewCenter(): Point
  /** What of the page panels leave in view; null before the canvas has a size. */
  viewBox(): Box | null
  /** What a line that begins at a place of the page is drawn in until somebody chooses a colour: it can be seen there. */
  inkAt(at: Point): { r: number; g: number; b: number; a: number }
  commandState(name: CommandName): number
  devInfo(): { hits: { annotations: unknown[] }; measurements: unknown[] }
  endCaps(ref: string): { start: string; end: string } | null
  pathTool(options: {
    op: 'state' | 'set' | 'apply' | 'cancel'
    [value: string]: unknown
  }): Record<string, unknown> | null
  listBrushes(): Record<string, unknown>[]
  /** No gesture, step or actor write is open. */
  idle(): boolean
  stats(): EngineStats
  memoryBytes(): number
  heapUsed(): number
  undoState(): UndoState
  /** When the step was made that undo takes back, 0 without one. No two have the same time. */
  undoAt(): number
  blob(index: number): Uint8Array | null
  newGuid(): string
  guideAt(x: number, y: number): string | null
  /** The upright page box of layers, without strokes and effects. */
  pageBox(refs: readonly string[]): Box | null
  /** Layers of a page with image paints. */
  images(page?: string): { ref: string; hashes: string[] }[]
}

export interface LoadOptions {
  /** The page to show. */
  page?: string
  /** It is the open document, read once more: whoever writes in a text goes on there once all calls are told. */
  again?: boolean
}

/** Null clears a field. */
export type WrittenFields = { [K in keyof EngineNodeChange]?: Readonly<EngineNodeChange[K]> | null }

/** A document as it was once, as another engine of the same page takes it. */
export interface DocumentMoment extends Moment {
  /** Of texts whose fonts may be missing. */
  letters: readonly DerivedTextData[]
}

export interface WriteCalls {
  /** Writes schema fields; null clears one. */
  setProps(refs: readonly string[], fields: WrittenFields, options?: { keepChildren?: boolean }): Status
  /** The same for layers that get different fields, as one write. */
  setEach(writes: readonly { refs: readonly string[]; fields: WrittenFields }[]): Status
  applyChanges(message: EngineMessage, kind: ChangeKind): Status
  applyChangesKiwi(bytes: Uint8Array, kind: ChangeKind): Status
  load(message: EngineMessage): Status
  /** A decoded message becomes the document's own, and so do bytes: they are read as needed and must stay as they are. */
  loadKiwi(document: Uint8Array | Message, options?: LoadOptions): Status
  loadPageOf(other: { readonly handle: number }, page: string): Status
  /** What the document is now, for another engine; whatever comes later isn't in it. Takes no time worth a word. */
  takeMoment(): DocumentMoment | null
  loadMoment(moment: DocumentMoment, options?: { page?: string }): Status
  /** The number of top-level nodes pasted. */
  paste(message: EngineMessage, options?: PasteOptions): number
  pasteKiwi(bytes: Uint8Array, options?: PasteOptions): number
  /** `refs`: these layers in place of the selected ones. */
  encodeSelectionKiwi(options?: { cut?: boolean; refs?: readonly string[] }): Uint8Array | null
  encodeDocumentKiwi(options?: { derived?: boolean }): Uint8Array
  encodePageKiwi(page?: string): Uint8Array | null
  /** They keep their order among each other. index counts the parent's other children, back = 0; the number moved. */
  moveNodes(refs: readonly string[], parent: string, index: number, options?: MoveOptions): number
  /** Where new layers go that are meant for an instance's slot, which gets layers of its own by it; null for no slot. */
  slotContent(ref: string): string | null
  setSelection(refs: readonly string[]): void
  /** Outlines them until the pointer moves over the canvas; the first is the one that counts as pointed at. */
  setHover(refs: readonly string[]): void
  setCurrentPage(page: string): Status
  /** What the file's ids and its library go by; links to its layers lead to the same name, where no other is given. */
  setFileKey(fileKey: string, names?: Partial<Omit<FileNames, 'key'>>): void
  /** For an engine that was made before its document was known; before that is loaded. */
  setSessionID(sessionID: number): void
  setViewerMode(on: boolean, options?: { devEdits?: boolean; inspect?: boolean }): void
  setTheme(theme: 'DARK' | 'LIGHT'): void
  importUndoHistory(bytes: Uint8Array): boolean
  /** Of the user's steps none can be undone any more. */
  forgetUndoHistory(): void
  exportUndoHistory(): Uint8Array
  /** Does part of that ahead, for so many ms; answers whether some is left. */
  prepareUndoHistory(ms: number): boolean
  setStyleRange(range: { from: number; to: number } | null): void
  setTextDirection(ref: string, direction: 'LTR' | 'RTL'): Status
  startVectorEdit(ref: string): Status
  setVectorEditTool(tool: string): void
  endVectorEdit(): void
  /** For paths that the pen was drawing when the application ended without a word: their rows make room for them. */
  letFlow(refs: readonly string[]): void
  startPaintEdit(ref: string, options: { paints: 'fillPaints' | 'strokePaints'; index: number }): Status
  setPaintEditStop(stop: number): void
  endPaintEdit(): void
  startBlurEdit(ref: string, index: number): Status
  setBlurEditHandle(handle: 'START' | 'END'): void
  installBrush(brush: { name: string; type: string; artwork: unknown; settings?: unknown }): string | null
  setDrawToolSettings(settings: Record<string, unknown>): Status
  markPublished(assets: { key: string; versionHash: string | null }[]): Status
  adaptFrame(ref: string, size: Point, steps: unknown[]): Status
}

export interface StepCalls {
  txnBegin(label: string): Status
  txnBeginRun(label: string, join: boolean): Status
  txnBeginAmend(label: string): Status
  /**
   * Within a step begun by `txnBeginRun`: until `endAside` selection and page are the program's own, and the person's
   * view stays. Commands that select or show what they make go there.
   */
  beginAside(options: { refs: readonly string[]; page?: string }): Status
  /** Answers what was left selected. */
  endAside(): string[]
  txnCommit(): Status
  txnCancel(): Status
  actorBegin(
    actor: number,
    options: { label: string; refs?: string[]; page?: string | null; merge?: boolean; undoTo: number },
  ): Status
  actorEnd(cancel: boolean): Status
  actorInfo(actor: number): { canUndo: boolean; canRedo: boolean; overwritten: string[] }
  actorUndo(actor: number, redo: boolean): Status
  actorForget(actor: number): void
  command(name: CommandName, args?: Record<string, unknown>): Status
  runCommand(name: CommandName, args?: Record<string, unknown>): CommandResult
  runDrawCommand(name: CommandName, args: Record<string, unknown>): Status
  runMotionCommand(name: CommandName, args: Record<string, unknown>): Status
  runMotionCommandCreating(
    name: CommandName,
    args: Record<string, unknown>,
  ): { status: Status; created: string[]; error?: string }
  undo(): boolean
  redo(): boolean
}

export interface ViewCalls {
  setViewport(width: number, height: number, ratio: number, pixelWidth: number, pixelHeight: number): void
  setViewportInsets(left: number, top: number, right: number, bottom: number): void
  /** How far a bar that floats over the canvas reaches up into the part that no panel covers; 0 without one. */
  setBottomBar(height: number): void
  /** How far a panel that floats over the canvas reaches in from the right; 0 without one. */
  setRightCard(width: number): void
  /** How far a card over a board, or a bar over a design that shows alone, reaches into the view; 0 without one. */
  setBoardCard(height: number): void
  setViewOptions(options: ViewOptions): void
  setCamera(camera: Camera): void
  centerOn(x: number, y: number, zoom: number): void
  setTool(tool: EngineToolName): void
  setNudge(small: number, big: number): void
  setCoalesceMoves(on: boolean): void
  pointer(
    type: PointerType,
    x: number,
    y: number,
    button: number,
    buttons: number,
    modifiers: number,
    pressure: number,
    clicks: number,
    /** Mouse 0, pen 1, touch 2. */
    kind: number,
    time: number,
  ): number
  wheel(
    x: number,
    y: number,
    dx: number,
    dy: number,
    deltaMode: number,
    modifiers: number,
    flags: number,
  ): void
  key(phase: 'down' | 'up', code: string, key: string, modifiers: number, repeat?: boolean): number
  /** "" deletes the selection. */
  textInput(text: string): void
  /** Puts copied words in place of the selection, as far as they are sound. */
  pasteWords(words: CopiedWords): Status
  textComposition(text: string, selectionStart: number, selectionEnd: number): void
  textCompositionEnd(text: string): void
  blur(): void
  /** `thickness`: of the ruler strip in px, where the guide is dropped again. */
  startGuide(axis: 'X' | 'Y', x: number, y: number, thickness: number): Status
  setSpacingHighlight(mask: number): void
  /** Up to two lines, empty while somebody is about to write; null for none. The point is the page's. */
  setLocalChat(chat: string | null, point?: Point | null, opacity?: number): void
  setAnnotationView(shown: boolean, dev: boolean): void
  setAnnotationFilter(category: string | null): void
  setPrototypeSelection(connection: { node: string; index: number } | null): void
  setSafeAreas(areas: SafeArea[]): void
  setFocus(node: string | null): void
  setBoard(grids: BoardGrid[]): void
  /** Posts dropped on a grid since the last call. */
  takeBoardDrop(): { grid: string; ids: string[] } | null
  setPresence(peers: Peer[]): void
  setMotion(state: Record<string, unknown>): void
  /** `screens`: lay out what a prototype shows, not whole pages. */
  setPartial(state: { subset: boolean; screens?: boolean }): void
  /** Computes what hidden pages and a copy with derived fields still lack for up to so many ms; true while something remains. */
  deriveNext(ms: number): boolean
  /** Ids that were needed but are missing, since the last call. */
  takeLacking(): string[]
}

export interface PictureCalls {
  renderThumbnailPixels(options: { page?: string; maxSize: number; maxHeight?: number }): EnginePixels | null
  renderRegionPixels(options: {
    page?: string
    x: number
    y: number
    w: number
    h: number
    width: number
    height: number
  }): EnginePixels | null
  renderNodeThumbnailPixels(options: { node: string; maxSize: number }): EnginePixels | null
  exportNodes(
    refs: readonly string[],
    settings: Record<string, unknown>,
    /**
     * `rows`: of a picture only those from the first up to the second, for whoever draws it in pieces; `shadowless`: a
     * picture without the shadows that the layers themselves cast; `spare`: a picture that fits into a piece of this memory
     * takes it out of the list.
     */
    options?: {
      allowPending?: boolean
      motionTimeUs?: number
      rows?: readonly [number, number]
      shadowless?: boolean
      spare?: ArrayBuffer[]
    },
  ): ExportResult
  /**
   * A PDF one page at a time, from 0, for whoever can't wait for the whole at once; after the last page the file. A page
   * that shows pictures is `next` again: each further call draws some for `sliceMs`, or all. Whoever asks compresses them
   * before the file is asked for, and sees to it that the document stays as it is. `spare` is as above.
   */
  exportPage(
    refs: readonly string[],
    page: number,
    settings: Record<string, unknown>,
    options?: { allowPending?: boolean; sliceMs?: number; spare?: ArrayBuffer[] },
  ): ExportPage
  exportInfo(
    refs: readonly string[],
    settings: Record<string, unknown>,
  ): { targets: { width: number; height: number }[]; images: string[] } | null
  exportList(page?: string): Record<string, unknown>[]
  exportImage(
    hash: string,
    image:
      | { kind: 'file'; width: number; height: number; data: Uint8Array }
      | { kind: 'jpeg'; width: number; height: number; data: Uint8Array; alpha: Uint8Array | null },
  ): void
  clearExportImages(): void
  vectorizeBegin(
    ref: string,
    image: EnginePixels,
  ): { status: 'ok'; frame: string } | { status: 'busy' } | { status: 'error'; code: Status }
  /** `traced`: shapes of the picture that a worker has found; tracing here holds up the page. */
  vectorizeUpdate(
    options: Record<string, unknown>,
    traced?: Traced,
  ): { layers: number; exceeded: boolean } | null
  vectorizeEnd(apply: boolean): string | null
  brushPreview(source: unknown, width: number, height: number, weight: number): EnginePixels | null
  /** `copies`: made beside the page, so that drawing needn't make them; they are the engine's then. */
  addImage(hash: string, bitmap: ImageBitmap, flags?: number, copies?: readonly PictureCopy[]): Status
  addImageRgba(hash: string, width: number, height: number, premultiplied: Uint8Array): Status
  /** A picture that was asked for is here and gets decoded, or did: exports needn't give it up as lost meanwhile. */
  imageDecoding(hash: string, isDecoding: boolean): void
  imageFailed(hash: string): void
  /** Gives paints what they lack to show before their picture is there; it is no undo step. */
  addPlaceholders(pictures: readonly Placeholder[]): { status: Status; more: boolean }
  imageColorFlags(): number
  maxTextureSize(): number
  encodeAssets(keys: string[]): { assets: Record<string, unknown>[]; images: string[] }
  encodeAssetsKiwi(keys: string[]): { assets: Record<string, unknown>[]; images: string[] }
  /** Payloads are messages of either form, their bytes, or records with one of those. */
  importAssets(payloads: readonly unknown[], options: LibraryImport): LibraryResult<ImportedAsset>
  updateAssets(payloads: readonly unknown[], options: LibraryUpdate): LibraryResult<UpdatedAsset>
  /** Another name of `updateAssets`, for callers that know it by this one. */
  applyLibraryUpdate(payloads: readonly unknown[], options: LibraryUpdate): LibraryResult<UpdatedAsset>
}

export interface MotionCalls {
  motionTimeline(root: string | null): TimelineModel | null
  motionFieldStates(nodes: string[]): Record<string, unknown>
  motionResolved(node: string): ResolvedMotion | null
  /** At rest, parents first; null for what is no design. */
  motionShapes(root: string, run?: number): MotionShape[] | null
  motionSamples(root: string, times: readonly number[], run?: number): MotionSamples | null
  /** The picture that such a shape lacks, in its own space. */
  motionRaster(
    root: string,
    node: string,
    scale: number,
    options?: { run?: number; part?: RasterPart },
  ): EnginePixels | null
  motionRenderFrame(
    root: string,
    timeUs: number,
    scale: number,
    options?: MotionFrameOptions,
  ): (EnginePixels & { lacking?: Lacking }) | null
  /** What a film shows then, for threads without an engine; null for what only `motionRenderFrame` draws. */
  motionRecordFrame(root: string, timeUs: number, scale: number, run?: number): RecordedFrame | null
  /** Nothing more is asked for an export: its copy of the document goes. */
  motionRunEnded(run: number): void
}

/** `bytes` tell the drawing library what to do. */
export interface RecordedFrame {
  bytes: Uint8Array<ArrayBuffer>
  width: number
  height: number
  lacking?: Lacking
}

export interface MotionFrameOptions {
  /** Draws with what is there, else 'busy' is answered while something is on its way. */
  allowPending?: boolean
  /** A number per export: all that it asks for shows the document as it was at the first, until `motionRunEnded`. */
  run?: number
  /** As films need it: on white, with even sides. */
  film?: boolean
  /** The pixels of a picture that nobody needs any more: the new one takes their place. */
  into?: EnginePixels['pixels']
}

export interface MoveOptions {
  keepLocal?: boolean
  /**
   * A layer there that they are to replace: free of the flow as it is, in its cell, tied to its edges. The first of them
   * also takes over its connections and component properties.
   */
  inPlaceOf?: string
  /** One that they are to cover: in a flow they stand free. */
  inFrontOf?: string
  /** On a page: those that lie on a section go into it. */
  joinSections?: boolean
}

export interface PasteOptions {
  /** Where the layers were on their page. */
  inPlace?: boolean
  /** With `inPlace`: somebody pointed at where they begin. The middle of a large photo may lie rows below. */
  pointed?: boolean
  /** A page or a container, wherever one is by now: on another page nothing gets selected. */
  into?: string
}

/** Calls that go to one instance of the module and answer at once. */
export interface EngineCalls
  extends ReadCalls,
    WriteCalls,
    StepCalls,
    ViewCalls,
    PictureCalls,
    MotionCalls,
    PresentCalls {}

/** What the page-side object over one instance has besides its calls. */
export interface EngineObject {
  /** 0 once destroyed. */
  readonly handle: number
  readonly destroyed: boolean
  readonly headless: boolean
  readonly wire: 'json' | 'kiwi'
  readonly canvas: HTMLCanvasElement | null
  readonly gfxBackend: 'webgpu' | 'webgl2' | 'software'
  readonly gfxError: string | null
  /** The last event of its kind while that mode is active. */
  readonly textEdit: EngineEvent<'TEXT_EDIT'> | null
  readonly vectorEdit: EngineEvent<'VECTOR_EDIT'> | null
  readonly paintEdit: EngineEvent<'PAINT_EDIT'> | null
  readonly returnToInstance: string | null
  /** Why the last command was refused. */
  readonly refusal: Refusal | null
  readonly colorProfile: 'DISPLAY_P3' | 'SRGB'
  readonly motionRenderBusy: boolean
  /** What the frame waits for that wasn't drawn. */
  readonly motionRenderAwaits: Awaited | null
  readonly frameTelemetry: FrameTelemetry
  onRender: (() => void) | null

  destroy(): void
  /** Handlers of one type run in the order they were added, then those of `onAny`. */
  on<T extends EngineEventType>(type: T, handler: (event: EngineEvent<T>) => void): () => void
  onAny(handler: (event: EngineEvent) => void): () => void
  /**
   * Runs many calls, of which listeners hear at the end and all at once: two hundred new layers are one change to a
   * list. What they keep of the document is old until then.
   */
  together<T>(run: () => T): T
  /** Own, undone and peers' changes alike, the latter with kind "SYSTEM"; GUIDs as text. */
  onDocumentChanged(
    handler: (changes: EngineNodeChange[], event: EngineEvent<'DOCUMENT_CHANGED' | 'PEER_CHANGED'>) => void,
  ): () => void
  onCursor(handler: (kind: string, angle: number) => void): () => void
  onCanvasChange(handler: (canvas: HTMLCanvasElement) => void): () => void
  onGfxError(handler: (message: string) => void): () => void
  changesOf(event: EngineEvent): EngineNodeChange[]
  /** Dispatches what the engine has pending. */
  pump(): void
  moveTo(canvas: HTMLCanvasElement): void
  setPaused(on: boolean): void
  /** Draws at once; a copy of the canvas is valid only in the same task. */
  frameNow(): void
  reportGfxError(message: string): void
  contextLost(): void
  contextRestored(): void
  purgeMemory(): void
  renderThumbnail(options: { page?: string; maxSize: number; type?: string }): Promise<Blob | null>
  addImageBytes(hash: string, bytes: Uint8Array): Promise<Status>
  imagesSettled(): Promise<void>
  setImageSource(source: ((hash: string) => Promise<Uint8Array | null>) | null): void
  refreshColorProfile(): void
  presentMediaFrame(
    id: string,
    report: {
      time: number
      duration: number
      ended: boolean
      seekSerial: number
      element?: HTMLVideoElement | HTMLCanvasElement
    },
  ): Status
  forgetVideo(element: HTMLVideoElement | HTMLCanvasElement): void
}

export type FacetName = 'geometry' | 'shape' | 'stroke' | 'stack' | 'text'

export interface FrameTelemetry {
  record(ms: number, end: number): void
  report(): {
    frame_count: number
    mean_frame_ms: number
    max_frame_ms: number
    frames: Record<string, number>
    dropped: Record<string, number>
    slow: [frame: number, ms: number, end: number][]
  }
  reset(): void
}

export type ExportResult =
  | { status: 'ok'; format: 'PNG' | 'JPEG'; pixels: EnginePixels; lacking?: Lacking }
  | { status: 'ok'; format: 'SVG' | 'PDF'; bytes: Uint8Array; lacking?: Lacking }
  | ({ status: 'busy' } & Awaited)
  | { status: 'error'; code: Status; message: string }

export type ExportPage =
  | { status: 'ok'; pages: number; next: number; pictures: LoosePicture[]; bytes?: undefined }
  | { status: 'ok'; bytes: Uint8Array; lacking?: Lacking }
  | ({ status: 'busy' } & Awaited)
  | { status: 'error'; code: Status; message: string }

/** A picture of a PDF that is still to be compressed. */
export interface LoosePicture extends EnginePixels {
  /** From 0 to 1 */
  quality: number
  take(compressed: CompressedPicture): void
}
export interface CompressedPicture {
  jpeg: Uint8Array<ArrayBuffer>
  /** What shows through, packed with zlib; null where nothing does. */
  alpha: Uint8Array<ArrayBuffer> | null
}

/** What an export was made without: so many pictures, and the fonts of so many texts. */
export interface Lacking {
  images: number
  texts: number
}

export interface LibraryImport {
  libraryKey: string
  /** All that come, unless it says which. */
  keys?: readonly string[]
  /** Components and styles get another copy where the document has one. */
  asNew?: boolean
}
export interface ImportedAsset {
  id: string
  key: string
  libraryKey: string
  kind: AssetKind | null
  /** False where the document had it already. */
  created: boolean
}
export interface AssetRedirect {
  fromKey: string
  toKey: string
  /** Absent: the library that is updated. */
  fromLibraryKey?: string
}
export interface LibraryUpdate {
  libraryKey: string
  /** All that come, unless it says which. */
  keys?: readonly string[]
  /** Ids of the copies that are meant, where it isn't all of them. */
  copies?: readonly string[]
  /** Copies of some assets become those of others. */
  redirects?: readonly AssetRedirect[]
}
export interface UpdatedAsset {
  key: string
  libraryKey: string
  updated: boolean
}
export interface LibraryResult<Asset> {
  status: Status
  assets: Asset[]
  images: string[]
}
export type AssetKind = 'COMPONENT' | 'COMPONENT_SET' | 'STYLE' | 'VARIABLE' | 'VARIABLE_COLLECTION'

// ---------------------------------------------------------------- answers of the engine's parts

export interface FontName {
  family: string
  style: string
}
export interface FontInfo {
  axes: { tag: string; name: string; min: number; max: number; default: number }[]
  instances: Record<string, unknown>[]
  features: string[]
  /** In em. */
  lineHeight: number
  ascent: number
  descent: number
  capHeight: number
  underlineOffset: number
  underlineThickness: number
}
/** Words of a text with their look. */
export interface CopiedWords {
  /** The text that they come from; null for one of another file. */
  ref: string | null
  textData: object
}

export interface TextLayoutInfo {
  size: Point
  lines: { y: number; height: number; baseline: number; x: number; width: number; from: number; to: number }[]
  hyperlinkBoxes: Record<string, unknown>[]
}
export interface ComponentInfo {
  kind:
    | 'COMPONENT'
    | 'COMPONENT_SET'
    | 'VARIANT'
    | 'INSTANCE'
    | 'NESTED_INSTANCE'
    | 'INSTANCE_SUBLAYER'
    | 'COMPONENT_SUBLAYER'
    | 'NONE'
  main?: { ref: string; set?: string; name: string; remote?: boolean }
  properties: ComponentPropertyInfo[]
  variantProperties?: Record<string, string>
  overrides?: { ref: string; fields: string[] }[]
  exposedInstances?: { ref: string; name: string; properties: ComponentPropertyInfo[] }[]
  canPush?: boolean
  variantError?: string
  errorVariants?: string[]
  /** The layer in its main component. */
  source?: string
  /** The instance around it. */
  holder?: string
}
export interface ComponentPropertyInfo {
  id: string
  name: string
  /** "Name#id". */
  apiName: string
  type: 'BOOL' | 'TEXT' | 'NUMBER' | 'INSTANCE_SWAP' | 'VARIANT' | 'SLOT'
  value: unknown
  defaultValue: unknown
  variantOptions?: string[]
  boundVariable?: string
  boundLayers?: string[]
  overridden?: boolean
  preferredValues?: unknown[]
}
export interface VariableCollectionInfo {
  id: string
  name: string
  modes: { modeId: string; name: string; [more: string]: unknown }[]
  [more: string]: unknown
}
export interface VariableInfo {
  id: string
  name: string
  [more: string]: unknown
}
export interface StyleInfo {
  id: string
  name: string
  styleType?: string
  [more: string]: unknown
}
export interface AssetInfo {
  id: string
  kind: string
  name: string
  key?: string
  [more: string]: unknown
}

export type * from './player/types.ts'
export type { CommandName }
