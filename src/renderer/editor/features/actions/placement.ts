/** The width of the Actions menu in px. */
export const MENU_WIDTH = 400
/** The height of the Actions menu in px. */
export const MENU_HEIGHT = 420
/** The least distance of the menu from the toolbar and the window's edges, in px. */
export const MENU_GAP = 12
/** The space to leave free at the bottom of the window if there is no toolbar to measure, in px. */
const DEFAULT_TOOLBAR_HEIGHT = 60

/** Returns the menu's position in the window: above the toolbar and aligned with its left edge. */
export function actionsMenuPlacement(toolbar: DOMRect | undefined, view: { width: number; height: number }) {
  const left = toolbar?.width ? toolbar.left : (view.width - MENU_WIDTH) / 2
  const bottom = (toolbar?.height ? toolbar.top : view.height - DEFAULT_TOOLBAR_HEIGHT) - MENU_GAP
  return {
    left: Math.round(Math.max(MENU_GAP, Math.min(left, view.width - MENU_GAP - MENU_WIDTH))),
    top: Math.round(Math.max(MENU_GAP, bottom - MENU_HEIGHT)),
  }
}

const ASIDE_WIDTH = 280
const ASIDE_HEIGHT = 620

/**
 * Returns the menu's position at the left edge of the visible canvas, so that the menu doesn't cover the design that AI
 * creates.
 */
export function menuPlacementAtCanvasEdge() {
  const view = document.querySelector('[data-canvas-view]')?.getBoundingClientRect()
  const { left = 0, top = 0, height = innerHeight } = view ?? {}
  return {
    left: Math.round(left + MENU_GAP),
    top: Math.round(top + MENU_GAP),
    width: ASIDE_WIDTH,
    maxHeight: Math.min(ASIDE_HEIGHT, Math.round(height - 2 * MENU_GAP)),
  }
}
