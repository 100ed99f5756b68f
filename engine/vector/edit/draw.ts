import { type PathData, Pen, transformPath } from '../../../src/shared/look/path.ts'
import { multiply } from '../../doc/matrix.ts'
import type { ChromePen, Matrix } from '../../kernel.ts'
import { outline } from '../../look/outline.ts'
import { fillPath } from '../../look/shape.ts'
import { areaAt, areasOf, BuildingShape } from './areas.ts'
import { Cutting, ERASER } from './cut.ts'
import type { VectorEdit } from './mode.ts'
import { SelectingPoints } from './moves.ts'
import type { EditedPath } from './path.ts'
import { shownHandles } from './pick.ts'
import { widthMarks } from './width.ts'

const BLUE = 'selection'

/** Lines, points and handles over the canvas, in CSS pixels. */
export function drawEdit(edit: VectorEdit, pen: ChromePen): void {
  const { camera } = edit.it
  const view: Matrix = { m00: camera.zoom, m01: 0, m02: camera.x, m10: 0, m11: camera.zoom, m12: camera.y }
  for (const path of edit.paths) {
    const toScreen = multiply(view, path.matrix)
    drawLine(pen, transformPath(outline(path.node).line, toScreen))
    hoveredArea(edit, pen, path, toScreen)
    for (const h of shownHandles(path)) {
      const s = path.net.segments[h.segment]
      const v = path.net.vertices[h.atEnd ? s.b : s.a]
      const [a, b] = [path.toScreen(v.x, v.y), path.toScreen(h.x, h.y)]
      pen.line(a.x, a.y, b.x, b.y, BLUE)
      pen.dot(b.x, b.y, 3, 'handleFill', 'handleStroke')
    }
    path.net.vertices.forEach((v, i) => {
      const p = path.toScreen(v.x, v.y)
      const selected = path.vertices.has(i)
      pen.dot(p.x, p.y, 3.5, selected ? BLUE : 'handleFill', selected ? 'handleFill' : 'handleStroke')
    })
    if (edit.tool === 'VARIABLE_WIDTH') {
      for (const mark of widthMarks(path)) {
        const [a, b] = [path.toScreen(mark.left.x, mark.left.y), path.toScreen(mark.right.x, mark.right.y)]
        pen.line(a.x, a.y, b.x, b.y, BLUE)
        for (const p of [a, b]) pen.dot(p.x, p.y, 3, 'handleFill', 'handleStroke')
      }
    }
  }
  drawGesture(edit, pen, view)
}

function drawGesture(edit: VectorEdit, pen: ChromePen, view: Matrix): void {
  const { drag, pointerAt, running } = edit
  if (drag instanceof SelectingPoints) drawLine(pen, transformPath(drag.area(), view))
  if (drag instanceof Cutting && drag.to) {
    const [a, b] = [
      edit.it.toScreen(drag.press.page.x, drag.press.page.y),
      edit.it.toScreen(drag.to.x, drag.to.y),
    ]
    pen.line(a.x, a.y, b.x, b.y, BLUE)
  }
  if (drag instanceof BuildingShape) {
    const toScreen = multiply(view, drag.home.matrix)
    for (const area of drag.shown) tint(pen, transformPath(area, toScreen))
  }
  if (!pointerAt) return
  const at = edit.it.toScreen(pointerAt.x, pointerAt.y)
  // a pointer that left the canvas is told as lying far off its corner
  if (at.x < -1000) return
  if (edit.tool === 'ERASE') pen.dot(at.x, at.y, ERASER, 'textSelection', BLUE)
  const v = edit.tool === 'PEN' && running?.path.net.vertices[running.vertex]
  if (!v) return
  const { path, out } = running
  const a = path.toScreen(v.x, v.y)
  const c = path.toScreen(v.x + out.x, v.y + out.y)
  // The segment that the next press would draw, and the handle that bends it.
  if (out.x || out.y) {
    pen.line(a.x, a.y, c.x, c.y, BLUE)
    pen.dot(c.x, c.y, 3, 'handleFill', 'handleStroke')
  }
  if (!drag) drawLine(pen, new Pen().move(a.x, a.y).cubic(c.x, c.y, at.x, at.y, at.x, at.y).path())
}

function hoveredArea(edit: VectorEdit, pen: ChromePen, path: EditedPath, toScreen: Matrix): void {
  if ((edit.tool !== 'PAINT_BUCKET' && edit.tool !== 'SHAPE_BUILDER') || !edit.pointerAt || edit.drag) return
  const areas = areasOf(path.net)
  const i = areaAt(areas, path.toLayer(edit.pointerAt))
  if (i >= 0) tint(pen, transformPath(areas.paths[i], toScreen))
}

function drawLine(pen: ChromePen, path: PathData): void {
  const paint = new pen.kit.Paint()
  paint.setAntiAlias(true)
  paint.setStyle(pen.kit.PaintStyle.Stroke)
  paint.setStrokeWidth(1)
  paint.setColor(pen.color(BLUE))
  fillPath(pen.canvas, path, paint)
  paint.delete()
}

function tint(pen: ChromePen, path: PathData): void {
  const paint = new pen.kit.Paint()
  paint.setAntiAlias(true)
  paint.setColor(pen.color('textSelection'))
  fillPath(pen.canvas, path, paint)
  paint.delete()
}
