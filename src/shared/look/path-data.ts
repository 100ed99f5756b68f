/**
 * An outline as documents store it. `verbs` contains one byte for each command, and `points` contains the points of all
 * commands, with control points before end points. There are only lines, quadratic and cubic curves, so that every
 * export and renderer draws exactly the same curve.
 */
export interface PathData {
  readonly verbs: Uint8Array
  /** Pairs of x and y in the layer's coordinates. y points down. */
  readonly points: Float32Array
  /** Whether the fill rule is even-odd. The default is non-zero. */
  readonly evenOdd?: boolean
}

export const MOVE_COMMAND = 0
export const LINE_COMMAND = 1
export const QUAD_COMMAND = 2
export const CUBIC_COMMAND = 3
export const CLOSE_COMMAND = 4

/** Number of points that belong to each command. */
export const POINTS_PER_COMMAND = [1, 1, 2, 3, 0] as const

/** Length of the handles that draw a quarter circle with a cubic curve, relative to its radius. */
export const QUARTER_CIRCLE_HANDLE = 0.5522847498

export interface Affine {
  readonly m00: number
  readonly m01: number
  readonly m02: number
  readonly m10: number
  readonly m11: number
  readonly m12: number
}

export const EMPTY_PATH: PathData = { verbs: new Uint8Array(0), points: new Float32Array(0) }

/** Builds a path from single commands. */
export class PathBuilder {
  private verbs: number[] = []
  private points: number[] = []

  moveTo(x: number, y: number): this {
    this.verbs.push(MOVE_COMMAND)
    this.points.push(x, y)
    return this
  }

  lineTo(x: number, y: number): this {
    this.verbs.push(LINE_COMMAND)
    this.points.push(x, y)
    return this
  }

  quadTo(cx: number, cy: number, x: number, y: number): this {
    this.verbs.push(QUAD_COMMAND)
    this.points.push(cx, cy, x, y)
    return this
  }

  cubicTo(c1x: number, c1y: number, c2x: number, c2y: number, x: number, y: number): this {
    this.verbs.push(CUBIC_COMMAND)
    this.points.push(c1x, c1y, c2x, c2y, x, y)
    return this
  }

  close(): this {
    this.verbs.push(CLOSE_COMMAND)
    return this
  }

  addPath(path: PathData, transform?: Affine): this {
    for (const v of path.verbs) this.verbs.push(v)
    const p = path.points
    for (let i = 0; i < p.length; i += 2) {
      if (transform)
        this.points.push(
          transform.m00 * p[i] + transform.m01 * p[i + 1] + transform.m02,
          transform.m10 * p[i] + transform.m11 * p[i + 1] + transform.m12,
        )
      else this.points.push(p[i], p[i + 1])
    }
    return this
  }

  get empty(): boolean {
    return this.verbs.length === 0
  }

  path(evenOdd = false): PathData {
    const path = { verbs: new Uint8Array(this.verbs), points: new Float32Array(this.points) }
    return evenOdd ? { ...path, evenOdd } : path
  }
}

export function transformPath(path: PathData, transform: Affine): PathData {
  const points = new Float32Array(path.points.length)
  for (let i = 0; i < points.length; i += 2) {
    const x = path.points[i]
    const y = path.points[i + 1]
    points[i] = transform.m00 * x + transform.m01 * y + transform.m02
    points[i + 1] = transform.m10 * x + transform.m11 * y + transform.m12
  }
  return { ...path, points }
}

export function joinPaths(paths: readonly PathData[], evenOdd = false): PathData {
  if (paths.length === 1 && !!paths[0].evenOdd === evenOdd) return paths[0]
  const path = {
    verbs: new Uint8Array(paths.reduce((sum, { verbs }) => sum + verbs.length, 0)),
    points: new Float32Array(paths.reduce((sum, { points }) => sum + points.length, 0)),
  }
  let [verb, point] = [0, 0]
  for (const { verbs, points } of paths) {
    path.verbs.set(verbs, verb)
    path.points.set(points, point)
    verb += verbs.length
    point += points.length
  }
  return evenOdd ? { ...path, evenOdd } : path
}

export interface Bounds {
  x0: number
  y0: number
  x1: number
  y1: number
}

/**
 * Returns the exact bounds of a path's curves, which may be smaller than those of its points. Returns null for an empty
 * path.
 */
export function pathBounds(path: PathData): Bounds | null {
  const p = path.points
  if (p.length === 0) return null
  const b = { x0: Infinity, y0: Infinity, x1: -Infinity, y1: -Infinity }
  const take = (x: number, y: number) => {
    if (x < b.x0) b.x0 = x
    if (x > b.x1) b.x1 = x
    if (y < b.y0) b.y0 = y
    if (y > b.y1) b.y1 = y
  }
  let x = 0
  let y = 0
  let i = 0
  for (const v of path.verbs) {
    const end = i + POINTS_PER_COMMAND[v] * 2
    if (v === CUBIC_COMMAND) {
      for (const t of [
        ...cubicExtrema(x, p[i], p[i + 2], p[i + 4]),
        ...cubicExtrema(y, p[i + 1], p[i + 3], p[i + 5]),
      ]) {
        take(evaluateCubic(x, p[i], p[i + 2], p[i + 4], t), evaluateCubic(y, p[i + 1], p[i + 3], p[i + 5], t))
      }
    } else if (v === QUAD_COMMAND) {
      const tx = quadraticExtremum(x, p[i], p[i + 2])
      const ty = quadraticExtremum(y, p[i + 1], p[i + 3])
      for (const t of [tx, ty]) {
        if (t > 0 && t < 1)
          take(evaluateQuadratic(x, p[i], p[i + 2], t), evaluateQuadratic(y, p[i + 1], p[i + 3], t))
      }
    }
    if (v !== CLOSE_COMMAND) {
      x = p[end - 2]
      y = p[end - 1]
      take(x, y)
    }
    i = end
  }
  return b
}

export function evaluateCubic(a: number, b: number, c: number, d: number, t: number): number {
  const s = 1 - t
  return s * s * s * a + 3 * s * s * t * b + 3 * s * t * t * c + t * t * t * d
}

function evaluateQuadratic(a: number, b: number, c: number, t: number): number {
  const s = 1 - t
  return s * s * a + 2 * s * t * b + t * t * c
}

function quadraticExtremum(a: number, b: number, c: number): number {
  const d = a - 2 * b + c
  return d === 0 ? -1 : (a - b) / d
}

/** Returns the positions on a cubic curve, between 0 and 1, at which a coordinate has a minimum or maximum. */
export function cubicExtrema(p0: number, p1: number, p2: number, p3: number): number[] {
  const a = -p0 + 3 * p1 - 3 * p2 + p3
  const b = 2 * (p0 - 2 * p1 + p2)
  const c = p1 - p0
  const inside = (t: number) => t > 0 && t < 1
  if (Math.abs(a) < 1e-12) return Math.abs(b) > 1e-12 ? [-c / b].filter(inside) : []
  const disc = b * b - 4 * a * c
  if (disc < 0) return []
  const root = Math.sqrt(disc)
  return [(-b + root) / (2 * a), (-b - root) / (2 * a)].filter(inside)
}

/**
 * Encodes a path as documents store it: the number of commands and points, the commands padded to a multiple of four
 * bytes, and the points.
 */
export function encodePath(path: PathData): Uint8Array {
  const padded = (path.verbs.length + 3) & ~3
  const bytes = new Uint8Array(8 + padded + path.points.length * 4)
  const view = new DataView(bytes.buffer)
  view.setUint32(0, path.verbs.length, true)
  view.setUint32(4, path.points.length / 2, true)
  bytes.set(path.verbs, 8)
  path.points.forEach((v, i) => {
    view.setFloat32(8 + padded + i * 4, v, true)
  })
  return bytes
}

/** Decodes a stored path. Returns null if the data is invalid. */
export function decodePath(bytes: Uint8Array): PathData | null {
  if (bytes.length < 8) return null
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const count = view.getUint32(0, true)
  const pairs = view.getUint32(4, true)
  const start = 8 + Math.ceil(count / 4) * 4
  if (start + pairs * 8 > bytes.length) return null
  const verbs = bytes.slice(8, 8 + count)
  let needed = 0
  for (const v of verbs) {
    if (v > CLOSE_COMMAND) return null
    needed += POINTS_PER_COMMAND[v]
  }
  if (needed !== pairs || (count > 0 && verbs[0] !== MOVE_COMMAND)) return null
  const points = new Float32Array(pairs * 2)
  for (let i = 0; i < points.length; i++) points[i] = view.getFloat32(start + i * 4, true)
  return { verbs, points }
}

/** Formats a path for SVG and CSS, with numbers rounded to `decimals` places. */
export function formatSvgPath(path: PathData, decimals = 3): string {
  const scale = 10 ** decimals
  const n = (i: number) => String(Math.round(path.points[i] * scale) / scale || 0)
  const letters = 'MLQC'
  let text = ''
  let i = 0
  for (const v of path.verbs) {
    if (v === CLOSE_COMMAND) {
      text += 'Z'
      continue
    }
    const end = i + POINTS_PER_COMMAND[v] * 2
    text += letters[v] + n(i)
    for (i++; i < end; i++) text += ` ${n(i)}`
  }
  return text
}

/**
 * Parses a path written by `formatSvgPath`, which uses only absolute M, L, Q, C and Z commands. Returns null for any
 * other text.
 */
export function parseAbsoluteSvgPath(text: string): PathData | null {
  const pen = new PathBuilder()
  const pieces = text.match(/[MLQCZ][^MLQCZ]*/g) ?? []
  if (pieces.join('') !== text.trim() || (text.trim() !== '' && text.trim()[0] !== 'M')) return null
  for (const piece of pieces) {
    const n = (piece.slice(1).match(/[^\s,]+/g) ?? []).map(Number)
    if (n.some((v) => !Number.isFinite(v))) return null
    const kind = piece[0]
    if (n.length !== { M: 2, L: 2, Q: 4, C: 6, Z: 0 }[kind]) return null
    if (kind === 'M') pen.moveTo(n[0], n[1])
    else if (kind === 'L') pen.lineTo(n[0], n[1])
    else if (kind === 'Q') pen.quadTo(n[0], n[1], n[2], n[3])
    else if (kind === 'C') pen.cubicTo(n[0], n[1], n[2], n[3], n[4], n[5])
    else pen.close()
  }
  return pen.path()
}
