/*
 * Draws the sidebar's folder hierarchy by recursion between two components: one maps the children
 * of a parent to items, and an expanded item renders the next level with its own id as parent and
 * the depth raised by one. Which folders are expanded is kept in the shared browser state, so an
 * item reads only its own membership there. Clicking the label navigates to the folder, while the
 * chevron changes nothing but the expanded set.
 */
import { memo, useEffect, useRef } from 'react'
import type { FolderRecord } from '../../shared/store/index.ts'
import { FolderGlyph, Icon, SidebarItem, useT } from '../design/index.ts'
import { useFileBrowser, useFileBrowserState } from './browser.ts'
import { openSidebarFolderMenu } from './commands.ts'
import { DropTarget } from './drag-and-drop.tsx'
import type { FolderIndex } from './folders.ts'
import { folderItemId } from './items.ts'

interface FolderTreeProps {
  index: FolderIndex
  /** Id of the folder whose subfolders are shown, or null for the top level. */
  parent: string | null
  /** Level of the folders in the tree, starting at 1. */
  depth: number
}

/** The subfolders of a folder in the sidebar. Files and folders can be dropped onto each of them. */
export const FolderTree = memo(function FolderTree({ index, parent, depth }: FolderTreeProps) {
  return index
    .children(parent)
    .map((folder) => <FolderTreeItem key={folder.id} index={index} folder={folder} depth={depth} />)
})

function FolderTreeItem({
  index,
  folder,
  depth,
}: {
  index: FolderIndex
  folder: FolderRecord
  /**
   * Starts at 1 for the top level. The chevron sits at (depth - 1) * 16 - 1 px, so at -1 px on
   * level 1 and at 31 px on level 3.
   */
  depth: number
}) {
  const t = useT()
  const browser = useFileBrowser()
  const current = useFileBrowserState(
    ({ location }) => location.kind === 'folder' && location.folderId === folder.id,
  )
  const open = useFileBrowserState(({ state }) => state.expanded.has(folder.id))
  // Without subfolders there is no chevron, no nested list and no `aria-expanded`, even if the
  // folder's id is still in the expanded set.
  const hasFolders = index.children(folder.id).length > 0
  const row = useRef<HTMLLIElement>(null)
  // scroll to a newly created folder, which may be outside the visible part of the sidebar
  useEffect(() => {
    // Runs on mount and when the folder's id changes, not on every change of the selection. With
    // 'nearest', a row that is already visible does not move.
    if (browser.isSelected(folderItemId(folder.id))) row.current?.scrollIntoView({ block: 'nearest' })
  }, [browser, folder.id])
  const toggle = () => {
    // Changes a copy, so the set in the current state stays untouched until `set` replaces it.
    const expanded = new Set(browser.state.expanded)
    // `delete` returns false if the id was not in the set, which means the folder was closed and
    // has to be added.
    if (!expanded.delete(folder.id)) expanded.add(folder.id)
    browser.set({ expanded })
  }
  return (
    <li
      ref={row}
      role="treeitem"
      aria-level={depth}
      aria-expanded={hasFolders ? open : undefined}
      aria-selected={current}
      aria-label={folder.name}
      data-folder={folder.id}
    >
      <DropTarget dest={folder.id} className="home-branch">
        {(over) => (
          <>
            <SidebarItem
              icon={
                <span className="home-icon">
                  <FolderGlyph color={folder.color} />
                </span>
              }
              label={folder.name}
              indent={depth - 1}
              selected={current}
              dropTarget={over}
              onClick={() => browser.goToLocation({ kind: 'folder', folderId: folder.id })}
              onContextMenu={(event) => openSidebarFolderMenu(browser, event, folder)}
            />
            {hasFolders && (
              <button
                type="button"
                className="home-disclosure"
                tabIndex={-1}
                aria-label={open ? t('Collapse') : t('Expand')}
                aria-expanded={open}
                style={{ left: (depth - 1) * 16 - 1 }}
                onClick={(event) => {
                  // Keeps the click from reaching handlers on enclosing elements, so it only
                  // expands or collapses.
                  event.stopPropagation()
                  toggle()
                }}
              >
                <Icon name="16.chevron.right" />
              </button>
            )}
          </>
        )}
      </DropTarget>
      {hasFolders && open && (
        <ul role="group">
          <FolderTree index={index} parent={folder.id} depth={depth + 1} />
        </ul>
      )}
    </li>
  )
}
