import { translation } from '../../src/shared/geometry/matrix.ts'
import { type PathData, transformPath } from '../../src/shared/look/path.ts'
import { movedBox, roundBoxPath } from '../geom/box.ts'
import type { LineStyle } from '../geom/ops.ts'
import { ellipsePath } from '../geom/shapes.ts'
import type { Box, Layer } from '../layer.ts'
import { outline } from '../look/outline.ts'
import { sideWeights, strokePieces, strokeSplit } from '../look/stroke.ts'

/** A whole ellipse or a box with one radius: formats that have words for them keep their kind. */
export interface PlainShape extends Box {
  readonly oval: boolean
  readonly radius: number
}

/** A path of a layer, and what it is when it is plain. */
export interface Figure {
  readonly path: PathData
  readonly plain: PlainShape | null
}

/** A layer's outline, moved inwards by some distance; null unless it is plain. */
export function plainShape(layer: Layer, by = 0): PlainShape | null {
  const { oval, box } = outline(layer)
  if (!oval && !box?.every((r) => r === box[0])) return null
  const { x: w, y: h } = layer.laid.size
  return { oval, x: by, y: by, width: w - by * 2, height: h - by * 2, radius: box?.[0] ? box[0] - by : 0 }
}

/** How far a stroke along an ellipse may stray from the room between two of them, in layer units. */
const STRAY = 0.1

/** The middle of a stroke inside or outside a box or an ellipse; null where a line there would look different. */
export function movedCentreLine(layer: Layer): (Figure & { line: LineStyle }) | null {
  const [piece, more] = strokePieces(layer)
  if (more || !piece?.ring?.inner || sideWeights(layer)) return null
  const width = layer.get('strokeWeight')
  const { inner, outer } = strokeSplit(layer)
  const by = ((inner - outer) * width) / 2
  const { x: w, y: h } = layer.laid.size
  const { box } = outline(layer)
  const common = { plain: plainShape(layer, by), line: { width } }
  if (box) {
    // A line's outer corner is either sharp or rounder than half its width.
    if (box.some((r) => r > 0 && r <= by)) return null
    return { path: roundBoxPath(movedBox(w, h, box, [by, by, by, by])).path(), ...common }
  }
  const [a, b] = [w - by * 2, h - by * 2]
  if (Math.abs(by) * (1 - (2 * Math.sqrt(a * b)) / (a + b)) > STRAY) return null
  return { path: transformPath(ellipsePath(a, b), translation(by, by)), ...common }
}
