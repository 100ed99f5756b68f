/*
 * Handles an agent's calls to add, edit, remove, apply and detach animations. Each call finds its
 * layers and checks its arguments, then makes its changes inside one labelled write. Adding and
 * applying also lengthen the timeline within that write, then read the layers' styles again for
 * the answer. Agents give times in seconds, while the clips and the engine commands use
 * microseconds.
 */
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import { canContainDesigns } from '../../../../../shared/document/layer-kinds.ts'
import { isObject } from '../../../../../shared/json.ts'
import {
  ANIMATION_STYLES,
  builtinStylePresets,
  compileStylePresets,
} from '../../../../../shared/motion/animation-styles.ts'
import { findPreset, isPresetAllowed } from '../../../../../shared/motion/presets.ts'
import { normalizeLayerId, rejectCall, type ToolEnv } from '../../../agents/calls/tool-env.ts'
import { listCustomStyles, presetTargetOf } from '../../../timeline/animation-styles.ts'
import {
  requireAnimatableLayer,
  requireLayer,
  runMotionCommand,
  timelineOf,
} from '../../../timeline/layer-motion.ts'
import {
  addAnimationStyle,
  addCustomAnimationStyle,
  animationsOf,
  editAnimationStyle,
  listLayerStyles,
  removeAnimationStyles,
} from '../../../timeline/layer-styles.ts'
import {
  type Args,
  extendTimelineTo,
  motionWriterOf,
  offsetArg,
  optionalNumberArg,
  targetLayersFor,
  timelineSummary,
  toMicroseconds,
  toSeconds,
} from './timeline-args.ts'

/** Returns the time at which the last animation of the given layers ends, in seconds. */
const lastAnimationEnd = (env: ToolEnv, layers: readonly string[]): number =>
  Math.max(
    0,
    ...layers.flatMap((layer) =>
      animationsOf(motionWriterOf(env), layer).map(({ startUs, durationUs }) =>
        toSeconds(startUs + durationUs),
      ),
    ),
  )

const extendToAnimations = (env: ToolEnv, layers: readonly string[], { extendTimeline }: Args) => {
  // Only an explicit false turns this off. It must run after the animations have been added,
  // because the end is read from the layers. The first layer stands for the timeline, so `layers`
  // can't be empty.
  if (extendTimeline !== false) extendTimelineTo(env, layers[0]!, lastAnimationEnd(env, layers))
}

/**
 * Arguments that weren't passed are left out entirely, so an edit doesn't overwrite a setting with
 * undefined. A value of 0 is kept, because only null and undefined count as missing.
 */
const timingArgsOf = ({ duration, timelineOffset }: Args) => ({
  ...(duration != null && { duration: optionalNumberArg(duration, 'duration') }),
  ...(timelineOffset != null && { timelineOffset: optionalNumberArg(timelineOffset, 'timelineOffset') }),
})

export function addAnimationTool(env: ToolEnv, args: Args): ToolResult {
  const layers = targetLayersFor(env, args, 'add_animation')
  const style =
    args.style ??
    args.styleId ??
    args.preset ??
    rejectCall(
      'add_animation: style — Opacity, Position, Rotation, Scale, Size, CornerRadius, Path, Text or TextStagger.',
    )
  const config = {
    ...timingArgsOf(args),
    props: isObject(args.props) ? args.props : {},
    ...(args.visible === false && { visible: false }),
  }
  // The ids come back in the order of `layers`, so `made[i]` belongs to `layers[i]`. `entryOf`
  // depends on this.
  const made = env.write(
    'Add animation',
    () => {
      const ids = layers.map((layer) => addAnimationStyle(motionWriterOf(env), layer, style, config))
      extendToAnimations(env, layers, args)
      return ids
    },
    layers,
  )
  const entryOf = (layer: string, i: number) =>
    listLayerStyles(motionWriterOf(env), layer).find(({ id }) => id === made[i]) ?? null
  const animations = Object.fromEntries(layers.map((layer, i) => [layer, entryOf(layer, i)]))
  return { ...createTextResult({ animations, timeline: timelineSummary(env, layers[0]!) }), touched: layers }
}

/**
 * Returns the layer that has the given animation. If the agent hasn't passed `nodeId`, searches for the animation in
 * the timeline of the selected layer.
 */
function requireAnimationLayer(env: ToolEnv, nodeId: unknown, animationId: string): string {
  if (nodeId != null) return normalizeLayerId(nodeId)
  // Only the first selected layer is used, but all layers of its timeline are searched, so the
  // animation may be on a different layer. With nothing selected, the call is rejected.
  const [selected] = env.ed.selection
  const found =
    selected &&
    timelineOf(env, selected)?.layers.find(({ clips }) => clips.some(({ id }) => id === animationId))?.node
  return (
    found ||
    rejectCall(
      `Pass nodeId: the layer animation ${animationId} is on (get_motion lists each layer's animations).`,
    )
  )
}

export function editAnimationTool(env: ToolEnv, args: Args): ToolResult {
  const id = normalizeLayerId(args.animationId ?? args.id)
  if (!id) rejectCall("edit_animation: animationId (get_motion lists each layer's animations).")
  const layer = requireAnimationLayer(env, args.nodeId, id)
  const style = args.style ?? args.styleId
  // Contains only what the agent passed. Unlike when adding, `visible: true` is kept too, because
  // an edit can show a hidden animation again.
  const change = {
    ...timingArgsOf(args),
    ...(style != null && { styleId: String(style) }),
    ...(args.props !== undefined && { props: args.props }),
    ...(typeof args.visible === 'boolean' && { visible: args.visible }),
  }
  const animation = env.write(
    'Edit animation',
    () => editAnimationStyle(motionWriterOf(env), layer, id, change),
    [layer],
  )
  return { ...createTextResult({ animation }), touched: [layer] }
}

export function removeAnimationsTool(env: ToolEnv, args: Args): ToolResult {
  // A single `animationId` is treated as a list of one. Empty results are filtered out afterwards,
  // so a call without any id is rejected.
  const listed: unknown[] = Array.isArray(args.animationIds) ? args.animationIds : [args.animationId]
  const ids = listed.map(normalizeLayerId).filter(Boolean)
  if (ids.length === 0)
    rejectCall("remove_animations: animationIds (get_motion lists each layer's animations).")
  // Owners are looked up before the write, while the animations still exist. If one can't be
  // found, the call is rejected before anything is removed.
  const owners = ids.map((id) => requireAnimationLayer(env, args.nodeId, id))
  // Duplicates are dropped only for the list of changed layers. `owners` keeps them, because its
  // indexes must match those of `ids`.
  const layers = [...new Set(owners)]
  env.write(
    'Remove animation',
    () => {
      for (const [i, id] of ids.entries()) removeAnimationStyles(motionWriterOf(env), owners[i]!, [id])
    },
    layers,
  )
  return { ...createTextResult({ removed: ids }), touched: layers }
}

export function applyAnimationStyleTool(env: ToolEnv, args: Args): ToolResult {
  const layers = targetLayersFor(env, args, 'apply_animation_style')
  const timelineOffset = offsetArg(args.timelineOffset, 'timelineOffset')
  const asked = String(args.style ?? '')
  // Custom styles match by id or by exact name. Several can share a name, and the call is then
  // rejected with their ids so that the agent can choose one.
  const own = listCustomStyles(env.ed).filter(
    ({ id, name }) => id === normalizeLayerId(asked) || name === asked,
  )
  if (own.length > 1)
    rejectCall(
      `${own.length} custom styles are named "${asked}": pass one's id (${own.map(({ id }) => id).join(', ')}).`,
    )
  // A function rather than a value, so that the styles are read after the write and include the
  // new one.
  const animations = () =>
    Object.fromEntries(layers.map((layer) => [layer, listLayerStyles(motionWriterOf(env), layer)]))
  const [custom] = own
  // Custom styles are tried first, so one that has the same name as a built-in style wins.
  if (custom) {
    const bindings = env.write(
      'Apply animation style',
      () => {
        const made = layers.map((layer) =>
          addCustomAnimationStyle(motionWriterOf(env), layer, custom.id, { timelineOffset }),
        )
        extendToAnimations(env, layers, args)
        return made
      },
      layers,
    )
    const { id: style, name } = custom
    const bound = Object.fromEntries(layers.map((layer, i) => [layer, bindings[i]]))
    const answer = {
      style,
      name,
      bindings: bound,
      layers: animations(),
      timeline: timelineSummary(env, layers[0]!),
    }
    return { ...createTextResult(answer), touched: layers }
  }
  // Built-in keys must match exactly, while names are compared without regard to case.
  const style = ANIMATION_STYLES.find(
    ({ key, name }) => key === asked || name.toLowerCase() === asked.toLowerCase(),
  )
  if (!style) {
    const known = ANIMATION_STYLES.map(({ key, name }) => `${key} ("${name}")`).join(', ')
    return rejectCall(
      `apply_animation_style: style — one of ${known}, or a custom style of the file (get_motion's customAnimationStyles). A single preset (Opacity, Position, TextStagger …) is add_animation.`,
    )
  }
  const targets = layers.map((layer) => presetTargetOf(requireLayer(env, layer, ['strokePaints'])))
  // Called only for its check. It covers all layers before the write, so one unsuitable layer
  // stops the call while the others are still unchanged.
  for (const layer of layers) requireAnimatableLayer(env, layer)
  const templates = builtinStylePresets(style)
  const needsText = templates.some(({ preset }) => findPreset(preset)?.needs === 'text')
  if (needsText && targets.some(({ type }) => type !== 'TEXT'))
    rejectCall(`${style.name} animates text layers only.`)
  // Each preset must be allowed on the targets. A preset without a definition doesn't block the
  // style.
  const fits = templates.every(({ preset }) => {
    const definition = findPreset(preset)
    return !definition || isPresetAllowed(definition, targets)
  })
  if (!fits) rejectCall(`${style.name} can't go on these layers.`)
  env.write(
    'Apply animation style',
    () => {
      // One command covers all layers, and they share the same start: an offset of 1.5 seconds is
      // passed as 1,500,000.
      runMotionCommand(env, 'MOTION_APPLY_STYLE', {
        nodes: layers,
        style: style.key,
        startUs: toMicroseconds(timelineOffset),
        presets: compileStylePresets(templates),
      })
      extendToAnimations(env, layers, args)
    },
    layers,
  )
  return {
    ...createTextResult({
      style: style.key,
      layers: animations(),
      timeline: timelineSummary(env, layers[0]!),
    }),
    touched: layers,
  }
}

/**
 * Detaches an animation style from a layer. The style's animations stay on the layer and can then be changed one by
 * one.
 */
export function detachAnimationStyleTool(env: ToolEnv, args: Args): ToolResult {
  const id = normalizeLayerId(args.styleEntryId ?? args.id)
  if (!id) rejectCall("detach_animation_style: styleEntryId (get_motion's animationStyles[].id).")
  const { engine } = env.ed
  // Goes down through nodes that can contain designs and returns the first ones below them that
  // can't. If a page holds such a container with A and B in it, followed by C, the result is [A,
  // B, C]. An empty container adds nothing.
  const designsIn = (place: string): readonly string[] => {
    const node = engine.readNode(place, { fields: [], childIds: true })
    return node && canContainDesigns(node.type) ? (node.childIds ?? []).flatMap(designsIn) : [place]
  }
  const designs = engine.pages().flatMap(({ guid }) => designsIn(guid))
  // the agent only passes the id of the layer's style, so search the timelines of all designs
  const clips = designs.flatMap((design) =>
    (timelineOf(env, design)?.layers ?? []).flatMap((layer) =>
      layer.clips.filter(({ style }) => style?.id === id),
    ),
  )
  if (clips.length === 0)
    rejectCall(`No animation style entry ${id} (get_motion lists them under a layer's animationStyles).`)
  env.write('Detach animation style', () => {
    // Several clips can belong to the same style entry, so the style is removed from each of them.
    // Nothing but `style` is passed, and the clips themselves remain.
    for (const clip of clips) runMotionCommand(env, 'MOTION_SET_ANIMATION', { id: clip.id, style: null })
  })
  return createTextResult({ detached: id })
}
