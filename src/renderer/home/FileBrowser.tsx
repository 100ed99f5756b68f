import { lazy, useEffect, useLayoutEffect, useMemo, useState } from 'react'
import { getStoreClient } from '../../store/page/index.ts'
import { ContextMenu, Spinner } from '../design/index.ts'
import type { FilesBackend } from '../files/backend.ts'
import { desktopAs } from '../files/desktop.ts'
import { onOpenShared } from '../files/shared.ts'
import { followInvitation } from './account/JoinDialog.tsx'
import { useSessionNotices } from './account/sessions.ts'
import { BrowserDialogs } from './BrowserDialogs.tsx'
import { Browser, BrowserContext, type HomeMenu, useBrowser, useBrowserState } from './browser.ts'
import { Collection } from './Collection.tsx'
import { menuState, placeMenu } from './commands.ts'
import { useWorkspaceData, type WorkspaceData } from './data.ts'
import { DropTarget } from './drops.tsx'
import { Empty } from './Empty.tsx'
import { FolderIndex } from './folders.ts'
import './home.css'
import { type HomeFilter, listItems } from './items.ts'
import { handleKey, onMenuCommand } from './keys.ts'
import { Arriving } from './later.tsx'
import { tell } from './messages.ts'
import { PlaceBar } from './PlaceBar.tsx'
import { locationKey, newFileFolder, sortOf } from './places.ts'
import { SharedFiles } from './SharedFiles.tsx'
import { Sidebar } from './Sidebar.tsx'
import { inOrder } from './selection.ts'
import { slots } from './slots.ts'
import { TopBar } from './TopBar.tsx'
import { followTabHistory } from './tab-history.ts'

interface FileBrowserProps {
  backend: FilesBackend
  /** The contents of the first location, if they were loaded before the page was rendered. */
  first?: WorkspaceData
  onReady: () => void
}

/** The home page: a sidebar with all locations, and the contents of the current location next to it. */
export function FileBrowser({ backend, first, onReady }: FileBrowserProps) {
  const [browser] = useState(() => new Browser(backend))
  // must run before the first location is loaded, because it may restore another one from the browser tab's history
  useLayoutEffect(() => followTabHistory(browser), [browser])
  useExternalRequests(browser)
  useSessionNotices(backend, tell)
  return (
    <BrowserContext value={browser}>
      <FileBrowserScreen first={first} onReady={onReady} />
      <BrowserDialogs />
      <CurrentMenu />
    </BrowserContext>
  )
}

function FileBrowserScreen({ first, onReady }: Omit<FileBrowserProps, 'backend'>) {
  const browser = useBrowser()
  const location = useBrowserState((now) => now.location)
  const filter = useBrowserState((now) => now.state.filter)
  const space = useBrowserState((now) => now.state.space)
  const returns = useBrowserState((now) => now.state.returns)
  const { workspace, onReconnect } = browser.backend
  const live = useWorkspaceData(workspace, location, onReconnect, first)
  const { data } = live

  // keep showing the previous location until the new one has been loaded or has failed to load
  const arrived = data.location !== null && locationKey(data.location) === locationKey(location)
  const waits = !arrived && !data.error
  const place = waits ? (data.location ?? location) : location
  const files = arrived || waits ? data.files : NO_FILES
  const index = useMemo(() => new FolderIndex(data.folders), [data.folders])
  const sort = useMemo(() => sortOf(place, data.prefs), [place, data.prefs])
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
  // items that left the list are no longer selected, except for a new item that the list doesn't contain yet
  useEffect(() => {
    const { selection } = browser.state
    const kept = inOrder(ids, selection.ids)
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
    if (lastSpace && lastSpace !== 'local' && isUntouched) browser.enterSpace(lastSpace)
  }, [browser, lastSpace === undefined])

  // the main process now sends requests that it has kept until the page is ready, such as a link to open
  useEffect(() => {
    if (data.ready) onReady()
  }, [data.ready, onReady])

  const Space = space === 'local' ? undefined : slots.OrganizationSpace
  if (!data.ready) return <Waiting />
  if (Space)
    return (
      <div className="home">
        <Arriving fallback={<Waiting />}>
          <Space orgId={space} teamName={data.workspace?.teamName ?? ''} prefs={data.prefs} />
        </Arriving>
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
            placeMenu(browser, event)
        }}
      >
        <TopBar />
        {place.kind === 'brands' ? (
          <Arriving fallback={<Waiting />}>
            <div className="home-brands">
              <Brands returns={returns} />
            </div>
          </Arriving>
        ) : (
          <>
            <PlaceBar
              location={place}
              index={index}
              sort={sort}
              layout={layout}
              filters={kinds}
              isEmpty={everything.length === 0}
            />
            <DropTarget dest={newFileFolder(place)} filesOnly className="home-content">
              {(over) => (
                <>
                  {place.kind === 'shared' ? (
                    <SharedFiles />
                  ) : items.length > 0 ? (
                    <Collection
                      location={place}
                      items={items}
                      layout={layout}
                      sort={sort}
                      index={index}
                      data={data}
                    />
                  ) : (
                    <Empty
                      location={place}
                      isGone={arrived && place.kind === 'folder' && index.hidden(place.folderId)}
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

export const Waiting = () => (
  <div className="home-waiting">
    <Spinner size={24} />
  </div>
)

function CurrentMenu() {
  const menu = useBrowserState(({ state }) => state.menu)
  return menu && <MenuWithFocus menu={menu} />
}

function MenuWithFocus({ menu }: { menu: HomeMenu }) {
  const browser = useBrowser()
  const [opener] = useState(() => document.activeElement as HTMLElement | null)
  return (
    <ContextMenu
      at={menu.at}
      entries={menu.entries}
      onSelect={menu.onSelect}
      onClose={() => {
        if (!browser.state.menu) return
        browser.set({ menu: null })
        // restore the focus before the command runs: a dialog that it opens returns the focus to the element that has
        // it now
        if (opener?.isConnected) opener.focus({ preventScroll: true })
      }}
    />
  )
}

/**
 * Listens for keyboard shortcuts, commands of the application's menu bar, and requests from links and other windows.
 */
function useExternalRequests(browser: Browser): void {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => handleKey(browser, event)
    window.addEventListener('keydown', onKeyDown)
    const desktop = desktopAs.home()
    const stops = [
      () => window.removeEventListener('keydown', onKeyDown),
      followInvitation(browser),
      onOpenShared((key, intent, server) => void browser.openShared(key, intent, server)),
      desktop?.home.onReveal((what) =>
        'fileKey' in what ? void browser.reveal(what.fileKey) : void browser.goToFolder(what.folderId),
      ),
      // opening a file changes Recents without an event, so reload the list when the page becomes visible again
      desktop?.home.onState(({ visible }) => visible && browser.shown.live.reload()),
      // the store handles requests in order, so after its response a name that was just entered is saved, too
      desktop?.home.onFlush(async () => void (await getStoreClient().workspace.getPrefs())),
      desktop?.menu.onCommand(({ id }) => onMenuCommand(browser, id)),
    ]
    let told = ''
    const tell = () => {
      const enabled = menuState(browser)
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
