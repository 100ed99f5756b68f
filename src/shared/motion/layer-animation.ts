import { NO_TRANSFORM_CHANGE, type TransformChange } from './animated-transform.ts'
import { applyClipEffect, combinedClipEffectAt, type FieldClip } from './clip-effects.ts'
import {
  type KeyframeField,
  type KeyframeValue,
  keyframeFieldKey,
  keyframeFieldSpecOf,
} from './keyframe-fields.ts'
import type { TimelineTrack } from './timeline-records.ts'
import { toXY, trackValueAt } from './track-value.ts'

/** Calculates the animated values of a layer at a given time, from its tracks and clips. */

export interface AnimatedFieldValue {
  field: KeyframeField
  value: KeyframeValue
}
export interface LayerAnimations {
  tracks: readonly TimelineTrack[]
  /** Tracks of the layer's enabled clips. */
  clips: readonly { field: KeyframeField; clip: FieldClip }[]
}

const NEUTRAL_NUMBERS: Readonly<Record<string, number>> = { additive: 0, multiplicative: 1 }

/**
 * Returns the value with which a movement, rotation or scale has no effect: 0 if it is added, 1 if it is multiplied.
 * Returns null for all other fields, whose values without animation are stored in the layer.
 */
function neutralValueOf(field: KeyframeField): KeyframeValue | null {
  const spec = keyframeFieldSpecOf(field)
  const still = spec && NEUTRAL_NUMBERS[spec.kind]
  if (still === undefined) return null
  return spec?.value === 'VECTOR'
    ? { type: 'VECTOR', value: { x: still, y: still } }
    : { type: 'FLOAT', value: still }
}

function clampFieldValue(field: KeyframeField, value: KeyframeValue): KeyframeValue {
  const unit = (number: number) => Math.min(1, Math.max(0, number))
  if (value.type === 'COLOR') {
    const { r, g, b, a } = value.value
    return { type: 'COLOR', value: { r: unit(r), g: unit(g), b: unit(b), a: unit(a) } }
  }
  if (value.type === 'VECTOR') return value
  if (field.type === 'INDEXED_ITEM' && field.opacity) return { type: 'FLOAT', value: unit(value.value) }
  const [low, high] = keyframeFieldSpecOf(field)?.clamp ?? [
    Number.NEGATIVE_INFINITY,
    Number.POSITIVE_INFINITY,
  ]
  const within = Math.min(high, Math.max(low, value.value))
  const isCount = field.type === 'PROPERTY' && field.name === 'POLYGON_COUNT'
  return { type: 'FLOAT', value: isCount ? Math.round(within) : within }
}

/** A field of a layer with everything that animates it. */
interface FieldAnimations {
  key: string
  field: KeyframeField
  track: TimelineTrack | undefined
  clips: readonly FieldClip[]
}
/**
 * Caches the animated fields of each layer. They are needed for every frame, but change only if the animation is
 * edited.
 */
const fieldsByLayer = new WeakMap<LayerAnimations, readonly FieldAnimations[]>()

function animatedFieldsOf(animations: LayerAnimations): readonly FieldAnimations[] {
  const known = fieldsByLayer.get(animations)
  if (known) return known
  const { tracks, clips } = animations
  const fields = new Map<string, KeyframeField>()
  for (const { field } of [...tracks, ...clips]) fields.set(keyframeFieldKey(field), field)
  const found = [...fields].map(([key, field]) => ({
    key,
    field,
    track: tracks.find((one) => keyframeFieldKey(one.field) === key),
    clips: clips.filter((one) => keyframeFieldKey(one.field) === key).map(({ clip }) => clip),
  }))
  fieldsByLayer.set(animations, found)
  return found
}

/**
 * Returns the values of all animated fields, by their keys. `readStaticValue` returns the layer's value without
 * animation, or null for paints and effects that were removed.
 */
export function animatedValuesAt(
  animations: LayerAnimations,
  timeUs: number,
  readStaticValue: (field: KeyframeField) => KeyframeValue | null,
): Map<string, AnimatedFieldValue> {
  const found = new Map<string, AnimatedFieldValue>()
  for (const { key, field, track, clips } of animatedFieldsOf(animations)) {
    const rest = neutralValueOf(field) ?? readStaticValue(field)
    if (!rest) continue
    const manual = track ? trackValueAt(track.keyframes, timeUs, track.loop) : null
    const isPlain = !clips.length && manual?.type === rest.type
    const value = isPlain ? manual : applyClipEffect(rest, manual, combinedClipEffectAt(clips, timeUs))
    found.set(key, { field, value: clampFieldValue(field, value) })
  }
  return found
}

/**
 * Returns the layer's total movement, rotation and scale. Separate tracks for x and y are combined with those for both.
 */
export function toTransformChange(animatedValues: ReadonlyMap<string, AnimatedFieldValue>): TransformChange {
  const number = (key: string, absent: number) => {
    const value = animatedValues.get(key)?.value
    return value?.type === 'FLOAT' ? value.value : absent
  }
  const pair = (key: string, absent: number) => {
    const value = animatedValues.get(key)?.value
    return (value && toXY(value)) ?? [absent, absent]
  }
  const [x, y] = pair('TRANSLATION_XY', 0)
  const [scaleX, scaleY] = pair('SCALE_XY', 1)
  return {
    x: x + number('TRANSLATION_X', 0),
    y: y + number('TRANSLATION_Y', 0),
    rotation: number('ROTATION', NO_TRANSFORM_CHANGE.rotation),
    skew: number('MOTION_SHEAR', NO_TRANSFORM_CHANGE.skew),
    scaleX: scaleX * number('SCALE_X', 1),
    scaleY: scaleY * number('SCALE_Y', 1),
  }
}
