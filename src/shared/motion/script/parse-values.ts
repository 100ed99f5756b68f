/*
 * Checks the untyped values of a script and converts them to numbers, colours, trim ranges and
 * origins. `parseTweenProps` is the entry point for a tween's properties: it maps each name to its
 * channels and passes the value to the parser for that kind. The parsers either return a complete
 * result or throw a `ScriptError` that starts with the given path. They don't limit numbers to a
 * range.
 */
import { hexDigitsToRgba, type Rgba } from '../../design/color.ts'
import { isObject } from '../../json.ts'

/** Reads the property values of tweens, which use the notation of web animation libraries. */

/** Thrown if a script is invalid. The message starts with the location of the invalid value. */
export class ScriptError extends Error {
  override readonly name = 'ScriptError'
}
/**
 * Callers write `return throwScriptError(…)`, because TypeScript doesn't treat a bare call of this
 * constant as the end of a branch: its `never` is inferred from the arrow function, not declared
 * on the constant.
 */
export const throwScriptError = (message: string): never => {
  throw new ScriptError(message)
}

/** The properties that tweens can animate. `scale` is missing because it sets both `scaleX` and `scaleY`. */
const CHANNELS = [
  ...(['x', 'y', 'rotate', 'skewX', 'scaleX', 'scaleY', 'opacity', 'width', 'height'] as const),
  ...(['cornerRadius', 'strokeWeight', 'fill', 'stroke', 'blur', 'trimStart', 'trimEnd'] as const),
  ...(['arcStart', 'arcEnd', 'arcInnerRadius', 'starInnerRadius', 'pointCount', 'gap'] as const),
  ...(['paddingLeft', 'paddingTop', 'paddingRight', 'paddingBottom'] as const),
]
/**
 * Derived from the list, so a channel added there is also accepted by `isChannel` and named in the
 * error for unknown properties.
 */
export type Channel = (typeof CHANNELS)[number]
export type ChannelValue = number | Rgba
export type TweenProps = Map<Channel, ChannelValue>

/**
 * May stand among the properties; `parseTweenProps` skips them without checking their values.
 */
const TIMING_KEYS: ReadonlySet<string> = new Set(['duration', 'delay', 'ease', 'easing'])

/** Alternative names, each for one or several channels. */
const CHANNEL_ALIASES: Readonly<Record<string, readonly Channel[]>> = {
  scale: ['scaleX', 'scaleY'],
  rotation: ['rotate'],
  rotateZ: ['rotate'],
  autoAlpha: ['opacity'],
  alpha: ['opacity'],
  borderRadius: ['cornerRadius'],
  backgroundColor: ['fill'],
  background: ['fill'],
  color: ['fill'],
  strokeWidth: ['strokeWeight'],
  translateX: ['x'],
  translateY: ['y'],
  itemSpacing: ['gap'],
  padding: ['paddingTop', 'paddingRight', 'paddingBottom', 'paddingLeft'],
  paddingX: ['paddingLeft', 'paddingRight'],
  paddingY: ['paddingTop', 'paddingBottom'],
}

const isChannel = (name: string): name is Channel => (CHANNELS as readonly string[]).includes(name)
const isFiniteNumber = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value)

function parseNumber(value: unknown, inputPath: string): number {
  if (isFiniteNumber(value)) return value
  // Units are dropped, not converted: "20px" is 20 and "-90deg" is -90. Any other unit, as in
  // "40em", is refused.
  const [, digits] =
    (typeof value === 'string' && /^(-?(?:\d+\.?\d*|\.\d+))(?:px|deg)?$/.exec(value.trim())) || []
  return digits === undefined ? throwScriptError(`${inputPath}: a number`) : Number(digits)
}

export function parseColor(value: unknown, inputPath: string): Rgba {
  if (isObject(value)) {
    const { r, g, b, a } = value
    if (isFiniteNumber(r) && isFiniteNumber(g) && isFiniteNumber(b))
      return { r, g, b, a: isFiniteNumber(a) ? a : 1 }
  }
  const text = typeof value === 'string' ? value.trim() : ''
  const [, digits] = /^#((?:[\da-f]{3,4}){1,2})$/i.exec(text) ?? []
  const read = digits ? hexDigitsToRgba(digits) : null
  if (read) return read
  const [, inside] = /^rgba?\((.*)\)$/i.exec(text) ?? []
  // A percentage becomes a share of 255, so that it has the same scale as a plain colour number.
  const [r, g, b, a = 1] = (inside?.split(/[\s,/]+/).filter(Boolean) ?? []).map((part) =>
    part.endsWith('%') ? (Number.parseFloat(part) / 100) * 255 : Number.parseFloat(part),
  )
  if (isFiniteNumber(r) && isFiniteNumber(g) && isFiniteNumber(b))
    return { r: r / 255, g: g / 255, b: b / 255, a: isFiniteNumber(a) ? (a > 1 ? a / 255 : a) : 1 }
  return throwScriptError(`${inputPath}: a colour — "#ff5500", "rgb(255, 85, 0)" or {r, g, b, a} in 0–1`)
}

export function parseTrimRange(value: unknown, inputPath: string): { start: number; end: number } {
  // A single value is the end of a range that starts at 0, so `true` stands for the whole path and
  // "40%" for 0 to 0.4. Arrays of any length but 2 stay one part and fail below as not a number.
  const parts: readonly unknown[] =
    value === true
      ? [1]
      : typeof value === 'string'
        ? value.trim().split(/\s+/)
        : Array.isArray(value) && value.length === 2
          ? value
          : [value]
  const shares = parts.map((part) => {
    const share = typeof part === 'string' ? Number.parseFloat(part) : part
    return isFiniteNumber(share) ? (String(part).endsWith('%') ? share / 100 : share) : Number.NaN
  })
  if (shares.length > 2 || shares.some(Number.isNaN))
    return throwScriptError(`${inputPath}: "0% 100%", "40%", a number 0–1 or [start, end]`)
  return shares.length === 1 ? { start: 0, end: shares[0]! } : { start: shares[0]!, end: shares[1]! }
}

/**
 * Each keyword sets only its own axis. `center` sets none, as both axes start at 50.
 */
const ORIGIN_KEYWORDS: Readonly<Record<string, { x?: number; y?: number }>> = {
  left: { x: 0 },
  right: { x: 100 },
  top: { y: 0 },
  bottom: { y: 100 },
  center: {},
}

/** Parses the point around which a layer rotates and scales. Returns it in percent of the layer's size. */
export function parseTransformOrigin(value: unknown, inputPath: string): { x: number; y: number } {
  const refused = () => throwScriptError(`${inputPath}: "50% 50%", "center", "left top" … or [x%, y%]`)
  if (Array.isArray(value)) {
    const [x, y] = value as unknown[]
    return value.length === 2 && isFiniteNumber(x) && isFiniteNumber(y) ? { x, y } : refused()
  }
  if (typeof value !== 'string' || !value.trim()) return refused()
  const numbers: number[] = []
  let origin = { x: 50, y: 50 }
  for (const part of value.trim().toLowerCase().split(/\s+/)) {
    if (Object.hasOwn(ORIGIN_KEYWORDS, part)) origin = { ...origin, ...ORIGIN_KEYWORDS[part] }
    else if (/^-?(?:\d+\.?\d*|\.\d+)%?$/.test(part)) numbers.push(Number.parseFloat(part))
    else refused()
  }
  // Numbers take precedence over keywords, and a single number counts for both axes: "25%" gives
  // 25 and 25.
  const [x, y = x] = numbers
  return x === undefined ? origin : { x, y: y! }
}

/** Reads the properties of a tween. If several names set the same channel, the last one counts. */
export function parseTweenProps(raw: unknown, inputPath: string): TweenProps {
  if (!isObject(raw)) return throwScriptError(`${inputPath}: an object of properties ({opacity: 0, y: 40 …})`)
  const props: TweenProps = new Map()
  // The order of the keys matters: `{ padding: 10, paddingLeft: 20 }` ends with 20 on the left,
  // the reverse order with 10.
  for (const [key, value] of Object.entries(raw)) {
    if (TIMING_KEYS.has(key)) continue
    const place = `${inputPath}.${key}`
    if (key === 'drawSVG' || key === 'draw') {
      const { start, end } = parseTrimRange(value, place)
      props.set('trimStart', start).set('trimEnd', end)
      continue
    }
    // `Object.hasOwn` makes sure that a key such as "toString" isn't taken for an alias because
    // every object inherits it.
    const channels = Object.hasOwn(CHANNEL_ALIASES, key)
      ? CHANNEL_ALIASES[key]!
      : isChannel(key)
        ? [key]
        : null
    if (!channels)
      return throwScriptError(
        `${place}: not a property animate knows — ${CHANNELS.join(', ')}, scale, drawSVG, padding, paddingX, paddingY (and GSAP's aliases: rotation, autoAlpha, borderRadius, backgroundColor …)`,
      )
    for (const channel of channels)
      props.set(
        channel,
        channel === 'fill' || channel === 'stroke' ? parseColor(value, place) : parseNumber(value, place),
      )
  }
  return props
}
