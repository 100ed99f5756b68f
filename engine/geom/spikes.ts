import type { PathData } from '../../src/shared/look/path-data.ts'
import { contoursOf, pathFromContours, unitTangentAt } from './contour.ts'
import { createInsideTest, type LineStyle } from './path-operations.ts'
import { roundCorners } from './round-corners.ts'

/**
 * Radius by which a corner is rounded to remove its spike. The rounding is invisible in the shape, but a line along the
 * corner then has no pointed tip.
 */
const SPIKE_ROUNDING = 0.02
/** Cosine of the smallest angle by which a corner must turn to have a spike. */
const MAX_SPIKE_COSINE = 0.9

/** Positions on a tip at which to check whether it leaves the shape, as shares of its length. */
const CHECKED_TIP_SHARES = [0.25, 0.5, 0.75, 1]

/**
 * Rounds the corners of a closed outline where a stroke would have a spike: a pointed tip so long that it crosses the
 * shape and comes out on the other side. For example, the corner in the hole of an "A" would show a spike on top of the
 * letter. Returns the same path if there is no such corner.
 */
export function roundSpikyCorners(line: PathData, fill: PathData, style: LineStyle): PathData {
  const { width, join = 'MITER', miterLimit = 4 } = style
  if (join !== 'MITER') return line
  let isInside: ReturnType<typeof createInsideTest> | null = null
  const isSpike = (x: number, y: number, dx: number, dy: number, tip: number) => {
    isInside ??= createInsideTest(fill)
    if (!isInside(x + dx * SPIKE_ROUNDING, y + dy * SPIKE_ROUNDING)) return false
    // a tip that comes out by less than half the line's width is covered by the line on the other side
    const out = tip - width / 2
    return CHECKED_TIP_SHARES.some((part) => !isInside!(x + dx * out * part, y + dy * out * part))
  }
  let found = false
  const contours = contoursOf(line).map((contour) => {
    if (!contour.closed) return contour
    // curves without a length have no direction
    const curves = contour.curves.filter((c) => !c.straight || c.x0 !== c.x3 || c.y0 !== c.y3)
    const spikes = curves.map((curve, i) => {
      const [ax, ay] = unitTangentAt(curves.at(i - 1)!, 1)
      const [bx, by] = unitTangentAt(curve, 0)
      const cos = ax * bx + ay * by
      // length of the corner's tip, as a multiple of half the line's width
      const ratio = 1 / Math.sqrt(Math.max(1e-9, (1 + cos) / 2))
      // CanvasKit only cuts off tips that are slightly longer than the limit
      if (cos > MAX_SPIKE_COSINE || ratio > miterLimit * 1.1) return false
      const length = Math.hypot(ax - bx, ay - by)
      return isSpike(curve.x0, curve.y0, (ax - bx) / length, (ay - by) / length, (ratio * width) / 2)
    })
    if (!spikes.includes(true)) return contour
    found = true
    return roundCorners({ ...contour, curves }, (i) => (spikes[i] ? SPIKE_ROUNDING : 0))
  })
  return found ? pathFromContours(contours, line.evenOdd) : line
}
