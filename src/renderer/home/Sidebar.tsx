/*
 * Renders the navigation of the home page: a menu for the space, the fixed places, the starred
 * files and the folder tree. The model from `useFileBrowser` connects it with the rest of the
 * page: clicks call its methods or set a dialog on it, and the current location comes back through
 * `useFileBrowserState` to highlight a place. The starred files and the folder index arrive as
 * props, while the open or closed state of their two sections is kept here.
 */
import { memo, useState } from 'react'
import type { ListedFile } from '../../shared/store/index.ts'
import { useAccount } from '../account/use-account.ts'
import { isBrandLibraryAvailable } from '../brands/brands-repository.ts'
import {
  FileKindIcon,
  IconButton,
  ScrollArea,
  SidebarItem,
  SidebarSectionHeader,
  useT,
} from '../design/index.ts'
import { useFileBrowser, useFileBrowserState } from './browser.ts'
import { openSidebarFileMenu } from './commands.ts'
import { DropTarget } from './drag-and-drop.tsx'
import { FolderTree } from './FolderTree.tsx'
import type { FolderIndex } from './folders.ts'
import { SpaceMenuButton } from './organizations/SpaceMenuButton.tsx'
import { focusFileList } from './shortcuts.ts'
import { handleSidebarArrowKey } from './sidebar-keys.ts'

/**
 * Each row holds the location's kind, its icon and its English label, which goes through `t` when
 * it is rendered. The order here is the order on the screen. `as const` keeps the kinds as literal
 * types, so that `goToLocation` gets a specific kind and not just any string.
 */
const LOCATIONS = [
  ['recents', '24.recent', 'Recents'],
  ['drafts', '24.file', 'Drafts'],
  ['shared', '24.people', 'Shared'],
  ['folders', '24.view.grid', 'All folders'],
  ['starred', '24.star.outline', 'Starred'],
  ['brands', '24.palette', 'Brands'],
  ['trash', '24.trash.outline', 'Trash'],
] as const

interface SidebarProps {
  index: FolderIndex
  starredFiles: readonly ListedFile[]
  teamName: string
}

/** The sidebar with all locations, starred files and folders. The arrow keys move through all its entries. */
export const Sidebar = memo(function Sidebar({ index, starredFiles, teamName }: SidebarProps) {
  const t = useT()
  const browser = useFileBrowser()
  // Selects just the kind, so a place is highlighted by kind alone. At a location such as `{ kind:
  // 'team', teamId }` no row is selected, because `LOCATIONS` has no such kind.
  const place = useFileBrowserState(({ location }) => location.kind)
  // False while the account state or its user is missing, which leaves out the Shared row.
  const signedIn = Boolean(useAccount().state?.user)
  const [showsStarred, setShowsStarred] = useState(true)
  const [showsFolders, setShowsFolders] = useState(true)

  // `over` becomes true only through the `DropTarget` around Drafts; the other rows are rendered
  // without it and keep the default.
  const entry = ([kind, icon, label]: (typeof LOCATIONS)[number], over = false) => (
    <SidebarItem
      key={kind}
      icon={icon}
      label={t(label)}
      selected={place === kind}
      dropTarget={over}
      onClick={() => browser.goToLocation({ kind })}
    />
  )
  return (
    <nav
      className="home-sidebar"
      aria-label={t('Places')}
      onKeyDown={(event) => handleSidebarArrowKey(event, () => focusFileList(browser))}
      // After a mouse click, remove the focus from the sidebar, so that the arrow keys move through the file list. A
      // dialog that was opened by a button in the sidebar keeps the focus.
      onClick={({ detail, currentTarget, target }) => {
        // A click made with the keyboard has a `detail` of 0, so keyboard users keep their place
        // in the sidebar. React also passes on clicks from portals rendered by its children, whose
        // elements lie outside this `nav` in the DOM; `contains` leaves those alone.
        if (detail > 0 && currentTarget.contains(target as Node))
          (document.activeElement as HTMLElement | null)?.blur()
      }}
    >
      <SpaceMenuButton
        teamName={teamName}
        more={{
          entries: [{ id: 'rename', label: t('Rename') }],
          onSelect: () => browser.set({ dialog: { kind: 'rename-local-team' } }),
        }}
      />
      <ScrollArea className="home-places">
        <div className="home-places-list">
          {LOCATIONS.filter(([kind]) =>
            kind === 'shared' ? signedIn : kind !== 'brands' || isBrandLibraryAvailable(),
          ).map((each) =>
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
              <SidebarSectionHeader title={t('Starred')} open={showsStarred} onOpenChange={setShowsStarred} />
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
                    onContextMenu={(event) => openSidebarFileMenu(browser, event, file)}
                  />
                ))}
            </section>
          )}
          <section>
            <SidebarSectionHeader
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
