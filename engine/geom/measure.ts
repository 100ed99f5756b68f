import { joinPaths, type PathData, Pen } from '../../src/shared/look/path.ts'
import {
  type Contour,
  type Curve,
  contoursOf,
  curveAt,
  curveLength,
  curvePart,
  directionAt,
  drawContour,
  parameterAt,
  straightCurve,
} from './contour.ts'

/** A contour with the length at which each of its curves begins. */
export interface Ruler {
  contour: Contour
  /** One entry more than curves: the last is the whole length */
  starts: Float64Array
  length: number
}

export function ruler(contour: Contour): Ruler {
  const starts = new Float64Array(contour.curves.length + 1)
  contour.curves.forEach((c, i) => {
    starts[i + 1] = starts[i] + curveLength(c)
  })
  return { contour, starts, length: starts[contour.curves.length] }
}

const curveIndex = (r: Ruler, at: number): number => {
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
  /** Unit direction of travel */
  dx: number
  dy: number
}

export function pointAt(r: Ruler, length: number): PathPoint {
  const i = curveIndex(r, length)
  const c = r.contour.curves[i]
  const t = parameterAt(c, length - r.starts[i], r.starts[i + 1] - r.starts[i])
  const [x, y] = curveAt(c, t)
  const [dx, dy] = directionAt(c, t)
  return { x, y, dx, dy }
}

/** The curves between two lengths of one contour. */
export function partOf(r: Ruler, from: number, to: number): Curve[] {
  const out: Curve[] = []
  const { curves } = r.contour
  if (to - from < 1e-9) {
    const p = pointAt(r, from)
    return [straightCurve(p.x, p.y, p.x, p.y)]
  }
  for (let i = curveIndex(r, from); i < curves.length && r.starts[i] < to; i++) {
    const a = Math.max(0, from - r.starts[i])
    const b = Math.min(r.starts[i + 1], to) - r.starts[i]
    if (b - a < 1e-9) continue
    const whole = r.starts[i + 1] - r.starts[i]
    out.push(
      a === 0 && b === whole
        ? curves[i]
        : curvePart(curves[i], parameterAt(curves[i], a, whole), parameterAt(curves[i], b, whole)),
    )
  }
  return out
}

/** So many dashes are drawn in one go. */
const TOGETHER = 1000

/**
 * The dashes of a line, each contour beginning with its first point. All lengths 0: the whole line. Where a closed one
 * ends in a dash, this goes on into the first: there is a corner between them.
 */
export function dashedPath(path: PathData, pattern: readonly number[]): PathData {
  const lengths = dashLengths(pattern)
  if (!lengths) return path
  const paths: PathData[] = []
  let pen = new Pen()
  for (const contour of contoursOf(path)) {
    const r = ruler(contour)
    if (r.length === 0) continue
    // A stray hair of a dash pattern on a long path would make millions of pieces.
    const period = lengths.reduce((a, b) => a + b, 0)
    if ((r.length / period) * lengths.length > 100_000) {
      drawContour(pen, contour)
      continue
    }
    const dashes: Curve[][] = []
    let at = 0
    let i = 0
    for (; at < r.length; i++) {
      const next = at + lengths[i % lengths.length]
      if (i % 2 === 0) dashes.push(partOf(r, at, Math.min(next, r.length)))
      at = next
    }
    if (contour.closed && i % 2 === 1 && dashes.length > 1)
      dashes.push([...dashes.pop()!, ...dashes.shift()!])
    for (let i = 0; i < dashes.length; i++) {
      // lists of a hundred thousand numbers take long to grow
      if (i % TOGETHER === TOGETHER - 1) {
        paths.push(pen.path())
        pen = new Pen()
      }
      const curves = dashes[i]
      if (curves.length) drawContour(pen, { curves, closed: false, x: curves[0].x0, y: curves[0].y0 })
    }
  }
  return joinPaths([...paths, pen.path()])
}

/** Dashes and gaps in turn; an odd list is repeated once. Null: a solid line. */
export function dashLengths(pattern: readonly number[] | undefined): number[] | null {
  if (!pattern?.length) return null
  const lengths = pattern.map((v) => (Number.isFinite(v) ? Math.max(0, v) : 0))
  if (!lengths.some((v) => v > 0)) return null
  return lengths.length % 2 ? [...lengths, ...lengths] : lengths
}

/**
 * The part of a path between two shares of its whole length, all contours counted. On a closed path a start
 * beyond the end runs on through the first point.
 */
export function trimmedPath(path: PathData, start: number, end: number): PathData {
  const from = Math.min(1, Math.max(0, start))
  const to = Math.min(1, Math.max(0, end))
  if (from === 0 && to === 1) return path
  const rulers = contoursOf(path).map(ruler)
  const total = rulers.reduce((sum, r) => sum + r.length, 0)
  const pen = new Pen()
  if (from === to) return pen.path()
  const wraps = from > to && rulers.length === 1 && rulers[0].contour.closed
  const [a, b] = wraps ? [from, to] : [Math.min(from, to), Math.max(from, to)]
  if (wraps) {
    const r = rulers[0]
    const curves = [...partOf(r, a * total, total), ...(b > 0 ? partOf(r, 0, b * total) : [])]
    drawContour(pen, { curves, closed: false, x: curves[0].x0, y: curves[0].y0 })
    return pen.path()
  }
  let at = 0
  for (const r of rulers) {
    const lo = Math.max(a * total - at, 0)
    const hi = Math.min(b * total - at, r.length)
    at += r.length
    if (hi <= lo) continue
    if (lo === 0 && hi >= r.length - 1e-9) drawContour(pen, r.contour)
    else {
      const curves = partOf(r, lo, hi)
      if (curves.length) drawContour(pen, { curves, closed: false, x: curves[0].x0, y: curves[0].y0 })
    }
  }
  return pen.path()
}
