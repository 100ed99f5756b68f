/*
 * Compiles an agent's tween script and writes the result as keyframes on the layers of one
 * top-level frame. The frame is found first, then its subtree is read into a map, and the compiler
 * asks for targets, static values and existing keyframes through an object built on that map. The
 * document changes only after compiling has succeeded, in a single write that stores the layers
 * and then sets the timeline's length. The checks rely on `rejectCall` not returning.
 */
import type { NodeRecord } from '../../../../../../engine/index.ts'
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import { isObject } from '../../../../../shared/json.ts'
import {
  type CompiledLayer,
  type CompiledScript,
  compileScript,
  type ScriptDocument,
  type TextPart,
} from '../../../../../shared/motion/script/compile-script.ts'
import { findTargetLayers, type ScriptLayer } from '../../../../../shared/motion/script/find-targets.ts'
import { ScriptError } from '../../../../../shared/motion/script/parse-values.ts'
import { normalizeLayerId, rejectCall, type ToolEnv } from '../../../agents/calls/tool-env.ts'
import {
  runMotionCommand,
  timelineLayerOf,
  timelineOf,
  updateTimelineSettings,
} from '../../../timeline/layer-motion.ts'
import {
  CHANNEL_FIELDS,
  combinedTrackKind,
  keyframeFieldOf,
  readScriptKeyframes,
  toKeyframeValue,
  valueWithoutAnimation,
} from './channels.ts'
import {
  type Args,
  extendTimelineTo,
  MAX_DURATION_S,
  motionWriterOf,
  optionalNumberArg,
  timelineSummary,
  toMicroseconds,
} from './timeline-args.ts'

const roundToMilliseconds = (seconds: number) => Math.round(seconds * 1000) / 1000
/**
 * Matches ids such as `12:34` and `12-34`. Other target strings, such as layer names, are not used
 * to find the frame.
 */
const LAYER_ID = /^\d+[:-]\d+$/

/**
 * Returns the id of the top-level frame whose timeline the script changes. If the agent hasn't named a frame, this is
 * the top-level frame that contains the first layer in the script. If the script names no layer either, it is the frame
 * that contains the selected layer.
 */
function requireTimelineRoot(env: ToolEnv, { nodeId, frameId, tweens }: Args): string {
  const given = nodeId ?? frameId
  const rootOf = (id: string) => timelineOf(env, id)?.root
  // An id that was passed explicitly must lead to a timeline. If it doesn't, the call is rejected
  // instead of falling back to the script's targets or the selection.
  if (given != null)
    return (
      rootOf(normalizeLayerId(given)) ??
      rejectCall(
        `animate: nodeId ${String(given)} isn't in a top-level frame (a page's direct child holds the timeline). Use get_metadata to find ids.`,
      )
    )
  // `tweens` hasn't been validated yet, so entries of the wrong type are skipped.
  // `[targets].flat()` accepts both a single target and a list.
  const named = (Array.isArray(tweens) ? tweens : []).flatMap((tween: unknown) =>
    isObject(tween) ? [tween.targets].flat() : [],
  )
  const ids = named.flatMap((target) =>
    typeof target === 'string' && LAYER_ID.test(target) ? [normalizeLayerId(target)] : [],
  )
  // Ids are tried in the order of the script and the selected layer comes last. Ids without a
  // timeline are passed over.
  for (const id of [...ids, ...env.ed.selection.slice(0, 1)]) {
    const root = rootOf(id)
    if (root) return root
  }
  return rejectCall(
    'animate: nodeId — the top-level frame whose timeline this is (or give a layer id in targets).',
  )
}

/**
 * For "Hi all", a line break and "you", this gives 8 characters, 3 words and 2 lines. Empty text
 * has 0 characters and 0 words but 1 line.
 */
function countTextElements({ type, textData }: NodeRecord, textPart: TextPart): number | null {
  if (type !== 'TEXT') return null
  const text = textData?.characters ?? ''
  // Spreading the string counts code points, so an emoji stored as a surrogate pair counts once.
  if (textPart === 'CHARACTER') return [...text.replaceAll(/\s/g, '')].length
  return textPart === 'WORD' ? text.split(/\s+/).filter(Boolean).length : text.split(/[\n\u2028]/).length
}

function createScriptDocument(env: ToolEnv, nodes: ReadonlyMap<string, NodeRecord>): ScriptDocument {
  const layers = [...nodes.values()].map(
    ({ guid: id, name = '', parentIndex }): ScriptLayer => ({ id, name, parent: parentIndex?.guid ?? null }),
  )
  // The ids must be keys of `nodes`. The layers that `resolve` searches are built from the same
  // map.
  const nodeOf = (id: string) => nodes.get(id)!
  return {
    resolve: (targets, at) => findTargetLayers(layers, targets, at),
    staticValueOf: (id, channel) => valueWithoutAnimation(nodeOf(id), channel),
    existingKeyframesOf: (id, channel) =>
      readScriptKeyframes(nodeOf(id), timelineLayerOf(env, id)?.tracks ?? [], channel),
    countTextParts: (id, split) => countTextElements(nodeOf(id), split),
  }
}

/** Writes a layer's keyframes from the script. They replace existing tracks of the same properties. */
function writeCompiledLayer(env: ToolEnv, node: NodeRecord, { channels, origin, split }: CompiledLayer) {
  const { guid } = node
  if (origin) runMotionCommand(env, 'MOTION_SET_ANCHOR', { nodes: [guid], ...origin })
  if (split) runMotionCommand(env, 'MOTION_SET_TEXT_STAGGER', { node: guid, ...split })
  // A layer can have only an origin or a text stagger. Without channels there are no tracks to
  // replace.
  if (channels.size === 0) return
  for (const channel of channels.keys()) {
    // The tracks are read again for each channel, because the split for one channel can already
    // have separated the track that the next one belongs to.
    const kind = combinedTrackKind(timelineLayerOf(env, guid)?.tracks ?? [], channel)
    if (kind) runMotionCommand(env, 'MOTION_SPLIT_TRACKS', { node: guid, kind })
  }
  const tracks = [...channels].map(([channel, keys]) => ({
    field: keyframeFieldOf(node, channel)!,
    keyframes: keys.map(({ t, v, ease }) => ({
      dtUs: toMicroseconds(t),
      value: toKeyframeValue(channel, v),
      easing: ease,
    })),
  }))
  const fields = tracks.map(({ field }) => field)
  // Runs in merge mode too, so the compiled keys must already include the old ones that are to
  // stay. Deleting first keeps leftover keyframes from mixing with the pasted ones.
  runMotionCommand(env, 'MOTION_DELETE_TRACKS', { node: guid, fields })
  runMotionCommand(env, 'MOTION_PASTE_KEYFRAMES', { nodes: [guid], atUs: 0, clipboard: { tracks } })
}

export function animateTool(env: ToolEnv, args: Args): ToolResult {
  const root = requireTimelineRoot(env, args)
  const { mode = 'replace', tweens, defaults } = args
  if (mode !== 'replace' && mode !== 'merge')
    rejectCall(
      'animate.mode: "replace" (the script owns the properties it animates; default) or "merge" (keys added to what the layers have)',
    )
  const duration = isObject(args.timeline)
    ? optionalNumberArg(args.timeline.duration, 'animate.timeline.duration')
    : undefined
  if (duration !== undefined && (duration <= 0 || duration > MAX_DURATION_S))
    rejectCall(`animate.timeline.duration: seconds, more than 0, at most ${MAX_DURATION_S}`)
  // An offset that isn't a finite number silently becomes 0, whereas a duration outside its range
  // rejects the call.
  const offset = typeof args.offset === 'number' && Number.isFinite(args.offset) ? args.offset : 0
  const fields = ['name', 'parentIndex', 'resizeToFit', ...CHANNEL_FIELDS]
  const nodes = new Map(
    env.ed.engine.readNodes([root], { subtree: true, fields }).map((node) => [node.guid, node]),
  )
  let script: CompiledScript
  try {
    script = compileScript({ tweens, defaults }, createScriptDocument(env, nodes), {
      offset,
      merge: mode === 'merge',
    })
  } catch (error) {
    // A `ScriptError` is reported to the agent as a rejected call. Other errors are thrown on.
    if (error instanceof ScriptError) return rejectCall(`animate: ${error.message}`)
    throw error
  }
  const touched = [...script.layers.keys()]
  env.write(
    'Animate',
    () => {
      for (const [id, layer] of script.layers) writeCompiledLayer(env, nodes.get(id)!, layer)
      // A requested duration never cuts off the script: with a duration of 2 and a script that
      // ends at 3.5, the timeline gets 3.5 seconds.
      if (duration !== undefined)
        updateTimelineSettings(motionWriterOf(env), root, { duration: Math.max(duration, script.end) })
      else extendTimelineTo(env, root, script.end)
    },
    touched,
  )
  // Names come from the nodes that were read before the write.
  const named = (id: string) => ({ id, name: nodes.get(id)?.name ?? '' })
  return {
    ...createTextResult({
      timeline: timelineSummary(env, root),
      tweens: script.tweens.map((tween) => ({
        index: tween.index,
        targets: tween.targets.map(named),
        start: roundToMilliseconds(tween.start),
        end: roundToMilliseconds(tween.end),
        ...(tween.label && { label: tween.label }),
      })),
      labels: Object.fromEntries(
        [...script.labels].map(([label, time]) => [label, roundToMilliseconds(time)]),
      ),
      end: roundToMilliseconds(script.end),
      layers: [...script.layers].map(([id, { channels }]) => ({
        ...named(id),
        keys: Object.fromEntries([...channels].map(([channel, keys]) => [channel, keys.length])),
      })),
      ...(script.warnings.length > 0 && { warnings: script.warnings }),
      next: 'Look at it: get_motion_frames {nodeId, count: 8} — then refine (animate again; mode merge keeps the rest).',
    }),
    touched,
  }
}
