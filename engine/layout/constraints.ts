import type { ConstraintType } from '../../src/shared/schema/index.ts'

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
