import type { EditorController } from '../../../controller/controller.ts'

/** The width of the open menu, which covers the left edge of the canvas, in px. */
const MENU_WIDTH = 304
/** The space to leave around the screen, in px. */
const MARGIN = 40
/** The height of the toolbar at the bottom, in px. */
const TOOLBAR_HEIGHT = 48
/**
 * Limits how far a long page is zoomed out, as a share of the zoom at which its width fits. The page would be
 * unreadable if its whole height were shown, so only its top is visible.
 */
const MIN_SHARE_OF_WIDTH_ZOOM = 0.6

/**
 * Moves the view so that a new screen is visible next to the open menu, in which the user can change the screen's
 * style.
 */
export function zoomToFrameBesideMenu({ engine, canvas }: EditorController, frameId: string): void {
  const box = engine.pageBox([frameId])
  const view = document.querySelector('[data-canvas-view]')?.getBoundingClientRect()
  if (!box || !view || !canvas) return
  const { left, top } = canvas.getBoundingClientRect()
  const room = {
    width: view.width - MENU_WIDTH - 2 * MARGIN,
    height: view.height - 2 * MARGIN - TOOLBAR_HEIGHT,
  }
  const across = Math.max(0.02, room.width / box.width)
  const zoom = Math.min(1, across, Math.max(room.height / box.height, across * MIN_SHARE_OF_WIDTH_ZOOM))
  const [width, height] = [box.width * zoom, box.height * zoom]
  const x = view.left - left + MENU_WIDTH + MARGIN + (room.width - width) / 2
  const y = view.top - top + MARGIN + Math.max(0, (room.height - height) / 2)
  engine.setCamera({ x: x - box.x * zoom, y: y - box.y * zoom, zoom })
}
