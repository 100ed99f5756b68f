import {
  IDENTITY_MATRIX,
  multiply,
  rotation,
  transformedBounds,
  translation,
} from '../../src/shared/geometry/matrix.ts'
import { REPEAT_COUNT_RANGE } from '../../src/shared/look/option-ranges.ts'
import type { Matrix, TransformModifier } from '../../src/shared/schema/index.ts'
import { visibleTransformInParent } from '../doc/layer-tree.ts'
import type { Box, Layer } from '../layer.ts'

/**
 * Maximum number of copies of a repeated group. A group can have several repeats, whose numbers of copies are
 * multiplied. Without this limit, a few repeats could use up all memory.
 */
const MOST_COPIES = 10_000

/**
 * Returns the length of a side, or 0 if it has only the minimum length that every layer gets. So the copies of a
 * vertical line are positioned as if the line had no width.
 */
const visibleSideLength = (length: number) => (length > LEAST_SIDE ? length : 0)
const LEAST_SIDE = 0.01

/** Returns the box around a layer's children, in the layer's coordinates. */
export function childrenBoxOf(layer: Layer): Box {
  let [x0, y0, x1, y1] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const child of layer.children) {
    const b = transformedBounds(
      visibleTransformInParent(child),
      0,
      0,
      visibleSideLength(child.laid.size.x),
      visibleSideLength(child.laid.size.y),
    )
    x0 = Math.min(x0, b.x)
    y0 = Math.min(y0, b.y)
    x1 = Math.max(x1, b.x + b.width)
    y1 = Math.max(y1, b.y + b.height)
  }
  return x1 >= x0 ? { x: x0, y: y0, width: x1 - x0, height: y1 - y0 } : { x: 0, y: 0, width: 0, height: 0 }
}

/** Returns the transforms of all copies of a repeated group, in paint order. The original is one of them. */
export function computeCopyTransforms(
  contentBox: Box,
  modifiers: readonly TransformModifier[] | undefined,
): Matrix[] {
  let places: Matrix[] = [IDENTITY_MATRIX]
  let content = contentBox
  for (const m of modifiers ?? []) {
    if (m.visible === false || (m.type ?? 'REPEAT') !== 'REPEAT') continue
    const [least, most] = REPEAT_COUNT_RANGE
    const count = Math.min(most, Math.max(least, Math.round(m.count ?? least)))
    if (places.length * count > MOST_COPIES) break
    const steps = Array.from({ length: count }, (_, i) => transformOfCopy(m, content, i, count))
    if (m.order === 'REVERSE') steps.reverse()
    places = steps.flatMap((step) => places.map((place) => multiply(step, place)))
    content = boxAroundBoxes(
      steps.map((s) => transformedBounds(s, content.x, content.y, content.width, content.height)),
    )
  }
  return places
}

function transformOfCopy(modifier: TransformModifier, box: Box, index: number, count: number): Matrix {
  const gap = (side: number) =>
    modifier.unitType === 'RELATIVE' ? ((modifier.offset?.x ?? 0) / 100) * side : (modifier.offset?.x ?? 0)
  if (modifier.repeatType === 'RADIAL') {
    const y = box.y + box.height + gap(box.height)
    return rotation((Math.PI * 2 * index) / count, box.x + box.width / 2, y)
  }
  return modifier.axis === 'Y'
    ? translation(0, index * (box.height + gap(box.height)))
    : translation(index * (box.width + gap(box.width)), 0)
}

function boxAroundBoxes(boxes: readonly Box[]): Box {
  const x = Math.min(...boxes.map((b) => b.x))
  const y = Math.min(...boxes.map((b) => b.y))
  const right = Math.max(...boxes.map((b) => b.x + b.width))
  const bottom = Math.max(...boxes.map((b) => b.y + b.height))
  return { x, y, width: right - x, height: bottom - y }
}
