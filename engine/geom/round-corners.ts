import {
  type Contour,
  type Curve,
  curveLength,
  curvePart,
  parameterAtLength,
  straightCurve,
  unitTangentAt,
} from './contour.ts'

/** Returns the corner radius at the point between the curves `index` − 1 and `index`. */
export type RadiusAt = (index: number) => number

/**
 * Rounds the corners of a contour. At a corner next to a curve, both sides are shortened by the same length and
 * connected by a curve that continues their directions.
 */
export function roundCorners(contour: Contour, radiusAt: RadiusAt): Contour {
  if (!contour.curves.some((_, i) => radiusAt(i) > 0)) return contour
  const curves = contour.curves.filter((c) => curveLength(c) > 1e-6)
  const n = curves.length
  if (n < 2) return contour
  const lengths = curves.map((c) => curveLength(c))
  const cuts: { corner: Curve[]; before: number; after: number }[] = []
  const skipped = contour.curves.length !== n
  for (let i = 0; i < n; i++) {
    const radius = i === 0 && !contour.closed ? 0 : radiusAt(skipped ? contour.curves.indexOf(curves[i]) : i)
    const before = curves[(i + n - 1) % n]
    const after = curves[i]
    cuts.push(radius > 0 ? roundCorner(before, after, radius, lengths[(i + n - 1) % n], lengths[i]) : NO_CUT)
  }
  if (cuts.every((c) => c === NO_CUT)) return contour
  const out: Curve[] = []
  for (let i = 0; i < n; i++) {
    const start = cuts[i]
    const end = !contour.closed && i === n - 1 ? NO_CUT : cuts[(i + 1) % n]
    out.push(...start.corner)
    const from = start.after > 0 ? parameterAtLength(curves[i], start.after) : 0
    const to = end.before > 0 ? parameterAtLength(curves[i], lengths[i] - end.before) : 1
    if (to - from > 1e-4) out.push(curvePart(curves[i], from, to))
  }
  return { curves: out, closed: contour.closed, x: out[0].x0, y: out[0].y0 }
}

const NO_CUT = { corner: [] as Curve[], before: 0, after: 0 }

function roundCorner(before: Curve, after: Curve, radius: number, lengthBefore: number, lengthAfter: number) {
  const [inX, inY] = unitTangentAt(before, 1)
  const [outX, outY] = unitTangentAt(after, 0)
  // The angle between the two sides. At 180°, they form a straight line without a corner.
  const angle = Math.PI - Math.acos(Math.min(1, Math.max(-1, inX * outX + inY * outY)))
  if (angle > Math.PI - 1e-3 || angle < 1e-3) return NO_CUT
  const cut = Math.min(radius / Math.tan(angle / 2), lengthBefore / 2, lengthAfter / 2)
  if (cut < 1e-4) return NO_CUT
  const a = curvePart(before, parameterAtLength(before, lengthBefore - cut), 1)
  const b = curvePart(after, 0, parameterAtLength(after, cut))
  const [ax, ay] = unitTangentAt(a, 0)
  const [bx, by] = unitTangentAt(b, 1)
  const turn = Math.acos(Math.min(1, Math.max(-1, ax * bx + ay * by)))
  if (before.straight && after.straight) {
    const r = cut * Math.tan(angle / 2)
    return {
      corner: arcBetween(a.x0, a.y0, ax, ay, b.x3, b.y3, bx, by, turn, r),
      before: cut,
      after: cut,
    }
  }
  // Next to curves, the corner is one cubic curve. Its handles are as long as those of an arc with the same ends that
  // turns by the same angle.
  const chord = Math.hypot(b.x3 - a.x0, b.y3 - a.y0)
  const half = Math.sin(turn / 2)
  const handle = half > 1e-3 ? (4 / 3) * Math.tan(turn / 4) * (chord / 2 / half) : chord / 3
  return {
    corner: [curveWithHandles(a.x0, a.y0, ax, ay, b.x3, b.y3, bx, by, handle)],
    before: cut,
    after: cut,
  }
}

function arcBetween(
  x0: number,
  y0: number,
  ax: number,
  ay: number,
  x3: number,
  y3: number,
  bx: number,
  by: number,
  turn: number,
  r: number,
): Curve[] {
  if (turn <= Math.PI / 2 + 1e-6) {
    return [curveWithHandles(x0, y0, ax, ay, x3, y3, bx, by, (4 / 3) * Math.tan(turn / 4) * r)]
  }
  // For more than a quarter turn, a single cubic curve would visibly differ from a circle. Therefore the arc is divided
  // in the middle.
  const side = ax * by - ay * bx >= 0 ? 1 : -1
  const cx = x0 - ay * r * side
  const cy = y0 + ax * r * side
  let mx = (x0 + x3) / 2 - cx
  let my = (y0 + y3) / 2 - cy
  const d = Math.hypot(mx, my) || 1
  mx /= d
  my /= d
  const tx = -my * side
  const ty = mx * side
  const handle = (4 / 3) * Math.tan(turn / 8) * r
  const px = cx + mx * r
  const py = cy + my * r
  return [
    curveWithHandles(x0, y0, ax, ay, px, py, tx, ty, handle),
    curveWithHandles(px, py, tx, ty, x3, y3, bx, by, handle),
  ]
}

function curveWithHandles(
  x0: number,
  y0: number,
  ax: number,
  ay: number,
  x3: number,
  y3: number,
  bx: number,
  by: number,
  handle: number,
): Curve {
  if (handle < 1e-9) return straightCurve(x0, y0, x3, y3)
  return {
    x0,
    y0,
    x1: x0 + ax * handle,
    y1: y0 + ay * handle,
    x2: x3 - bx * handle,
    y2: y3 - by * handle,
    x3,
    y3,
    straight: false,
  }
}
