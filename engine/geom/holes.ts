import { type PathData, Pen } from '../../src/shared/look/path.ts'
import { isWide, someCurve, type Ways } from './folds.ts'

/** A curve is looked at in so many parts, and drawn in so many. */
const [FEW, MANY] = [6, 24]
/** Radians between the points that are looked at in a bend. */
const STEP = 0.4
/** So far from their edge bends are drawn, as a share of the line's width. */
const FINE = 1 / 500
/** Their far edges lie so much further off than half the line's width, or these would shine through. */
const BEYOND = 1.001

/** Gets a short piece of a narrow bend: its ends with the ways there, in radians, and the circle that it is a part of. */
type Narrow = (ax: number, ay: number, a: number, bx: number, by: number, b: number, bend: number) => boolean

/**
 * Whether what the drawing library makes of a wide line lacks something beside a narrow bend. Most bends leave no hole, since
 * the line covers itself there, and to look at some points costs a fraction of building it piece by piece.
 */
export const lacksBends = (path: PathData, radius: number, covers: (x: number, y: number) => boolean) =>
  anyNarrow(path, radius, FEW, STEP, (ax, ay, a, bx, by, b, bend) => {
    const side = b > a ? 1 : -1
    const way = (a + b) / 2
    const [nx, ny] = [-Math.sin(way) * side, Math.cos(way) * side]
    const [x, y] = [(ax + bx) / 2, (ay + by) / 2]
    // behind the middle of the bend the line's inner side runs backwards: what lacks, lacks at its far end
    const away = Math.max(0.9 * radius, (bend + 3 * radius) / 4)
    if (!covers(x + nx * away, y + ny * away)) return true
    // around sharp turns the library may lose the outer side, too
    return bend < radius / 4 && !covers(x - nx * away, y - ny * away)
  })

/** What narrow bends cover on both sides, to be filled together with what the drawing library makes of the line. */
export function besideBends(path: PathData, radius: number): PathData {
  const pen = new Pen()
  /** A triangle; its first side may bend towards a point. */
  const add = (
    ax: number,
    ay: number,
    bx: number,
    by: number,
    cx: number,
    cy: number,
    towardsX?: number,
    towardsY?: number,
  ) => {
    const isBack = (bx - ax) * (cy - ay) < (by - ay) * (cx - ax)
    // twice: where the line is turned inside out, the first one only makes up for that
    for (let i = 0; i < 2; i++) {
      pen.move(isBack ? bx : ax, isBack ? by : ay)
      const [endX, endY] = isBack ? [ax, ay] : [bx, by]
      if (towardsX === undefined || towardsY === undefined) pen.line(endX, endY)
      else pen.quad(towardsX, towardsY, endX, endY)
      pen.line(cx, cy)
      pen.close()
    }
  }
  anyNarrow(path, radius, MANY, 2 * Math.acos(1 - 2 * FINE), (ax, ay, a, bx, by, b) => {
    const side = b > a ? 1 : -1
    const way = (a + b) / 2
    // where the ways across the line meet: neighbours share these, so that no gap stays between them
    const across = ((bx - ax) * Math.cos(b) + (by - ay) * Math.sin(b)) / Math.sin(b - a)
    const [mx, my] = [ax - Math.sin(a) * across, ay + Math.cos(a) * across]
    const away = radius * side
    const [fromX, fromY, toX, toY] = [
      -Math.sin(a) * away,
      Math.cos(a) * away,
      -Math.sin(b) * away,
      Math.cos(b) * away,
    ]
    add(ax, ay, bx, by, mx, my)
    const [farX, farY, nextX, nextY] = [
      ax + fromX * BEYOND,
      ay + fromY * BEYOND,
      bx + toX * BEYOND,
      by + toY * BEYOND,
    ]
    // the library's edge is round here, and what lies between it and a straight one would stay a hole
    const bulge = (Math.hypot(nextX - farX, nextY - farY) / 2) * Math.tan(Math.abs(b - a) / 2) * side
    const [edgeX, edgeY] = [
      (farX + nextX) / 2 - Math.sin(way) * bulge,
      (farY + nextY) / 2 + Math.cos(way) * bulge,
    ]
    add(farX, farY, nextX, nextY, mx, my, edgeX, edgeY)
    add(ax, ay, bx, by, bx - toX, by - toY)
    add(ax, ay, bx - toX, by - toY, ax - fromX, ay - fromY)
    return false
  })
  return pen.path()
}

const anyNarrow = (path: PathData, radius: number, parts: number, step: number, is: Narrow): boolean =>
  someCurve(path, (...curve) => anyNarrowPart(curve, radius, parts, step, is))

function anyNarrowPart(
  [x, y, ax, ay, bx, by, cx, cy]: Ways,
  radius: number,
  parts: number,
  step: number,
  is: Narrow,
): boolean {
  if (isWide(ax, ay, bx, by, cx, cy, radius)) return false
  let [px, py, pdx, pdy] = [x, y, 0, 0]
  for (let i = 0; i <= parts; i++) {
    const t = i / parts
    const s = 1 - t
    const [u, v, w] = [t * (3 * s + t * t), t * t * (3 * s + t), t * t * t]
    const [qx, qy] = [x + u * ax + v * bx + w * cx, y + u * ay + v * by + w * cy]
    // a handle that lies on its end tells no way
    const n = Math.min(1 - 1e-4, Math.max(1e-4, t))
    const [f, g, h] = [(1 - n) * (1 - n), 2 * n * (1 - n), n * n]
    const [dx, dy] = [f * ax + g * bx + h * cx, f * ay + g * by + h * cy]
    const turn = Math.atan2(pdx * dy - pdy * dx, pdx * dx + pdy * dy)
    const bend = Math.hypot(qx - px, qy - py) / Math.abs(turn)
    if (i > 0 && bend < radius) {
      const start = Math.atan2(pdy, pdx)
      const steps = Math.ceil(Math.abs(turn) / step)
      for (let k = 0; k < steps; k++) {
        const [from, to] = [k / steps, (k + 1) / steps]
        const [x0, y0, x1, y1] = [
          px + (qx - px) * from,
          py + (qy - py) * from,
          px + (qx - px) * to,
          py + (qy - py) * to,
        ]
        if (is(x0, y0, start + turn * from, x1, y1, start + turn * to, bend)) return true
      }
    }
    ;[px, py, pdx, pdy] = [qx, qy, dx, dy]
  }
  return false
}
