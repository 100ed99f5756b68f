import { isText } from '../../src/shared/document/layer-kinds.ts'
import { IDENTITY_MATRIX, multiply, transformedBounds } from '../../src/shared/geometry/matrix.ts'
import { pathBounds, transformPath } from '../../src/shared/look/path-data.ts'
import { clipsChildren, hasOwnPaints, visibleTransformInParent } from '../doc/layer-tree.ts'
import type { Box, Layer, Matrix } from '../layer.ts'
import { colorGlyphsOf } from '../look/color-glyphs.ts'
import { outlineOf } from '../look/outline.ts'
import { effectMargins, paintedBoundsOf } from '../look/painted-bounds.ts'
import { isVisiblePaint } from '../look/paints.ts'
import { childrenBoxOf, computeCopyTransforms } from '../look/repeat-transforms.ts'
import { hasStroke, strokeAreaOf, strokePartsOf, strokeSharesOf } from '../look/stroke.ts'
import { fillsOfStyle, textOutlinesByStyle } from '../look/text.ts'

export const unionOfBoxes = (a: Box | null, b: Box | null): Box | null => {
  if (!a || !b) return a ?? b
  const x = Math.min(a.x, b.x)
  const y = Math.min(a.y, b.y)
  return {
    x,
    y,
    width: Math.max(a.x + a.width, b.x + b.width) - x,
    height: Math.max(a.y + a.height, b.y + b.height) - y,
  }
}

export function intersectionOfBoxes(a: Box, b: Box): Box | null {
  const x = Math.max(a.x, b.x)
  const y = Math.max(a.y, b.y)
  const width = Math.min(a.x + a.width, b.x + b.width) - x
  const height = Math.min(a.y + a.height, b.y + b.height) - y
  return width > 0 && height > 0 ? { x, y, width, height } : null
}

/**
 * Returns the bounding box of everything that a layer visibly paints, after the transform `matrix`. Null if it paints
 * nothing.
 */
export function measurePaintedBounds(layer: Layer, matrix: Matrix): Box | null {
  const type = layer.get('type')
  if (type === 'SLICE' || layer.get('opacity') <= 0) return null
  let ink = !hasOwnPaints(layer)
    ? null
    : unionOfBoxes(boundsOfFill(layer, matrix), boundsOfStroke(layer, matrix))
  const { x: w, y: h } = layer.laid.size
  const clips = clipsChildren(layer)
  const whole = transformedBounds(matrix, 0, 0, w, h)
  // If a frame has a fill and clips its children, they can't extend beyond the fill. So they needn't be measured.
  if (type !== 'BOOLEAN_OPERATION' && !(clips && ink)) {
    const inner = boundsOfChildren(layer, matrix)
    ink = unionOfBoxes(ink, inner && clips ? intersectionOfBoxes(inner, whole) : inner)
  }
  if (!ink) return null
  const scale = Math.sqrt(Math.abs(matrix.m00 * matrix.m11 - matrix.m01 * matrix.m10))
  const reach = [0, 0, 0, 0]
  for (const e of layer.get('effects')) {
    effectMargins(e).forEach((v, i) => {
      // Rounded up to whole pixels. Otherwise, the layer's sharp edges would fall between pixels in an image that
      // starts with a soft shadow.
      reach[i] = Math.max(reach[i], Math.ceil(v * scale - 1e-3))
    })
  }
  return {
    x: ink.x - reach[0],
    y: ink.y - reach[1],
    width: ink.width + reach[0] + reach[2],
    height: ink.height + reach[1] + reach[3],
  }
}

/**
 * Whether a frame's clipping cuts off anything. If not, exports leave out the clip, which would only get in the way
 * when a user edits the file.
 */
export function clipCutsContent(layer: Layer): boolean {
  const { box, round } = outlineOf(layer)
  if (!box || round) return true
  const { x: w, y: h } = layer.laid.size
  const isOut = ({ x, y, width, height }: Box) =>
    x < -1e-3 || y < -1e-3 || x + width > w + 1e-3 || y + height > h + 1e-3
  const roughly = layer.children.some((child) => {
    const { x, y, width, height } = paintedBoundsOf(child)
    return (
      child.get('visible') && isOut(transformedBounds(visibleTransformInParent(child), x, y, width, height))
    )
  })
  const ink = roughly && boundsOfChildren(layer, IDENTITY_MATRIX)
  return ink ? isOut(ink) : false
}

function boundsOfFill(layer: Layer, matrix: Matrix): Box | null {
  const type = layer.get('type')
  if (isText(type)) {
    const colored = colorGlyphsOf(layer)
    const pictures = colored
      .filter(({ run }) => fillsOfStyle(layer, run.style).some(isVisiblePaint))
      .map(({ box: { x, y, width, height } }) => transformedBounds(matrix, x, y, width, height))
    return textOutlinesByStyle(layer, colored)
      .filter((l) => l.paints.some(isVisiblePaint))
      .map((l) => pathBox(transformPath(l.path, matrix)))
      .concat(pictures)
      .reduce(unionOfBoxes, null)
  }
  const shape = outlineOf(layer)
  if (!shape.filled || !(shape.regions || layer.get('fillPaints').some(isVisiblePaint))) return null
  const { x: w, y: h } = layer.laid.size
  const upright = matrix.m01 === 0 && matrix.m10 === 0
  return (shape.box && (upright || !shape.round)) || (shape.oval && upright)
    ? transformedBounds(matrix, 0, 0, w, h)
    : pathBox(transformPath(shape.fill, matrix))
}

function boundsOfStroke(layer: Layer, matrix: Matrix): Box | null {
  if (!hasStroke(layer)) return null
  const shape = outlineOf(layer)
  const { x: w, y: h } = layer.laid.size
  const { outer } = strokeSharesOf(layer)
  const pieces = strokePartsOf(layer)
  if (pieces.length === 0) return null
  const [ring] = pieces
  if (ring.ring && pieces.length === 1 && matrix.m01 === 0 && matrix.m10 === 0) {
    const [x0, y0, x1, y1] = ring.ring.outer
    return transformedBounds(matrix, x0, y0, x1 - x0, y1 - y0)
  }
  if (outer === 0 && shape.closed && shape.box) return transformedBounds(matrix, 0, 0, w, h)
  // A stroke on the inside doesn't extend beyond its shape, and computing the stroke's own outline is slow.
  const { clippedLine } = ring
  const isInside = pieces.length === 1 && clippedLine?.inside && !clippedLine.style.dash
  return pathBox(transformPath(isInside ? clippedLine.shape : strokeAreaOf(layer), matrix))
}

function boundsOfChildren(layer: Layer, matrix: Matrix): Box | null {
  const repeats = layer.get('type') === 'TRANSFORM'
  const places = repeats
    ? computeCopyTransforms(childrenBoxOf(layer), layer.get('transformModifiers'))
    : [IDENTITY_MATRIX]
  let box: Box | null = null
  for (const place of places) {
    const at = repeats ? multiply(matrix, place) : matrix
    // Bounding box of the mask that applies to the layers after it. Null if the mask paints nothing, so that these
    // layers are invisible. Undefined without a mask.
    let mask: Box | null | undefined
    for (const child of layer.children) {
      if (!child.get('visible')) continue
      const own = measurePaintedBounds(child, multiply(at, visibleTransformInParent(child)))
      if (child.get('mask')) mask = own
      else box = unionOfBoxes(box, mask === undefined ? own : own && mask && intersectionOfBoxes(own, mask))
    }
  }
  return box
}

function pathBox(path: Parameters<typeof pathBounds>[0]): Box | null {
  const b = pathBounds(path)
  return b && { x: b.x0, y: b.y0, width: b.x1 - b.x0, height: b.y1 - b.y0 }
}
