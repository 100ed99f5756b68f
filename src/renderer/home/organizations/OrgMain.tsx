/*
 * Loads the place that the file browser points at inside an organisation and draws it with its
 * banners, title bar and items. OrgMain turns the location into a key, loads a page for it and
 * hands the result to Page, which gets a Frame from frameOf: title, items, empty state, buttons,
 * members and drop target. frameOf, teamFrame and folderFrame call no hooks, so Page can run them
 * inside a memo. Layout and sort order come from stored preferences, while the filter and the open
 * tab are state of Page and are lost with it. The frames also decide which actions a user is
 * offered, from the organisation role and the team or folder.
 */
import { type DragEvent, type ReactNode, useLayoutEffect, useMemo, useRef, useState } from 'react'
import type { OrgFile, OrgTeam } from '../../../shared/cloud/orgs/records.ts'
import { SEAT_LABEL } from '../../../shared/cloud/orgs/words.ts'
import { t } from '../../../shared/i18n/index.ts'
import type { BrowseSortKey, OrgProject } from '../../../shared/store/index.ts'
import { GuestExpiryBanner } from '../../account/gates.tsx'
import { pickFiles } from '../../boot/pick-files.ts'
import {
  Banner,
  Breadcrumb,
  Button,
  EmptyState,
  FolderGlyph,
  Icon,
  type IconName,
  MenuButton,
  type MenuEntry,
  SegmentedControl,
  Spinner,
  Tabs,
  useNow,
  useT,
} from '../../design/index.ts'
import { desktopAs } from '../../files/desktop.ts'
import { useBrowserState } from '../browser.ts'
import { guarded } from '../messages.ts'
import { type HomeLocation, locationKey, locationTitle } from '../places.ts'
import { importInto, newOrgFile, ORG_DRAG } from './actions.ts'
import { type OrgView, useOrg } from './context.ts'
import { orgErrorText } from './errors.ts'
import { arrange, fileItem, folderItem, mayChangeFolder, type OrgItem } from './items.ts'
import { useOrgData } from './live.ts'
import { FolderMembers, JoinButton, TeamMembers } from './Members.tsx'
import { OrgItems } from './OrgItems.tsx'
import { loadOrgPage, type OrgPage, worksIn } from './pages.ts'
import { TeamIcon } from './TeamIcon.tsx'
import { Teams } from './Teams.tsx'

/**
 * Picks the one member of the OrgPage union with this kind, so that teamFrame and folderFrame can
 * read its fields without checking the kind again.
 */
type Shown<Kind extends OrgPage['kind']> = Extract<OrgPage, { kind: Kind }>
/**
 * Both parts apply together: type 'design' with isOwn set leaves only the user's own design files.
 */
type FileFilter = { type: 'all' | 'design' | 'buzz'; isOwn: boolean }

/**
 * The menu lists the sort orders in the order written here. The labels are English texts that go
 * through t when they are shown, and the Record type demands a label for every sort key.
 */
const SORTS: Record<BrowseSortKey, string> = {
  'last-viewed': 'Last viewed',
  'last-modified': 'Last modified',
  'date-created': 'Date created',
  alphabetical: 'Name',
}

/** The current place of an organisation. */
export function OrgMain() {
  const t = useT()
  const view = useOrg()
  const { browser, orgId, info, name } = view
  const location = useBrowserState((now) => now.location)
  const key = locationKey(location)
  const now = useNow()
  const live = useOrgData(browser.backend, key, () => loadOrgPage(browser.backend.org, orgId, location))
  // While the next place loads, live can still hold the result of the last one. An error therefore
  // counts only if the keys match; otherwise a failure at the last place would be shown for the
  // new one.
  const isHere = live.key === key
  if (isHere && live.error) return <Failed error={live.error} onRetry={live.reload} />
  // the last place stays until the next one is there
  if (!live.data) return <Waiting />
  // Stays false until info has loaded, so the banner doesn't flash up for people with another
  // seat. Guests are left out even if their seat is 'view'.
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
      <Page key={live.key} page={live.data} location={location} />
    </>
  )
}

const Waiting = () => (
  <div className="home-waiting org-waiting">
    <Spinner size={24} />
  </div>
)

function Failed({ error, onRetry }: { error: unknown; onRetry: () => void }) {
  const t = useT()
  return (
    <div className="home-content">
      <EmptyState
        size="page"
        icon="24.file"
        title={t('Couldn’t load this page')}
        body={orgErrorText(error)}
        action={{ label: t('Try again'), onClick: onRetry }}
      />
    </div>
  )
}

/** What a page shows beside its items. */
interface Frame {
  /**
   * Bar wraps a plain string in an h1. Any other node is put in as it is and has to bring its own
   * heading, as the team and folder titles do.
   */
  title: ReactNode
  items: OrgItem[]
  /**
   * Shown only if there are no items and no filter is set. With a filter, Page shows its own
   * message with a way to reset it.
   */
  empty: ReactNode
  /** Buttons at the end of the bar. */
  actions?: ReactNode
  /**
   * If set, the page gets the tabs "Files" and "Members"; without it there are no tabs.
   */
  members?: ReactNode
  /** Where files that are dropped on the page go; undefined for nowhere. */
  takes?: string | null
}

/**
 * Draws one loaded page. OrgMain gives it the key of the loaded place, so filter and tab start
 * afresh at another place but survive a reload of the same one.
 */
function Page({ page, location }: { page: OrgPage; location: HomeLocation }) {
  const t = useT()
  const view = useOrg()
  const { browser, userId, prefs } = view
  const [filter, setFilter] = useState<FileFilter>({ type: 'all', isOwn: false })
  const [tab, setTab] = useState<'main' | 'members'>('main')
  const layout = prefs?.browse.layout ?? 'grid'
  const sort = prefs?.browse.sort ?? 'last-viewed'
  // Stays undefined without preferences. The fallback object is made inside the callback below,
  // because a new object on each render would change the dependencies and defeat the memo.
  const viewedAt = prefs?.viewedAt
  // Memoizes a function, not a list, since the frames apply it to different sets of files. It gets
  // a new identity when the sort order or filter changes, and that makes the frame below be built
  // again.
  const arranged = useMemo(
    () => (files: readonly OrgFile[]) =>
      arrange(files, {
        sort,
        type: filter.type,
        ownerId: filter.isOwn ? userId : null,
        viewedAt: viewedAt ?? {},
      }),
    [sort, filter, userId, viewedAt],
  )
  // Has to stand before the early returns, because hooks must run in the same order on every
  // render. For the 'teams' page it gives null, which is never used, as that page is drawn by
  // Teams.
  const frame = useMemo(() => frameOf(view, page, location, arranged), [view, page, location, arranged])
  if (page.kind === 'teams') return <Teams teams={page.teams} />
  if (!frame) return null
  const { items, members, takes } = frame
  // Keeps the sort button in the bar when the filter hides everything. For example, a folder with
  // three design files and the filter 'buzz' has no items left, but the user still needs the menu
  // to undo the filter. Subfolders stay visible, as the filter is applied to files only.
  const isFiltered = filter.type !== 'all' || filter.isOwn
  return (
    <>
      <Bar
        title={frame.title}
        tabs={
          members && (
            <Tabs
              label={t('Sections')}
              value={tab}
              onChange={setTab}
              tabs={[
                { value: 'main', label: t('Files') },
                { value: 'members', label: t('Members') },
              ]}
            />
          )
        }
      >
        {tab === 'main' && (items.length > 0 || isFiltered) && (
          <>
            <SortButton sort={sort} filter={filter} onFilter={setFilter} />
            <SegmentedControl
              label={t('Layout')}
              value={layout}
              onChange={(next) => void browser.setLayout(next)}
              options={[
                { value: 'grid', icon: '24.view.grid', tooltip: t('Grid') },
                { value: 'list', icon: '24.view.list', tooltip: t('List') },
              ]}
            />
          </>
        )}
        {frame.actions}
      </Bar>
      {tab === 'members' && members ? (
        <div className="home-content org-scroll">{members}</div>
      ) : (
        <Content view={view} takes={takes}>
          {items.length > 0 ? (
            <OrgItems items={items} layout={layout} />
          ) : isFiltered ? (
            <EmptyState
              size="page"
              icon="24.filter"
              title={t('Nothing of this kind here')}
              action={{
                label: t('Show everything'),
                // Resets both parts, because either the type or "Only my files" may have emptied
                // the list.
                onClick: () => setFilter({ type: 'all', isOwn: false }),
              }}
            />
          ) : (
            frame.empty
          )}
        </Content>
      )}
    </>
  )
}

/** The items, over which files of the system can be dropped. */
function Content({ view, takes, children }: { view: OrgView; takes?: string | null; children: ReactNode }) {
  // Whether the drop zone is drawn over the items. It is set by hover and cleared when the drag
  // leaves the area or ends in a drop.
  const [isOver, setOver] = useState(false)
  // Serves dragenter and dragover, where the browser reveals the types of the dragged data but not
  // yet the files. Drags that carry ORG_DRAG are not taken as files of the system. An event that
  // an element inside has already accepted shows no drop zone for the whole page. The call to
  // preventDefault comes after that check, as it would make defaultPrevented true; without it the
  // browser would refuse the drop.
  const hover = (event: DragEvent) => {
    const { types } = event.dataTransfer
    const accepts = takes !== undefined && types.includes('Files') && !types.includes(ORG_DRAG)
    setOver(accepts && !event.defaultPrevented)
    if (accepts) event.preventDefault()
  }
  return (
    <div
      className="home-content"
      onDragEnter={hover}
      onDragOver={hover}
      onDragLeave={(event) => {
        // dragleave also bubbles up when the pointer moves between children, so the zone goes only
        // if the pointer has really left this element. When it leaves the window, relatedTarget is
        // null, contains(null) is false and the zone is cleared.
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setOver(false)
      }}
      onDrop={(event) => {
        // Comes before the checks, so that the drop zone also disappears when something inside has
        // handled the drop.
        setOver(false)
        // Compares takes with undefined and not by truthiness, because null is a valid target: it
        // stands for no folder, as on the drafts page.
        if (event.defaultPrevented || takes === undefined || !event.dataTransfer.types.includes('Files'))
          return
        // Keeps the browser from opening the dropped file in place of the app. The files are
        // copied into an array while the event is still being handled, since the browser empties
        // the transfer afterwards.
        event.preventDefault()
        void importInto(view, [...event.dataTransfer.files], takes)
      }}
    >
      {children}
      {isOver && <div className="home-dropzone" />}
    </div>
  )
}

interface BarProps {
  title: ReactNode
  tabs?: ReactNode
  children?: ReactNode
}

/** With less room than this, in px, the buttons beside the name lose their words. */
const NARROW = 760
/**
 * Lies below NARROW, so a tight bar is always narrow too. At 600 px only data-narrow is set, at
 * 400 px both are, and at exactly 760 px neither is.
 */
const TIGHT = 480

/**
 * Measures its own width and not that of the window, and leaves the result as attributes on the
 * element. Resizing thus causes no React render.
 */
export function Bar({ title, tabs, children }: BarProps) {
  const bar = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const element = bar.current
    if (!element) return
    const measure = () => {
      element.toggleAttribute('data-narrow', element.clientWidth < NARROW)
      element.toggleAttribute('data-tight', element.clientWidth < TIGHT)
    }
    // Measures once before the browser paints, so the bar doesn't first appear with its wide
    // buttons and then jump.
    measure()
    const sizes = new ResizeObserver(measure)
    sizes.observe(element)
    return () => sizes.disconnect()
  }, [])
  return (
    <>
      <div ref={bar} className="home-placebar">
        {typeof title === 'string' ? <h1 className="home-title">{title}</h1> : title}
        {children}
      </div>
      {tabs && <div className="org-tabs">{tabs}</div>}
    </>
  )
}

interface SortButtonProps {
  sort: BrowseSortKey
  filter: FileFilter
  onFilter: (filter: FileFilter) => void
}

/**
 * Offers sorting and filtering in one menu, though they are kept differently: the sort order is
 * saved as a preference, while the filter is handed back to Page through onFilter.
 */
function SortButton({ sort, filter, onFilter }: SortButtonProps) {
  const t = useT()
  const { browser } = useOrg()
  const entries: MenuEntry[] = [
    { header: t('Sort by') },
    ...Object.entries(SORTS).map(([key, label]) => ({
      id: `sort:${key}`,
      label: t(label),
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
  // Ids have the form "group:value": 'sort:alphabetical' splits into 'sort' and 'alphabetical'.
  // The last branch takes whatever is neither sort nor type, so a new group needs its own branch
  // before it. A new sort order shows once the saved preferences come back; if no preferences come
  // back, the old order stays.
  const choose = (id: string) => {
    const [what, value] = id.split(':')
    if (what === 'sort')
      void guarded(() => browser.workspace.setBrowsePrefs({ sort: value as BrowseSortKey })).then(
        (prefs) => prefs && browser.shown.live.setPrefs(prefs),
      )
    else if (what === 'type') onFilter({ ...filter, type: value as FileFilter['type'] })
    else onFilter({ ...filter, isOwn: !filter.isOwn })
  }
  const shown = t(SORTS[sort])
  return (
    <MenuButton
      label={`${shown}, ${t('Sort and filter')}`}
      tooltip={t('Sort and filter')}
      entries={entries}
      onSelect={choose}
      align="end"
      className="home-sort"
    >
      <Icon name="24.sort" className="home-if-narrow" />
      <span className="home-if-wide">{shown}</span>
      <Icon name="16.chevron.down" className="home-if-wide" />
    </MenuButton>
  )
}

/**
 * A button that shows its label when there is room and its icon when there isn't. The label is
 * also given as aria-label and tooltip, so the button keeps its name without the visible text.
 */
const Secondary = ({ icon, label, onClick }: { icon: IconName; label: string; onClick: () => void }) => (
  <Button size="large" aria-label={label} tooltip={label} onClick={onClick}>
    <Icon name={icon} className="home-if-narrow" />
    <span className="home-if-wide">{label}</span>
  </Button>
)

/** Buttons of places that files can be made in. */
function FileButtons({ projectId }: { projectId: string | null }) {
  const t = useT()
  const view = useOrg()
  // Uses the projectId from the render in which the button was clicked, so going elsewhere while
  // the file picker is open doesn't change the target.
  const pick = async () => importInto(view, await pickFiles('.fig', true), projectId)
  return (
    <>
      <Secondary icon="24.upload" label={t('Import')} onClick={() => void pick()} />
      <Button
        size="large"
        variant="primary"
        icon="24.plus.small"
        aria-label={t('New design file')}
        onClick={() => void newOrgFile(view, projectId)}
      >
        <span className="home-unless-tight">{t('New design file')}</span>
      </Button>
    </>
  )
}

/**
 * A plain function and not a component, so it uses the imported t instead of the useT hook.
 * Callers pass English texts and must not translate them first.
 */
const empty = (icon: IconName, title: string, body?: string) => (
  <EmptyState size="page" icon={icon} title={t(title)} body={body && t(body)} />
)

/**
 * Sorts and filters files by the current settings of Page. Folders never go through it, which is
 * why they stand before the files and ignore the filter.
 */
type Arrange = (files: readonly OrgFile[]) => OrgFile[]
/**
 * Keeps what is not in the trash. Inside OrgMain, the same name means the loaded page instead.
 */
const live = <T extends { trashedAt: number | null }>(list: readonly T[]) =>
  list.filter(({ trashedAt }) => trashedAt === null)

/**
 * Chooses title, items and actions by the kind of page. Kinds without a case give null, and Page
 * then draws nothing, apart from 'teams', which it handles itself.
 */
function frameOf(view: OrgView, page: OrgPage, location: HomeLocation, arranged: Arrange): Frame | null {
  switch (page.kind) {
    // Files without a team are labelled as drafts. A team that is missing in teamNames gives an
    // empty label.
    case 'all-projects': {
      const placeOf = ({ teamId }: OrgFile) => (teamId ? page.teamNames[teamId] : t('Drafts')) ?? ''
      return {
        title: t('All projects'),
        items: arranged(page.files).map((file) => fileItem(file, placeOf(file))),
        empty: empty('24.file', 'No files yet', 'Files of your teams show up here.'),
        actions: view.info?.role === 'guest' ? undefined : <FileButtons projectId={null} />,
        takes: null,
      }
    }
    case 'drafts':
      return {
        title: t('Drafts'),
        items: arranged(page.files).map((file) => fileItem(file)),
        empty: empty(
          '24.file',
          'No files in drafts',
          'Only you see your drafts, until you move them into a folder.',
        ),
        actions: <FileButtons projectId={null} />,
        takes: null,
      }
    case 'team':
      return teamFrame(view, page, arranged)
    case 'project':
      return folderFrame(view, page, arranged)
    case 'trash':
      // Doesn't use the live filter, as trashed items are what this page is for. Drafts and team
      // files are joined before sorting, so they form one ordered list. There is no takes, so
      // files can't be dropped here.
      return {
        title: t('Trash'),
        items: [
          ...page.projects.map((folder) => folderItem(folder, page.teamNames[folder.teamId])),
          ...arranged([...page.drafts, ...page.files]).map((file) =>
            fileItem(file, file.teamId ? page.teamNames[file.teamId] : t('Drafts')),
          ),
        ],
        empty: empty('24.trash.outline', 'Trash is empty'),
      }
    // Team names come from the teams in the same result, so a folder whose team isn't among them
    // gets no name beside it.
    case 'search': {
      const { projects, files, teams } = page.result
      const names = new Map(teams.map(({ id, name }) => [id, name]))
      return {
        title: locationTitle(location, []),
        items: [
          ...live(projects).map((folder) => folderItem(folder, names.get(folder.teamId))),
          ...arranged(live(files)).map((file) => fileItem(file)),
        ],
        empty: empty('24.search', 'No results'),
      }
    }
    default:
      return null
  }
}

function teamFrame(view: OrgView, page: Shown<'team'>, arranged: Arrange): Frame {
  const { team, folders, files, members, requests } = page
  const { isAdmin, ask } = view
  // A request to join also fills team.me, so a person who is still waiting doesn't count as a
  // member and keeps the join button.
  const isMember = team.me !== null && !team.me.requested
  // Admins of the organisation pass even if they are not in the team.
  const canAdmin = isAdmin || team.me?.admin === true || team.me?.owner === true
  const canEdit = canAdmin || worksIn(team)
  const isGuest = view.info?.role === 'guest'
  // Open to members and admins, and to others in the organisation unless orgAccess is 'none'.
  // Guests get nothing from orgAccess; they have to be members or admins of the team.
  const reads = isMember || canAdmin || (!isGuest && team.orgAccess !== 'none')
  // a browser has no fonts of the computer to share
  const hasFonts = desktopAs.home() !== undefined && reads
  // Decides only whether fonts can be managed in the dialog. The menu entry itself needs no more
  // than hasFonts.
  const canShareFonts = canAdmin || (worksIn(team) && !isGuest)
  // Files on a team page may lie in different folders, so each one shows the name of its folder.
  const names = new Map(folders.map(({ id, name }) => [id, name]))
  // The separator is always in the list, so a length of 1 means that there is nothing to choose
  // and the menu button is left out. Somebody outside the team with no rights gets just that,
  // while a plain member also has "Leave team…" and sees the menu. Owners are not offered to
  // leave; they can transfer the ownership.
  const entries: MenuEntry[] = [
    ...(canAdmin
      ? [
          { id: 'rename-team', label: t('Rename…') },
          { id: 'team-icon', label: t('Change icon…') },
          { id: 'team-about', label: t('Change description…') },
        ]
      : []),
    ...(isAdmin || team.me?.owner ? [{ id: 'transfer', label: t('Transfer ownership…') }] : []),
    ...(hasFonts ? [{ id: 'team-fonts', label: t('Fonts…') }] : []),
    '-',
    ...(isMember && !team.me?.owner ? [{ id: 'leave-team', label: t('Leave team…') }] : []),
    ...(canAdmin ? [{ id: 'delete-team', label: t('Delete team…') }] : []),
  ]
  // The entry ids double as dialog kinds. The cast in the last branch hides a mismatch from the
  // type checker, so a new id must be a kind that needs nothing but the team; otherwise it needs
  // its own branch, like the first two.
  const choose = (id: string) => {
    if (id === 'transfer') ask({ kind: id, team, members })
    else if (id === 'team-fonts') ask({ kind: id, team, canManage: canShareFonts })
    else ask({ kind: id, team } as Parameters<typeof ask>[0])
  }
  // Leaves takes out, so files of the system can be dropped into a folder of the team but not on
  // the team page itself.
  return {
    title: (
      <div className="home-title org-team-title">
        <TeamIcon name={team.name} iconUrl={team.icon} size={24} />
        <h1 title={team.description || undefined}>{team.name}</h1>
        {entries.length > 1 && (
          <MenuButton label={t('Team menu')} entries={entries} onSelect={choose} className="org-more">
            <Icon name="24.more" />
          </MenuButton>
        )}
      </div>
    ),
    items: [
      ...live(folders).map((folder) => folderItem(folder)),
      ...arranged(live(files)).map((file) => fileItem(file, names.get(file.projectId ?? ''))),
    ],
    empty: (
      <EmptyState
        size="page"
        icon="24.folder"
        title={t('No folders yet')}
        body={t('Use folders to keep related files together.')}
        action={
          canEdit
            ? {
                label: t('New folder'),
                // A null parentId puts the folder at the top level of the team. folderFrame passes
                // the id of the open folder instead.
                onClick: () => ask({ kind: 'new-folder', teamId: team.id, parentId: null }),
              }
            : undefined
        }
      />
    ),
    actions: (
      <>
        {!isMember && !isGuest && <JoinButton team={team} />}
        {canEdit && (
          <Secondary
            icon="24.folder"
            label={t('New folder')}
            onClick={() => ask({ kind: 'new-folder', teamId: team.id, parentId: null })}
          />
        )}
      </>
    ),
    members: <TeamMembers {...{ team, members, requests, canEdit, canAdmin }} />,
  }
}

function folderFrame(view: OrgView, page: Shown<'project'>, arranged: Arrange): Frame {
  const { project, team, folders, files, members } = page
  const { ask, isAdmin } = view
  // A folder in the trash can't be changed by anybody, admins included. This one flag governs the
  // buttons, the hint in the empty state, the editing of members and the drop target.
  const canEdit = project.trashedAt === null && mayChangeFolder(project, isAdmin)
  // Spreading false at the end adds no property, so takes stays undefined for people who can't
  // edit. Null would be wrong there, as it means a drop without a folder.
  return {
    title: <FolderTitle project={project} team={team} />,
    items: [
      ...live(folders).map((folder) => folderItem(folder)),
      ...arranged(live(files)).map((file) => fileItem(file)),
    ],
    empty: empty(
      '24.folder',
      'This folder is empty',
      canEdit ? 'Create a design file here, or drag files in.' : undefined,
    ),
    actions: canEdit && (
      <>
        <Secondary
          icon="24.folder"
          label={t('New folder')}
          onClick={() => ask({ kind: 'new-folder', teamId: project.teamId, parentId: project.id })}
        />
        <FileButtons projectId={project.id} />
      </>
    ),
    members: (
      <FolderMembers
        project={project}
        parentName={team?.name ?? t('Team')}
        members={members}
        canEdit={canEdit}
      />
    ),
    ...(canEdit && { takes: project.id }),
  }
}

/** The way from the team down to the folder. */
function FolderTitle({ project, team }: { project: OrgProject; team: OrgTeam | null }) {
  const { browser } = useOrg()
  const { projects } = browser.backend.org
  // Until the parents are loaded, the list is empty and the breadcrumb shows just the team and the
  // folder. The parentId is part of the key, so moving the folder leads to another key and the new
  // path is loaded.
  const { data: above = [] } = useOrgData(
    browser.backend,
    `above:${project.id}:${project.parentId}`,
    async () => {
      const path: OrgProject[] = []
      // Climbs from the folder to its parent and on, putting each one in front. For C in B in A,
      // the path grows from [B] to [A, B], and C is added when it is drawn. The requests run one
      // after another, as each parent id is known only from the folder below it.
      for (let at = project.parentId; at !== null && path.length < MOST_LEVELS; ) {
        const parent: OrgProject = await projects.get(at)
        path.unshift(parent)
        at = parent.parentId
      }
      return path
    },
    ({ type }) => type !== 'projects.changed',
  )
  // One element is shared by the crumbs of all folders, while the team crumb has its own icon. The
  // id 'team' is reserved for that crumb, and onNavigate takes any other id as a folder.
  const icon = <FolderGlyph />
  return (
    <div role="heading" aria-level={1} className="home-title">
      <Breadcrumb
        items={[
          ...(team
            ? [{ id: 'team', label: team.name, icon: <TeamIcon name={team.name} iconUrl={team.icon} /> }]
            : []),
          ...[...above, project].map(({ id, name }) => ({ id, label: name, icon })),
        ]}
        onNavigate={(id) =>
          browser.go(
            id === 'team' ? { kind: 'team', teamId: project.teamId } : { kind: 'project', projectId: id },
          )
        }
      />
    </div>
  )
}
/**
 * Ends the climb even if the parents form a loop. In a deeper tree the nearest 12 parents are
 * shown and the topmost ones are missing.
 */
const MOST_LEVELS = 12
