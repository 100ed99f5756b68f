/*
 * Translates between a layer's record and keyframe values in both directions, and lists which
 * animatable fields a write may touch. Plain properties go through a table of readers, while
 * paints and effects are addressed by their index in a list. Reading fills in defaults for missing
 * members, and writing fills in the same defaults for effect points, so that setting one axis
 * doesn't change the other. Nothing here modifies the record: writing returns the fields to store,
 * with changed lists and items copied.
 */
import {
  BORDER_FIELDS,
  type CORNER_FIELDS,
  effectiveCornerRadius,
  effectiveSideWeight,
  keepImplicitPaddings,
  valueOrDefault,
} from '../../src/shared/document/index.ts'
import {
  EFFECT_KEYFRAME_FIELDS,
  KEYFRAME_FIELDS,
  type KeyframeField,
  type KeyframeValue,
  keyframeFieldSpecOf,
} from '../../src/shared/motion/keyframe-fields.ts'
import { keyframeValueToData } from '../../src/shared/motion/timeline-records.ts'
import type { Effect, Paint } from '../../src/shared/schema/index.ts'
import { FIELDS_BY_PROPERTY, fieldsForBoundValue } from '../../src/shared/variables/fields.ts'
import type { NodeChange } from '../layer.ts'
import { geometryFieldsForValue } from '../variables/position-fields.ts'

/** Converts a layer's fields to values of keyframes, and back. */

export type RecordFields = Readonly<Partial<NodeChange>>
type Fields = Readonly<Record<string, number>>

const DEGREES = 180 / Math.PI
const toFloatValue = (value: number): KeyframeValue => ({ type: 'FLOAT', value })

/**
 * Returns the value of an animatable field in a layer's record. Null for paints and effects that the layer doesn't
 * have. Also null for movement, rotation and scale, which are animated relative to the layer's transform.
 */
export function keyframeValueIn(rec: RecordFields, field: KeyframeField): KeyframeValue | null {
  if (field.type === 'PROPERTY') {
    // The result is undefined only if the table has no reader for the name, as for movement or
    // scale. A value of 0 is returned as a normal value.
    const value = PROPERTY_READERS[field.name]?.(rec)
    return value === undefined ? null : toFloatValue(value)
  }
  // Items addressed by a property id aren't read from the lists here.
  if (field.propertyId !== undefined) return null
  if (field.collection === 'effects')
    return field.field ? effectValue(rec.effects?.[field.index], field.field) : null
  const paint = rec[field.collection === 'fills' ? 'fillPaints' : 'strokePaints']?.[field.index]
  if (!paint) return null
  // A paint without a stored opacity is opaque. The check comes before the colour, so opacity can
  // be read from paints that have no colour.
  if (field.opacity) return toFloatValue(paint.opacity ?? 1)
  return paint.color ? { type: 'COLOR', value: paint.color } : null
}

const cornerRadiusReader = (corner: (typeof CORNER_FIELDS)[number]) => (rec: RecordFields) =>
  effectiveCornerRadius(rec, corner)
const borderWeightReader = (side: (typeof BORDER_FIELDS)[number]) => (rec: RecordFields) =>
  effectiveSideWeight(rec, side)
/**
 * A field with neither a stored value nor a default reads as 0, so the readers always return
 * something.
 */
const numberReader = (name: keyof NodeChange) => (rec: RecordFields) =>
  (valueOrDefault(rec, name) as number | undefined) ?? 0

/**
 * Functions that read an animatable property from a layer's fields, in the units of keyframes: angles are in degrees.
 */
const PROPERTY_READERS: Readonly<Record<string, (rec: RecordFields) => number>> = {
  OPACITY: numberReader('opacity'),
  CORNER_RADIUS: numberReader('cornerRadius'),
  RECTANGLE_TOP_LEFT_CORNER_RADIUS: cornerRadiusReader('rectangleTopLeftCornerRadius'),
  RECTANGLE_TOP_RIGHT_CORNER_RADIUS: cornerRadiusReader('rectangleTopRightCornerRadius'),
  RECTANGLE_BOTTOM_LEFT_CORNER_RADIUS: cornerRadiusReader('rectangleBottomLeftCornerRadius'),
  RECTANGLE_BOTTOM_RIGHT_CORNER_RADIUS: cornerRadiusReader('rectangleBottomRightCornerRadius'),
  STROKE_WEIGHT: numberReader('strokeWeight'),
  BORDER_TOP_WEIGHT: borderWeightReader('borderTopWeight'),
  BORDER_BOTTOM_WEIGHT: borderWeightReader('borderBottomWeight'),
  BORDER_LEFT_WEIGHT: borderWeightReader('borderLeftWeight'),
  BORDER_RIGHT_WEIGHT: borderWeightReader('borderRightWeight'),
  STACK_SPACING: numberReader('stackSpacing'),
  STACK_COUNTER_SPACING: numberReader('stackCounterSpacing'),
  STACK_PADDING_LEFT: numberReader('stackHorizontalPadding'),
  STACK_PADDING_TOP: numberReader('stackVerticalPadding'),
  STACK_PADDING_RIGHT: numberReader('stackPaddingRight'),
  STACK_PADDING_BOTTOM: numberReader('stackPaddingBottom'),
  GRID_ROW_GAP: numberReader('gridRowGap'),
  GRID_COLUMN_GAP: numberReader('gridColumnGap'),
  WIDTH: (rec) => rec.size?.x ?? 0,
  HEIGHT: (rec) => rec.size?.y ?? 0,
  PATH_TRIM_START: (rec) => rec.pathTrim?.value?.x ?? 0,
  // Without trim data the range is 0 to 1, which is the whole path.
  PATH_TRIM_END: (rec) => rec.pathTrim?.value?.y ?? 1,
  ARC_DATA_STARTING_ANGLE: (rec) => (rec.arcData?.startingAngle ?? 0) * DEGREES,
  // Records store radians. A missing ending angle means a full turn: 2π times 180/π gives 360.
  ARC_DATA_ENDING_ANGLE: (rec) => (rec.arcData?.endingAngle ?? 2 * Math.PI) * DEGREES,
  ARC_DATA_INNER_RADIUS: (rec) => rec.arcData?.innerRadius ?? 0,
  STAR_INNER_SCALE: numberReader('starInnerScale'),
  POLYGON_COUNT: numberReader('count'),
}

/** Properties of effects that consist of two numbers, with their default values. */
const EFFECT_POINTS: Readonly<Record<string, readonly [member: string, x: number, y: number]>> = {
  OFFSET: ['offset', 0, 0],
  START_OFFSET: ['startOffset', 0.5, 0],
  END_OFFSET: ['endOffset', 0.5, 1],
  NOISE_SIZE: ['noiseSize', 0, 0],
}
/**
 * Splits a name into its point and axis by cutting off the last two characters. `END_OFFSET_Y`
 * becomes `END_OFFSET`, so the result is member `endOffset`, axis `y` and the defaults 0.5 and 1.
 * Null means that the field isn't part of a point.
 */
function effectPointOf(field: string) {
  const [member, x, y] = EFFECT_POINTS[field.slice(0, -2)] ?? []
  return member ? { member, axis: field.endsWith('X') ? 'x' : 'y', absent: { x, y } } : null
}
/**
 * Turns an upper-case name with underscores into the member's camel-case name, so `SOME_COLOR`
 * would give `someColor`. `SPLAY` is the exception, since its value is stored under an unrelated
 * name.
 */
const effectMemberOf = (field: string) =>
  field === 'SPLAY'
    ? 'reflectionDistance'
    : field.toLowerCase().replace(/_(.)/g, (_, letter: string) => letter.toUpperCase())

/**
 * A missing number reads as 0, but a missing effect or colour gives null, so there is nothing to
 * animate.
 */
function effectValue(effect: Effect | undefined, field: string): KeyframeValue | null {
  if (!effect) return null
  const fields = effect as Record<string, unknown>
  const point = effectPointOf(field)
  // Stored members override the defaults one by one. An effect without `endOffset` gives 1 for
  // `END_OFFSET_Y`.
  if (point)
    return toFloatValue(({ ...point.absent, ...(fields[point.member] as object) } as Fields)[point.axis]!)
  const value = fields[effectMemberOf(field)]
  if (!field.endsWith('COLOR')) return toFloatValue(typeof value === 'number' ? value : 0)
  return value ? { type: 'COLOR', value: value as Paint['color'] & object } : null
}

function withEffectValue(effect: Effect, field: string, { value }: KeyframeValue): Effect {
  const point = effectPointOf(field)
  if (!point) return { ...effect, [effectMemberOf(field)]: value }
  const { member, axis, absent } = point
  const old = (effect as Record<string, unknown>)[member] as object | undefined
  // The defaults come first, then the stored point, then the new number. Setting `END_OFFSET_X` to
  // 0.2 on an effect without `endOffset` stores x 0.2 and y 1, so y keeps the value that reading
  // would have given.
  return { ...effect, [member]: { ...absent, ...old, [axis]: value } }
}

/**
 * Returns the record fields to write so that `field` gets this value. `rec` has the layer's present fields. Null for
 * movement, rotation and scale, which change the layer's transform.
 */
export function fieldsForKeyframeValue(
  rec: RecordFields,
  field: KeyframeField,
  value: KeyframeValue,
): Partial<NodeChange> | null {
  if (field.type === 'PROPERTY') {
    const spec = keyframeFieldSpecOf(field)
    // Only absolute fields have a value of their own in the record. Unknown fields also give null.
    if (!spec || spec.kind !== 'absolute') return null
    const stored = keyframeValueToData(field, value).value?.floatValue
    // The second lookup runs only if the first finds no fields for the property.
    const found =
      fieldsForBoundValue(spec.document, stored, rec) ?? geometryFieldsForValue(spec.document, stored, rec)
    // A single side can't be written alone while all sides share one weight, so borders take their
    // own path.
    if (spec.document.startsWith('BORDER_')) return withSeparateBorders(rec, found)
    return found && keepImplicitPaddings(rec, found)
  }
  const { index } = field
  // Replaces only the item at `index` and keeps the other objects as they are. An index outside
  // the list changes no item, and a missing list stays undefined.
  const put = <T>(list: readonly T[] | undefined, change: (item: T) => T) =>
    list?.map((item, i) => (i === index ? change(item) : item))
  if (field.collection === 'effects') {
    const { field: member } = field
    return member ? { effects: put(rec.effects, (effect) => withEffectValue(effect, member, value)) } : null
  }
  const name = field.collection === 'fills' ? 'fillPaints' : 'strokePaints'
  // The type of the value decides what is written, not the field's `opacity` flag. A value that is
  // neither a colour nor a number leaves the paint unchanged.
  const change = (paint: Paint): Paint => {
    if (value.type === 'COLOR') return { ...paint, color: value.value }
    return value.type === 'FLOAT' ? { ...paint, opacity: value.value } : paint
  }
  return { [name]: put(rec[name], change) }
}

/**
 * Returns the fields to write to change the stroke weight of one side. If all sides shared one weight until now, the
 * other sides keep it.
 */
function withSeparateBorders(rec: RecordFields, sideFields: Partial<NodeChange> | null): Partial<NodeChange> {
  // With separate weights already in use, the side's fields are enough. Otherwise all four sides
  // first get the shared weight: with a weight of 2 and the top set to 5, the result is 5 for the
  // top and 2 for the others. The side's fields must be spread after the shared ones, or they
  // would be overwritten.
  if (rec.borderStrokeWeightsIndependent) return sideFields ?? {}
  const weight = valueOrDefault(rec, 'strokeWeight')
  return {
    ...Object.fromEntries(BORDER_FIELDS.map((each) => [each, weight])),
    ...sideFields,
    borderStrokeWeightsIndependent: true,
  }
}

/**
 * The leading underscore matters: it matches the fields of single corners, but not the common
 * `CORNER_RADIUS`.
 */
const CORNERS = /_CORNER_RADIUS$/
/** Returns the keyframe fields that may be affected when the record fields in `changed` are written. */
export function animatableFieldsIn(changed: RecordFields, rec: RecordFields): KeyframeField[] {
  const found: KeyframeField[] = []
  for (const [name, { document, kind }] of Object.entries(KEYFRAME_FIELDS)) {
    // One property can be stored in several record fields, and writing one of them is enough for
    // it to be listed.
    if (kind !== 'absolute' || !FIELDS_BY_PROPERTY[document]?.some((field) => field in changed)) continue
    // If all corners have the same radius, only that common radius is animated.
    if (
      CORNERS.test(name) &&
      !(changed.rectangleCornerRadiiIndependent ?? rec.rectangleCornerRadiiIndependent)
    )
      continue
    found.push({ type: 'PROPERTY', name })
  }
  for (const [name, collection] of [
    ['fillPaints', 'fills'],
    ['strokePaints', 'strokes'],
  ] as const)
    for (const index of changed[name]?.keys() ?? []) {
      // A written list doesn't tell which of its items differ, so each index is reported, once for
      // the colour and once for the opacity.
      found.push({ type: 'INDEXED_ITEM', collection, index })
      found.push({ type: 'INDEXED_ITEM', collection, index, opacity: true })
    }
  // Every effect is listed with all effect fields, including those that its type may not use, so
  // the result is a superset of what really changed.
  for (const index of changed.effects?.keys() ?? [])
    for (const field of EFFECT_KEYFRAME_FIELDS)
      found.push({ type: 'INDEXED_ITEM', collection: 'effects', index, field })
  return found
}
