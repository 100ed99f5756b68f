/** Calculates scroll positions, scrollbar thumbs and visible rows of long lists. */

/** Returns the length and offset of a scrollbar's thumb in px, or null if there is nothing to scroll. */
export function thumbGeometry(
  viewport: number,
  content: number,
  scroll: number,
  track: number,
  minThumb = 20,
) {
  if (content <= viewport + 1) return null
  const size = Math.max(minThumb, (viewport / content) * track)
  const range = content - viewport
  const offset = (Math.min(range, Math.max(0, scroll)) / range) * (track - size)
  return { size, offset }
}

/** Minimum height of a list in a floating panel, in px, when the window is low. */
const MIN_LIST_HEIGHT = 104

/**
 * Returns the style of the element around a list in a floating panel. In a low window the list itself becomes shorter.
 * If the panel scrolled instead, arrow keys could highlight rows that are out of view.
 */
export const shrinkingListStyle = (height: number) =>
  ({
    display: 'flex',
    flexDirection: 'column',
    height,
    minHeight: Math.min(height, MIN_LIST_HEIGHT),
  }) as const

/** Returns the range of rows to render: those in view and `overscan` more at each end. `last` is exclusive. */
export function visibleRange(
  scrollTop: number,
  height: number,
  rowHeight: number,
  count: number,
  overscan = 8,
) {
  const first = Math.max(0, Math.min(count, Math.floor(scrollTop / rowHeight) - overscan))
  const last = Math.max(first, Math.min(count, Math.ceil((scrollTop + height) / rowHeight) + overscan))
  return { first, last }
}

/** Returns the scroll position that shows a row: the current one if the row is in view already. */
export function scrollTopToShow(
  index: number,
  rowHeight: number,
  { top, height }: { top: number; height: number },
  align: 'nearest' | 'vuzir',
  coveredHeight: number,
): number {
  const at = index * rowHeight
  if (at < top + coveredHeight) return Math.max(0, at - coveredHeight)
  if (at + rowHeight <= top + height) return top
  return align === 'vuzir' ? at - height / 2 : at + rowHeight - height
}

/**
 * Assigns React keys to the rows in view. A row keeps its key while it is in view, and new rows get the keys of rows
 * that left, so that React reuses their elements.
 */
export class RowKeys {
  #assigned = new Map<string | number, number>()
  #nextKey = 0

  /**
   * Returns the keys of the rows from `first` up to, but not including, `last`. New rows get freed keys in order, so
   * that React needn't move elements after a jump.
   */
  assignKeys(first: number, last: number, idOf: (index: number) => string | number): number[] {
    const before = this.#assigned
    const dealt = new Map<string | number, number>()
    for (let index = first; index < last; index++) dealt.set(idOf(index), -1)
    const free: number[] = []
    for (const [id, key] of before) if (!dealt.has(id)) free.push(key)
    let staying = before.size - free.length
    // If an element from the bottom were reused at the top, React would move all rows between them in the page, and a
    // moved row loses the focus. While most rows stay, new rows above them therefore get new keys.
    const few = dealt.size - staying < staying
    for (const id of dealt.keys()) {
      const own = before.get(id)
      if (own !== undefined) staying--
      dealt.set(id, own ?? (few && staying > 0 ? undefined : free.shift()) ?? this.#nextKey++)
    }
    this.#assigned = dealt
    return [...dealt.values()]
  }
}
