/*
 * Checks a list of tweens and plays it through once, in order, while collecting keyframes for each
 * layer and channel. Order matters: a tween may take its start value from keyframes that earlier
 * ones wrote, and its position is resolved against the times and labels gathered so far. Those
 * running times are in seconds from the script's start; the offset is added when keyframes are
 * written and results are returned. Invalid input aborts the whole script with an error, while
 * unsuitable layers only lead to warnings.
 */
import { isObject } from '../../json.ts'
import type { TextElementDelayOrder } from '../../schema/index.ts'
import { type Ease, parseEase } from './parse-ease.ts'
import {
  type Channel,
  type ChannelValue,
  parseTransformOrigin,
  parseTweenProps,
  type TweenProps,
  throwScriptError,
} from './parse-values.ts'
import {
  calculateStaggerDelays,
  type PreviousTweenTimes,
  parseStagger,
  resolveTweenStart,
  STAGGER_ORDERS,
} from './tween-times.ts'
import { keyframeValueAt, type ScriptKeyframe, writeHoldKeyframe, writeTween } from './write-keyframes.ts'

/**
 * Converts a script of tweens, similar to those of web animation libraries, to keyframes for each layer. It doesn't
 * change the document.
 */

export type TextPart = 'CHARACTER' | 'WORD' | 'LINE'

/** Functions with which the compiler reads the document. */
export interface ScriptDocument {
  /**
   * Finds the layers that a tween's targets mean. `at` is the place in the script, for messages.
   */
  resolve(targets: unknown, at: string): { ids: string[]; warnings: string[] }
  /** Returns a channel's value without animation, or null if the layer doesn't have such a property. */
  staticValueOf(id: string, channel: Channel): ChannelValue | null
  /** Returns the keyframes that the layer already has. */
  existingKeyframesOf(id: string, channel: Channel): readonly ScriptKeyframe[]
  /** Returns the number of characters, words or lines of a text, or null for other layers. */
  countTextParts(id: string, split: TextPart): number | null
}

/**
 * How the parts of a text start one after another. The delay is in whole milliseconds and never
 * negative.
 */
export interface TextSplit {
  grouping: TextPart
  order: TextElementDelayOrder
  delayMs: number
}
/**
 * A later tween replaces `origin`, but the first `split` stays. `channels` can be empty, for
 * instance if a tween only sets the origin.
 */
export interface CompiledLayer {
  channels: Map<Channel, ScriptKeyframe[]>
  origin?: { x: number; y: number }
  split?: TextSplit
}
/**
 * `start` includes the tween's delay, but not the stagger of single layers. `end` is when the last
 * layer or text part finishes. Both include the script's offset.
 */
export interface CompiledTween {
  index: number
  targets: string[]
  start: number
  end: number
  label?: string
}
export interface CompiledScript {
  warnings: string[]
  layers: Map<string, CompiledLayer>
  tweens: CompiledTween[]
  labels: Map<string, number>
  end: number
}

const MAX_TWEENS = 500
/**
 * Limits the keyframes counted while writing, over all layers together. The count never goes down,
 * even if later tweens replace earlier keyframes.
 */
const MAX_KEYFRAMES = 20_000
const MAX_DURATION_S = 600
const TWEEN_DEFAULTS = { duration: 0.5, delay: 0, ease: 'power1.out' }
const TWEEN_KEYS: readonly string[] = [
  ...['targets', 'to', 'from', 'duration', 'delay', 'ease', 'position', 'label', 'stagger'],
  ...['transformOrigin', 'split'],
]
const TEXT_PARTS_BY_NAME: Readonly<Record<string, TextPart>> = {
  chars: 'CHARACTER',
  words: 'WORD',
  lines: 'LINE',
}

interface Tween {
  to: TweenProps | null
  from: TweenProps | null
  duration: number
  delay: number
  ease: Ease
  origin?: { x: number; y: number }
  split?: TextPart
}

/**
 * Checks one tween and fills in its timing. Its targets, position, label and stagger are left to
 * `compileScript`.
 */
function parseTween(
  raw: Record<string, unknown>,
  defaults: Record<string, unknown>,
  inputPath: string,
): Tween {
  // Rejects unknown names, so that a misspelt field causes an error instead of being ignored.
  for (const key of Object.keys(raw))
    if (!TWEEN_KEYS.includes(key))
      throwScriptError(`${inputPath}.${key}: a tween takes ${TWEEN_KEYS.join(', ')}`)
  // Anything but an object becomes an empty one, only so that the timing lookups below work.
  // `parseTweenProps` gets the raw values.
  const [to, from] = [raw.to, raw.from].map((props) => (isObject(props) ? props : {}))
  // The tween's own field comes first, then `to`, `from`, the script's defaults and the built-in
  // ones. With `to.duration` 1 and a default of 2, the result is 1. `easing` is accepted inside
  // `to` and `from`, after `ease`. A 0 counts as given.
  const timing = (name: 'duration' | 'delay' | 'ease') => {
    const easing = name === 'ease' ? (to!.easing ?? from!.easing) : undefined
    return raw[name] ?? to![name] ?? from![name] ?? easing ?? defaults[name] ?? TWEEN_DEFAULTS[name]
  }
  // Numeric strings, NaN and infinite values are errors. A delay may be negative to start a tween
  // earlier, whereas a duration is at least 0.
  const seconds = (name: 'duration' | 'delay', least: number) => {
    const value = timing(name)
    return typeof value === 'number' && Number.isFinite(value) && value >= least
      ? value
      : throwScriptError(`${inputPath}.${name}: seconds`)
  }
  // `transformOrigin` alone is enough: such a tween sets the layer's origin without writing
  // keyframes.
  if (raw.to == null && raw.from == null && raw.transformOrigin == null)
    throwScriptError(`${inputPath}: to and / or from: the properties to animate`)
  const split = raw.split == null ? undefined : TEXT_PARTS_BY_NAME[String(raw.split).toLowerCase()]
  if (raw.split != null && !split) throwScriptError(`${inputPath}.split: "chars", "words" or "lines"`)
  return {
    to: raw.to == null ? null : parseTweenProps(raw.to, `${inputPath}.to`),
    from: raw.from == null ? null : parseTweenProps(raw.from, `${inputPath}.from`),
    duration: seconds('duration', 0),
    delay: seconds('delay', -MAX_DURATION_S),
    ease: parseEase(timing('ease'), `${inputPath}.ease`),
    ...(raw.transformOrigin != null && {
      origin: parseTransformOrigin(raw.transformOrigin, `${inputPath}.transformOrigin`),
    }),
    ...(split && { split }),
  }
}

/**
 * Compiles a script that starts at `offset` seconds. With `merge`, the layers' existing keyframes are kept where no
 * tween replaces them.
 */
export function compileScript(
  { tweens, defaults }: { tweens: unknown; defaults?: unknown },
  scriptDocument: ScriptDocument,
  { offset = 0, merge = false }: { offset?: number; merge?: boolean } = {},
): CompiledScript {
  if (!Array.isArray(tweens) || tweens.length === 0)
    return throwScriptError('tweens: a list of {targets, to, …}')
  if (tweens.length > MAX_TWEENS) return throwScriptError(`tweens: at most ${MAX_TWEENS}`)
  const usual = isObject(defaults) ? defaults : {}
  const layers = new Map<string, CompiledLayer>()
  const warnings = new Set<string>()
  const context: PreviousTweenTimes = { end: 0, prevStart: 0, prevEnd: 0, labels: new Map() }
  const compiled: CompiledTween[] = []
  let written = 0

  const layerOf = (id: string): CompiledLayer => {
    const layer = layers.get(id) ?? { channels: new Map() }
    layers.set(id, layer)
    return layer
  }
  // Returns the list stored for the channel, which the writing functions change in place. With
  // `merge`, it starts as a copy of the layer's existing keyframes, so the document's own list
  // stays as it is. Channels that no tween touches don't appear in the result.
  const keysOf = (id: string, channel: Channel, rest: ChannelValue | null): ScriptKeyframe[] | null => {
    if (rest === null) {
      warnings.add(`${id} can't animate ${channel}`)
      return null
    }
    const { channels } = layerOf(id)
    const keys = channels.get(channel) ?? (merge ? [...scriptDocument.existingKeyframesOf(id, channel)] : [])
    channels.set(channel, keys)
    return keys
  }
  const write = (id: string, { to, from, duration, ease }: Tween, start: number) => {
    for (const channel of new Set([...(from?.keys() ?? []), ...(to?.keys() ?? [])])) {
      const rest = scriptDocument.staticValueOf(id, channel)
      const keys = keysOf(id, channel, rest)
      if (!keys || rest === null) continue
      // Must be read before writing. It stands in for the side that the tween leaves out: after a
      // tween to opacity 0.5, one with only `to: 1` runs from 0.5 to 1.
      const now = keyframeValueAt(keys, start, rest)
      const [a, b] = [from?.get(channel) ?? now, to?.get(channel) ?? now]
      // Without a duration there is only one value to set: the one from `to` if it has the
      // channel, otherwise the one from `from`.
      if (duration === 0) writeHoldKeyframe(keys, start, rest, to?.has(channel) ? b : a)
      else writeTween(keys, start, start + duration, a, b, ease)
      written += ease.length + 1
      if (written > MAX_KEYFRAMES) throwScriptError(`tweens: more than ${MAX_KEYFRAMES} keyframes`)
    }
  }

  for (const [index, raw] of (tweens as unknown[]).entries()) {
    const at = `tweens[${index}]`
    if (!isObject(raw)) return throwScriptError(`${at}: {targets, to, from, duration, position …}`)
    const tween = parseTween(raw, usual, at)
    const { ids, warnings: unfound } = scriptDocument.resolve(raw.targets, `${at}.targets`)
    for (const warning of unfound) warnings.add(warning)
    const place = resolveTweenStart(raw.position, context, `${at}.position`)
    const start = place + tween.delay
    const label = typeof raw.label === 'string' && raw.label.trim() ? raw.label.trim() : undefined
    // The label marks the place before the delay: position 2 with delay 0.5 gives a label at 2 and
    // a start at 2.5. It is set after the position was resolved, so a tween can't refer to its own
    // label.
    if (label) context.labels.set(label, place)
    // with `split`, the stagger applies to the parts of each text, not to the layers
    const stagger = parseStagger(raw.stagger, `${at}.stagger`)
    const delays = tween.split
      ? ids.map(() => 0)
      : calculateStaggerDelays(ids.length, raw.stagger, `${at}.stagger`)
    let end = start + tween.duration
    for (const [i, id] of ids.entries()) {
      const begins = offset + start + delays[i]!
      // Tolerates half a millisecond of rounding error. Such a start is then moved to 0 when the
      // tween is written.
      if (begins < -0.0005) throwScriptError(`${at}: begins before the timeline, at ${begins} s`)
      if (begins + tween.duration > MAX_DURATION_S) throwScriptError(`${at}: ends after ${MAX_DURATION_S} s`)
      write(id, tween, Math.max(0, begins))
      if (tween.origin) layerOf(id).origin = tween.origin
      const count = tween.split ? scriptDocument.countTextParts(id, tween.split) : null
      if (tween.split && count === null) warnings.add(`${at}.split: ${id} is no text`)
      if (count !== null) splitLayer(id, tween.split!, count)
      // Once a text is split, all later tweens also animate it part by part. This makes them take longer.
      const { split } = layerOf(id)
      // The last part starts this much later than the first: 10 characters with 30 ms between them
      // add 9 × 0.03 = 0.27 s.
      const spread = split
        ? (split.delayMs / 1000) * ((scriptDocument.countTextParts(id, split.grouping) ?? 1) - 1)
        : 0
      end = Math.max(end, start + delays[i]! + tween.duration + spread)
    }
    compiled.push({ index, targets: ids, start: offset + start, end: offset + end, ...(label && { label }) })
    // These times stay without the offset, as positions are resolved relative to the script. `end`
    // never moves back: if the script already reaches 3 s and this tween ends at 2 s, only
    // `prevEnd` becomes 2.
    Object.assign(context, { prevStart: start, prevEnd: end, end: Math.max(context.end, end) })

    function splitLayer(id: string, grouping: TextPart, count: number) {
      const gaps = Math.max(1, count - 1)
      // `amount` is the total delay, shared among the gaps: 0.9 s over 10 characters gives 100 ms
      // each. `gaps` is at least 1, so a single part causes no division by zero. An `each` of 0
      // also falls back to 30 ms.
      const each = stagger.amount === undefined ? stagger.each || 0.03 : stagger.amount / gaps
      const order = typeof stagger.from === 'number' ? 'LEFT_RIGHT' : STAGGER_ORDERS[stagger.from]!
      const split: TextSplit = { grouping, order, delayMs: Math.round(Math.max(0, each) * 1000) }
      const layer = layerOf(id)
      // Comparing as JSON works because both objects are built here with the same order of fields.
      if (layer.split && JSON.stringify(layer.split) !== JSON.stringify(split))
        warnings.add(`${at}.split: a text has one way to split; ${id} keeps its first`)
      else layer.split = split
    }
  }
  return {
    warnings: [...warnings],
    layers,
    tweens: compiled,
    end: offset + context.end,
    labels: new Map([...context.labels].map(([name, time]) => [name, offset + time])),
  }
}
