import type { Grid } from './grid.ts'

/** Of edges that meet in their ends alone, those that have the area on one side only. */
export function borderOf(grid: Grid, edges: readonly number[]): number[] {
  const joined = joinedEdges(grid, edges)
  const onLeft = windingsOnLeft(grid, joined)
  const border: number[] = []
  for (let i = 0; i < joined.length; i++) {
    const edge = joined[i]!
    const turns = Number(onLeft[i]! + grid.turns[edge]! !== 0) - Number(onLeft[i] !== 0)
    if (turns !== 0) border.push(grid.turnedEdge(edge, turns))
  }
  return border
}

/** Edges that lie on each other as one. */
function joinedEdges(grid: Grid, edges: readonly number[]): number[] {
  const { from, to, turns, x } = grid
  const joined = new Map<number, number>()
  for (const edge of edges) {
    const key = from[edge]! * x.length + to[edge]!
    const known = joined.get(key)
    joined.set(key, known === undefined ? edge : grid.turnedEdge(known, turns[known]! + turns[edge]!))
  }
  return [...joined.values()].filter((edge) => turns[edge] !== 0)
}

/** How often the area goes round the places on the left of each edge, for somebody who walks along it. */
function windingsOnLeft(grid: Grid, edges: readonly number[]): Int32Array {
  const { x, y, turns } = grid
  const onLeft = new Int32Array(edges.length)
  const { points, starts, halves, ends } = edgesAround(grid, edges)
  const isKnown = new Uint8Array(points.length)
  const windingBeside = besideTest(grid, edges)
  const waiting: number[] = []
  /** Goes round a point, clockwise, from one of its edges on: `winding` is that of the place before it. */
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
    // of all edges that hang together none lies further left, where this point's first edge begins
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
 * The edges at each point, clockwise: 2i leaves it along the list's edge i, 2i + 1 against it. Points are those that edges
 * have, by their place among these.
 */
function edgesAround({ x, y, from, to }: Grid, edges: readonly number[]) {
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
    ways[2 * i] = wayOf(x[b]! - x[a]!, y[b]! - y[a]!)
    ways[2 * i + 1] = wayOf(x[a]! - x[b]!, y[a]! - y[b]!)
  }
  const starts = new Int32Array(points.length + 1)
  for (const place of ends) starts[place + 1]++
  for (let i = 1; i < starts.length; i++) starts[i] += starts[i - 1]!
  const next = starts.slice()
  const halves = new Int32Array(ends.length)
  // put in where they belong: most points have two
  for (let half = 0; half < ends.length; half++) {
    const place = ends[half]!
    let at = next[place]++
    for (; at > starts[place]! && ways[halves[at - 1]!]! > ways[half]!; at--) halves[at] = halves[at - 1]!
    halves[at] = half
  }
  return { points, starts, halves, ends }
}

/** Grows with the angle of a way, clockwise from the picture's left on, and takes a fraction of the time. */
function wayOf(dx: number, dy: number): number {
  const across = dx / (Math.abs(dx) + Math.abs(dy))
  return dy > 0 || (dy === 0 && dx < 0) ? 1 - across : across - 1
}

/** Tells how often the area goes round the place just left of a point in the picture. */
function besideTest({ x, y, from, to, turns }: Grid, edges: readonly number[]): (point: number) => number {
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
