/*
 * Turns the timing that a script writes for its tweens into seconds: where one tween starts, and
 * how long several targets wait. Start positions are resolved against the times of earlier tweens,
 * which the caller passes in. The label map among them is shared state: resolving an unknown label
 * adds it, so the order of calls decides where that label lies. Stagger settings are first brought
 * into one form, and the resulting step is then multiplied by a rank per target.
 */
import { isObject } from '../../json.ts'
import { maxOf, minOf } from '../../min-max.ts'
import type { TextElementDelayOrder } from '../../schema/index.ts'
import { staggerSteps } from '../stagger-order.ts'
import { throwScriptError } from './parse-values.ts'

/** Times in seconds that a tween's position can refer to. */
export interface PreviousTweenTimes {
  /** The latest end of all previous tweens. */
  end: number
  prevStart: number
  prevEnd: number
  labels: Map<string, number>
}

const NUMBER_PATTERN = String.raw`-?(?:\d+\.?\d*|\.\d+)`
const RELATIVE_TO_PREVIOUS = new RegExp(`^([<>])\\s*(?:(\\+=|-=)?\\s*(${NUMBER_PATTERN}))?$`)
const RELATIVE_TO_END = new RegExp(`^(\\+=|-=)\\s*(${NUMBER_PATTERN})$`)
/**
 * The label part is lazy, so it stops before an offset and the spaces ahead of it: `"my-intro +=
 * 0.2"` gives the label `my-intro`, although labels can contain spaces and hyphens.
 */
const RELATIVE_TO_LABEL = new RegExp(
  `^([\\p{L}_][\\p{L}\\d_ -]*?)\\s*(?:(\\+=|-=)\\s*(${NUMBER_PATTERN}))?$`,
  'u',
)

/**
 * In `"<-0.1"` the minus belongs to the number and `sign` is undefined, while `"<-=0.1"` is
 * negated here. Both give -0.1.
 */
const parseOffset = (sign: string | undefined, by: string | undefined) =>
  by === undefined ? 0 : sign === '-=' ? -Number(by) : Number(by)

/**
 * Converts a tween's position, such as `"<0.2"` or a label, to seconds. A label that doesn't exist yet is created at
 * the current end.
 */
export function resolveTweenStart(
  position: unknown,
  previousTweens: PreviousTweenTimes,
  inputPath: string,
): number {
  const { end, prevStart, prevEnd, labels } = previousTweens
  if (position === undefined || position === null || position === '') return end
  if (typeof position === 'number' && Number.isFinite(position)) return position
  if (typeof position !== 'string')
    return throwScriptError(
      `${inputPath}: a time (s), "<", ">", "<0.2", "+=0.3", "-=0.1", a label or "label+=0.2"`,
    )
  const text = position.trim()
  if (/^[<>]/.test(text)) {
    const [, side, sign, by] = RELATIVE_TO_PREVIOUS.exec(text) ?? []
    if (!side) return throwScriptError(`${inputPath}: "${text}" — "<", ">", "<0.2", ">-0.1", "<+=0.2"`)
    return (side === '<' ? prevStart : prevEnd) + parseOffset(sign, by)
  }
  const [, way, by] = RELATIVE_TO_END.exec(text) ?? []
  if (way) return end + parseOffset(way, by)
  if (new RegExp(`^${NUMBER_PATTERN}$`).test(text)) return Number(text)
  const [, label, sign, past] = RELATIVE_TO_LABEL.exec(text) ?? []
  if (!label)
    return throwScriptError(`${inputPath}: "${text}" — a time, "<", ">", "+=0.3", a label or "label+=0.2"`)
  // A new label is stored without the offset: with `end` at 2, `"intro+=0.2"` stores 2 and returns
  // 2.2.
  const known = labels.get(label) ?? end
  labels.set(label, known)
  return known + parseOffset(sign, past)
}

/** The orders in which several layers or parts of a text can start, by their names in scripts. */
export const STAGGER_ORDERS: Readonly<Record<string, TextElementDelayOrder>> = {
  start: 'LEFT_RIGHT',
  end: 'RIGHT_LEFT',
  center: 'CENTER_OUT',
  edges: 'EDGES_IN',
  random: 'RANDOM',
}

export interface Stagger {
  each: number
  amount?: number
  from: string | number
}

export function parseStagger(stagger: unknown, inputPath: string): Stagger {
  const finite = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)
  if (stagger === undefined || stagger === null) return { each: 0, from: 'start' }
  if (finite(stagger)) return { each: stagger, from: 'start' }
  if (!isObject(stagger))
    return throwScriptError(
      `${inputPath}: seconds between targets, or {each | amount, from: "start" | "end" | "center" | "edges" | "random" | index}`,
    )
  const { each, amount, from = 'start' } = stagger
  // `Object.hasOwn` rejects inherited names such as `toString`, which a plain lookup would find.
  if (!finite(from) && !(typeof from === 'string' && Object.hasOwn(STAGGER_ORDERS, from)))
    return throwScriptError(`${inputPath}.from: "start", "end", "center", "edges", "random" or an index`)
  return { each: finite(each) ? each : 0, ...(finite(amount) && { amount }), from: from as string | number }
}

/** Returns how many seconds each target waits before it starts. */
export function calculateStaggerDelays(count: number, stagger: unknown, inputPath: string): number[] {
  const { each, amount, from } = parseStagger(stagger, inputPath)
  if (count <= 1) return Array<number>(count).fill(0)
  const distances =
    typeof from === 'number'
      ? Array.from({ length: count }, (_, i) => Math.abs(i - from))
      : staggerSteps(count, STAGGER_ORDERS[from])
  const nearest = minOf(distances)
  // Subtracting the smallest distance lets at least one target start at once, even if the index is
  // out of range: 3 targets from index 5 have distances 5, 4, 3 and ranks 2, 1, 0.
  const ranks = distances.map((distance) => distance - nearest)
  const last = maxOf(ranks)
  // `amount` is the longest wait and takes precedence over `each`. If all ranks are 0, as for two
  // targets from the center, dividing by `last` would make the delays NaN.
  const step = amount === undefined ? each : last > 0 ? amount / last : 0
  return ranks.map((rank) => rank * step)
}
