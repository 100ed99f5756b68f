import { isObject } from '../../../src/shared/json.ts'
import { fieldKey, KEYFRAME_FIELDS, type KeyframeField } from '../../../src/shared/motion/fields.ts'
import { checkTrack } from '../../../src/shared/motion/manual.ts'
import { combinedKeys, type Retiming, retimed, separatedKeys } from '../../../src/shared/motion/play.ts'
import { dataOf, fieldOf as storedField } from '../../../src/shared/motion/records.ts'
import type { Key, Pair } from '../../../src/shared/motion/tracks.ts'
import type { DocNode } from '../../doc/node.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Write } from '../../steps/write.ts'
import { easingFields, handleFields, putKey, setMotion, trackNode, trackOfField } from '../keys.ts'
import { isInside, type Moving, trackNodes } from '../moving.ts'
import {
  animatedLayers,
  easingOf,
  fieldOf,
  type Given,
  idsIn,
  listOf,
  motionCommand,
  motionNodes,
  movingLayers,
  timeOf,
  valueOf,
  wrong,
} from './given.ts'

const property = (name: string): KeyframeField => ({ type: 'PROPERTY', name })

/** Whether a layer may get a track of a field beside those it has. */
function takes(layer: Moving, field: KeyframeField): boolean {
  const present = new Set(
    trackNodes(layer).flatMap((track) => {
      const own = storedField(track.rec.keyframeBindingLocation)
      return own ? fieldKey(own) : []
    }),
  )
  try {
    checkTrack(isInside(layer) ? layer.node : layer, present, field)
    return true
  } catch {
    return false
  }
}

function addKeys(
  it: EngineInstance,
  write: Write,
  layers: readonly Moving[],
  field: KeyframeField,
  keys: readonly Given[],
  at = 0,
): string[] {
  const given = keys.map(({ timeUs, dtUs, value, easing }) => ({
    timeUs: timeOf(it, Number(timeUs ?? dtUs) + at, 'timeUs'),
    value: valueOf(field, value),
    easing: easingOf(it, easing),
  }))
  return layers.flatMap((layer) =>
    takes(layer, field) ? given.flatMap((key) => putKey(write, layer, field, key)?.key ?? []) : [],
  )
}

function dropKeys(write: Write, keys: readonly DocNode[]) {
  const tracks = new Set(keys.map(({ parent }) => parent))
  for (const key of keys) write.remove(key)
  for (const track of tracks) if (track && !track.motion.length) write.remove(track)
}

const pair = (it: EngineInstance, value: unknown): Pair | null => {
  if (value === null) return null
  const [x, y] = listOf(value)
  return typeof x === 'number' && typeof y === 'number' ? [x, y] : wrong(it, 'a handle is [x, y] or null')
}

/** Keys may pass others while a step is open. Changes reckon from where they were when it began. */
const atPress = (
  { doc }: Write,
  node: DocNode,
  field: 'keyframeTimeUs' | 'timelineOffset' | 'timelineDuration',
) => {
  const before = doc.trace?.get(node)?.before
  return Number((before && field in before ? before[field] : node.rec[field]) ?? 0n)
}

export const keyCommands = {
  MOTION_ADD_KEYFRAME: motionCommand(
    'Add keyframe',
    '{nodes?, field, timeUs, value?, easing?}: makes the track; without a value nothing moves',
    (it, args, write) => {
      const layers = movingLayers(it, args.nodes === undefined ? it.selection : idsIn(args.nodes))
      const field = fieldOf(args.field)
      const made = addKeys(it, write, layers, field, [args])
      if (!made.length) it.refuse({ code: 'not-animatable', name: fieldKey(field) })
      return made
    },
  ),
  MOTION_SET_KEYFRAMES: motionCommand(
    'Edit keyframe',
    '{edits: [{id, timeUs?, value?, easing?}]}',
    (it, { edits }, write) => {
      const given = new Map(
        listOf(edits).flatMap((edit) => (isObject(edit) ? [[String(edit.id), edit]] : [])),
      )
      for (const key of motionNodes(it, [...given.keys()], 'KEYFRAME')) {
        const { timeUs, value, easing } = given.get(key.key)!
        const field = storedField(key.parent?.rec.keyframeBindingLocation)
        const easingRef = easingOf(it, easing)
        setMotion(write, key, {
          ...(timeUs !== undefined && { keyframeTimeUs: BigInt(timeOf(it, timeUs, 'timeUs')) }),
          ...(value != null && field && { keyframeValue: dataOf(field, valueOf(field, value)!) }),
          ...(easingRef && easingFields(key.rec, easingRef)),
        })
      }
    },
  ),
  MOTION_DELETE_KEYFRAMES: motionCommand('Delete keyframes', '{ids}', (it, { ids }, write) =>
    dropKeys(write, motionNodes(it, idsIn(ids), 'KEYFRAME')),
  ),
  MOTION_DELETE_TRACKS: motionCommand('Delete animation', '{node, fields}', (it, { node, fields }, write) => {
    const [layer] = movingLayers(it, [String(node)])
    for (const field of listOf(fields)) {
      const track = trackNode(layer!, fieldOf(field))
      if (track) write.remove(track)
    }
  }),
  MOTION_PASTE_KEYFRAMES: motionCommand(
    'Paste keyframes',
    '{nodes, atUs, clipboard: {tracks: [{field, keyframes: [{dtUs, value, easing}]}]}}',
    (it, { nodes, atUs, clipboard }, write) => {
      const layers = movingLayers(it, idsIn(nodes))
      const at = timeOf(it, atUs, 'atUs')
      const tracks = listOf(isObject(clipboard) ? clipboard.tracks : null).filter(isObject)
      const made = tracks.flatMap(({ field, keyframes }) =>
        addKeys(it, write, layers, fieldOf(field), listOf(keyframes).filter(isObject), at),
      )
      if (!made.length) it.refuse({ code: 'not-animatable' })
      return made
    },
  ),
  MOTION_SET_EASING: motionCommand('Change easing', '{ids, easing}', (it, { ids, easing }, write) => {
    const wanted = easingOf(it, easing) ?? wrong(it, 'easing is missing')
    for (const key of motionNodes(it, idsIn(ids), 'KEYFRAME'))
      setMotion(write, key, easingFields(key.rec, wanted))
  }),
  MOTION_SET_PATH_HANDLES: motionCommand('Motion path', '{id, in?, out?}', (it, args, write) => {
    const [key] = motionNodes(it, [String(args.id)], 'KEYFRAME')
    const { p1x = 0, p1y = 0, p2x = 0, p2y = 0 } = key!.rec.motionPathBezierHandles ?? {}
    const handles = {
      in: args.in === undefined ? ([p1x, p1y] as const) : pair(it, args.in),
      out: args.out === undefined ? ([p2x, p2y] as const) : pair(it, args.out),
    }
    setMotion(write, key!, { motionPathBezierHandles: handleFields(handles) })
  }),
  MOTION_SET_ANCHOR: motionCommand('Transform origin', '{nodes, x, y}: percent', (it, args, write) => {
    const { x, y } = args
    if (typeof x !== 'number' || typeof y !== 'number') wrong(it, 'x and y are percents')
    const origin = { x: { value: x, units: 'PERCENT' }, y: { value: y, units: 'PERCENT' } }
    for (const layer of animatedLayers(it, idsIn(args.nodes)))
      setMotion(write, layer, { motionTransformOrigin: origin })
  }),
  MOTION_RETIME_LAYER: motionCommand(
    'Retime layer',
    '{node, deltaUs?, scale?: {factor, pivotUs}}: all from where it was when the step began',
    (it, { node, deltaUs, scale }, write) => {
      const [layer] = movingLayers(it, [String(node)])
      const change = retiming(it, deltaUs, scale)
      for (const track of trackNodes(layer!))
        for (const key of track.motion)
          setMotion(write, key, {
            keyframeTimeUs: BigInt(retimed(atPress(write, key, 'keyframeTimeUs'), change)),
          })
      for (const clip of isInside(layer!) ? [] : layer!.motion) {
        if (clip.type !== 'ANIMATION_PRESET_INSTANCE') continue
        const start = atPress(write, clip, 'timelineOffset')
        const length = atPress(write, clip, 'timelineDuration')
        const factor = 'scale' in change ? change.scale.factor : 1
        setMotion(write, clip, {
          timelineOffset: BigInt(retimed(start, change)),
          timelineDuration: BigInt(Math.max(1, Math.round(length * factor))),
        })
      }
    },
  ),
  MOTION_COMBINE_TRACKS: motionCommand(
    'Combine tracks',
    "{node, kind: 'POSITION' | 'SCALE'}",
    (it, { node, kind }, write) => {
      const [layer] = movingLayers(it, [String(node)])
      const { x, y, both, absent } = fieldsOf(it, kind)
      const [across, down] = [trackOfField(layer!, x), trackOfField(layer!, y)]
      if (!across && !down) it.refuse({ code: 'nothing-to-apply' })
      const keys = combinedKeys(across?.keyframes ?? [], down?.keyframes ?? [], absent)
      replaceTracks(write, layer!, [x, y], [[both, keys]])
    },
  ),
  MOTION_SPLIT_TRACKS: motionCommand(
    'Separate tracks',
    "{node, kind: 'POSITION' | 'SCALE'}",
    (it, { node, kind }, write) => {
      const [layer] = movingLayers(it, [String(node)])
      const { x, y, both } = fieldsOf(it, kind)
      const track = trackOfField(layer!, both) ?? it.refuse({ code: 'nothing-to-apply' })
      const apart = separatedKeys(track.keyframes)
      replaceTracks(
        write,
        layer!,
        [both],
        [
          [x, apart.x],
          [y, apart.y],
        ],
      )
    },
  ),
}

function retiming(it: EngineInstance, deltaUs: unknown, scale: unknown): Retiming {
  if (typeof deltaUs === 'number' && Number.isFinite(deltaUs)) return { deltaUs }
  const { factor, pivotUs } = isObject(scale) ? scale : {}
  if (typeof factor !== 'number' || typeof pivotUs !== 'number' || !(factor >= 0) || !Number.isFinite(factor))
    wrong(it, 'deltaUs, or scale {factor, pivotUs}')
  return { scale: { factor, pivotUs } }
}

function fieldsOf(it: EngineInstance, kind: unknown) {
  if (kind !== 'POSITION' && kind !== 'SCALE') wrong(it, "kind is 'POSITION' or 'SCALE'")
  const name = kind === 'POSITION' ? 'TRANSLATION' : 'SCALE'
  const [x, y, both] = ['X', 'Y', 'XY'].map((axis) => property(`${name}_${axis}`)) as [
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
  fresh: readonly (readonly [KeyframeField, readonly Key[]])[],
) {
  for (const field of old) {
    const track = trackNode(layer, field)
    if (track) write.remove(track)
  }
  for (const [field, keys] of fresh) for (const key of keys) putKey(write, layer, field, key)
}
