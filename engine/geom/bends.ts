import { type PathData, Pen } from '../../src/shared/look/path.ts'
import {
  type Contour,
  type Curve,
  contourPath,
  contoursOf,
  curveAt,
  directionAt,
  straightCurve,
} from './contour.ts'
import { addPieces, curvesOf, foldedStretches, isSmooth, mayFold, type Piece, type Stretch } from './folds.ts'
import { dashedPath } from './measure.ts'
import type { LineStyle } from './ops.ts'
import type { Point } from './smooth.ts'

/** A contour in parts none of which cancels another one. */
interface Unfolded {
  /** What the drawing library strokes, without ends */
  lines: PathData
  /** Bends and ends, each contour an area */
  bends: PathData
}

/** Whether a bend of the line would leave a hole in it. */
export const leavesHole = (path: PathData, style: LineStyle): boolean => unfolded(path, style) !== null

/** The contours with bends that would leave a hole, and all others as they are; null where there are none. */
export function unfolded(
  path: PathData,
  { width, dash, cap = 'NONE' }: LineStyle,
): { plain: PathData; folded: Unfolded[] } | null {
  const radius = width / 2
  if (!mayFold(path, radius)) return null
  const plain: Contour[] = []
  const folded: Unfolded[] = []
  for (const each of contoursOf(dash?.length ? dashedPath(path, dash) : path)) {
    const contour = withDirections(each)
    const stretches = foldedStretches(contour, radius)
    if (stretches) folded.push(unfoldedContour(contour, stretches, cap, new Areas(radius)))
    else plain.push(each)
  }
  return folded.length ? { plain: contourPath(plain), folded } : null
}

function unfoldedContour(
  { curves, closed }: Contour,
  stretches: readonly Stretch[],
  cap: string,
  areas: Areas,
): Unfolded {
  const lines = areas.unfold(closed, stretches)
  if (!closed) {
    const [first, last] = [curves[0], curves.at(-1)!]
    const [ax, ay] = directionAt(first, 0)
    areas.end(cap, first.x0, first.y0, -ax, -ay)
    areas.end(cap, last.x3, last.y3, ...directionAt(last, 1))
  }
  return { lines: contourPath(lines), bends: areas.path() }
}

/** Pieces without a length have no direction. */
function withDirections(contour: Contour): Contour {
  const curves = contour.curves.filter((c) => !c.straight || c.x0 !== c.x3 || c.y0 !== c.y3)
  return curves.length ? { ...contour, curves } : contour
}

/** Where a line is, and its way from there in radians */
interface Place {
  x: number
  y: number
  way: number
}

/** Radians: in steps of so much a large bend looks round. */
const FINE = 0.05
/** So far the edge of a bend may lie off, in pixels of the page: small ones look round with fewer steps. */
const STRAY = 0.01
/** So far parts of a bend turn that are one area. */
const COARSE = 0.25

/** Areas that run the same way round as what the drawing library makes of a line. */
class Areas {
  private readonly pen = new Pen()
  /** Radians */
  private readonly step: number

  constructor(private readonly radius: number) {
    this.step = Math.min(COARSE, Math.max(FINE, Math.sqrt((8 * STRAY) / radius)))
  }

  path = () => this.pen.path()

  /** Adds the bends; what lies between them is for the drawing library. */
  unfold(closed: boolean, stretches: readonly Stretch[]): Contour[] {
    const lines: Contour[] = []
    // a closed line begins with a bend, so that all between two of them is one line
    const start = closed ? stretches.findIndex(({ isNarrow }) => isNarrow) : 0
    const order = [...stretches.slice(start), ...stretches.slice(0, start)]
    let line: Curve[] = []
    const endLine = () => {
      if (line.length) lines.push({ curves: line, closed: false, x: line[0].x0, y: line[0].y0 })
      line = []
    }
    for (const [i, stretch] of order.entries()) {
      const before = i > 0 ? order[i - 1] : closed ? order.at(-1)! : null
      if (!stretch.isNarrow && !before?.isNarrow) {
        line.push(...curvesOf(stretch))
        continue
      }
      endLine()
      const [from, to] = [before?.pieces.at(-1), stretch.pieces[0]]
      // the corner between them
      if (from && !isSmooth(from, to)) lines.push(cornerOf(from, to, this.radius / 50))
      if (stretch.isNarrow) this.bend(placesOf(stretch, this.step))
      else line.push(...curvesOf(stretch))
    }
    endLine()
    return lines
  }

  end(cap: string, x: number, y: number, dx: number, dy: number) {
    const r = this.radius
    const way = Math.atan2(dy, dx)
    if (cap === 'ROUND') {
      const steps = Math.ceil(Math.PI / this.step)
      const turned = (i: number) => way - Math.PI / 2 + (Math.PI * i) / steps
      this.add(
        Array.from({ length: steps + 1 }, (_, i) => [
          x + r * Math.cos(turned(i)),
          y + r * Math.sin(turned(i)),
        ]),
      )
    } else if (cap === 'SQUARE') {
      const at = (along: number, across: number): Point => [
        x + dx * along - dy * across,
        y + dy * along + dx * across,
      ]
      this.add([at(0, -r), at(r, -r), at(r, r), at(0, r)])
    }
  }

  /** All that lies beside a bend, as far as half the line's width. */
  private bend(places: readonly Place[]) {
    for (let from = 0; from + 1 < places.length; ) {
      let to = from + 1
      while (to + 1 < places.length && Math.abs(places[to + 1].way - places[from].way) < COARSE) to++
      const part = places.slice(from, to + 1)
      this.beside(part, this.radius)
      this.beside(part, -this.radius)
      from = to
    }
  }

  private beside(places: readonly Place[], away: number) {
    const near = places.map(({ x, y }): Point => [x, y])
    const far = places.map(({ x, y, way }): Point => [x - away * Math.sin(way), y + away * Math.cos(way)])
    const middle = crossing(near[0], far[0], near.at(-1)!, far.at(-1)!)
    if (!middle) return this.add([...near, ...far.reverse()])
    this.add([...near, middle])
    this.add([...far, middle])
  }

  private add(points: Point[]) {
    let area = 0
    for (const [i, [x, y]] of points.entries()) {
      const [px, py] = points.at(i - 1)!
      area += px * y - py * x
    }
    const way = area < 0 ? points.reverse() : points
    way.forEach(([x, y], i) => (i ? this.pen.line(x, y) : this.pen.move(x, y)))
    this.pen.close()
  }
}

function crossing([ax, ay]: Point, [bx, by]: Point, [cx, cy]: Point, [dx, dy]: Point): Point | null {
  const [ux, uy, vx, vy] = [bx - ax, by - ay, dx - cx, dy - cy]
  const turn = ux * vy - uy * vx
  if (turn === 0) return null
  const onFirst = ((cx - ax) * vy - (cy - ay) * vx) / turn
  const onSecond = ((cx - ax) * uy - (cy - ay) * ux) / turn
  const isIn = onFirst >= 0 && onFirst <= 1 && onSecond >= 0 && onSecond <= 1
  return isIn ? [ax + ux * onFirst, ay + uy * onFirst] : null
}

function placesOf({ pieces }: Stretch, step: number): Place[] {
  const fine: Piece[] = []
  for (const { curve, whole, from, to } of pieces) addPieces(curve, Infinity, step, fine, whole, from, to)
  const { x0, y0 } = pieces[0].curve
  const [dx, dy] = directionAt(pieces[0].curve, 0)
  let way = Math.atan2(dy, dx)
  const places: Place[] = [{ x: x0, y: y0, way }]
  for (const { curve, turn } of fine) {
    // a point can turn as well
    const steps = Math.max(1, Math.ceil(Math.abs(turn) / step))
    for (let i = 1; i <= steps; i++) {
      const [x, y] = curveAt(curve, i / steps)
      places.push({ x, y, way: way + (turn * i) / steps })
    }
    way += turn
  }
  return places
}

/** The very short bent line that a corner's joint belongs to */
function cornerOf(from: Piece, to: Piece, length: number): Contour {
  const [ax, ay] = directionAt(from.curve, 1)
  const [bx, by] = directionAt(to.curve, 0)
  const { x0: x, y0: y } = to.curve
  const curves = [
    straightCurve(x - ax * length, y - ay * length, x, y),
    straightCurve(x, y, x + bx * length, y + by * length),
  ]
  return { curves, closed: false, x: curves[0].x0, y: curves[0].y0 }
}
