import { type Box, type Matrix, type Point, transformPoint } from '../geometry/matrix.ts'
import { cubicExtrema, evaluateCubic, QUARTER_CIRCLE_HANDLE } from '../look/path-data.ts'
import { isSamePoint, type PathSegment, type Subpath } from '../look/paths-to-network.ts'
import { LIMITS } from './budget.ts'
import { parsePathData } from './path-data.ts'
import { diagonalReference, parseLength, parseNumbers, type Size } from './values.ts'
import type { XmlElement } from './xml.ts'

/** The shape that an element draws, in the element's own coordinates. */
export interface Geometry {
  paths: Subpath[]
  /** The corner radii of a rectangle. */
  radii?: Point
  ellipse?: boolean
}

/** Returns the shape of an element, or null if it has none, for example because its size is 0. */
export function parseGeometry({ name, attrs }: XmlElement, viewport: Size): Geometry | null {
  const across = (attribute: string) => parseLength(attrs.get(attribute), 0, viewport.width)
  const down = (attribute: string) => parseLength(attrs.get(attribute), 0, viewport.height)
  const ellipse = (rx: number, ry: number) =>
    rx > 0 && ry > 0 ? { paths: [ellipsePath(across('cx'), down('cy'), rx, ry)], ellipse: true } : null
  switch (name) {
    case 'path':
      return { paths: parsePathData(attrs.get('d') ?? '', LIMITS.segments + 1) }
    case 'rect': {
      const [w, h] = [across('width'), down('height')]
      if (!(w > 0 && h > 0)) return null
      // if one radius is missing or "auto", it is the same as the other
      const rx = Math.max(0, parseLength(attrs.get('rx'), down('ry'), viewport.width))
      const ry = Math.max(0, parseLength(attrs.get('ry'), rx, viewport.height))
      const radii = { x: Math.min(rx, w / 2), y: Math.min(ry, h / 2) }
      return { paths: [rectPath(across('x'), down('y'), w, h, radii.x, radii.y)], radii }
    }
    case 'circle': {
      const r = parseLength(attrs.get('r'), 0, diagonalReference(viewport))
      return ellipse(r, r)
    }
    case 'ellipse':
      return ellipse(across('rx'), down('ry'))
    case 'line':
      return { paths: [polylinePath([across('x1'), down('y1'), across('x2'), down('y2')], false)] }
    case 'polyline':
    case 'polygon': {
      const values = parseNumbers(attrs.get('points')).slice(0, (LIMITS.segments + 2) * 2)
      return values.length < 4 ? null : { paths: [polylinePath(values, name === 'polygon')] }
    }
    default:
      return null
  }
}

function polylinePath(coordinates: readonly number[], closed: boolean): Subpath {
  const points = Array.from({ length: coordinates.length >> 1 }, (_, i) => ({
    x: coordinates[i * 2],
    y: coordinates[i * 2 + 1],
  }))
  if (closed && points.length > 2 && isSamePoint(points[0], points[points.length - 1])) points.pop()
  return { start: points[0], segs: points.slice(1).map((p) => ({ p })), closed }
}

/**
 * Returns a quarter of an ellipse between two points. The curve bends towards `corner`, a corner of the ellipse's
 * bounding box.
 */
const quarterEllipse = (from: Point, corner: Point, p: Point): PathSegment => {
  const towards = ({ x, y }: Point) => ({
    x: x + (corner.x - x) * QUARTER_CIRCLE_HANDLE,
    y: y + (corner.y - y) * QUARTER_CIRCLE_HANDLE,
  })
  return { c1: towards(from), c2: towards(p), p }
}

/** Returns an ellipse as a path, clockwise from its rightmost point. */
export function ellipsePath(cx: number, cy: number, rx: number, ry: number): Subpath {
  const at = (x: number, y: number) => ({ x: cx + rx * x, y: cy + ry * y })
  const segs = [
    quarterEllipse(at(1, 0), at(1, 1), at(0, 1)),
    quarterEllipse(at(0, 1), at(-1, 1), at(-1, 0)),
    quarterEllipse(at(-1, 0), at(-1, -1), at(0, -1)),
    quarterEllipse(at(0, -1), at(1, -1), at(1, 0)),
  ]
  return { start: at(1, 0), segs, closed: true }
}

/** Returns a rectangle as a path, clockwise from the left end of its top side. */
export function rectPath(x: number, y: number, w: number, h: number, rx = 0, ry = 0): Subpath {
  const [right, bottom] = [x + w, y + h]
  const at = (px: number, py: number) => ({ x: px, y: py })
  if (rx <= 0 || ry <= 0) {
    const corners = [at(right, y), at(right, bottom), at(x, bottom), at(x, y)]
    return { start: at(x, y), segs: corners.map((p) => ({ p })), closed: true }
  }
  const side = (end: Point, corner: Point, next: Point) => [{ p: end }, quarterEllipse(end, corner, next)]
  const segs = [
    ...side(at(right - rx, y), at(right, y), at(right, y + ry)),
    ...side(at(right, bottom - ry), at(right, bottom), at(right - rx, bottom)),
    ...side(at(x + rx, bottom), at(x, bottom), at(x, bottom - ry)),
    ...side(at(x, y + ry), at(x, y), at(x + rx, y)),
  ]
  return { start: at(x + rx, y), segs, closed: true }
}

export function transformPaths(paths: readonly Subpath[], m: Matrix): Subpath[] {
  const at = ({ x, y }: Point) => transformPoint(m, x, y)
  return paths.map(({ start, segs, closed }) => ({
    start: at(start),
    segs: segs.map(({ c1, c2, p }) => (c1 && c2 ? { c1: at(c1), c2: at(c2), p: at(p) } : { p: at(p) })),
    closed,
  }))
}

/** Returns the parameters at which a cubic curve reaches its extreme x and y values. */
const cubicExtremaParameters = (p0: Point, p1: Point, p2: Point, p3: Point): number[] => [
  ...cubicExtrema(p0.x, p1.x, p2.x, p3.x),
  ...cubicExtrema(p0.y, p1.y, p2.y, p3.y),
]

/**
 * Returns the exact bounding box of the curves. It is computed in double precision, since maps contain small shapes at
 * very large coordinates.
 */
export function boundsOfPaths(paths: readonly Subpath[]): Box | null {
  if (paths.length === 0) return null
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  const take = (x: number, y: number) => {
    left = Math.min(left, x)
    right = Math.max(right, x)
    top = Math.min(top, y)
    bottom = Math.max(bottom, y)
  }
  for (const { start, segs } of paths) {
    let from = start
    take(from.x, from.y)
    for (const { c1, c2, p } of segs) {
      if (c1 && c2)
        for (const t of cubicExtremaParameters(from, c1, c2, p))
          take(evaluateCubic(from.x, c1.x, c2.x, p.x, t), evaluateCubic(from.y, c1.y, c2.y, p.y, t))
      take(p.x, p.y)
      from = p
    }
  }
  return { x: left, y: top, width: right - left, height: bottom - top }
}

/** Returns all points of a subpath in their order, including control points. */
const pointsOf = ({ start, segs }: Subpath): Point[] => [
  start,
  ...segs.flatMap(({ c1, c2, p }) => (c1 && c2 ? [c1, c2, p] : [p])),
]

/**
 * Reverses a shape if necessary, so that it is drawn clockwise. If overlapping shapes all have the same direction, no
 * holes appear where they overlap.
 */
export function makeClockwise(paths: Subpath[]): Subpath[] {
  let area = 0
  for (const points of paths.map(pointsOf))
    for (const [i, { x, y }] of points.entries()) {
      const next = points[(i + 1) % points.length]
      area += x * next.y - y * next.x
    }
  return area < 0 ? paths.map(reverseSubpath) : paths
}

function reverseSubpath({ start, segs, closed }: Subpath): Subpath {
  const ends = [start, ...segs.map(({ p }) => p)]
  const back = segs.map(({ c1, c2 }, i) => (c1 && c2 ? { c1: c2, c2: c1, p: ends[i] } : { p: ends[i] }))
  return { start: ends[segs.length], segs: back.reverse(), closed }
}

/** Whether a fill would be visible in a subpath. It isn't if all points are on one line. */
export function hasArea(subpath: Subpath): boolean {
  const [start, ...others] = pointsOf(subpath)
  const next = others.find((point) => !isSamePoint(point, start))
  if (!next) return false
  const [dx, dy] = [next.x - start.x, next.y - start.y]
  return others.some(
    ({ x, y }) => Math.abs(dx * (y - start.y) - dy * (x - start.x)) > 1e-3 * Math.hypot(dx, dy),
  )
}

/** Returns the length of the lines through all points, including control points. The path itself is never longer. */
export function pathLengthUpperBound(paths: readonly Subpath[]): number {
  let length = 0
  for (const points of paths.map(pointsOf))
    for (let i = 1; i < points.length; i++)
      length += Math.hypot(points[i].x - points[i - 1].x, points[i].y - points[i - 1].y)
  return length
}
