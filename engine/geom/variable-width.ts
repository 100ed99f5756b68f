import { EMPTY_PATH, PathBuilder, type PathData } from '../../src/shared/look/path-data.ts'
import { strokeWidthsAt, type WidthPoint } from '../../src/shared/look/stroke-width-profile.ts'
import type { Contour } from './contour.ts'
import { measureContour, pointAtLength } from './path-length.ts'
import type { LineStyle } from './path-operations.ts'
import { appendSmoothCurve, type Point } from './smooth-curve.ts'

/**
 * Returns the area of a line whose width varies from its start to its end. `startTrim` and `endTrim` are the lengths to
 * leave out at both ends, where arrowheads or other end shapes cover the line.
 */
export function outlineOfVariableWidthStroke(
  contour: Contour,
  style: LineStyle,
  widthPoints: readonly WidthPoint[],
  [startTrim, endTrim]: readonly [number, number] = [0, 0],
): PathData {
  const { width: weight } = style
  const r = measureContour(contour)
  const [begin, end] = [Math.min(startTrim, r.length / 2), r.length - Math.min(endTrim, r.length / 2)]
  if (begin >= end) return EMPTY_PATH
  // Divide the line at its corners. The sides of its outline are smooth within such a section, but not around a corner.
  const stops = [begin]
  contour.curves.forEach((c, i) => {
    const next = contour.curves[i + 1]
    if (
      next &&
      isCorner(
        c.x3 - c.x2 || c.x3 - c.x0,
        c.y3 - c.y2 || c.y3 - c.y0,
        next.x1 - next.x0 || next.x3 - next.x0,
        next.y1 - next.y0 || next.y3 - next.y0,
      )
    ) {
      const at = r.starts[i + 1]
      if (at > begin && at < end) stops.push(at)
    }
  })
  stops.push(end)
  const left: Point[][] = []
  const right: Point[][] = []
  for (let s = 0; s + 1 < stops.length; s++) {
    const [from, to] = [stops[s], stops[s + 1]]
    if (s) {
      const { ascent, descent } = strokeWidthsAt(widthPoints, from / r.length)
      const [a, b] = [pointAtLength(r, from - 1e-6 * r.length), pointAtLength(r, from + 1e-6 * r.length)]
      const isLeft = a.dx * b.dy > a.dy * b.dx
      const join = cornerJoinPoints(a, b, (isLeft ? ascent : -descent) * weight, style)
      if (join.length) (isLeft ? left : right).push(isLeft ? join : join.reverse())
    }
    const steps = Math.min(256, Math.max(8, Math.ceil((to - from) / 4)))
    const up: Point[] = []
    const down: Point[] = []
    for (let i = 0; i <= steps; i++) {
      // Stay slightly inside the section, because the line has another direction beyond the corner.
      const at = Math.min(
        to - 1e-6 * r.length,
        Math.max(from + 1e-6 * r.length, from + ((to - from) * i) / steps),
      )
      const p = pointAtLength(r, at)
      const { ascent, descent } = strokeWidthsAt(widthPoints, at / r.length)
      up.push([p.x + p.dy * ascent * weight, p.y - p.dx * ascent * weight])
      down.push([p.x - p.dy * descent * weight, p.y + p.dx * descent * weight])
    }
    left.push(up)
    right.push(down.reverse())
  }
  const pen = new PathBuilder()
  let first = true
  for (const side of [...left, ...right.reverse()]) {
    if (first) pen.moveTo(...side[0])
    else pen.lineTo(...side[0])
    first = false
    appendSmoothCurve(pen, side, false)
  }
  return pen.close().path()
}

type Spot = ReturnType<typeof pointAtLength>

/**
 * Returns the points that connect the two sections of an outline at the outside of a corner. `offset` is the distance
 * between the line and this side of the outline, above 0 on the left.
 */
function cornerJoinPoints(
  a: Spot,
  b: Spot,
  offset: number,
  { join = 'MITER', miterLimit = 4 }: LineStyle,
): Point[] {
  const cos = a.dx * b.dx + a.dy * b.dy
  const beside = (dx: number, dy: number): Point => [b.x + dy * offset, b.y - dx * offset]
  if (join === 'ROUND') {
    const angle = Math.acos(Math.max(-1, Math.min(1, cos))) * (offset < 0 ? -1 : 1)
    const steps = Math.ceil(Math.abs(angle) * 8)
    return Array.from({ length: steps + 1 }, (_, i) => {
      const [x, y] = [Math.cos((angle * i) / steps), Math.sin((angle * i) / steps)]
      return beside(a.dx * x - a.dy * y, a.dx * y + a.dy * x)
    })
  }
  if (join !== 'MITER' || 2 > miterLimit ** 2 * (1 + cos)) return []
  return [beside((a.dx + b.dx) / (1 + cos), (a.dy + b.dy) / (1 + cos))]
}

const isCorner = (ax: number, ay: number, bx: number, by: number): boolean =>
  Math.abs(ax * by - ay * bx) > 0.1 * Math.hypot(ax, ay) * Math.hypot(bx, by) || ax * bx + ay * by < 0
