import type { Segment, VectorNetwork } from '../../src/shared/look/network.ts'
import { PathBuilder, type PathData } from '../../src/shared/look/path-data.ts'
import { appendContour, type Contour, type Curve, reversedCurve, unitTangentAt } from './contour.ts'
import { roundCorners } from './round-corners.ts'

/**
 * Connected segments of a path that are drawn as a single line, in drawing order. `reversed`: whether a segment is
 * drawn from its end to its start.
 */
export interface Chain {
  segments: { index: number; reversed: boolean }[]
  /** The vertices in drawing order. In a closed chain, the first vertex is repeated at the end. */
  vertices: number[]
  closed: boolean
}

export const segmentCurve = (net: VectorNetwork, s: Segment): Curve => {
  const a = net.vertices[s.a]
  const b = net.vertices[s.b]
  return {
    x0: a.x,
    y0: a.y,
    x1: a.x + s.ax,
    y1: a.y + s.ay,
    x2: b.x + s.bx,
    y2: b.y + s.by,
    x3: b.x,
    y3: b.y,
    straight: s.ax === 0 && s.ay === 0 && s.bx === 0 && s.by === 0,
  }
}

const hasValidEnds = (net: VectorNetwork, s: Segment | undefined): s is Segment =>
  !!s && s.a < net.vertices.length && s.b < net.vertices.length

/** Returns the indexes of the segments that meet at each vertex. */
export function segmentsByVertex(net: VectorNetwork): number[][] {
  const at: number[][] = net.vertices.map(() => [])
  net.segments.forEach((s, i) => {
    if (!hasValidEnds(net, s)) return
    at[s.a].push(i)
    at[s.b].push(i)
  })
  return at
}

/**
 * Divides a vector network (a path that can branch) into lines without branches. Where more than two segments meet, the
 * two that form the straightest line are connected, and the other segments end.
 */
export function unbranchedLines(net: VectorNetwork): Chain[] {
  const at = segmentsByVertex(net)
  // For each segment end, the segment end with which the line continues, or −1 if the line ends. The start of segment i
  // has the index 2i, and its end the index 2i + 1.
  const partner = new Int32Array(net.segments.length * 2).fill(-1)
  at.forEach((list, vertex) => {
    const ends = list.map((i, k) => {
      const s = net.segments[i]
      // A segment that starts and ends at this vertex is listed twice. The first entry is its start.
      return i * 2 + (s.a === s.b ? (list.indexOf(i) === k ? 0 : 1) : s.a === vertex ? 0 : 1)
    })
    if (ends.length === 2) {
      partner[ends[0]] = ends[1]
      partner[ends[1]] = ends[0]
      return
    }
    if (ends.length < 3) return
    let best = -1
    let pair: [number, number] | null = null
    for (let i = 0; i < ends.length; i++) {
      for (let j = i + 1; j < ends.length; j++) {
        const [ax, ay] = directionFromEnd(net, ends[i])
        const [bx, by] = directionFromEnd(net, ends[j])
        const straightness = -(ax * bx + ay * by)
        if (straightness > best) {
          best = straightness
          pair = [ends[i], ends[j]]
        }
      }
    }
    if (pair) {
      partner[pair[0]] = pair[1]
      partner[pair[1]] = pair[0]
    }
  })
  const done = new Uint8Array(net.segments.length)
  const chains: Chain[] = []
  const walk = (start: number) => {
    // `start` is a segment end at which a line begins, or any end in a closed line.
    const chain: Chain = { segments: [], vertices: [], closed: false }
    let end = start
    while (end >= 0 && !done[end >> 1]) {
      const index = end >> 1
      const s = net.segments[index]
      const reversed = (end & 1) === 1
      done[index] = 1
      if (chain.vertices.length === 0) chain.vertices.push(reversed ? s.b : s.a)
      chain.segments.push({ index, reversed })
      chain.vertices.push(reversed ? s.a : s.b)
      end = partner[end ^ 1]
    }
    chain.closed = end === start && partner[start] >= 0
    chains.push(chain)
  }
  net.segments.forEach((s, i) => {
    if (!hasValidEnds(net, s)) done[i] = 1
  })
  for (let i = 0; i < partner.length; i++) if (partner[i] < 0 && !done[i >> 1]) walk(i)
  for (let i = 0; i < net.segments.length; i++) if (!done[i]) walk(i * 2)
  return chains
}

function directionFromEnd(net: VectorNetwork, end: number): [number, number] {
  const curve = segmentCurve(net, net.segments[end >> 1])
  return unitTangentAt(end & 1 ? reversedCurve(curve) : curve, 0)
}

export interface VertexRadii {
  radiusOf(vertex: number): number
}

const chainContour = (net: VectorNetwork, chain: Chain): Contour => {
  const first = net.vertices[chain.vertices[0]]
  return {
    curves: chain.segments.map(({ index, reversed }) => {
      const curve = segmentCurve(net, net.segments[index])
      return reversed ? reversedCurve(curve) : curve
    }),
    closed: chain.closed,
    x: first.x,
    y: first.y,
  }
}

export function pathOfChain(net: VectorNetwork, chain: Chain, vertexRadii: VertexRadii): PathData {
  const pen = new PathBuilder()
  appendContour(
    pen,
    roundCorners(chainContour(net, chain), (i) => vertexRadii.radiusOf(chain.vertices[i])),
  )
  return pen.path()
}

/**
 * Length of the two lines by which `unroundedCorners` represents a corner: just enough to show the directions of its
 * sides.
 */
const CORNER_SIDE_LENGTH = 0.05

/** Returns the corners of a chain that aren't rounded, each as a very short bent line. */
export function unroundedCorners(
  net: VectorNetwork,
  chain: Chain,
  vertexRadii: VertexRadii,
): { vertex: number; path: PathData }[] {
  const { curves, closed } = chainContour(net, chain)
  return curves.flatMap((curve, i) => {
    const vertex = chain.vertices[i]
    if ((i === 0 && !closed) || vertexRadii.radiusOf(vertex) > 0) return []
    const [ax, ay] = unitTangentAt(curves.at(i - 1)!, 1)
    const [bx, by] = unitTangentAt(curve, 0)
    const { x0: x, y0: y } = curve
    return {
      vertex,
      path: new PathBuilder()
        .moveTo(x - ax * CORNER_SIDE_LENGTH, y - ay * CORNER_SIDE_LENGTH)
        .lineTo(x, y)
        .lineTo(x + bx * CORNER_SIDE_LENGTH, y + by * CORNER_SIDE_LENGTH)
        .path(),
    }
  })
}

/** Returns a loop of segments as a closed chain. Null if the segments aren't connected in this order. */
export function chainOfLoop(net: VectorNetwork, loop: readonly number[]): Chain | null {
  if (loop.length === 0 || !loop.every((i) => hasValidEnds(net, net.segments[i]))) return null
  const first = net.segments[loop[0]]
  const next = net.segments[loop[1 % loop.length]]
  const forward = loop.length === 1 || first.b === next.a || first.b === next.b
  const chain: Chain = { segments: [], vertices: [forward ? first.a : first.b], closed: true }
  for (const index of loop) {
    const s = net.segments[index]
    const here = chain.vertices[chain.vertices.length - 1]
    // If a loop consists of two segments between the same two vertices, both directions of the first one are possible,
    // so use the one chosen above.
    const reversed = chain.segments.length === 0 ? !forward : s.a !== here
    if (reversed && s.b !== here) return null
    chain.segments.push({ index, reversed })
    chain.vertices.push(reversed ? s.a : s.b)
  }
  return chain.vertices[0] === chain.vertices.at(-1) ? chain : null
}

/** Returns the filled areas of a vector network, with one path per region. Loops that aren't closed are ignored. */
export function regionPaths(
  net: VectorNetwork,
  vertexRadii: VertexRadii,
): { path: PathData; style: number }[] {
  const out: { path: PathData; style: number }[] = []
  for (const region of net.regions) {
    const pen = new PathBuilder()
    for (const loop of region.loops) {
      const chain = chainOfLoop(net, loop)
      if (!chain) continue
      appendContour(
        pen,
        roundCorners(chainContour(net, chain), (i) => vertexRadii.radiusOf(chain.vertices[i])),
      )
    }
    if (!pen.empty) out.push({ path: pen.path(region.evenOdd), style: region.style })
  }
  return out
}
