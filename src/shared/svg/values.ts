import type { Rgba } from '../design/color.ts'
import { findNamedColor, parseCssColor, parseCssFunction } from '../design/parse-color.ts'
import { IDENTITY_MATRIX, type Matrix, multiply, rotation, scaling, translation } from '../geometry/matrix.ts'

/** Parses the values of SVG attributes: numbers, lengths, transforms, colours and references. */

/**
 * Matches a number. Nothing follows the number in the pattern, so matching never has to go back over its digits. In a
 * long sequence of digits, that could take very long.
 */
export const NUMBER = /[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:[eE][+-]?\d+)?/
const ALL_NUMBERS = new RegExp(NUMBER, 'g')
const FIRST_NUMBER = new RegExp(NUMBER, 'y')

/** Returns all numbers in a text, regardless of the characters between them. */
export const parseNumbers = (text: string | undefined): number[] =>
  text?.match(ALL_NUMBERS)?.map(Number) ?? []

const PIXELS_PER = new Map(
  Object.entries({
    '': 1,
    px: 1,
    pt: 96 / 72,
    pc: 16,
    mm: 96 / 25.4,
    cm: 96 / 2.54,
    in: 96,
    em: 16,
    rem: 16,
  }),
)

/**
 * Converts a length to pixels. A percentage is relative to `percentageBase` and invalid without it. Returns `fallback`
 * for invalid values.
 */
export function parseLength(text: string | undefined, fallback: number, percentageBase = Number.NaN): number {
  const plain = text?.trim() ?? ''
  FIRST_NUMBER.lastIndex = 0
  const [digits] = FIRST_NUMBER.exec(plain) ?? []
  if (!digits) return fallback
  const unit = plain.slice(digits.length).toLowerCase()
  const value =
    unit === '%'
      ? (Number(digits) * percentageBase) / 100
      : Number(digits) * (PIXELS_PER.get(unit) ?? Number.NaN)
  return Number.isFinite(value) ? value : fallback
}

/**
 * Whether a length is given in a unit for print, such as millimetres or inches. Programs for plotting and technical
 * drawing do this.
 */
const hasPrintUnit = (text: string | undefined): boolean => /[\d.](?:mm|cm|in|pt|pc)\s*$/i.test(text ?? '')

/**
 * Returns the factor that keeps the printed size of a drawing whose size is given in millimetres, inches or similar
 * units. SVG has 96 pixels per inch, while designs are printed with 72.
 */
export const printScale = (width: string | undefined, height: string | undefined): number =>
  hasPrintUnit(width) || hasPrintUnit(height) ? 72 / 96 : 1

/**
 * Parses an opacity or the position of a colour stop, which can be a number or a percentage. The result is between 0
 * and 1.
 */
export const parseFraction = (text: string | undefined, fallback = 1): number =>
  Math.min(1, Math.max(0, parseLength(text, fallback, 1)))

export interface Size {
  width: number
  height: number
}

/**
 * Returns the length to which percentages refer in values that are neither horizontal nor vertical, such as a radius.
 */
export const diagonalReference = ({ width, height }: Size): number => Math.hypot(width, height) / Math.SQRT2

export const radians = (degrees: number): number => (degrees * Math.PI) / 180

const TRANSFORMS: Record<string, (values: number[]) => Matrix> = {
  matrix: ([m00, m10, m01, m11, m02, m12]) =>
    m12 === undefined ? IDENTITY_MATRIX : { m00, m01, m02, m10, m11, m12 },
  translate: ([x = 0, y = 0]) => translation(x, y),
  scale: ([x = 1, y = x]) => scaling(x, y),
  rotate: ([angle = 0, x, y]) =>
    y === undefined ? rotation(radians(angle)) : rotation(radians(angle), x, y),
  skewX: ([angle = 0]) => ({ ...IDENTITY_MATRIX, m01: Math.tan(radians(angle)) }),
  skewY: ([angle = 0]) => ({ ...IDENTITY_MATRIX, m10: Math.tan(radians(angle)) }),
}
const TRANSFORM_NAMES = Object.keys(TRANSFORMS)

export function parseTransform(text: string | undefined): Matrix {
  let product: Matrix = IDENTITY_MATRIX
  for (const call of text?.split(')').slice(0, -1) ?? []) {
    const open = call.indexOf('(')
    const head = call.slice(0, Math.max(0, open)).trimEnd()
    const name = TRANSFORM_NAMES.find((each) => head.endsWith(each))
    if (name) product = multiply(product, TRANSFORMS[name](parseNumbers(call.slice(open))))
  }
  return product
}

export type ViewBox = readonly [x: number, y: number, width: number, height: number]

/** Parses a view box. Returns null if it is invalid or has no area. */
export function parseViewBox(text: string | undefined): ViewBox | null {
  const [x, y, width, height, more] = parseNumbers(text)
  return width > 0 && height > 0 && more === undefined ? [x, y, width, height] : null
}

/** Returns the transform that fits the contents of a view box into a size. */
export function fitViewBoxMatrix(
  [x, y, w, h]: ViewBox,
  width: number,
  height: number,
  preserveAspectRatio = 'xMidYMid meet',
): Matrix {
  const [align, mode] = preserveAspectRatio.trim().split(/\s+/)
  if (align === 'none') return multiply(scaling(width / w, height / h), translation(-x, -y))
  const scale = (mode === 'slice' ? Math.max : Math.min)(width / w, height / h)
  const part = (axis: string) => (align.includes(`${axis}Mid`) ? 0.5 : align.includes(`${axis}Max`) ? 1 : 0)
  return {
    ...scaling(scale, scale),
    m02: (width - w * scale) * part('x') - x * scale,
    m12: (height - h * scale) * part('Y') - y * scale,
  }
}

const MAX_COLOR_LENGTH = 100
const HEX = /^#(?:[0-9a-f]{3,4}|[0-9a-f]{6}|[0-9a-f]{8})$/

/**
 * Parses a colour, or returns null if it is invalid. With `isDisplayP3`, Display P3 colours keep their numbers, because
 * the document has that colour profile.
 */
export function parseColor(text: string, isDisplayP3 = false): Rgba | null {
  const plain = text.trim().toLowerCase()
  if (plain.length > MAX_COLOR_LENGTH) return null
  if (isDisplayP3 && parseCssFunction(plain, /color/, 4))
    return parseCssColor(plain.replace('display-p3', 'srgb'))
  // `parseCssColor` also accepts hexadecimal digits without "#", so a word such as "bad" would be a colour
  const spelled = plain === 'transparent' || HEX.test(plain) || plain.endsWith(')') || findNamedColor(plain)
  return spelled ? parseCssColor(plain) : null
}

/**
 * Parses a reference such as `url(#id)`, and the text after it. The id is null if the URL leads outside the document,
 * since such references are never followed.
 */
export function parseUrlReference(text: string): { id: string | null; rest: string } | null {
  const plain = text.trim()
  const end = plain.indexOf(')')
  if (!plain.startsWith('url(') || end < 0) return null
  const address = plain.slice(4, end).replace(/["']/g, '').trim()
  return { id: address[0] === '#' ? address.slice(1) : null, rest: plain.slice(end + 1) }
}
