import { lazy, useEffect, useLayoutEffect, useMemo, useState } from 'react'
import { getStoreClient } from '../../store/page/index.ts'
import { ContextMenu, Spinner } from '../design/index.ts'
import type { FilesBackend } from '../files/backend.ts'
import { bridgeFor } from '../files/desktop.ts'
import { onSharedFileLink } from '../files/open-shared-file.ts'
import { openInvitationFromPageUrl } from './account/JoinOrgDialog.tsx'
import { useSessionNotices } from './account/session-notices.ts'
import {
  FileBrowserContext,
  FileBrowserModel,
  type HomeMenu,
  useFileBrowser,
  useFileBrowserState,
} from './browser.ts'
import { enabledMenuCommands, openEmptySpaceMenu } from './commands.ts'
import { DropTarget } from './drag-and-drop.tsx'
import { EmptyLocationMessage } from './EmptyLocation.tsx'
import { FileAndFolderList } from './FileAndFolderList.tsx'
import { FileBrowserDialogs } from './FileBrowserDialogs.tsx'
import { FolderIndex } from './folders.ts'
import { useWorkspaceData, type WorkspaceData } from './workspace-data.ts'
import './home.css'
import { type HomeFilter, listItems } from './items.ts'
import { LocationBar } from './LocationBar.tsx'
import { LazyPage } from './lazy.tsx'
import { folderForNewFiles, locationKey, savedOrDefaultSort } from './locations.ts'
import { showMessage } from './messages.ts'
import { SharedFiles } from './SharedFiles.tsx'
import { Sidebar } from './Sidebar.tsx'
import { sortInListOrder } from './selection.ts'
import { handleFileListKey, handleMenuCommand } from './shortcuts.ts'
import { homeSlots } from './slots.ts'
import { TopBar } from './TopBar.tsx'
import { syncWithBrowserHistory } from './tab-history.ts'

interface FileBrowserProps {
  backend: FilesBackend
  /** The contents of the first location, if they were loaded before the page was rendered. */
  first?: WorkspaceData
  onReady: () => void
}

/** The home page: a sidebar with all locations, and the contents of the current location next to it. */
export function FileBrowser({ backend, first, onReady }: FileBrowserProps) {
  const [browser] = useState(() => new FileBrowserModel(backend))
  // must run before the first location is loaded, because it may restore another one from the browser tab's history
  useLayoutEffect(() => syncWithBrowserHistory(browser), [browser])
  useKeyboardAndDesktopEvents(browser)
  useSessionNotices(backend, showMessage)
  return (
    <FileBrowserContext value={browser}>
      <FileBrowserScreen first={first} onReady={onReady} />
      <FileBrowserDialogs />
      <CurrentMenu />
    </FileBrowserContext>
  )
}

function FileBrowserScreen({ first, onReady }: Omit<FileBrowserProps, 'backend'>) {
  const browser = useFileBrowser()
  const location = useFileBrowserState((now) => now.location)
  const filter = useFileBrowserState((now) => now.state.filter)
  const space = useFileBrowserState((now) => now.state.space)
  const returns = useFileBrowserState((now) => now.state.returns)
  const { workspace, onReconnect } = browser.backend
  const live = useWorkspaceData(workspace, location, onReconnect, first)
  const { data } = live

  // show the previous location until the new one has been loaded or has failed to load
  const arrived = data.location !== null && locationKey(data.location) === locationKey(location)
  const waits = !arrived && !data.error
  const place = waits ? (data.location ?? location) : location
  const files = arrived || waits ? data.files : NO_FILES
  const index = useMemo(() => new FolderIndex(data.folders), [data.folders])
  const sort = useMemo(() => savedOrDefaultSort(place, data.prefs), [place, data.prefs])
  const layout = data.prefs?.browse.layout ?? 'grid'

  const listing = useMemo(
    () => ({
      location: place,
      folders: index,
      files,
      counts: data.counts,
      starredFolders: data.prefs?.starred.folders,
      sort: sort.key,
      order: sort.order,
    }),
    [place, index, files, data.counts, data.prefs, sort],
  )
  // while an organisation is shown, the list of local files is empty, so that shortcuts can't act on hidden files
  const everything = useMemo(() => (space === 'local' ? listItems(listing) : []), [space, listing])
  const items = useMemo(
    () => (filter === 'all' || space !== 'local' ? everything : listItems({ ...listing, filter })),
    [everything, space, listing, filter],
  )
  const kinds = useMemo(() => {
    const found = new Set(everything.map(itemKindOf))
    return (['all', 'folders', 'design', 'social'] as const).filter(
      (kind) => kind === 'all' || found.has(kind),
    )
  }, [everything])
  const ids = useMemo(() => items.map(({ id }) => id), [items])

  useLayoutEffect(() => {
    Object.assign(browser.shown, { location: place, live, index, items, ids, sort, layout })
  })
  // deselect items that are no longer in the list, except for a new item that the list doesn't contain yet
  useEffect(() => {
    const { selection } = browser.state
    const kept = sortInListOrder(ids, selection.ids)
    if (
      kept.length < selection.ids.length &&
      arrived &&
      data.loadedAt > browser.selectedAt + NEW_ITEM_DELAY_MS
    )
      browser.set({ selection: { ids: kept, anchor: kept[0] ?? null } })
  }, [browser, ids, arrived, data.loadedAt])

  // start with the space that was shown last: the user's own files or an organisation
  const lastSpace = data.prefs?.browse.space
  useEffect(() => {
    const isUntouched = browser.state.space === 'local' && browser.state.history.length === 1
    if (lastSpace && lastSpace !== 'local' && isUntouched) browser.replaceSpace(lastSpace)
  }, [browser, lastSpace === undefined])

  // The page is ready. The main process now sends requests that have been waiting for it, such as a link to open.
  useEffect(() => {
    if (data.ready) onReady()
  }, [data.ready, onReady])

  const Space = space === 'local' ? undefined : homeSlots.OrganizationSpace
  if (!data.ready) return <LoadingSpinner />
  if (Space)
    return (
      <div className="home">
        <LazyPage fallback={<LoadingSpinner />}>
          <Space orgId={space} teamName={data.workspace?.teamName ?? ''} prefs={data.prefs} />
        </LazyPage>
      </div>
    )
  return (
    <div className="home">
      <Sidebar index={index} starredFiles={data.starredFiles} teamName={data.workspace?.teamName ?? ''} />
      <main
        className="home-main"
        onContextMenu={(event) => {
          const target = event.target as Element
          if (target.closest('.home-content') && !target.closest('[data-collection-item], button'))
            openEmptySpaceMenu(browser, event)
        }}
      >
        <TopBar />
        {place.kind === 'brands' ? (
          <LazyPage fallback={<LoadingSpinner />}>
            <div className="home-brands">
              <Brands returns={returns} />
            </div>
          </LazyPage>
        ) : (
          <>
            <LocationBar
              location={place}
              index={index}
              sort={sort}
              layout={layout}
              filters={kinds}
              isEmpty={everything.length === 0}
            />
            <DropTarget dest={folderForNewFiles(place)} filesOnly className="home-content">
              {(over) => (
                <>
                  {place.kind === 'shared' ? (
                    <SharedFiles />
                  ) : items.length > 0 ? (
                    <FileAndFolderList
                      location={place}
                      items={items}
                      layout={layout}
                      sort={sort}
                      index={index}
                      data={data}
                    />
                  ) : (
                    <EmptyLocationMessage
                      location={place}
                      isGone={arrived && place.kind === 'folder' && index.isTrashedOrMissing(place.folderId)}
                      error={data.error}
                      filtered={everything.length > 0}
                      onRetry={live.reload}
                    />
                  )}
                  {over && <div className="home-dropzone" />}
                </>
              )}
            </DropTarget>
          </>
        )}
      </main>
    </div>
  )
}

const Brands = lazy(() =>
  import('../brands/BrandsView.tsx').then(({ BrandsView }) => ({ default: BrandsView })),
)
const NO_FILES: never[] = []
/** How long a new item may take to appear in the list, in ms. It stays selected during this time. */
const NEW_ITEM_DELAY_MS = 1000

const itemKindOf = (item: ReturnType<typeof listItems>[number]): HomeFilter =>
  item.kind === 'folder' ? 'folders' : item.file.editorType === 'buzz' ? 'social' : 'design'

export const LoadingSpinner = () => (
  <div className="home-waiting">
    <Spinner size={24} />
  </div>
)

function CurrentMenu() {
  const menu = useFileBrowserState(({ state }) => state.menu)
  return menu && <FocusRestoringMenu menu={menu} />
}

function FocusRestoringMenu({ menu }: { menu: HomeMenu }) {
  const browser = useFileBrowser()
  const [opener] = useState(() => document.activeElement as HTMLElement | null)
  return (
    <ContextMenu
      at={menu.at}
      entries={menu.entries}
      onSelect={menu.onSelect}
      onClose={() => {
        if (!browser.state.menu) return
        browser.set({ menu: null })
        // Restore the focus before the command runs. If the command opens a dialog, the dialog will return the focus to
        // this element when it closes.
        if (opener?.isConnected) opener.focus({ preventScroll: true })
      }}
    />
  )
}

/**
 * Listens for keyboard shortcuts, commands of the application's menu bar, and requests from links and other windows.
 */
function useKeyboardAndDesktopEvents(browser: FileBrowserModel): void {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => handleFileListKey(browser, event)
    window.addEventListener('keydown', onKeyDown)
    const desktop = bridgeFor.home()
    const stops = [
      () => window.removeEventListener('keydown', onKeyDown),
      openInvitationFromPageUrl(browser),
      onSharedFileLink((key, intent, server) => void browser.openSharedFileByKey(key, intent, server)),
      desktop?.home.onReveal((what) =>
        'fileKey' in what ? void browser.revealFile(what.fileKey) : void browser.goToFolder(what.folderId),
      ),
      // opening a file changes Recents without an event, so reload the list when the page becomes visible again
      desktop?.home.onState(({ visible }) => visible && browser.shown.live.reload()),
      // Wait for any response of the store. It handles requests in order, so a name that the user has just entered is
      // saved by then.
      desktop?.home.onFlush(async () => void (await getStoreClient().workspace.getPrefs())),
      desktop?.menu.onCommand(({ id }) => handleMenuCommand(browser, id)),
    ]
    let told = ''
    const tell = () => {
      const enabled = enabledMenuCommands(browser)
      if (JSON.stringify(enabled) === told) return
      told = JSON.stringify(enabled)
      desktop?.menu.setState({ enabled })
    }
    if (desktop) {
      tell()
      stops.push(browser.subscribe(tell))
    }
    return () => {
      for (const stop of stops) stop?.()
    }
  }, [browser])
}
