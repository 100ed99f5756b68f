import type { KeyframeBindingEffectParametrizedField, VariableField } from '../schema/index.ts'

/** Fields that can be animated, and types of their values. */

/** The field that a track animates: a property of the layer, or one of its paints and effects. */
export type KeyframeField =
  | { type: 'PROPERTY'; name: string }
  | {
      type: 'INDEXED_ITEM'
      collection: 'fills' | 'strokes' | 'effects'
      index: number
      /** Part of a paint from another program's document. Such tracks are kept and listed, but can't be edited. */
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
export function fieldKey(field: KeyframeField): string {
  if (field.type === 'PROPERTY') return field.name
  const item = `${field.collection}[${field.index}]`
  if (field.propertyId !== undefined) return `${item}#${field.propertyId}`
  if (field.field !== undefined) return `${item}.${field.field}`
  return field.opacity ? `${item}.opacity` : item
}

export interface FieldSpec {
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

const plain = (document: VariableField, label: string, more?: Partial<FieldSpec>): FieldSpec => ({
  label,
  document,
  value: 'FLOAT',
  kind: 'absolute',
  ...more,
})
const UNIT = { clamp: [0, 1] } as const
const LENGTH = { length: true } as const
const LAYOUT = { layout: true, ...LENGTH } as const
const ADDED = { kind: 'additive' } as const
const TRAVEL = { ...ADDED, ...LENGTH } as const
const SCALED = { kind: 'multiplicative' } as const

const PLUGIN_FIELDS = {
  OPACITY: plain('OPACITY', 'Opacity', { stored: 'percent', ...UNIT }),
  CORNER_RADIUS: plain('CORNER_RADIUS', 'Corner radius', LENGTH),
  RECTANGLE_TOP_LEFT_CORNER_RADIUS: plain('RECTANGLE_TOP_LEFT_CORNER_RADIUS', 'Top left radius', LENGTH),
  RECTANGLE_TOP_RIGHT_CORNER_RADIUS: plain('RECTANGLE_TOP_RIGHT_CORNER_RADIUS', 'Top right radius', LENGTH),
  RECTANGLE_BOTTOM_LEFT_CORNER_RADIUS: plain(
    'RECTANGLE_BOTTOM_LEFT_CORNER_RADIUS',
    'Bottom left radius',
    LENGTH,
  ),
  RECTANGLE_BOTTOM_RIGHT_CORNER_RADIUS: plain(
    'RECTANGLE_BOTTOM_RIGHT_CORNER_RADIUS',
    'Bottom right radius',
    LENGTH,
  ),
  STROKE_WEIGHT: plain('STROKE_WEIGHT', 'Stroke weight', LENGTH),
  BORDER_TOP_WEIGHT: plain('BORDER_TOP_WEIGHT', 'Top stroke', LENGTH),
  BORDER_BOTTOM_WEIGHT: plain('BORDER_BOTTOM_WEIGHT', 'Bottom stroke', LENGTH),
  BORDER_LEFT_WEIGHT: plain('BORDER_LEFT_WEIGHT', 'Left stroke', LENGTH),
  BORDER_RIGHT_WEIGHT: plain('BORDER_RIGHT_WEIGHT', 'Right stroke', LENGTH),
  STACK_SPACING: plain('STACK_SPACING', 'Gap', LAYOUT),
  STACK_COUNTER_SPACING: plain('STACK_COUNTER_SPACING', 'Row gap', LAYOUT),
  STACK_PADDING_LEFT: plain('STACK_PADDING_LEFT', 'Left padding', LAYOUT),
  STACK_PADDING_TOP: plain('STACK_PADDING_TOP', 'Top padding', LAYOUT),
  STACK_PADDING_RIGHT: plain('STACK_PADDING_RIGHT', 'Right padding', LAYOUT),
  STACK_PADDING_BOTTOM: plain('STACK_PADDING_BOTTOM', 'Bottom padding', LAYOUT),
  GRID_ROW_GAP: plain('GRID_ROW_GAP', 'Row gap', LAYOUT),
  GRID_COLUMN_GAP: plain('GRID_COLUMN_GAP', 'Column gap', LAYOUT),
  WIDTH: plain('WIDTH', 'Width', LAYOUT),
  HEIGHT: plain('HEIGHT', 'Height', LAYOUT),
  TRANSLATION_X: plain('MOTION_TRANSLATION_X', 'Position X', TRAVEL),
  TRANSLATION_Y: plain('MOTION_TRANSLATION_Y', 'Position Y', TRAVEL),
  TRANSLATION_XY: plain('MOTION_TRANSLATION_XY', 'Position', { value: 'VECTOR', ...TRAVEL }),
  ROTATION: plain('MOTION_ROTATION', 'Rotation', { stored: 'radians', ...ADDED }),
  SCALE_X: plain('MOTION_SCALE_X', 'Scale X', SCALED),
  SCALE_Y: plain('MOTION_SCALE_Y', 'Scale Y', SCALED),
  SCALE_XY: plain('MOTION_SCALE_XY', 'Scale', { value: 'VECTOR', ...SCALED }),
  PATH_TRIM_START: plain('PATH_TRIM_START', 'Path trim start', UNIT),
  PATH_TRIM_END: plain('PATH_TRIM_END', 'Path trim end', UNIT),
}
/** Fields that the plugin interface doesn't define. */
const MIRELO_KEYFRAME_FIELDS = {
  MOTION_SHEAR: plain('MOTION_SHEAR', 'Skew', ADDED),
  ARC_DATA_STARTING_ANGLE: plain('ARC_DATA_STARTING_ANGLE', 'Arc start'),
  ARC_DATA_ENDING_ANGLE: plain('ARC_DATA_ENDING_ANGLE', 'Arc end'),
  ARC_DATA_INNER_RADIUS: plain('ARC_DATA_INNER_RADIUS', 'Arc ratio', UNIT),
  STAR_INNER_SCALE: plain('STAR_INNER_SCALE', 'Star ratio', UNIT),
  POLYGON_COUNT: plain('POLYGON_COUNT', 'Count', { clamp: [3, 60] }),
}

/** All fields by the names that plugins, agents and tracks use. */
export const KEYFRAME_FIELDS: Readonly<Record<string, FieldSpec>> = {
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

export const specOf = (field: KeyframeField): FieldSpec | undefined =>
  field.type === 'PROPERTY' && Object.hasOwn(KEYFRAME_FIELDS, field.name)
    ? KEYFRAME_FIELDS[field.name]
    : undefined

/** Returns the type of a field's values. */
export function valueTypeOf(field: KeyframeField): KeyframeValue['type'] {
  if (field.type === 'PROPERTY') return specOf(field)?.value ?? 'FLOAT'
  if (field.collection === 'effects') return field.field?.endsWith('COLOR') ? 'COLOR' : 'FLOAT'
  return field.opacity ? 'FLOAT' : 'COLOR'
}

export const PLAYBACK_CYCLE = ['LOOP', 'ONCE', 'PING_PONG'] as const
export type Playback = (typeof PLAYBACK_CYCLE)[number]
export const PLAYBACK_LABELS: Readonly<Record<Playback, string>> = {
  LOOP: 'Loop',
  ONCE: 'Once',
  PING_PONG: 'Ping-pong',
}

/** Frame rates to which keyframes can snap. `rate` is a fraction in steps per second: numerator and denominator. */
export const SNAPPING_GRIDS = [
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
