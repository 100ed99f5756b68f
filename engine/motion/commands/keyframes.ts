/*
 * Turns requests to edit a layer's animation into writes on keyframe and track nodes. A command
 * declares the shape of its arguments, and its handler then resolves layers or keyframes, converts
 * times, values and easings, and writes through the `Write` that it is given. Adding and pasting
 * share `addKeyframes`, while combining and separating axes share `axisFieldsOf` and
 * `replaceTracks`. Tracks exist for the sake of their keyframes: the first keyframe brings the
 * track into being, and deleting the last one removes it. Retiming is the one command that works
 * from the times before the current undo step instead of the stored ones.
 */
import {
  list,
  members,
  microseconds,
  nullable,
  number,
  oneOf,
  optional,
  text,
} from '../../../src/shared/calls/arguments.ts'
import {
  KEYFRAME_FIELDS,
  type KeyframeField,
  keyframeFieldKey,
} from '../../../src/shared/motion/keyframe-fields.ts'
import {
  applyTimeChange,
  combineAxisKeyframes,
  separateAxisKeyframes,
  type TimeChange,
} from '../../../src/shared/motion/keyframe-times.ts'
import {
  keyframeValueToData,
  readKeyframeField as storedField,
} from '../../../src/shared/motion/timeline-records.ts'
import { assertTrackAllowed } from '../../../src/shared/motion/track-commands.ts'
import type { TrackKeyframe, XY } from '../../../src/shared/motion/track-value.ts'
import type { DocNode } from '../../doc/node.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Write } from '../../steps/write.ts'
import { type AnimatableLayer, isInsideInstance, trackNodesOf } from '../animatable-layer.ts'
import {
  easingFields,
  findTrack,
  findTrackNode,
  pathHandleFields,
  setKeyframe,
  writeMotionFields,
} from '../keyframes.ts'
import {
  defineMotionCommand,
  EASING,
  FIELD,
  ids,
  layers,
  readEasingArgument,
  readFieldArgument,
  readValueArgument,
  refuseArguments,
  requireAnimatableLayers,
  requireKeyframeLayers,
  requireMotionNodes,
  roundedTimeUs,
  timeUs,
  VALUE,
} from './arguments.ts'

const propertyField = (name: string): KeyframeField => ({ type: 'PROPERTY', name })

/** Whether a new track for this field can be added to the layer, next to the tracks that it already has. */
function canAddTrack(layer: AnimatableLayer, field: KeyframeField): boolean {
  // Holds the keys of the fields that already have a track. A track whose binding can't be read
  // adds nothing, because `flatMap` drops the empty array.
  const present = new Set(
    trackNodesOf(layer).flatMap((track) => {
      const own = storedField(track.rec.keyframeBindingLocation)
      return own ? keyframeFieldKey(own) : []
    }),
  )
  // `assertTrackAllowed` objects by throwing, and any error from it counts as a plain no. A layer
  // inside an instance is represented by its `node` here, while other layers are passed as they
  // are.
  try {
    assertTrackAllowed(isInsideInstance(layer) ? layer.node : layer, present, field)
    return true
  } catch {
    return false
  }
}

/**
 * Puts the same keyframes on several layers and returns the ids of those that were set. Arguments
 * are converted once, before the first write. A layer that can't have the field is skipped without
 * an error, so 2 suitable layers and 1 unsuitable one with 3 keyframes give at most 6 ids. Callers
 * must treat an empty result as "nothing was done".
 */
function addKeyframes(
  engine: EngineInstance,
  write: Write,
  layers: readonly AnimatableLayer[],
  field: KeyframeField,
  keyframes: readonly { timeUs: number; value?: unknown; easing?: unknown }[],
): string[] {
  const given = keyframes.map(({ timeUs, value, easing }) => ({
    timeUs: roundedTimeUs(timeUs),
    value: readValueArgument(field, value),
    easing: readEasingArgument(engine, easing),
  }))
  return layers.flatMap((layer) =>
    canAddTrack(layer, field) ? given.flatMap((key) => setKeyframe(write, layer, field, key)?.key ?? []) : [],
  )
}

function deleteKeyframes(write: Write, keyframes: readonly DocNode[]) {
  // The parents are gathered while the keyframes are still attached, and the set keeps a shared
  // track from being removed twice. Emptiness is tested after all removals: a track with 3
  // keyframes stays if 2 are deleted and goes if all 3 are.
  const tracks = new Set(keyframes.map(({ parent }) => parent))
  for (const key of keyframes) write.remove(key)
  for (const track of tracks) if (track && !track.motion.length) write.remove(track)
}

/**
 * A handle argument has three states that must stay distinct: left out, null, and a pair of
 * numbers.
 */
const HANDLE = optional(nullable(list(number(), '[x, y]')))
const parseHandle = (it: EngineInstance, value: readonly number[] | null): XY | null => {
  if (value === null) return null
  // The list type doesn't fix a length, so fewer than two numbers are refused here, and numbers
  // after the second are ignored.
  const [x, y] = value
  return x !== undefined && y !== undefined ? [x, y] : refuseArguments(it, 'a handle is [x, y] or null')
}

/**
 * Returns the value that a time field had before the current undo step. While the user drags, each new time is computed
 * from this value, because the stored one has already been changed by the drag.
 */
const timeBeforeStep = (
  { doc }: Write,
  node: DocNode,
  field: 'keyframeTimeUs' | 'timelineOffset' | 'timelineDuration',
) => {
  // The `in` test matters: a field that was recorded as undefined before the step counts as 0, and
  // doesn't fall back to the value written since. The stored value is used only when the trace has
  // no entry for the field.
  const before = doc.trace?.get(node)?.before
  return Number((before && field in before ? before[field] : node.rec[field]) ?? 0n)
}

const COPIED_TRACK = {
  field: FIELD,
  keyframes: list(
    members({
      dtUs: microseconds('microseconds after the first'),
      value: optional(VALUE),
      easing: optional(EASING),
    }),
  ),
}
const AXIS_ARGUMENTS = { node: text(), kind: oneOf('POSITION', 'SCALE') }

export const keyCommands = {
  MOTION_ADD_KEYFRAME: defineMotionCommand(
    'Add keyframe',
    { nodes: optional(layers), field: FIELD, timeUs, value: optional(VALUE), easing: optional(EASING) },
    // Creates the field's track if it is missing. Without a value, the keyframe gets the value that the field has at
    // that time, so nothing moves.
    (it, args, write) => {
      const field = readFieldArgument(args.field)
      // `args` itself serves as the single keyframe, since it has `timeUs`, `value` and `easing`.
      // Without `nodes`, the command works on the selection.
      const made = addKeyframes(it, write, requireKeyframeLayers(it, args.nodes ?? it.selection), field, [
        args,
      ])
      // Refuses only if no layer took the keyframe. With a mixed selection, the unsuitable layers
      // are passed over silently.
      if (!made.length) it.refuse({ code: 'not-animatable', name: keyframeFieldKey(field) })
      return made
    },
  ),
  MOTION_SET_KEYFRAMES: defineMotionCommand(
    'Edit keyframe',
    {
      edits: list(
        members({
          id: text(),
          timeUs: optional(timeUs),
          value: optional(VALUE),
          easing: optional(EASING),
        }),
      ),
    },
    (it, { edits }, write) => {
      // If two edits name the same keyframe, the later one replaces the earlier one whole; their
      // fields aren't merged.
      const given = new Map(edits.map((edit) => [edit.id, edit]))
      for (const key of requireMotionNodes(it, [...given.keys()], 'KEYFRAME')) {
        const { timeUs, value, easing } = given.get(key.key)!
        // The keyframe doesn't say what it animates. Its parent track does, and the value can be
        // neither read nor stored without that field.
        const field = storedField(key.parent?.rec.keyframeBindingLocation)
        const easingRef = readEasingArgument(it, easing)
        // Spreading false or undefined adds no property, so what an edit leaves out stays
        // untouched. A null value counts as left out, and a value is also passed over when the
        // track's field can't be read.
        writeMotionFields(write, key, {
          ...(timeUs !== undefined && { keyframeTimeUs: BigInt(roundedTimeUs(timeUs)) }),
          ...(value != null &&
            field && { keyframeValue: keyframeValueToData(field, readValueArgument(field, value)!) }),
          ...(easingRef && easingFields(key.rec, easingRef)),
        })
      }
    },
  ),
  MOTION_DELETE_KEYFRAMES: defineMotionCommand('Delete keyframes', { ids }, (it, { ids }, write) =>
    deleteKeyframes(write, requireMotionNodes(it, ids, 'KEYFRAME')),
  ),
  MOTION_DELETE_TRACKS: defineMotionCommand(
    'Delete animation',
    { node: text(), fields: list(FIELD) },
    (it, { node, fields }, write) => {
      const [layer] = requireKeyframeLayers(it, [node])
      for (const field of fields) {
        const track = findTrackNode(layer!, readFieldArgument(field))
        // A field without a track is skipped, so deleting an animation that isn't there is no
        // error.
        if (track) write.remove(track)
      }
    },
  ),
  MOTION_PASTE_KEYFRAMES: defineMotionCommand(
    'Paste keyframes',
    { nodes: layers, atUs: timeUs, clipboard: members({ tracks: list(members(COPIED_TRACK)) }) },
    (it, { nodes, atUs, clipboard }, write) => {
      const layers = requireKeyframeLayers(it, nodes)
      const at = roundedTimeUs(atUs)
      const made = clipboard.tracks.flatMap(({ field, keyframes }) => {
        // Copied times are relative, and all tracks share one `at`, which keeps their spacing.
        // With `at` 2000000, keyframes at `dtUs` 0 and 500000 land on 2000000 and 2500000.
        const keys = keyframes.map(({ dtUs, ...key }) => ({ ...key, timeUs: at + dtUs }))
        return addKeyframes(it, write, layers, readFieldArgument(field), keys)
      })
      if (!made.length) it.refuse({ code: 'not-animatable' })
      return made
    },
  ),
  MOTION_SET_EASING: defineMotionCommand(
    'Change easing',
    { ids, easing: EASING },
    (it, { ids, easing }, write) => {
      // Settled before the loop, so a missing easing is refused before any keyframe is written.
      const wanted = readEasingArgument(it, easing) ?? refuseArguments(it, 'easing is missing')
      for (const key of requireMotionNodes(it, ids, 'KEYFRAME'))
        writeMotionFields(write, key, easingFields(key.rec, wanted))
    },
  ),
  MOTION_SET_PATH_HANDLES: defineMotionCommand(
    'Motion path',
    { id: text(), in: HANDLE, out: HANDLE },
    (it, args, write) => {
      const [key] = requireMotionNodes(it, [args.id], 'KEYFRAME')
      const { p1x = 0, p1y = 0, p2x = 0, p2y = 0 } = key!.rec.motionPathBezierHandles ?? {}
      // A side that is left out keeps its stored numbers, and null is passed on as null. With (0,
      // 0) and (10, 5) stored, giving only `in` as [-4, 0] results in [-4, 0] and [10, 5].
      const handles = {
        in: args.in === undefined ? ([p1x, p1y] as const) : parseHandle(it, args.in),
        out: args.out === undefined ? ([p2x, p2y] as const) : parseHandle(it, args.out),
      }
      writeMotionFields(write, key!, { motionPathBezierHandles: pathHandleFields(handles) })
    },
  ),
  MOTION_SET_ANCHOR: defineMotionCommand(
    'Transform origin',
    { nodes: layers, x: number('percent'), y: number('percent') },
    (it, { nodes, x, y }, write) => {
      const origin = { x: { value: x, units: 'PERCENT' }, y: { value: y, units: 'PERCENT' } }
      for (const layer of requireAnimatableLayers(it, nodes))
        writeMotionFields(write, layer, { motionTransformOrigin: origin })
    },
  ),
  MOTION_RETIME_LAYER: defineMotionCommand(
    'Retime layer',
    {
      node: text(),
      deltaUs: optional(microseconds('microseconds from where all was when the step began')),
      scale: optional(members({ factor: number(), pivotUs: timeUs })),
    },
    (it, { node, deltaUs, scale }, write) => {
      const [layer] = requireKeyframeLayers(it, [node])
      // `deltaUs` wins if both are given. A factor of 0 is accepted, but a negative one is
      // refused, as is a call with neither argument.
      const change: TimeChange =
        deltaUs !== undefined
          ? { deltaUs }
          : scale && scale.factor >= 0
            ? { scale }
            : refuseArguments(it, 'deltaUs, or scale {factor, pivotUs}')
      // Times come from before the step, so repeated calls in one drag don't add up: a delta of
      // 100000 followed by one of 250000 moves a keyframe by 250000 in total, not 350000.
      for (const track of trackNodesOf(layer!))
        for (const key of track.motion)
          writeMotionFields(write, key, {
            keyframeTimeUs: BigInt(applyTimeChange(timeBeforeStep(write, key, 'keyframeTimeUs'), change)),
          })
      // Preset clips are moved along with the keyframes, so that the layer's animation stays in
      // step. A layer inside an instance has none handled here.
      for (const clip of isInsideInstance(layer!) ? [] : layer!.motion) {
        if (clip.type !== 'ANIMATION_PRESET_INSTANCE') continue
        const start = timeBeforeStep(write, clip, 'timelineOffset')
        const length = timeBeforeStep(write, clip, 'timelineDuration')
        const factor = 'scale' in change ? change.scale.factor : 1
        // Scaling changes a clip's length, and shifting keeps it. Half of 800000 is 400000, while
        // a factor of 0 would give 0 and is raised to 1 microsecond. `BigInt` throws on fractions,
        // hence the rounding.
        writeMotionFields(write, clip, {
          timelineOffset: BigInt(applyTimeChange(start, change)),
          timelineDuration: BigInt(Math.max(1, Math.round(length * factor))),
        })
      }
    },
  ),
  MOTION_COMBINE_TRACKS: defineMotionCommand(
    'Combine tracks',
    AXIS_ARGUMENTS,
    (it, { node, kind }, write) => {
      const [layer] = requireKeyframeLayers(it, [node])
      const { x, y, both, absent } = axisFieldsOf(kind)
      const [across, down] = [findTrack(layer!, x), findTrack(layer!, y)]
      if (!across && !down) it.refuse({ code: 'nothing-to-apply' })
      // One axis may have no track. It then counts as an empty list, and `absent` is handed over
      // as the value for it.
      const keys = combineAxisKeyframes(across?.keyframes ?? [], down?.keyframes ?? [], absent)
      replaceTracks(write, layer!, [x, y], [[both, keys]])
    },
  ),
  MOTION_SPLIT_TRACKS: defineMotionCommand('Separate tracks', AXIS_ARGUMENTS, (it, { node, kind }, write) => {
    const [layer] = requireKeyframeLayers(it, [node])
    const { x, y, both } = axisFieldsOf(kind)
    const track = findTrack(layer!, both) ?? it.refuse({ code: 'nothing-to-apply' })
    const apart = separateAxisKeyframes(track.keyframes)
    replaceTracks(
      write,
      layer!,
      [both],
      [
        [x, apart.x],
        [y, apart.y],
      ],
    )
  }),
}

function axisFieldsOf(kind: 'POSITION' | 'SCALE') {
  const name = kind === 'POSITION' ? 'TRANSLATION' : 'SCALE'
  const [x, y, both] = ['X', 'Y', 'XY'].map((axis) => propertyField(`${name}_${axis}`)) as [
    KeyframeField,
    KeyframeField,
    KeyframeField,
  ]
  // The neutral value of an axis without a track: 0 for an additive field, otherwise 1. Only the X
  // field is looked up, so X and Y must be of the same kind.
  return { x, y, both, absent: KEYFRAME_FIELDS[`${name}_X`]!.kind === 'additive' ? 0 : 1 }
}

/**
 * Removes the old tracks, then builds the new ones key by key. The new keyframes must be computed
 * before the call, since they derive from the tracks that are removed here. A new track with an
 * empty list is never created.
 */
function replaceTracks(
  write: Write,
  layer: AnimatableLayer,
  oldFields: readonly KeyframeField[],
  newTracks: readonly (readonly [KeyframeField, readonly TrackKeyframe[]])[],
) {
  for (const field of oldFields) {
    const track = findTrackNode(layer, field)
    if (track) write.remove(track)
  }
  for (const [field, keys] of newTracks) for (const key of keys) setKeyframe(write, layer, field, key)
}
