import type { Paint } from 'canvaskit-wasm'
import type { Color } from '../../../src/shared/schema/index.ts'
import type { ChromePen } from '../../core-interfaces.ts'
import type { Box, Matrix, Vector } from '../../layer.ts'
import type { TextLayout } from '../text-types.ts'
import type { CaretPosition } from './caret-positions.ts'

/** The range of a misspelt word. */
export type MisspeltRange = [from: number, to: number]

export interface TextEditDrawing {
  matrix: Matrix
  size: Vector
  /** Boxes of the selected text. */
  selection: readonly Box[]
  /** Boxes of the text that an input method is composing, which is underlined. */
  composed: readonly Box[]
  /** Boxes of misspelt words. */
  marks: readonly Box[]
  caret: CaretPosition | null
  /** For text on a path: converts positions on the straight line of text to the path. */
  bent: TextLayout['bent']
  /** Colour of the text at the caret, or null if it has no solid colour. */
  color: Color | null
}

/** Draws the selection, caret and spelling marks in the text's own coordinates, so that they rotate with it. */
export function drawCaretAndSelection(pen: ChromePen, drawing: TextEditDrawing) {
  const { kit, canvas, instance } = pen
  const { zoom, x, y } = instance.camera
  const { m00, m01, m02, m10, m11, m12 } = drawing.matrix
  pen.drawBoxOutline(drawing.matrix, drawing.size, 'selection')
  canvas.save()
  canvas.concat([m00 * zoom, m01 * zoom, m02 * zoom + x, m10 * zoom, m11 * zoom, m12 * zoom + y, 0, 0, 1])
  const paint = new kit.Paint()
  paint.setAntiAlias(true)
  paint.setColor(pen.resolveColor('textSelection'))
  for (const box of drawing.selection) drawBox(pen, drawing, box, paint)
  // One screen pixel at any zoom
  const line = 1 / zoom
  paint.setColor(pen.resolveColor('textCaret'))
  for (const box of drawing.composed)
    drawBox(pen, drawing, { ...box, y: box.y + box.height - 2 * line, height: line }, paint)
  if (drawing.caret) {
    const { x: left, top, height } = drawing.caret
    // The caret has the colour of the text, because a fixed colour would be invisible on some backgrounds
    if (drawing.color) paint.setColor(kit.Color4f(drawing.color.r, drawing.color.g, drawing.color.b, 1))
    drawBox(pen, drawing, { x: left - line / 2, y: top, width: line, height }, paint)
  }
  if (drawing.marks.length) {
    paint.setStyle(kit.PaintStyle.Stroke)
    paint.setStrokeWidth(line)
    paint.setColor(pen.resolveColor('measure'))
    for (const box of drawing.marks) {
      const wave = new kit.PathBuilder()
      const base = box.y + box.height - 3 * line
      let begun = false
      for (let i = 0; box.x + i * 2 * line <= box.x + box.width; i++) {
        const point = toPathPoint(drawing.bent, box.x + i * 2 * line, base + (i % 2 ? 2 * line : 0))
        if (point && begun) wave.lineTo(point.x, point.y)
        else if (point) wave.moveTo(point.x, point.y)
        begun = point !== null
      }
      const path = wave.detachAndDelete()
      canvas.drawPath(path, paint)
      path.delete()
    }
  }
  paint.delete()
  canvas.restore()
}

/** Converts a point of the straight line of text to its position on the path. Returns null beyond the path's ends. */
function toPathPoint(mapToPath: TextLayout['bent'], x: number, y: number): Vector | null {
  if (!mapToPath) return { x, y }
  const place = mapToPath(x)
  if (!place) return null
  const below = y - place.rise
  return { x: place.x - place.dy * below, y: place.y + place.dx * below }
}

function drawBox({ kit, canvas }: ChromePen, { bent }: TextEditDrawing, box: Box, paint: Paint) {
  const { x, y, width, height } = box
  const place = bent?.(x + width / 2)
  if (!place) {
    if (!bent) canvas.drawRect(kit.XYWHRect(x, y, width, height), paint)
    return
  }
  canvas.save()
  canvas.concat([place.dx, -place.dy, place.x, place.dy, place.dx, place.y, 0, 0, 1])
  canvas.drawRect(kit.XYWHRect(-width / 2, y - place.rise, width, height), paint)
  canvas.restore()
}
