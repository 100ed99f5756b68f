import type { EditorController } from './controller.ts'

/** Sets the zoom (1 is 100 %) and keeps what is in the middle of the view there. */
export function zoomTo(ed: EditorController, zoom: number): void {
  const { x, y } = ed.engine.viewCenter()
  ed.engine.centerOn(x, y, zoom)
}
