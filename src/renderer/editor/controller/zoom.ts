import type { EditorController } from './controller.ts'

/** Sets the zoom (1 is 100 %) and keeps what is in the middle of the view there. */
export function zoomTo(ed: EditorController, zoom: number): void {
  const { x, y } = ed.engine.viewCenter()
  ed.engine.centerOn(x, y, zoom)
}

/** In px: nobody makes out a layer whose longer side is smaller on the screen. */
const LEAST = 10
/** Of the view, for a layer that didn't fit into it. */
const SHARE = 0.8

/** Brings a layer to the middle of the view; one that can be seen well stays where it is. */
export function bringIntoView(ed: EditorController, ref: string): void {
  const box = ed.engine.pageBox([ref])
  const canvas = ed.canvas?.getBoundingClientRect()
  if (!box || !canvas) return
  const view = document.querySelector('[data-canvas-view]')?.getBoundingClientRect() ?? canvas
  const { x, y, width, height } = box
  const camera = ed.engine.getCamera()
  const fits = SHARE * Math.min(view.width / Math.max(width, 1), view.height / Math.max(height, 1))
  const zoom = Math.min(fits, Math.max(camera.zoom, LEAST / Math.max(width, height, 1)))
  const left = canvas.left + camera.x + x * camera.zoom
  const top = canvas.top + camera.y + y * camera.zoom
  const seen =
    left >= view.left &&
    top >= view.top &&
    left + width * camera.zoom <= view.right &&
    top + height * camera.zoom <= view.bottom
  if (!seen || zoom > camera.zoom) ed.engine.centerOn(x + width / 2, y + height / 2, zoom)
}
