/*
 * Implements the keyframe commands of the motion engine as a table from command name to handler.
 * Handlers first resolve ids to layers or keyframe nodes and parse raw arguments with the readers
 * from `given.ts`, then write through `setMotion`, `putKey` or `write.remove`. Keyframes are
 * children of a track, and the track's binding tells which field their values belong to, so
 * editing a value goes through the parent. `MOTION_RETIME_LAYER` depends on the undo trace: it
 * recomputes times from the start of the step, which makes repeated calls within a step replace
 * one another.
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
} from '../../../src/shared/calls/args.ts'
import { KEYFRAME_FIELDS, type KeyframeField, keyframeFieldKey } from '../../../src/shared/motion/fields.ts'
import { assertTrackAllowed } from '../../../src/shared/motion/manual.ts'
import {
  applyTimeChange,
  combineAxisKeyframes,
  separateAxisKeyframes,
  type TimeChange,
} from '../../../src/shared/motion/play.ts'
import {
  keyframeValueToRecord,
  readKeyframeField as storedField,
} from '../../../src/shared/motion/records.ts'
import type { TrackKeyframe, XY } from '../../../src/shared/motion/tracks.ts'
import type { DocNode } from '../../doc/node.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Write } from '../../steps/write.ts'
import { easingFields, handleFields, putKey, setMotion, trackNode, trackOfField } from '../keys.ts'
import { isInside, type Moving, trackNodes } from '../moving.ts'
import {
  animatedLayers,
  EASING,
  easingOf,
  FIELD,
  fieldOf,
  ids,
  layers,
  motionCommand,
  motionNodes,
  movingLayers,
  timeFrom,
  timeUs,
  VALUE,
  valueOf,
  wrong,
} from './given.ts'

const propertyField = (name: string): KeyframeField => ({ type: 'PROPERTY', name })

/** Whether the layer can get a track for this field, in addition to the tracks that it has. */
function canAddTrack(layer: Moving, field: KeyframeField): boolean {
  // Collects which fields are taken, as comparable keys. Tracks with an unreadable binding are
  // left out of the set.
  const present = new Set(
    trackNodes(layer).flatMap((track) => {
      const own = storedField(track.rec.keyframeBindingLocation)
      return own ? keyframeFieldKey(own) : []
    }),
  )
  // The check answers by throwing, and this turns the answer into a boolean, so one unsuitable
  // layer doesn't stop the others in `addKeyframes`.
  try {
    assertTrackAllowed(isInside(layer) ? layer.node : layer, present, field)
    return true
  } catch {
    return false
  }
}

function addKeyframes(
  it: EngineInstance,
  write: Write,
  layers: readonly Moving[],
  field: KeyframeField,
  keys: readonly { timeUs: number; value?: unknown; easing?: unknown }[],
): string[] {
  // Parsed once for all layers, ahead of any write. Each layer then receives the same times,
  // values and easings.
  const given = keys.map(({ timeUs, value, easing }) => ({
    timeUs: timeFrom(timeUs),
    value: valueOf(field, value),
    easing: easingOf(it, easing),
  }))
  // The result holds ids only for keyframes that `putKey` returned. It is empty if no layer
  // accepts the field, which the add and paste commands rely on for their refusal.
  return layers.flatMap((layer) =>
    canAddTrack(layer, field) ? given.flatMap((key) => putKey(write, layer, field, key)?.key ?? []) : [],
  )
}

function deleteKeyframes(write: Write, keys: readonly DocNode[]) {
  // Remembers the tracks before their keyframes go. A track is removed only if it has nothing left
  // after the whole batch, so deleting 1 of 2 keyframes leaves it in place.
  const tracks = new Set(keys.map(({ parent }) => parent))
  for (const key of keys) write.remove(key)
  for (const track of tracks) if (track && !track.motion.length) write.remove(track)
}

/**
 * Leaving a handle out and passing null mean different things to `MOTION_SET_PATH_HANDLES`, so
 * both have to get through the argument check.
 */
const HANDLE = optional(nullable(list(number(), '[x, y]')))
const parseHandle = (it: EngineInstance, value: readonly number[] | null): XY | null => {
  if (value === null) return null
  const [x, y] = value
  // Compares with undefined because 0 is a valid coordinate; a truth test would reject [0, 5].
  return x !== undefined && y !== undefined ? [x, y] : wrong(it, 'a handle is [x, y] or null')
}

/**
 * Returns a time field as it was before the current undo step. A drag changes times relative to these values, since its
 * keyframes may already have moved past others.
 */
const timeBeforeStep = (
  { doc }: Write,
  node: DocNode,
  field: 'keyframeTimeUs' | 'timelineOffset' | 'timelineDuration',
) => {
  // `before` may hold the field with the value undefined, meaning that it wasn't set when the step
  // began. The `in` test picks that up and yields 0, where a plain `??` chain would return the
  // changed value.
  const before = doc.trace?.get(node)?.before
  return Number((before && field in before ? before[field] : node.rec[field]) ?? 0n)
}

/**
 * Times in the clipboard count from a common start instead of the timeline's zero, so a copy can
 * be placed at any time.
 */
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
  MOTION_ADD_KEYFRAME: motionCommand(
    'Add keyframe',
    { nodes: optional(layers), field: FIELD, timeUs, value: optional(VALUE), easing: optional(EASING) },
    // Creates the field's track if it is missing. Without a value, the keyframe gets the value that the field has at
    // that time, so nothing moves.
    (it, args, write) => {
      const field = fieldOf(args.field)
      // Passes the whole argument object as a list of one keyframe. The selection stands in for
      // `nodes` when they are left out.
      const made = addKeyframes(it, write, movingLayers(it, args.nodes ?? it.selection), field, [args])
      if (!made.length) it.refuse({ code: 'not-animatable', name: keyframeFieldKey(field) })
      return made
    },
  ),
  MOTION_SET_KEYFRAMES: motionCommand(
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
      // Keyed by id, so each keyframe is written once. For a repeated id the last edit counts, and
      // the fields of the earlier one are lost.
      const given = new Map(edits.map((edit) => [edit.id, edit]))
      for (const key of motionNodes(it, [...given.keys()], 'KEYFRAME')) {
        // The assertion holds because the nodes were asked for by the keys of this very map.
        const { timeUs, value, easing } = given.get(key.key)!
        const field = storedField(key.parent?.rec.keyframeBindingLocation)
        const easingRef = easingOf(it, easing)
        // Builds a patch of just the given properties. An edit with only `timeUs` leaves value and
        // easing alone, and a null value changes nothing.
        setMotion(write, key, {
          ...(timeUs !== undefined && { keyframeTimeUs: BigInt(timeFrom(timeUs)) }),
          ...(value != null &&
            field && { keyframeValue: keyframeValueToRecord(field, valueOf(field, value)!) }),
          ...(easingRef && easingFields(key.rec, easingRef)),
        })
      }
    },
  ),
  MOTION_DELETE_KEYFRAMES: motionCommand('Delete keyframes', { ids }, (it, { ids }, write) =>
    deleteKeyframes(write, motionNodes(it, ids, 'KEYFRAME')),
  ),
  MOTION_DELETE_TRACKS: motionCommand(
    'Delete animation',
    { node: text(), fields: list(FIELD) },
    (it, { node, fields }, write) => {
      const [layer] = movingLayers(it, [node])
      for (const field of fields) {
        const track = trackNode(layer!, fieldOf(field))
        // Fields that have no track are ignored, so the list may name more fields than are
        // animated.
        if (track) write.remove(track)
      }
    },
  ),
  MOTION_PASTE_KEYFRAMES: motionCommand(
    'Paste keyframes',
    { nodes: layers, atUs: timeUs, clipboard: members({ tracks: list(members(COPIED_TRACK)) }) },
    (it, { nodes, atUs, clipboard }, write) => {
      const layers = movingLayers(it, nodes)
      const at = timeFrom(atUs)
      const made = clipboard.tracks.flatMap(({ field, keyframes }) => {
        // Moves a copied keyframe to its place: `at` 1500000 and `dtUs` 250000 give 1750000.
        // `dtUs` is taken out, and value and easing pass through unchanged.
        const keys = keyframes.map(({ dtUs, ...key }) => ({ ...key, timeUs: at + dtUs }))
        return addKeyframes(it, write, layers, fieldOf(field), keys)
      })
      // A paste succeeds if at least one keyframe landed on one layer. Tracks that don't suit a
      // layer are dropped for that layer.
      if (!made.length) it.refuse({ code: 'not-animatable' })
      return made
    },
  ),
  MOTION_SET_EASING: motionCommand('Change easing', { ids, easing: EASING }, (it, { ids, easing }, write) => {
    const wanted = easingOf(it, easing) ?? wrong(it, 'easing is missing')
    // The fields are worked out per keyframe, because `easingFields` takes the keyframe's own
    // record into account.
    for (const key of motionNodes(it, ids, 'KEYFRAME')) setMotion(write, key, easingFields(key.rec, wanted))
  }),
  MOTION_SET_PATH_HANDLES: motionCommand(
    'Motion path',
    { id: text(), in: HANDLE, out: HANDLE },
    (it, args, write) => {
      const [key] = motionNodes(it, [args.id], 'KEYFRAME')
      // Missing handles read as 0, so a keyframe without any can be given one side alone. `p1` is
      // the incoming side and `p2` the outgoing one.
      const { p1x = 0, p1y = 0, p2x = 0, p2y = 0 } = key!.rec.motionPathBezierHandles ?? {}
      const handles = {
        in: args.in === undefined ? ([p1x, p1y] as const) : parseHandle(it, args.in),
        out: args.out === undefined ? ([p2x, p2y] as const) : parseHandle(it, args.out),
      }
      setMotion(write, key!, { motionPathBezierHandles: handleFields(handles) })
    },
  ),
  MOTION_SET_ANCHOR: motionCommand(
    'Transform origin',
    { nodes: layers, x: number('percent'), y: number('percent') },
    (it, { nodes, x, y }, write) => {
      const origin = { x: { value: x, units: 'PERCENT' }, y: { value: y, units: 'PERCENT' } }
      for (const layer of animatedLayers(it, nodes))
        setMotion(write, layer, { motionTransformOrigin: origin })
    },
  ),
  MOTION_RETIME_LAYER: motionCommand(
    'Retime layer',
    {
      node: text(),
      deltaUs: optional(microseconds('microseconds from where all was when the step began')),
      scale: optional(members({ factor: number(), pivotUs: timeUs })),
    },
    (it, { node, deltaUs, scale }, write) => {
      const [layer] = movingLayers(it, [node])
      // The order of the tests sets the priority: a delta hides a scale. `scale.factor >= 0` is
      // also false for NaN, which is therefore refused too.
      const change: TimeChange =
        deltaUs !== undefined
          ? { deltaUs }
          : scale && scale.factor >= 0
            ? { scale }
            : wrong(it, 'deltaUs, or scale {factor, pivotUs}')
      // Starts from the time before the step. If a drag has already moved a keyframe from 1000000
      // to 1200000, a delta of 300000 puts it at 1300000, not 1500000.
      for (const track of trackNodes(layer!))
        for (const key of track.motion)
          setMotion(write, key, {
            keyframeTimeUs: BigInt(applyTimeChange(timeBeforeStep(write, key, 'keyframeTimeUs'), change)),
          })
      // Other children of the layer, tracks among them, are passed over by the type test; the
      // tracks' keyframes were handled above.
      for (const clip of isInside(layer!) ? [] : layer!.motion) {
        if (clip.type !== 'ANIMATION_PRESET_INSTANCE') continue
        const start = timeBeforeStep(write, clip, 'timelineOffset')
        const length = timeBeforeStep(write, clip, 'timelineDuration')
        const factor = 'scale' in change ? change.scale.factor : 1
        // The start follows the same change as the keyframes, but the length is only multiplied,
        // since a pivot has no bearing on it. The lower limit of 1 keeps a clip from shrinking to
        // nothing at factor 0.
        setMotion(write, clip, {
          timelineOffset: BigInt(applyTimeChange(start, change)),
          timelineDuration: BigInt(Math.max(1, Math.round(length * factor))),
        })
      }
    },
  ),
  MOTION_COMBINE_TRACKS: motionCommand('Combine tracks', AXIS_ARGUMENTS, (it, { node, kind }, write) => {
    const [layer] = movingLayers(it, [node])
    const { x, y, both, absent } = axisFieldsOf(kind)
    const [across, down] = [trackOfField(layer!, x), trackOfField(layer!, y)]
    // One axis is enough to combine. The command refuses only if both tracks are missing.
    if (!across && !down) it.refuse({ code: 'nothing-to-apply' })
    const keys = combineAxisKeyframes(across?.keyframes ?? [], down?.keyframes ?? [], absent)
    replaceTracks(write, layer!, [x, y], [[both, keys]])
  }),
  MOTION_SPLIT_TRACKS: motionCommand('Separate tracks', AXIS_ARGUMENTS, (it, { node, kind }, write) => {
    const [layer] = movingLayers(it, [node])
    const { x, y, both } = axisFieldsOf(kind)
    const track = trackOfField(layer!, both) ?? it.refuse({ code: 'nothing-to-apply' })
    // Works on the keyframes of the combined track, which has to be read before `replaceTracks`
    // removes it.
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

/**
 * For POSITION the names are TRANSLATION_X, TRANSLATION_Y and TRANSLATION_XY; for SCALE they start
 * with SCALE. The table must have an entry for the X name, or reading `kind` fails.
 */
function axisFieldsOf(kind: 'POSITION' | 'SCALE') {
  const name = kind === 'POSITION' ? 'TRANSLATION' : 'SCALE'
  const [x, y, both] = ['X', 'Y', 'XY'].map((axis) => propertyField(`${name}_${axis}`)) as [
    KeyframeField,
    KeyframeField,
    KeyframeField,
  ]
  return { x, y, both, absent: KEYFRAME_FIELDS[`${name}_X`]!.kind === 'additive' ? 0 : 1 }
}

function replaceTracks(
  write: Write,
  layer: Moving,
  old: readonly KeyframeField[],
  fresh: readonly (readonly [KeyframeField, readonly TrackKeyframe[]])[],
) {
  // Removal comes first, so that the layer no longer has the old axis tracks when the new ones are
  // put in. An old field without a track is skipped.
  for (const field of old) {
    const track = trackNode(layer, field)
    if (track) write.remove(track)
  }
  for (const [field, keys] of fresh) for (const key of keys) putKey(write, layer, field, key)
}
