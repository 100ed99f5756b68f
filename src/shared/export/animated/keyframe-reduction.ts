import { evaluateCubicBezier } from '../../motion/easing-curves.ts'
import type { Curve } from '../../motion/vector-scene.ts'

/** Reduces a value that was sampled over time to as few keyframes as possible. */

export interface ValueKeyframe {
  timeUs: number
  /** The index of the sample that became this keyframe. */
  at: number
  value: readonly number[]
  /** The easing to the next keyframe. Missing if the value changes at a constant speed. */
  way?: Curve | 'HOLD'
}
type Values = readonly (readonly number[])[]

/**
 * The most original keyframes that one easing may replace. Movements with the same easing over more keyframes are so
 * rare that searching for them isn't worthwhile.
 */
const MAX_REPLACED_KEYFRAMES = 6

const isNear = (a: readonly number[], b: readonly number[], miss: number) =>
  a === b || (a.length === b.length && a.every((value, i) => Math.abs(value - b[i]!) <= miss))

/**
 * Reduces a sampled value to a few keyframes. Returns null if the value never changes by more than `tolerance`.
 * `keyframeIndices` are the samples at the timeline's original keyframes. `easingCurves` are the easings that may
 * describe the whole movement between two of these keyframes.
 */
export function reduceToKeyframes(
  times: readonly number[],
  values: Values,
  tolerance: number,
  keyframeIndices: readonly number[] = [],
  easingCurves: readonly Curve[] = [],
): ValueKeyframe[] | null {
  if (values.every((value) => isNear(value, values[0]!, tolerance))) return null
  const last = times.length - 1
  const cuts = [...new Set([0, ...keyframeIndices, last])].sort((a, b) => a - b)
  const keys: ValueKeyframe[] = []
  const put = (index: number, way?: ValueKeyframe['way']) =>
    keys.push({ timeUs: times[index]!, at: index, value: values[index]!, ...(way && { way }) })
  let at = 0
  while (at < cuts.length - 1) {
    const found = wayFrom(at)
    if (found) put(cuts[at]!, found.way)
    else
      for (const index of selectSampleIndices(times, values, tolerance, cuts[at]!, cuts[at + 1]!)) put(index)
    at = found?.to ?? at + 1
  }
  put(last)
  return keys

  function wayFrom(start: number): { to: number; way?: ValueKeyframe['way'] } | null {
    const from = cuts[start]!
    for (let to = Math.min(cuts.length - 1, start + MAX_REPLACED_KEYFRAMES); to > start; to--) {
      const end = cuts[to]!
      if (end === from + 1) return { to }
      if (isWay(from, end)) return { to }
      const way = easingCurves.find((curve) => isWay(from, end, curve))
      if (way) return { to, way }
      // a value that stays the same until it jumps
      if (to === start + 1 && isStill(from, end)) return { to, way: 'HOLD' }
    }
    return null
  }

  function isStill(from: number, end: number) {
    for (let i = from + 1; i < end; i++) if (!isNear(values[i]!, values[from]!, tolerance)) return false
    return true
  }

  function isWay(from: number, end: number, curve?: Curve) {
    const [a, b] = [values[from]!, values[end]!]
    const span = times[end]! - times[from]!
    for (let i = from + 1; i < end; i++) {
      const gone = (times[i]! - times[from]!) / span
      const share = curve ? evaluateCubicBezier(curve, gone) : gone
      const value = values[i]!
      if (value.length !== a.length || b.length !== a.length) return false
      for (let k = 0; k < value.length; k++)
        if (Math.abs(a[k]! + (b[k]! - a[k]!) * share - value[k]!) > tolerance) return false
    }
    return true
  }
}

/**
 * Returns the indices of the samples that must become keyframes if the value is interpolated linearly between them. The
 * last sample isn't included. Each sample is examined only once, because the function remembers which slopes fit all
 * samples since the last keyframe.
 */
function selectSampleIndices(
  times: readonly number[],
  values: Values,
  tolerance: number,
  fromIndex: number,
  endIndex: number,
): number[] {
  const kept = [fromIndex]
  let start = fromIndex
  let low = values[fromIndex]!.map(() => Number.NEGATIVE_INFINITY)
  let high = low.map(() => Number.POSITIVE_INFINITY)
  for (let i = fromIndex + 1; i <= endIndex; i++) {
    const slopes = (by: number) =>
      values[start]!.map((value, k) => (values[i]![k]! + by - value) / (times[i]! - times[start]!))
    const exact = slopes(0)
    if (i > start + 1 && exact.some((slope, k) => !(slope >= low[k]! && slope <= high[k]!))) {
      start = i - 1
      kept.push(start)
      low = low.map(() => Number.NEGATIVE_INFINITY)
      high = high.map(() => Number.POSITIVE_INFINITY)
    }
    const [least, most] = [slopes(-tolerance), slopes(tolerance)]
    low = low.map((slope, k) => Math.max(slope, least[k]!))
    high = high.map((slope, k) => Math.min(slope, most[k]!))
  }
  return kept
}
