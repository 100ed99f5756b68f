/** Renders a file or folder of a list: as a card in the grid, or as a row in the table. */
import { type DragEvent, type KeyboardEvent, type MouseEvent, memo, useEffect, useState } from 'react'
import { isToggleModifier } from '../../shared/design/interaction.ts'
import { tp } from '../../shared/i18n/index.ts'
import type { BrowseSort } from '../../shared/store/index.ts'
import { useLocale } from '../boot/locale.ts'
import {
  FileCard,
  FileKindIcon,
  FolderCard,
  FolderGlyph,
  InlineEdit,
  type ListColumn,
  ListRow,
  useT,
} from '../design/index.ts'
import { useFileBrowser, useFileBrowserState } from './browser.ts'
import { finishRenaming, openListItemMenu, runCommand } from './commands.ts'
import { DropTarget, startItemDrag } from './drag-and-drop.tsx'
import type { HomeItem } from './items.ts'
import { selectionAfterClick } from './selection.ts'
import { homeSlots } from './slots.ts'
import { ItemTime, sortDateOf } from './times.tsx'
import type { WorkspaceData } from './workspace-data.ts'

/** Returns the selection state and the event handlers that cards and rows share. */
function useItemProps(item: HomeItem) {
  const browser = useFileBrowser()
  // Each of these selectors reduces the shared browser state to one boolean about this item.
  const selected = useFileBrowserState((now) => now.isSelected(item.id))
  // While the name is being edited, the item is not draggable. Otherwise, dragging the mouse to
  // select text in the field could start dragging the item.
  const renaming = useFileBrowserState((now) => now.state.renaming === item.id)
  // Only the item that is the tab stop gets tabIndex 0. The others get -1, so the Tab key skips
  // them but code can still focus them.
  const isStop = useFileBrowserState((now) => now.tabStopItemId === item.id)
  const onSelect = (event: MouseEvent | KeyboardEvent) => {
    const how = { shift: event.shiftKey, meta: isToggleModifier(event) }
    // The selection and the order of the shown ids are read when the event happens, not when the
    // item was rendered, so the handler works with current values even if this item did not render
    // again.
    browser.set({ selection: selectionAfterClick(browser.state.selection, browser.shown.ids, item.id, how) })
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
      onContextMenu: (event: MouseEvent) => openListItemMenu(browser, event, item),
      onDragStart: (event: DragEvent) => startItemDrag(browser, event, item),
      // Handles only the space bar. `handleFileListKey` handles Enter for the whole window, because Enter opens all
      // selected items.
      onKeyDown: (event: KeyboardEvent) => {
        // Keys pressed in a child, such as a space typed into the rename field, bubble up to here
        // with a different target and must be left alone.
        if (event.key !== ' ' || event.target !== event.currentTarget) return
        // The browser would otherwise scroll the list on a space.
        event.preventDefault()
        // Passes on the keyboard event, so Shift and the toggle modifier change the selection as
        // they do with a click.
        onSelect(event)
      },
    },
    // A null name means that renaming was cancelled. `ItemRow` passes it when the inline editor is
    // cancelled.
    onRename: (name: string | null) => void finishRenaming(browser, item, name),
  }
}

/**
 * Returns the URL of a file's thumbnail. If the file was never opened on this device, its thumbnail is loaded from the
 * cloud service. Returns null as long as there is none.
 */
function useThumbnailUrl(item: HomeItem): string | null {
  const { backend } = useFileBrowser()
  // A folder gives null here, which leads to no path and no request. This lets cards and rows call
  // the hook for both kinds of items.
  const file = item.kind === 'file' ? item.file : null
  const own = file && backend.thumbnailUrl(file)
  // Stays null if the device has its own thumbnail or the file has no cloud key. The update time
  // is part of the path, so an edit leads to a new request: key `k1` updated at 500 gives
  // `/files/k1/thumbnail?v=500`.
  const path = !own && file?.cloud?.key ? `/files/${file.cloud.key}/thumbnail?v=${file.updatedAt}` : null
  const [found, setFound] = useState<string | null>(null)
  useEffect(() => {
    if (!path) return
    // Cleared when the path changes or the item unmounts, so a late answer to an earlier request
    // cannot replace the picture of the current one.
    let isWanted = true
    // A failed request counts as having no thumbnail: the error becomes null and is not reported.
    void backend.org.orgs
      .iconData(path)
      .catch(() => null)
      .then((src) => isWanted && setFound(src))
    return () => {
      isWanted = false
    }
  }, [backend, path])
  // `found` is not reset when the path changes, so the previous picture stays until the next
  // answer arrives. Checking `path` hides a leftover picture once there is no path.
  return own ?? (path && found)
}

interface CardProps {
  item: HomeItem
  sort: BrowseSort
  place: string | undefined
  inTrash: boolean
  /** Number of folders directly inside this folder. */
  folders: number
  /**
   * Takes the value type out of the `previews` map, so this prop follows changes to
   * `WorkspaceData`. It is undefined for an item without an entry in the map.
   */
  previews: WorkspaceData['previews'] extends ReadonlyMap<string, infer Files> ? Files | undefined : never
}

/**
 * All hooks are called before the branch for files returns, so their order is the same for files
 * and folders.
 */
export const ItemCard = memo(function Card({ item, sort, place, inTrash, folders, previews }: CardProps) {
  // renders the card again when the language changes
  useLocale()
  const { browser, renaming, common, onRename } = useItemProps(item)
  const picture = useThumbnailUrl(item)
  const starred = useFileBrowserState(
    ({ shown }) =>
      item.kind === 'folder' && shown.live.data.prefs?.starred.folders.includes(item.folder.id) === true,
  )
  // An unfilled slot gives undefined. The slots are hooks, so whether one is filled must not
  // change while cards are mounted.
  const branches = homeSlots.useBranches?.(item.kind === 'file' ? item.file : null)
  const mainName = homeSlots.useMainName?.(item.kind === 'file' ? item.file : null)
  // Returns no handler in the trash. Elsewhere, the given targets replace one of the empty lists:
  // `star({ files: ['k1'] })` runs the command with files `['k1']` and no folders.
  const star = (targets: { files?: string[]; folders?: string[] }) =>
    inTrash
      ? undefined
      : (on: boolean) =>
          void runCommand(browser, on ? 'star' : 'unstar', { files: [], folders: [], ...targets })

  if (item.kind === 'file') {
    // If the slot supplies a main name, it takes the position of the place in the subtitle.
    const { file } = item
    return (
      <FileCard
        {...common}
        title={file.name}
        subtitle={<ItemTime item={item} sort={sort} place={mainName ?? place} />}
        thumbnail={picture}
        fileKind={file.editorType}
        branches={branches}
        branch={!!file.branch}
        renaming={renaming}
        onRename={onRename}
        starred={file.starred}
        onStar={star({ files: [file.fileKey] })}
      />
    )
  }
  const { folder, fileCount = 0 } = item
  // A count of zero gives false and is filtered out. 3 files and 1 folder give "3 files · 1
  // folder" in English. If both are zero, the joined text is empty and `EmptyText` is shown
  // instead.
  const inside = [
    fileCount > 0 && tp(fileCount, '1 file', '{n} files'),
    folders > 0 && tp(folders, '1 folder', '{n} folders'),
  ].filter(Boolean)
  // Files without a thumbnail on this device become an empty array, which `flatMap` drops, so they
  // leave no gap among the pictures. They are not requested from the cloud here.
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

/**
 * A separate component, so the translation hook runs only for cards that show this text.
 */
const EmptyText = () => useT()('Empty')

interface RowProps {
  item: HomeItem
  fields: readonly ListColumn[]
  place: string
  sort: BrowseSort
}

export const ItemRow = memo(function Row({ item, fields, place, sort }: RowProps) {
  const t = useT()
  const { renaming, common, onRename } = useItemProps(item)
  const picture = useThumbnailUrl(item)
  const name = item.kind === 'file' ? item.file.name : item.folder.name
  // A function of the hover state, because `DropTarget` supplies that state to its child while it
  // renders.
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
        date: sortDateOf(item, sort) ? <ItemTime item={item} sort={sort} bare /> : '–',
      }}
    />
  )
  // Only folders accept drops. A file's row is rendered without a drop target and is never
  // highlighted as one.
  return item.kind === 'folder' ? <DropTarget dest={item.folder.id}>{row}</DropTarget> : row(false)
})
