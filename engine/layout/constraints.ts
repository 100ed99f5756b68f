import { type Matrix, multiply } from '../../src/shared/geometry/matrix.ts'
import type { ConstraintType } from '../../src/shared/schema/index.ts'
import type { Layer } from '../layer.ts'
import { layoutKindOf } from './layout-cell.ts'

/** Whether a transform rotates a layer by 90° or 270°, so that its width runs vertically. */
export const isRotatedByQuarter = ({ m00, m11 }: Matrix): boolean =>
  Math.abs(m00) < 1e-9 && Math.abs(m11) < 1e-9

/**
 * Returns a layer's transform relative to the container whose edges it follows. A layer in a group follows the
 * container around the group, so the transforms of the groups in between are included.
 */
export function transformOutsideGroups(transform: Matrix, parent: Layer | null): Matrix {
  let full = transform
  for (let up = parent; up && layoutKindOf(up) === 'GROUP'; up = up.parent)
    full = multiply(up.get('transform'), full)
  return full
}

/**
 * Whether a layer is rotated by 90° or 270° in the container whose edges it follows. Its height then depends on the
 * container's width.
 */
export const isSidewaysInContainer = (transform: Matrix | undefined, parent: Layer | null): boolean =>
  !!transform && isRotatedByQuarter(transformOutsideGroups(transform, parent))

/**
 * Applies a constraint on one axis. Returns the new start and length of a child whose container was `oldParentLength`
 * long and is now `newParentLength` long.
 */
export function applyConstraint(
  type: ConstraintType,
  start: number,
  length: number,
  oldParentLength: number,
  newParentLength: number,
): { start: number; length: number } {
  const more = newParentLength - oldParentLength
  switch (type) {
    case 'MAX':
      return { start: start + more, length }
    case 'CENTER':
      return { start: start + more / 2, length }
    case 'STRETCH':
      return { start, length: length + more }
    case 'SCALE':
      return oldParentLength > 0
        ? {
            start: (start * newParentLength) / oldParentLength,
            length: (length * newParentLength) / oldParentLength,
          }
        : { start, length }
    default:
      return { start, length }
  }
}
