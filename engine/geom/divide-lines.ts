import { PathBuilder, type PathData } from '../../src/shared/look/path-data.ts'
import { type Contour, type Curve, contoursOf, pathFromContours, unitTangentAt } from './contour.ts'
import type { LineStyle } from './path-operations.ts'

/**
 * Number of curves in each part into which a long line is divided. The area of each part is computed first, which
 * removes most of its edges. Fewer edges are then left to compare with those of other parts.
 */
const CURVES_PER_PART = 12

/** CanvasKit ignores curves that are shorter than this, and with them the corner between their neighbours. */
const MIN_CURVE_LENGTH = 1e-4

const isLongEnough = ({ x0, y0, x1, y1, x2, y2, x3, y3 }: Curve) =>
  [x1 - x0, x2 - x0, x3 - x0, y1 - y0, y2 - y0, y3 - y0].some((way) => Math.abs(way) > MIN_CURVE_LENGTH)

const needsDividing = ({ curves }: Contour) => curves.length > 1.5 * CURVES_PER_PART

/**
 * Divides a line into shorter lines that cover the same area together. Computing the areas of several short lines is
 * faster than computing that of a long one. The ends of long lines are left out (see `capsOfLongLines`).
 */
export function splitLongLines(line: PathData, style: LineStyle): { path: PathData; style: LineStyle }[] {
  const parts: { path: PathData; style: LineStyle }[] = []
  let short: Contour[] = []
  let count = 0
  const endShort = () => {
    if (short.length) parts.push({ path: pathFromContours(short), style: { ...style, dash: undefined } })
    short = []
    count = 0
  }
  for (const contour of contoursOf(line)) {
    if (!needsDividing(contour)) {
      if (count > CURVES_PER_PART) endShort()
      short.push(contour)
      count += contour.curves.length
      continue
    }
    const { closed } = contour
    const curves = contour.curves.filter(isLongEnough)
    for (let at = 0; at < curves.length; at += CURVES_PER_PART) {
      const part = curves.slice(at, at + CURVES_PER_PART)
      // include the next part's first curve, because of the corner between both parts
      const next = curves[at + CURVES_PER_PART] ?? (closed ? curves[0] : undefined)
      if (next) part.push(next)
      const path = pathFromContours([{ curves: part, closed: false, x: part[0]!.x0, y: part[0]!.y0 }])
      parts.push({ path, style: { ...style, dash: undefined, cap: 'NONE' } })
    }
  }
  endShort()
  return parts
}

/** Length of the handles of a quarter circle, as a share of its radius. */
const QUARTER = 0.5523

/** Returns the areas of the round or square ends of long lines. `splitLongLines` leaves these ends out. */
export function capsOfLongLines(line: PathData, { cap, width }: LineStyle): PathData[] {
  if (cap !== 'ROUND' && cap !== 'SQUARE') return []
  const end = (x: number, y: number, [dx, dy]: readonly [number, number]) => {
    const at = (along: number, across: number) =>
      [x + ((dx * along - dy * across) * width) / 2, y + ((dy * along + dx * across) * width) / 2] as const
    const pen = new PathBuilder().moveTo(...at(0, -1))
    if (cap === 'SQUARE') pen.lineTo(...at(1, -1)).lineTo(...at(1, 1))
    else
      pen
        .cubicTo(...at(QUARTER, -1), ...at(1, -QUARTER), ...at(1, 0))
        .cubicTo(...at(1, QUARTER), ...at(QUARTER, 1), ...at(0, 1))
    return pen
      .lineTo(...at(0, 1))
      .close()
      .path()
  }
  return contoursOf(line).flatMap((contour) => {
    if (contour.closed || !needsDividing(contour)) return []
    const curves = contour.curves.filter(isLongEnough)
    const [first, last] = [curves[0]!, curves.at(-1)!]
    const [dx, dy] = unitTangentAt(first, 0)
    return [end(first.x0, first.y0, [-dx, -dy]), end(last.x3, last.y3, unitTangentAt(last, 1))]
  })
}
