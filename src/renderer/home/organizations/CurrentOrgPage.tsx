/*
 * Shows the page of an organisation that the file browser's location points at, and keeps the
 * previous page on screen while the next one loads. Data comes from useOrgData under the
 * location's key. pageContentsOf turns it into a title, items, an optional members list and the
 * places for new items, which the list bar, the tabs and the drop area then draw. Sort order and
 * layout come from the saved preferences, whereas the type and owner filter lives in the page view
 * and is dropped when another page arrives.
 */
import { type DragEvent, type MouseEvent, type ReactNode, useEffect, useMemo, useRef, useState } from 'react'
import { SEAT_LABEL } from '../../../shared/cloud/orgs/labels.ts'
import type { OrgFile } from '../../../shared/cloud/orgs/records.ts'
import type { BrowseSortKey } from '../../../shared/store/index.ts'
import { GuestExpiryBanner } from '../../account/gates.tsx'
import { Banner, type MenuEntry, Spinner, Tabs, useNow, useT } from '../../design/index.ts'
import { useFileBrowserState } from '../browser.ts'
import { LoadErrorMessage, NoFilterMatches } from '../EmptyLocation.tsx'
import { ListBar, SortAndLayoutControls } from '../ListBar.tsx'
import { SORT_NAMES } from '../LocationBar.tsx'
import { type HomeLocation, locationKey } from '../locations.ts'
import { guarded } from '../messages.ts'
import { importIntoFolder, ORG_DRAG } from './actions.ts'
import { type OrgView, useOrg } from './context.ts'
import { orgErrorMessage } from './errors.ts'
import { sortAndFilterFiles } from './items.ts'
import { LibrariesAndPlugins } from './LibrariesAndPlugins.tsx'
import { OrgItems } from './OrgItems.tsx'
import { type NewItemPlaces, newItemMenu, pageContentsOf, runNewItemCommand } from './page-contents.tsx'
import { loadOrgPage, type OrgPage } from './pages.ts'
import { TeamsPage } from './Teams.tsx'
import { useOrgData } from './use-org-data.ts'

type FileFilter = { type: 'all' | 'design' | 'buzz'; isOwn: boolean }

/**
 * The order here is the order in the menu. The keys also become part of the menu ids, which are
 * split at the colon, so a key must not contain one.
 */
const SORT_KEYS: readonly BrowseSortKey[] = ['last-viewed', 'last-modified', 'date-created', 'alphabetical']

/** The current page of an organisation, such as a team or a folder. */
export function CurrentOrgPage() {
  const t = useT()
  const view = useOrg()
  const { browser, orgId, info, name } = view
  const location = useFileBrowserState((now) => now.location)
  const key = locationKey(location)
  const now = useNow()
  const live = useOrgData<OrgPage>(browser.backend, key, (show, known) =>
    loadOrgPage(browser.backend.org, orgId, location, show, known),
  )
  const { reload } = live
  // When a file gets a local copy, its card can show the copy's thumbnail and star. So load the data of this page
  // again.
  useEffect(
    () =>
      browser.workspace.watch((event) => {
        // Files without a space, or in the space of another organisation, leave this page alone.
        // The effect returns what watch returns, which React calls to clean up.
        if (event.type === 'file.created' && event.file.space?.orgId === orgId) reload()
      }),
    [browser, orgId, reload],
  )
  // live.key names the page that the loaded data belongs to and can lag behind key. Going from
  // team A to folder B, key is B at once while live.key is still A: A's data stays visible, and an
  // error is not reported until it belongs to B.
  const isHere = live.key === key
  // Holds the location that goes with live.data. Passing the new location along with the old data
  // would build a page from two different places.
  const shown = useRef(location)
  if (isHere) shown.current = location
  // This return has to stay below the hooks, because React needs the same hooks to run in each
  // render, also when the user switches between the resources and another page.
  if (location.kind === 'resources') return <LibrariesAndPlugins />
  if (isHere && live.error)
    return (
      <div className="home-content">
        <LoadErrorMessage
          title={t('Couldn’t load this page')}
          body={orgErrorMessage(live.error)}
          onRetry={live.reload}
        />
      </div>
    )
  // the previous page stays visible, together with its title, until the new one has been loaded
  if (!live.data) return <LoadingSpinner />
  // Without info the first comparison is already false, so info.role is not read from a missing
  // object. Guests with a view seat do not get this banner.
  const showsSeat = info?.seat === 'view' && info.role !== 'guest'
  return (
    <>
      {info?.guestExpiresAt != null && (
        <GuestExpiryBanner className="org-banner" orgName={name} expiresAt={info.guestExpiresAt} now={now} />
      )}
      {showsSeat && (
        <Banner
          className="org-banner"
          action={{ label: t('Ask to upgrade'), onClick: () => view.ask({ kind: 'ask-upgrade' }) }}
        >
          {t('You have a {seat} seat in {org}: you can look at files and comment.', {
            seat: t(SEAT_LABEL.view),
            org: name,
          })}
        </Banner>
      )}
      <OrgPageView key={live.key} page={live.data} location={shown.current} />
    </>
  )
}

const LoadingSpinner = () => (
  <div className="home-waiting org-waiting">
    <Spinner size={24} />
  </div>
)

function OrgPageView({ page, location }: { page: OrgPage; location: HomeLocation }) {
  const t = useT()
  const view = useOrg()
  const { userId, prefs } = view
  // Filter and tab start afresh for another page, because the parent passes the key of the loaded
  // page as this component's React key. A reload of the same page keeps them.
  const [filter, setFilter] = useState<FileFilter>({ type: 'all', isOwn: false })
  const [tab, setTab] = useState<'main' | 'members'>('main')
  const layout = prefs?.browse.layout ?? 'grid'
  const sort = prefs?.browse.sort ?? 'last-viewed'
  const viewedAt = prefs?.viewedAt
  // The memo yields a function, not a list. It is a dependency of frame below, so a new function
  // in each render would rebuild the page contents each time.
  const arranged = useMemo(
    () => (files: readonly OrgFile[]) =>
      sortAndFilterFiles(files, {
        sort,
        type: filter.type,
        ownerId: filter.isOwn ? userId : null,
        viewedAt: viewedAt ?? {},
      }),
    [sort, filter, userId, viewedAt],
  )
  // The callback lets the page contents open the members tab, whose state lives here.
  const frame = useMemo(
    () => pageContentsOf(view, page, location, arranged, () => setTab('members')),
    [view, page, location, arranged],
  )
  if (page.kind === 'teams') return <TeamsPage teams={page.teams} />
  if (!frame) return null
  const { items, members, makes } = frame
  // Keeps the filter button in the bar when the filter leaves no items. Otherwise a filter that
  // matches nothing would take away the menu in which it can be changed. It also decides between
  // the message about the filter and the page's own empty state.
  const isFiltered = filter.type !== 'all' || filter.isOwn
  return (
    <>
      <ListBar title={frame.title}>
        {tab === 'main' && (items.length > 0 || isFiltered) && (
          <SortAndFilterButton sort={sort} layout={layout} filter={filter} onFilter={setFilter} />
        )}
        {frame.actions}
      </ListBar>
      {members && (
        <div className="org-tabs">
          <Tabs
            label={t('Sections')}
            value={tab}
            onChange={setTab}
            tabs={[
              { value: 'main', label: t('Files') },
              { value: 'members', label: t('Members') },
            ]}
          />
        </div>
      )}
      {tab === 'members' && members ? (
        <div className="home-content org-scroll">{members}</div>
      ) : (
        <DropAndContextMenuArea view={view} makes={makes}>
          {frame.above}
          {items.length > 0 ? (
            <OrgItems items={items} layout={layout} />
          ) : isFiltered ? (
            <NoFilterMatches onShowAll={() => setFilter({ type: 'all', isOwn: false })} />
          ) : (
            !frame.above && frame.empty
          )}
        </DropAndContextMenuArea>
      )}
    </>
  )
}

interface ContentProps {
  view: OrgView
  makes?: NewItemPlaces
  children: ReactNode
}

/**
 * A right click on one of these elements, or on something inside it, does not open the menu of the
 * empty space.
 */
const OWN_MENU = '[data-collection-item], button, input, textarea, a, [contenteditable="true"]'

/**
 * The area with a page's items. Files from outside the application can be dropped here, and the empty space between the
 * items has a context menu.
 */
function DropAndContextMenuArea({ view, makes: newItemPlaces = {}, children }: ContentProps) {
  const [isOver, setOver] = useState(false)
  const hover = (event: DragEvent) => {
    const { types } = event.dataTransfer
    // Drags that carry ORG_DRAG are items of the organisation being moved, not files from outside,
    // so they do not light up the area.
    const accepts = newItemPlaces.files !== undefined && types.includes('Files') && !types.includes(ORG_DRAG)
    // Read defaultPrevented before calling preventDefault, which sets it. If a nested element has
    // already taken the drag, the highlight here goes off.
    setOver(accepts && !event.defaultPrevented)
    // The browser refuses a drop unless dragenter and dragover are cancelled.
    if (accepts) event.preventDefault()
  }
  const openMenu = (event: MouseEvent) => {
    const entries = newItemMenu(newItemPlaces)
    if (event.defaultPrevented || entries.length === 0) return
    if ((event.target as Element).closest(OWN_MENU)) return
    event.preventDefault()
    view.browser.set({
      menu: {
        at: { x: event.clientX, y: event.clientY },
        entries,
        onSelect: (id) => runNewItemCommand(view, newItemPlaces, id),
      },
    })
  }
  return (
    <div
      className="home-content"
      onContextMenu={openMenu}
      onDragEnter={hover}
      onDragOver={hover}
      onDragLeave={(event) => {
        // This event also arrives when the pointer moves from one child to another. relatedTarget
        // is the element being entered, so the highlight stays while that is still inside. On
        // leaving the window it is null, contains returns false and the highlight goes.
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setOver(false)
      }}
      onDrop={(event) => {
        // No dragleave follows a drop, so the highlight is cleared here, even if the drop is then
        // ignored.
        setOver(false)
        if (event.defaultPrevented || !newItemPlaces.files || !event.dataTransfer.types.includes('Files'))
          return
        event.preventDefault()
        // The files are copied into an array at once, because the browser empties the event's file
        // list after the handler has returned.
        void importIntoFolder(view, [...event.dataTransfer.files], newItemPlaces.files.projectId)
      }}
    >
      {children}
      {isOver && <div className="home-dropzone" />}
    </div>
  )
}

interface SortButtonProps {
  sort: BrowseSortKey
  layout: 'grid' | 'list'
  filter: FileFilter
  onFilter: (filter: FileFilter) => void
}

function SortAndFilterButton({ sort, layout, filter, onFilter }: SortButtonProps) {
  const t = useT()
  const { browser } = useOrg()
  const entries: MenuEntry[] = [
    { header: t('Sort by') },
    ...SORT_KEYS.map((key) => ({
      id: `sort:${key}`,
      label: t(SORT_NAMES[key]),
      checked: key === sort,
      radio: true,
    })),
    '-',
    { header: t('Show') },
    ...[
      ['all', 'Everything'],
      ['design', 'Design files'],
      ['buzz', 'Social files'],
    ].map(([type, label]) => ({
      id: `type:${type}`,
      label: t(label!),
      checked: type === filter.type,
      radio: true,
    })),
    '-',
    { id: 'own:', label: t('Only my files'), checked: filter.isOwn },
  ]
  // Splits an id into group and value: “sort:alphabetical” gives “sort” and “alphabetical”, while
  // “own:” matches neither named group and toggles isOwn. A sort order is saved as a preference
  // and shown once saving has returned the new preferences; the other two change just this page's
  // filter.
  const choose = (id: string) => {
    const [what, value] = id.split(':')
    if (what === 'sort')
      void guarded(() => browser.workspace.setBrowsePrefs({ sort: value as BrowseSortKey })).then(
        (prefs) => prefs && browser.shown.live.setPrefs(prefs),
      )
    else if (what === 'type') onFilter({ ...filter, type: value as FileFilter['type'] })
    else onFilter({ ...filter, isOwn: !filter.isOwn })
  }
  return (
    <SortAndLayoutControls shown={t(SORT_NAMES[sort])} entries={entries} onSelect={choose} layout={layout} />
  )
}
