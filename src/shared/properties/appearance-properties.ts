/*
 * Maps the public names of a layer's look, stroke, shape and text settings to document fields.
 * Each entry pairs a `read` that fills in defaults with a `toFields` that returns just the fields
 * to change, and may carry an `on` guard. `propertiesToFields` merges the returned fields into the
 * node that the following entries see, so one entry can build on what an earlier one wrote. A
 * value refused with a `RejectedValueError` is reported there, and the remaining properties are
 * still applied.
 */
import { BLEND_MODE_MENU } from '../design/blend-modes.ts'
import { effectiveSideWeight, valueOrDefault } from '../document/default-values.ts'
import { isText } from '../document/layer-kinds.ts'
import type { BlendMode, ConstraintType } from '../schema/index.ts'
import {
  BOOLEAN_SCHEMA,
  booleanProperty,
  enumProperty,
  type Layer,
  type LayerProperty,
  numberProperty,
  rejectValue,
  requireBoolean,
  requireNumber,
  requireOneOf,
  textProperty,
} from './property.ts'

/** Blend modes for paints. `BLEND_MODE_MENU` also contains the separators of the menu. */
export const PAINT_BLEND_MODES = BLEND_MODE_MENU.filter((mode) => mode !== '-') as BlendMode[]
export const MITER_LIMIT_RANGE = [1, 1000] as const

/**
 * Guards return null if the property applies, or else the reason why not. `readProperties` then
 * leaves the property out, while `propertiesToFields` reports the reason, except for styles, where
 * it skips the guard.
 */
const requireText = ({ type }: Layer) => (isText(type) ? null : 'only for text layers')
const requireShape =
  (wanted: string, name: string) =>
  ({ type }: Layer) =>
    type === wanted ? null : `only for ${name}`

const CONSTRAINTS: readonly ConstraintType[] = ['MIN', 'CENTER', 'MAX', 'STRETCH', 'SCALE']
const constraints: LayerProperty = {
  fields: ['horizontalConstraint', 'verticalConstraint'],
  read: ({ horizontalConstraint = 'MIN', verticalConstraint = 'MIN' }) => ({
    horizontal: horizontalConstraint,
    vertical: verticalConstraint,
  }),
  // A side that is left out produces no field and so keeps its value: `{horizontal: 'MAX'}`
  // changes `horizontalConstraint` alone. Null doesn't count as left out and goes to
  // `requireOneOf`.
  toFields(value) {
    if (typeof value !== 'object' || value === null || Array.isArray(value))
      return rejectValue('{horizontal, vertical}')
    const { horizontal, vertical, ...others } = value as Record<string, unknown>
    const extra = Object.keys(others)
    // One unknown key refuses the whole value, so a misspelled side is reported instead of being
    // silently dropped.
    if (extra.length > 0) rejectValue(`unknown ${extra.join(', ')} (takes horizontal, vertical)`)
    return {
      ...(horizontal !== undefined && { horizontalConstraint: requireOneOf(horizontal, CONSTRAINTS) }),
      ...(vertical !== undefined && { verticalConstraint: requireOneOf(vertical, CONSTRAINTS) }),
    }
  },
  schema: {
    type: 'object',
    properties: { horizontal: { enum: CONSTRAINTS }, vertical: { enum: CONSTRAINTS } },
  },
}

/** Whether a frame clips its content, which is the default. Groups never do. */
const clipsContentProperty: LayerProperty = {
  fields: ['frameMaskDisabled', 'resizeToFit'],
  read: ({ frameMaskDisabled, resizeToFit }) => !frameMaskDisabled && !resizeToFit,
  // `resizeToFit` is left alone, so a layer with that flag still reads as false after true was
  // written.
  toFields: (value) => ({ frameMaskDisabled: !requireBoolean(value) }),
  schema: BOOLEAN_SCHEMA,
}

const dashPatternProperty: LayerProperty = {
  fields: ['dashPattern'],
  // A missing pattern and an empty one both read as an empty array, which stands for a solid
  // stroke.
  read: ({ dashPattern }) => dashPattern ?? [],
  toFields: (value) =>
    Array.isArray(value)
      ? { dashPattern: value.map((length) => requireNumber(length, 0)) }
      : rejectValue('Expected an array of numbers'),
  schema: { type: 'array', items: { type: 'number' } },
}

/**
 * Public names and the fields that store them. `sideWeightProperty` goes through these values to
 * fill in all sides, so a side missing here would not receive the common weight.
 */
const SIDE_WEIGHT_FIELDS = {
  strokeTopWeight: 'borderTopWeight',
  strokeRightWeight: 'borderRightWeight',
  strokeBottomWeight: 'borderBottomWeight',
  strokeLeftWeight: 'borderLeftWeight',
} as const

/**
 * Stroke weight of one side. When a side gets a separate weight for the first time, the common weight is stored for the
 * other three sides.
 */
const sideWeightProperty = (
  name: (typeof SIDE_WEIGHT_FIELDS)[keyof typeof SIDE_WEIGHT_FIELDS],
): LayerProperty => ({
  fields: [name, 'borderStrokeWeightsIndependent', 'strokeWeight'],
  read: (node) => effectiveSideWeight(node, name),
  toFields(value, { node }) {
    const weight = requireNumber(value, 0)
    // keep the common weight if nothing changes, because it may use a variable
    if (weight === effectiveSideWeight(node, name)) return {}
    // If the common weight is 2 and the top is set to 5, all four sides first get 2, then the top
    // gets 5. If the right side is set to 3 in the same call, the flag is already in `node`, so
    // only the right field is written and the top keeps its 5.
    const common = valueOrDefault(node, 'strokeWeight')
    const all = node.borderStrokeWeightsIndependent
      ? {}
      : Object.fromEntries(Object.values(SIDE_WEIGHT_FIELDS).map((each) => [each, common]))
    // `[name]` must come after `all`, which contains the old weight for the same side.
    return { ...all, [name]: weight, borderStrokeWeightsIndependent: true }
  },
})

/** The values that plugins and agents use. Documents store `NONE` instead of `DISABLED`. */
const TRUNCATIONS = ['DISABLED', 'ENDING'] as const
const textTruncationProperty: LayerProperty = {
  fields: ['textTruncation'],
  on: requireText,
  // Anything but `ENDING`, including a missing field, reads as `DISABLED`, so the stored `NONE`
  // never reaches callers.
  read: ({ textTruncation }) => (textTruncation === 'ENDING' ? 'ENDING' : 'DISABLED'),
  toFields: (value) => ({
    textTruncation: requireOneOf(value, TRUNCATIONS) === 'ENDING' ? 'ENDING' : 'NONE',
  }),
  schema: { enum: TRUNCATIONS },
}

/**
 * `satisfies` checks each entry but keeps the exact names in the type. Some names differ from
 * their field, such as `isMask` for `mask` or `pointCount` for `count`.
 */
export const APPEARANCE_PROPERTIES = {
  name: textProperty('name'),
  visible: booleanProperty('visible'),
  locked: booleanProperty('locked'),
  opacity: numberProperty('opacity', [0, 1]),
  blendMode: enumProperty('blendMode', ['PASS_THROUGH', ...PAINT_BLEND_MODES]),
  isMask: booleanProperty('mask'),
  maskType: enumProperty('maskType', ['ALPHA', 'OUTLINE', 'LUMINANCE']),
  clipsContent: clipsContentProperty,
  constraints,
  cornerSmoothing: numberProperty('cornerSmoothing', [0, 1]),
  strokeTopWeight: sideWeightProperty('borderTopWeight'),
  strokeRightWeight: sideWeightProperty('borderRightWeight'),
  strokeBottomWeight: sideWeightProperty('borderBottomWeight'),
  strokeLeftWeight: sideWeightProperty('borderLeftWeight'),
  strokeAlign: enumProperty('strokeAlign', ['CENTER', 'INSIDE', 'OUTSIDE']),
  strokeJoin: enumProperty('strokeJoin', ['MITER', 'ROUND', 'BEVEL']),
  strokeMiterLimit: numberProperty('miterLimit', MITER_LIMIT_RANGE),
  dashPattern: dashPatternProperty,
  pointCount: numberProperty('count', [3, 60], ({ type }) =>
    type === 'STAR' || type === 'REGULAR_POLYGON' ? null : 'only for polygons and stars',
  ),
  innerRadius: numberProperty('starInnerScale', [0, 1], requireShape('STAR', 'stars')),
  textAutoResize: enumProperty('textAutoResize', ['NONE', 'HEIGHT', 'WIDTH_AND_HEIGHT'], requireText),
  textAlignHorizontal: enumProperty(
    'textAlignHorizontal',
    ['LEFT', 'CENTER', 'RIGHT', 'JUSTIFIED'],
    requireText,
  ),
  textAlignVertical: enumProperty('textAlignVertical', ['TOP', 'CENTER', 'BOTTOM'], requireText),
  paragraphIndent: numberProperty('paragraphIndent', [0], requireText),
  paragraphSpacing: numberProperty('paragraphSpacing', [0], requireText),
  listSpacing: numberProperty('listSpacing', [0], requireText),
  maxLines: numberProperty('maxLines', [0], requireText),
  textTruncation: textTruncationProperty,
} satisfies Record<string, LayerProperty>
