/** Calculates the positions of floating elements, in page pixels. They stay at least `EDGE` px inside the window. */
import { EDGE } from '../../../shared/design/interaction.ts'

export interface BoxSize {
  width: number
  height: number
}
export interface Rect {
  left: number
  top: number
  right: number
  bottom: number
}
export interface Point {
  x: number
  y: number
}
export type Side = 'top' | 'bottom' | 'left' | 'right'
export type Align = 'start' | 'center' | 'end'

const OPPOSITE: Record<Side, Side> = { top: 'bottom', bottom: 'top', left: 'right', right: 'left' }

// If the box is larger than the window, `low` takes precedence, so that the box's top left corner stays visible.
const clamp = (value: number, low: number, high: number) => Math.max(low, Math.min(value, high))

function keepInWindow(x: number, y: number, box: BoxSize, windowSize: BoxSize): Point {
  return {
    x: Math.round(clamp(x, EDGE, windowSize.width - EDGE - box.width)),
    y: Math.round(clamp(y, EDGE, windowSize.height - EDGE - box.height)),
  }
}

/**
 * Positions a box next to an anchor, on the preferred side if possible. If there isn't enough space, the box moves to
 * the opposite side, provided that there is more space there.
 */
export function positionBeside(
  anchor: Rect,
  box: BoxSize,
  windowSize: BoxSize,
  preferredSide: Side = 'bottom',
  align: Align = 'center',
  gap = 6,
): Point & { side: Side } {
  const room: Record<Side, number> = {
    bottom: windowSize.height - anchor.bottom - gap - EDGE,
    top: anchor.top - gap - EDGE,
    right: windowSize.width - anchor.right - gap - EDGE,
    left: anchor.left - gap - EDGE,
  }
  const upright = preferredSide === 'top' || preferredSide === 'bottom'
  const other = OPPOSITE[preferredSide]
  const chosen =
    room[preferredSide] < (upright ? box.height : box.width) && room[other] > room[preferredSide]
      ? other
      : preferredSide
  const along = (start: number, end: number, length: number) =>
    align === 'start' ? start : align === 'end' ? end - length : (start + end - length) / 2
  const x = upright
    ? along(anchor.left, anchor.right, box.width)
    : chosen === 'right'
      ? anchor.right + gap
      : anchor.left - gap - box.width
  const y = upright
    ? chosen === 'bottom'
      ? anchor.bottom + gap
      : anchor.top - gap - box.height
    : along(anchor.top, anchor.bottom, box.height)
  return { ...keepInWindow(x, y, box, windowSize), side: chosen }
}

/** Positions a menu at a point. It moves left or up if it would extend beyond the window's edges. */
export function positionMenu(
  x: number,
  y: number,
  box: BoxSize,
  windowSize: BoxSize,
  flippedRightEdge?: number,
  margins: { top: number; bottom: number } = { top: EDGE, bottom: EDGE },
): Point {
  const right = windowSize.width - EDGE
  const bottom = windowSize.height - margins.bottom
  return {
    x: x + box.width > right ? Math.max(EDGE, (flippedRightEdge ?? right) - box.width) : x,
    y: y + box.height > bottom ? Math.max(margins.top, bottom - box.height) : y,
  }
}

/** Positions a list directly below the field that opened it, or above if there isn't enough space. */
export function positionListBelow(trigger: Rect, box: BoxSize, windowSize: BoxSize): Point {
  const below = trigger.bottom + box.height <= windowSize.height - EDGE
  return keepInWindow(trigger.left - 8, below ? trigger.bottom : trigger.top - box.height, box, windowSize)
}

/** Positions a list over the field that opened it, so that the selected item covers the field's value. */
export function positionListOverField(
  field: Rect,
  selectedItemTop: number | null,
  selectedItemHeight: number,
  box: BoxSize,
  windowSize: BoxSize,
): Point {
  if (selectedItemTop === null) return keepInWindow(field.left, field.bottom + 4, box, windowSize)
  const y = field.top - selectedItemTop + (field.bottom - field.top - selectedItemHeight) / 2
  return keepInWindow(field.left - 8, y, box, windowSize)
}

/** Keeps a dragged panel inside the window, so that its header stays within reach. */
export function clampToWindow(x: number, y: number, box: BoxSize, windowSize: BoxSize): Point {
  return keepInWindow(x, y, box, windowSize)
}

export const windowSizeOf = (win: Window): BoxSize => ({ width: win.innerWidth, height: win.innerHeight })
