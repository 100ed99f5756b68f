import { type KeyboardEvent, type MouseEvent, memo, useState } from 'react'
import type { ListedFile } from '../../shared/store/index.ts'
import {
  Avatar,
  FileKindIcon,
  IconButton,
  ScrollArea,
  SidebarHeader,
  SidebarItem,
  useT,
} from '../design/index.ts'
import { type Browser, useBrowser, useBrowserState } from './browser.ts'
import { sidebarFileMenu } from './commands.ts'
import { DropTarget } from './drops.tsx'
import { FolderTree } from './FolderTree.tsx'
import type { FolderIndex } from './folders.ts'
import { enterList } from './keys.ts'

const PLACES = [
  ['recents', '24.recent', 'Recents'],
  ['drafts', '24.file', 'Drafts'],
  ['folders', '24.view.grid', 'All folders'],
  ['starred', '24.star.outline', 'Starred'],
  ['trash', '24.trash.outline', 'Trash'],
] as const

interface SidebarProps {
  index: FolderIndex
  starredFiles: readonly ListedFile[]
  teamName: string
}

/** The places, the starred files and the folders. The arrow keys walk through all of them. */
export const Sidebar = memo(function Sidebar({ index, starredFiles, teamName }: SidebarProps) {
  const t = useT()
  const browser = useBrowser()
  const place = useBrowserState(({ location }) => location.kind)
  const [showsStarred, setShowsStarred] = useState(true)
  const [showsFolders, setShowsFolders] = useState(true)

  const spaceMenu = (event: MouseEvent) => {
    event.preventDefault()
    const box = event.currentTarget.getBoundingClientRect()
    browser.set({
      menu: {
        at:
          event.type === 'contextmenu'
            ? { x: event.clientX, y: event.clientY }
            : { x: box.left, y: box.bottom + 4 },
        entries: [{ id: 'rename', label: t('Rename') }],
        onSelect: () => browser.set({ dialog: { kind: 'rename-local-team' } }),
      },
    })
  }
  const entry = ([kind, icon, label]: (typeof PLACES)[number], over = false) => (
    <SidebarItem
      key={kind}
      icon={icon}
      label={t(label)}
      selected={place === kind}
      dropTarget={over}
      onClick={() => browser.go({ kind })}
    />
  )
  return (
    <nav
      className="home-sidebar"
      aria-label={t('Places')}
      onKeyDown={(event) => walk(browser, event)}
      // after a click of the mouse the arrow keys belong to the list
      onClick={(event) => event.detail > 0 && (document.activeElement as HTMLElement | null)?.blur()}
    >
      <button
        type="button"
        className="home-space"
        // the picture has the same name
        aria-label={teamName}
        onClick={spaceMenu}
        onContextMenu={spaceMenu}
      >
        <Avatar name={teamName} size={20} />
        <span>{teamName}</span>
      </button>
      <ScrollArea className="home-places">
        <div className="home-places-list">
          {PLACES.map((each) =>
            each[0] === 'drafts' ? (
              <DropTarget key="drafts" dest={null}>
                {(over) => entry(each, over)}
              </DropTarget>
            ) : (
              entry(each)
            ),
          )}
          {starredFiles.length > 0 && (
            <section>
              <SidebarHeader title={t('Starred')} open={showsStarred} onOpenChange={setShowsStarred} />
              {showsStarred &&
                starredFiles.map((file) => (
                  <SidebarItem
                    key={file.fileKey}
                    icon={
                      <span className="home-icon">
                        <FileKindIcon kind={file.editorType} />
                      </span>
                    }
                    label={file.name}
                    onClick={() => void browser.openFiles([file.fileKey])}
                    onContextMenu={(event) => sidebarFileMenu(browser, event, file)}
                  />
                ))}
            </section>
          )}
          <section>
            <SidebarHeader
              title={t('Folders')}
              open={showsFolders}
              onOpenChange={setShowsFolders}
              action={
                <IconButton
                  icon="24.plus.small"
                  label={t('New folder')}
                  tone="secondary"
                  onClick={() => browser.set({ dialog: { kind: 'new-folder', parentId: null } })}
                />
              }
            />
            {showsFolders && (
              <ul role="tree" aria-label={t('Folders')} className="home-tree">
                <FolderTree index={index} parent={null} depth={1} />
              </ul>
            )}
          </section>
        </div>
      </ScrollArea>
    </nav>
  )
})

/** Up and down through the entries; right and left open and close a folder of the tree, then lead to the list. */
function walk(browser: Browser, event: KeyboardEvent<HTMLElement>): void {
  const focused = event.target as HTMLElement
  const entries = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-ds="SidebarItem"]')]
  const at = entries.indexOf(focused)
  if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
    const down = event.key === 'ArrowDown'
    const isBelow = (entry: Element) =>
      (focused.compareDocumentPosition(entry) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0
    // from a heading or a button to the nearest entry
    const below = entries.findIndex(isBelow)
    const next = at >= 0 ? at + (down ? 1 : -1) : (below < 0 ? entries.length : below) - (down ? 0 : 1)
    entries[Math.max(0, Math.min(next, entries.length - 1))]?.focus()
  } else if (event.key === 'ArrowRight' || event.key === 'ArrowLeft') {
    const branch = focused.closest('[role="treeitem"]')
    const disclosure = branch?.querySelector<HTMLElement>(':scope > .home-branch > .home-disclosure')
    const isOpen = disclosure?.getAttribute('aria-expanded') === 'true'
    if (disclosure && isOpen !== (event.key === 'ArrowRight')) disclosure.click()
    else if (event.key === 'ArrowRight') enterList(browser)
    else
      branch?.parentElement
        ?.closest('[role="treeitem"]')
        ?.querySelector<HTMLElement>('[data-ds="SidebarItem"]')
        ?.focus()
  } else return
  event.preventDefault()
}
