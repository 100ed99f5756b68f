/*
 * Fills up to four bands between a layer's edges and its insets, for each entry of `safeAreas`
 * whose layer is on the shown page. The bands are laid out in the layer's own units, and a
 * converter either maps them straight to screen positions or, for scaled or rotated layers, leaves
 * that to the canvas's matrix.
 */
import { pageOf } from '../doc/layer-tree.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer } from '../layer.ts'
import type { CanvasPen } from './pen.ts'

/** Draws coloured bands over the margins of social media posts that the platform covers with its controls. */
export function shadeOutsideSafeAreas(pen: CanvasPen) {
  const it = pen.instance
  for (const { id, insets, color } of it.safeAreas) {
    const layer = it.doc.layer(id)
    if (!layer || pageOf(layer) !== it.shownPage) continue
    const { x: width, y: height } = layer.laid.size
    const { top, right, bottom, left } = insets
    const bands = (to: CoordinateConverter) => {
      const paint = pen.fillPaint(color)
      const { canvas } = pen
      const [x0, y0, x1, y1] = [to.x(0), to.y(0), to.x(width), to.y(height)]
      const [a, b, c, d] = [to.x(left), to.y(top), to.x(width - right), to.y(height - bottom)]
      // The top and bottom bands span the full width and the side bands only b to d, so a
      // translucent colour isn't laid twice in the corners. A zero inset makes both edges equal,
      // and its band is skipped.
      if (b > y0) canvas.drawRect4f(x0, y0, x1, b, paint)
      if (y1 > d) canvas.drawRect4f(x0, d, x1, y1, paint)
      if (a > x0) canvas.drawRect4f(x0, b, a, d, paint)
      if (x1 > c) canvas.drawRect4f(c, b, x1, d, paint)
    }
    const m = it.doc.pageMatrix(layer)
    const corner = it.toScreen(m.m02, m.m12)
    const { zoom } = it.camera
    if (m.m00 === 1 && m.m11 === 1 && !m.m01 && !m.m10) {
      if (!isLayerOnScreen(it, layer, corner)) continue
      // align the bands with device pixels, so that their edges need no antialiasing: a board can have hundreds of them
      const whole = (at: number) => Math.round(at * pen.ratio) / pen.ratio
      // At a pixel ratio of 2, 10.3 becomes 21 / 2 = 10.5.
      bands({ x: (at) => whole(corner.x + at * zoom), y: (at) => whole(corner.y + at * zoom) })
      continue
    }
    pen.canvas.save()
    // `corner` is already in screen pixels, so only the other four entries take the zoom.
    pen.canvas.concat([m.m00 * zoom, m.m01 * zoom, corner.x, m.m10 * zoom, m.m11 * zoom, corner.y, 0, 0, 1])
    bands({ x: (at) => at, y: (at) => at })
    pen.canvas.restore()
  }
}

interface CoordinateConverter {
  x(at: number): number
  y(at: number): number
}

function isLayerOnScreen(
  { viewport, camera }: EngineInstance,
  { laid }: Layer,
  { x, y }: { x: number; y: number },
) {
  const [right, bottom] = [x + laid.size.x * camera.zoom, y + laid.size.y * camera.zoom]
  return right > 0 && bottom > 0 && x < viewport.width && y < viewport.height
}
