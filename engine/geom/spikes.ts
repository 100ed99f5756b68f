import type { PathData } from '../../src/shared/look/path.ts'
import { contourPath, contoursOf, directionAt } from './contour.ts'
import { roundCorners } from './corners.ts'
import { insideTest, type LineStyle } from './ops.ts'

/** Nobody sees a corner this round, but a line along it is round there as well. */
const ROUND = 0.02
/** Corners that turn by less (the cosine) have hardly a tip. */
const SLIGHT = 0.9

/** Where along a tip to look for the shape's other side */
const ALONG = [0.25, 0.5, 0.75, 1]

/**
 * A shape's closed line without the tips that run through the shape and out again on its other side: the corner in
 * the hole of an "A" sets a spike on top of the letter. The same path when there are none.
 */
export function withoutSpikes(line: PathData, fill: PathData, style: LineStyle): PathData {
  const { width, join = 'MITER', miterLimit = 4 } = style
  if (join !== 'MITER') return line
  let isInside: ReturnType<typeof insideTest> | null = null
  const isSpike = (x: number, y: number, dx: number, dy: number, tip: number) => {
    isInside ??= insideTest(fill)
    if (!isInside(x + dx * ROUND, y + dy * ROUND)) return false
    // what comes out by less than half the width lies under the line of the other edge
    const out = tip - width / 2
    return ALONG.some((part) => !isInside!(x + dx * out * part, y + dy * out * part))
  }
  let found = false
  const contours = contoursOf(line).map((contour) => {
    if (!contour.closed) return contour
    // pieces without a length have no direction either
    const curves = contour.curves.filter((c) => !c.straight || c.x0 !== c.x3 || c.y0 !== c.y3)
    const spikes = curves.map((curve, i) => {
      const [ax, ay] = directionAt(curves.at(i - 1)!, 1)
      const [bx, by] = directionAt(curve, 0)
      const cos = ax * bx + ay * by
      // how much further than a round corner the tip reaches
      const ratio = 1 / Math.sqrt(Math.max(1e-9, (1 + cos) / 2))
      // the drawing library cuts tips off a little later than it says
      if (cos > SLIGHT || ratio > miterLimit * 1.1) return false
      const length = Math.hypot(ax - bx, ay - by)
      return isSpike(curve.x0, curve.y0, (ax - bx) / length, (ay - by) / length, (ratio * width) / 2)
    })
    if (!spikes.includes(true)) return contour
    found = true
    return roundCorners({ ...contour, curves }, (i) => (spikes[i] ? ROUND : 0))
  })
  return found ? contourPath(contours, line.evenOdd) : line
}
