import type { EngineComponentPropAssignment } from '../schema/index.ts'
import type { Easing } from './easing.ts'
import { PRESET_TRACKS, type PresetProps, type PropValue } from './preset-tracks.ts'
import type { PresetOutput } from './tweens.ts'

/** Animation presets, which users add to layers as clips, and the settings of each. */

export interface PropDef {
  key: string
  label: string
  kind: 'number' | 'enum' | 'bool' | 'easing'
  unit?: string
  min?: number
  max?: number
  /** Pairs of a value and its label. */
  options?: readonly (readonly [string, string])[]
  default: PropValue | Easing
}
export interface PresetDef {
  key: string
  name: string
  props: readonly PropDef[]
  /** The preset is only for texts, or only for layers with strokes. */
  needs?: 'text' | 'strokes'
}

export const PRESET_EASING: Easing = Object.freeze({ type: 'EASE_OUT' })
export const PRESET_DURATION_US = 500_000

const num = (key: string, label: string, value: number, more?: Partial<PropDef>): PropDef => ({
  key,
  label,
  kind: 'number',
  default: value,
  ...more,
})
const bool = (key: string, label: string, value: boolean): PropDef => ({
  key,
  label,
  kind: 'bool',
  default: value,
})
const choice = (key: string, label: string, options: PropDef['options'] & {}): PropDef => ({
  key,
  label,
  kind: 'enum',
  options,
  default: options[0]![0],
})
const PERCENT = { unit: '%' } as const
const PART = { unit: '%', min: 0, max: 100 } as const
const DEGREES = { unit: '°' } as const

const TIMING_PROPS: readonly PropDef[] = [
  num('delay', 'Delay', 0, { unit: 's', min: 0 }),
  num('duration', 'Duration', PRESET_DURATION_US / 1_000_000, { unit: 's', min: 0.01 }),
  { key: 'easing', label: 'Easing', kind: 'easing', default: PRESET_EASING },
]
export const TIMING_PROP_KEYS: readonly string[] = TIMING_PROPS.map(({ key }) => key)

export const DIRECTIONS = [
  ['left', 'Left'],
  ['right', 'Right'],
  ['top', 'Top'],
  ['bottom', 'Bottom'],
  ['top_left', 'Top left'],
  ['top_right', 'Top right'],
  ['bottom_left', 'Bottom left'],
  ['bottom_right', 'Bottom right'],
] as const

const preset = (key: string, name: string, props: readonly PropDef[], needs?: PresetDef['needs']) => ({
  key,
  name,
  props: [...TIMING_PROPS, ...props],
  ...(needs && { needs }),
})

export const ANIMATION_PRESETS: readonly PresetDef[] = [
  preset('opacity', 'Opacity', [
    choice('type', 'Type', [
      ['fadeIn', 'Fade in'],
      ['fadeOut', 'Fade out'],
      ['custom', 'Custom'],
    ]),
    num('amount', 'Amount', 0, PART),
    num('start', 'Start', 0, PART),
    num('end', 'End', 100, PART),
  ]),
  preset('position', 'Position', [
    choice('type', 'Type', [
      ['slide_in', 'Slide in'],
      ['slide_out', 'Slide out'],
      ['custom', 'Custom'],
    ]),
    choice('direction', 'Direction', DIRECTIONS),
    num('distance', 'Distance', 200),
    num('startX', 'Start X', 200),
    num('startY', 'Start Y', 200),
    num('endX', 'End X', 0),
    num('endY', 'End Y', 0),
  ]),
  preset('rotation', 'Rotation', [
    choice('type', 'Type', [
      ['rotateIn', 'Rotate in'],
      ['rotateOut', 'Rotate out'],
      ['custom', 'Custom'],
    ]),
    choice('direction', 'Direction', [
      ['clockwise', 'Clockwise'],
      ['counterclockwise', 'Counterclockwise'],
    ]),
    num('amount', 'Amount', 180, DEGREES),
    num('start', 'Start', 180, DEGREES),
    num('end', 'End', 0, DEGREES),
  ]),
  preset('scale', 'Scale', [
    choice('type', 'Type', [
      ['scaleIn', 'Scale in'],
      ['scaleOut', 'Scale out'],
      ['custom', 'Custom'],
    ]),
    num('amount', 'Amount', 0, PERCENT),
    num('start', 'Start', 0, PERCENT),
    num('end', 'End', 100, PERCENT),
  ]),
  preset('size', 'Size', [
    choice('type', 'Type', [
      ['resize_in', 'Resize in'],
      ['resize_out', 'Resize out'],
      ['custom', 'Custom'],
    ]),
    num('amount', 'Amount', 50),
    num('start', 'Start', 50),
    num('end', 'End', 100),
  ]),
  preset('cornerRadius', 'Corner radius', [
    choice('type', 'Type', [
      ['roundIn', 'Round in'],
      ['roundOut', 'Round out'],
      ['custom', 'Custom'],
    ]),
    num('amount', 'Amount', 10),
    num('start', 'Start', 0),
    num('end', 'End', 10),
  ]),
  preset(
    'path',
    'Path',
    [
      choice('type', 'Type', [
        ['draw', 'Draw on'],
        ['erase', 'Draw off'],
        ['travel', 'Travel'],
        ['custom', 'Custom'],
      ]),
      num('segment', 'Segment', 10, PART),
      num('start', 'Start', 0, PART),
      num('end', 'End', 100, PART),
    ],
    'strokes',
  ),
  preset(
    'text',
    'Text',
    [
      choice('revealBy', 'Reveal by', [
        ['character', 'Characters'],
        ['word', 'Words'],
        ['line', 'Lines'],
      ]),
    ],
    'text',
  ),
  preset(
    'textStagger',
    'Text stagger',
    [
      choice('animationDirection', 'Animate', [
        ['in', 'In'],
        ['out', 'Out'],
      ]),
      bool('position', 'Position', true),
      { ...choice('positionDirection', 'Direction', DIRECTIONS), default: 'top' },
      num('positionDistance', 'Distance', 40),
      bool('rotation', 'Rotation', false),
      num('rotationAmount', 'Rotation amount', 180, DEGREES),
      bool('scale', 'Scale', false),
      num('scaleAmount', 'Scale amount', 120, PERCENT),
      bool('opacity', 'Opacity', false),
      num('opacityAmount', 'Opacity amount', 0, PART),
      choice('textDelayGrouping', 'Animate by', [
        ['CHARACTER', 'Characters'],
        ['WORD', 'Words'],
        ['LINE', 'Lines'],
      ]),
      choice('textDelayOrder', 'Order', [
        ['LEFT_RIGHT', 'Left to right'],
        ['RIGHT_LEFT', 'Right to left'],
        ['CENTER_OUT', 'Center out'],
        ['EDGES_IN', 'Edges in'],
        ['RANDOM', 'Random'],
      ]),
      num('presetStaggerOverlap', 'Overlap', 50, PART),
      bool('clipContent', 'Clip content', false),
    ],
    'text',
  ),
]

export const presetDef = (key: string): PresetDef | undefined =>
  ANIMATION_PRESETS.find((one) => one.key === key)

/** Returns a preset's default duration in microseconds. */
export function presetDurationUs(definition: PresetDef): number {
  const seconds = definition.props.find(({ key }) => key === 'duration')?.default
  return typeof seconds === 'number' ? Math.round(seconds * 1_000_000) : PRESET_DURATION_US
}

/** The properties of a layer that determine which presets it can have. */
export interface PresetTarget {
  type: string
  /** Whether the layer has at least one stroke. */
  strokes: boolean
}

export const presetAllowed = ({ needs }: PresetDef, targets: readonly PresetTarget[]): boolean =>
  !needs || targets.every((target) => (needs === 'text' ? target.type === 'TEXT' : target.strokes))

const isTiming = (key: string) => TIMING_PROP_KEYS.includes(key)

/**
 * Returns a preset's default settings, overwritten by `props`. Delay, duration and easing aren't included, because the
 * clip has them.
 */
export function presetProps(key: string, props: PresetProps = {}): Record<string, PropValue> {
  const own = (presetDef(key)?.props ?? []).filter((one) => !isTiming(one.key))
  return { ...Object.fromEntries(own.map((one) => [one.key, one.default as PropValue])), ...props }
}

/** Returns the tracks that a preset creates. Returns null for unknown presets. */
export const presetOutput = (
  key: string,
  props: PresetProps,
  durationUs: number,
  easing: Easing,
): PresetOutput | null =>
  Object.hasOwn(PRESET_TRACKS, key) ? PRESET_TRACKS[key]!(props, durationUs / 1_000_000, easing) : null

// ---------------------------------------------------------------- settings in documents

/**
 * Names of settings. Documents refer to them by their position in this list, so new ones may only be added at the end.
 */
const STORED_PROPS: readonly string[] = [
  'type',
  'amount',
  'start',
  'end',
  'direction',
  'distance',
  'startX',
  'startY',
  'endX',
  'endY',
  'segment',
  'revealBy',
  'animationDirection',
  'position',
  'positionDirection',
  'positionDistance',
  'rotation',
  'rotationAmount',
  'scale',
  'scaleAmount',
  'opacity',
  'opacityAmount',
  'textDelayGrouping',
  'textDelayOrder',
  'presetStaggerOverlap',
  'clipContent',
]

export function propId(key: string): string | null {
  const place = STORED_PROPS.indexOf(key)
  return place < 0 ? null : `0:${place + 1}`
}

export function storedProps(props: PresetProps): EngineComponentPropAssignment[] {
  return Object.entries(props).flatMap(([key, value]) => {
    const defID = propId(key)
    if (!defID) return []
    if (typeof value === 'number') return { defID, value: { floatValue: value } }
    if (typeof value === 'boolean') return { defID, value: { boolValue: value } }
    return { defID, value: { textValue: { characters: value } } }
  })
}

/**
 * Reads a preset's settings from a stored clip or an entry of a style. Settings that the preset doesn't have are
 * ignored.
 */
export function templateProps(
  key: string,
  assignments: readonly EngineComponentPropAssignment[] = [],
): Record<string, PropValue> {
  const values = new Map(assignments.map(({ defID, value }) => [defID, value]))
  const props: Record<string, PropValue> = {}
  for (const { key: prop } of presetDef(key)?.props ?? []) {
    const value = values.get(propId(prop) ?? '')
    const found = value?.floatValue ?? value?.boolValue ?? value?.textValue?.characters
    if (found !== undefined) props[prop] = found
  }
  return props
}
