/*
 * Adds, edits, lists and removes the animations that styles put on a layer. Each change parses and
 * checks its input first, then calls `context.write()`, and only then runs motion commands, so
 * input rejected by these checks never reaches the document. Keep new checks above `write()`. A
 * command can still throw after it, when the engine refuses the change. Results are read back from
 * the timeline, because the engine assigns the ids.
 */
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
  generatePresetAnimation,
  isPresetAllowed,
  type PresetDefinition,
  presetProps,
  presetPropsToAssignments,
} from '../../../shared/motion/presets.ts'
import type { AnimationClip } from '../../../shared/motion/timeline-model.ts'
import { createEditAnimationArgs, listCustomStyles, presetTargetOf } from './animation-styles.ts'
import {
  type MotionWriter,
  requireAnimatableLayer,
  requireLayer,
  runMotionCommand,
  timelineLayerOf,
  variableFinder,
} from './layer-motion.ts'

/**
 * Changes the animation styles of layers for plugins and agents. Each built-in style is a single animation, whereas a
 * custom style of the file can consist of several.
 */

export interface LayerStyleConfig extends StyleConfig {
  /**
   * These values come unchecked from the caller. `styleId` is read only when an existing style is
   * edited.
   */
  type?: unknown
  visible?: unknown
  styleId?: unknown
}

/**
 * A layer without a timeline gives an empty list, so callers needn't check for one.
 */
export const animationsOf = (context: MotionWriter, id: string): readonly AnimationClip[] =>
  timelineLayerOf(context, id)?.clips ?? []

/** Returns a layer's animation styles, in the form that plugins and agents read. */
export const listLayerStyles = (context: MotionWriter, id: string) =>
  listLayerAnimations(animationsOf(context, id), listCustomStyles(context.ed))

const styleIdOf = ({ key }: PresetDefinition) => STYLE_IDS_BY_PRESET[key] ?? key

/**
 * The stroke paints are requested explicitly because `requireLayer` reads only a few fields by
 * default.
 */
function assertStyleFitsLayer(context: MotionWriter, layerId: string, definition: PresetDefinition) {
  if (isPresetAllowed(definition, [presetTargetOf(requireLayer(context, layerId, ['strokePaints']))])) return
  const what = definition.needs === 'text' ? 'animates text layers only' : 'needs a layer with strokes'
  throwMotionInputError(`${styleIdOf(definition)} ${what}`)
}

/** Adds an animation style to a layer. Returns the id by which the layer lists it. */
export function addAnimationStyle(
  context: MotionWriter,
  layerId: string,
  styleId: unknown,
  config: LayerStyleConfig,
): string {
  if (config.type === 'CUSTOM') return addCustomAnimationStyle(context, layerId, styleId, config)
  if (config.type !== undefined && config.type !== 'VUZIR') throwMotionInputError('type: "VUZIR" or "CUSTOM"')
  // Checked before the preset lookup, so that the error can tell the caller how to apply a custom
  // style.
  if (listCustomStyles(context.ed).some((style) => style.id === styleId))
    throwMotionInputError(
      `${String(styleId)} is a custom animation style: apply it with {type: "CUSTOM", timelineOffset}`,
    )
  const definition = findPresetByStyleId(styleId)
  // Called only for its error if the layer can't be animated; the result isn't needed.
  requireAnimatableLayer(context, layerId)
  assertStyleFitsLayer(context, layerId, definition)
  const props = presetProps(definition.key, parsePresetProps(definition, config.props))
  const when = parseStyleTiming(variableFinder(context), config)
  const {
    startUs = 0,
    durationUs = defaultPresetDurationUs(definition),
    easing = DEFAULT_PRESET_EASING,
  } = when
  context.write()
  // An easing can refer to a variable, but the generated output needs a literal one. The default
  // stands in for it there, while the command below still receives the reference.
  const literal = 'variable' in easing ? DEFAULT_PRESET_EASING : easing
  const output = generatePresetAnimation(definition.key, props, durationUs, literal)
  const [made] = runMotionCommand(context, 'MOTION_ADD_ANIMATION', {
    nodes: [layerId],
    preset: definition.key,
    name: definition.name,
    props: presetPropsToAssignments(props),
    startUs,
    durationUs,
    easing,
    output,
  })
  // Only an exact `false` hides the animation. This takes a second command, which needs the id
  // made by the first.
  if (config.visible === false)
    runMotionCommand(context, 'MOTION_SET_ANIMATION', { id: made, disabled: true })
  return made!
}

/** Adds a custom style to a layer. With `bindingId`, it replaces the style that has this id on the layer. */
export function addCustomAnimationStyle(
  context: MotionWriter,
  layerId: string,
  styleId: unknown,
  config: LayerStyleConfig,
  bindingId?: string,
): string {
  if (config.duration !== undefined || config.props !== undefined)
    throwMotionInputError(
      '{type: "CUSTOM"} takes only timelineOffset: a custom style carries its own timing and props',
    )
  const style = findCustomStyleOrThrow(listCustomStyles(context.ed), String(styleId))
  requireAnimatableLayer(context, layerId)
  // Only the offset is passed on, so the start is the only timing a caller can set here.
  const { startUs = 0 } = parseStyleTiming(variableFinder(context), { timelineOffset: config.timelineOffset })
  assertStyleAllowed(style, presetTargetOf(requireLayer(context, layerId, ['strokePaints'])))
  context.write()
  const [first] = runMotionCommand(context, 'MOTION_APPLY_STYLE', {
    nodes: [layerId],
    style: style.id,
    startUs,
    presets: compileStylePresets(style.templates),
    ...(bindingId && { binding: bindingId }),
  })
  // The command returns animation ids, but a custom style is listed by the id its animations carry
  // in `style`. The animation's own id is the fallback.
  return animationsOf(context, layerId).find((each) => each.id === first)?.style?.id ?? first!
}

/**
 * Changes only what `change` contains and returns the entry as it is listed afterwards.
 */
export function editAnimationStyle(
  context: MotionWriter,
  layerId: string,
  entryId: unknown,
  change: LayerStyleConfig,
) {
  const clip = animationsOf(context, layerId).find((each) => each.id === entryId)
  if (!clip)
    return throwMotionInputError(
      `${layerId} has no animation style ${String(entryId)} (node.animationStyles lists them)`,
    )
  const definition = findPresetByStyleId(change.styleId ?? clip.preset)
  // The layer is checked again only if the preset changes. An edit that keeps the preset skips
  // this.
  if (definition.key !== clip.preset) assertStyleFitsLayer(context, layerId, definition)
  const props = change.props === undefined ? {} : parsePresetProps(definition, change.props)
  const { startUs, durationUs, easing } = parseStyleTiming(variableFinder(context), change)
  // A variable and a literal easing exclude each other. A new variable is sent without a literal,
  // and a new literal sends null for the variable if the clip had one, which would otherwise stay
  // bound.
  const bound = easing && 'variable' in easing ? easing.variable : null
  const args = createEditAnimationArgs(clip, {
    preset: definition.key,
    ...(Object.keys(props).length > 0 && { props }),
    ...(startUs !== undefined && { startUs }),
    ...(durationUs !== undefined && { durationUs }),
    ...(easing && !('variable' in easing) && { easing }),
    ...(typeof change.visible === 'boolean' && { disabled: !change.visible }),
    ...(easing && (bound || clip.variables?.easing) && { variables: { easing: bound } }),
  })
  // A single key counts as no change: then neither `write()` nor the command runs.
  if (Object.keys(args).length > 1) {
    context.write()
    runMotionCommand(context, 'MOTION_SET_ANIMATION', args)
  }
  return listLayerAnimations(animationsOf(context, layerId), listCustomStyles(context.ed)).find(
    (each) => each.id === entryId,
  )
}

/**
 * An entry can be the id of one animation or of a custom style, which selects each animation that
 * carries it. It throws only if nothing matches: with one known and one unknown id, the known one
 * is removed and the other ignored.
 */
export function removeAnimationStyles(context: MotionWriter, layerId: string, entryIds: readonly unknown[]) {
  const belongs = ({ id: clip, style }: AnimationClip) =>
    entryIds.includes(clip) || entryIds.includes(style?.id)
  const ids = animationsOf(context, layerId)
    .filter(belongs)
    .map((clip) => clip.id)
  if (ids.length === 0)
    throwMotionInputError(
      `${layerId} has no animation style ${entryIds.join(', ')} (node.animationStyles lists them)`,
    )
  context.write()
  runMotionCommand(context, 'MOTION_REMOVE_ANIMATIONS', { ids })
}
