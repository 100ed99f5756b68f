import { PathBuilder, type PathData } from '../../src/shared/look/path-data.ts'
import { type CurveVectors, hasOnlyWideBends, isAnyCurve } from './narrow-bends.ts'
import type { Point } from './smooth-curve.ts'

/**
 * Number of parts into which a curve is divided: `FEW` to search for holes that CanvasKit leaves in a wide line, `MANY`
 * to draw the areas that fill these holes.
 */
const [FEW, MANY] = [6, 24]
/**
 * Angle between neighbouring points in a bend, in radians: `LOOKED` to search for holes in a wide line, `DRAWN` to draw
 * the areas that fill these holes.
 */
const [LOOKED, DRAWN] = [0.4, 0.3]
/**
 * How far the areas at the inner side of a bend extend, as a multiple of half the line's width. Slightly more than 1,
 * so that no gap shows at their far edge.
 */
const INNER_REACH = 1.002
/**
 * A bend is narrow if its radius is below this share of half the line's width. Many icons have corners with a radius of
 * exactly half the line's width, where rounding errors would decide otherwise. Holes that this tolerance leaves are at
 * most a fiftieth as wide as the line.
 */
const NARROW_RADIUS_SHARE = 0.97
/**
 * How far the areas at the outer side of a bend extend, as a multiple of half the line's width. Slightly less than 1,
 * as they would otherwise cover the smooth edge of the line and make it look jagged.
 */
const OUTER_REACH = 0.999

/**
 * Receives a short piece of a narrow bend: its ends with the line's directions `a` and `b` there, in radians, and the
 * bend's radius.
 */
type NarrowBendVisitor = (
  ax: number,
  ay: number,
  a: number,
  bx: number,
  by: number,
  b: number,
  bend: number,
) => void

/**
 * Returns points next to the narrow bends of a wide line, to find out whether CanvasKit leaves a hole there. If it
 * does, some of these points are outside the area that it computes. Most bends have no hole, because the rest of the
 * line covers them. Checking a few points is much faster than building the line's area piece by piece.
 */
export function pointsToCheckForHoles(path: PathData, halfLineWidth: number): Point[] {
  const points: Point[] = []
  forEachNarrowBend(path, NARROW_RADIUS_SHARE * halfLineWidth, FEW, LOOKED, (ax, ay, a, bx, by, b, bend) => {
    const side = b > a ? 1 : -1
    const way = (a + b) / 2
    // In a narrow bend, the inner side of the line runs backwards beyond the bend's centre. If there is a hole, it is
    // at the far end of this part.
    const away = side * Math.max(0.9 * halfLineWidth, (bend + 3 * halfLineWidth) / 4)
    const x = (ax + bx) / 2
    const y = (ay + by) / 2
    const acrossX = -Math.sin(way) * away
    const acrossY = Math.cos(way) * away
    points.push([x + acrossX, y + acrossY])
    // in sharp turns, CanvasKit can also leave out the outer side
    if (bend < halfLineWidth / 4) points.push([x - acrossX, y - acrossY])
  })
  return points
}

/** A point on a line, and the line's direction there in radians. */
interface Place {
  x: number
  y: number
  way: number
}

/**
 * Returns the areas that a line covers on both sides of its narrow bends. Filled together with the area that CanvasKit
 * computes for the line, they close its holes.
 */
export function areasBesideBends(path: PathData, halfLineWidth: number): PathData {
  const pen = new PathBuilder()
  let bend: Place[] = []
  const end = () => {
    if (bend.length > 1) addBendSides(pen, bend, halfLineWidth)
    bend = []
  }
  forEachNarrowBend(path, halfLineWidth, MANY, DRAWN, (ax, ay, a, bx, by, b) => {
    const [before, last] = [bend.at(-2), bend.at(-1)]
    const goesOn = last?.x === ax && last.y === ay && (!before || last.way > before.way === b > a)
    if (!goesOn) {
      end()
      bend.push({ x: ax, y: ay, way: a })
    }
    const way = bend.at(-1)!.way + b - a
    // if the line has hardly turned since the last point but one, the new point replaces the last one
    if (goesOn && before && Math.abs(way - before.way) < DRAWN) bend.pop()
    bend.push({ x: bx, y: by, way })
  })
  end()
  return pen.path()
}

/** Adds the areas on both sides of a bend that turns in only one direction. */
function addBendSides(pen: PathBuilder, bend: Place[], halfLineWidth: number) {
  const side = bend[1]!.way > bend[0]!.way ? 1 : -1
  // the contours must have the same direction as the contours that CanvasKit computes for a line
  const places = side > 0 ? bend : bend.reverse()
  // The perpendiculars of two neighbouring points on the line meet here. Beyond this point, the side of the bend would
  // be turned inside out.
  const middles = places.slice(1).map(({ x: bx, y: by, way: b }, i) => {
    const { x: ax, y: ay, way: a } = places[i]!
    const across = (side * ((bx - ax) * Math.cos(b) + (by - ay) * Math.sin(b))) / Math.sin(b - a)
    const away = side * Math.min(halfLineWidth, Math.max(0, across))
    return [ax - Math.sin(a) * away, ay + Math.cos(a) * away] as const
  })
  const between = (away: number) => {
    addOffsetCurve(pen, places, away)
    for (const [x, y] of middles.toReversed()) pen.lineTo(x, y)
    pen.close()
  }
  between(-side * halfLineWidth * OUTER_REACH)
  between(side * halfLineWidth * INNER_REACH)
}

/** Draws the curve that is parallel to the line at the distance `offset`. */
function addOffsetCurve(pen: PathBuilder, places: readonly Place[], offset: number) {
  let [x, y, before] = [0, 0, 0]
  for (const [i, place] of places.entries()) {
    const toX = place.x - Math.sin(place.way) * offset
    const toY = place.y + Math.cos(place.way) * offset
    if (i === 0) pen.moveTo(toX, toY)
    else {
      const way = (before + place.way) / 2
      const half = Math.hypot(toX - x, toY - y) / 2
      const bulge = half * Math.tan(Math.abs(place.way - before) / 2) * Math.sign(offset)
      pen.quadTo((x + toX) / 2 - Math.sin(way) * bulge, (y + toY) / 2 + Math.cos(way) * bulge, toX, toY)
    }
    ;[x, y, before] = [toX, toY, place.way]
  }
}

function forEachNarrowBend(
  path: PathData,
  maxRadius: number,
  partsPerCurve: number,
  angleStep: number,
  visit: NarrowBendVisitor,
) {
  isAnyCurve(path, (...curve) => {
    visitNarrowBends(curve, maxRadius, partsPerCurve, angleStep, visit)
    return false
  })
}

function visitNarrowBends(
  [x, y, ax, ay, bx, by, cx, cy]: CurveVectors,
  maxRadius: number,
  partCount: number,
  angleStep: number,
  visit: NarrowBendVisitor,
) {
  if (hasOnlyWideBends(ax, ay, bx, by, cx, cy, maxRadius)) return
  let [px, py, pdx, pdy] = [x, y, 0, 0]
  for (let i = 0; i <= partCount; i++) {
    const t = i / partCount
    const s = 1 - t
    const [u, v, w] = [t * (3 * s + t * t), t * t * (3 * s + t), t * t * t]
    const [qx, qy] = [x + u * ax + v * bx + w * cx, y + u * ay + v * by + w * cy]
    // a curve has no direction at an end where its handle is at the same position, so measure slightly inside
    const n = Math.min(1 - 1e-4, Math.max(1e-4, t))
    const [f, g, h] = [(1 - n) * (1 - n), 2 * n * (1 - n), n * n]
    const [dx, dy] = [f * ax + g * bx + h * cx, f * ay + g * by + h * cy]
    const turn = Math.atan2(pdx * dy - pdy * dx, pdx * dx + pdy * dy)
    const bend = Math.hypot(qx - px, qy - py) / Math.abs(turn)
    if (i > 0 && bend < maxRadius) {
      const start = Math.atan2(pdy, pdx)
      const steps = Math.ceil(Math.abs(turn) / angleStep)
      for (let k = 0; k < steps; k++) {
        const [from, to] = [k / steps, (k + 1) / steps]
        const [x0, y0, x1, y1] = [
          px + (qx - px) * from,
          py + (qy - py) * from,
          px + (qx - px) * to,
          py + (qy - py) * to,
        ]
        visit(x0, y0, start + turn * from, x1, y1, start + turn * to, bend)
      }
    }
    ;[px, py, pdx, pdy] = [qx, qy, dx, dy]
  }
}
