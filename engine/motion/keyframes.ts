import { type Easing, easingToData } from '../../src/shared/motion/easing.ts'
import {
  type KeyframeField,
  type KeyframeValue,
  keyframeFieldKey,
  keyframeFieldSpecOf,
} from '../../src/shared/motion/keyframe-fields.ts'
import type { EasingOrVariable } from '../../src/shared/motion/parse-input.ts'
import {
  keyframeFieldToLocation,
  keyframeValueToData,
  readKeyframeField,
  type TimelineTrack,
} from '../../src/shared/motion/timeline-records.ts'
import { trackValueAt, type XY } from '../../src/shared/motion/track-value.ts'
import { createAliasData } from '../../src/shared/variables/values.ts'
import { resolvedFieldsWithoutAnimation } from '../components/visible-values.ts'
import type { DocNode } from '../doc/node.ts'
import { toValidFields } from '../doc/record-values.ts'
import type { NodeChange } from '../layer.ts'
import type { Write } from '../steps/write.ts'
import {
  type AnimatableLayer,
  innerLayerPathFields,
  innerLayerPathOf,
  isInsideInstance,
  trackNodesOf,
  trackParentOf,
} from './animatable-layer.ts'
import { keyframeValueIn, type RecordFields } from './keyframe-values.ts'
import { ownTracksOf } from './layer-plan.ts'

/** Writes animation tracks and their keyframes to the document. */

type Fields = Record<string, unknown>

export function writeMotionFields({ doc }: Write, node: DocNode, fields: Fields) {
  doc.setFields(node, toValidFields(fields) as Partial<NodeChange>)
}

export function findTrackNode(layer: AnimatableLayer, field: KeyframeField): DocNode | null {
  const key = keyframeFieldKey(field)
  const isOf = (track: DocNode) => {
    const own = readKeyframeField(track.rec.keyframeBindingLocation)
    return own !== null && keyframeFieldKey(own) === key
  }
  return trackNodesOf(layer).find(isOf) ?? null
}

/**
 * Merges several tracks of the same field into one. Such duplicates appear when two users animate the same field at the
 * same time. If two keyframes have the same time, the one from the first track is kept.
 */
export function mergeDuplicateTracks(write: Write, trackParent: DocNode) {
  const first = new Map<string, DocNode>()
  for (const track of trackParent.motion.filter(({ type }) => type === 'KEYFRAME_TRACK')) {
    const field = readKeyframeField(track.rec.keyframeBindingLocation)
    if (!field) continue
    const key = `${innerLayerPathOf(track.rec).join()} ${keyframeFieldKey(field)}`
    const kept = first.get(key)
    if (!kept) {
      first.set(key, track)
      continue
    }
    const times = new Set(kept.motion.map(({ rec }) => rec.keyframeTimeUs ?? 0n))
    for (const each of [...track.motion])
      if (!times.has(each.rec.keyframeTimeUs ?? 0n))
        write.doc.setFields(each, { parentIndex: { ...each.rec.parentIndex!, guid: kept.guid } })
    write.remove(track)
  }
}

const NEUTRAL: Readonly<Record<string, number>> = { additive: 0, multiplicative: 1 }

export function fieldsWithoutMotion(layer: AnimatableLayer): RecordFields {
  if (isInsideInstance(layer))
    return { ...layer.sharedLayer.fieldsWithoutAnimation, ...(!layer.animationState && layer.laid) }
  const over = resolvedFieldsWithoutAnimation(layer)
  return over ? { ...layer.rec, ...over } : layer.rec
}

/**
 * Returns the value that a field has without animation. For fields that move, rotate or scale a layer, this is the
 * value that changes nothing: 0 or 1.
 */
export function valueWithoutMotion(layer: AnimatableLayer, field: KeyframeField): KeyframeValue | null {
  const spec = keyframeFieldSpecOf(field)
  const still = spec && NEUTRAL[spec.kind]
  if (still !== undefined)
    return spec!.value === 'VECTOR'
      ? { type: 'VECTOR', value: { x: still, y: still } }
      : { type: 'FLOAT', value: still }
  return keyframeValueIn(fieldsWithoutMotion(layer), field)
}

export const findTrack = (layer: AnimatableLayer, field: KeyframeField): TimelineTrack | undefined =>
  ownTracksOf(layer).find((track) => keyframeFieldKey(track.field) === keyframeFieldKey(field))

/** Returns the record fields that store an easing. A fixed easing removes the binding to a variable. */
export function easingFields(rec: Readonly<Partial<NodeChange>>, easing: EasingOrVariable): Fields {
  const others =
    rec.parameterConsumptionMap?.entries?.filter((one) => one.variableField !== 'EASING_DATA') ?? []
  const bound = 'variable' in easing
  const entries = bound
    ? [...others, { variableField: 'EASING_DATA', variableData: createAliasData('EASING', easing.variable) }]
    : others
  return {
    parameterConsumptionMap: entries.length ? { entries } : undefined,
    ...(!bound && { easingData: easingToData(easing as Easing) }),
  }
}

export interface KeyframeFields {
  timeUs: number
  value?: KeyframeValue
  easing?: EasingOrVariable
  pathHandles?: { in?: XY; out?: XY }
}

/**
 * Sets a layer's keyframe at a time, and creates the field's track if it is missing. An existing keyframe at that time
 * is changed. If no value is given, the keyframe gets the field's current value, so nothing moves. Returns null if the
 * layer has no such field.
 */
export function setKeyframe(
  write: Write,
  layer: AnimatableLayer,
  field: KeyframeField,
  { timeUs, value: given, easing, pathHandles }: KeyframeFields,
): DocNode | null {
  const known = findTrack(layer, field)
  const value =
    given ?? (known && trackValueAt(known.keyframes, timeUs, known.loop)) ?? valueWithoutMotion(layer, field)
  if (!value) return null
  const track =
    findTrackNode(layer, field) ??
    write.create(trackParentOf(layer), {
      ...innerLayerPathFields(layer),
      type: 'KEYFRAME_TRACK',
      name: keyframeFieldSpecOf(field)?.label ?? keyframeFieldKey(field),
      keyframeBindingLocation: keyframeFieldToLocation(field),
    })
  const there = track.motion.find(({ rec }) => Number(rec.keyframeTimeUs ?? 0n) === timeUs)
  const fields: Fields = {
    keyframeValue: keyframeValueToData(field, value),
    ...(easing && easingFields(there?.rec ?? {}, easing)),
    ...(pathHandles && { motionPathBezierHandles: pathHandleFields(pathHandles) }),
  }
  if (there) {
    writeMotionFields(write, there, fields)
    return there
  }
  const time = { type: 'KEYFRAME', name: 'Keyframe', keyframeTimeUs: BigInt(Math.round(timeUs)) }
  return write.create(track, { ...fields, ...time } as Partial<NodeChange>)
}

export function pathHandleFields({ in: into = [0, 0], out = [0, 0] }: { in?: XY | null; out?: XY | null }) {
  const [a, b] = [into ?? [0, 0], out ?? [0, 0]]
  return a[0] || a[1] || b[0] || b[1] ? { p1x: a[0], p1y: a[1], p2x: b[0], p2y: b[1] } : undefined
}
