import { type Matrix, multiply } from '../../src/shared/geometry/matrix.ts'
import type { ConstraintType } from '../../src/shared/schema/index.ts'
import type { Layer } from '../layer.ts'
import { kindOf } from './cell.ts'

/** Turned by a quarter, or by three of them. */
export const isQuarterTurned = ({ m00, m11 }: Matrix): boolean => Math.abs(m00) < 1e-9 && Math.abs(m11) < 1e-9

/** How a layer lies in the container whose edges it follows: what lies in a group follows those around that. */
export function lieIn(transform: Matrix, parent: Layer | null): Matrix {
  let full = transform
  for (let up = parent; up && kindOf(up) === 'GROUP'; up = up.parent)
    full = multiply(up.get('transform'), full)
  return full
}

/** Whether a layer lies on its side between the edges that it follows, so that its height goes across. */
export const isOnSide = (transform: Matrix | undefined, parent: Layer | null): boolean =>
  !!transform && isQuarterTurned(lieIn(transform, parent))

/** One side of a child after its container went from `was` to `is`. */
export function constrain(
  type: ConstraintType,
  start: number,
  length: number,
  was: number,
  is: number,
): { start: number; length: number } {
  const more = is - was
  switch (type) {
    case 'MAX':
      return { start: start + more, length }
    case 'CENTER':
      return { start: start + more / 2, length }
    case 'STRETCH':
      return { start, length: length + more }
    case 'SCALE':
      return was > 0 ? { start: (start * is) / was, length: (length * is) / was } : { start, length }
    default:
      return { start, length }
  }
}
