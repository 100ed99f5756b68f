import { joinPaths, type PathData, pathBounds } from '../../src/shared/look/path-data.ts'
import { outlineOfEdges } from './area-outline.ts'
import {
  type Contour,
  type Curve,
  contoursOf,
  curveLength,
  curvePart,
  pathFromContours,
  pointOnCurve,
  reversedCurve,
  signedArea,
  straightCurve,
} from './contour.ts'
import { splitEdgesAtCrossings } from './cut-crossing-edges.ts'
import { EdgeGrid, MAX_GRID_STEPS } from './edge-grid.ts'

/*
 * CanvasKit needs minutes to combine the areas of a line with hundreds of curls that are narrower than the line, and
 * often fails. The functions here don't use it. They replace all curves by straight edges between the points of a fine
 * grid, and cut these edges where they meet, until none cross. Calculations with whole numbers then determine exactly
 * which regions are inside. Finally, the remaining edges are replaced by parts of the original curves.
 */

/** Number of areas that are combined in one step. */
const AREAS_PER_STEP = 4

/**
 * Returns the area that all paths cover together, without overlaps. Outer contours are clockwise, and the outline
 * deviates by less than `maxDeviation`. Paths that are next to each other in the list are combined first, so this is
 * fastest if they are also close to each other on the page.
 */
export function unitePathsOnGrid(paths: readonly PathData[], maxDeviation: number): PathData {
  const all = joinPaths([...paths])
  const box = pathBounds(all)
  if (!box) return all
  const size = Math.max(box.x1 - box.x0, box.y1 - box.y0)
  const grid = new EdgeGrid(box.x0, box.y0, Math.max(maxDeviation / 16, size / MAX_GRID_STEPS))
  const curves: Curve[] = []
  let areas = paths.map((path) => {
    const edges: number[] = []
    for (const curve of closedCurves(path))
      flattenCurve(edges, curve, curves.push(curve) - 1, grid, maxDeviation / 2)
    return edges.length ? outlineOfEdges(grid, splitEdgesAtCrossings(grid, edges)) : []
  })
  while (areas.length > 1) {
    const next: number[][] = []
    for (let i = 0; i < areas.length; i += AREAS_PER_STEP) {
      const near = areas.slice(i, i + AREAS_PER_STEP)
      next.push(near.length > 1 ? outlineOfEdges(grid, splitEdgesAtCrossings(grid, near.flat())) : near[0]!)
    }
    areas = next
  }
  const contours = connectEdgesToLoops(areas[0]!, grid).map((loop) => contourFromLoop(loop, grid, curves))
  return pathFromContours(contours.filter((contour) => isWideEnough(contour, maxDeviation)))
}

const closedCurves = (path: PathData): Curve[] =>
  contoursOf(path).flatMap(({ curves, closed, x, y }) => {
    const last = curves.at(-1)
    return !last || closed ? curves : [...curves, straightCurve(last.x3, last.y3, x, y)]
  })

function flattenCurve(edges: number[], c: Curve, curveIndex: number, grid: EdgeGrid, maxDeviation: number) {
  const bend = Math.max(
    (c.x0 - 2 * c.x1 + c.x2) ** 2 + (c.y0 - 2 * c.y1 + c.y2) ** 2,
    (c.x1 - 2 * c.x2 + c.x3) ** 2 + (c.y1 - 2 * c.y2 + c.y3) ** 2,
  )
  const count = c.straight ? 1 : Math.max(1, Math.ceil(Math.sqrt((0.75 * Math.sqrt(bend)) / maxDeviation)))
  let from = grid.getOrAddPoint(c.x0, c.y0)
  let start = 0
  for (let i = 1; i <= count; i++) {
    const end = i / count
    const [x, y] = i === count ? [c.x3, c.y3] : pointOnCurve(c, end)
    const to = grid.getOrAddPoint(x, y)
    if (to === from) continue
    edges.push(grid.addEdge(curveIndex, from, to, start, end, 1))
    from = to
    start = end
  }
}

/** Whether an area or a hole is wide enough to be visible. Slivers thinner than half of `width` aren't. */
function isWideEnough(contour: Contour, width: number): boolean {
  const length = contour.curves.reduce((sum, curve) => sum + curveLength(curve), 0)
  return Math.abs(signedArea(contour)) * 4 > width * length
}

/**
 * A piece of an area's outline, with the area to its right. It is the part of the curve number `curve` between the
 * parameters `start` and `end`.
 */
interface OutlinePiece {
  from: number
  to: number
  curve: number
  start: number
  end: number
}

function connectEdgesToLoops(outlineEdges: readonly number[], grid: EdgeGrid): OutlinePiece[][] {
  const { x, y } = grid
  const leaving = new Map<number, OutlinePiece[]>()
  for (const edge of outlineEdges) {
    const [from, to, start, end] = [grid.from[edge]!, grid.to[edge]!, grid.start[edge]!, grid.end[edge]!]
    const curve = grid.curve[edge]!
    const side =
      grid.turns[edge]! > 0
        ? { from, to, curve, start, end }
        : { from: to, to: from, curve, start: end, end: start }
    const others = leaving.get(side.from)
    if (others) others.push(side)
    else leaving.set(side.from, [side])
  }
  /**
   * Returns the next piece of the outline. Where two areas touch in a point, this is the piece furthest to the right,
   * so that the areas have separate contours.
   */
  const next = ({ from, to }: OutlinePiece): OutlinePiece | undefined => {
    const edges = leaving.get(to) ?? []
    if (edges.length < 2) return edges.pop()
    const way = Math.atan2(y[to]! - y[from]!, x[to]! - x[from]!)
    const turnOf = (edge: OutlinePiece) => {
      const turn = Math.atan2(y[edge.to]! - y[to]!, x[edge.to]! - x[to]!) - way
      return turn > Math.PI ? turn - 2 * Math.PI : turn <= -Math.PI ? turn + 2 * Math.PI : turn
    }
    const best = edges.reduce((a, b) => (turnOf(b) > turnOf(a) ? b : a))
    return edges.splice(edges.indexOf(best), 1)[0]
  }
  const loops: OutlinePiece[][] = []
  for (const edges of leaving.values())
    while (edges.length > 0) {
      const loop = [edges.pop()!]
      while (loop.at(-1)!.to !== loop[0]!.from) {
        const side = next(loop.at(-1)!)
        if (!side) break
        loop.push(side)
      }
      loops.push(loop)
    }
  return loops
}

/** Converts a closed loop of edges into a contour of parts of the original curves. */
function contourFromLoop(loop: readonly OutlinePiece[], grid: EdgeGrid, curves: readonly Curve[]): Contour {
  const goesOn = (a: OutlinePiece, b: OutlinePiece) =>
    a.curve === b.curve && a.end === b.start && a.end > a.start === b.end > b.start
  const begin = loop.findIndex((edge, i) => !goesOn(loop.at(i - 1)!, edge))
  const parts: OutlinePiece[] = []
  for (const edge of [...loop.slice(begin), ...loop.slice(0, begin)]) {
    const last = parts.at(-1)
    if (last && goesOn(last, edge)) parts[parts.length - 1] = { ...last, to: edge.to, end: edge.end }
    else parts.push(edge)
  }
  const pieces = parts.map((part) => curvePieceOf(part, grid, curves[part.curve]!))
  return { curves: pieces, closed: true, x: pieces[0]!.x0, y: pieces[0]!.y0 }
}

/** Returns a part of a curve, with its ends moved slightly so that they exactly meet the neighbouring parts. */
function curvePieceOf(
  { from, to, start, end }: OutlinePiece,
  { exactX, exactY }: EdgeGrid,
  curve: Curve,
): Curve {
  const [x0, y0, x3, y3] = [exactX[from]!, exactY[from]!, exactX[to]!, exactY[to]!]
  if (curve.straight) return straightCurve(x0, y0, x3, y3)
  const part = end < start ? reversedCurve(curvePart(curve, end, start)) : curvePart(curve, start, end)
  return {
    x0,
    y0,
    x1: part.x1 + x0 - part.x0,
    y1: part.y1 + y0 - part.y0,
    x2: part.x2 + x3 - part.x3,
    y2: part.y2 + y3 - part.y3,
    x3,
    y3,
    straight: false,
  }
}
