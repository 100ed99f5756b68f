import { invert, multiply, unitSquareToBox } from '../../src/shared/geometry/matrix.ts'
import { gradientBounds, isGradient, layerToGradientTransform } from '../../src/shared/look/gradient.ts'
import { convertToCroppedImage, isCroppable } from '../../src/shared/look/image-placement.ts'
import type { NodeChange, Paint } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { Box, Matrix, Vector } from '../layer.ts'
import type { networkLayerFields } from './network.ts'

/**
 * Returns the matrix from the unit square, in which a layer's paints are defined, to the coordinates of the layer's
 * box. A horizontal line has no height, so its stroke width `weight` is used instead.
 */
export function unitToBoxMatrix({ x, y, width, height }: Box, weight = 0): Matrix {
  const over = gradientBounds({ x: width, y: height }, weight)
  return unitSquareToBox({ ...over, x: x + over.x, y: y + over.y })
}

/**
 * Adapts gradients and images to a new box, so that they keep their position on the page. `oldSize` and `strokeWeight`
 * belong to the layer from which the paints come. `newBox` converts from the unit square of the new box to that layer's
 * coordinates. Returns the same array if nothing changes.
 */
export function keepPaintsInPlace(
  paints: readonly Paint[],
  oldSize: Vector,
  newBox: Matrix,
  strokeWeight = 0,
): readonly Paint[] {
  const own = unitToBoxMatrix({ x: 0, y: 0, width: oldSize.x, height: oldSize.y }, strokeWeight)
  if (Object.entries(own).every(([at, value]) => Math.abs(value - newBox[at as keyof Matrix]) < 1e-3))
    return paints
  const next = paints.map((paint) => {
    if (isCroppable(paint)) return convertToCroppedImage(paint, oldSize, newBox)
    const map =
      isGradient(paint) && layerToGradientTransform(paint.transform, gradientBounds(oldSize, strokeWeight))
    return map ? { ...paint, transform: multiply(map, newBox) } : paint
  })
  return next.some((paint, i) => paint !== paints[i]) ? next : paints
}

/**
 * Returns the fields for a layer's new path and box. Also adapts gradients and images, which would otherwise move with
 * the box.
 */
export function withPaintsKeptInPlace(
  node: DocNode,
  fields: ReturnType<typeof networkLayerFields>,
): Partial<NodeChange> {
  const { x: width, y: height } = fields.size!
  const weight = node.get('strokeWeight')
  const unit = unitToBoxMatrix({ x: 0, y: 0, width, height }, weight)
  const box = multiply(invert(node.laid.transform), multiply(fields.transform!, unit))
  const next: Partial<NodeChange> = { ...fields }
  for (const name of ['fillPaints', 'strokePaints'] as const) {
    const paints = keepPaintsInPlace(node.get(name), node.laid.size, box, weight)
    if (paints !== node.get(name)) next[name] = [...paints]
  }
  const table = fields.vectorData?.styleOverrideTable
  if (table)
    next.vectorData = {
      ...fields.vectorData,
      styleOverrideTable: table.map((entry) =>
        entry.fillPaints
          ? { ...entry, fillPaints: [...keepPaintsInPlace(entry.fillPaints, node.laid.size, box, weight)] }
          : entry,
      ),
    }
  return next
}
