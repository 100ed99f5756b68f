/** Position and size of the variables window, in px of the page. */

export interface WindowRect {
  x: number
  y: number
  w: number
  h: number
}
interface ViewportSize {
  w: number
  h: number
}

/** The smallest distance between the window and the edges of the page. In px. */
const WINDOW_MARGIN = 16
export const WINDOW_MIN_SIZE = { w: 560, h: 320 }
const DEFAULT_SIZE = { w: 880, h: 560 }

const clampTo = (value: number, min: number, max: number) => Math.max(min, Math.min(value, max))

/**
 * Moves and resizes a rectangle so that it fits into the page, with margins on all sides. It keeps its minimum size
 * unless the page is smaller.
 */
export function fitIntoViewport(
  { x, y, w, h }: WindowRect,
  viewportSize: ViewportSize,
  minHeight = WINDOW_MIN_SIZE.h,
): WindowRect {
  const room = { w: viewportSize.w - 2 * WINDOW_MARGIN, h: viewportSize.h - 2 * WINDOW_MARGIN }
  const width = Math.max(Math.min(WINDOW_MIN_SIZE.w, room.w), Math.min(w, room.w))
  const height = Math.max(Math.min(minHeight, room.h), Math.min(h, room.h))
  return {
    x: Math.round(clampTo(x, WINDOW_MARGIN, viewportSize.w - WINDOW_MARGIN - width)),
    y: Math.round(clampTo(y, WINDOW_MARGIN, viewportSize.h - WINDOW_MARGIN - height)),
    w: Math.round(width),
    h: Math.round(height),
  }
}

export const defaultWindowRect = (viewportSize: ViewportSize, minHeight = WINDOW_MIN_SIZE.h): WindowRect =>
  fitIntoViewport(
    { ...DEFAULT_SIZE, x: (viewportSize.w - DEFAULT_SIZE.w) / 2, y: (viewportSize.h - DEFAULT_SIZE.h) / 3 },
    viewportSize,
    minHeight,
  )

export const WINDOW_EDGES = ['n', 'e', 's', 'w', 'ne', 'se', 'sw', 'nw'] as const
export type WindowEdge = (typeof WINDOW_EDGES)[number]

/**
 * Returns the new window rectangle while the user drags an edge or corner by `dx` and `dy`. The opposite side stays in
 * place.
 */
export function resizeWindowRect(
  startRect: WindowRect,
  edge: WindowEdge,
  dx: number,
  dy: number,
  viewportSize: ViewportSize,
  minHeight = WINDOW_MIN_SIZE.h,
): WindowRect {
  let { x, y, w, h } = startRect
  const [right, bottom] = [x + w, y + h]
  if (edge.includes('e')) w = Math.min(right + dx, viewportSize.w - WINDOW_MARGIN) - x
  if (edge.includes('s')) h = Math.min(bottom + dy, viewportSize.h - WINDOW_MARGIN) - y
  if (edge.includes('w')) w = right - Math.max(x + dx, WINDOW_MARGIN)
  if (edge.includes('n')) h = bottom - Math.max(y + dy, WINDOW_MARGIN)
  w = Math.max(w, WINDOW_MIN_SIZE.w)
  h = Math.max(h, minHeight)
  if (edge.includes('w')) x = right - w
  if (edge.includes('n')) y = bottom - h
  return fitIntoViewport({ x, y, w, h }, viewportSize, minHeight)
}

/** The window's last position and collection, kept until the page is reloaded. The window opens with them again. */
export const rememberedWindow: { rect: WindowRect | null; collection: string | null } = {
  rect: null,
  collection: null,
}
