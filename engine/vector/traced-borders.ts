import type { Curve } from '../geom/contour.ts'
import { fitCurves } from '../geom/fit-curves.ts'
import type { Point } from '../geom/smooth-curve.ts'

/** Largest distance in pixels between a fitted curve and the traced border. */
const ERROR = 0.5
/** Number of border points on either side that are used to measure how sharply the border turns. */
const REACH = 4
/**
 * Smallest turn, measured over `REACH` points on either side, that counts as a corner: 50°. The curve of a small circle
 * turns less.
 */
const CORNER = (50 / 180) * Math.PI
/**
 * Largest distance in pixels between a computed corner and the traced border. If the corner would be further away, the
 * border's own point is used.
 */
const MOST_MOVED = 2
/**
 * Largest number of smoothing rounds. Nearly horizontal or vertical borders have long pixel steps, which need many
 * rounds.
 */
const MOST_ROUNDS = 12
/** Number of border points per smoothing round. Small areas get fewer rounds, because smoothing would shrink them. */
const POINTS_A_ROUND = 12
/**
 * Largest distance in pixels by which smoothing moves a point. Areas overlap by one pixel, so a larger distance could
 * leave a gap between them.
 */
const MOST_SMOOTHED = 0.7
/**
 * A border counts as cut off by the image's edge if it leaves the edge steeply: `LEAVING` points further on, it must be
 * at least `LEAST_LEFT` pixels away.
 */
const [LEAVING, LEAST_LEFT] = [12, 4]
/** Number of points to skip on either side of a corner, because smoothing has rounded them off. */
const BESIDE = 4

/**
 * Converts the border of a traced area to curves. The border follows the edges of pixels, so these steps are smoothed
 * away first. Otherwise the curves would start in the direction of a step.
 */
export function fitBorderCurves(loop: readonly Point[], width: number, height: number): Curve[] {
  const count = loop.length
  if (count < 4 * REACH) return fitCurves([...loop, loop[0]!], ERROR)
  const atEdge = pointsCutByImageEdge(loop, width, height)
  const smooth = smoothBorder(loop, atEdge)
  const isMeeting = (i: number) => atEdge[i]! && !(atEdge[(i + 1) % count] && atEdge[(i - 1 + count) % count])
  const corners = findCorners(smooth, isMeeting)
  if (corners.length === 0) return fitCurves([...smooth, smooth[0]!], ERROR, Math.PI)
  const places = corners.map((i) => (isMeeting(i) ? loop[i]! : intersectCornerSides(smooth, loop[i]!, i)))
  return corners.flatMap((from, k) => {
    const last = k === corners.length - 1
    const to = last ? corners[0]! + count : corners[k + 1]!
    const side = [places[k]!]
    for (let i = from + BESIDE; i <= to - BESIDE; i++) side.push(smooth[i % count]!)
    side.push(places[last ? 0 : k + 1]!)
    return fitCurves(side, ERROR, Math.PI)
  })
}

/**
 * Returns for each point whether the image's edge cuts the area off there. These points must stay at the edge, or a gap
 * would show. A shape that only touches the edge, such as a circle, isn't cut off and stays round. It can be recognised
 * by the small angle at which it leaves the edge.
 */
function pointsCutByImageEdge(loop: readonly Point[], width: number, height: number): boolean[] {
  const count = loop.length
  const inward = loop.map(([x, y]) => Math.min(x, y, width - x, height - y))
  const cut = inward.map((distance) => distance <= 0)
  const first = cut.findIndex((isAt, i) => isAt && !cut[(i - 1 + count) % count])
  if (first < 0) return cut
  for (let from = first, end = first + count; from < end; ) {
    if (!cut[from % count]) {
      from++
      continue
    }
    let to = from
    while (to < end && cut[to % count]) to++
    const leavesSteeply = [from - LEAVING, to - 1 + LEAVING].some(
      (i) => inward[(i + count) % count]! >= LEAST_LEFT,
    )
    if (!leavesSteeply) for (let i = from; i < to; i++) cut[i % count] = false
    from = to
  }
  return cut
}

function smoothBorder(loop: readonly Point[], isFixed: readonly boolean[]): Point[] {
  let points = [...loop]
  const rounds = Math.min(MOST_ROUNDS, Math.ceil(loop.length / POINTS_A_ROUND))
  for (let round = 0; round < rounds; round++) {
    const before = points
    points = before.map((point, i) => {
      if (isFixed[i]) return point
      const [x, y] = point
      const a = before[i === 0 ? before.length - 1 : i - 1]!
      const b = before[i === before.length - 1 ? 0 : i + 1]!
      return [(a[0] + 2 * x + b[0]) / 4, (a[1] + 2 * y + b[1]) / 4]
    })
  }
  return points.map(([x, y], i) => {
    const [rawX, rawY] = loop[i]!
    const moved = Math.hypot(x - rawX, y - rawY)
    if (moved <= MOST_SMOOTHED) return [x, y]
    const part = MOST_SMOOTHED / moved
    return [rawX + (x - rawX) * part, rawY + (y - rawY) * part]
  })
}

/**
 * Returns the indexes of a border's corners: its sharpest turns, and all points for which `isForcedCorner` returns
 * true.
 */
function findCorners(points: readonly Point[], isForcedCorner: (i: number) => boolean): number[] {
  const count = points.length
  const turns = points.map(([x, y], i) => {
    const a = points[(i - REACH + count) % count]!
    const b = points[(i + REACH) % count]!
    const [ax, ay, bx, by] = [x - a[0], y - a[1], b[0] - x, b[1] - y]
    return Math.abs(Math.atan2(ax * by - ay * bx, ax * bx + ay * by))
  })
  const found: number[] = []
  for (let i = 0; i < count; i++) {
    const own = turns[i]!
    let isCorner = isForcedCorner(i)
    if (!isCorner && own >= CORNER) {
      isCorner = true
      for (let step = 1; step <= REACH && isCorner; step++) {
        const [before, after] = [(i - step + count) % count, (i + step) % count]
        isCorner =
          own > turns[before]! && own >= turns[after]! && !isForcedCorner(before) && !isForcedCorner(after)
      }
    }
    if (isCorner) found.push(i)
  }
  return found
}

/** Returns the point where the two sides of a corner would meet. Smoothing has moved the corner itself inwards. */
function intersectCornerSides(points: readonly Point[], originalCorner: Point, cornerIndex: number): Point {
  const count = points.length
  const at = (step: number) => points[(cornerIndex + step + count) % count]!
  const [a, b, c, d] = [at(-REACH - 3), at(-3), at(3), at(REACH + 3)]
  const [ux, uy, vx, vy] = [b[0] - a[0], b[1] - a[1], d[0] - c[0], d[1] - c[1]]
  const cross = ux * vy - uy * vx
  if (Math.abs(cross) < 1e-6) return originalCorner
  const t = ((c[0] - a[0]) * vy - (c[1] - a[1]) * vx) / cross
  const [x, y] = [a[0] + t * ux, a[1] + t * uy]
  return Math.hypot(x - originalCorner[0], y - originalCorner[1]) <= MOST_MOVED ? [x, y] : originalCorner
}
