import { joinPaths, PathBuilder, type PathData } from '../../src/shared/look/path-data.ts'
import {
  appendContour,
  type Contour,
  type Curve,
  contoursOf,
  curveLength,
  curvePart,
  parameterAtLength,
  pointOnCurve,
  straightCurve,
  unitTangentAt,
} from './contour.ts'

/** A contour with the lengths that are needed to find points on it by their distance from its start. */
export interface MeasuredContour {
  contour: Contour
  /** The distance from the contour's start to each of its curves. The last entry is the length of the whole contour. */
  starts: Float64Array
  length: number
}

export function measureContour(contour: Contour): MeasuredContour {
  const starts = new Float64Array(contour.curves.length + 1)
  contour.curves.forEach((c, i) => {
    starts[i + 1] = starts[i] + curveLength(c)
  })
  return { contour, starts, length: starts[contour.curves.length] }
}

const curveIndexAtLength = (r: MeasuredContour, at: number): number => {
  let lo = 0
  let hi = r.contour.curves.length - 1
  while (lo < hi) {
    const mid = (lo + hi + 1) >> 1
    if (r.starts[mid] <= at) lo = mid
    else hi = mid - 1
  }
  return lo
}

export interface PathPoint {
  x: number
  y: number
  /** The direction of the path, as a unit vector. */
  dx: number
  dy: number
}

export function pointAtLength(r: MeasuredContour, length: number): PathPoint {
  const i = curveIndexAtLength(r, length)
  const c = r.contour.curves[i]
  const t = parameterAtLength(c, length - r.starts[i], r.starts[i + 1] - r.starts[i])
  const [x, y] = pointOnCurve(c, t)
  const [dx, dy] = unitTangentAt(c, t)
  return { x, y, dx, dy }
}

/** Returns the part of a contour between two distances from its start. */
export function curvesBetweenLengths(r: MeasuredContour, from: number, to: number): Curve[] {
  const out: Curve[] = []
  const { curves } = r.contour
  if (to - from < 1e-9) {
    const p = pointAtLength(r, from)
    return [straightCurve(p.x, p.y, p.x, p.y)]
  }
  for (let i = curveIndexAtLength(r, from); i < curves.length && r.starts[i] < to; i++) {
    const a = Math.max(0, from - r.starts[i])
    const b = Math.min(r.starts[i + 1], to) - r.starts[i]
    if (b - a < 1e-9) continue
    const whole = r.starts[i + 1] - r.starts[i]
    out.push(
      a === 0 && b === whole
        ? curves[i]
        : curvePart(
            curves[i],
            parameterAtLength(curves[i], a, whole),
            parameterAtLength(curves[i], b, whole),
          ),
    )
  }
  return out
}

/** Maximum number of dashes in one path. After that, a new path is begun, because adding to a very long one is slow. */
const DASHES_PER_PATH = 1000

/**
 * Returns the dashes of a line. In each contour, the pattern begins at the first point. If a closed contour ends with a
 * dash, this dash and the first one are joined, so that the corner between them is drawn. If all lengths in the pattern
 * are 0, the line stays solid.
 */
export function dashedPath(path: PathData, pattern: readonly number[]): PathData {
  const lengths = normalizeDashPattern(pattern)
  if (!lengths) return path
  const paths: PathData[] = []
  let pen = new PathBuilder()
  for (const contour of contoursOf(path)) {
    const r = measureContour(contour)
    if (r.length === 0) continue
    // A tiny dash pattern on a long path would produce millions of pieces, so the line stays solid.
    const period = lengths.reduce((a, b) => a + b, 0)
    if ((r.length / period) * lengths.length > 100_000) {
      appendContour(pen, contour)
      continue
    }
    const dashes: Curve[][] = []
    let at = 0
    let i = 0
    for (; at < r.length; i++) {
      const next = at + lengths[i % lengths.length]
      if (i % 2 === 0) dashes.push(curvesBetweenLengths(r, at, Math.min(next, r.length)))
      at = next
    }
    if (contour.closed && i % 2 === 1 && dashes.length > 1)
      dashes.push([...dashes.pop()!, ...dashes.shift()!])
    for (let i = 0; i < dashes.length; i++) {
      // adding to an array with a hundred thousand numbers is slow, so begin a new path
      if (i % DASHES_PER_PATH === DASHES_PER_PATH - 1) {
        paths.push(pen.path())
        pen = new PathBuilder()
      }
      const curves = dashes[i]
      if (curves.length) appendContour(pen, { curves, closed: false, x: curves[0].x0, y: curves[0].y0 })
    }
  }
  return joinPaths([...paths, pen.path()])
}

/**
 * Returns the lengths of dashes and gaps in turn. If their number is odd, the list is repeated once. Null means a solid
 * line.
 */
export function normalizeDashPattern(pattern: readonly number[] | undefined): number[] | null {
  if (!pattern?.length) return null
  const lengths = pattern.map((v) => (Number.isFinite(v) ? Math.max(0, v) : 0))
  if (!lengths.some((v) => v > 0)) return null
  return lengths.length % 2 ? [...lengths, ...lengths] : lengths
}

/**
 * Returns the part of a path between two positions, given as fractions of its total length. The contours are measured
 * one after another. In a closed path, a `startFraction` above `endFraction` selects the part that goes through the
 * first point.
 */
export function trimmedPath(path: PathData, startFraction: number, endFraction: number): PathData {
  const from = Math.min(1, Math.max(0, startFraction))
  const to = Math.min(1, Math.max(0, endFraction))
  if (from === 0 && to === 1) return path
  const rulers = contoursOf(path).map(measureContour)
  const total = rulers.reduce((sum, r) => sum + r.length, 0)
  const pen = new PathBuilder()
  if (from === to) return pen.path()
  const wraps = from > to && rulers.length === 1 && rulers[0].contour.closed
  const [a, b] = wraps ? [from, to] : [Math.min(from, to), Math.max(from, to)]
  if (wraps) {
    const r = rulers[0]
    const curves = [
      ...curvesBetweenLengths(r, a * total, total),
      ...(b > 0 ? curvesBetweenLengths(r, 0, b * total) : []),
    ]
    appendContour(pen, { curves, closed: false, x: curves[0].x0, y: curves[0].y0 })
    return pen.path()
  }
  let at = 0
  for (const r of rulers) {
    const lo = Math.max(a * total - at, 0)
    const hi = Math.min(b * total - at, r.length)
    at += r.length
    if (hi <= lo) continue
    if (lo === 0 && hi >= r.length - 1e-9) appendContour(pen, r.contour)
    else {
      const curves = curvesBetweenLengths(r, lo, hi)
      if (curves.length) appendContour(pen, { curves, closed: false, x: curves[0].x0, y: curves[0].y0 })
    }
  }
  return pen.path()
}
