import type { EdgeGrid } from './edge-grid.ts'
import { EdgeIndex } from './edge-index.ts'

/**
 * Maximum number of rounds in which edges are cut. Each cut is moved to the nearest point of the grid, which bends the
 * edge slightly, so that its pieces can cross other edges again. More than two rounds are rarely needed.
 */
const MOST_ROUNDS = 30

/** Cuts edges where they meet, and returns pieces that only touch at their ends. */
export function splitEdgesAtCrossings(grid: EdgeGrid, edges: readonly number[]): number[] {
  let whole: number[] = []
  let fresh = edges
  for (let round = 0; round < MOST_ROUNDS && fresh.length > 0; round++) {
    const cuts = findCutPoints(grid, fresh, whole)
    const pieces: number[] = []
    const others: number[] = []
    for (const list of [fresh, whole])
      for (const edge of list) {
        const points = cuts.get(edge)
        if (points) splitEdgeAtPoints(pieces, edge, points, grid)
        else others.push(edge)
      }
    fresh = pieces
    whole = others
  }
  return whole.concat(fresh)
}

function splitEdgeAtPoints(pieces: number[], edge: number, points: number[], grid: EdgeGrid) {
  const { x, y } = grid
  const [from, to, curve] = [grid.from[edge]!, grid.to[edge]!, grid.curve[edge]!]
  const [start, end, turns] = [grid.start[edge]!, grid.end[edge]!, grid.turns[edge]!]
  const [dx, dy] = [x[to]! - x[from]!, y[to]! - y[from]!]
  const shareOf = (point: number) =>
    ((x[point]! - x[from]!) * dx + (y[point]! - y[from]!) * dy) / (dx * dx + dy * dy)
  if (points.length > 1) points.sort((a, b) => shareOf(a) - shareOf(b))
  let [last, since] = [from, start]
  for (const point of points) {
    const at = start + (end - start) * Math.min(1, Math.max(0, shareOf(point)))
    pieces.push(grid.addEdge(curve, last, point, since, at, turns))
    last = point
    since = at
  }
  pieces.push(grid.addEdge(curve, last, to, since, end, turns))
}

/**
 * Returns the points at which each edge must be cut. The edges in `comparedEdges` have already been compared with each
 * other, so they are only compared with the new ones.
 */
function findCutPoints(
  grid: EdgeGrid,
  newEdges: readonly number[],
  comparedEdges: readonly number[],
): Map<number, number[]> {
  const { x, y, from, to } = grid
  const cuts = new Map<number, number[]>()
  const cut = (edge: number, point: number) => {
    if (point === from[edge] || point === to[edge]) return
    const points = cuts.get(edge)
    if (!points) cuts.set(edge, [point])
    else if (!points.includes(point)) points.push(point)
  }
  /**
   * Cuts an edge at a point if the point is on the edge, apart from rounding errors. Returns whether it was. (dx, dy)
   * is the vector along the edge, and `off` its cross product with the vector to the point.
   */
  const cutAt = (edge: number, point: number, off: number, dx: number, dy: number): boolean => {
    const square = dx * dx + dy * dy
    if (4 * off * off > square || point === from[edge] || point === to[edge]) return false
    const along = (x[point]! - x[from[edge]!]!) * dx + (y[point]! - y[from[edge]!]!) * dy
    if (along <= 0 || along >= square) return false
    cut(edge, point)
    return true
  }
  const compare = (one: number, other: number) => {
    const [a, b] = [from[one]!, to[one]!]
    const [c, d] = [from[other]!, to[other]!]
    const [abx, aby] = [x[b]! - x[a]!, y[b]! - y[a]!]
    const [cdx, cdy] = [x[d]! - x[c]!, y[d]! - y[c]!]
    const [acx, acy] = [x[c]! - x[a]!, y[c]! - y[a]!]
    const offC = abx * acy - aby * acx
    const offD = offC + abx * cdy - aby * cdx
    const offA = cdy * acx - cdx * acy
    const offB = offA + cdx * aby - cdy * abx
    let isCut = cutAt(one, c, offC, abx, aby)
    isCut = cutAt(one, d, offD, abx, aby) || isCut
    isCut = cutAt(other, a, offA, cdx, cdy) || isCut
    isCut = cutAt(other, b, offB, cdx, cdy) || isCut
    if (isCut || offC * offD >= 0 || offA * offB >= 0) return
    const share = offC / (offC - offD)
    const point = grid.nearestPointTo(x[c]! + share * cdx, y[c]! + share * cdy)
    cut(one, point)
    cut(other, point)
  }
  const cells = new EdgeIndex(grid, newEdges)
  for (let i = 0; i < newEdges.length; i++) {
    const edge = newEdges[i]!
    cells.forEachNearby(edge, i + 1, (other) => compare(edge, other))
  }
  for (const edge of comparedEdges) cells.forEachNearby(edge, 0, (other) => compare(edge, other))
  return cuts
}
