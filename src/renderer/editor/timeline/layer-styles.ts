import { compileStylePresets } from '../../../shared/motion/animation-styles.ts'
import {
  assertStyleAllowed,
  findCustomStyleOrThrow,
  listLayerAnimations,
} from '../../../shared/motion/custom-animation-styles.ts'
import { throwMotionInputError } from '../../../shared/motion/parse-input.ts'
import {
  findPresetByStyleId,
  parsePresetProps,
  parseStyleTiming,
  STYLE_IDS_BY_PRESET,
  type StyleConfig,
} from '../../../shared/motion/parse-style-input.ts'
import {
  DEFAULT_PRESET_EASING,
  defaultPresetDurationUs,
  generatePresetTracks,
  isPresetAllowed,
  type PresetDefinition,
  presetProps,
  presetPropsToAssignments,
} from '../../../shared/motion/presets.ts'
import type { AnimationClip } from '../../../shared/motion/timeline-model.ts'
import { customStyles, editAnimationArguments, presetTargetOf } from './animation-styles.ts'
import {
  animatableLayer,
  type MotionWriter,
  readLayerOrRefuse,
  runMotionCommand,
  timelineLayerOf,
  variableFinder,
} from './layer-motion.ts'

/**
 * Changes the animation styles of layers for plugins and agents. A style of the application is a single animation,
 * whereas a custom style of the file can consist of several.
 */

export interface LayerStyleConfig extends StyleConfig {
  type?: unknown
  visible?: unknown
  styleId?: unknown
}

export const animationsOf = (it: MotionWriter, id: string): readonly AnimationClip[] =>
  timelineLayerOf(it, id)?.clips ?? []

/** Returns a layer's animation styles, in the form that plugins and agents read. */
export const listLayerStyles = (it: MotionWriter, id: string) =>
  listLayerAnimations(animationsOf(it, id), customStyles(it.ed))

const styleIdOf = ({ key }: PresetDefinition) => STYLE_IDS_BY_PRESET[key] ?? key

function requireFittingStyle(it: MotionWriter, id: string, definition: PresetDefinition) {
  if (isPresetAllowed(definition, [presetTargetOf(readLayerOrRefuse(it, id, ['strokePaints']))])) return
  const what = definition.needs === 'text' ? 'animates text layers only' : 'needs a layer with strokes'
  throwMotionInputError(`${styleIdOf(definition)} ${what}`)
}

/** Adds an animation style to a layer. Returns the id by which the layer lists it. */
export function addStyle(it: MotionWriter, id: string, styleId: unknown, config: LayerStyleConfig): string {
  if (config.type === 'CUSTOM') return addCustomStyle(it, id, styleId, config)
  if (config.type !== undefined && config.type !== 'VUZIR') throwMotionInputError('type: "VUZIR" or "CUSTOM"')
  if (customStyles(it.ed).some((style) => style.id === styleId))
    throwMotionInputError(
      `${String(styleId)} is a custom animation style: apply it with {type: "CUSTOM", timelineOffset}`,
    )
  const definition = findPresetByStyleId(styleId)
  animatableLayer(it, id)
  requireFittingStyle(it, id, definition)
  const props = presetProps(definition.key, parsePresetProps(definition, config.props))
  const when = parseStyleTiming(variableFinder(it), config)
  const {
    startUs = 0,
    durationUs = defaultPresetDurationUs(definition),
    easing = DEFAULT_PRESET_EASING,
  } = when
  it.write()
  const literal = 'variable' in easing ? DEFAULT_PRESET_EASING : easing
  const output = generatePresetTracks(definition.key, props, durationUs, literal)
  const [made] = runMotionCommand(it, 'MOTION_ADD_ANIMATION', {
    nodes: [id],
    preset: definition.key,
    name: definition.name,
    props: presetPropsToAssignments(props),
    startUs,
    durationUs,
    easing,
    output,
  })
  if (config.visible === false) runMotionCommand(it, 'MOTION_SET_ANIMATION', { id: made, disabled: true })
  return made!
}

/** Adds a custom style to a layer. `binding` is the id of a style on the layer that the new one replaces. */
export function addCustomStyle(
  it: MotionWriter,
  id: string,
  styleId: unknown,
  config: LayerStyleConfig,
  binding?: string,
): string {
  if (config.duration !== undefined || config.props !== undefined)
    throwMotionInputError(
      '{type: "CUSTOM"} takes only timelineOffset: a custom style carries its own timing and props',
    )
  const style = findCustomStyleOrThrow(customStyles(it.ed), String(styleId))
  animatableLayer(it, id)
  const { startUs = 0 } = parseStyleTiming(variableFinder(it), { timelineOffset: config.timelineOffset })
  assertStyleAllowed(style, presetTargetOf(readLayerOrRefuse(it, id, ['strokePaints'])))
  it.write()
  const [first] = runMotionCommand(it, 'MOTION_APPLY_STYLE', {
    nodes: [id],
    style: style.id,
    startUs,
    presets: compileStylePresets(style.templates),
    ...(binding && { binding }),
  })
  return animationsOf(it, id).find((each) => each.id === first)?.style?.id ?? first!
}

export function editStyle(it: MotionWriter, id: string, entry: unknown, change: LayerStyleConfig) {
  const clip = animationsOf(it, id).find((each) => each.id === entry)
  if (!clip)
    return throwMotionInputError(
      `${id} has no animation style ${String(entry)} (node.animationStyles lists them)`,
    )
  const definition = findPresetByStyleId(change.styleId ?? clip.preset)
  if (definition.key !== clip.preset) requireFittingStyle(it, id, definition)
  const props = change.props === undefined ? {} : parsePresetProps(definition, change.props)
  const { startUs, durationUs, easing } = parseStyleTiming(variableFinder(it), change)
  const bound = easing && 'variable' in easing ? easing.variable : null
  const args = editAnimationArguments(clip, {
    preset: definition.key,
    ...(Object.keys(props).length > 0 && { props }),
    ...(startUs !== undefined && { startUs }),
    ...(durationUs !== undefined && { durationUs }),
    ...(easing && !('variable' in easing) && { easing }),
    ...(typeof change.visible === 'boolean' && { disabled: !change.visible }),
    ...(easing && (bound || clip.variables?.easing) && { variables: { easing: bound } }),
  })
  if (Object.keys(args).length > 1) {
    it.write()
    runMotionCommand(it, 'MOTION_SET_ANIMATION', args)
  }
  return listLayerAnimations(animationsOf(it, id), customStyles(it.ed)).find((each) => each.id === entry)
}

export function removeStyles(it: MotionWriter, id: string, entries: readonly unknown[]) {
  const belongs = ({ id: clip, style }: AnimationClip) =>
    entries.includes(clip) || entries.includes(style?.id)
  const ids = animationsOf(it, id)
    .filter(belongs)
    .map((clip) => clip.id)
  if (ids.length === 0)
    throwMotionInputError(
      `${id} has no animation style ${entries.join(', ')} (node.animationStyles lists them)`,
    )
  it.write()
  runMotionCommand(it, 'MOTION_REMOVE_ANIMATIONS', { ids })
}
