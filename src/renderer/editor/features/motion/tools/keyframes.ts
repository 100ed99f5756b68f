/*
 * Lets agents read a timeline and change its keyframes and settings. Reading turns the timeline
 * model into a JSON description in seconds, with tracks, styles and audio. The writing tools check
 * their arguments first, make their changes inside `env.write`, and then read the timeline again,
 * where their reply describes it, so that it shows what was stored. Layers and timelines are found
 * by the shared argument helpers.
 */
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import { isObject } from '../../../../../shared/json.ts'
import { keyframeFieldKey } from '../../../../../shared/motion/keyframe-fields.ts'
import { parseKeyframeField } from '../../../../../shared/motion/parse-input.ts'
import { tracksToPlugin, trackToPlugin } from '../../../../../shared/motion/track-commands.ts'
import { rejectCall, type ToolEnv } from '../../../agents/calls/tool-env.ts'
import { listCustomStyles } from '../../../timeline/animation-styles.ts'
import {
  removeTrack,
  runMotionCommand,
  setTrackKeyframes,
  timelineLayerOf,
  timelineOf,
  updateTimelineSettings,
} from '../../../timeline/layer-motion.ts'
import { listLayerStyles } from '../../../timeline/layer-styles.ts'
import {
  type Args,
  extendTimelineTo,
  motionWriterOf,
  optionalNumberArg,
  requestedOrSelectedTimeline,
  requestedTimeline,
  targetLayersFor,
  timelineSummary,
  toSeconds,
} from './timeline-args.ts'

/**
 * Sent along with the description. Rotation has the stored direction here, which is opposite to
 * that of animation scripts.
 */
const UNITS = 'seconds; opacity 0–1, rotation degrees (counter-clockwise +), scale multipliers, colours 0–1'

/**
 * Converts all times in a value from the engine to seconds. Properties such as `startUs` and `delayMs` become `start`
 * and `delay`.
 */
function convertTimesToSeconds(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(convertTimesToSeconds)
  if (!isObject(value)) return value
  const entries = Object.entries(value).map(([name, each]) => {
    // Splits off the unit: `startUs` gives `start` and `Us`. Names that don't match leave `stem`
    // undefined.
    const [, stem, unit] = /^(\w+)(Us|Ms)$/.exec(name) ?? []
    // Only numbers are converted and renamed: { startUs: 1500000, delayMs: 250 } becomes { start:
    // 1.5, delay: 0.25 }. Anything else keeps its name and is searched for nested times.
    return stem && typeof each === 'number'
      ? [stem, each / (unit === 'Us' ? 1_000_000 : 1000)]
      : [name, convertTimesToSeconds(each)]
  })
  return Object.fromEntries(entries)
}

/**
 * Returns the keyframes as they are played, with presets, styles and text staggers applied. Undefined if the engine
 * can't compute them.
 */
function resolvedKeyframesOf({ ed }: ToolEnv, rootId: string): unknown {
  // The resolved keyframes are an extra, so an error here must not keep get_motion from returning
  // the rest.
  try {
    return convertTimesToSeconds(ed.engine.motionResolved(rootId)) ?? undefined
  } catch {
    return undefined
  }
}

export function getMotionTool(env: ToolEnv, args: Args): ToolResult {
  // Without a nodeId the selection decides which timeline is read, so one of the two is required.
  if (args.nodeId == null && env.ed.selection.length === 0)
    rejectCall('Nothing is selected: pass a nodeId (the top-level frame, or any layer in it).')
  const model = requestedOrSelectedTimeline(env, args, 'get_motion')
  const layers = model.layers.map(({ node: id, name, instance, tracks, clips }) => {
    // Groups a layer's clips by the style they come from, since one style can have several clips:
    // clips a and b with the same style id give one entry with the animations [a, b]. Clips
    // without a style are left out of this list.
    const bindings = new Map<string, { id: string; style: string; animations: string[] }>()
    for (const { id: clip, style } of clips) {
      if (!style) continue
      const binding = bindings.get(style.id) ?? { id: style.id, style: style.key, animations: [] }
      binding.animations.push(clip)
      bindings.set(style.id, binding)
    }
    return {
      id,
      name,
      ...(instance && {
        instance: { offset: toSeconds(instance.offsetUs), duration: toSeconds(instance.durationUs) },
      }),
      manualKeyframeTracks: tracksToPlugin(tracks),
      animations: listLayerStyles(motionWriterOf(env), id),
      ...(bindings.size > 0 && { animationStyles: [...bindings.values()] }),
    }
  })
  // `startUs` is returned as `trimStart`, to keep it apart from `offset`.
  const audio = model.audio.map(
    ({ id, name, trackId: row, offsetUs, startUs, durationUs, volume, mute }) => ({
      id,
      name,
      row,
      offset: toSeconds(offsetUs),
      trimStart: toSeconds(startUs),
      duration: toSeconds(durationUs),
      volume,
      mute,
    }),
  )
  // Frame rates are rounded to three decimals, so 30000 / 1001 is shown as 29.97. The resolved
  // keyframes are computed only on request.
  return createTextResult({
    timeline: {
      ...timelineSummary(env, model.root),
      fps: Math.round(model.snappingFps * 1000) / 1000,
    },
    layers,
    audio,
    customAnimationStyles: listCustomStyles(env.ed).map(({ id, name, templates }) => ({
      id,
      name,
      entries: templates.map((entry) => ({ name: entry.name, props: entry.props })),
    })),
    units: UNITS,
    ...(args.resolved === true && { resolved: resolvedKeyframesOf(env, model.root) }),
  })
}

/**
 * Looks up the layer's current track for a field, or null if there is none. Fields are compared by
 * key, because two field objects for the same property aren't equal by identity.
 */
const trackOfField = (env: ToolEnv, layer: string, field: unknown) => {
  const key = keyframeFieldKey(parseKeyframeField(field))
  const track = timelineLayerOf(env, layer)?.tracks.find((each) => keyframeFieldKey(each.field) === key)
  return track ? trackToPlugin(track) : null
}

export function setKeyframesTool(env: ToolEnv, args: Args): ToolResult {
  const layers = targetLayersFor(env, args, 'set_keyframes')
  const { field, keyframes, merge, extendTimeline } = args
  // Used only in the reply. setTrackKeyframes receives the field as it was passed in.
  const parsed = parseKeyframeField(field)
  // Positions that aren't numbers count as 0 here, so they can't affect the latest time.
  const times = (Array.isArray(keyframes) ? keyframes : []).map((each: unknown) =>
    isObject(each) && typeof each.timelinePosition === 'number' ? each.timelinePosition : 0,
  )
  env.write(
    'Add keyframe',
    () => {
      for (const layer of layers)
        setTrackKeyframes(motionWriterOf(env), layer, field, keyframes, merge === true)
      // Extends the timeline unless this is turned off explicitly. For keyframes at 0.5 and 2
      // seconds the target is 2. The 0 covers an empty list, for which Math.max would return
      // -Infinity. The first layer is enough to find the timeline.
      if (extendTimeline !== false) extendTimelineTo(env, layers[0]!, Math.max(0, ...times))
    },
    layers,
  )
  // Must come after the write to return the new tracks.
  const tracks = Object.fromEntries(layers.map((layer) => [layer, trackOfField(env, layer, field)]))
  return {
    ...createTextResult({ field: parsed, tracks, timeline: timelineSummary(env, layers[0]!) }),
    touched: layers,
  }
}

export function removeKeyframesTool(env: ToolEnv, args: Args): ToolResult {
  const ids = Array.isArray(args.keyframeIds) ? args.keyframeIds.map(String) : []
  // Accepts a list or a single field, and a list takes precedence.
  const fields: unknown[] = Array.isArray(args.fields) ? args.fields : args.field == null ? [] : [args.field]
  if (ids.length === 0 && fields.length === 0)
    rejectCall(
      'remove_keyframes: give keyframeIds (get_motion lists them), or nodeIds with fields (whole tracks).',
    )
  // Keyframe ids need no layers, so target layers are looked up only for whole tracks. With ids
  // alone, `touched` stays empty.
  const layers = fields.length > 0 ? targetLayersFor(env, args, 'remove_keyframes') : []
  const removedTracks: string[] = []
  env.write(
    'Delete keyframes',
    () => {
      // Ids are deleted before tracks, so the check below sees what is left after that.
      if (ids.length > 0) runMotionCommand(env, 'MOTION_DELETE_KEYFRAMES', { ids })
      for (const layer of layers)
        for (const field of fields) {
          // Skips layers that don't have this track, so that the reply lists only tracks that were
          // there to remove.
          if (!trackOfField(env, layer, field)) continue
          removeTrack(motionWriterOf(env), layer, field)
          removedTracks.push(`${layer} ${typeof field === 'string' ? field : JSON.stringify(field)}`)
        }
    },
    layers,
  )
  return { ...createTextResult({ removedKeyframes: ids.length, removedTracks }), touched: layers }
}

export function setTimelineTool(env: ToolEnv, args: Args): ToolResult {
  const { root, audio } = requestedTimeline(env, args, 'set_timeline')
  const duration = optionalNumberArg(args.duration, 'duration')
  const fps = optionalNumberArg(args.fps, 'fps')
  // Accepts other spellings: `ping-pong` becomes PING_PONG. A missing value stays undefined, which
  // the check below needs.
  const playback = args.playback == null ? undefined : String(args.playback).toUpperCase().replace('-', '_')
  if (duration === undefined && fps === undefined && playback === undefined)
    rejectCall('set_timeline: give duration (seconds), playback (LOOP, ONCE, PING_PONG) and/or fps.')
  // Checked before the write, so a rejected call leaves the duration and the frame rate unchanged
  // too.
  if (playback === 'PING_PONG' && audio.length > 0)
    rejectCall("set_timeline: Ping-pong isn't available while the timeline has audio.")
  env.write('Change duration', () =>
    updateTimelineSettings(motionWriterOf(env), root, { duration, playback, fps }),
  )
  // The frame rate is read from the timeline after the change, not taken from the arguments, so
  // it's also there when only the duration was given.
  return createTextResult({
    timeline: { ...timelineSummary(env, root), fps: timelineOf(env, root)?.snappingFps },
  })
}
