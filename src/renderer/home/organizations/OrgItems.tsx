/*
 * Draws an organisation's items as a grid of cards or a list of rows, with selection, keyboard
 * control, menus and drag and drop. The frame's measured width gives the number of columns, and
 * `VirtualList` asks `renderRow` for one row at a time. The selection is a single item id held by
 * `OrgItems`, which hands it to cards and rows together with the shared handlers. Commands run
 * through the functions in `actions.ts`, which get the organisation's view. Files take their
 * picture and edit time from one hook in both layouts.
 */
import {
  type DragEvent,
  type KeyboardEvent,
  type MouseEvent,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { tp } from '../../../shared/i18n/index.ts'
import { timeAgo } from '../../../shared/i18n/times.ts'
import { useLocale } from '../../boot/locale.ts'
import {
  FileCard,
  FileKindIcon,
  FolderCard,
  FolderGlyph,
  type ListColumn,
  ListHeader,
  ListRow,
  nextItemIndexForKey,
  useNow,
  useT,
  VirtualList,
} from '../../design/index.ts'
import { computeCardGrid, LIST_ROW } from '../grid.ts'
import { createPagePrefetcher } from '../prefetch.ts'
import { isItemKeyInSidebar, isUsingOtherControl } from '../shortcuts.ts'
import {
  handleDropOnFolder,
  moveToTrash,
  ORG_DRAG,
  openBranchMenu,
  openItem,
  runItemCommand,
  setFileStarred,
} from './actions.ts'
import { useOrg } from './context.ts'
import { useImage } from './image-cache.ts'
import { canEditFile, canEditFolder, canRename, fileMenu, folderMenu, type OrgItem } from './items.ts'

interface OrgItemsProps {
  items: readonly OrgItem[]
  layout: 'grid' | 'list'
}

/** Shows the folders and files of an organisation's page as cards or rows. Only visible items are rendered. */
export function OrgItems({ items, layout }: OrgItemsProps) {
  const t = useT()
  const locale = useLocale()
  const view = useOrg()
  const { browser } = view
  const frame = useRef<HTMLDivElement>(null)
  // 0 means not measured yet. The virtual list isn't rendered until the width is known, because
  // the grid is computed from it.
  const [width, setWidth] = useState(0)
  const [selected, setSelected] = useState<string | null>(null)
  // A layout effect measures before the browser paints, so the user doesn't see a frame without
  // items first. The observer then follows later changes of size.
  useLayoutEffect(() => {
    const element = frame.current
    if (!element) return
    const read = () => setWidth(element.clientWidth)
    read()
    const sizes = new ResizeObserver(read)
    sizes.observe(element)
    return () => sizes.disconnect()
  }, [])
  // The state initialiser creates one prefetcher for the life of the component, not a new one on
  // every render. The effect below disposes of it on unmount.
  const [prefetcher] = useState(() => createPagePrefetcher(browser.backend.org))
  useEffect(() => () => prefetcher.dispose(), [prefetcher])

  const grid = useMemo(() => computeCardGrid(width), [width])
  // A list is treated as a grid with one column, so the same row count works for both layouts: 10
  // items in 4 columns give `Math.ceil(10 / 4)`, or 3 rows, and in a list they give 10.
  const columns = layout === 'grid' ? grid.columns : 1
  // One item with a place is enough to add the column for the whole list.
  const showsPlace = items.some(({ place }) => place !== undefined)
  const fields = useMemo<ListColumn[]>(
    () => [
      { id: 'name', label: t('Name') },
      ...(showsPlace ? [{ id: 'place', label: t('Place'), width: 'minmax(0, 0.8fr)' }] : []),
      { id: 'date', label: t('Last modified'), width: 'minmax(172px, 0.6fr)' },
    ],
    // `t` is the same function in every language, so the columns also depend on `locale`
    [t, locale, showsPlace],
  )

  // Replaces the browser's own menu. The item is selected first, so that the user sees what the
  // menu applies to. A file counts as a library here if it is in `view.libraries` and the user can
  // edit it.
  const openMenu = (event: MouseEvent, item: OrgItem) => {
    event.preventDefault()
    event.stopPropagation()
    setSelected(item.id)
    browser.set({
      menu: {
        at: { x: event.clientX, y: event.clientY },
        entries:
          item.kind === 'file'
            ? fileMenu(item.file, {
                hasLink: view.server !== null,
                isLibrary: view.libraries.has(item.file.key) && canEditFile(item.file),
              })
            : folderMenu(item.folder, view.isAdmin),
        onSelect: (id) => runItemCommand(view, item, id),
      },
    })
  }
  const common = (item: OrgItem) => ({
    id: item.id,
    selected: item.id === selected,
    onSelect: () => setSelected(item.id),
    onOpen: () => openItem(view, item),
    onContextMenu: (event: MouseEvent) => openMenu(event, item),
  })

  // Moves focus and selection between items. It works on the elements in the DOM, not on `items`,
  // because the virtual list draws just a part of them. The elements' positions are passed along
  // for finding the neighbour. This relies on cards and rows having `data-collection-item`, and
  // the item's id in `data-id`.
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const target = event.target as HTMLElement
    if (event.defaultPrevented || !target.closest('[data-collection-item]')) return
    const shown = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-collection-item]')]
    const drawn = shown.map((element) => ({
      element,
      id: element.dataset.id ?? '',
      rect: element.getBoundingClientRect(),
    }))
    // The focus may be on a control inside the item, so this looks for the element that contains
    // the target.
    const from = drawn.findIndex(({ element }) => element.contains(target))
    const next = nextItemIndexForKey(event.key, drawn, from, layout)
    const to = next === null ? undefined : drawn[next]
    // Without a next item the event is left alone, and the key keeps its normal effect.
    if (!to) return
    event.preventDefault()
    // The focus has to move too, since the next key press starts from the focused element.
    to.element.focus()
    to.element.scrollIntoView({ block: 'nearest' })
    setSelected(to.id)
  }

  // shortcuts for the selected item work wherever the focus is, except while the user is typing
  const onWindowKey = useRef((_event: globalThis.KeyboardEvent) => {})
  // Replaced on every render, so that it sees the current items, selection and view. The window
  // listener below is added once and calls it through the ref. Without the ref, that listener
  // would keep the values of the first render.
  onWindowKey.current = (event) => {
    // The selected item may have left the page since. Then nothing is found and the shortcuts do
    // nothing.
    const item = items.find(({ id }) => id === selected)
    if (
      !item ||
      event.defaultPrevented ||
      isUsingOtherControl(browser, event.target) ||
      isItemKeyInSidebar(event)
    )
      return
    if (event.key === 'Backspace' || event.key === 'Delete') void moveToTrash(view, item)
    else if (event.key === 'F2' && canRename(item, view.isAdmin)) runItemCommand(view, item, 'rename')
    else return
    // Reached after a shortcut has run. Other keys, and F2 on an item that can't be renamed, have
    // returned before.
    event.preventDefault()
  }
  useEffect(() => {
    const listen = (event: globalThis.KeyboardEvent) => onWindowKey.current(event)
    window.addEventListener('keydown', listen)
    return () => window.removeEventListener('keydown', listen)
  }, [])

  // A list row is one item, and a grid row is a slice of them. With 10 items in 4 columns, row 2
  // is `slice(8, 12)`, which gives the last two. Folders outside the trash also get the handlers
  // that prefetch their page.
  const renderRow = (row: number) => {
    if (layout === 'list') {
      const item = items[row]
      return item && <OrgItemRow {...common(item)} item={item} fields={fields} />
    }
    return (
      <div className="home-cards" style={{ gridTemplateColumns: `repeat(${columns}, ${grid.cardWidth}px)` }}>
        {items
          .slice(row * columns, (row + 1) * columns)
          .map((item) =>
            item.kind === 'file' ? (
              <OrgFileCard key={item.id} {...common(item)} item={item} />
            ) : (
              <OrgFolderCard
                key={item.id}
                {...common(item)}
                {...(item.folder.trashedAt === null &&
                  prefetcher.handlers({ kind: 'project', projectId: item.folder.id }))}
                item={item}
              />
            ),
          )}
      </div>
    )
  }

  return (
    <div
      ref={frame}
      className="home-collection"
      role={layout === 'list' ? 'grid' : undefined}
      aria-label={layout === 'list' ? t('Files and folders') : undefined}
      data-layout={layout}
      style={{ '--home-picture': `${grid.pictureHeight}px` } as React.CSSProperties}
      onKeyDown={onKeyDown}
      onClick={(event) => {
        // A click on empty space clears the selection. Buttons are left out, so using one in the
        // frame doesn't change it.
        if (!(event.target as Element).closest('[data-collection-item], button')) setSelected(null)
      }}
    >
      {layout === 'list' && <ListHeader columns={fields} />}
      {width > 0 && (
        <VirtualList
          role={layout === 'grid' ? 'listbox' : 'rowgroup'}
          label={t('Files and folders')}
          count={Math.ceil(items.length / columns)}
          rowHeight={layout === 'grid' ? grid.rowHeight : LIST_ROW}
          overscan={layout === 'grid' ? 2 : 12}
          renderRow={renderRow}
        />
      )}
    </div>
  )
}

/**
 * Taken from the props of `FileCard`, so that the object made by `common` fits file cards, folder
 * cards and rows alike.
 */
type ItemProps = Pick<
  React.ComponentProps<typeof FileCard>,
  'id' | 'selected' | 'onSelect' | 'onOpen' | 'onContextMenu'
>

function EditedTime({ at, place }: { at: number; place?: string }) {
  const t = useT()
  // The current time is never taken to be earlier than the edit. If the edit is at 10,000 and this
  // device's clock says 9,000, the age is 0 and not negative.
  const text = t('Edited {time}', { time: timeAgo(at, Math.max(useNow(at), at)) })
  return place ? `${text} · ${place}` : text
}

/**
 * Returns a file's thumbnail and when it was last edited. Data of the file's local copy is preferred, because it is
 * newer than that of the cloud service.
 */
function useThumbnailAndEditTime(item: OrgItem): { picture: string | null; editedAt: number } {
  const { browser } = useOrg()
  // Hooks have to run for folders too. A folder leaves `file` and `fileKey` null, so nothing is
  // read or watched for it.
  const file = item.kind === 'file' ? item.file : null
  const fileKey = file?.fileKey ?? null
  // Kept with its `fileKey`, so that the picture of one file isn't shown for another after the
  // item changes.
  const [own, setOwn] = useState<{ fileKey: string; src: string | null } | null>(null)
  const [editedAt, setEditedAt] = useState(0)
  useEffect(() => {
    if (fileKey === null) return
    let isWanted = true
    const read = () =>
      void browser.backend.shared.thumbnail(fileKey).then((src) => isWanted && setOwn({ fileKey, src }))
    read()
    // read them again after each change, so that the card is up to date when the user returns from the editor
    const stop = browser.workspace.watch((event) => {
      if (event.type !== 'file.updated' || event.file.fileKey !== fileKey) return
      setEditedAt(event.file.updatedAt)
      read()
    })
    // Ends the watch and drops thumbnails that are still being read.
    return () => {
      isWanted = false
      stop()
    }
  }, [browser, fileKey, file?.updatedAt])
  const cloud = useImage(file?.thumbnailUrl)
  // The local picture is used if it belongs to this file and isn't null, otherwise the cloud's.
  // The later edit time wins: 1,000 from the cloud and 1,500 from a local change give 1,500.
  return {
    picture: (own?.fileKey === fileKey ? own?.src : null) ?? cloud,
    editedAt: Math.max(file?.updatedAt ?? 0, editedAt),
  }
}

/**
 * The data is stored under a type of its own, so that a drop target can recognise these items
 * while they are still being dragged. Browsers reveal the types at that point, but not the data.
 */
function startItemDrag(event: DragEvent, data: object) {
  event.dataTransfer.setData(ORG_DRAG, JSON.stringify(data))
  event.dataTransfer.effectAllowed = 'move'
}

function OrgFileCard({ item, ...common }: ItemProps & { item: OrgItem & { kind: 'file' } }) {
  const t = useT()
  const view = useOrg()
  const { file, place } = item
  const { picture, editedAt } = useThumbnailAndEditTime(item)
  // Files in the trash can't be starred or dragged, and their branches aren't offered.
  const isLive = file.trashedAt === null
  const starred = view.prefs?.starred.files.includes(file.fileKey ?? '') ?? false
  return (
    <FileCard
      {...common}
      title={file.name}
      subtitle={<EditedTime at={editedAt} place={place} />}
      thumbnail={picture}
      kind={file.editorType === 'buzz' ? t('Social') : undefined}
      fileKind={file.editorType}
      starred={starred}
      onStar={isLive ? (on) => void setFileStarred(view, file, on) : undefined}
      branches={
        isLive && file.branchCount
          ? { count: file.branchCount, onMenu: (event) => void openBranchMenu(view, file, event) }
          : undefined
      }
      draggable={isLive && canEditFile(file)}
      onDragStart={(event) => startItemDrag(event, { files: [file.key] })}
    />
  )
}

function OrgFolderCard({ item, ...rest }: ItemProps & { item: OrgItem & { kind: 'folder' } }) {
  const t = useT()
  const view = useOrg()
  const { folder, place } = item
  const [isOver, setOver] = useState(false)
  // Decides both whether things can be dropped into the folder and whether the folder itself can
  // be dragged.
  const mayFill = folder.trashedAt === null && canEditFolder(folder, view.isAdmin)
  // Used for entering and for moving over the card. `preventDefault` marks the card as a drop
  // target, and without it the browser wouldn't send the drop. The organisation's own items are
  // moved, and files from outside the app are copied.
  const hover = (event: DragEvent) => {
    const { types } = event.dataTransfer
    if (!mayFill || !(types.includes(ORG_DRAG) || types.includes('Files'))) return
    event.preventDefault()
    event.dataTransfer.dropEffect = types.includes(ORG_DRAG) ? 'move' : 'copy'
    setOver(true)
  }
  // Used when the item has no place. Subfolders come first, so a limited folder with 2 folders in
  // it shows their number and not who has access.
  const inside =
    folder.folderCount > 0
      ? tp(folder.folderCount, '1 folder', '{n} folders')
      : folder.access === 'limited'
        ? t('Only invited people')
        : t('Folder')
  return (
    <FolderCard
      {...rest}
      title={folder.name}
      subtitle={place ?? inside}
      dropTarget={isOver}
      draggable={mayFill}
      onDragStart={(event) => startItemDrag(event, { folder: folder.id })}
      onDragEnter={hover}
      onDragOver={hover}
      onDragLeave={(event) => {
        // This event also fires when the pointer moves onto a child of the card. The highlight is
        // removed if the pointer has really left, which includes leaving the window, where
        // `relatedTarget` is null.
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setOver(false)
      }}
      onDrop={(event) => {
        // Comes before the check, so that the highlight goes away whether or not the drop is
        // accepted.
        setOver(false)
        if (!mayFill) return
        event.preventDefault()
        // Keeps elements around the card from handling the same drop again.
        event.stopPropagation()
        void handleDropOnFolder(view, event.dataTransfer, folder)
      }}
    />
  )
}

function OrgItemRow({
  item,
  fields,
  ...common
}: ItemProps & { item: OrgItem; fields: readonly ListColumn[] }) {
  // Called for folders as well, because hooks can't be conditional. A folder's row shows a glyph
  // and a dash instead of the results.
  const { picture, editedAt } = useThumbnailAndEditTime(item)
  const name = item.kind === 'file' ? item.file.name : item.folder.name
  return (
    <ListRow
      {...common}
      aria-label={name}
      columns={fields}
      cells={{
        name: (
          <>
            <span className="home-row-picture">
              {item.kind === 'folder' ? (
                <FolderGlyph size={20} />
              ) : picture ? (
                <img src={picture} alt="" draggable={false} />
              ) : (
                <FileKindIcon kind={item.file.editorType} />
              )}
            </span>
            <span className="home-row-name">{name}</span>
          </>
        ),
        place: item.place,
        date: item.kind === 'file' ? <EditedTime at={editedAt} /> : '–',
      }}
    />
  )
}
