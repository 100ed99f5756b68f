import type { CanvasPen } from './pen.ts'

/** Bands over posts; they follow the post they were given for. */
export function drawSafeAreas(pen: CanvasPen) {
  const it = pen.instance
  for (const { id, insets, color } of it.safeAreas) {
    const layer = it.doc.layer(id)
    if (!layer || layer.node.page !== it.shownPage) continue
    const { x: width, y: height } = layer.laid.size
    const { top, right, bottom, left } = insets
    const m = it.doc.pageMatrix(layer)
    const { zoom } = it.camera
    const corner = it.toScreen(m.m02, m.m12)
    const paint = pen.fill(color)
    pen.canvas.save()
    pen.canvas.concat([m.m00 * zoom, m.m01 * zoom, corner.x, m.m10 * zoom, m.m11 * zoom, corner.y, 0, 0, 1])
    pen.canvas.drawRect4f(0, 0, width, top, paint)
    pen.canvas.drawRect4f(0, height - bottom, width, height, paint)
    pen.canvas.drawRect4f(0, top, left, height - bottom, paint)
    pen.canvas.drawRect4f(width - right, top, width, height - bottom, paint)
    pen.canvas.restore()
  }
}
