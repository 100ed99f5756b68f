import { DYNAMIC_STROKE_DEFAULTS, type DynamicStroke } from '../../src/shared/look/option-ranges.ts'
import { PathBuilder, type PathData } from '../../src/shared/look/path-data.ts'
import { type Curve, contoursOf, curveLength, unitTangentAt } from '../geom/contour.ts'
import { curvesBetweenLengths, measureContour } from '../geom/path-length.ts'
import type { Point } from '../geom/smooth-curve.ts'
import { randomForIndex } from './random.ts'

/**
 * Returns a path with random waves to both sides of the original. If the waves have no height, the result has the
 * original shape.
 */
export function wigglePath(path: PathData, settings: Partial<DynamicStroke>): PathData {
  const { frequency, wiggle, smoothen } = { ...DYNAMIC_STROKE_DEFAULTS, ...settings }
  const pen = new PathBuilder()
  let index = 0
  for (const contour of contoursOf(path)) {
    const r = measureContour(contour)
    if (r.length === 0) continue
    const count = Math.min(20_000, Math.max(2, Math.round((r.length * Math.max(0.01, frequency)) / 100)))
    const aside = Array.from({ length: count + 1 }, () => wiggle * (randomForIndex(index++) * 2 - 1))
    if (contour.closed) aside[count] = aside[0]
    const pieces: ShiftedCurve[] = []
    for (let i = 0; i < count; i++) {
      const [from, to] = [(r.length * i) / count, (r.length * (i + 1)) / count]
      let share = 0
      for (const curve of curvesBetweenLengths(r, from, to)) {
        const next = Math.min(1, share + curveLength(curve) / (to - from))
        const wave = bezierValuesOfWave(share, next, smoothen, relativeHandleLengths(curve))
        pieces.push({ curve, by: wave.map((v) => aside[i] + (aside[i + 1] - aside[i]) * v) })
        share = next
      }
    }
    drawShiftedCurves(pen, pieces, contour.closed)
  }
  return pen.path()
}

/** A curve of the path, and how far it is moved sideways at its start, its two handles and its end. */
interface ShiftedCurve {
  curve: Curve
  by: readonly number[]
}

/** Returns the lengths of a curve's two handles, relative to the length of the curve. */
function relativeHandleLengths(curve: Curve): [first: number, second: number] {
  const { x0, y0, x1, y1, x2, y2, x3, y3, straight } = curve
  const length = curveLength(curve)
  if (straight || !length) return [1 / 3, 1 / 3]
  return [Math.hypot(x1 - x0, y1 - y0) / length, Math.hypot(x3 - x2, y3 - y2) / length]
}

/**
 * Returns the part of a wave between two positions as the four values of a cubic curve. The whole wave rises from 0 to
 * 1: in a straight line if `smoothness` is 0, in an S-curve if it is 1. The last argument has the relative lengths of
 * the curve's handles. Shorter handles are shifted less, so that the direction at the ends stays right.
 */
function bezierValuesOfWave(
  from: number,
  to: number,
  smoothness: number,
  [first, second]: [number, number],
): number[] {
  const at = (f: number) => f + smoothness * (f * f * (3 - 2 * f) - f)
  const slope = (f: number) => (1 + smoothness * (6 * f * (1 - f) - 1)) * (to - from)
  return [at(from), at(from) + slope(from) * first, at(to) - slope(to) * second, at(to)]
}

function drawShiftedCurves(pen: PathBuilder, pieces: readonly ShiftedCurve[], closed: boolean): void {
  /**
   * Returns the direction at the point where two curves meet. At a corner, this is half-way between the directions of
   * the two curves. Both are then shifted the same way and stay connected.
   */
  const between = (before: ShiftedCurve | undefined, after: ShiftedCurve | undefined): Point => {
    const [ax, ay] = before ? unitTangentAt(before.curve, 1) : [0, 0]
    const [bx, by] = after ? unitTangentAt(after.curve, 0) : [0, 0]
    const length = Math.hypot(ax + bx, ay + by)
    return length < 1e-3 ? [ax, ay] : [(ax + bx) / length, (ay + by) / length]
  }
  const put = (x: number, y: number, [dx, dy]: Point, aside: number): Point => [
    x + dy * aside,
    y - dx * aside,
  ]
  const seam = closed ? between(pieces.at(-1), pieces[0]) : null
  let start = seam ?? between(undefined, pieces[0])
  pieces.forEach(({ curve, by }, i) => {
    const { x0, y0, x1, y1, x2, y2, x3, y3, straight } = curve
    const end =
      i < pieces.length - 1 ? between(pieces[i], pieces[i + 1]) : (seam ?? between(pieces[i], undefined))
    if (i === 0) pen.moveTo(...put(x0, y0, start, by[0]))
    const third = (from: number, to: number) => from + (to - from) / 3
    pen.cubicTo(
      ...put(straight ? third(x0, x3) : x1, straight ? third(y0, y3) : y1, start, by[1]),
      ...put(straight ? third(x3, x0) : x2, straight ? third(y3, y0) : y2, end, by[2]),
      ...put(x3, y3, end, by[3]),
    )
    start = end
  })
  if (closed) pen.close()
}
