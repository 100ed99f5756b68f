import { PathBuilder, type PathData, QUARTER_CIRCLE_HANDLE } from '../../src/shared/look/path-data.ts'
import { contoursOf, pathFromContours } from './contour.ts'
import { roundCorners } from './round-corners.ts'

/** The corner radii of a box, clockwise from the top left. */
export type Corners = readonly [topLeft: number, topRight: number, bottomRight: number, bottomLeft: number]

export function boxPath(
  w: number,
  h: number,
  cornerRadii: Corners,
  smoothing = 0,
  invertedCornerMask = 0,
): PathData {
  const pen = new PathBuilder()
  const max = Math.min(w, h) / 2
  const r = cornerRadii.map((c) => Math.max(0, Math.min(c, max)))
  if (r.every((c) => c === 0)) return pen.moveTo(0, 0).lineTo(w, 0).lineTo(w, h).lineTo(0, h).close().path()
  // Each corner has two directions: (ax, ay) back along the previous side, and (bx, by) on along the next side.
  const places = [
    [0, 0, 0, 1, 1, 0],
    [w, 0, -1, 0, 0, 1],
    [w, h, 0, -1, -1, 0],
    [0, h, 1, 0, 0, -1],
  ] as const
  places.forEach(([x, y, ax, ay, bx, by], i) => {
    const point = (a: number, b: number): [number, number] => [x + ax * a + bx * b, y + ay * a + by * b]
    const go = (a: number, b: number) => {
      const [px, py] = point(a, b)
      if (i === 0) pen.moveTo(px, py)
      else pen.lineTo(px, py)
    }
    const curve = (a1: number, b1: number, a2: number, b2: number, a3: number, b3: number) =>
      pen.cubicTo(...point(a1, b1), ...point(a2, b2), ...point(a3, b3))
    const radius = r[i]
    if (radius === 0) return go(0, 0)
    if (invertedCornerMask & (1 << i)) {
      go(radius, 0)
      curve(radius, radius * QUARTER_CIRCLE_HANDLE, radius * QUARTER_CIRCLE_HANDLE, radius, 0, radius)
      return
    }
    const s = Math.max(0, Math.min(smoothing, max / radius - 1))
    if (s === 0) {
      go(radius, 0)
      const k = radius * (1 - QUARTER_CIRCLE_HANDLE)
      curve(k, 0, 0, k, 0, radius)
      return
    }
    const turn = (Math.PI / 4) * s
    const t = Math.tan(turn / 2)
    const near = radius * (1 - t)
    const far = near + (0.75 * radius * t) / Math.cos(turn / 2) ** 2
    const along = radius * (1 - Math.sin(turn))
    const across = radius * (1 - Math.cos(turn))
    go((1 + s) * radius, 0)
    curve(far, 0, near, 0, along, across)
    const rest = Math.PI / 2 - 2 * turn
    if (rest > 1e-6) {
      const k = (4 / 3) * Math.tan(rest / 4) * radius
      const dx = k * Math.cos(turn)
      const dy = k * Math.sin(turn)
      curve(along - dx, across + dy, across + dy, along - dx, across, along)
    }
    curve(0, near, 0, far, 0, (1 + s) * radius)
  })
  return pen.close().path()
}

export function ellipsePath(w: number, h: number): PathData {
  return addArc(new PathBuilder(), w, h, 1, 0, Math.PI * 2, true)
    .close()
    .path()
}

export interface ArcShape {
  /** Where the arc starts, in radians clockwise from the right. */
  startingAngle?: number
  /** Where the arc ends, in radians clockwise from the right. */
  endingAngle?: number
  /** Radius of the hole as a share of the outer radius. */
  innerRadius?: number
}

export function isFullArc(arc: ArcShape | undefined): boolean {
  const sweep = (arc?.endingAngle ?? Math.PI * 2) - (arc?.startingAngle ?? 0)
  return Math.abs(sweep) >= Math.PI * 2 - 1e-6
}

/**
 * Returns an ellipse with a hole or with a part cut out: a pie, a ring or a part of a ring. With an `innerRadius` of 1,
 * it is only a curved line.
 */
export function arcPath(w: number, h: number, arc: ArcShape): PathData {
  const start = arc.startingAngle ?? 0
  const end = arc.endingAngle ?? Math.PI * 2
  const inner = Math.min(1, Math.max(0, arc.innerRadius ?? 0))
  const pen = new PathBuilder()
  if (isFullArc(arc)) {
    addArc(pen, w, h, 1, 0, Math.PI * 2, true).close()
    if (inner > 0 && inner < 1) addArc(pen, w, h, inner, Math.PI * 2, 0, true).close()
    return pen.path()
  }
  addArc(pen, w, h, 1, start, end, true)
  if (inner === 1) return pen.path()
  if (inner === 0) pen.lineTo(w / 2, h / 2)
  else addArc(pen, w, h, inner, end, start, false)
  return pen.close().path()
}

function addArc(
  pen: PathBuilder,
  w: number,
  h: number,
  radiusScale: number,
  start: number,
  end: number,
  startsContour: boolean,
): PathBuilder {
  const rx = (w / 2) * radiusScale
  const ry = (h / 2) * radiusScale
  const parts = Math.max(1, Math.ceil(Math.abs(end - start) / (Math.PI / 2) - 1e-6))
  const step = (end - start) / parts
  // Quarter circles use the usual constant, so that circles are identical to those of other applications.
  const k =
    Math.abs(Math.abs(step) - Math.PI / 2) < 1e-9
      ? QUARTER_CIRCLE_HANDLE * Math.sign(step)
      : (4 / 3) * Math.tan(step / 4)
  const at = (angle: number): [number, number, number, number] => {
    const c = roundTinyToZero(Math.cos(angle))
    const s = roundTinyToZero(Math.sin(angle))
    return [w / 2 + rx * c, h / 2 + ry * s, -rx * s, ry * c]
  }
  let [x, y, dx, dy] = at(start)
  if (startsContour) pen.moveTo(x, y)
  else pen.lineTo(x, y)
  for (let i = 1; i <= parts; i++) {
    const [nx, ny, ndx, ndy] = at(start + step * i)
    pen.cubicTo(x + dx * k, y + dy * k, nx - ndx * k, ny - ndy * k, nx, ny)
    ;[x, y, dx, dy] = [nx, ny, ndx, ndy]
  }
  return pen
}

const roundTinyToZero = (v: number) => (Math.abs(v) < 1e-15 ? 0 : v)

/**
 * Returns a regular polygon in a box of this size or, if `innerRadiusRatio` isn't 1, a star. `innerRadiusRatio` is the
 * inner radius of the star as a share of the outer one.
 */
export function polygonOrStarPath(w: number, h: number, pointCount: number, innerRadiusRatio = 1): PathData {
  const n = Math.max(3, Math.round(pointCount))
  const star = innerRadiusRatio !== 1
  const total = star ? n * 2 : n
  const pen = new PathBuilder()
  for (let i = 0; i < total; i++) {
    const angle = -Math.PI / 2 + (Math.PI * 2 * i) / total
    const share = star && i % 2 ? innerRadiusRatio : 1
    const x = w / 2 + (w / 2) * share * roundTinyToZero(Math.cos(angle))
    const y = h / 2 + (h / 2) * share * roundTinyToZero(Math.sin(angle))
    if (i === 0) pen.moveTo(x, y)
    else pen.lineTo(x, y)
  }
  return pen.close().path()
}

/** Returns the path with all corners rounded by the same radius. */
export function roundedPath(path: PathData, radius: number): PathData {
  if (!(radius > 0)) return path
  return pathFromContours(
    contoursOf(path).map((c) => roundCorners(c, () => radius)),
    path.evenOdd,
  )
}
