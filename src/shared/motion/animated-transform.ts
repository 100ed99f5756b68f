import { multiply, scaling, translateMatrix, translation } from '../geometry/matrix.ts'
import type { Matrix } from '../schema/index.ts'

const DEGREES_PER_RADIAN = 180 / Math.PI

/** How an animation changes a layer's transform. Angles are in degrees, and positive rotation is anticlockwise. */
export interface TransformChange {
  x: number
  y: number
  rotation: number
  skew: number
  scaleX: number
  scaleY: number
}
export const NO_TRANSFORM_CHANGE: Readonly<TransformChange> = {
  x: 0,
  y: 0,
  rotation: 0,
  skew: 0,
  scaleX: 1,
  scaleY: 1,
}

/**
 * Returns the matrix for a change of a layer's transform. `origin` is the point around which the layer rotates and
 * scales, in the layer's coordinates. To apply the change, multiply the layer's own transform by this matrix.
 */
export function transformChangeToMatrix(change: TransformChange, origin: { x: number; y: number }): Matrix {
  const turn = -change.rotation / DEGREES_PER_RADIAN
  const [cos, sin] = [Math.cos(turn), Math.sin(turn)]
  const turned = { m00: cos, m01: -sin, m02: 0, m10: sin, m11: cos, m12: 0 }
  const skewed = { m00: 1, m01: Math.tan(change.skew / DEGREES_PER_RADIAN), m02: 0, m10: 0, m11: 1, m12: 0 }
  const shape = multiply(multiply(turned, skewed), scaling(change.scaleX, change.scaleY))
  return multiply(
    translateMatrix(shape, origin.x + change.x, origin.y + change.y),
    translation(-origin.x, -origin.y),
  )
}

/**
 * Splits a matrix [a, b, c, d, e, f] into the values that animation formats use: position, clockwise rotation and skew
 * in degrees, and scale in percent.
 */
export function decomposeToLottieTransform([a, b, c, d, e, f]: readonly [
  number,
  number,
  number,
  number,
  number,
  number,
]) {
  const sx = Math.hypot(a, b) || 1e-9
  const sy = (a * d - b * c) / sx
  const shear = Math.abs(sy) > 1e-12 ? (a * c + b * d) / sx / sy : 0
  return {
    p: [e, f] as const,
    r: Math.atan2(b, a) * DEGREES_PER_RADIAN,
    sk: -Math.atan(shear) * DEGREES_PER_RADIAN + 0,
    s: [sx * 100, sy * 100] as const,
  }
}
