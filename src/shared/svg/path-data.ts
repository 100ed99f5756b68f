import type { Point } from '../geometry/matrix.ts'
import type { PathSegment, Subpath } from '../look/paths-to-network.ts'
import { NUMBER, radians } from './values.ts'

/** How many numbers each path command needs. */
const ARGUMENT_COUNTS: Record<string, number> = { M: 2, L: 2, H: 1, V: 1, C: 6, S: 4, Q: 4, T: 2, A: 7, Z: 0 }
const COMMANDS = 'MmLlHhVvCcSsQqTtAaZz'
const NEXT_NUMBER = new RegExp(NUMBER, 'y')

/**
 * Splits path data into command letters and numbers. The two flags of an arc needn't be separated from what follows:
 * `0110` can mean 0, 1 and 10.
 */
export function* splitPathData(text: string): Generator<string | number, undefined> {
  /** How many numbers have been read since the letter of an arc, or -1 for other commands. */
  let ofArc = -1
  for (let at = 0; at < text.length; ) {
    const c = text[at]
    let end = at + 1
    if (c >= 'A') {
      if (COMMANDS.includes(c)) {
        yield c
        ofArc = c === 'A' || c === 'a' ? 0 : -1
      }
    } else if (c !== ' ' && c !== ',') {
      const isFlag = (ofArc % 7 === 3 || ofArc % 7 === 4) && (c === '0' || c === '1')
      NEXT_NUMBER.lastIndex = at
      if (isFlag || NEXT_NUMBER.test(text)) {
        if (!isFlag) end = NEXT_NUMBER.lastIndex
        yield Number(text.slice(at, end))
        if (ofArc >= 0) ofArc++
      }
    }
    at = end
  }
}

/** Parses path data. A command that lacks a number is skipped. Reading stops after `maxCommands` commands. */
export function parsePathData(text: string, maxCommands = Infinity): Subpath[] {
  // read one token at a time, so that reading can stop as soon as the data exceeds the limit
  const tokens = splitPathData(text)
  const next = () => tokens.next().value
  const path = new PathBuilder()
  let command = 'Z'
  let token = next()
  for (let count = 0; token !== undefined && count < maxCommands; ) {
    if (typeof token === 'string') {
      command = token
      if (command.toUpperCase() === 'Z') path.close()
      token = next()
      continue
    }
    const kind = command.toUpperCase()
    const values: number[] = []
    for (; values.length < ARGUMENT_COUNTS[kind] && typeof token === 'number'; token = next())
      values.push(token)
    if (kind === 'Z') token = next()
    else if (values.length === ARGUMENT_COUNTS[kind]) {
      path.addCommand(kind, values, command !== kind)
      count++
      if (kind === 'M') command = command === 'M' ? 'L' : 'l'
    }
  }
  return path.subpaths.filter(({ segs, closed }) => closed || segs.length > 0)
}

interface OpenSubpath extends Subpath {
  segs: PathSegment[]
  closed: boolean
}

const ORIGIN: Point = { x: 0, y: 0 }
const pointBetween = (from: Point, to: Point, t: number): Point => ({
  x: from.x + (to.x - from.x) * t,
  y: from.y + (to.y - from.y) * t,
})

/** Builds subpaths from path commands, and remembers the current point. */
class PathBuilder {
  readonly subpaths: OpenSubpath[] = []
  #current: OpenSubpath | null = null
  #at = ORIGIN
  /**
   * The last control point of the previous curve. A smooth curve (`S` or `T`) mirrors it if the previous curve is of
   * the same kind.
   */
  #control: { point: Point; cubic: boolean } | null = null

  close(): void {
    if (this.#current) {
      this.#current.closed = true
      this.#at = this.#current.start
    }
    this.#current = null
    this.#control = null
  }

  addCommand(kind: string, values: readonly number[], relative: boolean): void {
    const from = this.#at
    const base = relative ? from : ORIGIN
    const point = (i: number): Point => ({ x: base.x + values[i], y: base.y + values[i + 1] })
    const last = this.#control
    const mirrored = (cubic: boolean) => (last?.cubic === cubic ? pointBetween(last.point, from, 2) : from)
    if (kind === 'A' && ![values[3], values[4]].every((flag) => flag === 0 || flag === 1)) return
    this.#control = null
    switch (kind) {
      case 'M':
        this.#at = point(0)
        this.#current = this.#beginSubpath()
        return
      case 'L':
        return this.#addSegment({ p: point(0) })
      case 'H':
        return this.#addSegment({ p: { x: base.x + values[0], y: from.y } })
      case 'V':
        return this.#addSegment({ p: { x: from.x, y: base.y + values[0] } })
      case 'C':
        return this.#addCubic(point(0), point(2), point(4))
      case 'S':
        return this.#addCubic(mirrored(true), point(0), point(2))
      case 'Q':
        return this.#addQuadratic(point(0), point(2))
      case 'T':
        return this.#addQuadratic(mirrored(false), point(0))
      case 'A': {
        const p = point(5)
        const pieces = arcToCubics(
          from.x,
          from.y,
          values[0],
          values[1],
          values[2],
          values[3] === 1,
          values[4] === 1,
          p.x,
          p.y,
        )
        for (const piece of pieces.length > 0 ? pieces : [{ p }]) this.#addSegment(piece)
      }
    }
  }

  #beginSubpath(): OpenSubpath {
    const subpath = { start: this.#at, segs: [], closed: false }
    this.subpaths.push(subpath)
    return subpath
  }

  #addSegment(segment: PathSegment): void {
    this.#current ??= this.#beginSubpath()
    this.#current.segs.push(segment)
    this.#at = segment.p
  }

  #addCubic(c1: Point, c2: Point, p: Point): void {
    this.#addSegment({ c1, c2, p })
    this.#control = { point: c2, cubic: true }
  }

  #addQuadratic(control: Point, p: Point): void {
    this.#addSegment({ c1: pointBetween(this.#at, control, 2 / 3), c2: pointBetween(p, control, 2 / 3), p })
    this.#control = { point: control, cubic: false }
  }
}

/**
 * Converts an elliptical arc to cubic curves of at most a quarter turn each. Returns none if the arc is a straight
 * line. Radii that are too small are enlarged.
 */
function arcToCubics(
  x1: number,
  y1: number,
  radiusX: number,
  radiusY: number,
  rotationDegrees: number,
  isLargeArc: boolean,
  sweep: boolean,
  x2: number,
  y2: number,
): PathSegment[] {
  if (radiusX === 0 || radiusY === 0 || Math.hypot(x2 - x1, y2 - y1) < 1e-12) return []
  const [cos, sin] = [Math.cos(radians(rotationDegrees)), Math.sin(radians(rotationDegrees))]
  // the start point relative to the middle between both end points, along the ellipse's own axes
  const x = (cos * (x1 - x2) + sin * (y1 - y2)) / 2
  const y = (cos * (y1 - y2) - sin * (x1 - x2)) / 2
  const reach = Math.hypot(x / radiusX, y / radiusY)
  const [rx, ry] = [radiusX, radiusY].map((radius) => Math.abs(radius) * Math.max(1, reach))
  const factor = Math.sqrt(Math.max(0, 1 / reach ** 2 - 1)) * (isLargeArc === sweep ? -1 : 1)
  const [cx, cy] = [(factor * rx * y) / ry, (-factor * ry * x) / rx]
  const start = Math.atan2((y - cy) / ry, (x - cx) / rx)
  let turn = Math.atan2((-y - cy) / ry, (-x - cx) / rx) - start
  if (sweep ? turn < 0 : turn > 0) turn += (sweep ? 2 : -2) * Math.PI
  if (!Number.isFinite(turn)) return []
  const count = Math.max(1, Math.ceil(Math.abs(turn) / (Math.PI / 2) - 1e-9))
  const step = turn / count
  const handle = (4 / 3) * Math.tan(step / 4)
  /** Returns the point at an angle, shifted along its tangent by `by`. */
  const at = (angle: number, by = 0): Point => {
    const u = cx + rx * (Math.cos(angle) - by * Math.sin(angle))
    const v = cy + ry * (Math.sin(angle) + by * Math.cos(angle))
    return { x: cos * u - sin * v + (x1 + x2) / 2, y: sin * u + cos * v + (y1 + y2) / 2 }
  }
  return Array.from({ length: count }, (_, i) => {
    const [from, to] = [start + step * i, start + step * (i + 1)]
    return { c1: at(from, handle), c2: at(to, -handle), p: i === count - 1 ? { x: x2, y: y2 } : at(to) }
  })
}
