import type { Rect } from './types.ts'

/** At least this much of a window must be on the screen, in px, horizontally and vertically */
const MIN_VISIBLE_PX = 200

/** Space reserved for the system's title bar and window borders, in px */
const FRAME_PX = 40

/** Whether a window of this size fits on the screen together with its title bar and borders. */
export const fitsWithFrame = (window: Rect, screen: Rect) =>
  window.width + FRAME_PX <= screen.width && window.height + FRAME_PX <= screen.height

/** Returns the position and size that a window gets when it is restored after starting maximised on a small screen. */
export const insetByWindowFrame = ({ x, y, width, height }: Rect): Rect => ({
  x: x + FRAME_PX,
  y: y + FRAME_PX,
  width: width - 2 * FRAME_PX,
  height: height - 2 * FRAME_PX,
})

/**
 * Returns a position and size at which a window can be used. The screen on which the user placed the window may have
 * been disconnected, or may be smaller than a window's default size.
 * - `screenBounds` is the area without the task bar.
 * - `placed` is true if the user has placed the window.
 * - `others` is true if there are more screens.
 */
export function fitToScreen(
  windowBounds: Rect,
  screenBounds: Rect,
  { placed, others }: { placed: boolean; others: boolean },
): Rect {
  const [right, bottom] = [screenBounds.x + screenBounds.width, screenBounds.y + screenBounds.height]
  const { x, y, width, height } = windowBounds
  const seen =
    x + width > screenBounds.x + MIN_VISIBLE_PX &&
    x < right - MIN_VISIBLE_PX &&
    y >= screenBounds.y &&
    y < bottom - MIN_VISIBLE_PX
  // Don't move a window that the user has extended over several screens or partly beyond the edge.
  if (placed && seen && (others || (width <= screenBounds.width && height <= screenBounds.height)))
    return windowBounds
  const fitted = { width: Math.min(width, screenBounds.width), height: Math.min(height, screenBounds.height) }
  return {
    x: Math.max(screenBounds.x, Math.min(x, right - fitted.width)),
    y: Math.max(screenBounds.y, Math.min(y, bottom - fitted.height)),
    ...fitted,
  }
}
