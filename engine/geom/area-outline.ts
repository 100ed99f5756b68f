import type { EdgeGrid } from './edge-grid.ts'

/**
 * Returns the outline of the area that all edges enclose together. An edge belongs to the outline if this area is on
 * only one of its sides. The given edges may only touch at their ends.
 */
export function outlineOfEdges(grid: EdgeGrid, edges: readonly number[]): number[] {
  const joined = mergeEqualEdges(grid, edges)
  const onLeft = windingNumbersOnLeft(grid, joined)
  const border: number[] = []
  for (let i = 0; i < joined.length; i++) {
    const edge = joined[i]!
    const turns = Number(onLeft[i]! + grid.turns[edge]! !== 0) - Number(onLeft[i] !== 0)
    if (turns !== 0) border.push(grid.copyEdgeWithWinding(edge, turns))
  }
  return border
}

/** Merges edges between the same two points into one. Edges that cancel each other are removed. */
function mergeEqualEdges(grid: EdgeGrid, edges: readonly number[]): number[] {
  const { from, to, turns, x } = grid
  const joined = new Map<number, number>()
  for (const edge of edges) {
    const key = from[edge]! * x.length + to[edge]!
    const known = joined.get(key)
    joined.set(
      key,
      known === undefined ? edge : grid.copyEdgeWithWinding(known, turns[known]! + turns[edge]!),
    )
  }
  return [...joined.values()].filter((edge) => turns[edge] !== 0)
}

/**
 * Returns the winding number of the region to the left of each edge, seen in the edge's direction. The winding number
 * says how many times the outline goes around the region.
 */
function windingNumbersOnLeft(grid: EdgeGrid, edges: readonly number[]): Int32Array {
  const { x, y, turns } = grid
  const onLeft = new Int32Array(edges.length)
  const { points, starts, halves, ends } = edgesByPoint(grid, edges)
  const isKnown = new Uint8Array(points.length)
  const windingBeside = createWindingNumberFinder(grid, edges)
  const waiting: number[] = []
  /**
   * Sets the winding numbers of all edges at a point, going clockwise from the edge `first`. `winding` is the winding
   * number of the region just before that edge.
   */
  const goRound = (point: number, first: number, winding: number) => {
    isKnown[point] = 1
    waiting.push(point)
    const [start, end] = [starts[point]!, starts[point + 1]!]
    for (let i = first, left = end - start; left > 0; left--) {
      const half = halves[i]!
      const own = turns[edges[half >> 1]!]!
      if (half & 1) winding -= own
      onLeft[half >> 1] = winding
      if (!(half & 1)) winding += own
      i = i + 1 === end ? start : i + 1
    }
  }
  const order = Array.from(points.keys())
  order.sort((a, b) => x[points[a]!]! - x[points[b]!]! || y[points[a]!]! - y[points[b]!]!)
  for (const leftmost of order) {
    if (isKnown[leftmost]) continue
    // this is the leftmost point of all connected edges, so the region to its left is the one just before its first
    // edge
    goRound(leftmost, starts[leftmost]!, windingBeside(points[leftmost]!))
    while (waiting.length > 0) {
      const point = waiting.pop()!
      for (let i = starts[point]!; i < starts[point + 1]!; i++) {
        const half = halves[i]!
        const next = ends[half ^ 1]!
        if (isKnown[next]) continue
        const beside = onLeft[half >> 1]! + (half & 1 ? 0 : turns[edges[half >> 1]!]!)
        goRound(next, halves.indexOf(half ^ 1, starts[next]), beside)
      }
    }
  }
  return onLeft
}

/**
 * Lists the ends of edges at each point, in clockwise order. The start of edge i has the number 2i, and its end the
 * number 2i + 1. Only some points of the grid have edges, so these points get new numbers, starting with 0.
 */
function edgesByPoint({ x, y, from, to }: EdgeGrid, edges: readonly number[]) {
  const places = new Map<number, number>()
  const points: number[] = []
  const placeOf = (point: number) => {
    let place = places.get(point)
    if (place === undefined) {
      place = points.push(point) - 1
      places.set(point, place)
    }
    return place
  }
  const ends = new Int32Array(2 * edges.length)
  const ways = new Float64Array(2 * edges.length)
  for (let i = 0; i < edges.length; i++) {
    const [a, b] = [from[edges[i]!]!, to[edges[i]!]!]
    ends[2 * i] = placeOf(a)
    ends[2 * i + 1] = placeOf(b)
    ways[2 * i] = directionOrder(x[b]! - x[a]!, y[b]! - y[a]!)
    ways[2 * i + 1] = directionOrder(x[a]! - x[b]!, y[a]! - y[b]!)
  }
  const starts = new Int32Array(points.length + 1)
  for (const place of ends) starts[place + 1]++
  for (let i = 1; i < starts.length; i++) starts[i] += starts[i - 1]!
  const next = starts.slice()
  const halves = new Int32Array(ends.length)
  // insertion sort by direction, since most points only have two edges
  for (let half = 0; half < ends.length; half++) {
    const place = ends[half]!
    let at = next[place]++
    for (; at > starts[place]! && ways[halves[at - 1]!]! > ways[half]!; at--) halves[at] = halves[at - 1]!
    halves[at] = half
  }
  return { points, starts, halves, ends }
}

/**
 * Returns a number that increases with the clockwise angle of a direction, starting at the left. This is much faster
 * than computing the angle.
 */
function directionOrder(dx: number, dy: number): number {
  const across = dx / (Math.abs(dx) + Math.abs(dy))
  return dy > 0 || (dy === 0 && dx < 0) ? 1 - across : across - 1
}

/**
 * Returns a function that finds the winding number of the region just to the left of a point. The edges are sorted into
 * horizontal strips, so that a point is only compared with edges at the same height.
 */
function createWindingNumberFinder(
  { x, y, from, to, turns }: EdgeGrid,
  edges: readonly number[],
): (point: number) => number {
  let [top, bottom] = [Infinity, -Infinity]
  for (const edge of edges) {
    top = Math.min(top, y[from[edge]!]!)
    bottom = Math.max(bottom, y[to[edge]!]! + 1)
  }
  const rows = Array.from({ length: Math.ceil(Math.sqrt(edges.length)) }, () => [] as number[])
  const rowOf = (at: number) => Math.floor(((at - top) / (bottom - top)) * rows.length)
  for (const edge of edges) {
    const last = rowOf(y[to[edge]!]!)
    for (let i = rowOf(y[from[edge]!]!); i <= last; i++) rows[i]!.push(edge)
  }
  return (point) => {
    const [px, py] = [x[point]!, y[point]!]
    let winding = 0
    for (const edge of rows[rowOf(py)]!) {
      const [a, b] = [from[edge]!, to[edge]!]
      if (y[a]! > py || y[b]! <= py) continue
      if ((px - x[a]!) * (y[b]! - y[a]!) > (py - y[a]!) * (x[b]! - x[a]!)) winding -= turns[edge]!
    }
    return winding
  }
}
