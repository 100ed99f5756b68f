/** In px. */
export const MENU_WIDTH = 400
export const MENU_HEIGHT = 420
/** To the tool bar, and to the window's edges. */
export const MENU_GAP = 12
/** What the tool bar takes at the bottom where there is none to measure. */
const NO_TOOLBAR = 60

/** Where the menu stands on the page: over the tool bar, from its left edge on. */
export function actionsPlacement(toolbar: DOMRect | undefined, view: { width: number; height: number }) {
  const left = toolbar?.width ? toolbar.left : (view.width - MENU_WIDTH) / 2
  const bottom = (toolbar?.height ? toolbar.top : view.height - NO_TOOLBAR) - MENU_GAP
  return {
    left: Math.round(Math.max(MENU_GAP, Math.min(left, view.width - MENU_GAP - MENU_WIDTH))),
    top: Math.round(Math.max(MENU_GAP, bottom - MENU_HEIGHT)),
  }
}

const ASIDE_WIDTH = 280
const ASIDE_HEIGHT = 620

/** At the left edge of what panels leave of the canvas, so that a design shows beside the menu. */
export function asidePlacement() {
  const view = document.querySelector('[data-canvas-view]')?.getBoundingClientRect()
  const { left = 0, top = 0, height = innerHeight } = view ?? {}
  return {
    left: Math.round(left + MENU_GAP),
    top: Math.round(top + MENU_GAP),
    width: ASIDE_WIDTH,
    maxHeight: Math.min(ASIDE_HEIGHT, Math.round(height - 2 * MENU_GAP)),
  }
}
