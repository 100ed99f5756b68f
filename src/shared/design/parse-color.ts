/** Parses and formats colours in the notations of users and style sheets. */
import {
  clamp01,
  hexDigitsToRgba,
  hexToRgba,
  hslToRgb,
  labToRgb,
  normalizeHex,
  oklabToRgb,
  p3ToSrgb,
  type Rgb,
  type Rgba,
  rgbToHex,
} from './color.ts'
import { NAMED } from './named-colors.ts'

export function findNamedColor(name: string): string | null {
  const plain = name.trim().toLowerCase()
  return Object.hasOwn(NAMED, plain) ? `#${NAMED[plain]}` : null
}

export function rgbaToCss({ r, g, b, a }: Rgba): string {
  if (a >= 1) return rgbToHex({ r, g, b })
  const bytes = [r, g, b].map((channel) => Math.round(clamp01(channel) * 255))
  return `rgba(${bytes.join(', ')}, ${Math.round(Math.max(0, a) * 1000) / 1000})`
}

/** Adds an opacity in percent to a hex colour. Returns the result as a CSS colour. */
export function hexWithOpacity(hex: string, percent: number): string {
  const color = hexToRgba(hex)
  return color ? rgbaToCss({ ...color, a: clamp01(percent / 100) }) : hex
}

/**
 * Parses the arguments of a CSS function such as `rgb(1 2 3 / 50%)`. Alpha follows a slash or, in the older notation,
 * is an additional argument after `channelCount` others.
 */
export function parseCssFunction(
  text: string,
  namePattern: RegExp,
  channelCount = 3,
): { args: string[]; alpha?: string } | null {
  const [, inside] = new RegExp(`^(?:${namePattern.source})\\(([^]*)\\)$`, 'i').exec(text) ?? []
  if (inside === undefined) return null
  const [channels = '', alpha] = inside.split('/')
  const args = channels
    .trim()
    .split(/\s*,\s*|\s+/)
    .filter(Boolean)
  if (alpha !== undefined) return { args, alpha: alpha.trim() }
  return args.length === channelCount + 1
    ? { args: args.slice(0, channelCount), alpha: args[channelCount] }
    : { args }
}

/**
 * Parses a CSS number, which can also be a percentage of `percentBase`, an angle or `none`. Angles are converted to
 * degrees. Returns NaN for any other text.
 */
function parseCssNumber(text: string, percentBase = 1): number {
  if (text === 'none') return 0
  const [, number, unit] = /^([+-]?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?)(%|deg|grad|rad|turn)?$/.exec(text) ?? []
  const factor = {
    '': 1,
    '%': percentBase / 100,
    deg: 1,
    grad: 0.9,
    rad: 180 / Math.PI,
    turn: 360,
  }[unit ?? '']
  return number === undefined || factor === undefined ? Number.NaN : Number(number) * factor
}

interface Form {
  name: RegExp
  references: readonly [number, number, number]
  read: (x: number, y: number, z: number) => Rgb
}

const polarToCartesian = (chroma: number, hue: number) => {
  const angle = (hue * Math.PI) / 180
  return [chroma * Math.cos(angle), chroma * Math.sin(angle)] as const
}

const RGB: Form = {
  name: /rgba?/,
  references: [255, 255, 255],
  read: (r, g, b) => ({ r: r / 255, g: g / 255, b: b / 255 }),
}
const FORMS: readonly Form[] = [
  {
    name: /hsla?/,
    references: [1, 100, 100],
    read: (h, s, l) => hslToRgb({ h, s: clamp01(s / 100), l: clamp01(l / 100) }),
  },
  { name: /lab/, references: [100, 125, 125], read: labToRgb },
  { name: /oklch/, references: [1, 0.4, 1], read: (L, c, h) => oklabToRgb(L, ...polarToCartesian(c, h)) },
  { name: /oklab/, references: [1, 0.4, 0.4], read: oklabToRgb },
]

export interface ParsedColor {
  color: Rgba
  /** Whether the text contained an alpha value. */
  alpha: boolean
}

export interface ParseOptions {
  /** Whether to read an alpha value from the text. If false, alpha values are ignored and the colour is opaque. */
  alpha?: boolean
  /** Whether the whole text must be a colour. Otherwise, a hex colour within other text is found too. */
  strict?: boolean
}

export function parseColor(text: string, options: ParseOptions = {}): ParsedColor | null {
  const { alpha = true, strict = false } = options
  const plain = text.trim().toLowerCase()
  if (!plain) return null
  // Checked first, because some letters of this word are also hex digits.
  if (plain === 'transparent') return alpha ? { color: { r: 0, g: 0, b: 0, a: 0 }, alpha } : null
  const answer = (rgb: Rgb, alphaText?: string): ParsedColor | null => {
    const a = alphaText === undefined ? 1 : parseCssNumber(alphaText)
    if (![rgb.r, rgb.g, rgb.b, a].every(Number.isFinite)) return null
    return {
      color: { r: clamp01(rgb.r), g: clamp01(rgb.g), b: clamp01(rgb.b), a: alpha ? clamp01(a) : 1 },
      alpha: alpha && alphaText !== undefined,
    }
  }
  const channels = (args: readonly string[], references: Form['references']) =>
    references.map((reference, at) => parseCssNumber(args[at] ?? '', reference)) as [number, number, number]
  const form = ({ name, references, read }: Form) => {
    const found = parseCssFunction(plain, name)
    return found?.args.length === 3 ? { found, rgb: read(...channels(found.args, references)) } : null
  }

  const rgb = form(RGB)
  if (rgb) return answer(rgb.rgb, rgb.found.alpha)
  const wide = parseCssFunction(plain, /color/, 4)
  if (wide?.args.length === 4 && (wide.args[0] === 'srgb' || wide.args[0] === 'display-p3')) {
    const [r, g, b] = channels(wide.args.slice(1), [1, 1, 1])
    return answer(wide.args[0] === 'srgb' ? { r, g, b } : p3ToSrgb(r, g, b), wide.alpha)
  }
  const named = findNamedColor(plain)
  if (named) return answer(hexDigitsToRgba(named.slice(1)) as Rgba)
  for (const one of FORMS) {
    const read = form(one)
    if (read) return answer(read.rgb, read.found.alpha)
  }
  // An invalid function such as "rgb(1 2)" isn't a colour, although it contains hex digits.
  if (plain.includes('(')) return null
  // Prefer digits after a "#". In "color: #ef0a48;", the letter "c" is also a hex digit.
  const digits = strict
    ? /^#?([0-9a-f]+);?$/.exec(plain)?.[1]
    : (/#([0-9a-f]+)/.exec(plain)?.[1] ?? /[0-9a-f]+/.exec(plain)?.[0])
  const color = digits && hexDigitsToRgba(digits, alpha)
  if (!color) return null
  return { color, alpha: alpha && (digits.length >= 7 || digits.length === 4 || digits.length === 5) }
}

/** Parses a colour from a style sheet. */
export const parseCssColor = (text: string): Rgba | null => parseColor(text, { strict: true })?.color ?? null

/** Parses the text in a colour field. Returns the colour and, if the text contains one, its opacity in percent. */
export function parseTypedColor(text: string): { hex: string; opacity?: number } | null {
  const [, before, percent] = /^(.*?\S)[\s,]+(\d+(?:\.\d+)?)\s*%$/.exec(text.trim()) ?? []
  if (before !== undefined && !before.includes('(')) {
    const parsed = parseColor(before, { alpha: false })
    return parsed && { hex: rgbToHex(parsed.color), opacity: Math.min(100, Math.round(Number(percent))) }
  }
  const parsed = parseColor(text)
  if (!parsed) return null
  const hex = normalizeHex(rgbToHex(parsed.color)) as string
  return parsed.alpha ? { hex, opacity: Math.round(parsed.color.a * 100) } : { hex }
}
