import type { Rect } from './types.ts'

/** So much of a window has to lie on a screen, in px. */
const SEEN = 200

/** Enough for any system's title bar and edges, in px. */
const FRAME = 40

/** Whether a window of this size has room for its frame, too. */
export const leavesRoom = (window: Rect, screen: Rect) =>
  window.width + FRAME <= screen.width && window.height + FRAME <= screen.height

/** The place to which a window returns that begins by filling a small screen. */
export const within = ({ x, y, width, height }: Rect): Rect => ({
  x: x + FRAME,
  y: y + FRAME,
  width: width - 2 * FRAME,
  height: height - 2 * FRAME,
})

/**
 * Where a window stands so that it can be used. The screen on which somebody placed it may be gone, or smaller than what
 * windows begin with. `screen` is the part of it that no task bar takes, `others` says whether it is one of several.
 */
export function onScreen(
  window: Rect,
  screen: Rect,
  { placed, others }: { placed: boolean; others: boolean },
): Rect {
  const [right, bottom] = [screen.x + screen.width, screen.y + screen.height]
  const { x, y, width, height } = window
  const seen = x + width > screen.x + SEEN && x < right - SEEN && y >= screen.y && y < bottom - SEEN
  // people draw a window over several screens, and partly out of one
  if (placed && seen && (others || (width <= screen.width && height <= screen.height))) return window
  const fitted = { width: Math.min(width, screen.width), height: Math.min(height, screen.height) }
  return {
    x: Math.max(screen.x, Math.min(x, right - fitted.width)),
    y: Math.max(screen.y, Math.min(y, bottom - fitted.height)),
    ...fitted,
  }
}
