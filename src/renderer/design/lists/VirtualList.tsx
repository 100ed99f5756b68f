import {
  type ReactElement,
  type ReactNode,
  type RefObject,
  type UIEvent,
  useCallback,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { ScrollArea, type ScrollAreaProps } from './ScrollArea.tsx'
import './VirtualList.css'
import { RowKeys, rowRangeToRender, scrollTopToShowRow } from './windowing.ts'

/** A group of rows whose first row stays at the top of the view while the others scroll by. */
export interface StickyBlock {
  /** Index of the first row, which stays. */
  start: number
  /** Index after the group's last row. */
  end: number
}

export interface VirtualListProps
  extends Pick<ScrollAreaProps, 'axis' | 'className' | 'role' | 'id' | 'onKeyDown' | 'tabIndex'> {
  count: number
  rowHeight: number
  overscan?: number
  /**
   * Renders the row at an index. Pass the same function each time if possible, so that existing rows needn't be
   * rendered again.
   */
  renderRow: (index: number) => ReactNode
  /** Scrolls this row into view. To scroll to the same row again, pass a new object with its index. */
  scrollToIndex?: number | { index: number }
  /**
   * Where a row that was below the view appears after scrolling to it: at the bottom edge (`nearest`) or in the middle
   * (`vuzir`).
   */
  scrollAlign?: 'nearest' | 'vuzir'
  /** Height in px of what covers the top of the view, such as a sticky row. Used only when `scrollAlign` is `vuzir`. */
  scrollTopPad?: number
  stickyBlock?: (index: number) => StickyBlock | null | undefined
  /**
   * Returns the id of the row at an index. With ids, a row keeps its DOM elements when rows above it are added or
   * removed, and new rows reuse the DOM elements of rows that have left the view. Row components therefore must not
   * have state of their own. Change this function only together with `renderRow`.
   */
  rowId?: (index: number) => string | number
  label?: string
  /** Width of the content in px. Used only when `axis` is `both`. */
  contentWidth?: number
  onScroll?: (event: UIEvent<HTMLDivElement>) => void
}

/** A scrollable list that renders only the rows in and near the view, however long it is. */
export function VirtualList({
  count,
  rowHeight,
  overscan = 8,
  renderRow,
  scrollToIndex,
  scrollAlign = 'nearest',
  scrollTopPad = 0,
  stickyBlock,
  rowId,
  label,
  axis = 'y',
  contentWidth,
  onScroll,
  ...rest
}: VirtualListProps) {
  const viewport = useRef<HTMLDivElement | null>(null)
  const follow = useRef<(view: View) => void>(() => {})
  const known = useRef<View>({ top: 0, height: 600 })
  const see = (element: HTMLElement) => {
    known.current = { top: element.scrollTop, height: element.clientHeight }
    follow.current(known.current)
  }
  const attach = useCallback((element: HTMLDivElement | null) => {
    viewport.current = element
  }, [])
  useLayoutEffect(() => {
    const element = viewport.current
    if (!element) return
    see(element)
    const sizes = new ResizeObserver(() => see(element))
    sizes.observe(element)
    return () => sizes.disconnect()
  }, [])

  const placed = (view: View) => {
    const index = typeof scrollToIndex === 'object' ? scrollToIndex.index : (scrollToIndex ?? -1)
    const pad = scrollAlign === 'vuzir' ? scrollTopPad : 0
    return index < 0 ? view.top : scrollTopToShowRow(index, rowHeight, view, scrollAlign, pad)
  }
  const place = useRef(placed)
  place.current = placed
  useLayoutEffect(() => {
    const element = viewport.current
    if (!element || scrollToIndex === undefined) return
    // Use the last known scroll position, because reading it from the element would force another layout.
    const view = known.current
    const top = place.current(view)
    if (top === view.top) return
    element.scrollTop = top
    // The browser reports the new position only a frame later, so notify the rows now.
    known.current = { ...view, top }
    follow.current(known.current)
  }, [scrollToIndex, rowHeight])

  return (
    <ScrollArea
      axis={axis}
      aria-label={label}
      viewportRef={attach}
      style={{ width: '100%', height: '100%' }}
      onScroll={(event) => {
        see(event.currentTarget)
        onScroll?.(event)
      }}
      {...rest}
    >
      <div
        data-ds="VirtualList"
        role="presentation"
        className="ds-virtual-list"
        style={{ height: count * rowHeight, width: axis === 'both' ? contentWidth : undefined }}
      >
        <VirtualRows
          count={count}
          rowHeight={rowHeight}
          overscan={overscan}
          renderRow={renderRow}
          stickyBlock={stickyBlock}
          rowId={rowId}
          follow={follow}
          scrollToIndex={scrollToIndex}
          placed={placed}
        />
      </div>
    </ScrollArea>
  )
}

interface View {
  top: number
  height: number
}

interface RowsProps
  extends Required<Pick<VirtualListProps, 'count' | 'rowHeight' | 'overscan' | 'renderRow'>>,
    Pick<VirtualListProps, 'stickyBlock' | 'scrollToIndex' | 'rowId'> {
  /** Returns the scroll position that brings the row `scrollToIndex` into view. */
  placed: (view: View) => number
  /**
   * The list calls this function with the new scroll position and height whenever they change. `VirtualRows` provides
   * it.
   */
  follow: RefObject<(view: View) => void>
}

/**
 * Renders the visible rows. This is a separate component, so that scrolling renders only the rows and not the whole
 * list.
 */
function VirtualRows(props: RowsProps) {
  const { count, rowHeight, overscan, renderRow, stickyBlock, rowId, follow, scrollToIndex, placed } = props
  const [view, setView] = useState<View>({ top: 0, height: 600 })
  const [shownIndex, setShownIndex] = useState<VirtualListProps['scrollToIndex']>()
  if (scrollToIndex !== shownIndex) {
    // Render right away at the position that the list is about to scroll to, not first at the old one.
    setShownIndex(scrollToIndex)
    setView({ ...view, top: placed(view) })
  }
  useLayoutEffect(() => {
    follow.current = (next) =>
      setView((now) => (now.top === next.top && now.height === next.height ? now : next))
  }, [follow])

  // Keeps the React element of each row: React skips rows whose element is the same object as before.
  const rows = useMemo(
    () => ({ drawn: new Map<number, ReactElement>(), renderRow, rowHeight }),
    [renderRow, rowHeight],
  )
  const [keys] = useState(() => new RowKeys())
  const { first, last } = rowRangeToRender(view.top, view.height, rowHeight, count, overscan)
  const blocks = new Map<number, StickyBlock>()
  if (stickyBlock)
    for (let index = first; index < last; index++) {
      const block = stickyBlock(index)
      if (block && block.end > block.start + 1 && !blocks.has(block.start)) blocks.set(block.start, block)
    }
  for (const index of rows.drawn.keys()) if (index < first || index >= last) rows.drawn.delete(index)
  const keyAt = rowId && keys.assignKeys(first, last, rowId)
  const shown: ReactElement[] = []
  for (let index = first; index < last; index++) {
    if (blocks.has(index)) continue
    let row = rows.drawn.get(index)
    if (!row) {
      row = (
        <div
          key={keyAt ? keyAt[index - first] : index}
          className="ds-list-row"
          style={{ top: index * rowHeight, height: rowHeight }}
        >
          {renderRow(index)}
        </div>
      )
      rows.drawn.set(index, row)
    }
    shown.push(row)
  }
  return (
    <>
      {shown}
      {[...blocks.values()].map(({ start, end }) => (
        <div
          key={`block-${start}`}
          data-sticky-block=""
          className="ds-sticky-block"
          style={{ top: start * rowHeight, height: (Math.min(end, count) - start) * rowHeight }}
        >
          <div
            data-sticky-row=""
            data-stuck={view.top > start * rowHeight ? '' : undefined}
            className="ds-sticky-row"
            style={{ height: rowHeight }}
          >
            {renderRow(start)}
          </div>
        </div>
      ))}
    </>
  )
}
