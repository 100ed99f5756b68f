import { translation } from '../../src/shared/geometry/matrix.ts'
import { type PathData, transformPath } from '../../src/shared/look/path-data.ts'
import type { LineStyle } from '../geom/path-operations.ts'
import { insetRoundedBox, roundBoxPath } from '../geom/rounded-box.ts'
import { ellipsePath } from '../geom/shapes.ts'
import type { Box, Layer } from '../layer.ts'
import { outlineOf } from '../look/outline.ts'
import { strokePartsOf, strokeSharesOf, strokeWeightsOfSides } from '../look/stroke.ts'

/**
 * An ellipse, or a rectangle whose corners all have the same radius. File formats such as SVG have their own elements
 * for these.
 */
export interface PlainShape extends Box {
  readonly oval: boolean
  readonly radius: number
}

/** A path of a layer. `plain` is set if the path is an ellipse or a rectangle. */
export interface ShapePath {
  readonly path: PathData
  readonly plain: PlainShape | null
}

/**
 * Returns a layer's outline as an ellipse or rectangle, `inset` units smaller on each side. Null if the outline is
 * another shape.
 */
export function asPlainShape(layer: Layer, inset = 0): PlainShape | null {
  const { oval, box } = outlineOf(layer)
  if (!oval && !box?.every((r) => r === box[0])) return null
  const { x: w, y: h } = layer.laid.size
  return {
    oval,
    x: inset,
    y: inset,
    width: w - inset * 2,
    height: h - inset * 2,
    radius: box?.[0] ? box[0] - inset : 0,
  }
}

/**
 * How much the width of an ellipse's inner or outer stroke may vary, in layer units, to be exported as an ordinary
 * stroke. The exact area of such a stroke is between two ellipses, and isn't equally wide everywhere.
 */
const WIDTH_TOLERANCE = 0.1

/**
 * Returns the line along the middle of an inner or outer stroke, for rectangles and ellipses. An ordinary stroke along
 * this line looks the same as the original one. Null if it would look different.
 */
export function centreLineOfStroke(layer: Layer): (ShapePath & { line: LineStyle }) | null {
  const [piece, more] = strokePartsOf(layer)
  if (more || !piece?.ring?.inner || strokeWeightsOfSides(layer)) return null
  const width = layer.get('strokeWeight')
  const { inner, outer } = strokeSharesOf(layer)
  const by = ((inner - outer) * width) / 2
  const { x: w, y: h } = layer.laid.size
  const { box } = outlineOf(layer)
  const common = { plain: asPlainShape(layer, by), line: { width } }
  if (box) {
    // A centred stroke can't reproduce small corner radii: its outer corner is either sharp, or has a radius of more
    // than half the stroke's width.
    if (box.some((r) => r > 0 && r <= by)) return null
    return { path: roundBoxPath(insetRoundedBox(w, h, box, [by, by, by, by])).path(), ...common }
  }
  const [a, b] = [w - by * 2, h - by * 2]
  if (Math.abs(by) * (1 - (2 * Math.sqrt(a * b)) / (a + b)) > WIDTH_TOLERANCE) return null
  return { path: transformPath(ellipsePath(a, b), translation(by, by)), ...common }
}
