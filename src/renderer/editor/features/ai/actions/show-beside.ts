import type { EditorController } from '../../../controller/controller.ts'

/** What the menu takes of the canvas at its left edge, with room around it, in px. */
const MENU = 304
const MARGIN = 40
/** The tools at the bottom. */
const TOOLBAR = 48
/** A long page is shown from its top rather than so small that nobody can read it. */
const SMALLEST = 0.6

/** Shows a new screen beside the menu in which its look is chosen. */
export function showBeside({ engine, canvas }: EditorController, frame: string): void {
  const box = engine.pageBox([frame])
  const view = document.querySelector('[data-canvas-view]')?.getBoundingClientRect()
  if (!box || !view || !canvas) return
  const { left, top } = canvas.getBoundingClientRect()
  const room = { width: view.width - MENU - 2 * MARGIN, height: view.height - 2 * MARGIN - TOOLBAR }
  const across = Math.max(0.02, room.width / box.width)
  const zoom = Math.min(1, across, Math.max(room.height / box.height, across * SMALLEST))
  const [width, height] = [box.width * zoom, box.height * zoom]
  const x = view.left - left + MENU + MARGIN + (room.width - width) / 2
  const y = view.top - top + MARGIN + Math.max(0, (room.height - height) / 2)
  engine.setCamera({ x: x - box.x * zoom, y: y - box.y * zoom, zoom })
}
