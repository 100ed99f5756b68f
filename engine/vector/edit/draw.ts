/*
 * Paints the overlay for vector editing in screen space, on top of the edited layers. Geometry
 * arrives in layer or page coordinates and is converted to screen coordinates before anything is
 * stroked, so line widths and point sizes stay the same at every zoom. Area highlights go down
 * first, then each path's outline, segments, handles and points, and finally the preview of the
 * current tool. The code only reads the edit state and the running drag; it leaves the networks
 * unchanged.
 */
import { multiply } from '../../../src/shared/geometry/matrix.ts'
import { PathBuilder, type PathData, transformPath } from '../../../src/shared/look/path-data.ts'
import type { ChromePen } from '../../core-interfaces.ts'
import { pathFromContours } from '../../geom/contour.ts'
import { enclosedAreasOf, innermostAreaAt } from '../../geom/network-areas.ts'
import { segmentCurve } from '../../geom/network-lines.ts'
import type { Matrix } from '../../layer.ts'
import { fillPath } from '../../look/draw-shapes.ts'
import { outlineOf } from '../../look/outline.ts'
import { pathWithAreaAt } from './bucket.ts'
import { BuildShapeDrag, shapeBuilderAreaAt } from './builder.ts'
import { CutDrag, ERASER_RADIUS } from './cut.ts'
import type { EditedPath } from './edited-path.ts'
import { snapTo45Degrees } from './gesture.ts'
import { pickPathPart, visibleHandles } from './pick.ts'
import { SelectPointsDrag } from './point-drags.ts'
import { widthPointHandles } from './stroke-width.ts'
import type { VectorEdit } from './vector-edit.ts'

/**
 * A colour name, not a colour value. `strokePath` resolves it through the pen, while the pen's own
 * line and circle calls take the name directly.
 */
const BLUE = 'selection'
/**
 * Tools that act on the point or segment under the pointer. While one of these tools is active, the point or segment is
 * highlighted.
 */
const PICKING = new Set(['MOVE', 'PEN', 'BEND', 'CUT'])

/**
 * Draws the edited paths with their points and handles over the canvas, and a preview of what the current tool does.
 */
export function drawVectorEdit(edit: VectorEdit, pen: ChromePen): void {
  const { camera } = edit.it
  // Maps page to screen coordinates: with zoom 2 and `camera.x` 30, page x 10 lands at 2 * 10 + 30
  // = 50.
  const view: Matrix = { m00: camera.zoom, m01: 0, m02: camera.x, m10: 0, m11: camera.zoom, m12: camera.y }
  highlightHoveredAreas(edit, pen, view)
  // During a drag nothing counts as hovered, so the highlight does not jump to whatever the
  // pointer passes.
  const hovered =
    edit.pointerAt && !edit.drag && PICKING.has(edit.tool) ? pickPathPart(edit.paths, edit.pointerAt) : null
  for (const path of edit.paths) {
    const under = hovered?.path === path ? hovered : null
    // The layer's matrix applies first, then the camera. Swapping the factors would misplace
    // layers.
    const toScreen = multiply(view, path.matrix)
    strokePath(pen, transformPath(outlineOf(path.node).line, toScreen))
    for (const i of under?.kind === 'segment' ? [...path.segments, under.segment] : path.segments) {
      const curve = segmentCurve(path.net, path.net.segments[i])
      const line = pathFromContours([{ curves: [curve], closed: false, x: curve.x0, y: curve.y0 }])
      strokePath(pen, transformPath(line, toScreen), 2.5)
    }
    for (const h of visibleHandles(path)) {
      const s = path.net.segments[h.segment]
      // A handle belongs to one end of its segment, so its line starts at that end's vertex.
      const v = path.net.vertices[h.atEnd ? s.b : s.a]
      const [a, b] = [path.toScreen(v.x, v.y), path.toScreen(h.x, h.y)]
      pen.drawLine(a.x, a.y, b.x, b.y, BLUE)
      pen.drawCircle(b.x, b.y, 3, 'handleFill', 'handleStroke')
    }
    // Points come after segments and handle lines, which would otherwise cover them.
    path.net.vertices.forEach((v, i) => {
      const p = path.toScreen(v.x, v.y)
      const selected = path.vertices.has(i)
      const radius = selected || (under?.kind === 'point' && under.vertex === i) ? 4.5 : 3.5
      pen.drawCircle(
        p.x,
        p.y,
        radius,
        selected ? BLUE : 'handleFill',
        selected ? 'handleFill' : 'handleStroke',
      )
    })
    if (edit.tool === 'VARIABLE_WIDTH') {
      for (const mark of widthPointHandles(path)) {
        const [a, b] = [path.toScreen(mark.left.x, mark.left.y), path.toScreen(mark.right.x, mark.right.y)]
        pen.drawLine(a.x, a.y, b.x, b.y, BLUE)
        for (const p of [a, b]) pen.drawCircle(p.x, p.y, 3, 'handleFill', 'handleStroke')
      }
    }
  }
  drawToolPreview(edit, pen, view)
}

function drawToolPreview(edit: VectorEdit, pen: ChromePen, view: Matrix): void {
  const { drag, pointerAt, running } = edit
  // The selection outline is in page coordinates, so it needs the camera matrix but no layer
  // matrix.
  if (drag instanceof SelectPointsDrag) strokePath(pen, transformPath(drag.selectionOutline(), view))
  if (drag instanceof CutDrag && drag.to) {
    const [a, b] = [
      edit.it.toScreen(drag.press.page.x, drag.press.page.y),
      edit.it.toScreen(drag.to.x, drag.to.y),
    ]
    pen.drawLine(a.x, a.y, b.x, b.y, BLUE)
  }
  if (!pointerAt) return
  const at = edit.it.toScreen(pointerAt.x, pointerAt.y)
  // A pointer that has left the canvas is reported with a position far outside its top left corner.
  if (at.x < -1000) return
  // The radius is already in screen pixels and must not be scaled by zoom. `EraseDrag` converts it
  // to layer units with `pixelSize` instead.
  if (edit.tool === 'ERASE') pen.drawCircle(at.x, at.y, ERASER_RADIUS, 'textSelection', BLUE)
  const v = edit.tool === 'PEN' && running?.path.net.vertices[running.vertex]
  if (!v) return
  const { path, out } = running
  const a = path.toScreen(v.x, v.y)
  // `out` is an offset from the vertex in layer coordinates. Adding it before the conversion lets
  // the layer's rotation and scale apply to it.
  const c = path.toScreen(v.x + out.x, v.y + out.y)
  // Draws the last point's handle, then a preview of the segment that the next click would add.
  if (out.x || out.y) {
    pen.drawLine(a.x, a.y, c.x, c.y, BLUE)
    pen.drawCircle(c.x, c.y, 3, 'handleFill', 'handleStroke')
  }
  const to = edit.shift ? snapTo45Degrees(a, at) : at
  // The second control point equals the end, so the new point has no handle yet. With a zero
  // `out`, `c` equals `a` and the preview is a straight line.
  if (!drag)
    strokePath(pen, new PathBuilder().moveTo(a.x, a.y).cubicTo(c.x, c.y, to.x, to.y, to.x, to.y).path())
}

/**
 * Highlights the areas that the shape builder has selected, or the area that a click with the shape builder or paint
 * bucket would change.
 */
function highlightHoveredAreas(edit: VectorEdit, pen: ChromePen, view: Matrix): void {
  const { drag, pointerAt, tool } = edit
  if (!pointerAt) return
  // Accepts undefined so that callers can pass on lookups that found nothing. The area must be in
  // the coordinates of the given path's layer.
  const light = (path: EditedPath | undefined, area: PathData | undefined) => {
    if (path && area) fillWithHighlight(pen, transformPath(area, multiply(view, path.matrix)))
  }
  const front = edit.paths.at(-1)
  // Crossed areas and the hovered area both use the frontmost layer's coordinates, even when they
  // come from other layers.
  if (drag instanceof BuildShapeDrag) for (const area of drag.crossedAreas) light(front, area)
  else if (tool === 'SHAPE_BUILDER') light(front, shapeBuilderAreaAt(edit, pointerAt))
  const path = tool === 'PAINT_BUCKET' && !drag && pathWithAreaAt(edit, pointerAt)
  if (!path) return
  const areas = enclosedAreasOf(path.net)
  // The index is valid here, because `pathWithAreaAt` only returns a path with an area at this
  // point.
  light(path, areas.paths[innermostAreaAt(areas, path.toLayer(pointerAt))])
}

/**
 * Expects a path in screen coordinates. The stroke style makes `fillPath` draw a line instead of a
 * filled shape.
 */
function strokePath(pen: ChromePen, path: PathData, width = 1): void {
  const paint = new pen.kit.Paint()
  paint.setAntiAlias(true)
  paint.setStyle(pen.kit.PaintStyle.Stroke)
  paint.setStrokeWidth(width)
  paint.setColor(pen.resolveColor(BLUE))
  fillPath(pen.canvas, path, paint)
  // CanvasKit paints live in WebAssembly memory, so each one must be deleted by hand or it leaks
  // on every redraw.
  paint.delete()
}

function fillWithHighlight(pen: ChromePen, path: PathData): void {
  const paint = new pen.kit.Paint()
  paint.setAntiAlias(true)
  paint.setColor(pen.resolveColor('textSelection'))
  fillPath(pen.canvas, path, paint)
  paint.delete()
}
