import type { PendingAssets } from '../src/shared/export/settings.ts'
import type { Box, Point } from '../src/shared/geometry/matrix.ts'
import type { PathData } from '../src/shared/look/path-data.ts'
import type { ScaledImage } from '../src/shared/look/scaled-images.ts'
import type { ResolvedMotion } from '../src/shared/motion/resolved-motion.ts'
import type { TimelineModel } from '../src/shared/motion/timeline-model.ts'
import type { LayerImageContent, MotionShape, SceneSamples } from '../src/shared/motion/vector-scene.ts'
import type { DerivedTextData, EngineMessage, EngineNodeChange, Message } from '../src/shared/schema/index.ts'
import type { CommandName } from './commands/command-ids.ts'
import type { DocumentRecordState } from './doc/doc.ts'
import type { FileKeys } from './doc/file-keys.ts'
import type { PresentCalls } from './player/types.ts'

/**
 * The engine's public interface: the calls, events and data types that the application's pages use. A layer is
 * identified by its GUID as text, "session:local", or by "I…;…" if it is inside an instance. Records that pages read
 * and write have GUIDs as text and enumeration values by name.
 */

// ---------------------------------------------------------------- status codes, flags and names

export const OK = 0
export const E_HANDLE = -1
export const E_NOT_FOUND = -2
export const E_INVALID = -3
export const E_BUSY = -4
export const E_MEMORY = -5
export const E_READONLY = -6
export const E_INTERNAL = -7
export const E_UNSUPPORTED = -8
/** The result code of a call: 0 for success, a negative error code otherwise. */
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
/** Command on a Mac, Control elsewhere. Set in addition to the flag of the key itself. */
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

/**
 * Groups of layer fields. The `fieldGroupMask` of a `NODES_CHANGED` event says in which groups a layer changed. While a
 * layer is dragged or resized, only the first two groups change.
 */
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
/** The group of the fields that a row of the layers panel shows, such as name and visibility. */
export const DETAIL_GROUPS = FieldGroup.DETAILS
export const LAYOUT_GROUP = FieldGroup.LAYOUT
export const COLOR_GROUPS = FieldGroup.COLORS

export const IMAGE_STRAIGHT = 1
export const IMAGE_DISPLAY_P3 = 2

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

/** The tools that are available while the user edits a vector path. */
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

// ---------------------------------------------------------------- records and options

export type { Point }
export interface Camera {
  /** Camera offset in CSS pixels of the canvas: canvas position = page position × zoom + (x, y). */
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
  /** Whether the layer is inside an instance, and therefore has no record in the document. */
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
  /** Ids of the layers that the command created, the main one first. */
  created: string[]
  /** Why the command was refused. Only set with the status `E_INVALID`. */
  error?: Refusal
}
export interface EnginePixels {
  /** RGBA with straight (not premultiplied) alpha, rows from top to bottom. */
  pixels: Uint8ClampedArray<ArrayBuffer>
  width: number
  height: number
}
export interface TraceOptions {
  mode: 'FULL_COLOR' | 'GRAYSCALE' | 'BLACK_WHITE'
  colors: number
  grays: number
  /** In mode BLACK_WHITE: the lightness from which a pixel counts as white. */
  threshold: number
}

/** The vector shapes that tracing found in an image. */
export interface TracedShapes {
  layers: { color: [r: number, g: number, b: number]; path: PathData }[]
  /** Whether the image was too detailed for tracing at full size, and was traced at half its size. */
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
  /**
   * What draws the canvas. 'software' means the processor, because there is no graphics card or only an emulated one.
   */
  gfx: 'webgpu' | 'webgl2' | 'software' | 'none'
  nodes: number
  /** How long JavaScript worked on the last frame, in milliseconds. */
  frame: number
  /** Number of layers painted for the last frame. */
  layers: number
  pictures: number
  tiles: number
  /** Number of CanvasKit objects that this engine holds. */
  objects: number
  /** How many times glyph outlines of a text layer were computed, to be stored in copies of the document. */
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
/** Margins of a social media post that the platform covers with its controls. The canvas tints them. */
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
  /** Draws arrows from layers to the screens that their interactions open, and handles to create new interactions. */
  prototypeLinks?: boolean
}

export interface EngineOptions {
  sessionID?: number
  theme?: 'DARK' | 'LIGHT'
  wire?: 'json' | 'kiwi'
  /** `software` always draws on the processor, even if there is a graphics card. */
  gfx?: 'auto' | 'webgpu' | 'webgl2' | 'software'
}

export type ChangeKind = 'user' | 'system' | 'peer' | 'remote' | 'load' | 'restore'

// ---------------------------------------------------------------- events

interface EditedField {
  ref: string
  x: number
  y: number
  width: number
  height: number
}
export interface EngineEvents {
  /** A change was committed and must be stored. This event comes after all other events of the same call. */
  DOCUMENT_CHANGED: DocumentChange
  /** A change by another user was applied. It is stored already. */
  PEER_CHANGED: DocumentChange
  NODES_CHANGED: { refs: string[]; fieldGroupMask: number[] }
  /**
   * Layers were added, removed or reordered. `parents`: ids of the layers whose lists of children changed, or null if
   * there are too many. `gone`: ids of the layers that left the document or their page.
   */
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
    /**
     * The longer side, in pixels, of the scaled copy that the canvas will draw. The page can create that copy together
     * with the image.
     */
    copySide?: number
  }
  COMPONENTS_CHANGED: { refs: string[] }
  STYLES_CHANGED: object
  VARIABLES_CHANGED: object
  MOTION_CHANGED: object
  /** The user changed a field, and the new value was stored as a keyframe at the playhead. */
  KEYFRAME_SET: object
  COLOR_PICK: Point
  REQUEST_INLINE_EDIT: EditedField & { field: string; value: number | string }
  REQUEST_RENAME: EditedField
  GRID_TRACKS: { frame: string; axis: string; tracks: number[]; edit?: boolean; [box: string]: unknown }
  /**
   * The user clicked an annotation, or clicked a layer with the annotation tool to add one. In the second case, `index`
   * is -1. `dot`: whether the annotation is shown as a dot instead of a card.
   */
  ANNOTATION_OPEN: Box & { ref: string; index: number; dot: boolean }
  /** The user clicked the label of a pinned measurement. */
  MEASUREMENT_EDIT: Box & { id: string; text: string }
  /**
   * The user clicked one of the labels of a design's development status: the status itself ('status'), the mark saying
   * that the design has changed since ('changed'), or the button that sets a first status ('mark').
   */
  DEV_STATUS: Box & { ref: string; action: 'status' | 'changed' | 'mark' }
  PROTOTYPE_CONNECTED: { refs: string[] }
  /** The user clicked an interaction's arrow. `label`: a box on the canvas, at the middle of the arrow. */
  PROTOTYPE_CONNECTION_SELECTED: {
    node: string
    index: number
    label: { x: number; y: number; width: number; height: number }
  }
  DRAW_TOOL_SAMPLED: Record<string, unknown>
  HAPTIC: object
  AI_BUTTON: object
  /** The canvas needs another mouse cursor. Listen with `onCursor`. */
  CURSOR: { kind: string; angle: number }
  /** An action of the user on the canvas was refused. */
  REFUSED: Refusal
  /**
   * The user clicked the canvas with the right button, without dragging. `misspelled`: the word under the pointer, if
   * it is misspelled in the text being edited. That word is selected now.
   */
  CONTEXT_MENU: { x: number; y: number; refs: string[]; guide: string | null; misspelled?: string }
}
/** Previews of an image that can show until the image itself has loaded. */
export interface ImagePreview {
  /** The hash of the image, as 40 hexadecimal digits. */
  hash: string
  thumbHash: Uint8Array | null
  /** The hash of a small version of the image. */
  thumbnail: string | null
}
export interface DocumentChange {
  kind: 'USER' | 'SYSTEM' | 'UNDO' | 'REDO'
  label?: string
  /** The number of the agent or plugin that wrote the change. Absent for the user's own changes. */
  actor?: number
  /**
   * The change as a message. GUIDs are text if the engine's `wire` option is 'json', and objects if it is 'kiwi'.
   * Converted when first read.
   */
  readonly message: EngineMessage | Message
  /** Ids of the nodes in the message. */
  readonly refs: readonly string[]
  /** The message in its binary encoding, created when first read. */
  readonly bytes: Uint8Array
  /**
   * Whether the change only sets positions, sizes and simple values. Such a change can't add images, so it needn't be
   * searched for them.
   */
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

/**
 * Options for reading the same records repeatedly. The engine reports which fields have changed since the last time,
 * because comparing thousands of records would take the caller as long as reading them.
 */
export interface RereadOptions {
  /** The records that the caller received last time, in the order of the requested layers. */
  known: readonly (NodeRecord | null)[]
  /**
   * Receives the names of the fields that changed in any of the layers, or `ANY_FIELD` if the engine can't tell which.
   */
  changed: Set<string>
}
export const ANY_FIELD = '*'

export interface ReadCalls {
  readNode(ref: string, options?: { fields?: string[]; childIds?: boolean }): NodeRecord | null
  /** Reads the records of several layers. Missing layers are left out, so match the results by `guid`, not by index. */
  readNodes(
    refs: readonly string[],
    options?: {
      fields?: string[]
      childIds?: boolean
      subtree?: boolean
      visibleOnly?: boolean
      /**
       * Whether to skip pending layout, for lists that need no exact positions. On a large page that was just opened,
       * positions and sizes may then be the stored ones.
       */
      rough?: boolean
      /**
       * Whether to read the stored values, including stored positions and sizes. This is fast enough to search whole
       * pages. Returns only the requested fields (with default values filled in), or all stored fields if none are
       * requested. Layers inside instances that are only read this way cause no change events later.
       */
      glance?: boolean
      limit?: number
      reread?: RereadOptions
    },
  ): NodeRecord[]
  readFacets(refs: readonly string[], facets: readonly FacetName[]): (Partial<NodeRecord> | null)[]
  pages(): PageRow[]
  getSelection(): { pageId: string; refs: string[] }
  componentInfo(ref: string): ComponentInfo | null
  documentFonts(): FontName[]
  /**
   * Finds the fonts of all texts, as `documentFonts` does, but works for at most `ms` milliseconds per call. Returns
   * null until all texts have been read.
   */
  documentFontsNext(ms: number): FontName[] | null
  fontInfo(family: string, style: string): FontInfo | null
  textLayout(ref: string): TextLayoutInfo | null
  textRangeStyle(
    ref: string,
    range: { from: number; to: number },
  ): { values: Partial<EngineNodeChange>; mixed: string[] } | null
  textSelection(): string
  /**
   * Returns the selected part of the text that is being edited, with its formatting, as plain data. Null if nothing is
   * selected.
   */
  copiedWords(): CopiedText | null
  /**
   * The visible text of the selected layers, one paragraph per text layer. Other applications get it when the layers
   * are copied.
   */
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
  /**
   * Lists the document's own components, styles and variables. `within` limits the list to components inside these
   * layers, to search a large file piece by piece.
   */
  localAssets(options?: { listOnly?: boolean; hashMains?: boolean; within?: readonly string[] }): AssetInfo[]
  /**
   * Gives each of these assets a permanent key if it has none, and returns the keys. Without `ids`, handles all assets.
   * If the user may not edit the file, missing keys stay empty.
   */
  ensureAssetKeys(ids?: string[]): { id: string; key: string }[]
  libraryUsage(): Record<string, unknown>[]
  layerTree(page?: string): NodeRecord[]
  layerChanges(page: string, version: number): LayerChanges | null
  /** Reads the parents, kinds and children of some layers of a page, without running layout. */
  layerRows(page: string, refs: readonly string[]): { version: number; nodes: NodeRecord[] }
  layerOutline(page?: string): LayerOutline | null
  /**
   * Finds the layers at a point of the canvas, topmost first. Includes locked layers and all containers, but not the
   * page.
   */
  hitTest(x: number, y: number): string[]
  screenToWorld(x: number, y: number): Point
  getCamera(): Camera
  viewCenter(): Point
  /** The part of the page that no panel covers, in page units. Null before the canvas has a size. */
  viewBox(): Box | null
  /**
   * Returns the default colour for a new line that starts at this point of the page. The colour is visible on the
   * background at this point.
   */
  inkAt(at: Point): { r: number; g: number; b: number; a: number }
  commandState(name: CommandName): number
  devInfo(): { hits: { annotations: unknown[] }; measurements: unknown[] }
  endCaps(ref: string): { start: string; end: string } | null
  pathTool(options: {
    op: 'state' | 'set' | 'apply' | 'cancel'
    [value: string]: unknown
  }): Record<string, unknown> | null
  listBrushes(): Record<string, unknown>[]
  /** Whether no drag, undo step or agent's write is in progress. */
  idle(): boolean
  stats(): EngineStats
  memoryBytes(): number
  heapUsed(): number
  undoState(): UndoState
  /**
   * Returns the time of the step that the next undo would revert, in milliseconds since 1970, or 0 if there is nothing
   * to undo. No two steps have the same time, so the time identifies the step.
   */
  undoAt(): number
  blob(index: number): Uint8Array | null
  newGuid(): string
  guideAt(x: number, y: number): string | null
  /** The bounding box of layers on the page, without strokes and effects. */
  pageBox(refs: readonly string[]): Box | null
  /** Finds the layers of a page that have image fills or strokes. */
  images(page?: string): { ref: string; hashes: string[] }[]
}

export interface LoadOptions {
  /** The id of the page to show. */
  page?: string
  /**
   * Whether the document that is already open is being loaded again. The user can then continue typing in the text that
   * is being edited.
   */
  again?: boolean
}

/** Fields to write. Null clears a field. */
export type WrittenFields = { [K in keyof EngineNodeChange]?: Readonly<EngineNodeChange[K]> | null }

/** The state of a document at one moment, which another engine in the same page can load. */
export interface DocumentState extends DocumentRecordState {
  /** Glyph outlines of texts whose fonts may be missing. */
  letters: readonly DerivedTextData[]
}

export interface WriteCalls {
  /** Writes fields of layers. Null clears a field. */
  setProps(refs: readonly string[], fields: WrittenFields, options?: { keepChildren?: boolean }): Status
  /** Writes different fields to different layers in one undo step. */
  setEach(writes: readonly { refs: readonly string[]; fields: WrittenFields }[]): Status
  applyChanges(message: EngineMessage, kind: ChangeKind): Status
  applyChangesKiwi(bytes: Uint8Array, kind: ChangeKind): Status
  load(message: EngineMessage): Status
  /**
   * Loads a document from its bytes or from a decoded message. The engine keeps using what it was given: it modifies a
   * decoded message, and decodes bytes only when they are needed. The caller must therefore not change either of them
   * afterwards.
   */
  loadKiwi(document: Uint8Array | Message, options?: LoadOptions): Status
  loadPageOf(other: { readonly handle: number }, page: string): Status
  /**
   * Captures the current state of the document for another engine. Later changes don't affect it. Takes almost no time,
   * as nothing is copied or encoded.
   */
  takeMoment(): DocumentState | null
  loadMoment(moment: DocumentState, options?: { page?: string }): Status
  /** Pastes copied layers and returns how many top-level layers were created. */
  paste(message: EngineMessage, options?: PasteOptions): number
  pasteKiwi(bytes: Uint8Array, options?: PasteOptions): number
  /** Encodes the selected layers for the clipboard, or the layers in `refs`. */
  encodeSelectionKiwi(options?: { cut?: boolean; refs?: readonly string[] }): Uint8Array | null
  encodeDocumentKiwi(options?: { derived?: boolean }): Uint8Array
  encodePageKiwi(page?: string): Uint8Array | null
  /**
   * Moves layers into a parent, in the order in which they are painted. `index` is their new index among the parent's
   * other children, counted from the back. Returns how many layers were moved.
   */
  moveNodes(refs: readonly string[], parent: string, index: number, options?: MoveOptions): number
  /**
   * Returns the layer to which new children of an instance's slot must be added. If the slot still shows the
   * component's layers, copies of them are created first. Null if the layer isn't a slot.
   */
  slotContent(ref: string): string | null
  setSelection(refs: readonly string[]): void
  /** Highlights layers until the pointer moves over the canvas. The first one counts as the layer under the pointer. */
  setHover(refs: readonly string[]): void
  setCurrentPage(page: string): Status
  /**
   * Sets the key of the document's file, which identifies its assets in other files. `names` contains other keys of the
   * same file, and the key that is used in links to its layers.
   */
  setFileKey(fileKey: string, names?: Partial<Omit<FileKeys, 'key'>>): void
  /**
   * Sets the session number for new ids. For an engine that was created before its document was known; call this before
   * loading the document.
   */
  setSessionID(sessionID: number): void
  setViewerMode(on: boolean, options?: { devEdits?: boolean; inspect?: boolean }): void
  setTheme(theme: 'DARK' | 'LIGHT'): void
  importUndoHistory(bytes: Uint8Array): boolean
  /** Clears the user's undo and redo history. */
  forgetUndoHistory(): void
  exportUndoHistory(): Uint8Array
  /**
   * Encodes part of the undo history in advance, for up to `ms` milliseconds, so that `exportUndoHistory` is fast
   * later. Returns whether a part still has to be encoded.
   */
  prepareUndoHistory(ms: number): boolean
  setStyleRange(range: { from: number; to: number } | null): void
  setTextDirection(ref: string, direction: 'LTR' | 'RTL'): Status
  startVectorEdit(ref: string): Status
  setVectorEditTool(tool: string): void
  endVectorEdit(): void
  /**
   * Adds paths to the auto layout of their parent that were still being drawn with the pen when the application closed
   * unexpectedly. Until then, they are on top of the layout and take up no space in it.
   */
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
   * Gives a running program a separate selection and current page, until `endAside` is called. The program's commands
   * can then select layers and switch pages without affecting the user's view. Call this within a step that
   * `txnBeginRun` has started.
   */
  beginAside(options: { refs: readonly string[]; page?: string }): Status
  /** Ends `beginAside` and returns the ids of the layers that the program left selected. */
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
  /** Sets the height that a toolbar floating over the canvas covers at the bottom; 0 without one. */
  setBottomBar(height: number): void
  /** Sets the width that a panel floating over the canvas covers on the right; 0 without one. */
  setRightCard(width: number): void
  /**
   * Sets the height that is covered at the top of the view, by the card over a board of posts or by the bar over a
   * design that is shown alone; 0 without one.
   */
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
    /** Pointer device: 0 mouse, 1 pen, 2 touch. */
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
  /** Types into the text being edited, in place of the selection. An empty text deletes the selection. */
  textInput(text: string): void
  /**
   * Replaces the selection in the text being edited with formatted text from `copiedWords`. Returns `E_INVALID` if the
   * data is damaged.
   */
  pasteWords(words: CopiedText): Status
  textComposition(text: string, selectionStart: number, selectionEnd: number): void
  textCompositionEnd(text: string): void
  blur(): void
  /**
   * Starts dragging a new guide out of a ruler. `thickness`: the ruler's, in CSS pixels. Releasing the guide over the
   * ruler removes it.
   */
  startGuide(axis: 'X' | 'Y', x: number, y: number, thickness: number): Status
  setSpacingHighlight(mask: number): void
  /**
   * Sets the cursor chat that the user is typing next to the pointer, up to two lines; null for none. An empty text
   * shows an empty bubble. `point` fixes the bubble to a position on the page.
   */
  setLocalChat(chat: string | null, point?: Point | null, opacity?: number): void
  setAnnotationView(shown: boolean, dev: boolean): void
  setAnnotationFilter(category: string | null): void
  setPrototypeSelection(connection: { node: string; index: number } | null): void
  setSafeAreas(areas: SafeArea[]): void
  setFocus(node: string | null): void
  setBoard(grids: BoardGrid[]): void
  /** Returns the posts that the user dropped on a grid of a board since the last call, or null. */
  takeBoardDrop(): { grid: string; ids: string[] } | null
  setPresence(peers: Peer[]): void
  setMotion(state: Record<string, unknown>): void
  /**
   * Sets whether the document is only a subset of a larger one (`subset`). The engine then records which nodes are
   * missing, and `takeLacking` returns them. `screens` has no effect.
   */
  setPartial(state: { subset: boolean; screens?: boolean }): void
  /**
   * Does pending work for up to `ms` milliseconds, so that it needn't be done later when the user waits: lays out pages
   * that weren't shown yet, and computes the fields that are only stored in copies of the document. Returns whether any
   * work remains.
   */
  deriveNext(ms: number): boolean
  /**
   * Returns the ids of missing nodes: layers refer to them, but the document doesn't contain them. Includes only nodes
   * that were noticed since the last call.
   */
  takeLacking(): string[]
}

export interface ImageCalls {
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
     * `rows`: renders only the rows of the image from the first up to the second number, to export a large image in
     * strips.
     * `shadowless`: leaves out the shadows of the exported layers themselves.
     * `spare`: memory for the pixels. A buffer of the right size is taken out of this list and reused.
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
   * Writes one page of a PDF, so that a long export doesn't block. `page` starts with 0. After the last page, returns
   * the finished file.
   * - `next` in the result is the page to pass to the following call. It stays the same while images of that page
   *   remain to be drawn.
   * - `sliceMs` limits how long one call draws images. By default, it draws all of them.
   * - `spare` is memory that can be reused for pixels.
   * The caller must compress the returned images before it requests the finished file, and must not change the document
   * during the export.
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
  /**
   * Traces the image with new options. `traced`: the result if a worker has traced it already; otherwise tracing blocks
   * the page.
   */
  vectorizeUpdate(
    options: Record<string, unknown>,
    traced?: TracedShapes,
  ): { layers: number; exceeded: boolean } | null
  vectorizeEnd(apply: boolean): string | null
  brushPreview(source: unknown, width: number, height: number, weight: number): EnginePixels | null
  /**
   * Adds a decoded image. The engine takes ownership of the bitmap and of `copies`. These are scaled versions that a
   * worker has created, so that drawing doesn't have to.
   */
  addImage(hash: string, bitmap: ImageBitmap, flags?: number, copies?: readonly ScaledImage[]): Status
  addImageRgba(hash: string, width: number, height: number, premultiplied: Uint8Array): Status
  /**
   * Reports that a requested image has arrived and is being decoded, or that decoding has ended. Exports wait for such
   * an image instead of leaving it out.
   */
  imageDecoding(hash: string, isDecoding: boolean): void
  imageFailed(hash: string): void
  /**
   * Adds previews to all paints whose images lack them, outside the undo history. `more`: whether some layers are left
   * for another call.
   */
  addPlaceholders(pictures: readonly ImagePreview[]): { status: Status; more: boolean }
  imageColorFlags(): number
  maxTextureSize(): number
  encodeAssets(keys: string[]): { assets: Record<string, unknown>[]; images: string[] }
  encodeAssetsKiwi(keys: string[]): { assets: Record<string, unknown>[]; images: string[] }
  /**
   * Adds a library's assets to the document. Each payload is a message with one asset, its encoded bytes, or an object
   * that has one of these as `message` or `bytes`.
   */
  importAssets(payloads: readonly unknown[], options: LibraryImport): LibraryResult<ImportedAsset>
  updateAssets(payloads: readonly unknown[], options: LibraryUpdate): LibraryResult<UpdatedAsset>
  /** The same function as `updateAssets`, under the name that some callers use. */
  applyLibraryUpdate(payloads: readonly unknown[], options: LibraryUpdate): LibraryResult<UpdatedAsset>
}

export interface MotionCalls {
  motionTimeline(root: string | null): TimelineModel | null
  motionFieldStates(nodes: string[]): Record<string, unknown>
  motionResolved(node: string): ResolvedMotion | null
  /**
   * Returns a design's layers as vector shapes without animation, parents before children. Null if the layer isn't a
   * design.
   */
  motionShapes(root: string, run?: number): MotionShape[] | null
  motionSamples(root: string, times: readonly number[], run?: number): SceneSamples | null
  /** Renders a layer that can't be expressed as vector shapes, in the layer's own coordinates. */
  motionRaster(
    root: string,
    node: string,
    scale: number,
    options?: { run?: number; part?: LayerImageContent },
  ): EnginePixels | null
  motionRenderFrame(
    root: string,
    timeUs: number,
    scale: number,
    options?: MotionFrameOptions,
  ): (EnginePixels & { lacking?: MissingContent }) | null
  /**
   * Records the drawing commands of one video frame, to be painted by a thread without an engine. Returns null for
   * frames with photos, which need `motionRenderFrame`.
   */
  motionRecordFrame(root: string, timeUs: number, scale: number, run?: number): RecordedFrame | null
  /** Frees the copy of the document that was kept for the export with this number. */
  motionRunEnded(run: number): void
}

/** One video frame as drawing commands: `bytes` hold them in CanvasKit's serialized form. */
export interface RecordedFrame {
  bytes: Uint8Array<ArrayBuffer>
  width: number
  height: number
  lacking?: MissingContent
}

export interface MotionFrameOptions {
  /**
   * Whether to draw only with the images and fonts that have loaded already. Otherwise the call returns null while any
   * are still loading.
   */
  allowPending?: boolean
  /**
   * The number of an export. All frames with the same number show the document as it was at the first one, until
   * `motionRunEnded`.
   */
  run?: number
  /** Renders for a video file: on a white background, with an even width and height. */
  film?: boolean
  /** The pixel array of a frame that is no longer needed. It is reused if the size fits. */
  into?: EnginePixels['pixels']
}

export interface MoveOptions {
  keepLocal?: boolean
  /**
   * The id of a layer in the target that the moved layers replace. They take its place in auto layout, its grid cell
   * and its constraints. The first one also takes over its prototype connections and component properties.
   */
  inPlaceOf?: string
  /** The id of a layer that the moved layers will cover. In auto layout they get an absolute position. */
  inFrontOf?: string
  /** On a page: moves layers that lie on a section into that section. */
  joinSections?: boolean
}

export interface PasteOptions {
  /** Pastes the layers at the position that they had on their page. */
  inPlace?: boolean
  /**
   * With `inPlace`: whether the user chose the position with the pointer. It is the position of the layers' top left
   * corner. In auto layout, the layers are then inserted between the neighbours at that point, and not at those around
   * their centre.
   */
  pointed?: boolean
  /**
   * The id of the page or container to paste into. The pasted layers are only selected if they are on the current page.
   */
  into?: string
}

/** The calls of one engine instance. They return their result immediately, not as a promise. */
export interface EngineCalls
  extends ReadCalls,
    WriteCalls,
    StepCalls,
    ViewCalls,
    ImageCalls,
    MotionCalls,
    PresentCalls {}

/** What the page's engine object has in addition to `EngineCalls`. */
export interface EngineObject {
  /** The number of the engine instance; 0 once it is destroyed. */
  readonly handle: number
  readonly destroyed: boolean
  readonly headless: boolean
  readonly wire: 'json' | 'kiwi'
  readonly canvas: HTMLCanvasElement | null
  readonly gfxBackend: 'webgpu' | 'webgl2' | 'software'
  readonly gfxError: string | null
  /**
   * The last `TEXT_EDIT` event while a text is being edited, otherwise null. `vectorEdit` and `paintEdit` do the same
   * for paths and gradients.
   */
  readonly textEdit: EngineEvent<'TEXT_EDIT'> | null
  readonly vectorEdit: EngineEvent<'VECTOR_EDIT'> | null
  readonly paintEdit: EngineEvent<'PAINT_EDIT'> | null
  readonly returnToInstance: string | null
  /** Why the last command was refused, or null if it succeeded. */
  readonly refusal: Refusal | null
  readonly colorProfile: 'DISPLAY_P3' | 'SRGB'
  readonly motionRenderBusy: boolean
  /** The images and fonts that the last requested video frame is waiting for. Null if the frame was drawn. */
  readonly motionRenderAwaits: PendingAssets | null
  readonly frameTelemetry: FrameTelemetry
  onRender: (() => void) | null

  destroy(): void
  /**
   * Adds an event listener and returns a function that removes it. Listeners of one type run in the order in which they
   * were added, before those of `onAny`.
   */
  on<T extends EngineEventType>(type: T, handler: (event: EngineEvent<T>) => void): () => void
  onAny(handler: (event: EngineEvent) => void): () => void
  /**
   * Runs several calls and reports their events together at the end, so that 200 new layers update a list only once.
   * During `run`, data that listeners derived from the document is outdated.
   */
  together<T>(run: () => T): T
  /**
   * Listens to all changes of the document: the user's own changes, undo and redo, and changes by other users, which
   * have the kind "SYSTEM". GUIDs are text.
   */
  onDocumentChanged(
    handler: (changes: EngineNodeChange[], event: EngineEvent<'DOCUMENT_CHANGED' | 'PEER_CHANGED'>) => void,
  ): () => void
  onCursor(handler: (kind: string, angle: number) => void): () => void
  onCanvasChange(handler: (canvas: HTMLCanvasElement) => void): () => void
  onGfxError(handler: (message: string) => void): () => void
  changesOf(event: EngineEvent): EngineNodeChange[]
  /** Delivers the events that the engine has collected. */
  pump(): void
  moveTo(canvas: HTMLCanvasElement): void
  setPaused(on: boolean): void
  /** Draws immediately. Afterwards the canvas can be copied, but only in the same task. */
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
  recordFrame(ms: number, end: number): void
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
  | { status: 'ok'; format: 'PNG' | 'JPEG'; pixels: EnginePixels; lacking?: MissingContent }
  | { status: 'ok'; format: 'SVG' | 'PDF'; bytes: Uint8Array; lacking?: MissingContent }
  | ({ status: 'busy' } & PendingAssets)
  | { status: 'error'; code: Status; message: string }

export type ExportPage =
  | { status: 'ok'; pages: number; next: number; pictures: UncompressedImage[]; bytes?: undefined }
  | { status: 'ok'; bytes: Uint8Array; lacking?: MissingContent }
  | ({ status: 'busy' } & PendingAssets)
  | { status: 'error'; code: Status; message: string }

/** An image of a PDF that the caller still has to compress. */
export interface UncompressedImage extends EnginePixels {
  /** JPEG quality from 0 to 1. */
  quality: number
  take(compressed: CompressedImage): void
}
export interface CompressedImage {
  jpeg: Uint8Array<ArrayBuffer>
  /** The alpha channel, compressed with zlib; null for an opaque image. */
  alpha: Uint8Array<ArrayBuffer> | null
}

/** How many images, and texts with missing fonts, an export couldn't draw properly. */
export interface MissingContent {
  images: number
  texts: number
}

export interface LibraryImport {
  libraryKey: string
  /** Keys of the assets to import. By default, all assets in the payloads. */
  keys?: readonly string[]
  /** Whether to add components and styles again if the document already has a copy of them. */
  asNew?: boolean
}
export interface ImportedAsset {
  id: string
  key: string
  libraryKey: string
  kind: AssetKind | null
  /** Whether the asset was added. False if the document had it already. */
  created: boolean
}
export interface AssetRedirect {
  fromKey: string
  toKey: string
  /** The key of the library that the replaced asset belongs to. By default, the library that is updated. */
  fromLibraryKey?: string
}
export interface LibraryUpdate {
  libraryKey: string
  /** Keys of the assets to update. By default, all assets in the payloads. */
  keys?: readonly string[]
  /** Ids of the local copies to update. By default, all copies of the updated assets. */
  copies?: readonly string[]
  /** Library assets to replace by others. All layers that use a replaced asset switch to its replacement. */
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

// ---------------------------------------------------------------- results of calls

export interface FontName {
  family: string
  style: string
}
export interface FontInfo {
  axes: { tag: string; name: string; min: number; max: number; default: number }[]
  instances: Record<string, unknown>[]
  features: string[]
  /** The line height in em, like all metrics below. */
  lineHeight: number
  ascent: number
  descent: number
  capHeight: number
  underlineOffset: number
  underlineThickness: number
}
/** Formatted text that was copied from a text layer. */
export interface CopiedText {
  /** The id of the text layer from which the text was copied. Null if that layer is in another file. */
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
  /** The id of the corresponding layer in the main component. */
  source?: string
  /** The id of the instance that contains the layer. */
  holder?: string
}
export interface ComponentPropertyInfo {
  id: string
  name: string
  /** The name that plugins use for the property: "Name#id", or only the name for variant properties. */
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
