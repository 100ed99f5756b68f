import type { VectorNetwork } from '../../src/shared/look/network.ts'
import { PathBuilder, type PathData } from '../../src/shared/look/path-data.ts'
import { appendContour, type Contour, pointOnCurve, reversedCurve, signedArea } from './contour.ts'
import { findCurveCrossings } from './curve-crossings.ts'
import { copyNetwork, splitSegmentAtVertex } from './network-edits.ts'
import { chainOfLoop, segmentCurve } from './network-lines.ts'
import { contourContains } from './path-operations.ts'

/** Returns the same vector network with a vertex at each point where segments cross. */
export function splitSegmentsAtCrossings(source: VectorNetwork): VectorNetwork {
  const net = copyNetwork(source)
  const count = net.segments.length
  // All cuts are collected first, and then made from the end of each segment to its start. This way, the parameters of
  // the remaining cuts stay valid.
  const cuts: { t: number; vertex: number }[][] = Array.from({ length: count }, () => [])
  const inner = (t: number) => t > 1e-4 && t < 1 - 1e-4
  for (let i = 0; i < count; i++) {
    for (let j = i + 1; j < count; j++) {
      const a = net.segments[i]
      const b = net.segments[j]
      for (const [t, u] of findCurveCrossings(segmentCurve(net, a), segmentCurve(net, b))) {
        if (!inner(t) && !inner(u)) continue
        const end = !inner(t) ? (t < 0.5 ? a.a : a.b) : !inner(u) ? (u < 0.5 ? b.a : b.b) : -1
        const [x, y] = pointOnCurve(segmentCurve(net, a), t)
        const vertex = end >= 0 ? end : net.vertices.push({ x, y, style: 0 }) - 1
        if (inner(t)) cuts[i].push({ t, vertex })
        if (inner(u)) cuts[j].push({ t: u, vertex })
      }
    }
  }
  cuts.forEach((list, i) => {
    list.sort((p, q) => q.t - p.t)
    let rest = 1
    for (const cut of list) {
      if (rest - cut.t < 1e-6) continue
      splitSegmentAtVertex(net, i, cut.t / rest, cut.vertex)
      rest = cut.t
    }
  })
  return net
}

export interface Face {
  /** The border as lists of segments: first the outer one, then one for each hole. */
  loops: number[][]
  area: number
}

/** Returns the areas that a vector network encloses. Its segments must not cross. */
export function findFaces(net: VectorNetwork): Face[] {
  // Each segment has two numbers, one for each direction: 2i runs from the start of segment i to its end, and 2i + 1
  // runs back.
  const curve = (h: number) => {
    const c = segmentCurve(net, net.segments[h >> 1])
    return h & 1 ? reversedCurve(c) : c
  }
  const leaving: number[][] = net.vertices.map(() => [])
  net.segments.forEach((s, i) => {
    if (s.a >= net.vertices.length || s.b >= net.vertices.length) return
    leaving[s.a].push(i * 2)
    leaving[s.b].push(i * 2 + 1)
  })
  const angle = new Float64Array(net.segments.length * 2)
  for (const list of leaving) {
    for (const h of list) {
      const c = curve(h)
      // The direction is measured a little way along the curve, because several curves can start in the same direction.
      const [x, y] = pointOnCurve(c, 0.02)
      angle[h] = Math.atan2(y - c.y0, x - c.x0)
    }
    list.sort((p, q) => angle[p] - angle[q])
  }
  const next = (h: number): number => {
    const twin = h ^ 1
    const s = net.segments[h >> 1]
    const list = leaving[h & 1 ? s.a : s.b]
    return list[(list.indexOf(twin) + list.length - 1) % list.length]
  }
  const seen = new Uint8Array(net.segments.length * 2)
  const loops: { halves: number[]; contour: Contour; area: number }[] = []
  for (const list of leaving) {
    for (const start of list) {
      if (seen[start]) continue
      const halves: number[] = []
      for (let h = start; !seen[h]; h = next(h)) {
        seen[h] = 1
        halves.push(h)
      }
      const curves = halves.map(curve)
      const contour = { curves, closed: true, x: curves[0].x0, y: curves[0].y0 }
      loops.push({ halves, contour, area: signedArea(contour) })
    }
  }
  const indexes = (halves: number[]) => withoutSpurs(halves.map((h) => h >> 1))
  // A clockwise loop is the border of an area. An anticlockwise loop is the outer outline of connected lines, which can
  // be a hole in an area around them.
  const inside = loops.filter((l) => l.area > 1e-3)
  const outside = loops.filter((l) => l.area < -1e-3)
  const faces = inside.map((l) => ({ loops: [indexes(l.halves)], area: l.area, contour: l.contour }))
  for (const hole of outside) {
    const { x, y } = hole.contour
    let best: (typeof faces)[number] | null = null
    for (const face of faces) {
      const own = face.loops[0].some((i) => hole.halves.some((h) => h >> 1 === i))
      if (own || face.area <= -hole.area || !contourContains(face.contour, x, y)) continue
      if (!best || face.area < best.area) best = face
    }
    best?.loops.push(indexes(hole.halves))
  }
  return faces.map(({ loops: l, area }) => ({ loops: l, area }))
}

/**
 * Removes dead ends from the border of an area, which are lines that end inside it. The loop contains each of their
 * segments twice, there and back.
 */
function withoutSpurs(loop: number[]): number[] {
  const out: number[] = []
  for (const i of loop) {
    if (out[out.length - 1] === i) out.pop()
    else out.push(i)
  }
  while (out.length > 1 && out[0] === out[out.length - 1]) {
    out.pop()
    out.shift()
  }
  return out
}

/** Returns the outline of an area as a path with the even-odd fill rule, so that its holes stay empty. */
export function facePath(net: VectorNetwork, face: Pick<Face, 'loops'>): PathData {
  const pen = new PathBuilder()
  for (const loop of face.loops) {
    const chain = chainOfLoop(net, loop)
    if (!chain) continue
    const curves = chain.segments.map(({ index, reversed }) => {
      const c = segmentCurve(net, net.segments[index])
      return reversed ? reversedCurve(c) : c
    })
    appendContour(pen, { curves, closed: true, x: curves[0].x0, y: curves[0].y0 })
  }
  return pen.path(true)
}
