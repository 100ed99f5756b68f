import type { VectorNetwork } from '../../src/shared/look/network.ts'
import type { PathData } from '../../src/shared/look/path-data.ts'
import { pointOnCurve, unitTangentAt } from './contour.ts'
import { removeSegments } from './network-edits.ts'
import { type Face, facePath, findFaces, splitSegmentsAtCrossings } from './network-faces.ts'
import { segmentCurve } from './network-lines.ts'
import { isInsidePath } from './path-operations.ts'

interface Point {
  x: number
  y: number
}

/**
 * The areas that a vector network (a path that can branch) encloses. `net` is the network with a vertex at each
 * crossing, and `paths` are the outlines of `faces`.
 */
export interface EnclosedAreas {
  net: VectorNetwork
  faces: Face[]
  paths: PathData[]
}

/**
 * The areas of each network, cached because they are needed whenever the pointer moves. Each change of a path creates a
 * new network object, so cached areas never become outdated.
 */
const areasByNetwork = new WeakMap<VectorNetwork, EnclosedAreas>()

export function enclosedAreasOf(source: VectorNetwork): EnclosedAreas {
  let areas = areasByNetwork.get(source)
  if (!areas) areasByNetwork.set(source, (areas = findEnclosedAreas(splitSegmentsAtCrossings(source))))
  return areas
}

/**
 * Returns the areas that several touching shapes enclose. An edge that belongs to two of the shapes becomes a single
 * line between their areas.
 */
export const areasOfTouchingShapes = (source: VectorNetwork): EnclosedAreas =>
  findEnclosedAreas(mergeDuplicateSegments(splitSegmentsAtCrossings(source)))

function findEnclosedAreas(net: VectorNetwork): EnclosedAreas {
  const faces = findFaces(net)
  return { net, faces, paths: faces.map((face) => facePath(net, face)) }
}

/** Points that are closer than this count as the same point. */
const SAME_POINT_DISTANCE = 0.02
const arePointsNear = (a: Point, b: Point, reach = SAME_POINT_DISTANCE) =>
  Math.abs(a.x - b.x) < reach && Math.abs(a.y - b.y) < reach

function mergeDuplicateSegments({ vertices, segments }: VectorNetwork): VectorNetwork {
  const home = vertices.map((v) => vertices.findIndex((other) => arePointsNear(other, v)))
  const net = { vertices, segments: segments.map((s) => ({ ...s, a: home[s.a], b: home[s.b] })), regions: [] }
  const middles = new Map<string, Point[]>()
  const doubled = new Set<number>()
  for (const [i, s] of net.segments.entries()) {
    const [x, y] = pointOnCurve(segmentCurve(net, s), 0.5)
    const ends = `${Math.min(s.a, s.b)} ${Math.max(s.a, s.b)}`
    const others = middles.get(ends) ?? (s.a === s.b ? [vertices[s.a]] : [])
    if (others.some((other) => arePointsNear(other, { x, y }, 5 * SAME_POINT_DISTANCE))) doubled.add(i)
    middles.set(ends, [...others, { x, y }])
  }
  return withoutIsolatedVertices(removeSegments(net, doubled))
}

function withoutIsolatedVertices(net: VectorNetwork): VectorNetwork {
  const used = [...new Set(net.segments.flatMap((s) => [s.a, s.b]))]
  const places = new Map(used.map((vertex, place) => [vertex, place]))
  return {
    ...net,
    vertices: used.map((vertex) => net.vertices[vertex]),
    segments: net.segments.map((s) => ({ ...s, a: places.get(s.a)!, b: places.get(s.b)! })),
  }
}

/** Returns one of the areas as a separate, filled network. */
export function networkOfArea({ net, faces }: EnclosedAreas, index: number, styleId = 0): VectorNetwork {
  const { loops } = faces[index]
  const border = new Set(loops.flat())
  const others = new Set(net.segments.flatMap((_, i) => (border.has(i) ? [] : [i])))
  return withoutIsolatedVertices(
    removeSegments({ ...net, regions: [{ evenOdd: true, style: styleId, loops }] }, others),
  )
}

/** Returns the index of the innermost area at a point, or −1 if there is none. */
export function innermostAreaAt({ paths, faces }: EnclosedAreas, { x, y }: Point): number {
  let best = -1
  for (const [i, path] of paths.entries())
    if ((best < 0 || faces[i].area < faces[best].area) && isInsidePath(path, x, y)) best = i
  return best
}

/** Returns a point inside an area, close to its border. */
export function pointInsideArea({ net, paths, faces }: EnclosedAreas, index: number): Point {
  for (const side of [0.5, -0.5, 0.05, -0.05])
    for (const segment of faces[index].loops[0]) {
      const c = segmentCurve(net, net.segments[segment])
      const [x, y] = pointOnCurve(c, 0.5)
      const [dx, dy] = unitTangentAt(c, 0.5)
      const p = { x: x - dy * side, y: y + dx * side }
      if (isInsidePath(paths[index], p.x, p.y)) return p
    }
  return net.vertices[net.segments[faces[index].loops[0][0]].a]
}
