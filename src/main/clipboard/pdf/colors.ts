import { type ColorTriple, clamp01, linearToSrgb } from '../../../shared/design/color.ts'
import { createPdfFunction } from './functions.ts'
import { isDict, isStream, nameOf, type PdfEntries, type PdfValue, textOf } from './lexer.ts'
import type { PdfFile } from './pdf-file.ts'

export interface PdfColorSpace {
  /** Number of components of a colour, for example 3 for RGB */
  n: number
  initial: readonly number[]
  toRgb(components: readonly number[]): ColorTriple
  pattern?: true
}

const MAX_DEPTH = 8
/** The colour that replaces patterns that can't be converted. */
export const MID_GREY: ColorTriple = [0.5, 0.5, 0.5]

const grey = (level: number): ColorTriple => [level, level, level]

export const GRAY: PdfColorSpace = { n: 1, initial: [0], toRgb: ([level = 0]) => grey(clamp01(level)) }
const RGB: PdfColorSpace = {
  n: 3,
  initial: [0, 0, 0],
  toRgb: ([r = 0, g = 0, b = 0]) => [clamp01(r), clamp01(g), clamp01(b)],
}

/**
 * The RGB colours of all mixtures of full cyan, magenta and yellow ink on coated paper. The index is a bit mask: 1 for
 * cyan, 2 for magenta, 4 for yellow.
 */
const INKS: readonly ColorTriple[] = [
  [1, 1, 1],
  [0, 0.68, 0.94],
  [0.93, 0, 0.55],
  [0.18, 0.19, 0.57],
  [1, 0.95, 0],
  [0, 0.65, 0.32],
  [0.93, 0.11, 0.14],
  [0.21, 0.21, 0.22],
]
const BLACK_INK: ColorTriple = [0.14, 0.12, 0.13]

/**
 * Converts CMYK to RGB by interpolating between the colours of printed inks. A plain formula would give much brighter
 * colours than print has.
 */
function cmykToRgb(components: readonly number[]): ColorTriple {
  const [c, m, y, k] = [0, 1, 2, 3].map((i) => clamp01(components[i] ?? 0))
  const channel = (i: number) => {
    const mixed = INKS.reduce((sum, ink, mix) => {
      const share = (mix & 1 ? c : 1 - c) * (mix & 2 ? m : 1 - m) * (mix & 4 ? y : 1 - y)
      return sum + share * ink[i]
    }, 0)
    return mixed * (1 - k + k * BLACK_INK[i])
  }
  return [channel(0), channel(1), channel(2)]
}
const CMYK: PdfColorSpace = { n: 4, initial: [0, 0, 0, 1], toRgb: cmykToRgb }

const patternSpace = (n = 0): PdfColorSpace => ({ n, initial: [], toRgb: () => MID_GREY, pattern: true })

export function deviceColorSpace(name: string | null): PdfColorSpace | null {
  if (name === 'DeviceGray' || name === 'G' || name === 'CalGray') return GRAY
  if (name === 'DeviceRGB' || name === 'RGB' || name === 'CalRGB') return RGB
  if (name === 'DeviceCMYK' || name === 'CMYK') return CMYK
  return name === 'Pattern' ? patternSpace() : null
}

/** Returns the colour space that a value in the PDF names or describes. Unknown colour spaces are treated as RGB. */
export function resolveColorSpace(
  file: PdfFile,
  value: PdfValue | undefined,
  resources: PdfEntries | null,
  depth = 0,
): PdfColorSpace {
  if (depth > MAX_DEPTH) return RGB
  const found = file.get(value)
  const name = nameOf(found)
  if (name !== null) {
    const named = file.readDictionary(resources?.get('ColorSpace'))?.get(name)
    return (
      deviceColorSpace(name) ?? (named === undefined ? RGB : resolveColorSpace(file, named, null, depth + 1))
    )
  }
  if (!Array.isArray(found)) return RGB
  const inner = (base: PdfValue | undefined, from = resources) =>
    resolveColorSpace(file, base, from, depth + 1)
  const [, second, third, fourth] = found
  const family = nameOf(file.get(found[0]))
  switch (family) {
    case 'Lab':
      return createLabColorSpace(file.readNumbers(file.readDictionary(second)?.get('WhitePoint')))
    case 'ICCBased': {
      const profile = file.readDictionary(second)
      if (profile?.has('Alternate')) return inner(profile.get('Alternate'), null)
      const n = file.readNumber(profile?.get('N'), 3)
      return n === 1 ? GRAY : n === 4 ? CMYK : RGB
    }
    case 'Indexed':
    case 'I':
      return indexedSpace(inner(second), file.readNumber(third), readColorTable(file, fourth))
    case 'Separation':
    case 'DeviceN':
      return createSpotColorSpace(file, family, second, inner(third), fourth)
    case 'Pattern':
      return patternSpace(second === undefined ? 0 : inner(second).n)
  }
  return deviceColorSpace(family) ?? RGB
}

function readColorTable(file: PdfFile, value: PdfValue | undefined): Uint8Array {
  const found = file.get(value)
  if (isDict(found)) return (isStream(found) && file.decode(found)) || new Uint8Array()
  return Buffer.from(textOf(found) ?? '', 'latin1')
}

const indexedSpace = (base: PdfColorSpace, last: number, table: Uint8Array): PdfColorSpace => ({
  n: 1,
  initial: [0],
  toRgb([i = 0]) {
    const k = Math.max(0, Math.min(last, Math.round(i)))
    return base.toRgb(Array.from({ length: base.n }, (_, j) => (table[k * base.n + j] ?? 0) / 255))
  },
})

/**
 * Creates a colour space of named inks (spot colours). `tintTransform` is the PDF function that converts their amounts
 * to a colour in the `alternate` space.
 */
function createSpotColorSpace(
  file: PdfFile,
  family: 'Separation' | 'DeviceN',
  colorants: PdfValue | undefined,
  alternate: PdfColorSpace,
  tintTransform: PdfValue | undefined,
): PdfColorSpace {
  const names =
    family === 'Separation'
      ? [nameOf(file.get(colorants))]
      : file.readArray(colorants).map((one) => nameOf(file.get(one)))
  const mix = createPdfFunction(file, tintTransform)
  return {
    n: names.length,
    initial: names.map(() => 1),
    toRgb(tints) {
      if (names.every((name) => name === 'None')) return [1, 1, 1]
      if (!mix || (family === 'Separation' && names[0] === 'All')) return grey(1 - clamp01(tints[0] ?? 0))
      return alternate.toRgb(mix(tints))
    },
  }
}

function createLabColorSpace(whitePoint: readonly number[]): PdfColorSpace {
  const [xw = 0.9642, yw = 1, zw = 0.8249] = whitePoint
  const g = (t: number) => (t > 6 / 29 ? t ** 3 : 3 * (6 / 29) ** 2 * (t - 4 / 29))
  return {
    n: 3,
    initial: [0, 0, 0],
    toRgb([L = 0, a = 0, b = 0]) {
      const fy = (L + 16) / 116
      const [x, y, z] = [xw * g(fy + a / 500), yw * g(fy), zw * g(fy - b / 200)]
      const encoded = (linear: number) => clamp01(linearToSrgb(linear))
      return [
        encoded(3.1338561 * x - 1.6168667 * y - 0.4906146 * z),
        encoded(-0.9787684 * x + 1.9161415 * y + 0.033454 * z),
        encoded(0.0719453 * x - 0.2289914 * y + 1.4052427 * z),
      ]
    },
  }
}
