import {
  ABSENCE_IS_NOT_EMPTY,
  DEFAULTS,
  MODEL,
  type NodeChange,
  type SchemaModel,
  ZERO_IS_A_VALUE,
} from '../schema/index.ts'
import { valuesEqual } from './values.ts'

const EMPTY: never[] = []

/**
 * What a layer has where its record doesn't say. Canvas, panels, motion, Dev Mode, plugins and outside programs all ask
 * here, so that they agree: the engine through `layer.get`, others with the record through `effective`.
 */
export const USUAL = {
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

/** A layer that doesn't say one of these has in it what it has in the other. */
export const FOLLOWS = {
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
} as const satisfies Partial<Record<keyof NodeChange, keyof typeof USUAL>>

/** The points of a star, or the sides of a polygon. */
export const usualCount = (type: NodeChange['type']): number => (type === 'STAR' ? 5 : 3)

/** The fields that every layer has something in. */
export type Answered = keyof typeof USUAL | keyof typeof FOLLOWS | 'count'
type Effective<K extends keyof NodeChange> = K extends Answered ? NonNullable<NodeChange[K]> : NodeChange[K]
/** A record of either form, or the part of one that holds the field, the one that it follows, and the type. */
type Has = { readonly [K in keyof NodeChange]?: unknown }

/** What a layer has in a field, whether its record says so or not. */
export function effective<K extends keyof NodeChange>(node: Has, field: K): Effective<K> {
  const leader = FOLLOWS[field as keyof typeof FOLLOWS] as keyof typeof USUAL | undefined
  return (node[field] ?? (leader && node[leader]) ?? usual(node, leader ?? field)) as Effective<K>
}

const usual = (node: Has, field: keyof NodeChange): unknown =>
  field === 'count' ? usualCount(node.type as NodeChange['type']) : USUAL[field as keyof typeof USUAL]

/** From the top left clockwise. */
export const CORNER_FIELDS = [
  'rectangleTopLeftCornerRadius',
  'rectangleTopRightCornerRadius',
  'rectangleBottomRightCornerRadius',
  'rectangleBottomLeftCornerRadius',
] as const
/** From the top clockwise. */
export const BORDER_FIELDS = [
  'borderTopWeight',
  'borderRightWeight',
  'borderBottomWeight',
  'borderLeftWeight',
] as const

/** The radius that a corner is drawn with: its own counts only once the four were parted. */
export const cornerOf = (node: Has, corner: (typeof CORNER_FIELDS)[number]): number =>
  effective(node, node.rectangleCornerRadiiIndependent ? corner : 'cornerRadius')

/** Plugins and code for developers take a parted corner that isn't said for square. */
export const saidCornerOf = (node: Has, corner: (typeof CORNER_FIELDS)[number]): number =>
  (node.rectangleCornerRadiiIndependent
    ? (node[corner] as number | undefined)
    : effective(node, 'cornerRadius')) ?? 0

/** The weight of the stroke at a side, by the same rule as the radius of a corner. */
export const borderOf = (node: Has, side: (typeof BORDER_FIELDS)[number]): number =>
  effective(node, node.borderStrokeWeightsIndependent ? side : 'strokeWeight')

/** The sides that follow their opposite: written along with that one, or they would go with it. */
export function followingPaddings(node: Has): Pick<NodeChange, 'stackPaddingRight' | 'stackPaddingBottom'> {
  return {
    ...(node.stackPaddingRight == null && { stackPaddingRight: effective(node, 'stackPaddingRight') }),
    ...(node.stackPaddingBottom == null && { stackPaddingBottom: effective(node, 'stackPaddingBottom') }),
  }
}

type PaddingField =
  'stackHorizontalPadding' | 'stackVerticalPadding' | 'stackPaddingRight' | 'stackPaddingBottom'

/** New paddings of a node, with the sides that would follow them: those keep what they have. */
export function withFollowingPaddings<Fields extends Partial<Record<PaddingField, number | null>>>(
  node: Has,
  written: Fields,
): Fields & ReturnType<typeof followingPaddings> {
  const { stackPaddingRight, stackPaddingBottom } = followingPaddings(node)
  return {
    ...(written.stackHorizontalPadding != null && stackPaddingRight != null && { stackPaddingRight }),
    ...(written.stackVerticalPadding != null && stackPaddingBottom != null && { stackPaddingBottom }),
    ...written,
  }
}

/** The value that says no more than an absent field, for those who write one: of fields where there is such a value. */
export const nodeDefault = (name: string): unknown =>
  Object.hasOwn(DEFAULTS.NodeChange, name)
    ? DEFAULTS.NodeChange[name as keyof typeof DEFAULTS.NodeChange]
    : undefined

/** Whether a field of a node says no more than if it were absent. */
export function isAbsentValue(name: string, value: unknown, model: SchemaModel = MODEL): boolean {
  if (value == null) return true
  const field = model.def('NodeChange').byName.get(name)
  if (!field?.type || model.isBlobField('NodeChange', name) || ZERO_IS_A_VALUE.has(name)) return false
  const { type, isArray } = field
  const usual = nodeDefault(name)
  if (usual !== undefined) return valuesEqual(model, type, isArray, value, usual)
  if (isArray) return !ABSENCE_IS_NOT_EMPTY.has(name) && (value as ArrayLike<unknown>).length === 0
  if (typeof value === 'object') return false
  if (model.has(type)) return value === model.def(type).enumNames.get(0)
  return value === false || value === '' || value === 0 || value === 0n
}
