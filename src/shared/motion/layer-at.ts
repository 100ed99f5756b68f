import { clipsAt, type FieldClip, withClips } from './clips.ts'
import { fieldKey, type KeyframeField, type KeyframeValue, specOf } from './fields.ts'
import type { TimelineTrack } from './records.ts'
import { pairOf, trackValue } from './tracks.ts'
import { type Moves, UNMOVED } from './transform.ts'

/** What a layer's tracks and clips make of it at a time. */

export interface FieldAt {
  field: KeyframeField
  value: KeyframeValue
}
export interface LayerMotion {
  tracks: readonly TimelineTrack[]
  /** Those that are switched on, a track at a time. */
  clips: readonly { field: KeyframeField; clip: FieldClip }[]
}

const UNIT: Readonly<Record<string, number>> = { additive: 0, multiplicative: 1 }

/** What adds to the layer's place, or multiplies it, starts from nothing: the layer has no such value of its own. */
function neutral(field: KeyframeField): KeyframeValue | null {
  const spec = specOf(field)
  const still = spec && UNIT[spec.kind]
  if (still === undefined) return null
  return spec?.value === 'VECTOR'
    ? { type: 'VECTOR', value: { x: still, y: still } }
    : { type: 'FLOAT', value: still }
}

/** Keeps a value within what its field takes. */
function clamped(field: KeyframeField, value: KeyframeValue): KeyframeValue {
  const unit = (number: number) => Math.min(1, Math.max(0, number))
  if (value.type === 'COLOR') {
    const { r, g, b, a } = value.value
    return { type: 'COLOR', value: { r: unit(r), g: unit(g), b: unit(b), a: unit(a) } }
  }
  if (value.type === 'VECTOR') return value
  if (field.type === 'INDEXED_ITEM' && field.opacity) return { type: 'FLOAT', value: unit(value.value) }
  const [low, high] = specOf(field)?.clamp ?? [Number.NEGATIVE_INFINITY, Number.POSITIVE_INFINITY]
  const within = Math.min(high, Math.max(low, value.value))
  const isCount = field.type === 'PROPERTY' && field.name === 'POLYGON_COUNT'
  return { type: 'FLOAT', value: isCount ? Math.round(within) : within }
}

/** One of a layer's fields with all that moves it. */
interface FieldMotion {
  key: string
  field: KeyframeField
  track: TimelineTrack | undefined
  clips: readonly FieldClip[]
}
/** Asked with every frame, and the same until the motion changes. */
const byField = new WeakMap<LayerMotion, readonly FieldMotion[]>()

function fieldsOf(motion: LayerMotion): readonly FieldMotion[] {
  const known = byField.get(motion)
  if (known) return known
  const { tracks, clips } = motion
  const fields = new Map<string, KeyframeField>()
  for (const { field } of [...tracks, ...clips]) fields.set(fieldKey(field), field)
  const found = [...fields].map(([key, field]) => ({
    key,
    field,
    track: tracks.find((one) => fieldKey(one.field) === key),
    clips: clips.filter((one) => fieldKey(one.field) === key).map(({ clip }) => clip),
  }))
  byField.set(motion, found)
  return found
}

/** Each animated field by its key; `own` is what the layer has at rest, null for paints and effects that are gone. */
export function layerAt(
  motion: LayerMotion,
  timeUs: number,
  own: (field: KeyframeField) => KeyframeValue | null,
): Map<string, FieldAt> {
  const found = new Map<string, FieldAt>()
  for (const { key, field, track, clips } of fieldsOf(motion)) {
    const rest = neutral(field) ?? own(field)
    if (!rest) continue
    const manual = track ? trackValue(track.keyframes, timeUs, track.loop) : null
    const isPlain = !clips.length && manual?.type === rest.type
    const value = isPlain ? manual : withClips(rest, manual, clipsAt(clips, timeUs))
    found.set(key, { field, value: clamped(field, value) })
  }
  return found
}

/** The moves among them, for the layer's place. Tracks of one direction and of both come together here. */
export function movesAt(fields: ReadonlyMap<string, FieldAt>): Moves {
  const number = (key: string, absent: number) => {
    const value = fields.get(key)?.value
    return value?.type === 'FLOAT' ? value.value : absent
  }
  const pair = (key: string, absent: number) => {
    const value = fields.get(key)?.value
    return (value && pairOf(value)) ?? [absent, absent]
  }
  const [x, y] = pair('TRANSLATION_XY', 0)
  const [scaleX, scaleY] = pair('SCALE_XY', 1)
  return {
    x: x + number('TRANSLATION_X', 0),
    y: y + number('TRANSLATION_Y', 0),
    rotation: number('ROTATION', UNMOVED.rotation),
    skew: number('MOTION_SHEAR', UNMOVED.skew),
    scaleX: scaleX * number('SCALE_X', 1),
    scaleY: scaleY * number('SCALE_Y', 1),
  }
}
