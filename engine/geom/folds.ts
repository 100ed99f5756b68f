import { CLOSE, CUBIC, type PathData, POINTS_OF, QUAD } from '../../src/shared/look/path.ts'
import { type Contour, type Curve, curveLength, curvePart, directionAt, splitCurve } from './contour.ts'

/*
 * Where a wide line bends narrowly, the circle of the bend being smaller than half the line's width, its inner side runs
 * backwards. What the drawing library fills between both sides is turned inside out there and cancels what other parts
 * of the line cover: a hole, unless the line goes on straight for long enough on both sides.
 */

/** Part of one curve. */
export interface Piece {
  curve: Curve
  whole: Curve
  from: number
  to: number
  /** Radians, clockwise above 0 */
  turn: number
  isNarrow: boolean
}

/** Pieces that follow each other without a corner, all of them narrow or none. */
export interface Stretch {
  pieces: Piece[]
  isNarrow: boolean
  /** How long the shorter one of both sides is; below 0 it runs backwards. */
  side: number
  turned: number
}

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

/** Radians: in steps of so much folds are looked for. */
const ROUGH = 0.2
/** Radians: the drawing library takes corners of less than 0.022 for none. */
const SMOOTH = 0.022

const angle = (ax: number, ay: number, bx: number, by: number) =>
  Math.atan2(ax * by - ay * bx, ax * bx + ay * by)

/** Cuts a curve up until its narrow pieces turn by less than `step`. */
export function addPieces(
  curve: Curve,
  radius: number,
  step: number,
  out: Piece[],
  whole = curve,
  from = 0,
  to = 1,
): void {
  const add = (turn: number, isNarrow: boolean) => out.push({ curve, whole, from, to, turn, isNarrow })
  if (curve.straight) return void add(0, false)
  const { x0, y0, x1, y1, x2, y2, x3, y3 } = curve
  const turn = angle(...directionAt(curve, 0), ...directionAt(curve, 1))
  if (isWide(x1 - x0, y1 - y0, x2 - x1, y2 - y1, x3 - x2, y3 - y2, radius)) return void add(turn, false)
  const size = to - from
  if (size < 1e-4 || (size < 0.3 && Math.abs(turn) < step)) return void add(turn, true)
  const middle = (from + to) / 2
  const [first, second] = splitCurve(curve, 0.5)
  addPieces(first, radius, step, out, whole, from, middle)
  addPieces(second, radius, step, out, whole, middle, to)
}

/** Null where the contour has no fold that leaves a hole; else its narrow stretches are those that would. */
export function foldedStretches({ curves, closed }: Contour, radius: number): Stretch[] | null {
  const pieces: Piece[] = []
  for (const [i, curve] of curves.entries())
    if (
      (closed || (i > 0 && i + 1 < curves.length)) &&
      isPlainCorner(curve, curves.at(i - 1)!, curves[i + 1] ?? curves[0], radius)
    )
      pieces.push({ curve, whole: curve, from: 0, to: 1, turn: 0, isNarrow: false })
    else addPieces(curve, radius, ROUGH, pieces)
  const stretches: Stretch[] = []
  for (const [i, piece] of pieces.entries()) {
    const last = stretches.at(-1)
    const { curve, turn, isNarrow } = piece
    const side = lengthOf(curve, turn) - radius * Math.abs(turn)
    if (!last || last.isNarrow !== isNarrow || !isSmooth(pieces[i - 1], piece))
      stretches.push({ pieces: [piece], isNarrow, side, turned: Math.abs(turn) })
    else {
      last.pieces.push(piece)
      last.side += side
      last.turned += Math.abs(turn)
    }
  }
  const roomAt = (i: number, next: number) => {
    const other = closed ? stretches.at((i + next) % stretches.length)! : stretches[i + next]
    if (!other || other.isNarrow) return 0
    const [a, b] = next > 0 ? [stretches[i], other] : [other, stretches[i]]
    return isSmooth(a.pieces.at(-1)!, b.pieces[0]) ? other.side : 0
  }
  const isHole = (stretch: Stretch, i: number) => {
    if (!stretch.isNarrow) return false
    const backwards = Math.min(radius, -stretch.side)
    // nobody sees so narrow a hole
    if (backwards < radius / 50) return false
    return stretch.turned > 3 || Math.min(roomAt(i, -1), roomAt(i, 1)) < backwards - radius / 20
  }
  const holes = stretches.map(isHole)
  if (!holes.includes(true)) return null
  return stretches.map((stretch, i) => ({ ...stretch, isNarrow: holes[i] }))
}

/** Most narrow bends are round corners between lines that are long enough. */
function isPlainCorner(c: Curve, before: Curve, after: Curve, radius: number): boolean {
  if (c.straight || !before.straight || !after.straight) return false
  const isLong = ({ x0, y0, x3, y3 }: Curve) => Math.hypot(x3 - x0, y3 - y0) > 0.95 * radius
  if (!isLong(before) || !isLong(after)) return false
  const turnTo = (ax: number, ay: number, bx: number, by: number) => ax * by - ay * bx
  const [ax, ay, bx, by, cx, cy] = [
    c.x1 - c.x0,
    c.y1 - c.y0,
    c.x2 - c.x1,
    c.y2 - c.y1,
    c.x3 - c.x2,
    c.y3 - c.y2,
  ]
  const [first, second, whole] = [turnTo(ax, ay, bx, by), turnTo(bx, by, cx, cy), turnTo(ax, ay, cx, cy)]
  return first * second > 0 && first * whole > 0
}

/** What hardly bends is as long as the way between its ends. */
const lengthOf = (c: Curve, turn: number): number =>
  Math.abs(turn) < ROUGH ? Math.hypot(c.x3 - c.x0, c.y3 - c.y0) : curveLength(c)

export const isSmooth = (a: Piece, b: Piece): boolean =>
  (a.whole === b.whole && a.to === b.from) ||
  Math.abs(angle(...directionAt(a.curve, 1), ...directionAt(b.curve, 0))) < SMOOTH

/** The pieces as they were before they were cut up. */
export function curvesOf({ pieces }: Stretch): Curve[] {
  const out: Piece[] = []
  for (const piece of pieces) {
    const last = out.at(-1)
    if (last?.whole === piece.whole) out[out.length - 1] = { ...last, to: piece.to }
    else out.push(piece)
  }
  return out.map(({ whole, from, to }) => curvePart(whole, from, to))
}
