/**
 * Maximum width and height of a grid, in steps. The product of two lengths up to this limit can still be computed
 * without rounding.
 */
export const MAX_GRID_STEPS = 2 ** 24

/**
 * A fine grid with edges between its points. Points and edges are identified by their indexes. An edge represents a
 * part of a curve. All edges run down, or to the right if they are horizontal, so two edges between the same points
 * always have the same start and end.
 */
export class EdgeGrid {
  readonly x: number[] = []
  readonly y: number[] = []
  /** The positions of the points before they were rounded to the grid. */
  readonly exactX: number[] = []
  readonly exactY: number[] = []

  /** The start and end points of the edges. */
  readonly from: number[] = []
  readonly to: number[] = []
  /**
   * The index of the curve of which each edge represents a part. The part goes from the curve parameter `start` to
   * `end`.
   */
  readonly curve: number[] = []
  readonly start: number[] = []
  readonly end: number[] = []
  /** For each edge, how often an area's outline runs along it, minus how often it runs in the opposite direction. */
  readonly turns: number[] = []

  /**
   * A hash table that finds a point by its coordinates in the grid. A slot contains the point's index plus 1, or 0 if
   * it is free. If a slot is taken, the next free one is used. A `Map` takes three times as long.
   */
  private places = new Int32Array(1024)

  constructor(
    private readonly left: number,
    private readonly top: number,
    private readonly step: number,
  ) {}

  getOrAddPoint(exactX: number, exactY: number): number {
    const x = Math.round((exactX - this.left) / this.step)
    const y = Math.round((exactY - this.top) / this.step)
    const place = this.placeOf(x, y)
    const known = this.places[place]!
    if (known > 0) return known - 1
    const count = this.x.push(x)
    this.y.push(y)
    this.exactX.push(exactX)
    this.exactY.push(exactY)
    this.places[place] = count
    if (2 * count > this.places.length) this.growTable()
    return count - 1
  }

  /** Returns the point of the grid that is nearest to a position given in steps of the grid. */
  nearestPointTo(x: number, y: number): number {
    return this.getOrAddPoint(this.left + x * this.step, this.top + y * this.step)
  }

  addEdge(
    curveIndex: number,
    fromPoint: number,
    toPoint: number,
    startT: number,
    endT: number,
    winding: number,
  ): number {
    const { x, y } = this
    const isDown = y[toPoint]! > y[fromPoint]! || (y[toPoint] === y[fromPoint] && x[toPoint]! > x[fromPoint]!)
    this.curve.push(curveIndex)
    this.from.push(isDown ? fromPoint : toPoint)
    this.to.push(isDown ? toPoint : fromPoint)
    this.start.push(isDown ? startT : endT)
    this.end.push(isDown ? endT : startT)
    return this.turns.push(isDown ? winding : -winding) - 1
  }

  /** Returns an edge between the same two points, but with `winding` as its value in `turns`. */
  copyEdgeWithWinding(edge: number, winding: number): number {
    if (winding === this.turns[edge]) return edge
    const { curve, from, to, start, end } = this
    return this.addEdge(curve[edge]!, from[edge]!, to[edge]!, start[edge]!, end[edge]!, winding)
  }

  private placeOf(x: number, y: number): number {
    const { places } = this
    const last = places.length - 1
    const mixed = Math.imul(x, 0x9e3779b1) ^ Math.imul(y, 0x85ebca6b)
    let place = (mixed ^ (mixed >>> 15)) & last
    for (let known = places[place]!; known > 0; known = places[place]!) {
      if (this.x[known - 1] === x && this.y[known - 1] === y) break
      place = (place + 1) & last
    }
    return place
  }

  private growTable() {
    this.places = new Int32Array(4 * this.places.length)
    for (let i = 0; i < this.x.length; i++) this.places[this.placeOf(this.x[i]!, this.y[i]!)] = i + 1
  }
}
