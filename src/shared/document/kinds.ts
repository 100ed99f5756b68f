import { DOCUMENT_GUID, guidKey, type NodeChange } from '../schema/index.ts'

/**
 * What a layer is, told by its type and flags alone: `engine/doc/layers.ts` answers what takes the tree. Questions of
 * the type alone take that, the others a record.
 */

export interface Kind {
  readonly type?: string
  /** Makes a frame a group. */
  readonly resizeToFit?: boolean
  /** Makes a frame a set of variants. */
  readonly isStateGroup?: boolean
}
type Maybe = Kind | null | undefined
const DOCUMENT = guidKey(DOCUMENT_GUID)
type Type = string | undefined

// ---------------------------------------------------------------- frames and groups

export const isGroup = ({ type, resizeToFit }: Kind): boolean =>
  type === 'GROUP' || (type === 'FRAME' && resizeToFit === true)

/** Sets of variants are frames too; components and instances aren't. */
export const isPlainFrame = ({ type, resizeToFit }: Kind): boolean => type === 'FRAME' && resizeToFit !== true

/** With components and instances: what has a size, paints and a layout of its own around other layers. */
export const isFrame = (kind: Kind): boolean =>
  kind.type === 'SYMBOL' || kind.type === 'INSTANCE' || isPlainFrame(kind)

/** What people see as one design: a frame or a section. */
export const isDesign = (kind: Kind): boolean => kind.type === 'SECTION' || isFrame(kind)

const MARKED: ReadonlySet<Type> = new Set(['FRAME', 'GROUP', 'SYMBOL', 'INSTANCE', 'SECTION'])
/** Designs and groups can be marked for development; they remember when they were last edited. */
export const takesStatus = (type: Type): boolean => MARKED.has(type)

/** Groups, boolean groups and repeats are as large as what is in them: a size of their own would be lost. */
export const isSizedByContent = (kind: Kind): boolean =>
  kind.type === 'BOOLEAN_OPERATION' || kind.type === 'TRANSFORM' || isGroup(kind)

/** Groups and repeats only show what is in them, without fills, strokes and corners of their own. */
export const isUnpainted = (kind: Kind): boolean => kind.type === 'TRANSFORM' || isGroup(kind)

// ---------------------------------------------------------------- components

export const isComponent = (kind: Maybe): boolean => kind?.type === 'SYMBOL'
export const isInstance = (kind: Maybe): boolean => kind?.type === 'INSTANCE'
export const isComponentSet = (kind: Maybe): boolean => kind?.isStateGroup === true
/** What instances can be made of: a component, or a set of them. */
export const isMain = (kind: Maybe): boolean => isComponent(kind) || isComponentSet(kind)

/** Whether an id is that of a layer that an instance shows. */
export const isInner = (id: string): boolean => id.startsWith('I')

// ---------------------------------------------------------------- pages and what lies in layers

/** Anything on a page: neither a page nor the document. */
export const isLayer = (type: Type): boolean => type !== 'CANVAS' && type !== 'DOCUMENT'

/**
 * Whether a change takes a document's own record away, makes something else of it or puts it into a layer. All pages hang
 * on that record: such a change counts nowhere.
 */
export function endsDocument({ guid, phase, type, parentIndex }: NodeChange): boolean {
  if (!guid || guidKey(guid) !== DOCUMENT) return false
  const isOther = type !== 'DOCUMENT' && (phase === 'CREATED' || type !== undefined)
  return phase === 'REMOVED' || isOther || parentIndex !== undefined
}

/** A page that people see. Variables, styles and library copies lie on a hidden one. */
export const isShownPage = ({ type, internalOnly }: { type?: string; internalOnly?: boolean }): boolean =>
  type === 'CANVAS' && !internalOnly

/** Pages and sections, where designs lie side by side under their names. */
export const holdsDesigns = (type: Type): boolean => type === 'CANVAS' || type === 'SECTION'

const PARENTS: ReadonlySet<Type> = new Set([
  'CANVAS',
  'FRAME',
  'GROUP',
  'SYMBOL',
  'SECTION',
  'BOOLEAN_OPERATION',
  'TRANSFORM',
])
/** Whether layers may be put into it: slots of instances are frames, instances themselves are closed. */
export const holdsLayers = (type: Type): boolean => PARENTS.has(type)

/** Whether it places its layers one after the other, by its `stackMode`. */
export const isFlow = (stackMode: string | undefined): boolean =>
  stackMode === 'HORIZONTAL' || stackMode === 'VERTICAL' || stackMode === 'GRID'

// ---------------------------------------------------------------- texts and shapes

export const isText = (type: Type): boolean => type === 'TEXT' || type === 'TEXT_PATH'

/** Old documents name them otherwise than new ones. */
export const isRectangle = (type: Type): boolean => type === 'ROUNDED_RECTANGLE' || type === 'RECTANGLE'

const SHAPES: ReadonlySet<Type> = new Set(['ELLIPSE', 'LINE', 'STAR', 'REGULAR_POLYGON', 'VECTOR'])
/** A single outline with nothing in it; joined shapes aren't. */
export const isShape = (type: Type): boolean => SHAPES.has(type) || isRectangle(type)

/** Whether a picture can become its fill. */
export const takesPicture = (kind: Kind): boolean =>
  isDesign(kind) || kind.type === 'BOOLEAN_OPERATION' || (isShape(kind.type) && kind.type !== 'LINE')

/** What may be drawn as a line with two ends. */
export const isPath = (type: Type): boolean => type === 'LINE' || type === 'VECTOR'

/** Boxes: their four corners and sides can be set one by one. */
export const hasCorners = (kind: Kind): boolean => isRectangle(kind.type) || isDesign(kind)

// ---------------------------------------------------------------- records

const MOTION: ReadonlySet<Type> = new Set(['KEYFRAME', 'KEYFRAME_TRACK', 'ANIMATION_PRESET_INSTANCE'])
/** A keyframe, a track of them or an animation: it belongs to a layer and is none itself. */
export const isMotion = (type: Type): boolean => MOTION.has(type)
/** Motion's nodes, and what has no type yet, stand in no child list. */
export const isListed = (type: Type): boolean => !!type && type !== 'NONE' && !MOTION.has(type)

/** Groups and rectangles are stored in one way, whatever those who make them call them. */
export function inStoredKind(rec: NodeChange): NodeChange {
  if (rec.type === 'RECTANGLE') return { ...rec, type: 'ROUNDED_RECTANGLE' }
  if (rec.type === 'GROUP') return { ...rec, type: 'FRAME', resizeToFit: true, frameMaskDisabled: true }
  return rec
}
