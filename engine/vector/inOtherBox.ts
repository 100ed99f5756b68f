import { fromUnitBox } from '../../src/shared/geometry/matrix.ts'
import { gradientMap, isGradient } from '../../src/shared/look/gradient.ts'
import { cropped, isCroppable } from '../../src/shared/look/imageMap.ts'
import type { Paint } from '../../src/shared/schema/index.ts'
import { multiply } from '../doc/matrix.ts'
import type { Box, Matrix, Vector } from '../kernel.ts'

/** From the unit square of a box into the space that it lies in. A line has no height, and paints along it all the same. */
export const fromUnit = ({ x, y, width, height }: Box): Matrix =>
  fromUnitBox({ x, y, w: width || 1, h: height || 1 })

/**
 * Gradients and pictures of a layer of `size` that stay where they lie while another box takes them over. `box`: from
 * its unit square into that layer. The same list when nothing changes.
 */
export function inOtherBox(paints: readonly Paint[], size: Vector, box: Matrix): readonly Paint[] {
  const own = fromUnit({ x: 0, y: 0, width: size.x, height: size.y })
  if (Object.entries(own).every(([at, value]) => Math.abs(value - box[at as keyof Matrix]) < 1e-3))
    return paints
  const next = paints.map((paint) => {
    if (isCroppable(paint)) return cropped(paint, size, box)
    const map = isGradient(paint) && gradientMap(paint.transform, size.x, size.y)
    return map ? { ...paint, transform: multiply(map, box) } : paint
  })
  return next.some((paint, i) => paint !== paints[i]) ? next : paints
}
