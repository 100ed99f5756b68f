import { IDENTITY_MATRIX, type Matrix, type Vector } from '../schema/index.ts'

/**
 * Functions for the positions and sizes of layers. Boxes aren't rotated. A matrix maps a point by x' = m00·x + m01·y +
 * m02 and y' = m10·x + m11·y + m12.
 */

export type Point = Vector
export interface Box {
  x: number
  y: number
  width: number
  height: number
}

export { IDENTITY_MATRIX, type Matrix }

/** Returns the transform that applies first `b`, then `a`. */
export function multiply(a: Matrix, b: Matrix): Matrix {
  return {
    m00: a.m00 * b.m00 + a.m01 * b.m10,
    m01: a.m00 * b.m01 + a.m01 * b.m11,
    m02: a.m00 * b.m02 + a.m01 * b.m12 + a.m02,
    m10: a.m10 * b.m00 + a.m11 * b.m10,
    m11: a.m10 * b.m01 + a.m11 * b.m11,
    m12: a.m10 * b.m02 + a.m11 * b.m12 + a.m12,
  }
}

/** Whether a transform reduces a layer to a line or a point, as an animation may do for a moment. */
export const isDegenerate = ({ m00, m01, m10, m11 }: Matrix): boolean =>
  Math.abs(m00 * m11 - m01 * m10) < 1e-9

/**
 * Returns the inverse of a matrix. If it has none, returns the identity, so that a layer's contents can still be
 * selected.
 */
export function invert(m: Matrix): Matrix {
  const det = m.m00 * m.m11 - m.m01 * m.m10
  if (!Number.isFinite(1 / det)) return IDENTITY_MATRIX
  const m00 = m.m11 / det
  const m01 = -m.m01 / det
  const m10 = -m.m10 / det
  const m11 = m.m00 / det
  return { m00, m01, m02: -(m00 * m.m02 + m01 * m.m12), m10, m11, m12: -(m10 * m.m02 + m11 * m.m12) }
}

export function transformPoint(m: Matrix, x: number, y: number): Vector {
  return { x: m.m00 * x + m.m01 * y + m.m02, y: m.m10 * x + m.m11 * y + m.m12 }
}

export function translateMatrix(m: Matrix, dx: number, dy: number): Matrix {
  return { ...m, m02: m.m02 + dx, m12: m.m12 + dy }
}

export function translation(x: number, y: number): Matrix {
  return { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y }
}

export const scaling = (x: number, y: number): Matrix => ({ m00: x, m01: 0, m02: 0, m10: 0, m11: y, m12: 0 })

/** Returns a clockwise rotation around a point. The angle is in radians. */
export function rotation(radians: number, centerX = 0, centerY = 0): Matrix {
  const cos = Math.cos(radians)
  const sin = Math.sin(radians)
  return {
    m00: cos,
    m01: -sin,
    m02: centerX - cos * centerX + sin * centerY,
    m10: sin,
    m11: cos,
    m12: centerY - sin * centerX - cos * centerY,
  }
}

/**
 * Returns the real length of a line along the x axis of `m`, which may stretch and skew it. Also returns the line's
 * transform without stretching and skewing.
 */
export function withoutStretchAndSkew(m: Matrix, length: number): { length: number; transform: Matrix } {
  const by = Math.hypot(m.m00, m.m10)
  if (by === 0) return { length: 0, transform: { ...IDENTITY_MATRIX, m02: m.m02, m12: m.m12 } }
  const [x, y] = [m.m00 / by, m.m10 / by]
  const side = m.m00 * m.m11 < m.m01 * m.m10 ? -1 : 1
  return {
    length: length * by,
    transform: roundRotation({ ...m, m00: x, m01: -side * y, m10: y, m11: side * x }),
  }
}

const roundMatrixPart = (part: number) => Math.round(part * 1e12) / 1e12 + 0

/** Removes rounding errors from the rotation, so that a layer which is rotated back is exactly upright again. */
export const roundRotation = (m: Matrix): Matrix => ({
  ...m,
  m00: roundMatrixPart(m.m00),
  m01: roundMatrixPart(m.m01),
  m10: roundMatrixPart(m.m10),
  m11: roundMatrixPart(m.m11),
})

/** Returns the transform that maps the square from 0 to 1 to a box. */
export const unitSquareToBox = ({ x, y, width, height }: Box): Matrix => ({
  m00: width,
  m01: 0,
  m02: x,
  m10: 0,
  m11: height,
  m12: y,
})

/** Returns the smallest box, not rotated, that contains a transformed box. */
export function transformedBounds(m: Matrix, x: number, y: number, width: number, height: number): Box {
  const left = m.m00 * x + m.m01 * y + m.m02
  const top = m.m10 * x + m.m11 * y + m.m12
  const ax = m.m00 * width
  const ay = m.m10 * width
  const bx = m.m01 * height
  const by = m.m11 * height
  const x0 = left + Math.min(0, ax) + Math.min(0, bx)
  const y0 = top + Math.min(0, ay) + Math.min(0, by)
  return { x: x0, y: y0, width: Math.abs(ax) + Math.abs(bx), height: Math.abs(ay) + Math.abs(by) }
}

/** Returns the smallest box, not rotated, that contains a layer of this size after its transform. */
export const boundsOfLayer = (m: Matrix, size: Vector): Box => transformedBounds(m, 0, 0, size.x, size.y)

/** Keeps a layer's rotation, but moves the top left corner of its surrounding box to a point. */
export function moveCornerTo(m: Matrix, size: Vector, { x, y }: Point): Matrix {
  const box = boundsOfLayer({ ...m, m02: 0, m12: 0 }, size)
  return { ...m, m02: x - box.x, m12: y - box.y }
}

export function extendBox(a: Box | null, b: Box): Box {
  if (!a) return b
  const x = Math.min(a.x, b.x)
  const y = Math.min(a.y, b.y)
  return {
    x,
    y,
    width: Math.max(a.x + a.width, b.x + b.width) - x,
    height: Math.max(a.y + a.height, b.y + b.height) - y,
  }
}

export function unionBoxes(boxes: readonly Box[]): Box | null {
  if (boxes.length === 0) return null
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const { x, y, width, height } of boxes) {
    left = Math.min(left, x)
    top = Math.min(top, y)
    right = Math.max(right, x + width)
    bottom = Math.max(bottom, y + height)
  }
  return { x: left, y: top, width: right - left, height: bottom - top }
}

/** Enlarges a box by the length `by` on each side. */
export function expandBox(box: Box, by: number): Box {
  return { x: box.x - by, y: box.y - by, width: box.width + 2 * by, height: box.height + 2 * by }
}

export function boxesOverlap(a: Box, b: Box): boolean {
  return a.x <= b.x + b.width && b.x <= a.x + a.width && a.y <= b.y + b.height && b.y <= a.y + a.height
}

export function boxContains(outer: Box, inner: Box): boolean {
  return (
    inner.x >= outer.x &&
    inner.y >= outer.y &&
    inner.x + inner.width <= outer.x + outer.width &&
    inner.y + inner.height <= outer.y + outer.height
  )
}

/** Returns the intersection of two boxes. Its width or height is negative if they don't overlap. */
export function intersectBoxes(a: Box, b: Box): Box {
  const x = Math.max(a.x, b.x)
  const y = Math.max(a.y, b.y)
  return {
    x,
    y,
    width: Math.min(a.x + a.width, b.x + b.width) - x,
    height: Math.min(a.y + a.height, b.y + b.height) - y,
  }
}

export function areMatricesEqual(a: Matrix, b: Matrix): boolean {
  return (
    a === b ||
    (a.m00 === b.m00 &&
      a.m01 === b.m01 &&
      a.m02 === b.m02 &&
      a.m10 === b.m10 &&
      a.m11 === b.m11 &&
      a.m12 === b.m12)
  )
}

/** Rounds a matrix to the precision with which files store it. */
export const toSinglePrecision = ({ m00, m01, m02, m10, m11, m12 }: Matrix): Matrix => ({
  m00: Math.fround(m00),
  m01: Math.fround(m01),
  m02: Math.fround(m02),
  m10: Math.fround(m10),
  m11: Math.fround(m11),
  m12: Math.fround(m12),
})

/**
 * Returns the same matrix if a file can store it without rounding, otherwise a rounded copy. A large change contains
 * thousands of matrices, and most of them needn't be copied.
 */
export function ensureSinglePrecision(m: Matrix): Matrix {
  const exact =
    Math.fround(m.m02) === m.m02 &&
    Math.fround(m.m12) === m.m12 &&
    Math.fround(m.m00) === m.m00 &&
    Math.fround(m.m11) === m.m11 &&
    Math.fround(m.m01) === m.m01 &&
    Math.fround(m.m10) === m.m10
  return exact ? m : toSinglePrecision(m)
}

/** Returns the same size if a file can store it without rounding, otherwise a rounded copy. */
export function storableSize(size: Vector): Vector {
  const [x, y] = [Math.fround(size.x), Math.fround(size.y)]
  return x === size.x && y === size.y ? size : { x, y }
}
