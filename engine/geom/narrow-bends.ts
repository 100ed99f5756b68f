import {
  CLOSE_COMMAND,
  CUBIC_COMMAND,
  type PathData,
  POINTS_PER_COMMAND,
  QUAD_COMMAND,
} from '../../src/shared/look/path-data.ts'

/*
 * If a wide line has a bend with a radius below half the line's width, the inner side of the line runs backwards there.
 * CanvasKit fills the area between both sides. In the bend this area is turned inside out, and cancels parts that the
 * rest of the line covers. This leaves a hole, unless the line continues straight for long enough on both sides.
 */

/** A cubic curve: its start, and the vectors from each of its four control points to the next. */
export type CurveVectors = [
  x: number,
  y: number,
  ax: number,
  ay: number,
  bx: number,
  by: number,
  cx: number,
  cy: number,
]

/**
 * Whether any curve of a path meets a condition. The condition gets the curve as numbers, which is faster than creating
 * an object for each curve.
 */
export function isAnyCurve(
  { verbs, points: p }: PathData,
  condition: (...curve: CurveVectors) => boolean,
): boolean {
  let [x, y] = [0, 0]
  for (let i = 0, at = 0; i < verbs.length; i++) {
    const verb = verbs[i]
    if (verb === CLOSE_COMMAND) continue
    const end = at + POINTS_PER_COMMAND[verb] * 2
    const [ex, ey] = [p[end - 2], p[end - 1]]
    if (verb === QUAD_COMMAND || verb === CUBIC_COMMAND) {
      const third = verb === QUAD_COMMAND ? 2 / 3 : 1
      const [bx, by] = [x + (p[at] - x) * third, y + (p[at + 1] - y) * third]
      const [cx, cy] = [ex + (p[end - 4] - ex) * third, ey + (p[end - 3] - ey) * third]
      if (condition(x, y, bx - x, by - y, cx - bx, cy - by, ex - cx, ey - cy)) return true
    }
    ;[x, y, at] = [ex, ey, end]
  }
  return false
}

/**
 * Whether a line along this path, with half its width as `radius`, could have a hole in a narrow bend. Most lines
 * can't, as they are thin or straight.
 */
export const hasNarrowBend = (path: PathData, radius: number): boolean =>
  isAnyCurve(path, (_x, _y, ax, ay, bx, by, cx, cy) => !hasOnlyWideBends(ax, ay, bx, by, cx, cy, radius))

/**
 * Whether a curve certainly has no bend with a smaller radius than `minRadius`. The other parameters are the vectors
 * from each of the curve's control points to the next.
 */
export function hasOnlyWideBends(
  ax: number,
  ay: number,
  bx: number,
  by: number,
  cx: number,
  cy: number,
  minRadius: number,
): boolean {
  // upper limit for how fast the direction changes, and lower limit for the speed along the curve
  const turn = Math.max(
    Math.abs(ax * by - ay * bx),
    Math.abs(ax * cy - ay * cx) / 2,
    Math.abs(bx * cy - by * cx),
  )
  if (turn === 0) return true
  const [x, y] = [ax + bx + cx, ay + by + cy]
  const slowest = Math.min(ax * x + ay * y, bx * x + by * y, cx * x + cy * y) / Math.sqrt(x * x + y * y)
  return slowest > 0 && 1.5 * slowest ** 3 >= turn * minRadius
}
