import { nearestPointOnNetwork } from '../../geom/network-edits.ts'
import type { Vector } from '../../layer.ts'
import type { EditedPath } from './edited-path.ts'

/** Distance in CSS pixels within which a click hits a point or handle. */
const POINT_REACH = 8
/** Distance in CSS pixels within which a click hits a segment. */
const SEGMENT_REACH = 5

export type Picked =
  | { kind: 'point'; path: EditedPath; vertex: number }
  | { kind: 'handle'; path: EditedPath; segment: number; atEnd: boolean }
  | { kind: 'segment'; path: EditedPath; segment: number; t: number }

/** Returns the visible handles: those of selected points and of the points next to them. */
export function visibleHandles(
  path: EditedPath,
): { segment: number; atEnd: boolean; x: number; y: number }[] {
  const { net, vertices } = path
  const near = new Set(vertices)
  for (const s of net.segments) {
    if (vertices.has(s.a)) near.add(s.b)
    if (vertices.has(s.b)) near.add(s.a)
  }
  const out: { segment: number; atEnd: boolean; x: number; y: number }[] = []
  net.segments.forEach((s, segment) => {
    const [a, b] = [net.vertices[s.a], net.vertices[s.b]]
    if (!a || !b) return
    if (near.has(s.a) && (s.ax || s.ay)) out.push({ segment, atEnd: false, x: a.x + s.ax, y: a.y + s.ay })
    if (near.has(s.b) && (s.bx || s.by)) out.push({ segment, atEnd: true, x: b.x + s.bx, y: b.y + s.by })
  })
  return out
}

/**
 * Returns the point, handle or segment under a page point. Points take precedence over handles, and handles over
 * segments. Among several paths, the front one wins.
 */
export function pickPathPart(paths: readonly EditedPath[], pagePoint: Vector): Picked | null {
  const front = [...paths].reverse()
  const nearest = <T extends { x: number; y: number }>(
    items: readonly T[],
    p: Vector,
    reach: number,
  ): number => {
    let [best, distance] = [-1, reach]
    items.forEach((item, i) => {
      const d = Math.hypot(item.x - p.x, item.y - p.y)
      if (d <= distance) [best, distance] = [i, d]
    })
    return best
  }
  for (const path of front) {
    const vertex = nearest(path.net.vertices, path.toLayer(pagePoint), POINT_REACH * path.pixelSize)
    if (vertex >= 0) return { kind: 'point', path, vertex }
  }
  for (const path of front) {
    const handles = visibleHandles(path)
    const i = nearest(handles, path.toLayer(pagePoint), POINT_REACH * path.pixelSize)
    if (i >= 0) return { kind: 'handle', path, segment: handles[i].segment, atEnd: handles[i].atEnd }
  }
  for (const path of front) {
    const p = path.toLayer(pagePoint)
    const near = nearestPointOnNetwork(path.net, p.x, p.y)
    if (near && near.distance <= SEGMENT_REACH * path.pixelSize) {
      return { kind: 'segment', path, segment: near.segment, t: near.t }
    }
  }
  return null
}
