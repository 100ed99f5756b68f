import type { KeyboardEvent } from 'react'

/** Keyboard navigation in a group of choices: Tab reaches the group once, and arrow keys move the focus within it. */

export type Orientation = 'horizontal' | 'vertical' | 'both'

/**
 * Returns the next enabled index after `currentIndex` in the direction of `step`, wrapping around at the ends, or −1 if
 * none is enabled.
 */
export function nextEnabledIndex(
  count: number,
  isEnabled: (index: number) => boolean,
  currentIndex: number,
  step: 1 | -1,
) {
  for (let moved = 1; moved <= count; moved++) {
    const start = currentIndex < 0 && step < 0 ? count : currentIndex
    const index = (((start + moved * step) % count) + count) % count
    if (isEnabled(index)) return index
  }
  return -1
}

/**
 * Returns the index of the item that gets the focus when a key is pressed. Returns null for keys that don't move the
 * focus, and −1 if no item is enabled.
 */
export function nextIndexForKey(
  key: string,
  count: number,
  isEnabled: (index: number) => boolean,
  currentIndex: number,
  orientation: Orientation = 'both',
): number | null {
  const across = orientation !== 'vertical'
  const down = orientation !== 'horizontal'
  if ((across && key === 'ArrowRight') || (down && key === 'ArrowDown'))
    return nextEnabledIndex(count, isEnabled, currentIndex, 1)
  if ((across && key === 'ArrowLeft') || (down && key === 'ArrowUp'))
    return nextEnabledIndex(count, isEnabled, currentIndex, -1)
  if (key === 'Home') return nextEnabledIndex(count, isEnabled, -1, 1)
  if (key === 'End') return nextEnabledIndex(count, isEnabled, -1, -1)
  return null
}

/**
 * Moves the focus to another item of a group if an arrow key, Home or End was pressed. Returns the index of the newly
 * focused item, or −1 if the focus didn't move.
 */
export function moveFocusByKey(
  event: KeyboardEvent<HTMLElement>,
  itemSelector: string,
  isEnabled: (index: number) => boolean,
  orientation?: Orientation,
): number {
  const items = [...event.currentTarget.querySelectorAll<HTMLElement>(itemSelector)]
  const at = items.indexOf(event.target as HTMLElement)
  const next = nextIndexForKey(event.key, items.length, isEnabled, at, orientation) ?? -1
  const item = items[next]
  if (!item) return -1
  event.preventDefault()
  item.focus()
  return next
}
