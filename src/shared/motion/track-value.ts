import type { TrackLoopMode } from '../schema/index.ts'
import { DEFAULT_KEYFRAME_EASING, type Easing } from './easing.ts'
import { evaluateEasing } from './easing-curves.ts'
import type { KeyframeValue } from './keyframe-fields.ts'

/** Calculates a track's value at a given time. Times are whole microseconds. */

export type XY = readonly [number, number]

export interface TrackKeyframe {
  timeUs: number
  value: KeyframeValue
  /** Easing between the previous keyframe and this one. */
  easing?: Easing
  /** Control points for movement along a curve, relative to the keyframe's position. */
  pathHandles?: { in?: XY; out?: XY }
}

/**
 * Returns a track's value at a time, or null if there are no keyframes. `keys` must be sorted by time. `defaultEasing`
 * is the easing for keyframes without their own.
 */
export function trackValueAt(
  keys: readonly TrackKeyframe[],
  timeUs: number,
  loop: TrackLoopMode = 'NONE',
  defaultEasing: Easing = DEFAULT_KEYFRAME_EASING,
): KeyframeValue | null {
  const [first, last] = [keys[0], keys.at(-1)]
  if (!first || !last) return null
  const time = wrapTimeIntoLoop(timeUs, first.timeUs, last.timeUs, loop)
  const i = keys.findIndex((key) => key.timeUs >= time)
  if (i < 0) return last.value
  const [from, to] = [keys[i - 1], keys[i]!]
  if (!from) return to.value
  const progress = (time - from.timeUs) / Math.max(1, to.timeUs - from.timeUs)
  return interpolateKeyframes(from, to, evaluateEasing(to.easing ?? defaultEasing, progress))
}

function wrapTimeIntoLoop(time: number, loopStart: number, loopEnd: number, loop: TrackLoopMode): number {
  const span = loopEnd - loopStart
  if (loop === 'NONE' || time <= loopEnd || span <= 0) return time
  if (loop === 'LOOP') return loopStart + ((time - loopStart) % span)
  const there = (time - loopStart) % (2 * span)
  return loopStart + (there > span ? 2 * span - there : there)
}

function interpolateKeyframes(from: TrackKeyframe, to: TrackKeyframe, easedProgress: number): KeyframeValue {
  const [a, b] = [from.value, to.value]
  const mix = (x: number, y: number) => x + (y - x) * easedProgress
  if (a.type === 'FLOAT' && b.type === 'FLOAT') return { type: 'FLOAT', value: mix(a.value, b.value) }
  if (a.type === 'COLOR' && b.type === 'COLOR')
    return {
      type: 'COLOR',
      value: {
        r: mix(a.value.r, b.value.r),
        g: mix(a.value.g, b.value.g),
        b: mix(a.value.b, b.value.b),
        a: mix(a.value.a, b.value.a),
      },
    }
  const [start, end] = [toXY(a), toXY(b)]
  // a colour and a number can't be mixed, so the value changes only at the end
  if (!start || !end) return easedProgress >= 1 ? b : a
  const [out, into] = [from.pathHandles?.out, to.pathHandles?.in]
  const [x, y] =
    out || into
      ? pointAlongCurve(start, out, into, end, easedProgress)
      : [mix(start[0], end[0]), mix(start[1], end[1])]
  return { type: 'VECTOR', value: { x, y } }
}

/** Returns x and y of a value, or null for other types. A single number counts for both. */
export function toXY(value: KeyframeValue): XY | null {
  if (value.type === 'FLOAT') return [value.value, value.value]
  return value.type === 'VECTOR' ? [value.value.x, value.value.y] : null
}

const CURVE_SAMPLES = 64
const NO_HANDLE: XY = [0, 0]

/**
 * Returns a point on the curve from `start` to `end`. `progress` is the distance from the start along the curve, as a
 * fraction of the curve's length.
 */
export function pointAlongCurve(
  start: XY,
  startHandle: XY = NO_HANDLE,
  endHandle: XY = NO_HANDLE,
  end: XY,
  progress: number,
): XY {
  const along = (t: number, axis: 0 | 1) =>
    (1 - t) ** 3 * start[axis] +
    3 * (1 - t) ** 2 * t * (start[axis] + startHandle[axis]) +
    3 * (1 - t) * t ** 2 * (end[axis] + endHandle[axis]) +
    t ** 3 * end[axis]
  const point = (t: number): XY => [along(t, 0), along(t, 1)]
  const lengths = [0]
  let before = point(0)
  for (let i = 1; i <= CURVE_SAMPLES; i++) {
    const here = point(i / CURVE_SAMPLES)
    lengths.push(lengths[i - 1]! + Math.hypot(here[0] - before[0], here[1] - before[1]))
    before = here
  }
  const total = lengths[CURVE_SAMPLES]!
  if (total <= 0) return point(progress)
  const wanted = Math.min(1, Math.max(0, progress)) * total
  let i = 1
  while (i < CURVE_SAMPLES && lengths[i]! < wanted) i++
  const piece = lengths[i]! - lengths[i - 1]!
  return point((i - 1 + (piece > 0 ? (wanted - lengths[i - 1]!) / piece : 0)) / CURVE_SAMPLES)
}
