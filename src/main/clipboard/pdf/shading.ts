import type { ColorTriple } from '../../../shared/design/color.ts'
import type { Matrix } from '../../../shared/geometry/matrix.ts'
import { resolveColorSpace } from './colors.ts'
import { createPdfFunction } from './functions.ts'
import type { PdfEntries, PdfValue } from './lexer.ts'
import type { PdfFile } from './pdf-file.ts'
import { formatMatrix, formatNumber, rgbHex } from './svg-markup.ts'

const AXIAL = 2
const RADIAL = 3
/** Number of segments that approximate a gradient whose colours don't change evenly */
const GRADIENT_STEPS = 16
/** Smallest difference between two colours, in any channel from 0 to 1, that counts as a hard edge in a gradient */
const HARD_EDGE = 0.01

export interface Stop {
  /** Position along the gradient, from 0 to 1 */
  offset: number
  rgb: ColorTriple
  /** Opacity from 0 to 1; opaque if missing */
  alpha?: number
}

export interface Gradient {
  radial: boolean
  /** Start and end point of a linear gradient; centre and radius of a radial one */
  coords: readonly [number, number, number, number?]
  /** Converts the gradient's coordinates to those of the drawing */
  m: Matrix
  stops: readonly Stop[]
}

/**
 * Converts a PDF shading to a gradient. Returns null if the shading is neither linear nor radial, or if its colours
 * can't be read.
 */
export function gradientFromShading(
  file: PdfFile,
  shading: PdfValue | undefined,
  matrix: Matrix,
): Gradient | null {
  const dict = file.readDictionary(shading)
  const type = file.readNumber(dict?.get('ShadingType'))
  if (!dict || (type !== AXIAL && type !== RADIAL)) return null
  const space = resolveColorSpace(file, dict.get('ColorSpace'), null)
  const colorAt = createPdfFunction(file, dict.get('Function'))
  if (!colorAt) return null
  const [t0 = 0, t1 = 1] = file.readNumbers(dict.get('Domain'))
  const coords = file.readNumbers(dict.get('Coords'))
  const [r0, r1] = [coords[2] ?? 0, coords[5] ?? 0]
  const inner = type === RADIAL && r1 > 0 ? r0 / r1 : 0

  const stop = (t: number, rgb: ColorTriple): Stop => {
    const share = t1 === t0 ? 0 : (t - t0) / (t1 - t0)
    return { offset: Math.min(1, Math.max(0, inner + share * (1 - inner))), rgb }
  }
  const rgbAt = (t: number) => space.toRgb(colorAt([t]))
  const stops = gradientStopPositions(file, dict, t0, t1).flatMap((t, i, all) => {
    const color = rgbAt(t)
    if (i === 0 || i === all.length - 1) return [stop(t, color)]
    // At a hard edge between two colours, a second stop keeps the colour before the edge.
    const before = rgbAt(t - (t1 - t0) * 1e-6)
    const jumps = before.some((channel, at) => Math.abs(channel - color[at]) > HARD_EDGE)
    return jumps ? [stop(t, before), stop(t, color)] : [stop(t, color)]
  })

  const [x1 = 0, y1 = 0, x2 = 1, y2 = 0] = coords
  return type === AXIAL
    ? { radial: false, coords: [x1, y1, x2, y2], m: matrix, stops }
    : { radial: true, coords: [coords[3] ?? 0, coords[4] ?? 0, r1], m: matrix, stops }
}

export function gradientMarkup({ radial, coords, m, stops }: Gradient, id: string): string {
  const names = radial ? ['cx', 'cy', 'r'] : ['x1', 'y1', 'x2', 'y2']
  const places = names.map((name, i) => `${name}="${Number((coords[i] ?? 0).toPrecision(9))}"`).join(' ')
  const parts = stops.map(({ offset, rgb, alpha = 1 }) => {
    const faint = alpha < 1 ? ` stop-opacity="${formatNumber(alpha)}"` : ''
    return `<stop offset="${Number(offset.toFixed(6))}" stop-color="${rgbHex(rgb)}"${faint}/>`
  })
  const element = radial ? 'radialGradient' : 'linearGradient'
  return `<${element} id="${id}" gradientUnits="userSpaceOnUse" ${places} gradientTransform="${formatMatrix(m)}">${parts.join('')}</${element}>`
}

/**
 * Returns the positions at which the shading's colours must be read, so that interpolating between them reproduces the
 * shading.
 */
function gradientStopPositions(file: PdfFile, shading: PdfEntries, t0: number, t1: number): number[] {
  const run = file.readDictionary(shading.get('Function'))
  const type = file.readNumber(run?.get('FunctionType'), -1)
  if (run && type === 3) return [t0, ...file.readNumbers(run.get('Bounds')), t1]
  if (run && type === 2 && file.readNumber(run.get('N'), 1) === 1) return [t0, t1]
  return Array.from({ length: GRADIENT_STEPS + 1 }, (_, i) => t0 + ((t1 - t0) * i) / GRADIENT_STEPS)
}
