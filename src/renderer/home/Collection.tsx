import {
  type DragEvent,
  type KeyboardEvent,
  type MouseEvent,
  memo,
  type PointerEvent,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { isToggleModifier } from '../../shared/design/interaction.ts'
import { tp } from '../../shared/i18n/index.ts'
import type { BrowseSort } from '../../shared/store/index.ts'
import {
  FileCard,
  FileKindIcon,
  FolderCard,
  FolderGlyph,
  InlineEdit,
  type ListColumn,
  ListHeader,
  ListRow,
  useT,
  VirtualList,
} from '../design/index.ts'
import { useBrowser, useBrowserState } from './browser.ts'
import { itemsMenu, placeMenu, renameItem, run } from './commands.ts'
import type { WorkspaceData } from './data.ts'
import { DropTarget, startDrag } from './drops.tsx'
import type { FolderIndex } from './folders.ts'
import { cardGrid, GAP, type ItemGrid, LIST_ROW, MARGIN } from './grid.ts'
import { dateColumn, type HomeItem } from './items.ts'
import { startMarquee } from './marquee.ts'
import { columnSort, type HomeLocation, locationKey, viewOf } from './places.ts'
import { clickSelect } from './selection.ts'
import { slots } from './slots.ts'
import { ItemTime, itemTime } from './times.tsx'

interface CollectionProps {
  location: HomeLocation
  items: readonly HomeItem[]
  layout: 'grid' | 'list'
  sort: BrowseSort
  index: FolderIndex
  data: WorkspaceData
}

/** Room above the first row for its focus ring, in px. */
const TOP = 4

/** The list's width in px, which the next list will have too: so it is laid out only once. */
let lastWidth = 0

/** Where each place was scrolled to, so that going back leads to the same sight. */
const scrolled = new Map<string, number>()

/** The items of a place as cards or as rows; only those in view are drawn. */
export function Collection({ location, items, layout, sort, index, data }: CollectionProps) {
  const t = useT()
  const browser = useBrowser()
  const frame = useRef<HTMLDivElement>(null)
  const [width, setWidth] = useState(lastWidth)
  useLayoutEffect(() => {
    const element = frame.current
    if (!element) return
    const read = () => {
      lastWidth = element.clientWidth
      setWidth(lastWidth)
    }
    read()
    const sizes = new ResizeObserver(read)
    sizes.observe(element)
    return () => sizes.disconnect()
  }, [])

  const grid = useMemo(() => cardGrid(width), [width])
  const columns = layout === 'grid' ? grid.columns : 1
  const rowHeight = layout === 'grid' ? grid.rowHeight : LIST_ROW
  const viewport = () => frame.current?.querySelector<HTMLElement>('.ds-scroll-viewport')

  const reach = useCallback(() => {
    const id = browser.wanted
    const at = id === null ? -1 : browser.shown.ids.indexOf(id)
    const view = frame.current?.querySelector<HTMLElement>('.ds-scroll-viewport')
    if (id === null || at < 0 || !view) return
    const top = Math.floor(at / columns) * rowHeight
    if (top < view.scrollTop) view.scrollTop = top
    else if (top + rowHeight > view.scrollTop + view.clientHeight)
      view.scrollTop = top + rowHeight - view.clientHeight
    const element = frame.current?.querySelector<HTMLElement>(`[data-id="${CSS.escape(id)}"]`)
    // a row that comes into view is drawn a frame later
    if (!element) return void requestAnimationFrame(reach)
    browser.wanted = null
    if (!element.contains(document.activeElement)) element.focus({ preventScroll: true })
  }, [browser, columns, rowHeight])

  // the keys and the commands speak of what is on the screen
  useLayoutEffect(() => {
    browser.shown.columns = columns
    browser.shown.reach = reach
  }, [browser, columns, reach])
  // an item that was just made comes with the next load
  useEffect(() => {
    if (browser.wanted !== null) reach()
  }, [browser, items, reach])

  const key = locationKey(location)
  useLayoutEffect(() => {
    const view = viewport()
    if (view) view.scrollTop = location.kind === 'search' ? 0 : (scrolled.get(key) ?? 0)
  }, [key])

  const fields = useMemo(() => listColumns(t, location, sort), [t, location, sort])
  const showsPlace = location.kind === 'recents' || location.kind === 'starred' || location.kind === 'search'
  const placeOf = useCallback(
    (item: HomeItem) => {
      const inside = item.kind === 'file' ? item.file.folderId : item.folder.parentId
      return index.get(inside)?.name ?? (item.kind === 'file' ? t('Drafts') : t('All folders'))
    },
    [index, t],
  )
  const { previews } = data
  const renderRow = useCallback(
    (row: number) => {
      if (layout === 'list') {
        const item = items[row]
        return item && <Row key={item.id} item={item} fields={fields} place={placeOf(item)} sort={sort} />
      }
      return (
        <div
          className="home-cards"
          style={{ gridTemplateColumns: `repeat(${columns}, ${grid.cardWidth}px)` }}
        >
          {items.slice(row * columns, (row + 1) * columns).map((item) => (
            <Card
              key={item.id}
              item={item}
              sort={sort}
              place={showsPlace && item.kind === 'file' && item.file.folderId ? placeOf(item) : undefined}
              folders={item.kind === 'folder' ? index.children(item.folder.id).length : 0}
              previews={item.kind === 'folder' ? previews.get(item.folder.id) : undefined}
            />
          ))}
        </div>
      )
    },
    [items, layout, columns, grid.cardWidth, fields, placeOf, sort, showsPlace, index, previews],
  )

  const view = viewOf(location)
  /** A box was drawn: the click that ends it must not clear what it caught. */
  const drawn = useRef(false)
  const press = (event: PointerEvent<HTMLElement>) => {
    drawn.current = false
    const scrolling = viewport()
    if (event.button !== 0 || !scrolling?.contains(event.target as Node) || !isBlank(event)) return
    const lies: ItemGrid =
      layout === 'grid'
        ? {
            columns,
            step: grid.cardWidth + GAP,
            width: grid.cardWidth,
            left: MARGIN,
            height: rowHeight - GAP,
            rowHeight,
            top: TOP,
          }
        : { columns: 1, step: width, width, left: 0, height: rowHeight, rowHeight, top: TOP }
    startMarquee(browser, event, scrolling, lies, (was) => {
      drawn.current = was
    })
  }
  const isBlank = (event: MouseEvent) => !(event.target as Element).closest('[data-collection-item], button')
  return (
    <div
      ref={frame}
      className="home-collection"
      // the heads of the columns belong to the table too
      role={layout === 'list' ? 'grid' : undefined}
      aria-label={layout === 'list' ? t('Files and folders') : undefined}
      aria-multiselectable={layout === 'list' || undefined}
      data-layout={layout}
      style={{ '--home-picture': `${grid.pictureHeight}px` } as React.CSSProperties}
      onPointerDown={press}
      onClick={(event) => isBlank(event) && !drawn.current && browser.select([])}
      onContextMenu={(event) => isBlank(event) && placeMenu(browser, event)}
    >
      {layout === 'list' && (
        <ListHeader
          columns={fields}
          sort={sortState(sort)}
          onSort={(column) => {
            const next = view && columnSort(view, sort, column)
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
          onScroll={(event) => scrolled.set(key, event.currentTarget.scrollTop)}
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
  // inside a folder everything has the same place
  return location.kind === 'folder' || location.kind === 'drafts' || location.kind === 'folders'
    ? columns.filter(({ id }) => id !== 'place')
    : columns
}

/** Dates come newest first, names from A to Z: that is what "default" means. */
const sortState = ({ key, order }: BrowseSort) => {
  const byName = key === 'alphabetical'
  return {
    column: byName ? 'name' : 'date',
    direction: byName === (order === 'default') ? ('ascending' as const) : ('descending' as const),
  }
}

/** What every card and row answers to, and what it reads of the selection. */
function useItem(item: HomeItem) {
  const browser = useBrowser()
  const selected = useBrowserState((now) => now.isSelected(item.id))
  const renaming = useBrowserState((now) => now.state.renaming === item.id)
  const isStop = useBrowserState((now) => now.tabStop === item.id)
  const onSelect = (event: MouseEvent | KeyboardEvent) => {
    const how = { shift: event.shiftKey, meta: isToggleModifier(event) }
    browser.set({ selection: clickSelect(browser.state.selection, browser.shown.ids, item.id, how) })
  }
  return {
    browser,
    renaming,
    common: {
      id: item.id,
      selected,
      tabIndex: isStop ? 0 : -1,
      draggable: !renaming,
      onSelect,
      onOpen: () => browser.open(item),
      onContextMenu: (event: MouseEvent) => itemsMenu(browser, event, item),
      onDragStart: (event: DragEvent) => startDrag(browser, event, item),
      // Enter opens the whole selection, so that key belongs to the window's own
      onKeyDown: (event: KeyboardEvent) => {
        if (event.key !== ' ' || event.target !== event.currentTarget) return
        event.preventDefault()
        onSelect(event)
      },
    },
    onRename: (name: string | null) => void renameItem(browser, item, name),
  }
}

interface CardProps {
  item: HomeItem
  sort: BrowseSort
  place: string | undefined
  /** Folders directly inside. */
  folders: number
  previews: WorkspaceData['previews'] extends ReadonlyMap<string, infer Files> ? Files | undefined : never
}

const Card = memo(function Card({ item, sort, place, folders, previews }: CardProps) {
  const { browser, renaming, common, onRename } = useItem(item)
  const starred = useBrowserState(
    ({ shown }) =>
      item.kind === 'folder' && shown.live.data.prefs?.starred.folders.includes(item.folder.id) === true,
  )
  const branches = slots.useBranches?.(item.kind === 'file' ? item.file : null)
  const inTrash = browser.shown.location.kind === 'trash'
  const star = (targets: { files?: string[]; folders?: string[] }) =>
    inTrash
      ? undefined
      : (on: boolean) => void run(browser, on ? 'star' : 'unstar', { files: [], folders: [], ...targets })

  if (item.kind === 'file') {
    const { file } = item
    return (
      <FileCard
        {...common}
        title={file.name}
        subtitle={<ItemTime item={item} sort={sort} place={place} />}
        thumbnail={browser.backend.thumbnailUrl(file)}
        branches={branches}
        renaming={renaming}
        onRename={onRename}
        starred={file.starred}
        onStar={star({ files: [file.fileKey] })}
      />
    )
  }
  const { folder, fileCount = 0 } = item
  const inside = [
    fileCount > 0 && tp(fileCount, '1 file', '{n} files'),
    folders > 0 && tp(folders, '1 folder', '{n} folders'),
  ].filter(Boolean)
  const pictures = (previews ?? []).flatMap((file) => browser.backend.thumbnailUrl(file) ?? [])
  return (
    <DropTarget dest={folder.id}>
      {(over) => (
        <FolderCard
          {...common}
          title={folder.name}
          subtitle={inTrash ? <ItemTime item={item} sort={sort} /> : inside.join(' · ') || <EmptyText />}
          color={folder.color}
          thumbnails={inTrash ? [] : pictures}
          renaming={renaming}
          onRename={onRename}
          dropTarget={over && !inTrash}
          starred={starred}
          onStar={star({ folders: [folder.id] })}
        />
      )}
    </DropTarget>
  )
})

const EmptyText = () => useT()('Empty')

interface RowProps {
  item: HomeItem
  fields: readonly ListColumn[]
  place: string
  sort: BrowseSort
}

const Row = memo(function Row({ item, fields, place, sort }: RowProps) {
  const t = useT()
  const { browser, renaming, common, onRename } = useItem(item)
  const name = item.kind === 'file' ? item.file.name : item.folder.name
  const picture = item.kind === 'file' ? browser.backend.thumbnailUrl(item.file) : null
  const row = (over: boolean) => (
    <ListRow
      {...common}
      aria-label={name}
      columns={fields}
      dropTarget={over}
      cells={{
        name: (
          <>
            <span className="home-row-picture">
              {item.kind === 'folder' ? (
                <FolderGlyph color={item.folder.color} size={20} />
              ) : picture ? (
                <img src={picture} alt="" draggable={false} />
              ) : (
                <FileKindIcon kind={item.file.editorType} />
              )}
            </span>
            <InlineEdit
              className="home-row-name"
              label={t('Rename')}
              value={name}
              editing={renaming}
              onCommit={onRename}
              onCancel={() => onRename(null)}
            />
          </>
        ),
        place,
        date: itemTime(item, sort) ? <ItemTime item={item} sort={sort} bare /> : '–',
      }}
    />
  )
  return item.kind === 'folder' ? <DropTarget dest={item.folder.id}>{row}</DropTarget> : row(false)
})
