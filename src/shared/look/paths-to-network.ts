import { bytesToBase64 } from '../schema/base64.ts'
import { encodeNetwork as networkBytes } from './network.ts'

interface Point {
  readonly x: number
  readonly y: number
}
/** A line to `p`, or a cubic curve to it with the control points `c1` and `c2`. */
export interface PathSegment {
  readonly c1?: Point
  readonly c2?: Point
  readonly p: Point
}
export interface Subpath {
  readonly start: Point
  readonly segs: readonly PathSegment[]
  readonly closed: boolean
}

interface DrawnSegment {
  a: number
  ts: Point
  b: number
  te: Point
}

/** Points that differ by less than this on each axis count as the same. */
const POINT_TOLERANCE = 1e-4
const NO_HANDLE: Point = { x: 0, y: 0 }
const subtractPoints = (a: Point, b: Point): Point => ({ x: a.x - b.x, y: a.y - b.y })
export const isSamePoint = (a: Point, b: Point): boolean =>
  Math.abs(a.x - b.x) < POINT_TOLERANCE && Math.abs(a.y - b.y) < POINT_TOLERANCE

/**
 * Converts paths to the vector network that a layer stores, encoded as base64. `origin` is the layer's top left corner.
 */
export function encodePathsAsNetwork(
  subpaths: readonly Subpath[],
  origin: Point,
  closeOpenPaths: boolean,
  evenOdd = false,
): string {
  const vertices: Point[] = []
  const segments: DrawnSegment[] = []
  const loops: number[][] = []
  for (const { start, segs, closed } of subpaths) {
    const first = vertices.push(subtractPoints(start, origin)) - 1
    const closes = closed || (closeOpenPaths && segs.length > 0)
    const last = segs[segs.length - 1]
    const endsOnStart = last !== undefined && isSamePoint(last.p, start)
    const loop: number[] = []
    let from = start
    let a = first
    segs.forEach((seg, i) => {
      const home = closes && endsOnStart && i === segs.length - 1
      const b = home ? first : vertices.push(subtractPoints(seg.p, origin)) - 1
      const curve = seg.c1 && seg.c2
      const ts = curve ? subtractPoints(seg.c1, from) : NO_HANDLE
      const te = curve ? subtractPoints(seg.c2, seg.p) : NO_HANDLE
      loop.push(segments.push({ a, ts, b, te }) - 1)
      from = seg.p
      a = b
    })
    if (closes && !endsOnStart && a !== first)
      loop.push(segments.push({ a, ts: NO_HANDLE, b: first, te: NO_HANDLE }) - 1)
    if (closes && loop.length > 0) loops.push(loop)
  }
  return encodeNetworkAsBase64(vertices, segments, loops, evenOdd ? 0 : 1)
}

/** Encodes a vector network as base64. `fillRule` is its fill rule: 1 for non-zero, 0 for even-odd. */
export function encodeNetworkAsBase64(
  vertices: readonly Point[],
  segments: readonly DrawnSegment[],
  loops: readonly (readonly number[])[],
  fillRule: 0 | 1,
): string {
  const bytes = networkBytes({
    vertices: vertices.map(({ x, y }) => ({ x, y, style: 0 })),
    segments: segments.map(({ a, ts, b, te }) => ({
      a,
      b,
      ax: ts.x,
      ay: ts.y,
      bx: te.x,
      by: te.y,
      style: 0,
    })),
    regions: loops.length ? [{ evenOdd: fillRule === 0, style: 0, loops: loops.map((l) => [...l]) }] : [],
  })
  return bytesToBase64(bytes)
}
