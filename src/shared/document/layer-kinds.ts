import { DOCUMENT_GUID, guidKey, type NodeChange } from '../schema/index.ts'

/**
 * Functions that classify a layer by its type and flags alone. Functions that need the document's tree are in
 * `engine/doc/layer-tree.ts`. If the type is enough, a function takes it as a string, otherwise it takes a record.
 */

export interface LayerKind {
  readonly type?: string
  /** Set for groups, which are stored as frames. */
  readonly resizeToFit?: boolean
  /** Set for component sets, which are stored as frames. */
  readonly isStateGroup?: boolean
}
type OptionalKind = LayerKind | null | undefined
const DOCUMENT = guidKey(DOCUMENT_GUID)
type Type = string | undefined

// ---------------------------------------------------------------- frames and groups

export const isGroup = ({ type, resizeToFit }: LayerKind): boolean =>
  type === 'GROUP' || (type === 'FRAME' && resizeToFit === true)

/** Whether a layer is a frame, but not a group, component or instance. Component sets count as frames. */
export const isPlainFrame = ({ type, resizeToFit }: LayerKind): boolean =>
  type === 'FRAME' && resizeToFit !== true

/**
 * Whether a layer is a frame, a component or an instance. These have a size, fills and a layout of their own, and
 * contain other layers.
 */
export const isFrame = (kind: LayerKind): boolean =>
  kind.type === 'SYMBOL' || kind.type === 'INSTANCE' || isPlainFrame(kind)

/** Whether users see a layer as a design: a frame, component, instance or section. */
export const isDesign = (kind: LayerKind): boolean => kind.type === 'SECTION' || isFrame(kind)

const TYPES_WITH_STATUS: ReadonlySet<Type> = new Set(['FRAME', 'GROUP', 'SYMBOL', 'INSTANCE', 'SECTION'])
/** Whether layers of this type can be marked as ready for development. They also store when they were last edited. */
export const canHaveStatus = (type: Type): boolean => TYPES_WITH_STATUS.has(type)

/**
 * Whether a layer is always as large as its contents: a group, a boolean group or a repeat. Another size that is
 * written to it would be lost.
 */
export const isSizedByContent = (kind: LayerKind): boolean =>
  kind.type === 'BOOLEAN_OPERATION' || kind.type === 'TRANSFORM' || isGroup(kind)

/**
 * Whether a layer only shows its children and can't have fills, strokes or corners. This applies to groups and repeats.
 */
export const hasNoOwnPaint = (kind: LayerKind): boolean => kind.type === 'TRANSFORM' || isGroup(kind)

// ---------------------------------------------------------------- components

export const isComponent = (kind: OptionalKind): boolean => kind?.type === 'SYMBOL'
export const isInstance = (kind: OptionalKind): boolean => kind?.type === 'INSTANCE'
export const isComponentSet = (kind: OptionalKind): boolean => kind?.isStateGroup === true
/** Whether a layer is a component or a component set, of which instances can be created. */
export const isInstantiable = (kind: OptionalKind): boolean => isComponent(kind) || isComponentSet(kind)

/** Whether an id belongs to a layer inside an instance. */
export const isIdInsideInstance = (id: string): boolean => id.startsWith('I')

// ---------------------------------------------------------------- pages and parents

/** Whether a node of this type is a layer, not a page or the document's root. */
export const isLayer = (type: Type): boolean => type !== 'CANVAS' && type !== 'DOCUMENT'

/**
 * Whether a change would delete the document's root record, change its type or move it into a layer. All pages are
 * children of the root, so such a change is ignored.
 */
export function destroysDocumentRoot({ guid, phase, type, parentIndex }: NodeChange): boolean {
  if (!guid || guidKey(guid) !== DOCUMENT) return false
  const isOther = type !== 'DOCUMENT' && (phase === 'CREATED' || type !== undefined)
  return phase === 'REMOVED' || isOther || parentIndex !== undefined
}

/** Whether a node is a page that users see. Variables, styles and copies of library assets are on a hidden page. */
export const isVisiblePage = ({ type, internalOnly }: { type?: string; internalOnly?: boolean }): boolean =>
  type === 'CANVAS' && !internalOnly

/**
 * Whether a node of this type is a page or a section. Designs are placed freely on these, with their names above them.
 */
export const canContainDesigns = (type: Type): boolean => type === 'CANVAS' || type === 'SECTION'

const PARENTS: ReadonlySet<Type> = new Set([
  'CANVAS',
  'FRAME',
  'GROUP',
  'SYMBOL',
  'SECTION',
  'BOOLEAN_OPERATION',
  'TRANSFORM',
])
/**
 * Whether layers can be moved into a layer of this type. This isn't possible for instances, only for the slots inside
 * them, which are frames.
 */
export const canContainLayers = (type: Type): boolean => PARENTS.has(type)

/** Whether a layer with this `stackMode` positions its children automatically, in a row, a column or a grid. */
export const isAutoLayoutMode = (stackMode: string | undefined): boolean =>
  stackMode === 'HORIZONTAL' || stackMode === 'VERTICAL' || stackMode === 'GRID'

// ---------------------------------------------------------------- texts and shapes

export const isText = (type: Type): boolean => type === 'TEXT' || type === 'TEXT_PATH'

/**
 * Whether a layer of this type is a rectangle. Some documents contain the type `RECTANGLE`, but new rectangles are
 * stored as `ROUNDED_RECTANGLE`.
 */
export const isRectangle = (type: Type): boolean => type === 'ROUNDED_RECTANGLE' || type === 'RECTANGLE'

const SHAPES: ReadonlySet<Type> = new Set(['ELLIPSE', 'LINE', 'STAR', 'REGULAR_POLYGON', 'VECTOR'])
/** Whether a layer of this type is a single shape without children. Boolean groups aren't. */
export const isShape = (type: Type): boolean => SHAPES.has(type) || isRectangle(type)

export const canHaveImageFill = (kind: LayerKind): boolean =>
  isDesign(kind) || kind.type === 'BOOLEAN_OPERATION' || (isShape(kind.type) && kind.type !== 'LINE')

/** Whether a layer of this type can be an open line with two ends. */
export const canBeOpenPath = (type: Type): boolean => type === 'LINE' || type === 'VECTOR'

/** Whether a layer is a box, whose four corners and sides can be set separately. */
export const hasCorners = (kind: LayerKind): boolean => isRectangle(kind.type) || isDesign(kind)

// ---------------------------------------------------------------- records

const MOTION: ReadonlySet<Type> = new Set(['KEYFRAME', 'KEYFRAME_TRACK', 'ANIMATION_PRESET_INSTANCE'])
/**
 * Whether a node of this type is a keyframe, a keyframe track or an animation. These belong to a layer, but aren't
 * layers themselves.
 */
export const isAnimationNode = (type: Type): boolean => MOTION.has(type)
/**
 * Whether a node of this type is in its parent's list of children. Keyframes, keyframe tracks and animations aren't in
 * this list, and neither are nodes that have no type yet.
 */
export const isInChildList = (type: Type): boolean => !!type && type !== 'NONE' && !MOTION.has(type)

/**
 * Returns a record with the type under which documents store it: rectangles and groups have a second type name, which
 * plugins and older documents use.
 */
export function withStoredType(record: NodeChange): NodeChange {
  if (record.type === 'RECTANGLE') return { ...record, type: 'ROUNDED_RECTANGLE' }
  if (record.type === 'GROUP') return { ...record, type: 'FRAME', resizeToFit: true, frameMaskDisabled: true }
  return record
}
