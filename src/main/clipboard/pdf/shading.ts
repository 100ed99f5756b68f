import type { Triple } from '../../../shared/design/color.ts'
import type { Matrix } from '../../../shared/geometry/matrix.ts'
import { resolveColorSpace } from './colors.ts'
import type { PdfFile } from './file.ts'
import { makeFunction } from './functions.ts'
import type { Entries, PdfValue } from './lexer.ts'
import { matText, rgbHex } from './markup.ts'

const AXIAL = 2
const RADIAL = 3
/** Steps with which a curved run of colours is followed */
const STEPS = 16
/** How far two colours lie apart, at least, where a gradient jumps between them */
const JUMP = 0.01

/** The definition of a gradient, in user space; null for a shading that none can show. */
export function gradientMarkup(
  file: PdfFile,
  shading: PdfValue | undefined,
  m: Matrix,
  id: string,
): string | null {
  const dict = file.dict(shading)
  const type = file.num(dict?.get('ShadingType'))
  if (!dict || (type !== AXIAL && type !== RADIAL)) return null
  const space = resolveColorSpace(file, dict.get('ColorSpace'), null)
  const colorAt = makeFunction(file, dict.get('Function'))
  if (!colorAt) return null
  const [t0 = 0, t1 = 1] = file.numbers(dict.get('Domain'))
  const coords = file.numbers(dict.get('Coords'))
  const [r0, r1] = [coords[2] ?? 0, coords[5] ?? 0]
  const inner = type === RADIAL && r1 > 0 ? r0 / r1 : 0

  const stop = (t: number, color: Triple) => {
    const share = t1 === t0 ? 0 : (t - t0) / (t1 - t0)
    const offset = Math.min(1, Math.max(0, inner + share * (1 - inner)))
    return `<stop offset="${Number(offset.toFixed(6))}" stop-color="${rgbHex(color)}"/>`
  }
  const rgbAt = (t: number) => space.toRgb(colorAt([t]))
  const stops = parametersOf(file, dict, t0, t1).map((t, i, all) => {
    const color = rgbAt(t)
    if (i === 0 || i === all.length - 1) return stop(t, color)
    // where two runs meet with different colours, the first needs its own end
    const before = rgbAt(t - (t1 - t0) * 1e-6)
    const jumps = before.some((channel, at) => Math.abs(channel - color[at]) > JUMP)
    return (jumps ? stop(t, before) : '') + stop(t, color)
  })

  const [x1 = 0, y1 = 0, x2 = 1, y2 = 0] = coords
  const rest = `gradientTransform="${matText(m)}">${stops.join('')}`
  const exact = (value: number) => Number(value.toPrecision(9))
  return type === AXIAL
    ? `<linearGradient id="${id}" gradientUnits="userSpaceOnUse" x1="${exact(x1)}" y1="${exact(y1)}" x2="${exact(x2)}" y2="${exact(y2)}" ${rest}</linearGradient>`
    : `<radialGradient id="${id}" gradientUnits="userSpaceOnUse" cx="${exact(coords[3] ?? 0)}" cy="${exact(coords[4] ?? 0)}" r="${exact(r1)}" ${rest}</radialGradient>`
}

/** Where the run of colours must be read so that straight runs between give it back. */
function parametersOf(file: PdfFile, shading: Entries, t0: number, t1: number): number[] {
  const run = file.dict(shading.get('Function'))
  const type = file.num(run?.get('FunctionType'), -1)
  if (run && type === 3) return [t0, ...file.numbers(run.get('Bounds')), t1]
  if (run && type === 2 && file.num(run.get('N'), 1) === 1) return [t0, t1]
  return Array.from({ length: STEPS + 1 }, (_, i) => t0 + ((t1 - t0) * i) / STEPS)
}
