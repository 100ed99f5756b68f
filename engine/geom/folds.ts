import { CLOSE, CUBIC, type PathData, POINTS_OF, QUAD } from '../../src/shared/look/path.ts'

/*
 * Where a wide line bends narrowly, the circle of the bend being smaller than half the line's width, its inner side runs
 * backwards. What the drawing library fills between both sides is turned inside out there and cancels what other parts
 * of the line cover: a hole, unless the line goes on straight for long enough on both sides.
 */

/** A curve, by its start and the ways from handle to handle. */
export type Ways = [
  x: number,
  y: number,
  ax: number,
  ay: number,
  bx: number,
  by: number,
  cx: number,
  cy: number,
]

/** Whether it is so for any bent piece of a path. A quick look, without an object for each. */
export function someCurve({ verbs, points: p }: PathData, is: (...curve: Ways) => boolean): boolean {
  let [x, y] = [0, 0]
  for (let i = 0, at = 0; i < verbs.length; i++) {
    const verb = verbs[i]
    if (verb === CLOSE) continue
    const end = at + POINTS_OF[verb] * 2
    const [ex, ey] = [p[end - 2], p[end - 1]]
    if (verb === QUAD || verb === CUBIC) {
      const third = verb === QUAD ? 2 / 3 : 1
      const [bx, by] = [x + (p[at] - x) * third, y + (p[at + 1] - y) * third]
      const [cx, cy] = [ex + (p[end - 4] - ex) * third, ey + (p[end - 3] - ey) * third]
      if (is(x, y, bx - x, by - y, cx - bx, cy - by, ex - cx, ey - cy)) return true
    }
    ;[x, y, at] = [ex, ey, end]
  }
  return false
}

/** Most lines are thin, or straight. */
export const mayFold = (path: PathData, radius: number): boolean =>
  someCurve(path, (_x, _y, ax, ay, bx, by, cx, cy) => !isWide(ax, ay, bx, by, cx, cy, radius))

/** Whether a curve, given by the ways from handle to handle, bends nowhere more narrowly than a circle of this radius. */
export function isWide(
  ax: number,
  ay: number,
  bx: number,
  by: number,
  cx: number,
  cy: number,
  radius: number,
): boolean {
  // the strongest turn and the slowest speed that it may have
  const turn = Math.max(
    Math.abs(ax * by - ay * bx),
    Math.abs(ax * cy - ay * cx) / 2,
    Math.abs(bx * cy - by * cx),
  )
  if (turn === 0) return true
  const [x, y] = [ax + bx + cx, ay + by + cy]
  const slowest = Math.min(ax * x + ay * y, bx * x + by * y, cx * x + cy * y) / Math.sqrt(x * x + y * y)
  return slowest > 0 && 1.5 * slowest ** 3 >= turn * radius
}
