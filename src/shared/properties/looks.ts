/*
 * Maps the names under which a layer's appearance is read and set to the fields that store it.
 * Simple entries come from shared builders; constraints, clipping, dashes, side weights and
 * truncation have their own pairs of read and write, because their stored form differs or needs
 * extra checks. Reading turns a layer's fields into the outward value, while writing checks the
 * outward value and returns just the fields to change, without modifying the layer itself.
 * Everything comes together in the `LOOKS` table.
 */
import { BLEND_MODES } from '../design/blend-modes.ts'
import { borderOf, effective } from '../document/absent.ts'
import { isText } from '../document/kinds.ts'
import type { BlendMode, ConstraintType } from '../schema/index.ts'
import {
  FLAG,
  flag,
  type Layer,
  needEnum,
  needFlag,
  needNum,
  number,
  oneOf,
  type Property,
  reject,
  text,
} from './property.ts'

/** Blend modes for paints. `BLEND_MODES` also contains the separators of the menu. */
export const PAINT_BLEND_MODES = BLEND_MODES.filter((mode) => mode !== '-') as BlendMode[]
/**
 * `as const` keeps this a fixed pair, so it can be passed directly as the range of
 * `strokeMiterLimit` below.
 */
export const MITER_LIMIT_RANGE = [1, 1000] as const

/**
 * Null means that the property applies; a string is the reason why it doesn't.
 */
const requireText = ({ type }: Layer) => (isText(type) ? null : 'only for text layers')
/**
 * `wanted` is compared with the layer's type, while `name` only appears in the message:
 * `requireShape('STAR', 'stars')` gives 'only for stars' for any other type.
 */
const requireShape =
  (wanted: string, name: string) =>
  ({ type }: Layer) =>
    type === wanted ? null : `only for ${name}`

/**
 * Used by both the check in `write` and the schema, so the advertised values and the accepted ones
 * stay the same.
 */
const CONSTRAINTS: readonly ConstraintType[] = ['MIN', 'CENTER', 'MAX', 'STRETCH', 'SCALE']
const constraints: Property = {
  fields: ['horizontalConstraint', 'verticalConstraint'],
  // The defaults replace only missing fields, so a layer without constraints reads as MIN in both
  // directions.
  read: ({ horizontalConstraint = 'MIN', verticalConstraint = 'MIN' }) => ({
    horizontal: horizontalConstraint,
    vertical: verticalConstraint,
  }),
  // A direction that is left out produces no field, so `{ horizontal: 'MAX' }` leaves the vertical
  // constraint as it was. Null doesn't count as left out and goes through the enum check.
  write(value) {
    // `typeof` also gives 'object' for null and arrays, so both need their own test before the
    // destructuring.
    if (typeof value !== 'object' || value === null || Array.isArray(value))
      return reject('{horizontal, vertical}')
    const { horizontal, vertical, ...others } = value as Record<string, unknown>
    const extra = Object.keys(others)
    // A misspelt key is reported by name; otherwise it would have no effect and the caller
    // wouldn't notice.
    if (extra.length > 0) reject(`unknown ${extra.join(', ')} (takes horizontal, vertical)`)
    return {
      ...(horizontal !== undefined && { horizontalConstraint: needEnum(horizontal, CONSTRAINTS) }),
      ...(vertical !== undefined && { verticalConstraint: needEnum(vertical, CONSTRAINTS) }),
    }
  },
  schema: {
    type: 'object',
    properties: { horizontal: { enum: CONSTRAINTS }, vertical: { enum: CONSTRAINTS } },
  },
}

/** Whether a frame clips its content, which is the default. Groups never do. */
const clipsContentProperty: Property = {
  fields: ['frameMaskDisabled', 'resizeToFit'],
  read: ({ frameMaskDisabled, resizeToFit }) => !frameMaskDisabled && !resizeToFit,
  // The stored flag has the opposite sense: true is written as `frameMaskDisabled: false`.
  write: (value) => ({ frameMaskDisabled: !needFlag(value) }),
  schema: FLAG,
}

const dashPatternProperty: Property = {
  fields: ['dashPattern'],
  // A layer without a stored pattern reads as an empty list, so callers needn't handle a missing
  // value.
  read: ({ dashPattern }) => dashPattern ?? [],
  // Each length is checked separately, with 0 as the lower bound. An empty array passes and is
  // stored as it is.
  write: (value) =>
    Array.isArray(value)
      ? { dashPattern: value.map((length) => needNum(length, 0)) }
      : reject('Expected an array of numbers'),
  schema: { type: 'array', items: { type: 'number' } },
}

/**
 * The keys are outward names, the values stored fields. `write` below goes through the values to
 * fill in all sides, so a side missing here wouldn't receive the common weight.
 */
const SIDE_WEIGHT_FIELDS = {
  strokeTopWeight: 'borderTopWeight',
  strokeRightWeight: 'borderRightWeight',
  strokeBottomWeight: 'borderBottomWeight',
  strokeLeftWeight: 'borderLeftWeight',
} as const

/**
 * Stroke weight of one side. When the first side gets its own weight, the common weight is stored for the other three.
 */
const sideWeightProperty = (
  name: (typeof SIDE_WEIGHT_FIELDS)[keyof typeof SIDE_WEIGHT_FIELDS],
): Property => ({
  fields: [name, 'borderStrokeWeightsIndependent', 'strokeWeight'],
  read: (node) => borderOf(node, name),
  write(value, { node }) {
    const weight = needNum(value, 0)
    // keep the common weight if nothing changes, because it may use a variable
    if (weight === borderOf(node, name)) return {}
    const common = effective(node, 'strokeWeight')
    // With a common weight of 2 and no independent weights yet, setting the top to 5 first gives
    // all four sides 2. Once the sides are independent, this stays empty so that their own weights
    // aren't overwritten.
    const all = node.borderStrokeWeightsIndependent
      ? {}
      : Object.fromEntries(Object.values(SIDE_WEIGHT_FIELDS).map((each) => [each, common]))
    // `[name]` must come after `...all`, which contains the same side with the common weight. In
    // the example, the top ends up as 5 and the others as 2.
    return { ...all, [name]: weight, borderStrokeWeightsIndependent: true }
  },
})

/** The document uses `NONE` instead of `DISABLED`. */
const TRUNCATIONS = ['DISABLED', 'ENDING'] as const
const textTruncationProperty: Property = {
  fields: ['textTruncation'],
  on: requireText,
  // Anything except ENDING, including a missing field, reads as DISABLED.
  read: ({ textTruncation }) => (textTruncation === 'ENDING' ? 'ENDING' : 'DISABLED'),
  // The check runs against the outward names, so NONE itself isn't accepted as input; DISABLED is
  // translated to it afterwards.
  write: (value) => ({ textTruncation: needEnum(value, TRUNCATIONS) === 'ENDING' ? 'ENDING' : 'NONE' }),
  schema: { enum: TRUNCATIONS },
}

/**
 * Keys are outward names and can differ from the stored field: `pointCount` is kept in `count`,
 * `innerRadius` in `starInnerScale`. `satisfies` checks each entry but keeps the exact keys in the
 * table's type.
 */
export const LOOKS = {
  name: text('name'),
  visible: flag('visible'),
  locked: flag('locked'),
  opacity: number('opacity', [0, 1]),
  blendMode: oneOf('blendMode', ['PASS_THROUGH', ...PAINT_BLEND_MODES]),
  isMask: flag('mask'),
  maskType: oneOf('maskType', ['ALPHA', 'OUTLINE', 'LUMINANCE']),
  clipsContent: clipsContentProperty,
  constraints,
  cornerSmoothing: number('cornerSmoothing', [0, 1]),
  strokeTopWeight: sideWeightProperty('borderTopWeight'),
  strokeRightWeight: sideWeightProperty('borderRightWeight'),
  strokeBottomWeight: sideWeightProperty('borderBottomWeight'),
  strokeLeftWeight: sideWeightProperty('borderLeftWeight'),
  strokeAlign: oneOf('strokeAlign', ['CENTER', 'INSIDE', 'OUTSIDE']),
  strokeJoin: oneOf('strokeJoin', ['MITER', 'ROUND', 'BEVEL']),
  strokeMiterLimit: number('miterLimit', MITER_LIMIT_RANGE),
  dashPattern: dashPatternProperty,
  pointCount: number('count', [3, 60], ({ type }) =>
    type === 'STAR' || type === 'REGULAR_POLYGON' ? null : 'only for polygons and stars',
  ),
  innerRadius: number('starInnerScale', [0, 1], requireShape('STAR', 'stars')),
  textAutoResize: oneOf('textAutoResize', ['NONE', 'HEIGHT', 'WIDTH_AND_HEIGHT'], requireText),
  textAlignHorizontal: oneOf('textAlignHorizontal', ['LEFT', 'CENTER', 'RIGHT', 'JUSTIFIED'], requireText),
  textAlignVertical: oneOf('textAlignVertical', ['TOP', 'CENTER', 'BOTTOM'], requireText),
  paragraphIndent: number('paragraphIndent', [0], requireText),
  paragraphSpacing: number('paragraphSpacing', [0], requireText),
  listSpacing: number('listSpacing', [0], requireText),
  maxLines: number('maxLines', [0], requireText),
  textTruncation: textTruncationProperty,
} satisfies Record<string, Property>
