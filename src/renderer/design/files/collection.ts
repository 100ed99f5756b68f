/**
 * Finds the items of a grid or list by their positions on the screen, for the arrow keys, selection rectangles and
 * drags.
 */
import type { Rect } from '../overlay/position.ts'

/**
 * Returns the index of the item to which a key moves the focus, or null for all other keys. `currentIndex` is the index
 * of the focused item, or -1.
 */
export function nextItemIndexForKey(
  key: string,
  items: readonly { rect: Rect }[],
  currentIndex: number,
  layout: 'grid' | 'list',
): number | null {
  const last = items.length - 1
  if (last < 0) return null
  if (key === 'Home') return 0
  if (key === 'End') return last
  const back = key === 'ArrowUp' || key === 'ArrowLeft'
  const forward = key === 'ArrowDown' || key === 'ArrowRight'
  if (!back && !forward) return null
  const focused = items[currentIndex]?.rect
  if (!focused) return back ? last : 0
  if (key === 'ArrowLeft' || key === 'ArrowRight')
    return layout === 'list' ? null : Math.min(last, Math.max(0, currentIndex + (back ? -1 : 1)))

  const beyond = ({ rect }: { rect: Rect }) =>
    back ? rect.bottom <= focused.top + 1 : rect.top >= focused.bottom - 1
  const tops = items.filter(beyond).map(({ rect }) => rect.top)
  if (tops.length === 0) return currentIndex
  const row = back ? Math.max(...tops) : Math.min(...tops)
  const centre = (rect: Rect) => (rect.left + rect.right) / 2
  let best = currentIndex
  let nearest = Number.POSITIVE_INFINITY
  items.forEach((item, index) => {
    if (!beyond(item) || Math.abs(item.rect.top - row) >= 1) return
    const away = Math.abs(centre(item.rect) - centre(focused))
    if (away >= nearest) return
    best = index
    nearest = away
  })
  return best
}

export const findIdsIntersectingRect = (items: readonly { id: string; rect: Rect }[], box: Rect): string[] =>
  items
    .filter(
      ({ rect }) =>
        rect.left < box.right && rect.right > box.left && rect.top < box.bottom && rect.bottom > box.top,
    )
    .map(({ id }) => id)

/** Returns the index that a dragged row gets when it is dropped at height `y`. */
export function dropIndexAt(rowRects: readonly Rect[], draggedIndex: number, y: number): number {
  let index = 0
  rowRects.forEach((rect, at) => {
    if (at !== draggedIndex && y > (rect.top + rect.bottom) / 2) index++
  })
  return index
}
