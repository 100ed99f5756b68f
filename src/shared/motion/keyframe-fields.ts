import type { KeyframeBindingEffectParametrizedField, VariableField } from '../schema/index.ts'

/** Fields that can be animated, and types of their values. */

/** The field that a track animates: a property of the layer, or one of its paints and effects. */
export type KeyframeField =
  | { type: 'PROPERTY'; name: string }
  | {
      type: 'INDEXED_ITEM'
      collection: 'fills' | 'strokes' | 'effects'
      index: number
      /**
       * The animated part of a paint, in documents from other programs. Its track is kept and listed, but can't be
       * edited.
       */
      propertyId?: string
      /** The animated property of an effect. */
      field?: string
      /** Whether the paint's opacity is animated, rather than its colour. */
      opacity?: boolean
    }

export type KeyframeValue =
  | { type: 'FLOAT'; value: number }
  | { type: 'VECTOR'; value: { x: number; y: number } }
  | { type: 'COLOR'; value: { r: number; g: number; b: number; a: number } }

/** Returns a text that identifies a field, such as "fills[0].opacity". */
export function keyframeFieldKey(field: KeyframeField): string {
  if (field.type === 'PROPERTY') return field.name
  const item = `${field.collection}[${field.index}]`
  if (field.propertyId !== undefined) return `${item}#${field.propertyId}`
  if (field.field !== undefined) return `${item}.${field.field}`
  return field.opacity ? `${item}.opacity` : item
}

export interface KeyframeFieldSpec {
  label: string
  /** Name of the field in documents and variable bindings. */
  document: VariableField
  value: 'FLOAT' | 'VECTOR'
  /** Whether an animated value replaces the layer's own, is added to it, or is multiplied with it. */
  kind: 'absolute' | 'additive' | 'multiplicative'
  /**
   * How documents store the value: as a percentage instead of 0 to 1, or as radians in the opposite direction instead
   * of degrees.
   */
  stored?: 'percent' | 'radians'
  clamp?: readonly [number, number]
  /** Whether the field affects auto layout: the layer's size or the positions of others. */
  layout?: true
  /** Whether the value is a length in px, which changes when the layer is scaled. */
  length?: true
}

const createFieldSpec = (
  document: VariableField,
  label: string,
  more?: Partial<KeyframeFieldSpec>,
): KeyframeFieldSpec => ({
  label,
  document,
  value: 'FLOAT',
  kind: 'absolute',
  ...more,
})
const UNIT_RANGE = { clamp: [0, 1] } as const
const LENGTH_FIELD = { length: true } as const
const LAYOUT_FIELD = { layout: true, ...LENGTH_FIELD } as const
const ADDITIVE_FIELD = { kind: 'additive' } as const
const MOVEMENT_FIELD = { ...ADDITIVE_FIELD, ...LENGTH_FIELD } as const
const MULTIPLICATIVE_FIELD = { kind: 'multiplicative' } as const

const PLUGIN_FIELDS = {
  OPACITY: createFieldSpec('OPACITY', 'Opacity', { stored: 'percent', ...UNIT_RANGE }),
  CORNER_RADIUS: createFieldSpec('CORNER_RADIUS', 'Corner radius', LENGTH_FIELD),
  RECTANGLE_TOP_LEFT_CORNER_RADIUS: createFieldSpec(
    'RECTANGLE_TOP_LEFT_CORNER_RADIUS',
    'Top left radius',
    LENGTH_FIELD,
  ),
  RECTANGLE_TOP_RIGHT_CORNER_RADIUS: createFieldSpec(
    'RECTANGLE_TOP_RIGHT_CORNER_RADIUS',
    'Top right radius',
    LENGTH_FIELD,
  ),
  RECTANGLE_BOTTOM_LEFT_CORNER_RADIUS: createFieldSpec(
    'RECTANGLE_BOTTOM_LEFT_CORNER_RADIUS',
    'Bottom left radius',
    LENGTH_FIELD,
  ),
  RECTANGLE_BOTTOM_RIGHT_CORNER_RADIUS: createFieldSpec(
    'RECTANGLE_BOTTOM_RIGHT_CORNER_RADIUS',
    'Bottom right radius',
    LENGTH_FIELD,
  ),
  STROKE_WEIGHT: createFieldSpec('STROKE_WEIGHT', 'Stroke weight', LENGTH_FIELD),
  BORDER_TOP_WEIGHT: createFieldSpec('BORDER_TOP_WEIGHT', 'Top stroke', LENGTH_FIELD),
  BORDER_BOTTOM_WEIGHT: createFieldSpec('BORDER_BOTTOM_WEIGHT', 'Bottom stroke', LENGTH_FIELD),
  BORDER_LEFT_WEIGHT: createFieldSpec('BORDER_LEFT_WEIGHT', 'Left stroke', LENGTH_FIELD),
  BORDER_RIGHT_WEIGHT: createFieldSpec('BORDER_RIGHT_WEIGHT', 'Right stroke', LENGTH_FIELD),
  STACK_SPACING: createFieldSpec('STACK_SPACING', 'Gap', LAYOUT_FIELD),
  STACK_COUNTER_SPACING: createFieldSpec('STACK_COUNTER_SPACING', 'Row gap', LAYOUT_FIELD),
  STACK_PADDING_LEFT: createFieldSpec('STACK_PADDING_LEFT', 'Left padding', LAYOUT_FIELD),
  STACK_PADDING_TOP: createFieldSpec('STACK_PADDING_TOP', 'Top padding', LAYOUT_FIELD),
  STACK_PADDING_RIGHT: createFieldSpec('STACK_PADDING_RIGHT', 'Right padding', LAYOUT_FIELD),
  STACK_PADDING_BOTTOM: createFieldSpec('STACK_PADDING_BOTTOM', 'Bottom padding', LAYOUT_FIELD),
  GRID_ROW_GAP: createFieldSpec('GRID_ROW_GAP', 'Row gap', LAYOUT_FIELD),
  GRID_COLUMN_GAP: createFieldSpec('GRID_COLUMN_GAP', 'Column gap', LAYOUT_FIELD),
  WIDTH: createFieldSpec('WIDTH', 'Width', LAYOUT_FIELD),
  HEIGHT: createFieldSpec('HEIGHT', 'Height', LAYOUT_FIELD),
  TRANSLATION_X: createFieldSpec('MOTION_TRANSLATION_X', 'Position X', MOVEMENT_FIELD),
  TRANSLATION_Y: createFieldSpec('MOTION_TRANSLATION_Y', 'Position Y', MOVEMENT_FIELD),
  TRANSLATION_XY: createFieldSpec('MOTION_TRANSLATION_XY', 'Position', {
    value: 'VECTOR',
    ...MOVEMENT_FIELD,
  }),
  ROTATION: createFieldSpec('MOTION_ROTATION', 'Rotation', { stored: 'radians', ...ADDITIVE_FIELD }),
  SCALE_X: createFieldSpec('MOTION_SCALE_X', 'Scale X', MULTIPLICATIVE_FIELD),
  SCALE_Y: createFieldSpec('MOTION_SCALE_Y', 'Scale Y', MULTIPLICATIVE_FIELD),
  SCALE_XY: createFieldSpec('MOTION_SCALE_XY', 'Scale', { value: 'VECTOR', ...MULTIPLICATIVE_FIELD }),
  PATH_TRIM_START: createFieldSpec('PATH_TRIM_START', 'Path trim start', UNIT_RANGE),
  PATH_TRIM_END: createFieldSpec('PATH_TRIM_END', 'Path trim end', UNIT_RANGE),
}
/** Fields that the plugin interface doesn't define. */
const MIRELO_KEYFRAME_FIELDS = {
  MOTION_SHEAR: createFieldSpec('MOTION_SHEAR', 'Skew', ADDITIVE_FIELD),
  ARC_DATA_STARTING_ANGLE: createFieldSpec('ARC_DATA_STARTING_ANGLE', 'Arc start'),
  ARC_DATA_ENDING_ANGLE: createFieldSpec('ARC_DATA_ENDING_ANGLE', 'Arc end'),
  ARC_DATA_INNER_RADIUS: createFieldSpec('ARC_DATA_INNER_RADIUS', 'Arc ratio', UNIT_RANGE),
  STAR_INNER_SCALE: createFieldSpec('STAR_INNER_SCALE', 'Star ratio', UNIT_RANGE),
  POLYGON_COUNT: createFieldSpec('POLYGON_COUNT', 'Count', { clamp: [3, 60] }),
}

/** All fields by the names that plugins, agents and tracks use. */
export const KEYFRAME_FIELDS: Readonly<Record<string, KeyframeFieldSpec>> = {
  ...PLUGIN_FIELDS,
  ...MIRELO_KEYFRAME_FIELDS,
}
export const KEYFRAME_PROPERTY_FIELDS: readonly string[] = Object.keys(PLUGIN_FIELDS)

export const EFFECT_KEYFRAME_FIELDS: readonly KeyframeBindingEffectParametrizedField[] = [
  'RADIUS',
  'COLOR',
  'SPREAD',
  'OFFSET_X',
  'OFFSET_Y',
  'START_RADIUS',
  'START_OFFSET_X',
  'START_OFFSET_Y',
  'END_OFFSET_X',
  'END_OFFSET_Y',
  'NOISE_SIZE_X',
  'NOISE_SIZE_Y',
  'DENSITY',
  'OPACITY',
  'SECONDARY_COLOR',
  'REFRACTION_RADIUS',
  'REFRACTION_INTENSITY',
  'SPECULAR_ANGLE',
  'SPECULAR_INTENSITY',
  'CHROMATIC_ABERRATION',
  'SPLAY',
]

export const keyframeFieldSpecOf = (field: KeyframeField): KeyframeFieldSpec | undefined =>
  field.type === 'PROPERTY' && Object.hasOwn(KEYFRAME_FIELDS, field.name)
    ? KEYFRAME_FIELDS[field.name]
    : undefined

export function keyframeValueTypeOf(field: KeyframeField): KeyframeValue['type'] {
  if (field.type === 'PROPERTY') return keyframeFieldSpecOf(field)?.value ?? 'FLOAT'
  if (field.collection === 'effects') return field.field?.endsWith('COLOR') ? 'COLOR' : 'FLOAT'
  return field.opacity ? 'FLOAT' : 'COLOR'
}

export const PLAYBACK_MODES = ['LOOP', 'ONCE', 'PING_PONG'] as const
export type Playback = (typeof PLAYBACK_MODES)[number]
export const PLAYBACK_LABELS: Readonly<Record<Playback, string>> = {
  LOOP: 'Loop',
  ONCE: 'Once',
  PING_PONG: 'Ping-pong',
}

/**
 * Frame rates to which keyframes can snap. `rate` is the number of steps per second as a fraction: numerator and
 * denominator.
 */
export const SNAPPING_FRAME_RATES = [
  ...([10, 20, 100] as const).map((rate) => ({ unit: 'ms', rate: [rate, 1] }) as const),
  ...(
    [
      [60, 1],
      [30, 1],
      [30000, 1001],
      [24, 1],
      [24000, 1001],
      [12, 1],
    ] as const
  ).map((rate) => ({ unit: 'frames', rate }) as const),
]
