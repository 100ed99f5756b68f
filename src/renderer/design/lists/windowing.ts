/** Calculates scroll positions, scrollbar thumbs and visible rows of long lists. */

/** Returns the length and offset of a scrollbar's thumb in px, or null if there is nothing to scroll. */
export function scrollbarThumbGeometry(
  viewportLength: number,
  contentLength: number,
  scrollOffset: number,
  trackLength: number,
  minThumbLength = 20,
) {
  if (contentLength <= viewportLength + 1) return null
  const size = Math.max(minThumbLength, (viewportLength / contentLength) * trackLength)
  const range = contentLength - viewportLength
  const offset = (Math.min(range, Math.max(0, scrollOffset)) / range) * (trackLength - size)
  return { size, offset }
}

/** In a low window, a list in a floating panel can shrink to this height, in px. */
const MIN_LIST_HEIGHT = 104

/**
 * Returns the style of the element around a list in a floating panel. If the window is too low for the whole panel, the
 * list becomes shorter. Otherwise the panel itself would scroll, and arrow keys could highlight rows that are out of
 * view.
 */
export const shrinkableListStyle = (preferredHeight: number) =>
  ({
    display: 'flex',
    flexDirection: 'column',
    height: preferredHeight,
    minHeight: Math.min(preferredHeight, MIN_LIST_HEIGHT),
  }) as const

/** Returns the range of rows to render: those in view and `overscan` more at each end. `last` is exclusive. */
export function rowRangeToRender(
  scrollTop: number,
  viewportHeight: number,
  rowHeight: number,
  rowCount: number,
  overscan = 8,
) {
  const first = Math.max(0, Math.min(rowCount, Math.floor(scrollTop / rowHeight) - overscan))
  const last = Math.max(
    first,
    Math.min(rowCount, Math.ceil((scrollTop + viewportHeight) / rowHeight) + overscan),
  )
  return { first, last }
}

/** Returns the scroll position at which a row is in view. If it is in view already, that is the current position. */
export function scrollTopToShowRow(
  rowIndex: number,
  rowHeight: number,
  { top, height }: { top: number; height: number },
  align: 'nearest' | 'vuzir',
  stickyHeaderHeight: number,
): number {
  const at = rowIndex * rowHeight
  if (at < top + stickyHeaderHeight) return Math.max(0, at - stickyHeaderHeight)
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
   * Returns the keys of the rows from `first` up to, but not including, `end`. New rows get the keys of rows that have
   * left the view, in the same order. After a jump to another part of the list, React can therefore reuse all elements
   * without moving them.
   */
  assignKeys(first: number, end: number, idOf: (index: number) => string | number): number[] {
    const before = this.#assigned
    const dealt = new Map<string | number, number>()
    for (let index = first; index < end; index++) dealt.set(idOf(index), -1)
    const free: number[] = []
    for (const [id, key] of before) if (!dealt.has(id)) free.push(key)
    let staying = before.size - free.length
    // If a new row at the top reused an element from the bottom, React would move the rows between them in the DOM, and
    // a row that is moved loses the focus. While most rows stay, new rows above them therefore get new keys.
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
