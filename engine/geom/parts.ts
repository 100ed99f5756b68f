import { joinPaths, type PathData, Pen, pathBounds } from '../../src/shared/look/path.ts'
import { type Contour, type Curve, contourPath, contoursOf, directionAt, straightCurve } from './contour.ts'

/*
 * Coasts of maps and traced pictures have contours of thousands of edges, which the drawing library joins and cuts only with
 * some help.
 */

/** So many edges a part has, and a contour of fewer than some parts stays whole. */
const EDGES = 400
const FEWEST = 5

/**
 * The same area with each long contour in parts, every one closed by a straight seam. The library looks at each pair of edges
 * in a contour, which takes seconds; contours that lie apart it passes over.
 */
export function inParts(path: PathData): PathData {
  if (path.verbs.length < FEWEST * EDGES) return path
  const contours = contoursOf(path)
  const staysWhole = ({ curves }: Contour) => curves.length < FEWEST * EDGES
  if (contours.every(staysWhole)) return path
  return contourPath(
    contours.flatMap((contour) => (staysWhole(contour) ? contour : partsOf(contour))),
    path.evenOdd,
  )
}

const closed = (curves: Curve[]): Contour => ({ curves, closed: true, x: curves[0]!.x0, y: curves[0]!.y0 })

function partsOf({ curves }: Contour): Contour[] {
  const parts: Contour[] = []
  const seams: Curve[] = []
  for (let at = 0; at < curves.length; at += EDGES) {
    const part = curves.slice(at, at + EDGES)
    const { x0, y0 } = part[0]!
    const { x3, y3 } = part.at(-1)!
    parts.push(closed([...part, straightCurve(x3, y3, x0, y0)]))
    seams.push(straightCurve(x0, y0, x3, y3))
  }
  // what goes round between the seams: each is passed there and back, and so no edge of the area
  return [...parts, closed(seams)]
}

/** What the library made of them, without the points that it left on straight edges where a seam passed. */
export function withoutSeams(area: PathData, sources: readonly PathData[]): PathData {
  const own = new Set<string>()
  for (const { points } of sources)
    for (let i = 0; i < points.length; i += 2) own.add(`${points[i]} ${points[i + 1]}`)
  const contours = contoursOf(area).map((contour): Contour => {
    const curves: Curve[] = []
    for (const curve of contour.curves) {
      const last = curves.at(-1)
      const isOne = last && !own.has(`${curve.x0} ${curve.y0}`) && runsOn(last, curve)
      if (isOne) curves[curves.length - 1] = straightCurve(last.x0, last.y0, curve.x3, curve.y3)
      else curves.push(curve)
    }
    return { ...contour, curves }
  })
  return contourPath(contours, area.evenOdd)
}

/** Whether two straight edges are one, but for how numbers are rounded. */
function runsOn(a: Curve, b: Curve): boolean {
  if (!a.straight || !b.straight) return false
  const [ax, ay, bx, by] = [a.x3 - a.x0, a.y3 - a.y0, b.x3 - b.x0, b.y3 - b.y0]
  return ax * bx + ay * by > 0 && Math.abs(ax * by - ay * bx) < 1e-3 * Math.hypot(ax + bx, ay + by)
}

/** A mark's share of the size of its path: so small nobody sees it, and the library still does. */
const MARK = 1 / 20_000
/** Among so many points the one is marked where the edge bends least, so that the mark lies within the area. */
const CHOICE = 20

/** Whether a path has so many edges in a row that it needs marks. */
export const isLong = (path: PathData): boolean =>
  path.verbs.length >= 2 * EDGES && contoursOf(path).some(({ curves }) => curves.length >= 2 * EDGES)

/**
 * A path with its area on the right of all its edges, and specks inside along the long ones. The library gives up where a
 * thousand edges in a row vanish in another area, unless others meet them on the way.
 */
export function marked(path: PathData): PathData {
  const box = path.verbs.length < 2 * EDGES ? null : pathBounds(path)
  if (!box) return path
  const size = Math.max(box.x1 - box.x0, box.y1 - box.y0) * MARK
  const pen = new Pen()
  for (const { curves } of contoursOf(path)) {
    if (curves.length < 2 * EDGES) continue
    for (let at = 1; at < curves.length; at += EDGES) addMark(pen, curves.slice(at - 1, at + CHOICE), size)
  }
  return pen.empty ? path : joinPaths([path, pen.path()])
}

function addMark(pen: Pen, curves: readonly Curve[], size: number) {
  let straightest = -2
  let mark = [0, 0, 0, 0]
  for (let i = 1; i < curves.length; i++) {
    const [ax, ay] = directionAt(curves[i - 1]!, 1)
    const [bx, by] = directionAt(curves[i]!, 0)
    const straightness = ax * bx + ay * by
    if (straightness <= straightest) continue
    straightest = straightness
    mark = [curves[i]!.x0, curves[i]!.y0, bx * size, by * size]
  }
  const [x, y, dx, dy] = mark as [number, number, number, number]
  pen
    .move(x, y)
    .line(x - dy + dx / 2, y + dx + dy / 2)
    .line(x - dy - dx / 2, y + dx - dy / 2)
    .close()
}
