/** Drag and drop: moves items into folders, and imports files that are dropped from outside the application. */
import { type DragEvent, type ReactNode, useState } from 'react'
import { tp } from '../../shared/i18n/index.ts'
import { type FileBrowserModel, useFileBrowser } from './browser.ts'
import { moveItems } from './commands.ts'
import { importFigFiles } from './import-files.ts'
import { type HomeItem, targetsOfItemIds } from './items.ts'
import { filterDroppableItems } from './moves.ts'

const DRAG_TYPE = 'application/x-mirelo-items'

const carriesItems = (event: DragEvent) => event.dataTransfer.types.includes(DRAG_TYPE)
const carriesFiles = (event: DragEvent) => event.dataTransfer.types.includes('Files')

/** Starts dragging an item. If it is selected, the whole selection is dragged. */
export function startItemDrag(browser: FileBrowserModel, event: DragEvent, item: HomeItem): void {
  // items in Trash can't be dragged: moving them to another folder wouldn't restore them
  if (browser.shown.location.kind === 'trash') return event.preventDefault()
  const ids = browser.isSelected(item.id) ? browser.state.selection.ids : [item.id]
  event.dataTransfer.setData(DRAG_TYPE, JSON.stringify(ids))
  event.dataTransfer.effectAllowed = 'move'
  const label = document.createElement('div')
  label.className = 'home-drag'
  label.textContent =
    ids.length > 1
      ? tp(ids.length, '1 item', '{n} items')
      : item.kind === 'file'
        ? item.file.name
        : item.folder.name
  document.body.append(label)
  event.dataTransfer.setDragImage(label, -12, -8)
  // the browser copies the label's appearance at the end of this task, so remove the label after that
  setTimeout(() => label.remove())
}

async function handleDrop(
  browser: FileBrowserModel,
  event: DragEvent,
  destinationFolderId: string | null,
): Promise<void> {
  if (!carriesItems(event))
    return importFigFiles(browser.backend.importFigBytes, [...event.dataTransfer.files], destinationFolderId)
  let ids: unknown
  try {
    ids = JSON.parse(event.dataTransfer.getData(DRAG_TYPE))
  } catch {
    return
  }
  if (!Array.isArray(ids) || !ids.every((id) => typeof id === 'string')) return
  await moveItems(
    browser,
    filterDroppableItems(targetsOfItemIds(ids), destinationFolderId, browser.shown.index),
    destinationFolderId,
  )
}

interface DropTargetProps {
  /** Id of the folder that receives the dropped items, or null for Drafts. */
  dest: string | null
  /**
   * Accepts only files from outside the application. This is set for the current list: items that are dragged from it
   * are already there.
   */
  filesOnly?: boolean
  className?: string
  children: (over: boolean) => ReactNode
}

export function DropTarget({ dest: folderId, filesOnly = false, className, children }: DropTargetProps) {
  const browser = useFileBrowser()
  const [over, setOver] = useState(false)
  const accepts = (event: DragEvent) => {
    const { index, location } = browser.shown
    const inTrash =
      folderId === null ? filesOnly && location.kind === 'trash' : index.isTrashedOrMissing(folderId)
    return !inTrash && (carriesFiles(event) || (!filesOnly && carriesItems(event)))
  }
  const hover = (event: DragEvent) => {
    if (event.defaultPrevented || !accepts(event)) return setOver(false)
    event.preventDefault()
    event.dataTransfer.dropEffect = carriesFiles(event) ? 'copy' : 'move'
    setOver(true)
  }
  return (
    <div
      className={className ?? 'home-drop'}
      onDragEnter={hover}
      onDragOver={hover}
      onDragLeave={(event) => {
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setOver(false)
      }}
      onDrop={(event) => {
        setOver(false)
        if (event.defaultPrevented || !accepts(event)) return
        event.preventDefault()
        void handleDrop(browser, event, folderId)
      }}
    >
      {children(over)}
    </div>
  )
}
