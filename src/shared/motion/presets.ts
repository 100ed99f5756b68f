/*
 * Defines the catalogue of animation presets as data and converts their settings between plain
 * records, keyframe tracks and the numbered assignments that documents store. Every definition
 * starts with the same shared timing settings, followed by its own. An unknown preset key causes
 * no error here. A setting survives saving only if its name is also in the list of stored names,
 * because `presetPropsToAssignments` and `readPresetProps` both translate names through that list.
 */
import type { EngineComponentPropAssignment } from '../schema/index.ts'
import type { PresetOutput } from './create-track.ts'
import type { Easing } from './easing.ts'
import { PRESET_TRACKS, type PresetProps, type PresetPropValue } from './preset-tracks.ts'

/** Animation presets, which users add to layers as clips, and the settings of each. */

export interface PresetPropDefinition {
  key: string
  label: string
  kind: 'number' | 'enum' | 'bool' | 'easing'
  /**
   * A number without a unit counts as a distance: `scaleClipDistances` multiplies it when the
   * layer is scaled. Give a unit to new numbers that must not grow with the layer, and add those
   * without one to the stored names, since that function relies on their id.
   */
  unit?: string
  min?: number
  max?: number
  /** Pairs of a value and its label. */
  options?: readonly (readonly [string, string])[]
  /**
   * Only settings of the kind `easing` have an `Easing` here. `presetProps` relies on this when it
   * casts the remaining defaults.
   */
  default: PresetPropValue | Easing
}
export interface PresetDefinition {
  key: string
  name: string
  props: readonly PresetPropDefinition[]
  /**
   * The only kind of layer that can have the preset: texts, or layers with strokes. Missing if all layers can have it.
   */
  needs?: 'text' | 'strokes'
}

/**
 * Frozen because all presets share this one object as their default, so a change through one of
 * them would show up in the others.
 */
export const DEFAULT_PRESET_EASING: Easing = Object.freeze({ type: 'EASE_OUT' })
/**
 * In microseconds. The default of the `duration` setting is derived from it in seconds: 500,000 /
 * 1,000,000 = 0.5.
 */
export const DEFAULT_PRESET_DURATION_US = 500_000

/**
 * `more` is spread last, so it adds a unit and limits, and could also replace the fields set here.
 */
const numberPropDefinition = (
  key: string,
  label: string,
  value: number,
  more?: Partial<PresetPropDefinition>,
): PresetPropDefinition => ({
  key,
  label,
  kind: 'number',
  default: value,
  ...more,
})
const booleanPropDefinition = (key: string, label: string, value: boolean): PresetPropDefinition => ({
  key,
  label,
  kind: 'bool',
  default: value,
})
/**
 * The first option becomes the default, so reordering the options changes what new settings start
 * with. The list must not be empty, or reading its first entry throws.
 */
const choicePropDefinition = (
  key: string,
  label: string,
  options: PresetPropDefinition['options'] & {},
): PresetPropDefinition => ({
  key,
  label,
  kind: 'enum',
  options,
  default: options[0]![0],
})
/**
 * Has no limits, unlike the next one, because scales may exceed 100 %: `scaleAmount` starts at
 * 120.
 */
const PERCENT = { unit: '%' } as const
const PERCENT_0_TO_100 = { unit: '%', min: 0, max: 100 } as const
const DEGREES = { unit: '°' } as const

/**
 * These belong to the clip rather than to the preset's own settings. Their names aren't among the
 * stored names, so `storedPropId` returns null for them and they are never written as assignments.
 */
const TIMING_PROPS: readonly PresetPropDefinition[] = [
  numberPropDefinition('delay', 'Delay', 0, { unit: 's', min: 0 }),
  numberPropDefinition('duration', 'Duration', DEFAULT_PRESET_DURATION_US / 1_000_000, {
    unit: 's',
    min: 0.01,
  }),
  { key: 'easing', label: 'Easing', kind: 'easing', default: DEFAULT_PRESET_EASING },
]
export const TIMING_PROP_KEYS: readonly string[] = TIMING_PROPS.map(({ key }) => key)

/**
 * The first entry is the default of each choice made from this list, unless the definition
 * overrides it, as `positionDirection` does with `top`.
 */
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

/**
 * Leaves out the field `needs` entirely if no requirement is given, instead of setting it to
 * undefined.
 */
const createPresetDefinition = (
  key: string,
  name: string,
  props: readonly PresetPropDefinition[],
  needs?: PresetDefinition['needs'],
) => ({
  key,
  name,
  props: [...TIMING_PROPS, ...props],
  ...(needs && { needs }),
})

/**
 * A setting's name shares one stored id across all presets: `amount` has the same id in `opacity`
 * and in `rotation`. A new setting needs its name in `STORED_PROP_KEYS`, otherwise it is silently
 * dropped when settings are converted to assignments.
 */
export const ANIMATION_PRESETS: readonly PresetDefinition[] = [
  createPresetDefinition('opacity', 'Opacity', [
    choicePropDefinition('type', 'Type', [
      ['fadeIn', 'Fade in'],
      ['fadeOut', 'Fade out'],
      ['custom', 'Custom'],
    ]),
    numberPropDefinition('amount', 'Amount', 0, PERCENT_0_TO_100),
    numberPropDefinition('start', 'Start', 0, PERCENT_0_TO_100),
    numberPropDefinition('end', 'End', 100, PERCENT_0_TO_100),
  ]),
  createPresetDefinition('position', 'Position', [
    choicePropDefinition('type', 'Type', [
      ['slide_in', 'Slide in'],
      ['slide_out', 'Slide out'],
      ['custom', 'Custom'],
    ]),
    choicePropDefinition('direction', 'Direction', DIRECTIONS),
    numberPropDefinition('distance', 'Distance', 200),
    numberPropDefinition('startX', 'Start X', 200),
    numberPropDefinition('startY', 'Start Y', 200),
    numberPropDefinition('endX', 'End X', 0),
    numberPropDefinition('endY', 'End Y', 0),
  ]),
  createPresetDefinition('rotation', 'Rotation', [
    choicePropDefinition('type', 'Type', [
      ['rotateIn', 'Rotate in'],
      ['rotateOut', 'Rotate out'],
      ['custom', 'Custom'],
    ]),
    choicePropDefinition('direction', 'Direction', [
      ['clockwise', 'Clockwise'],
      ['counterclockwise', 'Counterclockwise'],
    ]),
    numberPropDefinition('amount', 'Amount', 180, DEGREES),
    numberPropDefinition('start', 'Start', 180, DEGREES),
    numberPropDefinition('end', 'End', 0, DEGREES),
  ]),
  createPresetDefinition('scale', 'Scale', [
    choicePropDefinition('type', 'Type', [
      ['scaleIn', 'Scale in'],
      ['scaleOut', 'Scale out'],
      ['custom', 'Custom'],
    ]),
    numberPropDefinition('amount', 'Amount', 0, PERCENT),
    numberPropDefinition('start', 'Start', 0, PERCENT),
    numberPropDefinition('end', 'End', 100, PERCENT),
  ]),
  createPresetDefinition('size', 'Size', [
    choicePropDefinition('type', 'Type', [
      ['resize_in', 'Resize in'],
      ['resize_out', 'Resize out'],
      ['custom', 'Custom'],
    ]),
    numberPropDefinition('amount', 'Amount', 50),
    numberPropDefinition('start', 'Start', 50),
    numberPropDefinition('end', 'End', 100),
  ]),
  createPresetDefinition('cornerRadius', 'Corner radius', [
    choicePropDefinition('type', 'Type', [
      ['roundIn', 'Round in'],
      ['roundOut', 'Round out'],
      ['custom', 'Custom'],
    ]),
    numberPropDefinition('amount', 'Amount', 10),
    numberPropDefinition('start', 'Start', 0),
    numberPropDefinition('end', 'End', 10),
  ]),
  createPresetDefinition(
    'path',
    'Path',
    [
      choicePropDefinition('type', 'Type', [
        ['draw', 'Draw on'],
        ['erase', 'Draw off'],
        ['travel', 'Travel'],
        ['custom', 'Custom'],
      ]),
      numberPropDefinition('segment', 'Segment', 10, PERCENT_0_TO_100),
      numberPropDefinition('start', 'Start', 0, PERCENT_0_TO_100),
      numberPropDefinition('end', 'End', 100, PERCENT_0_TO_100),
    ],
    'strokes',
  ),
  createPresetDefinition(
    'text',
    'Text',
    [
      choicePropDefinition('revealBy', 'Reveal by', [
        ['character', 'Characters'],
        ['word', 'Words'],
        ['line', 'Lines'],
      ]),
    ],
    'text',
  ),
  createPresetDefinition(
    'textStagger',
    'Text stagger',
    [
      choicePropDefinition('animationDirection', 'Animate', [
        ['in', 'In'],
        ['out', 'Out'],
      ]),
      booleanPropDefinition('position', 'Position', true),
      { ...choicePropDefinition('positionDirection', 'Direction', DIRECTIONS), default: 'top' },
      numberPropDefinition('positionDistance', 'Distance', 40),
      booleanPropDefinition('rotation', 'Rotation', false),
      numberPropDefinition('rotationAmount', 'Rotation amount', 180, DEGREES),
      booleanPropDefinition('scale', 'Scale', false),
      numberPropDefinition('scaleAmount', 'Scale amount', 120, PERCENT),
      booleanPropDefinition('opacity', 'Opacity', false),
      numberPropDefinition('opacityAmount', 'Opacity amount', 0, PERCENT_0_TO_100),
      choicePropDefinition('textDelayGrouping', 'Animate by', [
        ['CHARACTER', 'Characters'],
        ['WORD', 'Words'],
        ['LINE', 'Lines'],
      ]),
      choicePropDefinition('textDelayOrder', 'Order', [
        ['LEFT_RIGHT', 'Left to right'],
        ['RIGHT_LEFT', 'Right to left'],
        ['CENTER_OUT', 'Center out'],
        ['EDGES_IN', 'Edges in'],
        ['RANDOM', 'Random'],
      ]),
      numberPropDefinition('presetStaggerOverlap', 'Overlap', 50, PERCENT_0_TO_100),
      booleanPropDefinition('clipContent', 'Clip content', false),
    ],
    'text',
  ),
]

export const findPreset = (key: string): PresetDefinition | undefined =>
  ANIMATION_PRESETS.find((one) => one.key === key)

/**
 * Converts the default from seconds to whole microseconds: 0.5 becomes 500,000. Rounding removes
 * the fractions that multiplying decimal seconds can leave.
 */
export function defaultPresetDurationUs(definition: PresetDefinition): number {
  const seconds = definition.props.find(({ key }) => key === 'duration')?.default
  return typeof seconds === 'number' ? Math.round(seconds * 1_000_000) : DEFAULT_PRESET_DURATION_US
}

/** The properties of a layer that determine which presets it can have. */
export interface PresetTarget {
  type: string
  /** Whether the layer has at least one stroke. */
  strokes: boolean
}

/**
 * All targets must meet the requirement, so one layer without strokes rules out `path` for a whole
 * selection. An empty selection allows every preset.
 */
export const isPresetAllowed = ({ needs }: PresetDefinition, targets: readonly PresetTarget[]): boolean =>
  !needs || targets.every((target) => (needs === 'text' ? target.type === 'TEXT' : target.strokes))

const isTimingProp = (key: string) => TIMING_PROP_KEYS.includes(key)

/**
 * Returns a preset's default settings, overwritten by `props`. Delay, duration and easing aren't included, because the
 * clip has them.
 */
export function presetProps(key: string, props: PresetProps = {}): Record<string, PresetPropValue> {
  // An unknown preset has no definitions, so the result is then just a copy of `props`.
  const own = (findPreset(key)?.props ?? []).filter((one) => !isTimingProp(one.key))
  // Only the defaults are filtered. Entries of `props` are copied as they are, including names
  // that the preset doesn't define.
  return { ...Object.fromEntries(own.map((one) => [one.key, one.default as PresetPropValue])), ...props }
}

/** Returns the tracks that a preset creates. Returns null for unknown presets. */
export const generatePresetAnimation = (
  presetKey: string,
  props: PresetProps,
  durationUs: number,
  easing: Easing,
): PresetOutput | null =>
  Object.hasOwn(PRESET_TRACKS, presetKey)
    ? PRESET_TRACKS[presetKey]!(props, durationUs / 1_000_000, easing)
    : null

// ---------------------------------------------------------------- settings in documents

/**
 * Names of settings. Documents refer to them by their position in this list, so new ones may only be added at the end.
 */
const STORED_PROP_KEYS: readonly string[] = [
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

/**
 * Ids count from 1: `type` is at index 0 and gets `0:1`, `amount` gets `0:2`, and `clipContent`,
 * the 26th, gets `0:26`. Moving or removing a name would make existing documents assign their
 * values to other settings.
 */
export function storedPropId(key: string): string | null {
  const place = STORED_PROP_KEYS.indexOf(key)
  return place < 0 ? null : `0:${place + 1}`
}

/**
 * The value's own type decides which field holds it, not the `kind` in the definition. For
 * example, `{ amount: 50, type: 'custom' }` becomes `0:2` with the float 50 and `0:1` with the
 * text `custom`.
 */
export function presetPropsToAssignments(props: PresetProps): EngineComponentPropAssignment[] {
  return Object.entries(props).flatMap(([key, value]) => {
    const defID = storedPropId(key)
    // An empty list makes `flatMap` skip the setting. This drops the timing settings and unknown
    // names.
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
export function readPresetProps(
  presetKey: string,
  assignments: readonly EngineComponentPropAssignment[] = [],
): Record<string, PresetPropValue> {
  // If an id occurs more than once, its last assignment wins.
  const values = new Map(assignments.map(({ defID, value }) => [defID, value]))
  const props: Record<string, PresetPropValue> = {}
  // Goes through the preset's definitions rather than the assignments, which is what leaves out
  // foreign settings.
  for (const { key: prop } of findPreset(presetKey)?.props ?? []) {
    const value = values.get(storedPropId(prop) ?? '')
    // `??` keeps 0, false and empty texts, which are valid settings; `||` would lose them. Values
    // aren't compared with the setting's kind, limits or options.
    const found = value?.floatValue ?? value?.boolValue ?? value?.textValue?.characters
    if (found !== undefined) props[prop] = found
  }
  // Settings without a stored value are missing here. `presetProps` can fill them in with the
  // defaults.
  return props
}
