import type { CanvasKit, Path } from 'canvaskit-wasm'
import { least, most } from '../../src/shared/extremes.ts'
import { invert, multiply, rotation, scaling } from '../../src/shared/geometry/matrix.ts'
import {
  CUBIC,
  EMPTY_PATH,
  joinPaths,
  type PathData,
  Pen,
  POINTS_OF,
  pathBounds,
  transformPath,
} from '../../src/shared/look/path.ts'
import {
  type Contour,
  type Curve,
  contourPath,
  contoursOf,
  curveAt,
  reversedContour,
  signedArea,
  straightCurve,
} from './contour.ts'
import { coveredArea } from './covered.ts'
import { withFewerPoints } from './fewer.ts'
import { mayFold } from './folds.ts'
import { besideBends, besideNarrow } from './holes.ts'
import { coversAll } from './inked.ts'
import { lineEnds, lineParts } from './line-parts.ts'
import { dashedPath } from './measure.ts'
import { inParts, isLong, marked, withoutSeams } from './parts.ts'

/** Path commands in the numbers of the drawing library, which has conics between quadratics and cubics. */
const KIT_VERBS = new Uint8Array([0, 1, 2, 4, 5])

/** A native path; the caller deletes it. */
export function nativePath(kit: CanvasKit, path: PathData): Path {
  const verbs = new Uint8Array(path.verbs.length)
  for (let i = 0; i < verbs.length; i++) verbs[i] = KIT_VERBS[path.verbs[i]]
  const native = kit.Path.MakeFromVerbsPointsWeights(verbs, path.points) ?? new kit.Path()
  if (path.evenOdd) native.setFillType(kit.FillType.EvenOdd)
  return native
}

/**
 * A native path for drawing lines; the caller deletes it. Where a curve's second handle lies on its end, the library
 * now and then takes a wrong direction there and leaves a wedge out of the line, so the handle moves off a hair.
 */
export function nativeLine(kit: CanvasKit, path: PathData): Path {
  const { verbs, points } = path
  let moved: Float32Array | null = null
  for (let i = 0, at = 0; i < verbs.length; at += POINTS_OF[verbs[i++]] * 2) {
    if (verbs[i] !== CUBIC || points[at + 2] !== points[at + 4] || points[at + 3] !== points[at + 5]) continue
    const [x, y] = [points[at + 4], points[at + 5]]
    // towards the first handle or, when that lies here too, the start
    const from = points[at] !== x || points[at + 1] !== y ? at : at - 2
    const [dx, dy] = [points[from] - x, points[from + 1] - y]
    const length = Math.hypot(dx, dy)
    if (!(length > 0)) continue
    // far enough that the direction survives being rounded to 32 bits
    const share = Math.min(0.1, 1e-4 + (1e-5 * Math.max(Math.abs(x), Math.abs(y))) / length)
    moved ??= points.slice()
    moved[at + 2] += dx * share
    moved[at + 3] += dy * share
  }
  return nativePath(kit, moved ? { ...path, points: moved } : path)
}

/** Pieces that stay within `speck` of where the one before them ends are left out. */
function pathOf(kit: CanvasKit, native: Path, speck = 0, cmds = native.toCmds()): PathData {
  const pen = new Pen()
  const lengths = { [kit.LINE_VERB]: 2, [kit.QUAD_VERB]: 4, [kit.CONIC_VERB]: 4, [kit.CUBIC_VERB]: 6 }
  let x = 0
  let y = 0
  const isSpeck = (from: number, to: number) => {
    for (let k = from; k < to; k += 2)
      if (Math.abs(cmds[k] - x) > speck || Math.abs(cmds[k + 1] - y) > speck) return false
    return true
  }
  for (let i = 0; i < cmds.length; ) {
    const verb = cmds[i]
    const numbers = speck ? lengths[verb] : 0
    if (numbers && isSpeck(i + 1, i + 1 + numbers)) {
      i += numbers + (verb === kit.CONIC_VERB ? 2 : 1)
      continue
    }
    if (verb === kit.MOVE_VERB) {
      pen.move(cmds[i + 1], cmds[i + 2])
      i += 3
    } else if (verb === kit.LINE_VERB) {
      pen.line(cmds[i + 1], cmds[i + 2])
      i += 3
    } else if (verb === kit.QUAD_VERB) {
      pen.quad(cmds[i + 1], cmds[i + 2], cmds[i + 3], cmds[i + 4])
      i += 5
    } else if (verb === kit.CONIC_VERB) {
      const [cx, cy, ex, ey, w] = cmds.subarray(i + 1, i + 6)
      const k = (4 * w) / (3 * (1 + w))
      pen.cubic(x + k * (cx - x), y + k * (cy - y), ex + k * (cx - ex), ey + k * (cy - ey), ex, ey)
      i += 6
    } else if (verb === kit.CUBIC_VERB) {
      pen.cubic(cmds[i + 1], cmds[i + 2], cmds[i + 3], cmds[i + 4], cmds[i + 5], cmds[i + 6])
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

/** Now and then the library gives up on some curves, and at another size or turned it doesn't. */
function seenOtherwise(
  paths: readonly PathData[],
  work: (paths: readonly PathData[]) => PathData | null,
): PathData | null {
  for (const [size, turn] of [
    [1.3, 0],
    [1.3, 0.3],
    [0.37, 1],
  ] as const) {
    const way = multiply(rotation(turn), scaling(size, size))
    const result = work(paths.map((path) => transformPath(path, way)))
    if (result) return transformPath(result, invert(way))
  }
  return null
}

/** Without overlaps, outer loops all clockwise; null when the library gives up. */
export const simplified = (kit: CanvasKit, path: PathData): PathData | null =>
  simplifiedOnce(kit, path) ?? seenOtherwise([path], ([other]) => simplifiedOnce(kit, other!))

function simplifiedOnce(kit: CanvasKit, path: PathData): PathData | null {
  if (path.verbs.length === 0) return path
  const parts = inParts(path)
  const native = nativePath(kit, parts)
  // The typings promise `makeSimplified`; the module has it under this name only.
  const simple = (native as unknown as { _makeSimplified(): Path | null })._makeSimplified()
  const result = simple && pathOf(kit, simple)
  native.delete()
  simple?.delete()
  return result && parts !== path ? withoutSeams(result, [path]) : result
}

/** The area of all paths together. */
export function united(kit: CanvasKit, paths: readonly PathData[]): PathData | null {
  const filled = paths.filter((p) => p.verbs.length > 0)
  if (filled.length === 0) return EMPTY_PATH
  // Contours that run opposite ways would cancel to holes where they overlap, so each path is turned first.
  const turned: PathData[] = []
  for (const path of filled) {
    const simple = simplified(kit, path)
    if (!simple) return null
    turned.push(clockwise(simple))
  }
  return turned.length === 1 ? turned[0] : unitedNear(kit, turned)
}

/** So many edges come together at once. */
const AT_ONCE = 2500
/**
 * Beyond so many, edges that lie within the union stay: they fill the same area, and a file that holds such a union
 * still opens.
 */
const MOST_EDGES = 300_000

/**
 * The time for a union grows with the square of its edges, and most edges of a map's regions vanish where neighbours
 * meet: so neighbours come together first, half by half.
 */
function unitedNear(kit: CanvasKit, turned: PathData[]): PathData | null {
  const all = joinPaths(turned)
  if (all.verbs.length > MOST_EDGES) return all
  if (turned.length <= 2 || all.verbs.length <= AT_ONCE) return simplified(kit, marked(all))
  const middles = turned.flatMap((path) => {
    const box = pathBounds(path)
    return box ? { path, x: box.x0 + box.x1, y: box.y0 + box.y1 } : []
  })
  const spread = (values: number[]) => most(values) - least(values)
  const axis = spread(middles.map(({ x }) => x)) > spread(middles.map(({ y }) => y)) ? 'x' : 'y'
  middles.sort((a, b) => a[axis] - b[axis])
  const half = middles.length >> 1
  const halves: PathData[] = []
  for (const part of [middles.slice(0, half), middles.slice(half)]) {
    const area = unitedNear(
      kit,
      part.map(({ path }) => path),
    )
    if (!area) return null
    halves.push(clockwise(area))
  }
  return simplified(kit, marked(joinPaths(halves)))
}

/** A simple even-odd path as a non-zero one: outer loops clockwise, holes the other way. */
function clockwise(path: PathData): PathData {
  const contours = contoursOf(path).filter((c) => c.curves.length > 0)
  const depths = depthsOf(contours)
  return contourPath(
    contours.map((c, i) => (signedArea(c) > 0 === (depths[i] % 2 === 0) ? c : reversedContour(c))),
  )
}

/** In how many others each contour of a simple path lies: 0 for outer ones, 1 for their holes, 2 for what lies in these. */
export function depthsOf(contours: readonly Contour[]): number[] {
  if (contours.length === 1) return [0]
  const boxes = contours.map(roughBox)
  return contours.map((contour, i) => {
    const [x, y] = ownPoint(contour)
    let depth = 0
    contours.forEach((other, j) => {
      if (i !== j && isIn(boxes[j], x, y) && holds(other, x, y)) depth++
    })
    return depth
  })
}

/**
 * One that tells for all of a contour whether another one goes round it. Its corners don't: where a shape crosses itself,
 * its loops meet in them.
 */
export function ownPoint({ curves }: Contour): readonly [x: number, y: number] {
  let longest = curves[0]!
  let most = 0
  for (const curve of curves) {
    const length = Math.abs(curve.x3 - curve.x0) + Math.abs(curve.y3 - curve.y0)
    if (length > most) [most, longest] = [length, curve]
  }
  return curveAt(longest, 0.5)
}

interface RoughBox {
  x0: number
  y0: number
  x1: number
  y1: number
}

/** Holds a closed contour, its handles too. */
export function roughBox({ curves }: Contour): RoughBox {
  const b = { x0: Infinity, y0: Infinity, x1: -Infinity, y1: -Infinity }
  for (const k of curves) {
    b.x0 = Math.min(b.x0, k.x0, k.x1, k.x2)
    b.y0 = Math.min(b.y0, k.y0, k.y1, k.y2)
    b.x1 = Math.max(b.x1, k.x0, k.x1, k.x2)
    b.y1 = Math.max(b.y1, k.y0, k.y1, k.y2)
  }
  return b
}

export const isIn = ({ x0, y0, x1, y1 }: RoughBox, x: number, y: number): boolean =>
  x >= x0 && x <= x1 && y >= y0 && y <= y1

/** Whether a contour goes round a point. */
export function holds(contour: Contour, x: number, y: number): boolean {
  let inside = false
  for (const c of contour.curves) {
    const steps = c.straight ? 1 : 16
    let [px, py] = [c.x0, c.y0]
    for (let i = 1; i <= steps; i++) {
      const [qx, qy] = i === steps ? [c.x3, c.y3] : curveAt(c, i / steps)
      if (py > y !== qy > y && x < ((qx - px) * (y - py)) / (qy - py) + px) inside = !inside
      px = qx
      py = qy
    }
  }
  return inside
}

export function combined(kit: CanvasKit, a: PathData, b: PathData, op: PathOperation): PathData | null {
  const kinds = {
    UNION: kit.PathOp.Union,
    SUBTRACT: kit.PathOp.Difference,
    INTERSECT: kit.PathOp.Intersect,
    XOR: kit.PathOp.XOR,
  }
  const once = (p: PathData, q: PathData) => {
    const parts = [inParts(p), inParts(q)] as const
    const [first, second] = [nativePath(kit, parts[0]), nativePath(kit, parts[1])]
    const native = kit.Path.MakeFromOp(first, second, kinds[op])
    const result = native && pathOf(kit, native)
    native?.delete()
    first.delete()
    second.delete()
    return result && (parts[0] !== p || parts[1] !== q) ? withoutSeams(result, [p, q]) : result
  }
  const [p, q] = [a, b].map((path) => (isLong(path) ? markedArea(kit, path) : path)) as [PathData, PathData]
  return (
    once(rounded(p), rounded(q)) ?? once(p, q) ?? seenOtherwise([p, q], ([one, other]) => once(one!, other!))
  )
}

function markedArea(kit: CanvasKit, path: PathData): PathData {
  const simple = simplified(kit, path)
  return simple ? marked(clockwise(simple)) : path
}

/**
 * Points on a fine grid. Without it the library can't sort the crossings of some curves out, and now and then fills what a
 * line leaves free without a word.
 */
export const rounded = (path: PathData): PathData => ({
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
 * Where a wide line bends narrowly, the library leaves hundreds of pieces smaller than this share of its width. Nobody
 * sees them, and it takes minutes to hours to sort out how they cross.
 */
const FINEST = 1000

/**
 * The area that a line covers, to be cut, joined or kept. `precision` 1 is enough for the screen, kept outlines take 10.
 */
export function lineArea(kit: CanvasKit, path: PathData, style: LineStyle, precision = 1): PathData {
  const whole = strokedParts(kit, path, style, precision)
  if (!whole.bends) return whole.area
  const line = style.dash?.length ? dashedPath(path, style.dash) : path
  const parts = lineParts(line, style)
  const areas =
    parts.length === 1 ? [whole] : parts.map((part) => strokedParts(kit, part.path, part.style, precision))
  const all = [
    ...areas.flatMap(({ area, bends }) => (bends ? [area, bends] : area)),
    ...lineEnds(line, style),
  ]
  // nobody sees that an outline lies so far off
  const stray = Math.max(Math.min(0.05, style.width / 100), style.width / 1000)
  return withFewerPoints(coveredArea(all, stray), stray)
}

/** The same to be filled alone, in a fraction of the time. */
export function bandArea(kit: CanvasKit, path: PathData, style: LineStyle): PathData {
  const { area, bends } = strokedParts(kit, path, style, 4)
  // twice: where the line is turned inside out, the first one only makes up for that
  return bends ? joinPaths([area, bends, bends]) : area
}

/** Null where the drawing library leaves no hole in the line: then it draws it sooner by itself. */
export const bentLineArea = (kit: CanvasKit, path: PathData, style: LineStyle): PathData | null =>
  leavesHole(kit, path, style) ? bandArea(kit, path, style) : null

/** Whether what the drawing library makes of a line has a hole beside a narrow bend. */
export function leavesHole(kit: CanvasKit, path: PathData, style: LineStyle): boolean {
  if (!mayFold(path, style.width / 2)) return false
  const line = style.dash?.length ? dashedPath(path, style.dash) : path
  const beside = besideNarrow(line, style.width / 2)
  if (beside.length === 0) return false
  const stroked = nativeStroke(kit, line, style, 4)
  const isWhole = !stroked || coversAll(kit, stroked.toCmds(), beside)
  stroked?.delete()
  return !isWhole
}

/** What the drawing library makes of a line, and what narrow bends cover if that leaves a hole beside one. */
function strokedParts(kit: CanvasKit, path: PathData, style: LineStyle, precision: number) {
  const line = style.dash?.length ? dashedPath(path, style.dash) : path
  const stroked = nativeStroke(kit, line, style, precision)
  if (!stroked) return { area: EMPTY_PATH, bends: null }
  const beside = besideNarrow(line, style.width / 2)
  const cmds = stroked.toCmds()
  const isWhole = coversAll(kit, cmds, beside)
  const area = pathOf(kit, stroked, style.width / FINEST, cmds)
  stroked.delete()
  if (isWhole) return { area, bends: null }
  return { area, bends: besideBends(line, style.width / 2) }
}

/** Without dashes. */
function nativeStroke(kit: CanvasKit, path: PathData, style: LineStyle, precision: number): Path | null {
  const line = nativeLine(kit, path)
  const stroked = line.makeStroked({
    width: style.width,
    cap: strokeCap(kit, style.cap),
    join: strokeJoin(kit, style.join),
    miter_limit: style.miterLimit ?? 4,
    precision,
  })
  line.delete()
  return stroked
}

export const strokeCap = (kit: CanvasKit, cap: string | undefined) =>
  cap === 'ROUND' ? kit.StrokeCap.Round : cap === 'SQUARE' ? kit.StrokeCap.Square : kit.StrokeCap.Butt

export const strokeJoin = (kit: CanvasKit, join: string | undefined) =>
  join === 'ROUND' ? kit.StrokeJoin.Round : join === 'BEVEL' ? kit.StrokeJoin.Bevel : kit.StrokeJoin.Miter

export function insidePath(path: PathData, x: number, y: number): boolean {
  let winding = 0
  let crossings = 0
  for (const contour of contoursOf(path)) {
    if (!path.evenOdd) winding += windingOf(contour, x, y)
    else if (holds(contour, x, y)) crossings++
  }
  return path.evenOdd ? crossings % 2 === 1 : winding !== 0
}

/** The same for many points of one area whose contours are closed. */
export function insideTest(path: PathData): (x: number, y: number) => boolean {
  const curves = contoursOf(path).flatMap((contour) =>
    contour.curves.map((curve) => ({
      curve,
      top: Math.min(curve.y0, curve.y1, curve.y2, curve.y3),
      bottom: Math.max(curve.y0, curve.y1, curve.y2, curve.y3),
      right: Math.max(curve.x0, curve.x1, curve.x2, curve.x3),
    })),
  )
  const top = least(curves.map((each) => each.top))
  const height = most(curves.map((each) => each.bottom)) - top
  // the coast of a map or a page of text has thousands: each point asks those in its strip alone
  const strips = Array.from({ length: Math.ceil(Math.sqrt(curves.length)) }, () => [] as typeof curves)
  const stripOf = (y: number) => Math.min(strips.length - 1, Math.floor(((y - top) / height) * strips.length))
  for (const each of curves)
    for (let i = stripOf(each.top); i <= stripOf(each.bottom); i++) strips[i].push(each)
  return (x, y) => {
    let winding = 0
    for (const each of strips[stripOf(y)] ?? [])
      if (y >= each.top && y <= each.bottom && x <= each.right) winding += turnBeside(each.curve, x, y)
    return path.evenOdd ? winding % 2 !== 0 : winding !== 0
  }
}

function windingOf(contour: Contour, x: number, y: number): number {
  let winding = 0
  for (const curve of contour.curves) winding += turnBeside(curve, x, y)
  const last = contour.curves.at(-1)
  // Open contours are filled as if closed.
  if (last)
    winding += turnBeside(straightCurve(last.x3, last.y3, contour.curves[0].x0, contour.curves[0].y0), x, y)
  return winding
}

/** How often a curve passes downwards on the right of a point, less how often it does so upwards. */
function turnBeside(c: Curve, x: number, y: number): number {
  let turn = 0
  const steps = c.straight ? 1 : 16
  let [px, py] = [c.x0, c.y0]
  for (let i = 1; i <= steps; i++) {
    const [qx, qy] = i === steps ? [c.x3, c.y3] : curveAt(c, i / steps)
    if (py > y !== qy > y && x < ((qx - px) * (y - py)) / (qy - py) + px) turn += qy > py ? 1 : -1
    px = qx
    py = qy
  }
  return turn
}
