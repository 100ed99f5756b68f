/*
 * Turns a style id and loosely typed settings into a preset definition, checked props and a timing
 * in microseconds. The same props object is read twice: `parsePresetProps` takes the look and
 * skips the timing keys, while `parseStyleTiming` takes the duration, delay and easing.
 * `parseStyleEntry` joins both results for a custom style and fills in the defaults for timing
 * that was not given. In the other direction, `vuzirAnimationStyles` describes the presets with
 * the same ids and prop keys that the parsers accept. Bad input ends in a thrown error whose
 * message names the setting.
 */
import type { StylePreset } from './animation-styles.ts'
import {
  type EasingOrVariable,
  type FindVariable,
  parseEasingOrVariable,
  throwMotionInputError,
} from './parse-input.ts'
import type { PresetPropValue } from './preset-tracks.ts'
import {
  ANIMATION_PRESETS,
  DEFAULT_PRESET_EASING,
  defaultPresetDurationUs,
  findPreset,
  type PresetDefinition,
  type PresetPropDefinition,
  TIMING_PROP_KEYS,
} from './presets.ts'

/**
 * Reads animation presets and their settings from plugins and agents, which call each preset an animation style. Times
 * are in seconds.
 */

/** The style id that plugins use for each preset key. */
export const STYLE_IDS_BY_PRESET: Readonly<Record<string, string>> = {
  opacity: 'Opacity',
  position: 'Position',
  rotation: 'Rotation',
  scale: 'Scale',
  size: 'Size',
  cornerRadius: 'CornerRadius',
  path: 'Path',
  text: 'Text',
  textStagger: 'TextStagger',
}
/** Preset keys by style id in lower case. */
const PRESETS_BY_STYLE_ID: ReadonlyMap<string, string> = new Map(
  Object.entries(STYLE_IDS_BY_PRESET).map(([key, id]) => [id.toLowerCase(), key]),
)
/** The presets in the order in which plugins get them. */
const PLUGIN_STYLES: readonly PresetDefinition[] = ANIMATION_PRESETS

/**
 * A preset without an entry in the table goes by its key.
 */
const styleIdOf = (definition: PresetDefinition) => STYLE_IDS_BY_PRESET[definition.key] ?? definition.key

export function findPresetByStyleId(styleId: unknown): PresetDefinition {
  const name = String(styleId)
  // The table is searched in lower case, so "TEXTSTAGGER" finds `textStagger`. An id that isn't in
  // the table is tried as a preset key in its given spelling.
  const found = findPreset(PRESETS_BY_STYLE_ID.get(name.toLowerCase()) ?? name)
  if (found) return found
  const ids = PLUGIN_STYLES.map(styleIdOf).join(', ')
  throwMotionInputError(
    `No animation style ${JSON.stringify(styleId)}: vuzir.motion.vuzirAnimationStyles() lists them (${ids})`,
  )
}

/**
 * Builds one line of text per setting, such as `delay // number (seconds); default: 0`.
 */
function describeProp({ key, kind, unit, options, default: absent }: PresetPropDefinition): string {
  // All four texts are built before one is picked, so `options` and `unit` have to be optional
  // here even though an enum has its options.
  const kinds = {
    enum: `one of ${options?.map(([value]) => value).join(' | ')}`,
    easing: 'an easing {type}',
    bool: 'boolean',
    number: `number${unit ? ` (${unit === 's' ? 'seconds' : unit})` : ''}`,
  }
  // An easing's default is an object and would print as "[object Object]" without JSON.
  return `${key} // ${kinds[kind]}; default: ${typeof absent === 'object' ? JSON.stringify(absent) : absent}`
}

/**
 * The key type covers each possible need, so a new one doesn't compile until it has a description.
 */
const PRESET_DESCRIPTIONS: Readonly<Record<NonNullable<PresetDefinition['needs']>, string>> = {
  text: ": animates a text layer's characters, words, lines or paragraphs",
  strokes: ": animates a stroked layer's path trim",
}

export const vuzirAnimationStyles = () =>
  PLUGIN_STYLES.map((definition) => ({
    styleId: styleIdOf(definition),
    name: definition.name,
    description: `${definition.name}${definition.needs ? PRESET_DESCRIPTIONS[definition.needs] : ' animation'}`,
    props: Object.fromEntries(definition.props.map((prop) => [prop.key, describeProp(prop)])),
  }))

type UnknownFields = Record<string, unknown>

/** Converts the settings of a text animation from the names that plugins use to those of the preset. */
function convertStaggerProps(pluginProps: UnknownFields): UnknownFields {
  // Works on a copy, because the keys are renamed and deleted below and the caller's object must
  // stay as it was.
  const props = { ...pluginProps }
  for (const part of ['position', 'rotation', 'scale', 'opacity']) {
    // Anything but true turns the part off. When the key is missing, a setting under the preset's
    // own name, such as `rotation: true`, stays in force.
    if (props[`${part}Enabled`] !== undefined) props[part] = props[`${part}Enabled`] === true
    // Runs second so that a hidden part is off even if it is enabled.
    if (props[`${part}Visible`] === false) props[part] = false
    // The plugin names must go, since `parsePresetProps` rejects keys that the preset doesn't
    // define.
    delete props[`${part}Enabled`]
    delete props[`${part}Visible`]
  }
  if (props.direction !== undefined) props.positionDirection = props.direction
  if (props.distance !== undefined) props.positionDistance = props.distance
  // The preset has no direction for rotation, only a signed amount. Taking the absolute value
  // first means 90 and -90 both give -90, and a missing amount gives -180.
  if (String(props.rotationDirection).toLowerCase() === 'counterclockwise')
    props.rotationAmount = -Math.abs(Number(props.rotationAmount ?? 180))
  if (props.blurEnabled === true && props.blurVisible !== false)
    throwMotionInputError("TextStagger's blur isn't built yet: leave blurEnabled off")
  // These names have been converted or have no counterpart in the preset, and would be refused as
  // unknown props if they stayed.
  for (const gone of [
    'direction',
    'distance',
    'rotationDirection',
    'blurEnabled',
    'blurVisible',
    'blurAmount',
  ])
    delete props[gone]
  return props
}

/** Checks a preset's settings and returns them without the timing, which `parseStyleTiming` reads. */
export function parsePresetProps(
  definition: PresetDefinition,
  raw: unknown,
): Record<string, PresetPropValue> {
  const given: UnknownFields = typeof raw === 'object' && raw !== null ? { ...raw } : {}
  // `timing` is taken out for every preset, so it never counts as an unknown prop, although only
  // opacity uses it.
  const { timing: way, ...props } = definition.key === 'textStagger' ? convertStaggerProps(given) : given
  if (definition.key === 'opacity' && props.type === undefined && (way === 'in' || way === 'out'))
    props.type = way === 'in' ? 'fadeIn' : 'fadeOut'
  const id = styleIdOf(definition)
  // Timing keys are left out here too, so the error for an unknown prop lists just the settings
  // that this function returns.
  const own = definition.props.filter(({ key }) => !TIMING_PROP_KEYS.includes(key))
  const found: Record<string, PresetPropValue> = {}
  for (const [key, value] of Object.entries(props)) {
    if (TIMING_PROP_KEYS.includes(key)) continue
    const prop = own.find((one) => one.key === key)
    if (!prop) throwMotionInputError(`${id} has no prop ${key} (${own.map((one) => one.key).join(', ')})`)
    // Options are pairs of value and label, and only the value is compared. The match is exact,
    // including case.
    const values = prop.options?.map(([each]) => each)
    if (values && !values.includes(value as string))
      throwMotionInputError(`${id}.${key}: one of ${values.join(', ')}`)
    // `Number.isFinite` doesn't convert its argument, so the string "3" is refused as well as NaN.
    if (prop.kind === 'number' && !Number.isFinite(value)) throwMotionInputError(`${id}.${key}: a number`)
    if (prop.kind === 'bool' && typeof value !== 'boolean')
      throwMotionInputError(`${id}.${key}: true or false`)
    found[key] = value as PresetPropValue
  }
  // Contains only what was given. Defaults are not filled in.
  return found
}

/**
 * The fields are unknown because they come straight from callers; `parseStyleTiming` checks them.
 */
export interface StyleConfig {
  duration?: unknown
  timelineOffset?: unknown
  props?: unknown
}
/**
 * Times are whole microseconds. An absent field means that the caller gave no value, which leaves
 * the default to whoever reads the result.
 */
export interface StyleTiming {
  startUs?: number
  durationUs?: number
  easing?: EasingOrVariable
}

/** Reads the start, duration and easing of an animation. The result contains only the values that were given. */
export function parseStyleTiming(
  findVariable: FindVariable,
  config: StyleConfig,
  inputPath = '',
): StyleTiming {
  const props = (config.props ?? {}) as UnknownFields
  // A duration inside the props takes precedence over the one beside them.
  const duration = props.duration ?? config.duration
  const { timelineOffset: offset } = config
  const { delay, easing } = props
  // Undefined passes as "not given". Null doesn't, and neither do numeric strings.
  const atLeast0 = (value: unknown): value is number | undefined =>
    value === undefined || (Number.isFinite(value) && (value as number) >= 0)
  if (!atLeast0(duration) || duration === 0)
    throwMotionInputError(`${inputPath}duration: seconds, more than 0`)
  if (!atLeast0(offset)) throwMotionInputError(`${inputPath}timelineOffset: seconds, 0 or more`)
  if (!atLeast0(delay)) throwMotionInputError('props.delay: seconds, 0 or more')
  const toUs = (seconds: number) => Math.round(seconds * 1_000_000)
  // The start is present as soon as either part is given, so a delay of 0 gives `startUs: 0` and
  // stays distinct from no start at all.
  return {
    ...((offset !== undefined || delay !== undefined) && { startUs: toUs((offset ?? 0) + (delay ?? 0)) }),
    ...(duration !== undefined && { durationUs: Math.max(1, toUs(duration)) }),
    ...(easing != null && { easing: parseEasingOrVariable(findVariable, easing, 'props.easing') }),
  }
}

/**
 * Creates an entry for a custom animation style from the id of a built-in one. Custom styles can't contain each other,
 * so ids for which `isCustomStyleId` returns true are rejected.
 */
export function parseStyleEntry(
  findVariable: FindVariable,
  isCustomStyleId: (id: string) => boolean,
  styleId: unknown,
  props: unknown,
): StylePreset {
  // Has to come before the lookup, which would otherwise report a custom id such as "5:1" as an
  // unknown style.
  if (isCustomStyleId(String(styleId)))
    throwMotionInputError(
      "Custom styles do not nest: add a first-party definition's styleId (vuzir.motion.vuzirAnimationStyles())",
    )
  const definition = findPresetByStyleId(styleId)
  // Only the props are passed on, so an entry's start comes from the delay alone: 0.2 s becomes an
  // offset of 200,000 µs.
  const {
    startUs = 0,
    durationUs,
    easing = DEFAULT_PRESET_EASING,
  } = parseStyleTiming(findVariable, { props }, 'props.')
  // A variable that exists passes the timing parser and is stopped here. The check also narrows
  // `easing` to the plain value that the entry holds.
  if ('variable' in easing)
    throwMotionInputError(
      "props.easing: an entry's Easing is a value (variables bind on the layers' animations)",
    )
  return {
    preset: definition.key,
    name: definition.name,
    props: parsePresetProps(definition, props),
    offsetUs: startUs,
    durationUs: durationUs ?? defaultPresetDurationUs(definition),
    easing,
  }
}
