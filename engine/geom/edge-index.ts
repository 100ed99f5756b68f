import type { EdgeGrid } from './edge-grid.ts'

/** Sorts edges into square cells by their position, so that an edge only has to be compared with those near it. */
export class EdgeIndex {
  private readonly left: number
  private readonly top: number
  private readonly columns: number
  private readonly rows: number
  private readonly side: number
  /** For each cell, the index in `inCells` at which its edges start. `inCells` contains indexes into `edges`. */
  private readonly starts: Int32Array
  private readonly inCells: Int32Array

  constructor(
    private readonly grid: EdgeGrid,
    private readonly edges: readonly number[],
  ) {
    const { x, y, from, to } = grid
    let [left, top, right, bottom, sum] = [Infinity, Infinity, -Infinity, -Infinity, 0]
    for (const edge of edges) {
      const [a, b] = [from[edge]!, to[edge]!]
      const x0 = Math.min(x[a]!, x[b]!)
      const x1 = Math.max(x[a]!, x[b]!)
      if (x0 < left) left = x0
      if (x1 > right) right = x1
      if (y[a]! < top) top = y[a]!
      if (y[b]! > bottom) bottom = y[b]!
      sum += x1 - x0 + y[b]! - y[a]!
    }
    this.left = left - 1
    this.top = top - 1
    const [width, height] = [right - left + 2, bottom - top + 2]
    // the side of a cell is about the average length of an edge, but there are at most four times as many cells as
    // edges
    this.side = Math.max(sum / edges.length, Math.sqrt((width * height) / edges.length / 4))
    this.columns = Math.floor(width / this.side) + 1
    this.rows = Math.floor(height / this.side) + 1
    this.starts = new Int32Array(this.columns * this.rows + 1)
    for (const edge of edges) this.forEachCellOf(edge, (cell) => this.starts[cell + 1]++)
    for (let i = 1; i < this.starts.length; i++) this.starts[i] += this.starts[i - 1]!
    const next = this.starts.slice()
    this.inCells = new Int32Array(this.starts.at(-1)!)
    for (let i = 0; i < edges.length; i++)
      this.forEachCellOf(edges[i]!, (cell) => {
        this.inCells[next[cell]++] = i
      })
  }

  /**
   * Calls `take` for each edge that may touch `edge`, possibly several times for the same one. Skips edges that come
   * before the index `first` in the list.
   */
  forEachNearby(edge: number, first: number, take: (other: number) => void) {
    const { x, y, from, to } = this.grid
    const { starts, inCells, edges } = this
    const [a, b] = [from[edge]!, to[edge]!]
    const [y0, y1] = [y[a]! - 1, y[b]! + 1]
    const x0 = Math.min(x[a]!, x[b]!) - 1
    const x1 = Math.max(x[a]!, x[b]!) + 1
    this.forEachCellOf(edge, (cell) => {
      // each cell has its edges in ascending order, so the loop can run backwards and stop at `first`
      for (let k = starts[cell + 1]! - 1; k >= starts[cell]! && inCells[k]! >= first; k--) {
        const other = edges[inCells[k]!]!
        const [c, d] = [from[other]!, to[other]!]
        if (y[c]! > y1 || y[d]! < y0) continue
        if ((x[c]! > x1 && x[d]! > x1) || (x[c]! < x0 && x[d]! < x0)) continue
        take(other)
      }
    })
  }

  private forEachCellOf(edge: number, take: (cell: number) => void) {
    const { left, top, side, columns, rows } = this
    const { x, y, from, to } = this.grid
    const fromX = x[from[edge]!]! - left
    const fromY = y[from[edge]!]! - top
    const toX = x[to[edge]!]! - left
    const toY = y[to[edge]!]! - top
    const least = Math.min(fromX, toX) - 1
    const most = Math.max(fromX, toX) + 1
    const first = Math.max(0, Math.floor((fromY - 1) / side))
    const last = Math.min(rows - 1, Math.floor((toY + 1) / side))
    const slope = (toX - fromX) / (toY - fromY)
    for (let row = first; row <= last; row++) {
      let [x0, x1] = [least, most]
      // a slanting edge only passes through a few cells of each row
      if (last > first && toY > fromY) {
        const here = fromX + (row * side - fromY) * slope
        const room = Math.abs(slope) + 1
        x0 = Math.max(x0, Math.min(here, here + side * slope) - room)
        x1 = Math.min(x1, Math.max(here, here + side * slope) + room)
      }
      const end = Math.min(columns - 1, Math.floor(x1 / side))
      for (let column = Math.max(0, Math.floor(x0 / side)); column <= end; column++)
        take(row * columns + column)
    }
  }
}
