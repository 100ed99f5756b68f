import type { CanvasKit, Path } from 'canvaskit-wasm'
import { invert, multiply, rotation, scaling } from '../../src/shared/geometry/matrix.ts'
import {
  CUBIC_COMMAND,
  EMPTY_PATH,
  joinPaths,
  PathBuilder,
  type PathData,
  POINTS_PER_COMMAND,
  pathBounds,
  transformPath,
} from '../../src/shared/look/path-data.ts'
import { maxOf, minOf } from '../../src/shared/min-max.ts'
import {
  type Contour,
  type Curve,
  contoursOf,
  pathFromContours,
  pointOnCurve,
  reversedContour,
  signedArea,
  straightCurve,
} from './contour.ts'
import { capsOfLongLines, splitLongLines } from './divide-lines.ts'
import { unitePathsOnGrid } from './grid-union.ts'
import { addHelperTriangles, divideLongContours, hasLongContour, removeSeamPoints } from './long-contours.ts'
import { hasNarrowBend } from './narrow-bends.ts'
import { dashedPath } from './path-length.ts'
import { simplifyOutline } from './simplify-outline.ts'
import { strokeCoversPoints } from './stroke-coverage.ts'
import { areasBesideBends, pointsToCheckForHoles } from './stroke-holes.ts'

/** CanvasKit's number for each of our path commands. It also has a command for conics, which our paths don't use. */
const NATIVE_VERBS = new Uint8Array([0, 1, 2, 4, 5])

/** Converts a path to CanvasKit's format. The caller must delete the result. */
export function toNativePath(kit: CanvasKit, path: PathData): Path {
  const verbs = new Uint8Array(path.verbs.length)
  for (let i = 0; i < verbs.length; i++) verbs[i] = NATIVE_VERBS[path.verbs[i]]
  const native = kit.Path.MakeFromVerbsPointsWeights(verbs, path.points) ?? new kit.Path()
  if (path.evenOdd) native.setFillType(kit.FillType.EvenOdd)
  return native
}

/**
 * Converts a path to CanvasKit's format, to draw it as a line. The caller must delete the result. If the second handle
 * of a curve is exactly at the curve's end, CanvasKit sometimes assumes a wrong direction there and leaves a wedge out
 * of the line. Such handles are therefore moved slightly.
 */
export function toNativePathForStroking(kit: CanvasKit, path: PathData): Path {
  const { verbs, points } = path
  let moved: Float32Array | null = null
  for (let i = 0, at = 0; i < verbs.length; at += POINTS_PER_COMMAND[verbs[i++]] * 2) {
    if (verbs[i] !== CUBIC_COMMAND || points[at + 2] !== points[at + 4] || points[at + 3] !== points[at + 5])
      continue
    const [x, y] = [points[at + 4], points[at + 5]]
    // move the handle towards the first one or, if that is at the end as well, towards the curve's start
    const from = points[at] !== x || points[at + 1] !== y ? at : at - 2
    const [dx, dy] = [points[from] - x, points[from + 1] - y]
    const length = Math.hypot(dx, dy)
    if (!(length > 0)) continue
    // move it far enough that the direction isn't lost when numbers are rounded to 32 bits
    const share = Math.min(0.1, 1e-4 + (1e-5 * Math.max(Math.abs(x), Math.abs(y))) / length)
    moved ??= points.slice()
    moved[at + 2] += dx * share
    moved[at + 3] += dy * share
  }
  return toNativePath(kit, moved ? { ...path, points: moved } : path)
}

/**
 * Converts a path from CanvasKit's format. Leaves out tiny pieces, whose points are all within `minPieceSize` of the
 * end of the piece before them.
 */
function fromNativePath(kit: CanvasKit, native: Path, minPieceSize = 0, cmds = native.toCmds()): PathData {
  const pen = new PathBuilder()
  const lengths = { [kit.LINE_VERB]: 2, [kit.QUAD_VERB]: 4, [kit.CONIC_VERB]: 4, [kit.CUBIC_VERB]: 6 }
  let x = 0
  let y = 0
  const isSpeck = (from: number, to: number) => {
    for (let k = from; k < to; k += 2)
      if (Math.abs(cmds[k] - x) > minPieceSize || Math.abs(cmds[k + 1] - y) > minPieceSize) return false
    return true
  }
  for (let i = 0; i < cmds.length; ) {
    const verb = cmds[i]
    const numbers = minPieceSize ? lengths[verb] : 0
    if (numbers && isSpeck(i + 1, i + 1 + numbers)) {
      i += numbers + (verb === kit.CONIC_VERB ? 2 : 1)
      continue
    }
    if (verb === kit.MOVE_VERB) {
      pen.moveTo(cmds[i + 1], cmds[i + 2])
      i += 3
    } else if (verb === kit.LINE_VERB) {
      pen.lineTo(cmds[i + 1], cmds[i + 2])
      i += 3
    } else if (verb === kit.QUAD_VERB) {
      pen.quadTo(cmds[i + 1], cmds[i + 2], cmds[i + 3], cmds[i + 4])
      i += 5
    } else if (verb === kit.CONIC_VERB) {
      const [cx, cy, ex, ey, w] = cmds.subarray(i + 1, i + 6)
      const k = (4 * w) / (3 * (1 + w))
      pen.cubicTo(x + k * (cx - x), y + k * (cy - y), ex + k * (cx - ex), ey + k * (cy - ey), ex, ey)
      i += 6
    } else if (verb === kit.CUBIC_VERB) {
      pen.cubicTo(cmds[i + 1], cmds[i + 2], cmds[i + 3], cmds[i + 4], cmds[i + 5], cmds[i + 6])
      i += 7
    } else {
      pen.close()
      i += 1
      continue
    }
    const end = verb === kit.CONIC_VERB ? i - 3 : i - 2
    x = cmds[end]
    y = cmds[end + 1]
  }
  return pen.path(native.getFillType() === kit.FillType.EvenOdd)
}

export type PathOperation = 'UNION' | 'SUBTRACT' | 'INTERSECT' | 'XOR'

/**
 * Repeats a failed operation with the paths scaled and rotated. CanvasKit sometimes fails for certain curves, but
 * succeeds with the same curves at another size or angle.
 */
function retryTransformed(
  paths: readonly PathData[],
  operation: (paths: readonly PathData[]) => PathData | null,
): PathData | null {
  for (const [size, turn] of [
    [1.3, 0],
    [1.3, 0.3],
    [0.37, 1],
  ] as const) {
    const way = multiply(rotation(turn), scaling(size, size))
    const result = operation(paths.map((path) => transformPath(path, way)))
    if (result) return transformPath(result, invert(way))
  }
  return null
}

/** Returns a path that fills the same area without overlaps, by the even-odd rule. Null if CanvasKit fails. */
export const removeOverlaps = (kit: CanvasKit, path: PathData): PathData | null =>
  tryToRemoveOverlaps(kit, path) ?? retryTransformed([path], ([other]) => tryToRemoveOverlaps(kit, other!))

function tryToRemoveOverlaps(kit: CanvasKit, path: PathData): PathData | null {
  if (path.verbs.length === 0) return path
  const parts = divideLongContours(path)
  const native = toNativePath(kit, parts)
  // The type declarations say `makeSimplified`, but the module only has this name.
  const simple = (native as unknown as { _makeSimplified(): Path | null })._makeSimplified()
  const result = simple && fromNativePath(kit, simple)
  native.delete()
  simple?.delete()
  return result && parts !== path ? removeSeamPoints(result, [path]) : result
}

/** Returns the area that all paths cover together, or null if CanvasKit fails. */
export function unitePaths(kit: CanvasKit, paths: readonly PathData[]): PathData | null {
  const filled = paths.filter((p) => p.verbs.length > 0)
  if (filled.length === 0) return EMPTY_PATH
  // Contours in opposite directions would cancel each other where they overlap and leave holes. So all paths get the
  // same direction first.
  const turned: PathData[] = []
  for (const path of filled) {
    const simple = removeOverlaps(kit, path)
    if (!simple) return null
    turned.push(toNonZeroRule(simple))
  }
  return turned.length === 1 ? turned[0] : uniteNeighboursFirst(kit, turned)
}

/** Maximum number of edges that are combined in one step. */
const MAX_EDGES_PER_STEP = 2500
/**
 * Maximum number of edges for which areas are combined. Beyond it, combining would take too long and block the opening
 * of a file. The contours are then left overlapping, which fills the same area.
 */
const MAX_EDGES_TO_UNITE = 300_000

/**
 * Combines paths whose outer contours are clockwise. The time grows with the square of the number of edges. But where
 * neighbours meet, as in the regions of a map, most edges disappear. So the paths are divided into two halves by their
 * position. Each half is combined first, and then both results.
 */
function uniteNeighboursFirst(kit: CanvasKit, clockwisePaths: PathData[]): PathData | null {
  const all = joinPaths(clockwisePaths)
  if (all.verbs.length > MAX_EDGES_TO_UNITE) return all
  if (clockwisePaths.length <= 2 || all.verbs.length <= MAX_EDGES_PER_STEP)
    return removeOverlaps(kit, addHelperTriangles(all))
  const middles = clockwisePaths.flatMap((path) => {
    const box = pathBounds(path)
    return box ? { path, x: box.x0 + box.x1, y: box.y0 + box.y1 } : []
  })
  const spread = (values: number[]) => maxOf(values) - minOf(values)
  const axis = spread(middles.map(({ x }) => x)) > spread(middles.map(({ y }) => y)) ? 'x' : 'y'
  middles.sort((a, b) => a[axis] - b[axis])
  const half = middles.length >> 1
  const halves: PathData[] = []
  for (const part of [middles.slice(0, half), middles.slice(half)]) {
    const area = uniteNeighboursFirst(
      kit,
      part.map(({ path }) => path),
    )
    if (!area) return null
    halves.push(toNonZeroRule(area))
  }
  return removeOverlaps(kit, addHelperTriangles(joinPaths(halves)))
}

/**
 * Converts a path without overlaps from the even-odd rule to the non-zero rule: outer contours become clockwise, and
 * holes anticlockwise.
 */
function toNonZeroRule(path: PathData): PathData {
  const contours = contoursOf(path).filter((c) => c.curves.length > 0)
  const depths = nestingDepthsOf(contours)
  return pathFromContours(
    contours.map((c, i) => (signedArea(c) > 0 === (depths[i] % 2 === 0) ? c : reversedContour(c))),
  )
}

/**
 * Returns for each contour how many others surround it: 0 for outer contours, 1 for their holes, 2 for areas inside the
 * holes. The contours must not overlap.
 */
export function nestingDepthsOf(contours: readonly Contour[]): number[] {
  if (contours.length === 1) return [0]
  const boxes = contours.map(controlPointBounds)
  return contours.map((contour, i) => {
    const [x, y] = middleOfLongestCurve(contour)
    let depth = 0
    contours.forEach((other, j) => {
      if (i !== j && isInBox(boxes[j], x, y) && contourContains(other, x, y)) depth++
    })
    return depth
  })
}

/**
 * Returns a point of a contour, to find out which other contours surround it. This is the middle of the longest curve
 * and not a corner: in a shape that crosses itself, contours meet at their corners.
 */
export function middleOfLongestCurve({ curves }: Contour): readonly [x: number, y: number] {
  let longest = curves[0]!
  let most = 0
  for (const curve of curves) {
    const length = Math.abs(curve.x3 - curve.x0) + Math.abs(curve.y3 - curve.y0)
    if (length > most) [most, longest] = [length, curve]
  }
  return pointOnCurve(longest, 0.5)
}

interface RoughBox {
  x0: number
  y0: number
  x1: number
  y1: number
}

/** Returns a box that contains a closed contour and all its handles. */
export function controlPointBounds({ curves }: Contour): RoughBox {
  const b = { x0: Infinity, y0: Infinity, x1: -Infinity, y1: -Infinity }
  for (const k of curves) {
    b.x0 = Math.min(b.x0, k.x0, k.x1, k.x2)
    b.y0 = Math.min(b.y0, k.y0, k.y1, k.y2)
    b.x1 = Math.max(b.x1, k.x0, k.x1, k.x2)
    b.y1 = Math.max(b.y1, k.y0, k.y1, k.y2)
  }
  return b
}

export const isInBox = ({ x0, y0, x1, y1 }: RoughBox, x: number, y: number): boolean =>
  x >= x0 && x <= x1 && y >= y0 && y <= y1

export function contourContains(contour: Contour, x: number, y: number): boolean {
  let inside = false
  for (const c of contour.curves) {
    const steps = c.straight ? 1 : 16
    let [px, py] = [c.x0, c.y0]
    for (let i = 1; i <= steps; i++) {
      const [qx, qy] = i === steps ? [c.x3, c.y3] : pointOnCurve(c, i / steps)
      if (py > y !== qy > y && x < ((qx - px) * (y - py)) / (qy - py) + px) inside = !inside
      px = qx
      py = qy
    }
  }
  return inside
}

/** Applies a boolean operation to two areas. Returns null if CanvasKit fails. */
export function combinePaths(kit: CanvasKit, a: PathData, b: PathData, op: PathOperation): PathData | null {
  const kinds = {
    UNION: kit.PathOp.Union,
    SUBTRACT: kit.PathOp.Difference,
    INTERSECT: kit.PathOp.Intersect,
    XOR: kit.PathOp.XOR,
  }
  const once = (p: PathData, q: PathData) => {
    const parts = [divideLongContours(p), divideLongContours(q)] as const
    const [first, second] = [toNativePath(kit, parts[0]), toNativePath(kit, parts[1])]
    const native = kit.Path.MakeFromOp(first, second, kinds[op])
    const result = native && fromNativePath(kit, native)
    native?.delete()
    first.delete()
    second.delete()
    return result && (parts[0] !== p || parts[1] !== q) ? removeSeamPoints(result, [p, q]) : result
  }
  const [p, q] = [a, b].map((path) => (hasLongContour(path) ? simplifyAndMark(kit, path) : path)) as [
    PathData,
    PathData,
  ]
  return (
    once(roundPoints(p), roundPoints(q)) ??
    once(p, q) ??
    retryTransformed([p, q], ([one, other]) => once(one!, other!))
  )
}

function simplifyAndMark(kit: CanvasKit, path: PathData): PathData {
  const simple = removeOverlaps(kit, path)
  return simple ? addHelperTriangles(toNonZeroRule(simple)) : path
}

/**
 * Rounds all points to a fine grid. Without this, CanvasKit can't work out how some curves cross. It then sometimes
 * fills an area that should stay empty, without reporting an error.
 */
export const roundPoints = (path: PathData): PathData => ({
  ...path,
  points: path.points.map((v) => Math.round(v * 1024) / 1024),
})

export interface LineStyle {
  width: number
  cap?: string
  join?: string
  miterLimit?: number
  dash?: readonly number[]
}

/**
 * Pieces of a line's outline are removed if they are smaller than the line's width divided by this number. CanvasKit
 * leaves hundreds of them in the narrow bends of wide lines. They are invisible, but it would take minutes to hours to
 * find out how they cross.
 */
const MIN_PIECE_DIVISOR = 1000

/**
 * Returns the area that a line covers, as a path that can be combined with others, cut or stored. A `precision` of 1 is
 * enough for the screen; stored outlines use 10.
 */
export function outlineOfStroke(kit: CanvasKit, path: PathData, style: LineStyle, precision = 1): PathData {
  const whole = strokeAreaAndHolePatches(kit, path, style, precision)
  if (!whole.bends) return whole.area
  const line = style.dash?.length ? dashedPath(path, style.dash) : path
  const parts = splitLongLines(line, style)
  const areas =
    parts.length === 1
      ? [whole]
      : parts.map((part) => strokeAreaAndHolePatches(kit, part.path, part.style, precision))
  const all = [
    ...areas.flatMap(({ area, bends }) => (bends ? [area, bends] : area)),
    ...capsOfLongLines(line, style),
  ]
  // deviations up to this distance are invisible
  const stray = Math.max(Math.min(0.05, style.width / 100), style.width / 1000)
  return simplifyOutline(unitePathsOnGrid(all, stray), stray)
}

/**
 * Returns the area that a line covers in a fraction of the time that `outlineOfStroke` takes. Its contours can overlap,
 * so it can be filled, but not combined with others.
 */
export function fillableOutlineOfStroke(kit: CanvasKit, path: PathData, style: LineStyle): PathData {
  const { area, bends } = strokeAreaAndHolePatches(kit, path, style, 4)
  // The areas at the bends are added twice. Where the line's outline is turned inside out, the first copy only cancels
  // the reversed part.
  return bends ? joinPaths([area, bends, bends]) : area
}

/**
 * Returns the complete area of a line if CanvasKit would draw the line with a hole. Otherwise returns null, because
 * CanvasKit then draws the line faster by itself.
 */
export const lineAreaWithoutHoles = (kit: CanvasKit, path: PathData, style: LineStyle): PathData | null =>
  hasStrokeHole(kit, path, style) ? fillableOutlineOfStroke(kit, path, style) : null

/** Whether the area that CanvasKit computes for a line has a hole next to a narrow bend. */
export function hasStrokeHole(kit: CanvasKit, path: PathData, style: LineStyle): boolean {
  if (!hasNarrowBend(path, style.width / 2)) return false
  const line = style.dash?.length ? dashedPath(path, style.dash) : path
  const beside = pointsToCheckForHoles(line, style.width / 2)
  if (beside.length === 0) return false
  const stroked = computeNativeStroke(kit, line, style, 4)
  const isWhole = !stroked || strokeCoversPoints(kit, stroked.toCmds(), beside)
  stroked?.delete()
  return !isWhole
}

/**
 * Returns the area that CanvasKit computes for a line. If it has a hole next to a narrow bend, `bends` are the areas
 * that fill the hole.
 */
function strokeAreaAndHolePatches(kit: CanvasKit, path: PathData, style: LineStyle, precision: number) {
  const line = style.dash?.length ? dashedPath(path, style.dash) : path
  const stroked = computeNativeStroke(kit, line, style, precision)
  if (!stroked) return { area: EMPTY_PATH, bends: null }
  const beside = pointsToCheckForHoles(line, style.width / 2)
  const cmds = stroked.toCmds()
  const isWhole = strokeCoversPoints(kit, cmds, beside)
  const area = fromNativePath(kit, stroked, style.width / MIN_PIECE_DIVISOR, cmds)
  stroked.delete()
  if (isWhole) return { area, bends: null }
  return { area, bends: areasBesideBends(line, style.width / 2) }
}

/** Returns the area that CanvasKit computes for a line, ignoring its dashes. The caller must delete the result. */
function computeNativeStroke(
  kit: CanvasKit,
  path: PathData,
  style: LineStyle,
  precision: number,
): Path | null {
  const line = toNativePathForStroking(kit, path)
  const stroked = line.makeStroked({
    width: style.width,
    cap: nativeStrokeCap(kit, style.cap),
    join: nativeStrokeJoin(kit, style.join),
    miter_limit: style.miterLimit ?? 4,
    precision,
  })
  line.delete()
  return stroked
}

export const nativeStrokeCap = (kit: CanvasKit, cap: string | undefined) =>
  cap === 'ROUND' ? kit.StrokeCap.Round : cap === 'SQUARE' ? kit.StrokeCap.Square : kit.StrokeCap.Butt

export const nativeStrokeJoin = (kit: CanvasKit, join: string | undefined) =>
  join === 'ROUND' ? kit.StrokeJoin.Round : join === 'BEVEL' ? kit.StrokeJoin.Bevel : kit.StrokeJoin.Miter

export function isInsidePath(path: PathData, x: number, y: number): boolean {
  let winding = 0
  let crossings = 0
  for (const contour of contoursOf(path)) {
    if (!path.evenOdd) winding += windingNumberOf(contour, x, y)
    else if (contourContains(contour, x, y)) crossings++
  }
  return path.evenOdd ? crossings % 2 === 1 : winding !== 0
}

/**
 * Returns a function that finds out whether a point is inside a path. For many points, this is faster than
 * `isInsidePath`. All contours of the path must be closed.
 */
export function createInsideTest(path: PathData): (x: number, y: number) => boolean {
  const curves = contoursOf(path).flatMap((contour) =>
    contour.curves.map((curve) => ({
      curve,
      top: Math.min(curve.y0, curve.y1, curve.y2, curve.y3),
      bottom: Math.max(curve.y0, curve.y1, curve.y2, curve.y3),
      right: Math.max(curve.x0, curve.x1, curve.x2, curve.x3),
    })),
  )
  const top = minOf(curves.map((each) => each.top))
  const height = maxOf(curves.map((each) => each.bottom)) - top
  // coastlines and pages of text have thousands of curves, so each point is only compared with those in its horizontal
  // strip
  const strips = Array.from({ length: Math.ceil(Math.sqrt(curves.length)) }, () => [] as typeof curves)
  const stripOf = (y: number) => Math.min(strips.length - 1, Math.floor(((y - top) / height) * strips.length))
  for (const each of curves)
    for (let i = stripOf(each.top); i <= stripOf(each.bottom); i++) strips[i].push(each)
  return (x, y) => {
    let winding = 0
    for (const each of strips[stripOf(y)] ?? [])
      if (y >= each.top && y <= each.bottom && x <= each.right) winding += windingOfCurve(each.curve, x, y)
    return path.evenOdd ? winding % 2 !== 0 : winding !== 0
  }
}

function windingNumberOf(contour: Contour, x: number, y: number): number {
  let winding = 0
  for (const curve of contour.curves) winding += windingOfCurve(curve, x, y)
  const last = contour.curves.at(-1)
  // Open contours are filled as if closed.
  if (last)
    winding += windingOfCurve(
      straightCurve(last.x3, last.y3, contour.curves[0].x0, contour.curves[0].y0),
      x,
      y,
    )
  return winding
}

/**
 * Returns how often a curve crosses the horizontal line to the right of a point downwards, minus how often it does so
 * upwards.
 */
function windingOfCurve(c: Curve, x: number, y: number): number {
  let turn = 0
  const steps = c.straight ? 1 : 16
  let [px, py] = [c.x0, c.y0]
  for (let i = 1; i <= steps; i++) {
    const [qx, qy] = i === steps ? [c.x3, c.y3] : pointOnCurve(c, i / steps)
    if (py > y !== qy > y && x < ((qx - px) * (y - py)) / (qy - py) + px) turn += qy > py ? 1 : -1
    px = qx
    py = qy
  }
  return turn
}
