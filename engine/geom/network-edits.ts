import type { Segment, VectorNetwork } from '../../src/shared/look/network.ts'
import { type Curve, pointOnCurve, reversedCurve, splitCurve, unitTangentAt } from './contour.ts'
import { fitSingleCurve } from './fit-curves.ts'
import { chainOfLoop, segmentCurve, segmentsByVertex, unbranchedLines } from './network-lines.ts'
import type { Point } from './smooth-curve.ts'

/**
 * Functions that change a vector network (a path that can branch) and keep its filled regions. If a segment is split,
 * both parts replace it in the border of its region. A region is only removed if one of its segments is removed.
 */

export const copyNetwork = (net: VectorNetwork): VectorNetwork => ({
  vertices: net.vertices.map((v) => ({ ...v })),
  segments: net.segments.map((s) => ({ ...s })),
  regions: net.regions.map((r) => ({ ...r, loops: r.loops.map((l) => [...l]) })),
})

function setCurve(s: Segment, c: Curve): void {
  s.ax = c.straight ? 0 : c.x1 - c.x0
  s.ay = c.straight ? 0 : c.y1 - c.y0
  s.bx = c.straight ? 0 : c.x2 - c.x3
  s.by = c.straight ? 0 : c.y2 - c.y3
}

/**
 * Adds a vertex to a segment at the parameter t, without changing the curve's shape. Returns the index of the vertex.
 */
export function splitSegment(net: VectorNetwork, index: number, t: number): number {
  const s = net.segments[index]
  const [x, y] = pointOnCurve(segmentCurve(net, s), t)
  const vertex = net.vertices.push({ x, y, style: 0 }) - 1
  splitSegmentAtVertex(net, index, t, vertex)
  return vertex
}

/**
 * Splits a segment at the parameter t into two segments that meet in an existing vertex. Returns the index of the new
 * segment.
 */
export function splitSegmentAtVertex(net: VectorNetwork, index: number, t: number, vertex: number): number {
  const s = net.segments[index]
  const [first, second] = splitCurve(segmentCurve(net, s), t)
  const added = net.segments.length
  for (const region of net.regions) {
    region.loops = region.loops.map((loop) => {
      const chain = loop.includes(index) ? chainOfLoop(net, loop) : null
      if (!chain) return loop
      return chain.segments.flatMap((step) =>
        step.index !== index ? [step.index] : step.reversed ? [added, index] : [index, added],
      )
    })
  }
  const tail: Segment = { ...s, a: vertex, b: s.b }
  setCurve(tail, second)
  net.segments.push(tail)
  s.b = vertex
  setCurve(s, first)
  return added
}

/** Removes segments, the vertices that only these segments used, and the regions that they enclosed. */
export function removeSegments(net: VectorNetwork, segmentIndexes: ReadonlySet<number>): VectorNetwork {
  const map = new Map<number, number>()
  const segments = net.segments.filter((_, i) => {
    if (segmentIndexes.has(i)) return false
    map.set(i, map.size)
    return true
  })
  const touched = new Set<number>()
  for (const i of segmentIndexes) {
    touched.add(net.segments[i].a)
    touched.add(net.segments[i].b)
  }
  const used = new Set(segments.flatMap((s) => [s.a, s.b]))
  return withoutVertices(
    {
      vertices: net.vertices,
      segments,
      regions: net.regions
        .map((r) => ({
          ...r,
          loops: r.loops
            .filter((l) => l.every((i) => map.has(i)))
            .map((l) => l.map((i) => map.get(i) as number)),
        }))
        .filter((r) => r.loops.length > 0),
    },
    new Set([...touched].filter((v) => !used.has(v))),
  )
}

function withoutVertices(net: VectorNetwork, vertexIndexes: ReadonlySet<number>): VectorNetwork {
  if (vertexIndexes.size === 0) return net
  const places = new Map<number, number>()
  const vertices = net.vertices.filter((_, i) => {
    if (vertexIndexes.has(i)) return false
    places.set(i, places.size)
    return true
  })
  const at = (v: number) => places.get(v) as number
  return { ...net, vertices, segments: net.segments.map((s) => ({ ...s, a: at(s.a), b: at(s.b) })) }
}

export function removeVerticesWithSegments(
  net: VectorNetwork,
  vertexIndexes: ReadonlySet<number>,
): VectorNetwork {
  const segments = new Set<number>()
  net.segments.forEach((s, i) => {
    if (vertexIndexes.has(s.a) || vertexIndexes.has(s.b)) segments.add(i)
  })
  const rest = removeSegments(net, segments)
  // Vertices without segments are still there, as only those of removed segments were removed.
  const loose = new Set<number>()
  const touched = new Set(net.segments.flatMap((s) => [s.a, s.b]))
  const points = [...vertexIndexes].filter((v) => !touched.has(v)).map((v) => net.vertices[v])
  rest.vertices.forEach((v, i) => {
    if (points.includes(v)) loose.add(i)
  })
  return withoutVertices(rest, loose)
}

/**
 * Removes a vertex between two segments, and replaces them by one curve of a similar shape. Returns null if the vertex
 * is an end or a branch.
 */
export function removeVertexAndJoin(net: VectorNetwork, vertex: number): VectorNetwork | null {
  const at = segmentsByVertex(net)[vertex]
  if (!at || at.length !== 2 || at[0] === at[1]) return null
  const [i, j] = at
  const s = net.segments[i]
  const u = net.segments[j]
  const before = segmentCurve(net, s)
  const after = segmentCurve(net, u)
  const first = s.b === vertex ? before : reversedCurve(before)
  const second = u.a === vertex ? after : reversedCurve(after)
  const healed = copyNetwork(net)
  const joined = healed.segments[i]
  joined.a = s.b === vertex ? s.a : s.b
  joined.b = u.a === vertex ? u.b : u.a
  if (joined.a === joined.b) return null
  if (first.straight && second.straight) joined.ax = joined.ay = joined.bx = joined.by = 0
  else setCurve(joined, fitCurveThrough([first, second]))
  for (const region of healed.regions) region.loops = region.loops.map((l) => l.filter((k) => k !== j))
  return removeSegments(healed, new Set([j]))
}

/** Returns one curve that approximates several consecutive ones. Its directions at both ends are the same. */
function fitCurveThrough(curves: readonly Curve[]): Curve {
  const points: Point[] = [[curves[0].x0, curves[0].y0]]
  for (const c of curves) for (let i = 1; i <= 12; i++) points.push(pointOnCurve(c, i / 12))
  const last = curves[curves.length - 1]
  const [dx, dy] = unitTangentAt(last, 1)
  return fitSingleCurve(points, unitTangentAt(curves[0], 0), [-dx, -dy])
}

/** Replaces the vertex `removedVertex` by the vertex `keptVertex`. Straight segments between the two are removed. */
export function mergeVertices(net: VectorNetwork, keptVertex: number, removedVertex: number): VectorNetwork {
  const merged = copyNetwork(net)
  for (const s of merged.segments) {
    if (s.a === removedVertex) s.a = keptVertex
    if (s.b === removedVertex) s.b = keptVertex
  }
  const empty = new Set<number>()
  merged.segments.forEach((s, i) => {
    if (s.a === s.b && s.ax === 0 && s.ay === 0 && s.bx === 0 && s.by === 0) empty.add(i)
  })
  for (const region of merged.regions) region.loops = region.loops.map((l) => l.filter((i) => !empty.has(i)))
  return withoutVertices(removeSegments(merged, empty), new Set([removedVertex]))
}

/** Returns the vertices at which a path ends. */
export const endVertices = (net: VectorNetwork): number[] =>
  segmentsByVertex(net).flatMap((list, i) => (list.length === 1 ? [i] : []))

/**
 * Fills closed lines: adds a region for each closed line that isn't filled yet and contains one of the segments in
 * `segmentIndexes`. This way, a path is filled when the user closes it.
 */
export function fillClosedLoops(net: VectorNetwork, segmentIndexes: ReadonlySet<number>): void {
  const filled = new Set(net.regions.flatMap((r) => r.loops.flat()))
  for (const chain of unbranchedLines(net)) {
    const loop = chain.segments.map((s) => s.index)
    if (!chain.closed || !loop.some((i) => segmentIndexes.has(i)) || loop.some((i) => filled.has(i))) continue
    net.regions.push({ evenOdd: false, style: 0, loops: [loop] })
  }
}

/** Returns the point on a network that is nearest to (x, y), as a segment and the parameter t on it. */
export function nearestPointOnNetwork(
  net: VectorNetwork,
  x: number,
  y: number,
): { segment: number; t: number; distance: number } | null {
  let best: { segment: number; t: number; distance: number } | null = null
  net.segments.forEach((s, segment) => {
    if (s.a >= net.vertices.length || s.b >= net.vertices.length) return
    const curve = segmentCurve(net, s)
    const away = (t: number) => {
      const [px, py] = pointOnCurve(curve, t)
      return Math.hypot(px - x, py - y)
    }
    const steps = curve.straight ? 8 : 24
    let near = 0
    for (let i = 1; i <= steps; i++) if (away(i / steps) < away(near)) near = i / steps
    let span = 1 / steps
    for (let i = 0; i < 18; i++) {
      span /= 2
      const lower = Math.max(0, near - span)
      const upper = Math.min(1, near + span)
      if (away(lower) < away(near)) near = lower
      else if (away(upper) < away(near)) near = upper
    }
    const distance = away(near)
    if (!best || distance < best.distance) best = { segment, t: near, distance }
  })
  return best
}
