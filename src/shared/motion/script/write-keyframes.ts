import type { Easing } from '../easing.ts'
import { evaluateEasing } from '../easing-curves.ts'
import { type Ease, HOLD_EASING } from './parse-ease.ts'
import type { ChannelValue } from './parse-values.ts'

/** A keyframe with its time in seconds. `ease` applies between the previous keyframe and this one. */
export interface ScriptKeyframe {
  t: number
  v: ChannelValue
  ease: Easing
}

/** Keyframes that are at most this many seconds apart count as simultaneous. */
const SAME_TIME_TOLERANCE = 0.0005
/** Duration of a sudden change between two values, in seconds. */
const JUMP_DURATION = 0.002

const isSameValue = (a: ChannelValue, b: ChannelValue) =>
  typeof a === 'number' || typeof b === 'number'
    ? a === b
    : a.r === b.r && a.g === b.g && a.b === b.b && a.a === b.a

export function interpolateValues(a: ChannelValue, b: ChannelValue, fraction: number): ChannelValue {
  const mix = (from: number, to: number) => from + (to - from) * fraction
  if (typeof a === 'number' || typeof b === 'number') return mix(a as number, b as number)
  return { r: mix(a.r, b.r), g: mix(a.g, b.g), b: mix(a.b, b.b), a: mix(a.a, b.a) }
}

export function keyframeValueAt(
  keys: readonly ScriptKeyframe[],
  time: number,
  staticValue: ChannelValue,
): ChannelValue {
  const [first] = keys
  if (!first) return staticValue
  if (time <= first.t) return first.v
  const next = keys.findIndex((key) => key.t >= time)
  if (next < 0) return keys.at(-1)!.v
  const [from, to] = [keys[next - 1]!, keys[next]!]
  const span = to.t - from.t
  return interpolateValues(from.v, to.v, evaluateEasing(to.ease, span > 0 ? (time - from.t) / span : 1))
}

function upsertKeyframe(keys: ScriptKeyframe[], key: ScriptKeyframe) {
  const at = keys.findIndex(({ t }) => t > key.t - SAME_TIME_TOLERANCE)
  if (at < 0) keys.push(key)
  else keys.splice(at, Math.abs(keys[at]!.t - key.t) <= SAME_TIME_TOLERANCE ? 1 : 0, key)
}

/**
 * Adds a tween from value `startValue` at time `startTime` to value `endValue` at time `endTime`. It replaces all
 * keyframes in between.
 */
export function writeTween(
  keys: ScriptKeyframe[],
  startTime: number,
  endTime: number,
  startValue: ChannelValue,
  endValue: ChannelValue,
  ease: Ease,
): void {
  const before = keys.filter(({ t }) => t <= startTime + SAME_TIME_TOLERANCE)
  const after = keys.filter(({ t }) => t > endTime + SAME_TIME_TOLERANCE)
  // If this tween is inside an earlier one, it also replaces the rest of the earlier one, so the next keyframe is
  // removed. That keyframe is kept only if the value jumps to it, because then no tween led there.
  const isInside = before.length + after.length === keys.length && before.length > 0
  if (isInside && after[0]?.ease.type !== 'HOLD') after.shift()
  keys.splice(0, keys.length, ...before, ...after)
  let start = startTime
  const known = before.find(({ t }) => Math.abs(t - startTime) <= SAME_TIME_TOLERANCE)
  if (!known) upsertKeyframe(keys, { t: startTime, v: startValue, ease: HOLD_EASING })
  else if (!isSameValue(known.v, startValue)) {
    start = Math.min(startTime + JUMP_DURATION, endTime - JUMP_DURATION / 2)
    upsertKeyframe(keys, { t: start, v: startValue, ease: HOLD_EASING })
  }
  for (const { p, f, ease: own } of ease)
    upsertKeyframe(keys, {
      t: start + (endTime - start) * p,
      v: interpolateValues(startValue, endValue, f),
      ease: own,
    })
}

/** Changes a value abruptly at `time`. The value before that time stays the same. */
export function writeHoldKeyframe(
  keys: ScriptKeyframe[],
  time: number,
  staticValue: ChannelValue,
  value: ChannelValue,
): void {
  if (time > SAME_TIME_TOLERANCE && !keys.some((key) => key.t < time - SAME_TIME_TOLERANCE))
    upsertKeyframe(keys, { t: 0, v: staticValue, ease: HOLD_EASING })
  upsertKeyframe(keys, { t: time, v: value, ease: HOLD_EASING })
}
