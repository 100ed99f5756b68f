import {
  CLOSE_COMMAND,
  CUBIC_COMMAND,
  LINE_COMMAND,
  MOVE_COMMAND,
  PathBuilder,
  type PathData,
  POINTS_PER_COMMAND,
  QUAD_COMMAND,
} from '../../src/shared/look/path-data.ts'

/**
 * A cubic curve or straight line from (x0, y0) to (x3, y3). The handles (x1, y1) and (x2, y2) of a straight line are at
 * its ends.
 */
export interface Curve {
  x0: number
  y0: number
  x1: number
  y1: number
  x2: number
  y2: number
  x3: number
  y3: number
  straight: boolean
}

/** One continuous line of a path. */
export interface Contour {
  curves: Curve[]
  closed: boolean
  /** The first point. If the contour has no curves, round and square line ends draw a dot here. */
  x: number
  y: number
}

export const straightCurve = (x0: number, y0: number, x3: number, y3: number): Curve => ({
  x0,
  y0,
  x1: x0,
  y1: y0,
  x2: x3,
  y2: y3,
  x3,
  y3,
  straight: true,
})

export function contoursOf(path: PathData): Contour[] {
  const contours: Contour[] = []
  const p = path.points
  let current: Contour | null = null
  let x = 0
  let y = 0
  let i = 0
  const open = (): Contour => {
    current ??= contours[contours.push({ curves: [], closed: false, x, y }) - 1]
    return current
  }
  for (const verb of path.verbs) {
    const end = i + POINTS_PER_COMMAND[verb] * 2
    if (verb === MOVE_COMMAND) {
      x = p[i]
      y = p[i + 1]
      current = null
      open()
    } else if (verb === LINE_COMMAND) {
      open().curves.push(straightCurve(x, y, p[i], p[i + 1]))
    } else if (verb === QUAD_COMMAND) {
      const [cx, cy, ex, ey] = [p[i], p[i + 1], p[i + 2], p[i + 3]]
      open().curves.push({
        x0: x,
        y0: y,
        x1: x + ((cx - x) * 2) / 3,
        y1: y + ((cy - y) * 2) / 3,
        x2: ex + ((cx - ex) * 2) / 3,
        y2: ey + ((cy - ey) * 2) / 3,
        x3: ex,
        y3: ey,
        straight: false,
      })
    } else if (verb === CUBIC_COMMAND) {
      open().curves.push({
        x0: x,
        y0: y,
        x1: p[i],
        y1: p[i + 1],
        x2: p[i + 2],
        y2: p[i + 3],
        x3: p[i + 4],
        y3: p[i + 5],
        straight: false,
      })
    } else if (verb === CLOSE_COMMAND) {
      const c = open()
      if (Math.abs(x - c.x) > 1e-4 || Math.abs(y - c.y) > 1e-4) c.curves.push(straightCurve(x, y, c.x, c.y))
      c.closed = true
      x = c.x
      y = c.y
      current = null
    }
    if (verb !== CLOSE_COMMAND) {
      x = p[end - 2]
      y = p[end - 1]
    }
    i = end
  }
  return contours
}

export function appendContour(pen: PathBuilder, contour: Contour): void {
  const { curves, closed } = contour
  const first = curves[0]
  pen.moveTo(first?.x0 ?? contour.x, first?.y0 ?? contour.y)
  curves.forEach((c, i) => {
    const last = i === curves.length - 1
    if (!c.straight) pen.cubicTo(c.x1, c.y1, c.x2, c.y2, c.x3, c.y3)
    else if (!(closed && last && c.x3 === first.x0 && c.y3 === first.y0)) pen.lineTo(c.x3, c.y3)
  })
  if (closed) pen.close()
}

export function pathFromContours(contours: readonly Contour[], evenOdd = false): PathData {
  const pen = new PathBuilder()
  for (const c of contours) appendContour(pen, c)
  return pen.path(evenOdd)
}

export function pointOnCurve(c: Curve, t: number): [x: number, y: number] {
  const s = 1 - t
  if (c.straight) return [s * c.x0 + t * c.x3, s * c.y0 + t * c.y3]
  const a = s * s * s
  const b = 3 * s * s * t
  const d = 3 * s * t * t
  const e = t * t * t
  return [a * c.x0 + b * c.x1 + d * c.x2 + e * c.x3, a * c.y0 + b * c.y1 + d * c.y2 + e * c.y3]
}

/**
 * Returns the direction of a curve at the parameter t, as a unit vector. This also works at an end where the handle is
 * at the same position as the end.
 */
export function unitTangentAt(c: Curve, t: number): [x: number, y: number] {
  const s = 1 - t
  let dx = c.x3 - c.x0
  let dy = c.y3 - c.y0
  if (!c.straight) {
    dx = s * s * (c.x1 - c.x0) + 2 * s * t * (c.x2 - c.x1) + t * t * (c.x3 - c.x2)
    dy = s * s * (c.y1 - c.y0) + 2 * s * t * (c.y2 - c.y1) + t * t * (c.y3 - c.y2)
    if (Math.hypot(dx, dy) < 1e-9) {
      const [ax, ay] = t < 0.5 ? [c.x0, c.y0] : pointOnCurve(c, Math.max(0, t - 0.01))
      const [bx, by] = t < 0.5 ? pointOnCurve(c, Math.min(1, t + 0.01)) : [c.x3, c.y3]
      dx = bx - ax
      dy = by - ay
    }
  }
  const length = Math.hypot(dx, dy)
  return length < 1e-12 ? [1, 0] : [dx / length, dy / length]
}

export function splitCurve(c: Curve, t: number): [Curve, Curve] {
  const [x, y] = pointOnCurve(c, t)
  if (c.straight) return [straightCurve(c.x0, c.y0, x, y), straightCurve(x, y, c.x3, c.y3)]
  const mix = (a: number, b: number) => a + (b - a) * t
  const ax = mix(c.x0, c.x1)
  const ay = mix(c.y0, c.y1)
  const bx = mix(c.x1, c.x2)
  const by = mix(c.y1, c.y2)
  const dx = mix(c.x2, c.x3)
  const dy = mix(c.y2, c.y3)
  return [
    { x0: c.x0, y0: c.y0, x1: ax, y1: ay, x2: mix(ax, bx), y2: mix(ay, by), x3: x, y3: y, straight: false },
    { x0: x, y0: y, x1: mix(bx, dx), y1: mix(by, dy), x2: dx, y2: dy, x3: c.x3, y3: c.y3, straight: false },
  ]
}

/** Returns the part of a curve between two parameters from 0 to 1. */
export function curvePart(c: Curve, startT: number, endT: number): Curve {
  if (startT === 0 && endT === 1) return c
  if (c.straight) {
    const [x0, y0] = pointOnCurve(c, startT)
    const [x3, y3] = pointOnCurve(c, endT)
    return straightCurve(x0, y0, x3, y3)
  }
  const { x0, y0, x1, y1, x2, y2, x3, y3 } = c
  return {
    x0: evaluateBlossom(x0, x1, x2, x3, startT, startT, startT),
    y0: evaluateBlossom(y0, y1, y2, y3, startT, startT, startT),
    x1: evaluateBlossom(x0, x1, x2, x3, startT, startT, endT),
    y1: evaluateBlossom(y0, y1, y2, y3, startT, startT, endT),
    x2: evaluateBlossom(x0, x1, x2, x3, startT, endT, endT),
    y2: evaluateBlossom(y0, y1, y2, y3, startT, endT, endT),
    x3: evaluateBlossom(x0, x1, x2, x3, endT, endT, endT),
    y3: evaluateBlossom(y0, y1, y2, y3, endT, endT, endT),
    straight: false,
  }
}

/**
 * Evaluates the polar form of a cubic curve, for one coordinate. With three equal parameters, the result is a point on
 * the curve; with different ones, it is a handle of a part of the curve.
 */
function evaluateBlossom(
  p: number,
  q: number,
  r: number,
  s: number,
  t: number,
  u: number,
  v: number,
): number {
  const first = (1 - t) * p + t * q
  const middle = (1 - t) * q + t * r
  const last = (1 - t) * r + t * s
  return (1 - v) * ((1 - u) * first + u * middle) + v * ((1 - u) * middle + u * last)
}

export const reversedCurve = (c: Curve): Curve => ({
  x0: c.x3,
  y0: c.y3,
  x1: c.x2,
  y1: c.y2,
  x2: c.x1,
  y2: c.y1,
  x3: c.x0,
  y3: c.y0,
  straight: c.straight,
})

export function reversedContour(c: Contour): Contour {
  const curves = c.curves.map(reversedCurve).reverse()
  return { ...c, curves, x: curves[0]?.x0 ?? c.x, y: curves[0]?.y0 ?? c.y }
}

const GAUSS = [
  [0.1488743389816312, 0.2955242247147529],
  [0.4333953941292472, 0.2692667193099963],
  [0.6794095682990244, 0.219086362515982],
  [0.8650633666889845, 0.1494513491505806],
  [0.9739065285171717, 0.0666713443086881],
] as const

// several times as fast as `Math.hypot`, whose precautions for huge numbers aren't needed here
const lengthOf = (x: number, y: number): number => Math.sqrt(x * x + y * y)

/** Returns the length of a curve from its start to the parameter t. */
export function curveLength(c: Curve, t = 1, recursionDepth = 0): number {
  if (c.straight) return lengthOf(c.x3 - c.x0, c.y3 - c.y0) * t
  if (recursionDepth < 5 && bendsStrongly(c)) {
    const [first, second] = splitCurve(c, 0.5)
    if (t <= 0.5) return curveLength(first, 2 * t, recursionDepth + 1)
    return curveLength(first, 1, recursionDepth + 1) + curveLength(second, 2 * t - 1, recursionDepth + 1)
  }
  let sum = 0
  const half = t / 2
  for (const [node, weight] of GAUSS)
    sum += weight * (speedAt(c, half - half * node) + speedAt(c, half + half * node))
  return sum * half
}

/** Returns the speed at which a point moves along the curve when t increases. Its integral is the curve's length. */
function speedAt({ x0, y0, x1, y1, x2, y2, x3, y3 }: Curve, t: number): number {
  const s = 1 - t
  const [a, b, c] = [3 * s * s, 6 * s * t, 3 * t * t]
  return lengthOf(
    a * (x1 - x0) + b * (x2 - x1) + c * (x3 - x2),
    a * (y1 - y0) + b * (y2 - y1) + c * (y3 - y2),
  )
}

/** Whether a curve bends so strongly that its length can't be computed from a few samples. */
function bendsStrongly({ x0, y0, x1, y1, x2, y2, x3, y3 }: Curve): boolean {
  const round = lengthOf(x1 - x0, y1 - y0) + lengthOf(x2 - x1, y2 - y1) + lengthOf(x3 - x2, y3 - y2)
  return lengthOf(x3 - x0, y3 - y0) < 0.7 * round
}

/**
 * Returns the parameter t of the point that is `length` away from the curve's start, measured along the curve.
 * `totalLength`: the length of the whole curve.
 */
export function parameterAtLength(c: Curve, length: number, totalLength = curveLength(c)): number {
  if (length <= 0 || totalLength === 0) return 0
  if (length >= totalLength) return 1
  let t = length / totalLength
  if (c.straight) return t
  let [lo, hi] = [0, 1]
  for (let i = 0; i < 24; i++) {
    const beyond = curveLength(c, t) - length
    if (Math.abs(beyond) < 1e-4) break
    if (beyond < 0) lo = t
    else hi = t
    t -= beyond / speedAt(c, t)
    // where the speed is nearly 0, the computed step can be far too long, so halve the interval instead
    if (!(t > lo && t < hi)) t = (lo + hi) / 2
  }
  return t
}

/**
 * Returns the area inside a contour: positive if the contour runs clockwise on the screen, where y points down, and
 * negative otherwise.
 */
export function signedArea(c: Contour): number {
  let sum = 0
  for (const k of c.curves) {
    if (k.straight) {
      sum += k.x0 * k.y3 - k.x3 * k.y0
      continue
    }
    // Three sample points are enough to integrate a cubic curve exactly.
    for (const [t, weight] of AREA_NODES) {
      const s = 1 - t
      const [x, y] = pointOnCurve(k, t)
      const dx = 3 * (s * s * (k.x1 - k.x0) + 2 * s * t * (k.x2 - k.x1) + t * t * (k.x3 - k.x2))
      const dy = 3 * (s * s * (k.y1 - k.y0) + 2 * s * t * (k.y2 - k.y1) + t * t * (k.y3 - k.y2))
      sum += weight * (x * dy - y * dx)
    }
  }
  const last = c.curves.at(-1)
  if (last) sum += last.x3 * c.curves[0].y0 - c.curves[0].x0 * last.y3
  return sum / 2
}

const AREA_NODES = [
  [0.5 - Math.sqrt(0.15), 5 / 18],
  [0.5, 8 / 18],
  [0.5 + Math.sqrt(0.15), 5 / 18],
] as const

/**
 * Maximum number of lines in a contour that is searched for crossings. Longer contours, such as coastlines on maps, are
 * assumed not to cross themselves.
 */
const MAX_LINES_TO_COMPARE = 100

/** Whether a closed contour goes around its inside exactly once. All contours that don't cross themselves do. */
export function windsOnce({ curves }: Contour): boolean {
  const ways: [x: number, y: number][] = []
  const go = (x: number, y: number) => {
    for (let way: [number, number] = [x, y]; way[0] !== 0 || way[1] !== 0; ) {
      const last = ways.at(-1)
      if (!last || Math.abs(angleBetween(last, way)) < Math.PI - 1e-6) return void ways.push(way)
      // A line that runs back along the previous one isn't a turn. Replace both lines by their sum.
      ways.pop()
      way = [last[0] + way[0], last[1] + way[1]]
    }
  }
  for (const c of curves) {
    if (c.straight) go(c.x3 - c.x0, c.y3 - c.y0)
    else {
      go(c.x1 - c.x0, c.y1 - c.y0)
      go(c.x2 - c.x1, c.y2 - c.y1)
      go(c.x3 - c.x2, c.y3 - c.y2)
    }
  }
  const turns = ways.map((way, i) => angleBetween(ways.at(i - 1)!, way))
  const turned = turns.reduce((sum, turn) => sum + turn, 0)
  if (ways.length === 0) return true
  if (Math.abs(Math.abs(turned) - 2 * Math.PI) > 0.1) return false
  // Two additional loops in opposite directions cancel each other out in this total. So contours that turn back a lot
  // are also searched for crossings.
  const back = turns.reduce((sum, turn) => (turn * turned < 0 ? sum + Math.abs(turn) : sum), 0)
  return back < 3 || ways.length > MAX_LINES_TO_COMPARE || !crossesItself(ways)
}

/**
 * Whether a closed contour of straight lines crosses itself. Each line in `edgeVectors` is a vector from the end of the
 * previous one.
 */
function crossesItself(edgeVectors: readonly (readonly [number, number])[]): boolean {
  let [x, y] = [0, 0]
  const pieces = edgeVectors.map(([dx, dy]) => {
    const from = [x, y] as const
    x += dx
    y += dy
    return { from, to: [x, y] as const }
  })
  type Piece = (typeof pieces)[number]
  const sideOf = ({ from: [ax, ay], to: [bx, by] }: Piece, [px, py]: readonly [number, number]) =>
    (bx - ax) * (py - ay) - (by - ay) * (px - ax)
  const parts = (a: Piece, b: Piece) => sideOf(a, b.from) * sideOf(a, b.to) < 0
  return pieces.some((a, i) => pieces.slice(i + 2).some((b) => parts(a, b) && parts(b, a)))
}

const angleBetween = ([ax, ay]: readonly [number, number], [bx, by]: readonly [number, number]) =>
  Math.atan2(ax * by - ay * bx, ax * bx + ay * by)
