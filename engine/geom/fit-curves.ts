import { type Curve, pointOnCurve, straightCurve } from './contour.ts'
import type { Point } from './smooth-curve.ts'

const subtract = (a: Point, b: Point): Point => [a[0] - b[0], a[1] - b[1]]
const dotProduct = (a: Point, b: Point): number => a[0] * b[0] + a[1] * b[1]
// several times as fast as `Math.hypot`, whose precautions for huge numbers aren't needed here
const length = (a: Point): number => Math.sqrt(a[0] * a[0] + a[1] * a[1])
const distanceBetween = (a: Point, b: Point): number => {
  const [x, y] = [a[0] - b[0], a[1] - b[1]]
  return Math.sqrt(x * x + y * y)
}
const unitVector = (a: Point): Point => {
  const l = length(a)
  return l < 1e-12 ? [0, 0] : [a[0] / l, a[1] / l]
}

/**
 * Fits smooth curves to a series of points, so that no point is further than `maxDeviation` away from them. Where the
 * points turn by at least `cornerAngle` (in radians), the curves form a corner.
 */
export function fitCurves(
  points: readonly Point[],
  maxDeviation: number,
  cornerAngle = Math.PI / 3,
): Curve[] {
  const clean = points.filter((p, i) => i === 0 || distanceBetween(p, points[i - 1]) > 1e-6)
  if (clean.length < 2) return []
  const out: Curve[] = []
  let start = 0
  for (let i = 1; i < clean.length; i++) {
    const last = i === clean.length - 1
    if (!last && turnAngleAt(clean, i) < cornerAngle) continue
    fitSection(clean.slice(start, i + 1), null, null, maxDeviation, out)
    start = i
  }
  return out
}

/**
 * Returns the angle by which a path turns at a point. The directions are measured over a distance of 3 units before and
 * after the point, so that an unsteady hand doesn't produce corners.
 */
function turnAngleAt(points: readonly Point[], i: number): number {
  const reach = (step: number): Point => {
    let k = i
    while (points[k + step] && distanceBetween(points[k], points[i]) < 3) k += step
    return points[k]
  }
  const a = unitVector(subtract(points[i], reach(-1)))
  const b = unitVector(subtract(reach(1), points[i]))
  return Math.acos(Math.min(1, Math.max(-1, dotProduct(a, b))))
}

/**
 * Fits a single curve to points, as close as possible. `startDirection` and `endDirection` are the directions of its
 * handles at the start and at the end.
 */
export function fitSingleCurve(points: readonly Point[], startDirection: Point, endDirection: Point): Curve {
  let u = chordLengthParameters(points)
  let curve = fitWithParameters(points, u, startDirection, endDirection)
  for (let i = 0; i < 8; i++) {
    u = refineParameters(points, u, curve)
    curve = fitWithParameters(points, u, startDirection, endDirection)
  }
  return curve
}

function fitSection(
  points: Point[],
  startDirection: Point | null,
  endDirection: Point | null,
  maxDeviation: number,
  curves: Curve[],
): void {
  const first = points[0]
  const last = points[points.length - 1]
  const from = startDirection ?? unitVector(subtract(points[1], first))
  const to = endDirection ?? unitVector(subtract(points[points.length - 2], last))
  if (points.length === 2) {
    const third = length(subtract(last, first)) / 3
    if (!startDirection && !endDirection) curves.push(straightCurve(first[0], first[1], last[0], last[1]))
    else curves.push(curveOf(first, from, third, last, to, third))
    return
  }
  if (!startDirection && !endDirection && isStraight(points, maxDeviation)) {
    curves.push(straightCurve(first[0], first[1], last[0], last[1]))
    return
  }
  let u = chordLengthParameters(points)
  let curve = fitWithParameters(points, u, from, to)
  let worst = findLargestDeviation(points, u, curve)
  for (let i = 0; i < 4 && worst.distance > maxDeviation && worst.distance < maxDeviation * 4; i++) {
    u = refineParameters(points, u, curve)
    curve = fitWithParameters(points, u, from, to)
    worst = findLargestDeviation(points, u, curve)
  }
  if (worst.distance <= maxDeviation) {
    curves.push(curve)
    return
  }
  const split = Math.min(points.length - 2, Math.max(1, worst.index))
  const along = unitVector(subtract(points[split - 1], points[split + 1]))
  fitSection(points.slice(0, split + 1), from, along, maxDeviation, curves)
  fitSection(points.slice(split), [-along[0], -along[1]], to, maxDeviation, curves)
}

function isStraight(points: readonly Point[], tolerance: number): boolean {
  const first = points[0]
  const chord = subtract(points[points.length - 1], first)
  // If the points form a loop, the first and the last one are the same, and no straight line connects them.
  if (length(chord) < tolerance) return false
  const way = unitVector(chord)
  return points.every(
    (p) => Math.abs((p[0] - first[0]) * way[1] - (p[1] - first[1]) * way[0]) <= tolerance / 4,
  )
}

const curveOf = (a: Point, ta: Point, la: number, b: Point, tb: Point, lb: number): Curve => ({
  x0: a[0],
  y0: a[1],
  x1: a[0] + ta[0] * la,
  y1: a[1] + ta[1] * la,
  x2: b[0] + tb[0] * lb,
  y2: b[1] + tb[1] * lb,
  x3: b[0],
  y3: b[1],
  straight: false,
})

function chordLengthParameters(points: readonly Point[]): number[] {
  const u = [0]
  for (let i = 1; i < points.length; i++) u.push(u[i - 1] + distanceBetween(points[i], points[i - 1]))
  const whole = u[u.length - 1] || 1
  return u.map((v) => v / whole)
}

const lengthThrough = (points: readonly Point[]): number =>
  points.reduce((way, point, i) => (i > 0 ? way + distanceBetween(point, points[i - 1]) : way), 0)

/**
 * Fits a curve to points. `parameters` says for each point which position on the curve it belongs to. The lengths of
 * both handles are chosen by the method of least squares.
 */
function fitWithParameters(
  points: readonly Point[],
  parameters: readonly number[],
  startDirection: Point,
  endDirection: Point,
): Curve {
  const a = points[0]
  const b = points[points.length - 1]
  let [c00, c01, c11, x0, x1] = [0, 0, 0, 0, 0]
  const [outX, outY] = startDirection
  const [intoX, intoY] = endDirection
  for (let i = 0; i < points.length; i++) {
    const t = parameters[i]
    const s = 1 - t
    const [b0, b1, b2, b3] = [s * s * s, 3 * s * s * t, 3 * s * t * t, t * t * t]
    const rx = points[i][0] - a[0] * (b0 + b1) - b[0] * (b2 + b3)
    const ry = points[i][1] - a[1] * (b0 + b1) - b[1] * (b2 + b3)
    c00 += b1 * b1 * (outX * outX + outY * outY)
    c01 += b1 * b2 * (outX * intoX + outY * intoY)
    c11 += b2 * b2 * (intoX * intoX + intoY * intoY)
    x0 += b1 * (outX * rx + outY * ry)
    x1 += b2 * (intoX * rx + intoY * ry)
  }
  const det = c00 * c11 - c01 * c01
  const chord = length(subtract(b, a))
  let la = Math.abs(det) > 1e-12 ? (x0 * c11 - x1 * c01) / det : 0
  let lb = Math.abs(det) > 1e-12 ? (c00 * x1 - c01 * x0) / det : 0
  // Handles that point backwards or are very long would produce loops. A third of the distance between the ends is
  // always safe.
  const [short, long] = la < lb ? [la, lb] : [lb, la]
  if (short < chord * 1e-3 || long > chord * 4 || (long > chord && long > lengthThrough(points)))
    la = lb = chord / 3
  return curveOf(a, startDirection, la, b, endDirection, lb)
}

function findLargestDeviation(points: readonly Point[], parameters: readonly number[], curve: Curve) {
  let [distance, index] = [0, Math.floor(points.length / 2)]
  for (let i = 0; i < points.length; i++) {
    const d = distanceBetween(pointOnCurve(curve, parameters[i]), points[i])
    if (d > distance) {
      distance = d
      index = i
    }
  }
  return { distance, index }
}

/** Returns better parameters for the points. Each parameter is moved towards that of the nearest point on the curve. */
function refineParameters(points: readonly Point[], parameters: readonly number[], c: Curve): number[] {
  return points.map((p, i) => {
    const t = parameters[i]
    const s = 1 - t
    const [x, y] = pointOnCurve(c, t)
    const d1: Point = [
      3 * (s * s * (c.x1 - c.x0) + 2 * s * t * (c.x2 - c.x1) + t * t * (c.x3 - c.x2)),
      3 * (s * s * (c.y1 - c.y0) + 2 * s * t * (c.y2 - c.y1) + t * t * (c.y3 - c.y2)),
    ]
    const d2: Point = [
      6 * (s * (c.x2 - 2 * c.x1 + c.x0) + t * (c.x3 - 2 * c.x2 + c.x1)),
      6 * (s * (c.y2 - 2 * c.y1 + c.y0) + t * (c.y3 - 2 * c.y2 + c.y1)),
    ]
    const away: Point = [x - p[0], y - p[1]]
    const slope = dotProduct(d1, d1) + dotProduct(away, d2)
    return slope === 0 ? t : Math.min(1, Math.max(0, t - dotProduct(away, d1) / slope))
  })
}
