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
import { RowKeys, topToShow, visibleRange } from './windowing.ts'

/** A block whose head row stays at the top while its rows scroll by. */
export interface StickyBlock {
  /** The head's index. */
  start: number
  /** One past the block's last row. */
  end: number
}

export interface VirtualListProps
  extends Pick<ScrollAreaProps, 'axis' | 'className' | 'role' | 'id' | 'onKeyDown' | 'tabIndex'> {
  count: number
  rowHeight: number
  overscan?: number
  /** Keep it stable between renders: rows already drawn are then left alone. */
  renderRow: (index: number) => ReactNode
  /** Another number, or another object with the same, brings the row into view. */
  scrollToIndex?: number | { index: number }
  /** `vuzir` brings a row from below to the middle. */
  scrollAlign?: 'nearest' | 'vuzir'
  /** With `vuzir`, the height in px that is covered at the top of the view. */
  scrollTopPad?: number
  stickyBlock?: (index: number) => StickyBlock | null | undefined
  /**
   * With it a row keeps its elements when others come or go above it, and rows that come take over the elements of
   * those that leave: only for rows that keep nothing of their own. It may change only with `renderRow`.
   */
  rowId?: (index: number) => string | number
  label?: string
  /** In px, with the axis `both`. */
  contentWidth?: number
  onScroll?: (event: UIEvent<HTMLDivElement>) => void
}

/** Draws only the rows in and near the view, however long the list is. */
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
    return index < 0 ? view.top : topToShow(index, rowHeight, view, scrollAlign, pad)
  }
  const place = useRef(placed)
  place.current = placed
  useLayoutEffect(() => {
    const element = viewport.current
    if (!element || scrollToIndex === undefined) return
    // asking the element would lay the page out once more
    const view = known.current
    const top = place.current(view)
    if (top === view.top) return
    element.scrollTop = top
    // the browser tells of it a frame later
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
        <Rows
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
  /** Where the view stands once `scrollToIndex` is seen. */
  placed: (view: View) => number
  /** Is given what tells the rows where the view is. */
  follow: RefObject<(view: View) => void>
}

/** The rows on their own, so that a scroll renders nothing but them. */
function Rows(props: RowsProps) {
  const { count, rowHeight, overscan, renderRow, stickyBlock, rowId, follow, scrollToIndex, placed } = props
  const [view, setView] = useState<View>({ top: 0, height: 600 })
  const [shownIndex, setShownIndex] = useState<VirtualListProps['scrollToIndex']>()
  if (scrollToIndex !== shownIndex) {
    // drawn where the list is about to be scrolled to, not first where it stands
    setShownIndex(scrollToIndex)
    setView({ ...view, top: placed(view) })
  }
  useLayoutEffect(() => {
    follow.current = (next) =>
      setView((now) => (now.top === next.top && now.height === next.height ? now : next))
  }, [follow])

  // the same element for the same row: React then skips every row that stays in the window
  const rows = useMemo(
    () => ({ drawn: new Map<number, ReactElement>(), renderRow, rowHeight }),
    [renderRow, rowHeight],
  )
  const [keys] = useState(() => new RowKeys())
  const { first, last } = visibleRange(view.top, view.height, rowHeight, count, overscan)
  const blocks = new Map<number, StickyBlock>()
  if (stickyBlock)
    for (let index = first; index < last; index++) {
      const block = stickyBlock(index)
      if (block && block.end > block.start + 1 && !blocks.has(block.start)) blocks.set(block.start, block)
    }
  for (const index of rows.drawn.keys()) if (index < first || index >= last) rows.drawn.delete(index)
  const keyAt = rowId && keys.deal(first, last, rowId)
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
