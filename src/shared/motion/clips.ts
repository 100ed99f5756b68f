import type { Easing } from './easing.ts'
import type { KeyframeValue } from './fields.ts'
import { type Key, trackValue } from './tracks.ts'
import type { TrackOperation } from './tweens.ts'

/** What the clips of a layer make of one of its fields at a time. */

/** A clip's track of the field. */
export interface FieldClip {
  startUs: number
  durationUs: number
  operation: TrackOperation
  /** By time, from the clip's start, as they were built. */
  keys: readonly Key[]
  /** The length they were built for: a clip that became longer plays them slower. */
  builtUs: number
  /** The clip's own, which keys without theirs follow. */
  easing: Easing
}

/** The value becomes `set`, or stays the layer's own, then times `scale`, plus `offset`; a number for each part. */
export interface ClipEffect {
  set: KeyframeValue | null
  scale: number[]
  offset: number[]
}

const partsOf = (value: KeyframeValue): number[] => {
  if (value.type === 'FLOAT') return [value.value]
  if (value.type === 'VECTOR') return [value.value.x, value.value.y]
  const { r, g, b, a } = value.value
  return [r, g, b, a]
}
function withParts(value: KeyframeValue, parts: readonly number[]): KeyframeValue {
  const [x, y, z, w] = parts as [number, number, number, number]
  if (value.type === 'FLOAT') return { type: 'FLOAT', value: x }
  if (value.type === 'VECTOR') return { type: 'VECTOR', value: { x, y } }
  return { type: 'COLOR', value: { r: x, g: y, b: z, a: w } }
}
/** One number counts for all parts. */
const part = (parts: readonly number[], i: number, absent: number) => parts[i] ?? parts[0] ?? absent

function valueAt(clip: FieldClip, timeUs: number): KeyframeValue | null {
  const progress = Math.min(1, Math.max(0, (timeUs - clip.startUs) / Math.max(1, clip.durationUs)))
  return trackValue(clip.keys, progress * clip.builtUs, 'NONE', clip.easing)
}

/** Ends with the layer as it is, and didn't begin so. */
function isEntrance({ operation, keys }: FieldClip): boolean {
  const [first, last] = [keys[0], keys.at(-1)]
  if (operation === 'SET' || !first || !last) return false
  const still = operation === 'SCALE' ? 1 : 0
  const isStill = (key: Key) => partsOf(key.value).every((one) => one === still)
  return isStill(last) && !isStill(first)
}

/** Clips that are switched off are left out by the caller. */
export function clipsAt(clips: readonly FieldClip[], timeUs: number): ClipEffect {
  const effect: ClipEffect = { set: null, scale: [], offset: [] }
  const inOrder = [...clips].sort((a, b) => a.startUs - b.startUs)
  for (const clip of counting(inOrder, timeUs)) {
    const value = valueAt(clip, timeUs)
    if (!value) continue
    if (clip.operation === 'SET') effect.set = value
    else if (clip.operation === 'OFFSET')
      effect.offset = joined(effect.offset, partsOf(value), 0, (a, b) => a + b)
    else effect.scale = joined(effect.scale, partsOf(value), 1, (a, b) => a * b)
  }
  return effect
}

function counting(clips: readonly FieldClip[], timeUs: number): readonly FieldClip[] {
  const started = clips.filter(({ startUs }) => startUs <= timeUs)
  // what comes in later isn't there yet
  if (!started.length) return clips.slice(0, 1)
  const entrance = started.findLast(isEntrance)
  if (!entrance) return started
  // it begins anew: a layer that had left is back
  const at = started.indexOf(entrance)
  return started.filter((one, i) => i >= at || one.startUs + one.durationUs > entrance.startUs)
}

const joined = (
  a: readonly number[],
  b: readonly number[],
  absent: number,
  join: (a: number, b: number) => number,
) =>
  Array.from({ length: Math.max(a.length, b.length) }, (_, i) => join(part(a, i, absent), part(b, i, absent)))

/** `manual` is the value of the layer's own track, which goes before values that clips set. */
export function withClips(
  own: KeyframeValue,
  manual: KeyframeValue | null,
  effect: ClipEffect,
): KeyframeValue {
  const base = manual ?? effect.set ?? own
  // one number stands for both directions where the field has two
  const values = partsOf(base)
  const parts = partsOf(own).map(
    (_, i) => part(values, i, 0) * part(effect.scale, i, 1) + part(effect.offset, i, 0),
  )
  return withParts(own, parts)
}

/** The value to store so that `shown` is what is seen; where clips hide it whole, it is stored as given. */
export function withoutClips(shown: KeyframeValue, { scale, offset }: ClipEffect): KeyframeValue {
  const parts = partsOf(shown).map((value, i) => {
    const factor = part(scale, i, 1)
    return factor === 0 ? value : (value - part(offset, i, 0)) / factor
  })
  return withParts(shown, parts)
}
