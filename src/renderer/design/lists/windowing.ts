/** The arithmetic of scrolled lists. */

/** An overlay scrollbar's thumb in px, or null when there is nothing to scroll. */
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

/** How much of a list is left in the lowest window, in px. */
const LEAST = 104

/**
 * The style around a list in a floating panel. In a low window the list gives way: keys move what is highlighted in
 * it, and wouldn't bring it into sight if the panel had to scroll.
 */
export const yieldingList = (height: number) =>
  ({ display: 'flex', flexDirection: 'column', height, minHeight: Math.min(height, LEAST) }) as const

/** The half-open window of rows that meet the view, with `overscan` more at both ends. */
export function visibleRange(top: number, height: number, rowHeight: number, count: number, overscan = 8) {
  const first = Math.max(0, Math.min(count, Math.floor(top / rowHeight) - overscan))
  const last = Math.max(first, Math.min(count, Math.ceil((top + height) / rowHeight) + overscan))
  return { first, last }
}

/** Where a view has to stand to show a row: where it stands, if the row is in it. */
export function topToShow(
  index: number,
  rowHeight: number,
  { top, height }: { top: number; height: number },
  align: 'nearest' | 'vuzir',
  pad: number,
): number {
  const at = index * rowHeight
  if (at < top + pad) return Math.max(0, at - pad)
  if (at + rowHeight <= top + height) return top
  return align === 'vuzir' ? at - height / 2 : at + rowHeight - height
}

/** Keys for the rows in a window: a row keeps its own, and rows that come get those of the ones that left. */
export class RowKeys {
  #dealt = new Map<string | number, number>()
  #made = 0

  /** The keys of the rows from `first` up to `last`. Passed on in order, so that a jump moves no element. */
  deal(first: number, last: number, idOf: (index: number) => string | number): number[] {
    const before = this.#dealt
    const dealt = new Map<string | number, number>()
    for (let index = first; index < last; index++) dealt.set(idOf(index), -1)
    const free: number[] = []
    for (const [id, key] of before) if (!dealt.has(id)) free.push(key)
    let staying = before.size - free.length
    // An element that went up past the rows that stay would have each of them moved below it, and lose its focus.
    const few = dealt.size - staying < staying
    for (const id of dealt.keys()) {
      const own = before.get(id)
      if (own !== undefined) staying--
      dealt.set(id, own ?? (few && staying > 0 ? undefined : free.shift()) ?? this.#made++)
    }
    this.#dealt = dealt
    return [...dealt.values()]
  }
}
