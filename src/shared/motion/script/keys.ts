import { easingAt } from '../curves.ts'
import type { Easing } from '../easing.ts'
import { type Ease, HOLD } from './eases.ts'
import type { Value } from './values.ts'

/** A keyframe with its time in seconds. `ease` applies between the previous keyframe and this one. */
export interface Key {
  t: number
  v: Value
  ease: Easing
}

/** Keyframes that are at most this many seconds apart count as simultaneous. */
const SAME_TIME = 0.0005
/** Duration of a sudden change between two values, in seconds. */
const JUMP = 0.002

const isSame = (a: Value, b: Value) =>
  typeof a === 'number' || typeof b === 'number'
    ? a === b
    : a.r === b.r && a.g === b.g && a.b === b.b && a.a === b.a

export function between(a: Value, b: Value, share: number): Value {
  const mix = (from: number, to: number) => from + (to - from) * share
  if (typeof a === 'number' || typeof b === 'number') return mix(a as number, b as number)
  return { r: mix(a.r, b.r), g: mix(a.g, b.g), b: mix(a.b, b.b), a: mix(a.a, b.a) }
}

export function valueAt(keys: readonly Key[], t: number, rest: Value): Value {
  const [first] = keys
  if (!first) return rest
  if (t <= first.t) return first.v
  const next = keys.findIndex((key) => key.t >= t)
  if (next < 0) return keys.at(-1)!.v
  const [from, to] = [keys[next - 1]!, keys[next]!]
  const span = to.t - from.t
  return between(from.v, to.v, easingAt(to.ease, span > 0 ? (t - from.t) / span : 1))
}

function put(keys: Key[], key: Key) {
  const at = keys.findIndex(({ t }) => t > key.t - SAME_TIME)
  if (at < 0) keys.push(key)
  else keys.splice(at, Math.abs(keys[at]!.t - key.t) <= SAME_TIME ? 1 : 0, key)
}

/** Adds a tween from value `a` at time `t0` to value `b` at time `t1`. It replaces all keyframes in between. */
export function writeSegment(keys: Key[], t0: number, t1: number, a: Value, b: Value, ease: Ease): void {
  const before = keys.filter(({ t }) => t <= t0 + SAME_TIME)
  const after = keys.filter(({ t }) => t > t1 + SAME_TIME)
  // if this tween starts and ends during an earlier one, it also replaces the end of that tween; the next keyframe is
  // only kept if nothing was moving towards it
  const isInside = before.length + after.length === keys.length && before.length > 0
  if (isInside && after[0]?.ease.type !== 'HOLD') after.shift()
  keys.splice(0, keys.length, ...before, ...after)
  let start = t0
  const known = before.find(({ t }) => Math.abs(t - t0) <= SAME_TIME)
  if (!known) put(keys, { t: t0, v: a, ease: HOLD })
  else if (!isSame(known.v, a)) {
    start = Math.min(t0 + JUMP, t1 - JUMP / 2)
    put(keys, { t: start, v: a, ease: HOLD })
  }
  for (const { p, f, ease: own } of ease)
    put(keys, { t: start + (t1 - start) * p, v: between(a, b, f), ease: own })
}

/** Sets a value from a time on. The value before that time doesn't change. */
export function writeValue(keys: Key[], t: number, rest: Value, value: Value): void {
  if (t > SAME_TIME && !keys.some((key) => key.t < t - SAME_TIME)) put(keys, { t: 0, v: rest, ease: HOLD })
  put(keys, { t, v: value, ease: HOLD })
}
