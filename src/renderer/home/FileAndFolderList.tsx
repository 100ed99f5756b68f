import {
  type MouseEvent,
  type PointerEvent,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import type { BrowseSort } from '../../shared/store/index.ts'
import { useLocale } from '../boot/locale.ts'
import { type ListColumn, ListHeader, useT, VirtualList } from '../design/index.ts'
import { useFileBrowser } from './browser.ts'
import type { FolderIndex } from './folders.ts'
import { computeCardGrid, GAP, type ItemGrid, LIST_ROW, MARGIN } from './grid.ts'
import { ItemCard, ItemRow } from './Item.tsx'
import { dateColumn, type HomeItem } from './items.ts'
import { useFocusAfterRemovalHandlers } from './keep-focus.ts'
import { type HomeLocation, locationKey, sortAfterHeaderClick, sortViewOf } from './locations.ts'
import { startMarqueeSelection } from './marquee.ts'
import type { WorkspaceData } from './workspace-data.ts'

interface CollectionProps {
  location: HomeLocation
  items: readonly HomeItem[]
  layout: 'grid' | 'list'
  sort: BrowseSort
  index: FolderIndex
  data: WorkspaceData
}

/** Space above the first row, where its focus ring is visible. In px. */
const TOP_MARGIN = 4

/**
 * Width of the last rendered list, in px. The next list starts with this width, so that it has to be laid out only
 * once.
 */
let lastListWidth = 0

/** The scroll position of each location's list, by location key. It is restored when the user goes back. */
const scrollPositions = new Map<string, number>()

/** Shows a location's files and folders as a grid of cards or a list of rows. Only visible items are rendered. */
export function FileAndFolderList({ location, items, layout, sort, index, data }: CollectionProps) {
  const t = useT()
  const locale = useLocale()
  const browser = useFileBrowser()
  const frame = useRef<HTMLDivElement>(null)
  const [width, setWidth] = useState(lastListWidth)
  useLayoutEffect(() => {
    const element = frame.current
    if (!element) return
    const read = () => {
      lastListWidth = element.clientWidth
      setWidth(lastListWidth)
    }
    read()
    const sizes = new ResizeObserver(read)
    sizes.observe(element)
    return () => sizes.disconnect()
  }, [])

  const grid = useMemo(() => computeCardGrid(width), [width])
  const columns = layout === 'grid' ? grid.columns : 1
  const rowHeight = layout === 'grid' ? grid.rowHeight : LIST_ROW
  const viewport = () => frame.current?.querySelector<HTMLElement>('.ds-scroll-viewport')

  const focusWantedItem = useCallback(() => {
    const id = browser.itemToFocus
    const at = id === null ? -1 : browser.shown.ids.indexOf(id)
    const view = frame.current?.querySelector<HTMLElement>('.ds-scroll-viewport')
    if (id === null || at < 0 || !view) return
    const top = Math.floor(at / columns) * rowHeight
    if (top < view.scrollTop) view.scrollTop = top
    else if (top + rowHeight > view.scrollTop + view.clientHeight)
      view.scrollTop = top + rowHeight - view.clientHeight
    const element = frame.current?.querySelector<HTMLElement>(`[data-id="${CSS.escape(id)}"]`)
    // the item appears one animation frame after scrolling, so try again then
    if (!element) return void requestAnimationFrame(focusWantedItem)
    browser.itemToFocus = null
    if (!element.contains(document.activeElement)) element.focus({ preventScroll: true })
  }, [browser, columns, rowHeight])

  // the arrow keys need the number of columns, and commands call `focusWantedItem` to scroll to an item
  useLayoutEffect(() => {
    browser.shown.columns = columns
    browser.shown.focusWantedItem = focusWantedItem
  }, [browser, columns, focusWantedItem])
  // a newly created item is in the list only after the next load, so try again whenever the items change
  useEffect(() => {
    if (browser.itemToFocus !== null) focusWantedItem()
  }, [browser, items, focusWantedItem])

  const keptFocus = useFocusAfterRemovalHandlers(browser, items)

  const key = locationKey(location)
  useLayoutEffect(() => {
    const view = viewport()
    if (view) view.scrollTop = location.kind === 'search' ? 0 : (scrollPositions.get(key) ?? 0)
  }, [key])

  // `t` is the same function in every language, so the columns also depend on `locale`
  const fields = useMemo(() => listColumns(t, location, sort), [t, locale, location, sort])
  // these lists contain files from different folders, so their cards say which folder a file is in
  const showsPlace = ['recents', 'drafts', 'starred', 'search'].includes(location.kind)
  const inTrash = location.kind === 'trash'
  const placeOf = useCallback(
    (item: HomeItem) => {
      const inside = item.kind === 'file' ? item.file.folderId : item.folder.parentId
      return index.get(inside)?.name ?? (item.kind === 'file' ? t('Drafts') : t('All folders'))
    },
    [index, t, locale],
  )
  const { previews } = data
  const renderRow = useCallback(
    (row: number) => {
      if (layout === 'list') {
        const item = items[row]
        return item && <ItemRow key={item.id} item={item} fields={fields} place={placeOf(item)} sort={sort} />
      }
      return (
        <div
          className="home-cards"
          style={{ gridTemplateColumns: `repeat(${columns}, ${grid.cardWidth}px)` }}
        >
          {items.slice(row * columns, (row + 1) * columns).map((item) => (
            <ItemCard
              key={item.id}
              item={item}
              sort={sort}
              place={showsPlace && item.kind === 'file' && item.file.folderId ? placeOf(item) : undefined}
              inTrash={inTrash}
              folders={item.kind === 'folder' ? index.children(item.folder.id).length : 0}
              previews={item.kind === 'folder' ? previews.get(item.folder.id) : undefined}
            />
          ))}
        </div>
      )
    },
    [items, layout, columns, grid.cardWidth, fields, placeOf, sort, showsPlace, inTrash, index, previews],
  )

  const view = sortViewOf(location)
  /** Whether the last drag drew a selection box. If so, the click event that follows must not clear the selection. */
  const hasDrawnBox = useRef(false)
  const handlePointerDown = (event: PointerEvent<HTMLElement>) => {
    hasDrawnBox.current = false
    const scrolling = viewport()
    if (event.button !== 0 || !scrolling?.contains(event.target as Node) || !isOnEmptySpace(event)) return
    const lies: ItemGrid =
      layout === 'grid'
        ? {
            columns,
            step: grid.cardWidth + GAP,
            width: grid.cardWidth,
            left: MARGIN,
            height: rowHeight - GAP,
            rowHeight,
            top: TOP_MARGIN,
          }
        : { columns: 1, step: width, width, left: 0, height: rowHeight, rowHeight, top: TOP_MARGIN }
    startMarqueeSelection(browser, event, scrolling, lies, (was) => {
      hasDrawnBox.current = was
    })
  }
  const isOnEmptySpace = (event: MouseEvent) =>
    !(event.target as Element).closest('[data-collection-item], button')
  return (
    <div
      ref={frame}
      className="home-collection"
      // the grid role belongs to this element, because it also contains the column headers
      role={layout === 'list' ? 'grid' : undefined}
      aria-label={layout === 'list' ? t('Files and folders') : undefined}
      aria-multiselectable={layout === 'list' || undefined}
      data-layout={layout}
      style={{ '--home-picture': `${grid.pictureHeight}px` } as React.CSSProperties}
      {...keptFocus}
      onPointerDown={handlePointerDown}
      onClick={(event) => isOnEmptySpace(event) && !hasDrawnBox.current && browser.select([])}
    >
      {layout === 'list' && (
        <ListHeader
          columns={fields}
          sort={headerSortOf(sort)}
          onSort={(column) => {
            const next = view && sortAfterHeaderClick(view, sort, column)
            if (next) void browser.setSort(next)
          }}
        />
      )}
      {width > 0 && (
        <VirtualList
          role={layout === 'grid' ? 'listbox' : 'rowgroup'}
          label={t('Files and folders')}
          count={Math.ceil(items.length / columns)}
          rowHeight={rowHeight}
          overscan={layout === 'grid' ? 2 : 12}
          renderRow={renderRow}
          onScroll={(event) => scrollPositions.set(key, event.currentTarget.scrollTop)}
        />
      )}
    </div>
  )
}

function listColumns(t: ReturnType<typeof useT>, location: HomeLocation, sort: BrowseSort): ListColumn[] {
  const place = location.kind === 'trash' ? t('Original place') : t('Place')
  const columns: ListColumn[] = [
    { id: 'name', label: t('Name'), sortable: true },
    { id: 'place', label: place, width: 'minmax(0, 0.8fr)' },
    { id: 'date', label: t(dateColumn(sort.key).label), sortable: true, width: 'minmax(120px, 0.6fr)' },
  ]
  // all items of these lists are in the same place, so they need no column for it
  return location.kind === 'folder' || location.kind === 'drafts' || location.kind === 'folders'
    ? columns.filter(({ id }) => id !== 'place')
    : columns
}

/**
 * Returns the column header that shows the sort arrow, and the arrow's direction. "default" means newest first for
 * dates, but A to Z for names.
 */
const headerSortOf = ({ key, order }: BrowseSort) => {
  const byName = key === 'alphabetical'
  return {
    column: byName ? 'name' : 'date',
    direction: byName === (order === 'default') ? ('ascending' as const) : ('descending' as const),
  }
}
