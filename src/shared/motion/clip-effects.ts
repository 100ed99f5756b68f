import type { TrackOperation } from './create-track.ts'
import type { Easing } from './easing.ts'
import type { KeyframeValue } from './keyframe-fields.ts'
import { type TrackKeyframe, trackValueAt } from './track-value.ts'

/** Calculates how animation clips change a field of a layer at a given time. */

/** The track of an animation clip for one field. */
export interface FieldClip {
  startUs: number
  durationUs: number
  operation: TrackOperation
  /**
   * Keyframes in order. Their times are relative to the clip's start, and assume that the clip has the length
   * `builtUs`.
   */
  keys: readonly TrackKeyframe[]
  /** The clip's length when the keyframes were created. If the clip is longer now, they are played more slowly. */
  builtUs: number
  /** Easing of the clip, which applies to keyframes without their own. */
  easing: Easing
}

/**
 * How clips change a field. If there is a `set`, it replaces the layer's value. The result is then multiplied by
 * `scale`, and `offset` is added. The lists have one number per component, such as x and y.
 */
export interface ClipEffect {
  set: KeyframeValue | null
  scale: number[]
  offset: number[]
}

const componentsOf = (value: KeyframeValue): number[] => {
  if (value.type === 'FLOAT') return [value.value]
  if (value.type === 'VECTOR') return [value.value.x, value.value.y]
  const { r, g, b, a } = value.value
  return [r, g, b, a]
}
function replaceComponents(value: KeyframeValue, parts: readonly number[]): KeyframeValue {
  const [x, y, z, w] = parts as [number, number, number, number]
  if (value.type === 'FLOAT') return { type: 'FLOAT', value: x }
  if (value.type === 'VECTOR') return { type: 'VECTOR', value: { x, y } }
  return { type: 'COLOR', value: { r: x, g: y, b: z, a: w } }
}
/** Returns a component of a value. A single number applies to all components. */
const componentAt = (parts: readonly number[], i: number, absent: number) => parts[i] ?? parts[0] ?? absent

function clipValueAt(clip: FieldClip, timeUs: number): KeyframeValue | null {
  const progress = Math.min(1, Math.max(0, (timeUs - clip.startUs) / Math.max(1, clip.durationUs)))
  return trackValueAt(clip.keys, progress * clip.builtUs, 'NONE', clip.easing)
}

/**
 * Whether a clip makes a layer appear. This is the case if the clip changes the layer's appearance at its start, but no
 * longer at its end.
 */
function isEntranceClip({ operation, keys }: FieldClip): boolean {
  const [first, last] = [keys[0], keys.at(-1)]
  if (operation === 'SET' || !first || !last) return false
  const still = operation === 'SCALE' ? 1 : 0
  const isStill = (key: TrackKeyframe) => componentsOf(key.value).every((one) => one === still)
  return isStill(last) && !isStill(first)
}

/** Returns the combined effect of a field's clips at a time. The caller has to leave out disabled clips. */
export function combinedClipEffectAt(clips: readonly FieldClip[], timeUs: number): ClipEffect {
  const effect: ClipEffect = { set: null, scale: [], offset: [] }
  const inOrder = [...clips].sort((a, b) => a.startUs - b.startUs)
  for (const clip of selectEffectiveClips(inOrder, timeUs)) {
    const value = clipValueAt(clip, timeUs)
    if (!value) continue
    if (clip.operation === 'SET') effect.set = value
    else if (clip.operation === 'OFFSET')
      effect.offset = combineComponents(effect.offset, componentsOf(value), 0, (a, b) => a + b)
    else effect.scale = combineComponents(effect.scale, componentsOf(value), 1, (a, b) => a * b)
  }
  return effect
}

function selectEffectiveClips(clips: readonly FieldClip[], timeUs: number): readonly FieldClip[] {
  const started = clips.filter(({ startUs }) => startUs <= timeUs)
  // before the first clip starts, the layer already looks as at the start of this clip
  if (!started.length) return clips.slice(0, 1)
  const entrance = started.findLast(isEntranceClip)
  if (!entrance) return started
  // when a clip makes the layer appear, earlier clips have no effect any more, so a layer that had disappeared is
  // visible again
  const at = started.indexOf(entrance)
  return started.filter((one, i) => i >= at || one.startUs + one.durationUs > entrance.startUs)
}

const combineComponents = (
  a: readonly number[],
  b: readonly number[],
  absent: number,
  join: (a: number, b: number) => number,
) =>
  Array.from({ length: Math.max(a.length, b.length) }, (_, i) =>
    join(componentAt(a, i, absent), componentAt(b, i, absent)),
  )

/**
 * Returns a field's value with the effect of its clips. `trackValue` is the value from the layer's own keyframes. If it
 * exists, it is used instead of the value that clips set.
 */
export function applyClipEffect(
  layerValue: KeyframeValue,
  trackValue: KeyframeValue | null,
  effect: ClipEffect,
): KeyframeValue {
  const base = trackValue ?? effect.set ?? layerValue
  // a single number applies to both components of a vector
  const values = componentsOf(base)
  const parts = componentsOf(layerValue).map(
    (_, i) => componentAt(values, i, 0) * componentAt(effect.scale, i, 1) + componentAt(effect.offset, i, 0),
  )
  return replaceComponents(layerValue, parts)
}

/**
 * Returns the value that a field must have so that its clips change it to `displayedValue`. If the clips change every
 * value to 0, `displayedValue` itself is returned.
 */
export function removeClipEffect(
  displayedValue: KeyframeValue,
  { scale, offset }: ClipEffect,
): KeyframeValue {
  const parts = componentsOf(displayedValue).map((value, i) => {
    const factor = componentAt(scale, i, 1)
    return factor === 0 ? value : (value - componentAt(offset, i, 0)) / factor
  })
  return replaceComponents(displayedValue, parts)
}
