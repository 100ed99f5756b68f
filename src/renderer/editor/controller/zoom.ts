import type { EditorController } from './controller.ts'

/** Changes the zoom, where 1 is 100 %, without moving the centre of the view. */
export function zoomTo(ed: EditorController, zoom: number): void {
  const { x, y } = ed.engine.viewCenter()
  ed.engine.centerOn(x, y, zoom)
}

/** If the longer side of a layer is shorter than this on the screen, the layer is too small to see. In px. */
const MIN_VISIBLE_PX = 10
/** The largest part of the view's width or height that a layer may fill after zooming out to it. */
const MAX_SHARE_OF_VIEW = 0.8

/**
 * Moves the view to a layer, and zooms if the layer is too large or too small to be seen. Does nothing if the layer is
 * already visible at a good size.
 */
export function revealLayer(ed: EditorController, layerId: string): void {
  const box = ed.engine.pageBox([layerId])
  const canvas = ed.canvas?.getBoundingClientRect()
  if (!box || !canvas) return
  const view = document.querySelector('[data-canvas-view]')?.getBoundingClientRect() ?? canvas
  const { x, y, width, height } = box
  const camera = ed.engine.getCamera()
  const fits =
    MAX_SHARE_OF_VIEW * Math.min(view.width / Math.max(width, 1), view.height / Math.max(height, 1))
  const zoom = Math.min(fits, Math.max(camera.zoom, MIN_VISIBLE_PX / Math.max(width, height, 1)))
  const left = canvas.left + camera.x + x * camera.zoom
  const top = canvas.top + camera.y + y * camera.zoom
  const seen =
    left >= view.left &&
    top >= view.top &&
    left + width * camera.zoom <= view.right &&
    top + height * camera.zoom <= view.bottom
  if (!seen || zoom > camera.zoom) ed.engine.centerOn(x + width / 2, y + height / 2, zoom)
}
