import {
  ABSENCE_IS_NOT_EMPTY,
  DEFAULTS,
  MODEL,
  type NodeChange,
  type SchemaModel,
  ZERO_IS_A_VALUE,
} from '../schema/index.ts'
import { valuesEqual } from './schema-values.ts'

const EMPTY: never[] = []

/**
 * The default value of each layer field, which applies if the layer's record contains no value. The canvas, panels,
 * motion, Dev Mode and plugins all use these defaults, so that they agree. The engine reads them through `layer.get`,
 * other code through `valueOrDefault`.
 */
export const LAYER_DEFAULTS = {
  ...DEFAULTS.NodeChange,
  type: 'NONE',
  name: '',
  locked: false,
  size: Object.freeze({ x: 0, y: 0 }),
  blendMode: 'PASS_THROUGH',
  fillPaints: EMPTY,
  strokePaints: EMPTY,
  effects: EMPTY,
  strokeWeight: 1,
  strokeAlign: 'INSIDE',
  cornerRadius: 0,
  stackSpacing: 0,
  stackHorizontalPadding: 0,
  stackVerticalPadding: 0,
  gridRowSpan: 1,
  gridColumnSpan: 1,
  starInnerScale: 0.382,
} as const satisfies NodeChange

/**
 * Fields that use another field's value if they are missing in a layer. For example, a missing `borderTopWeight` means
 * the layer's `strokeWeight`.
 */
export const FALLBACK_FIELDS = {
  borderTopWeight: 'strokeWeight',
  borderRightWeight: 'strokeWeight',
  borderBottomWeight: 'strokeWeight',
  borderLeftWeight: 'strokeWeight',
  rectangleTopLeftCornerRadius: 'cornerRadius',
  rectangleTopRightCornerRadius: 'cornerRadius',
  rectangleBottomRightCornerRadius: 'cornerRadius',
  rectangleBottomLeftCornerRadius: 'cornerRadius',
  stackPaddingRight: 'stackHorizontalPadding',
  stackPaddingBottom: 'stackVerticalPadding',
  stackCounterSpacing: 'stackSpacing',
} as const satisfies Partial<Record<keyof NodeChange, keyof typeof LAYER_DEFAULTS>>

/** Returns a layer's default `count`: five points for a star, three sides for a polygon. */
export const defaultPointCount = (type: NodeChange['type']): number => (type === 'STAR' ? 5 : 3)

/** The fields for which `valueOrDefault` always returns a value. */
export type FieldWithDefault = keyof typeof LAYER_DEFAULTS | keyof typeof FALLBACK_FIELDS | 'count'
type Effective<K extends keyof NodeChange> = K extends FieldWithDefault
  ? NonNullable<NodeChange[K]>
  : NodeChange[K]
/**
 * A layer's record or a part of it. A part must contain the requested field, the field from which it takes its value
 * (see `FALLBACK_FIELDS`), and the layer's type.
 */
type PartialRecord = { readonly [K in keyof NodeChange]?: unknown }

/** Returns a layer's value of a field, or the default if its record has none. */
export function valueOrDefault<K extends keyof NodeChange>(node: PartialRecord, field: K): Effective<K> {
  const leader = FALLBACK_FIELDS[field as keyof typeof FALLBACK_FIELDS] as
    | keyof typeof LAYER_DEFAULTS
    | undefined
  return (node[field] ?? (leader && node[leader]) ?? defaultOf(node, leader ?? field)) as Effective<K>
}

const defaultOf = (node: PartialRecord, field: keyof NodeChange): unknown =>
  field === 'count'
    ? defaultPointCount(node.type as NodeChange['type'])
    : LAYER_DEFAULTS[field as keyof typeof LAYER_DEFAULTS]

/** The fields with the radius of each corner, clockwise from the top left. */
export const CORNER_FIELDS = [
  'rectangleTopLeftCornerRadius',
  'rectangleTopRightCornerRadius',
  'rectangleBottomRightCornerRadius',
  'rectangleBottomLeftCornerRadius',
] as const
/** The fields with the stroke weight of each side, clockwise from the top. */
export const BORDER_FIELDS = [
  'borderTopWeight',
  'borderRightWeight',
  'borderBottomWeight',
  'borderLeftWeight',
] as const

/**
 * Returns the radius with which a corner is drawn. If the layer has separate corner radii, this is the value for the
 * given corner, otherwise the common `cornerRadius`.
 */
export const effectiveCornerRadius = (node: PartialRecord, corner: (typeof CORNER_FIELDS)[number]): number =>
  valueOrDefault(node, node.rectangleCornerRadiiIndependent ? corner : 'cornerRadius')

/**
 * Returns a corner's radius for plugins and generated code. Unlike in `effectiveCornerRadius`, a separate corner
 * without a stored radius is square: it doesn't take the common `cornerRadius`.
 */
export const cornerRadiusOrZero = (node: PartialRecord, corner: (typeof CORNER_FIELDS)[number]): number =>
  (node.rectangleCornerRadiiIndependent
    ? (node[corner] as number | undefined)
    : valueOrDefault(node, 'cornerRadius')) ?? 0

/**
 * Returns the stroke weight of one side. If the layer has separate weights, this is the value for the given side,
 * otherwise the common `strokeWeight`.
 */
export const effectiveSideWeight = (node: PartialRecord, side: (typeof BORDER_FIELDS)[number]): number =>
  valueOrDefault(node, node.borderStrokeWeightsIndependent ? side : 'strokeWeight')

/**
 * Returns the current right and bottom padding, if the layer doesn't store them. A missing right padding is the same as
 * the left one, and a missing bottom padding the same as the top one. So when the left or top padding is changed, the
 * opposite one must be stored, or it would change too.
 */
export function implicitPaddings(
  node: PartialRecord,
): Pick<NodeChange, 'stackPaddingRight' | 'stackPaddingBottom'> {
  return {
    ...(node.stackPaddingRight == null && { stackPaddingRight: valueOrDefault(node, 'stackPaddingRight') }),
    ...(node.stackPaddingBottom == null && {
      stackPaddingBottom: valueOrDefault(node, 'stackPaddingBottom'),
    }),
  }
}

type PaddingField =
  'stackHorizontalPadding' | 'stackVerticalPadding' | 'stackPaddingRight' | 'stackPaddingBottom'

/**
 * Completes new paddings for a layer. If the left or top padding is set and the layer doesn't store the opposite one,
 * its current value is added, because it would change too otherwise.
 */
export function keepImplicitPaddings<Fields extends Partial<Record<PaddingField, number | null>>>(
  node: PartialRecord,
  newPaddings: Fields,
): Fields & ReturnType<typeof implicitPaddings> {
  const { stackPaddingRight, stackPaddingBottom } = implicitPaddings(node)
  return {
    ...(newPaddings.stackHorizontalPadding != null && stackPaddingRight != null && { stackPaddingRight }),
    ...(newPaddings.stackVerticalPadding != null && stackPaddingBottom != null && { stackPaddingBottom }),
    ...newPaddings,
  }
}

/**
 * Returns the schema's default of a layer field, or undefined if it has none. Writing the default means the same as
 * leaving the field out.
 */
export const defaultFieldValue = (fieldName: string): unknown =>
  Object.hasOwn(DEFAULTS.NodeChange, fieldName)
    ? DEFAULTS.NodeChange[fieldName as keyof typeof DEFAULTS.NodeChange]
    : undefined

/** Whether a value means the same as leaving the field out, for example the field's default or an empty list. */
export function isEquivalentToAbsent(fieldName: string, value: unknown, model: SchemaModel = MODEL): boolean {
  if (value == null) return true
  const field = model.definition('NodeChange').byName.get(fieldName)
  if (!field?.type || model.isBlobField('NodeChange', fieldName) || ZERO_IS_A_VALUE.has(fieldName))
    return false
  const { type, isArray } = field
  const usual = defaultFieldValue(fieldName)
  if (usual !== undefined) return valuesEqual(model, type, isArray, value, usual)
  if (isArray) return !ABSENCE_IS_NOT_EMPTY.has(fieldName) && (value as ArrayLike<unknown>).length === 0
  if (typeof value === 'object') return false
  if (model.has(type)) return value === model.definition(type).enumNames.get(0)
  return value === false || value === '' || value === 0 || value === 0n
}
