import type { KeyboardEvent } from 'react'

/** One tab stop for a group of choices, moved by the arrow keys. */

export type Orientation = 'horizontal' | 'vertical' | 'both'

/** The next enabled index from `from` in a direction, past the ends to the other side; −1 when none is. */
export function nextEnabled(count: number, enabled: (index: number) => boolean, from: number, step: 1 | -1) {
  for (let moved = 1; moved <= count; moved++) {
    const start = from < 0 && step < 0 ? count : from
    const index = (((start + moved * step) % count) + count) % count
    if (enabled(index)) return index
  }
  return -1
}

/** The item that a key moves to: null for a key that doesn't move, negative when nothing is enabled. */
export function rovingTarget(
  key: string,
  count: number,
  enabled: (index: number) => boolean,
  from: number,
  orientation: Orientation = 'both',
): number | null {
  const across = orientation !== 'vertical'
  const down = orientation !== 'horizontal'
  if ((across && key === 'ArrowRight') || (down && key === 'ArrowDown'))
    return nextEnabled(count, enabled, from, 1)
  if ((across && key === 'ArrowLeft') || (down && key === 'ArrowUp'))
    return nextEnabled(count, enabled, from, -1)
  if (key === 'Home') return nextEnabled(count, enabled, -1, 1)
  if (key === 'End') return nextEnabled(count, enabled, -1, -1)
  return null
}

/** Moves the focus by a key among a group's items. The place it came to; −1 when the key moves nothing. */
export function moveFocus(
  event: KeyboardEvent<HTMLElement>,
  selector: string,
  enabled: (index: number) => boolean,
  orientation?: Orientation,
): number {
  const items = [...event.currentTarget.querySelectorAll<HTMLElement>(selector)]
  const at = items.indexOf(event.target as HTMLElement)
  const next = rovingTarget(event.key, items.length, enabled, at, orientation) ?? -1
  const item = items[next]
  if (!item) return -1
  event.preventDefault()
  item.focus()
  return next
}
