import { joinPaths, PathBuilder, type PathData, pathBounds } from '../../src/shared/look/path-data.ts'
import {
  type Contour,
  type Curve,
  contoursOf,
  pathFromContours,
  straightCurve,
  unitTangentAt,
} from './contour.ts'

/*
 * CanvasKit needs help to combine and cut contours with thousands of edges, as in coastlines on maps and in traced
 * images. The functions here prepare paths for it.
 */

/** Number of edges in one part of a long contour. */
const EDGES_PER_PART = 400
/** A contour is only divided if it has enough edges for this many parts. */
const MIN_PARTS = 5

/**
 * Divides long contours into parts that fill the same area together. Each part is closed by a straight line, its seam.
 * CanvasKit compares all edges within a contour with each other, which takes seconds, but skips contours that are far
 * apart.
 */
export function divideLongContours(path: PathData): PathData {
  if (path.verbs.length < MIN_PARTS * EDGES_PER_PART) return path
  const contours = contoursOf(path)
  const staysWhole = ({ curves }: Contour) => curves.length < MIN_PARTS * EDGES_PER_PART
  if (contours.every(staysWhole)) return path
  return pathFromContours(
    contours.flatMap((contour) => (staysWhole(contour) ? contour : splitIntoClosedContours(contour))),
    path.evenOdd,
  )
}

const closedContour = (curves: Curve[]): Contour => ({
  curves,
  closed: true,
  x: curves[0]!.x0,
  y: curves[0]!.y0,
})

function splitIntoClosedContours({ curves }: Contour): Contour[] {
  const parts: Contour[] = []
  const seams: Curve[] = []
  for (let at = 0; at < curves.length; at += EDGES_PER_PART) {
    const part = curves.slice(at, at + EDGES_PER_PART)
    const { x0, y0 } = part[0]!
    const { x3, y3 } = part.at(-1)!
    parts.push(closedContour([...part, straightCurve(x3, y3, x0, y0)]))
    seams.push(straightCurve(x0, y0, x3, y3))
  }
  // The last contour fills the area between the seams. Each seam belongs to two contours, in opposite directions, so it
  // doesn't become an edge of the area.
  return [...parts, closedContour(seams)]
}

/**
 * Removes the points that CanvasKit has added to straight edges where a seam crossed them. Seams are the straight lines
 * that `divideLongContours` adds. `sources` are the paths before they were divided.
 */
export function removeSeamPoints(area: PathData, sources: readonly PathData[]): PathData {
  const own = new Set<string>()
  for (const { points } of sources)
    for (let i = 0; i < points.length; i += 2) own.add(`${points[i]} ${points[i + 1]}`)
  const contours = contoursOf(area).map((contour): Contour => {
    const curves: Curve[] = []
    for (const curve of contour.curves) {
      const last = curves.at(-1)
      const isOne = last && !own.has(`${curve.x0} ${curve.y0}`) && isStraightContinuation(last, curve)
      if (isOne) curves[curves.length - 1] = straightCurve(last.x0, last.y0, curve.x3, curve.y3)
      else curves.push(curve)
    }
    return { ...contour, curves }
  })
  return pathFromContours(contours, area.evenOdd)
}

/** Whether two straight edges form a single straight line, apart from rounding errors. */
function isStraightContinuation(a: Curve, b: Curve): boolean {
  if (!a.straight || !b.straight) return false
  const [ax, ay, bx, by] = [a.x3 - a.x0, a.y3 - a.y0, b.x3 - b.x0, b.y3 - b.y0]
  return ax * bx + ay * by > 0 && Math.abs(ax * by - ay * bx) < 1e-3 * Math.hypot(ax + bx, ay + by)
}

/**
 * Size of a helper triangle as a share of its path's size: too small to be visible, but large enough for CanvasKit to
 * notice.
 */
const MARK_SIZE = 1 / 20_000
/**
 * Number of neighbouring points that are compared to find a position for a helper triangle. It is put where the outline
 * bends least, so that it is inside the area.
 */
const MARK_CANDIDATES = 20

/** Whether a path has a contour with so many edges that it needs helper triangles (see `addHelperTriangles`). */
export const hasLongContour = (path: PathData): boolean =>
  path.verbs.length >= 2 * EDGES_PER_PART &&
  contoursOf(path).some(({ curves }) => curves.length >= 2 * EDGES_PER_PART)

/**
 * Adds tiny triangles along the long contours of a path, to work around a bug: CanvasKit fails if about a thousand
 * consecutive edges disappear inside another area, unless other edges meet them on the way. The path's area must be on
 * the right of all its edges.
 */
export function addHelperTriangles(path: PathData): PathData {
  const box = path.verbs.length < 2 * EDGES_PER_PART ? null : pathBounds(path)
  if (!box) return path
  const size = Math.max(box.x1 - box.x0, box.y1 - box.y0) * MARK_SIZE
  const pen = new PathBuilder()
  for (const { curves } of contoursOf(path)) {
    if (curves.length < 2 * EDGES_PER_PART) continue
    for (let at = 1; at < curves.length; at += EDGES_PER_PART)
      addHelperTriangle(pen, curves.slice(at - 1, at + MARK_CANDIDATES), size)
  }
  return pen.empty ? path : joinPaths([path, pen.path()])
}

function addHelperTriangle(pen: PathBuilder, curves: readonly Curve[], size: number) {
  let straightest = -2
  let mark = [0, 0, 0, 0]
  for (let i = 1; i < curves.length; i++) {
    const [ax, ay] = unitTangentAt(curves[i - 1]!, 1)
    const [bx, by] = unitTangentAt(curves[i]!, 0)
    const straightness = ax * bx + ay * by
    if (straightness <= straightest) continue
    straightest = straightness
    mark = [curves[i]!.x0, curves[i]!.y0, bx * size, by * size]
  }
  const [x, y, dx, dy] = mark as [number, number, number, number]
  pen
    .moveTo(x, y)
    .lineTo(x - dy + dx / 2, y + dx + dy / 2)
    .lineTo(x - dy - dx / 2, y + dx - dy / 2)
    .close()
}
