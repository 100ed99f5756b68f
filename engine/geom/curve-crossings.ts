/*
 * Finds crossings by repeated halving. Pairs of pieces wait on a stack; a pair whose bounding
 * boxes are apart is dropped, and otherwise one piece is halved until both are nearly straight.
 * Their chords are then intersected, and the result is mapped back to parameters of the whole
 * curves.
 */
import { type Curve, curvePart } from './contour.ts'

interface Piece {
  c: Curve
  from: number
  to: number
}

const boxOf = (c: Curve) => ({
  x0: Math.min(c.x0, c.x1, c.x2, c.x3),
  y0: Math.min(c.y0, c.y1, c.y2, c.y3),
  x1: Math.max(c.x0, c.x1, c.x2, c.x3),
  y1: Math.max(c.y0, c.y1, c.y2, c.y3),
})

const doBoxesOverlap = (a: ReturnType<typeof boxOf>, b: ReturnType<typeof boxOf>): boolean =>
  a.x0 <= b.x1 + 1e-6 && b.x0 <= a.x1 + 1e-6 && a.y0 <= b.y1 + 1e-6 && b.y0 <= a.y1 + 1e-6

/** Whether a curve is practically straight: its handles are less than 0.01 away from the line between its ends. */
const isFlat = (c: Curve): boolean => {
  if (c.straight) return true
  const dx = c.x3 - c.x0
  const dy = c.y3 - c.y0
  const l = Math.hypot(dx, dy) || 1
  const off = (x: number, y: number) => Math.abs((x - c.x0) * dy - (y - c.y0) * dx) / l
  return off(c.x1, c.y1) < 0.01 && off(c.x2, c.y2) < 0.01 && l < 1e6
}

/**
 * Returns the points where two curves cross, each as the parameters of the point on both curves. Sections where both
 * curves run along the same line don't count as crossings.
 */
export function findCurveCrossings(a: Curve, b: Curve): [onA: number, onB: number][] {
  const found: [number, number][] = []
  const stack: [Piece, Piece, number][] = [[{ c: a, from: 0, to: 1 }, { c: b, from: 0, to: 1 }, 0]]
  // Limits the work for curves that nearly coincide. When it runs out, the crossings found so far
  // are returned.
  let budget = 4000
  while (stack.length > 0 && budget-- > 0) {
    const [p, q, depth] = stack.pop() as [Piece, Piece, number]
    if (!doBoxesOverlap(boxOf(p.c), boxOf(q.c))) continue
    if ((isFlat(p.c) && isFlat(q.c)) || depth > 40) {
      const at = chordCrossingParameters(p.c, q.c)
      if (!at) continue
      // A piece from 0.5 to 0.75 that is crossed halfway gives 0.625.
      const t = p.from + (p.to - p.from) * at[0]
      const u = q.from + (q.to - q.from) * at[1]
      // A crossing at a cut can turn up in both halves. Both parameters must match, so a curve
      // passing the same point twice keeps both crossings.
      if (!found.some(([x, y]) => Math.abs(x - t) < 1e-4 && Math.abs(y - u) < 1e-4)) found.push([t, u])
      continue
    }
    // Halves a piece that isn't flat; if neither is, the one spanning more of its curve.
    const splitP = !isFlat(p.c) && (isFlat(q.c) || p.to - p.from >= q.to - q.from)
    const cut = splitP ? p : q
    const mid = (cut.from + cut.to) / 2
    const halves: Piece[] = [
      { c: curvePart(cut.c, 0, 0.5), from: cut.from, to: mid },
      { c: curvePart(cut.c, 0.5, 1), from: mid, to: cut.to },
    ]
    for (const half of halves) stack.push(splitP ? [half, q, depth + 1] : [p, half, depth + 1])
  }
  return found
}

function chordCrossingParameters(a: Curve, b: Curve): [number, number] | null {
  const ax = a.x3 - a.x0
  const ay = a.y3 - a.y0
  const bx = b.x3 - b.x0
  const by = b.y3 - b.y0
  const det = ax * by - ay * bx
  // Relative to both lengths, so it tests the angle. The tiny addend also rejects chords without
  // length, before the division by `det`.
  if (Math.abs(det) < 1e-9 * (Math.hypot(ax, ay) * Math.hypot(bx, by) + 1e-12)) return null
  const dx = b.x0 - a.x0
  const dy = b.y0 - a.y0
  const t = (dx * by - dy * bx) / det
  const u = (dx * ay - dy * ax) / det
  const edge = 1e-6
  // The tolerance keeps crossings at piece ends from being lost to rounding; clamping returns them
  // to 0 to 1.
  return t >= -edge && t <= 1 + edge && u >= -edge && u <= 1 + edge
    ? [Math.min(1, Math.max(0, t)), Math.min(1, Math.max(0, u))]
    : null
}
