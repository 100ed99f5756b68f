/** Position and size of the variables window, in px of the page. */

export interface WindowRect {
  x: number
  y: number
  w: number
  h: number
}
interface View {
  w: number
  h: number
}

/** The smallest distance between the window and the edges of the page. In px. */
const MODAL_MARGIN = 16
export const MODAL_MIN = { w: 560, h: 320 }
const USUAL = { w: 880, h: 560 }

const hold = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most))

/**
 * Moves and resizes a rectangle so that it fits into the page, with margins on all sides. It keeps its minimum size
 * unless the page is smaller.
 */
export function fitRect({ x, y, w, h }: WindowRect, view: View, minH = MODAL_MIN.h): WindowRect {
  const room = { w: view.w - 2 * MODAL_MARGIN, h: view.h - 2 * MODAL_MARGIN }
  const width = Math.max(Math.min(MODAL_MIN.w, room.w), Math.min(w, room.w))
  const height = Math.max(Math.min(minH, room.h), Math.min(h, room.h))
  return {
    x: Math.round(hold(x, MODAL_MARGIN, view.w - MODAL_MARGIN - width)),
    y: Math.round(hold(y, MODAL_MARGIN, view.h - MODAL_MARGIN - height)),
    w: Math.round(width),
    h: Math.round(height),
  }
}

export const defaultRect = (view: View, minH = MODAL_MIN.h): WindowRect =>
  fitRect({ ...USUAL, x: (view.w - USUAL.w) / 2, y: (view.h - USUAL.h) / 3 }, view, minH)

export const EDGES = ['n', 'e', 's', 'w', 'ne', 'se', 'sw', 'nw'] as const
export type Edge = (typeof EDGES)[number]

/**
 * Returns the rectangle after the user dragged an edge or corner by `dx` and `dy`. The opposite side stays in place.
 */
export function resizeRect(
  start: WindowRect,
  edge: Edge,
  dx: number,
  dy: number,
  view: View,
  minH = MODAL_MIN.h,
): WindowRect {
  let { x, y, w, h } = start
  const [right, bottom] = [x + w, y + h]
  if (edge.includes('e')) w = Math.min(right + dx, view.w - MODAL_MARGIN) - x
  if (edge.includes('s')) h = Math.min(bottom + dy, view.h - MODAL_MARGIN) - y
  if (edge.includes('w')) w = right - Math.max(x + dx, MODAL_MARGIN)
  if (edge.includes('n')) h = bottom - Math.max(y + dy, MODAL_MARGIN)
  w = Math.max(w, MODAL_MIN.w)
  h = Math.max(h, minH)
  if (edge.includes('w')) x = right - w
  if (edge.includes('n')) y = bottom - h
  return fitRect({ x, y, w, h }, view, minH)
}

/**
 * Remembers where the window was and which collection it showed, until the page is reloaded. The window then opens in
 * the same state.
 */
export const modalSession: { rect: WindowRect | null; collection: string | null } = {
  rect: null,
  collection: null,
}
