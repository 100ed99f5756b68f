import type { PathData } from '../../src/shared/look/path-data.ts'
import {
  type Contour,
  type Curve,
  contoursOf,
  pathFromContours,
  pointOnCurve,
  straightCurve,
  unitTangentAt,
} from './contour.ts'
import { fitSingleCurve } from './fit-curves.ts'
import type { Point } from './smooth-curve.ts'

/**
 * Replaces the many small curves of a computed outline by as few as possible. The new outline deviates by less than
 * `maxDeviation`.
 */
export function simplifyOutline(path: PathData, maxDeviation: number): PathData {
  const contours = contoursOf(path).map((contour): Contour => {
    const curves = simplifyContour(contour, maxDeviation)
    return curves.length ? { ...contour, curves, x: curves[0]!.x0, y: curves[0]!.y0 } : contour
  })
  return pathFromContours(contours, path.evenOdd)
}

/** The smallest angle that counts as a corner, in radians. */
const CORNER_ANGLE = 0.05
/**
 * Maximum angle by which a single curve turns, in radians: a quarter of a circle, as in round corners and circles that
 * designers draw.
 */
const MAX_TURN = Math.PI / 2 + CORNER_ANGLE

function simplifyContour({ curves: all, closed }: Contour, maxDeviation: number): Curve[] {
  const curves = all.filter((c) => Math.hypot(c.x3 - c.x0, c.y3 - c.y0) > 1e-6)
  const isCorner = (i: number) => {
    const [before, after] = [curves.at(i - 1)!, curves[i]!]
    // a straight side is never merged with a curve
    return (
      before.straight !== after.straight ||
      angleBetween(unitTangentAt(before, 1), unitTangentAt(after, 0)) > CORNER_ANGLE
    )
  }
  const corners = curves.flatMap((_, i) => (isCorner(i) ? [i] : []))
  // a circle's points should be at its sides, where designers expect them, so start at the rightmost one
  const rightmost = curves.reduce((best, { x0 }, i) => (x0 > curves[best]!.x0 ? i : best), 0)
  const first = closed ? (corners[0] ?? rightmost) : 0
  const turned = [...curves.slice(first), ...curves.slice(0, first)]
  const ends = new Set(corners.map((at) => (at - first + curves.length) % curves.length || curves.length))
  const out: Curve[] = []
  for (let at = 0; at < turned.length; ) {
    let end = at
    for (let turn = 0; end === at || (end < turned.length && !ends.has(end)); end++) {
      turn += angleBetween(unitTangentAt(turned[end]!, 0), unitTangentAt(turned[end]!, 1))
      if (end > at && turn > MAX_TURN) break
    }
    const { curve, count } = replaceLongestRun(turned.slice(at, end), maxDeviation)
    out.push(curve)
    at += count
  }
  return out
}

const angleBetween = ([ax, ay]: Point, [bx, by]: Point): number =>
  Math.abs(Math.atan2(ax * by - ay * bx, ax * bx + ay * by))

/**
 * Replaces as many curves as possible, from the start of the list, by a single one. Returns the new curve and the
 * number of curves that it replaces.
 */
function replaceLongestRun(curves: readonly Curve[], maxDeviation: number): { curve: Curve; count: number } {
  let best = { curve: curves[0]!, count: 1 }
  let [step, most] = [4, curves.length]
  while (best.count < most) {
    const count = Math.min(most, best.count + step)
    const curve = fitReplacementCurve(curves.slice(0, count), maxDeviation)
    if (curve) {
      best = { curve, count }
      step *= 2
    } else {
      most = count - 1
      step = Math.max(1, Math.floor((most - best.count) / 2))
    }
  }
  return best
}

/** Maximum number of points at which a new curve is compared with the old ones. */
const MAX_SAMPLES = 256

/** Returns one curve that replaces all of the given ones. Null if it would deviate too much. */
function fitReplacementCurve(curves: readonly Curve[], maxDeviation: number): Curve | null {
  const [{ x0: fromX, y0: fromY }, { x3: toX, y3: toY }] = [curves[0]!, curves.at(-1)!]
  // with so many points, straight lines between them are precise enough even in round corners
  const count = Math.min(
    MAX_SAMPLES,
    Math.ceil(Math.sqrt(Math.hypot(toX - fromX, toY - fromY) / maxDeviation)),
  )
  const edge = samplePoints(curves, Math.max(3, Math.ceil(count / curves.length)))
  const [[x0, y0], [x3, y3]] = [edge[0]!, edge.at(-1)!]
  const chord = straightCurve(x0, y0, x3, y3)
  if (maxDistanceToPolyline(edge, samplePoints([chord], 1)) < maxDeviation / 2) return chord
  const [dx, dy] = unitTangentAt(curves.at(-1)!, 1)
  const curve = fitSingleCurve(edge, unitTangentAt(curves[0]!, 0), [-dx, -dy])
  const way = samplePoints([curve], Math.min(MAX_SAMPLES, Math.max(count, 8 * curves.length)))
  return maxDistanceToPolyline(edge, way) < maxDeviation && maxDistanceToPolyline(way, edge) < maxDeviation
    ? curve
    : null
}

const samplePoints = (curves: readonly Curve[], each: number): Point[] => [
  [curves[0]!.x0, curves[0]!.y0],
  ...curves.flatMap((c) => Array.from({ length: each }, (_, i) => pointOnCurve(c, (i + 1) / each))),
]

/**
 * Returns the largest distance between the points and `polyline`, a chain of straight lines that runs in the same
 * direction. The result is an upper limit: it can be too large, but never too small.
 */
function maxDistanceToPolyline(points: readonly Point[], polyline: readonly Point[]): number {
  let furthest = 0
  let at = 1
  for (const point of points) {
    let nearest = squaredDistanceToSegment(point, polyline[at - 1]!, polyline[at]!)
    // stopping as soon as the distance grows can miss a nearer line, which only makes the result too large
    for (; at + 1 < polyline.length; at++) {
      const next = squaredDistanceToSegment(point, polyline[at]!, polyline[at + 1]!)
      if (next > nearest) break
      nearest = next
    }
    furthest = Math.max(furthest, nearest)
  }
  return Math.sqrt(furthest)
}

/** Returns the squared distance between a point and the straight line from a to b. */
function squaredDistanceToSegment([x, y]: Point, [ax, ay]: Point, [bx, by]: Point): number {
  const [dx, dy] = [bx - ax, by - ay]
  const share = Math.min(1, Math.max(0, ((x - ax) * dx + (y - ay) * dy) / (dx * dx + dy * dy || 1)))
  return (x - ax - dx * share) ** 2 + (y - ay - dy * share) ** 2
}
