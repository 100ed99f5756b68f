import type { PathBuilder } from '../../src/shared/look/path-data.ts'

export type Point = readonly [x: number, y: number]

/**
 * Adds smooth curves through `points` to a path. The pen must already be at the first point. With a `smoothness` of 1,
 * the result is a Catmull-Rom spline. With 0, it consists of straight lines.
 */
export function appendSmoothCurve(
  pen: PathBuilder,
  points: readonly Point[],
  closed: boolean,
  smoothness = 1,
): void {
  const n = points.length
  const at = (i: number): Point => (closed ? points[(i + n) % n] : points[Math.min(n - 1, Math.max(0, i))])
  for (let i = 0; i < (closed ? n : n - 1); i++) {
    const [px, py] = at(i - 1)
    const [ax, ay] = at(i)
    const [bx, by] = at(i + 1)
    const [qx, qy] = at(i + 2)
    const k = smoothness / 6
    pen.cubicTo(ax + (bx - px) * k, ay + (by - py) * k, bx - (qx - ax) * k, by - (qy - ay) * k, bx, by)
  }
}
