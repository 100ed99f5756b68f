import { IDENTITY, type Matrix } from '../schema/index.ts'

/** Places and sizes of layers: the document's 2×3 matrices and upright boxes. */

export interface Point {
  x: number
  y: number
}
export interface Box {
  x: number
  y: number
  w: number
  h: number
}

export { IDENTITY, type Matrix }

/** `b` comes first, then `a`. */
export const multiply = (a: Matrix, b: Matrix): Matrix => ({
  m00: a.m00 * b.m00 + a.m01 * b.m10,
  m01: a.m00 * b.m01 + a.m01 * b.m11,
  m02: a.m00 * b.m02 + a.m01 * b.m12 + a.m02,
  m10: a.m10 * b.m00 + a.m11 * b.m10,
  m11: a.m10 * b.m01 + a.m11 * b.m11,
  m12: a.m10 * b.m02 + a.m11 * b.m12 + a.m12,
})

export function translation(x: number, y: number): Matrix {
  return { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y }
}

export const scaling = (x: number, y: number): Matrix => ({ m00: x, m01: 0, m02: 0, m10: 0, m11: y, m12: 0 })

/** Turned clockwise on screen by an angle in radians, about a point. */
export function rotation(angle: number, x = 0, y = 0): Matrix {
  const cos = Math.cos(angle)
  const sin = Math.sin(angle)
  return { m00: cos, m01: -sin, m02: x - cos * x + sin * y, m10: sin, m11: cos, m12: y - sin * x - cos * y }
}

const settled = (part: number) => Math.round(part * 1e12) / 1e12 + 0

/** Without the traces of rounding: a layer that was turned back stands upright again. */
export const settleTurn = (m: Matrix): Matrix => ({
  ...m,
  m00: settled(m.m00),
  m01: settled(m.m01),
  m10: settled(m.m10),
  m11: settled(m.m11),
})

/** Lays the square from 0 to 1 on a box. */
export const fromUnitBox = ({ x, y, w, h }: Box): Matrix => ({
  m00: w,
  m01: 0,
  m02: x,
  m10: 0,
  m11: h,
  m12: y,
})

export const applyPoint = (m: Matrix, { x, y }: Point): Point => ({
  x: m.m00 * x + m.m01 * y + m.m02,
  y: m.m10 * x + m.m11 * y + m.m12,
})

/** The identity for a matrix that flattens everything onto a line. */
export function invert(m: Matrix): Matrix {
  const d = m.m00 * m.m11 - m.m01 * m.m10
  if (Math.abs(d) < 1e-12) return IDENTITY
  const [m00, m01, m10, m11] = [m.m11 / d, -m.m01 / d, -m.m10 / d, m.m00 / d]
  return {
    m00,
    m01,
    m02: -(m00 * m.m02 + m01 * m.m12),
    m10,
    m11,
    m12: -(m10 * m.m02 + m11 * m.m12),
  }
}

export function unionBoxes(boxes: readonly Box[]): Box | null {
  if (boxes.length === 0) return null
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const { x, y, w, h } of boxes) {
    left = Math.min(left, x)
    top = Math.min(top, y)
    right = Math.max(right, x + w)
    bottom = Math.max(bottom, y + h)
  }
  return { x: left, y: top, w: right - left, h: bottom - top }
}

/** The upright box around a rectangle that a matrix may have turned. */
export function boundsOf(m: Matrix, size: Point): Box {
  // how far each of the two sides reaches across and down
  const ax = m.m00 * size.x
  const ay = m.m10 * size.x
  const bx = m.m01 * size.y
  const by = m.m11 * size.y
  return {
    x: m.m02 + Math.min(0, ax) + Math.min(0, bx),
    y: m.m12 + Math.min(0, ay) + Math.min(0, by),
    w: Math.abs(ax) + Math.abs(bx),
    h: Math.abs(ay) + Math.abs(by),
  }
}
