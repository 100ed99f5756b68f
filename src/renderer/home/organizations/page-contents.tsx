/**
 * Defines for each page of an organisation its title, items, buttons and context menu, and what it shows if it is
 * empty.
 */
import type { ReactNode } from 'react'
import type { OrgFile } from '../../../shared/cloud/orgs/records.ts'
import { t } from '../../../shared/i18n/index.ts'
import { pickFiles } from '../../boot/pick-files.ts'
import { EmptyState, type IconName, type MenuEntry } from '../../design/index.ts'
import { bridgeFor } from '../../files/desktop.ts'
import { CollapsingBarButton, NewFileButtons } from '../ListBar.tsx'
import { type HomeLocation, locationTitle } from '../locations.ts'
import { createAndOpenOrgFile, importIntoFolder } from './actions.ts'
import { type OrgView, saveChange } from './context.ts'
import { canEditFolder, fileItem, folderItem, type OrgItem } from './items.ts'
import { FolderAccessAndMembers, JoinTeamButton, TeamAccessAndMembers } from './Members.tsx'
import { canEditInTeam, type OrgPage } from './pages.ts'
import { TeamSearchResults } from './Teams.tsx'
import { FolderTitle, TeamTitle } from './titles.tsx'

/**
 * Narrows the page union to one kind, so the team and folder functions can read the fields of
 * their page without checking `kind` again.
 */
type Shown<Kind extends OrgPage['kind']> = Extract<OrgPage, { kind: Kind }>
/**
 * Applied to files only. Folders keep the order in which they were loaded and are placed before
 * the files.
 */
type SortAndFilter = (files: readonly OrgFile[]) => OrgFile[]

export interface PageContents {
  title: ReactNode
  /** Content above the items. */
  above?: ReactNode
  items: OrgItem[]
  /**
   * Built for every page, even if there are items, so whoever shows the page has to decide between
   * the two.
   */
  empty: ReactNode
  /** Buttons at the end of the title bar. */
  actions?: ReactNode
  /**
   * Set only for team and folder pages.
   */
  members?: ReactNode
  /** Where new files and folders are created. Missing if nothing can be created on this page. */
  makes?: NewItemPlaces
}

/**
 * Where new files and folders are created. For files, a `projectId` of null means the user's drafts; for folders, a
 * `parentId` of null means the top level of the team.
 */
export interface NewItemPlaces {
  files?: { projectId: string | null }
  folders?: { teamId: string; parentId: string | null }
}

/**
 * Waits until the user has picked files before it imports them. Callers don't wait for the
 * promise, so nothing here reports its result to them.
 */
async function chooseAndImport(view: OrgView, projectId: string | null): Promise<void> {
  await importIntoFolder(view, await pickFiles('.fig', true), projectId)
}

/**
 * Only opens the dialog. Spreading `folders` passes on the team and the parent folder, so the
 * dialog knows where the new folder belongs.
 */
const askForNewFolder = (view: OrgView, folders: NonNullable<NewItemPlaces['folders']>) =>
  view.ask({ kind: 'new-folder', ...folders })

/** Returns the context menu of the empty space between a page's items. */
export function newItemMenu({ files, folders }: NewItemPlaces): MenuEntry[] {
  // The separator belongs to the import entry, so it never comes first: the two entries for new
  // files precede it. With only `folders` the menu has one entry, and with neither place it is
  // empty.
  return [
    ...(files
      ? [
          { id: 'new-file', label: t('New design file') },
          { id: 'new-social-file', label: t('New Social file') },
        ]
      : []),
    ...(folders ? [{ id: 'new-folder', label: t('New folder') }] : []),
    ...(files ? ['-' as const, { id: 'import', label: t('Import…') }] : []),
  ]
}

/**
 * The ids have to match those in `newItemMenu`. Each branch also checks that its place exists, so
 * a command for a missing place does nothing. The check is on the object and not on its id,
 * because a `projectId` or `parentId` of null is a valid place.
 */
export function runNewItemCommand(view: OrgView, { files, folders }: NewItemPlaces, commandId: string): void {
  if (commandId === 'new-folder' && folders) askForNewFolder(view, folders)
  else if (commandId === 'new-file' && files) void createAndOpenOrgFile(view, files.projectId)
  else if (commandId === 'new-social-file' && files) void createAndOpenOrgFile(view, files.projectId, 'buzz')
  else if (commandId === 'import' && files) void chooseAndImport(view, files.projectId)
}

/**
 * Follows the same two places as `newItemMenu`, so buttons and context menu offer the same things.
 * An empty `NewItemPlaces` renders no buttons.
 */
const createButtons = (view: OrgView, { files, folders }: NewItemPlaces) => (
  <>
    {folders && (
      <CollapsingBarButton
        icon="24.folder"
        label={t('New folder')}
        onClick={() => askForNewFolder(view, folders)}
      />
    )}
    {files && (
      <NewFileButtons
        onImport={() => void chooseAndImport(view, files.projectId)}
        onNew={() => void createAndOpenOrgFile(view, files.projectId)}
        onNewSocial={() => void createAndOpenOrgFile(view, files.projectId, 'buzz')}
      />
    )}
  </>
)

/**
 * Takes the untranslated texts and translates them itself, so callers must not pass the result of
 * `t`.
 */
const emptyPage = (icon: IconName, title: string, body?: string) => (
  <EmptyState size="page" icon={icon} title={t(title)} body={body && t(body)} />
)

/**
 * Compares with null instead of testing for a falsy value, so any number counts as trashed, even
 * 0. The order of the list is kept.
 */
const withoutTrashed = <T extends { trashedAt: number | null }>(list: readonly T[]) =>
  list.filter(({ trashedAt }) => trashedAt === null)

/**
 * Also used by the page with all files, which has no folder of its own: a file created there
 * becomes a draft.
 */
const DRAFTS: NewItemPlaces = { files: { projectId: null } }

/** Returns the title, items and buttons of a page, or null for a page that lists no items. */
export function pageContentsOf(
  view: OrgView,
  page: OrgPage,
  location: HomeLocation,
  sortAndFilter: SortAndFilter,
  showMembers: () => void,
): PageContents | null {
  switch (page.kind) {
    case 'all-projects': {
      // A file without a team is a draft. The name of a team can be missing, because the page is
      // loaded even if the request for the teams fails; the place is then left blank.
      const placeOf = ({ teamId }: OrgFile) => (teamId ? page.teamNames[teamId] : t('Drafts')) ?? ''
      // Guests get neither the buttons nor `makes`. As long as `view.info` is missing, the user
      // isn't treated as a guest.
      const isGuest = view.info?.role === 'guest'
      return {
        title: t('All projects'),
        items: sortAndFilter(page.files).map((file) => fileItem(file, placeOf(file))),
        empty: emptyPage('24.file', 'No files yet', 'Files of your teams show up here.'),
        ...(!isGuest && { actions: createButtons(view, DRAFTS), makes: DRAFTS }),
      }
    }
    case 'drafts':
      return {
        title: t('Drafts'),
        items: sortAndFilter(page.files).map((file) => fileItem(file)),
        empty: emptyPage(
          '24.file',
          'No files in drafts',
          'Only you see your drafts, until you move them into a folder.',
        ),
        actions: createButtons(view, DRAFTS),
        makes: DRAFTS,
      }
    case 'team':
      return teamPageContents(view, page, sortAndFilter, showMembers)
    case 'project':
      return folderPageContents(view, page, sortAndFilter)
    // Trashed items are what this page is for, so `withoutTrashed` isn't used here. Drafts and
    // team files are joined before sorting, so that they form one sorted list. Without `makes`,
    // nothing can be created here.
    case 'trash':
      return {
        title: t('Trash'),
        items: [
          ...page.projects.map((folder) => folderItem(folder, page.teamNames[folder.teamId])),
          ...sortAndFilter([...page.drafts, ...page.files]).map((file) =>
            fileItem(file, file.teamId ? page.teamNames[file.teamId] : t('Drafts')),
          ),
        ],
        empty: emptyPage('24.trash.outline', 'Trash is empty'),
      }
    case 'search': {
      // Teams are shown above the items and don't count as items, so a search that finds only
      // teams still has an empty `items`. Trashed folders and files are removed from the result
      // here, since loading the page doesn't do it.
      const { teams, projects, files } = page.result
      return {
        title: locationTitle(location, []),
        above: teams.length > 0 && <TeamSearchResults teams={teams} />,
        items: [
          ...withoutTrashed(projects).map((folder) => folderItem(folder, page.teamNames[folder.teamId])),
          ...sortAndFilter(withoutTrashed(files)).map((file) =>
            fileItem(file, file.teamId ? page.teamNames[file.teamId] : t('Drafts')),
          ),
        ],
        empty: emptyPage('24.search', 'No results'),
      }
    }
    // Reached by the kinds "teams" and "none".
    default:
      return null
  }
}

function teamPageContents(
  view: OrgView,
  page: Shown<'team'>,
  sortAndFilter: SortAndFilter,
  showMembers: () => void,
): PageContents {
  const { team, folders, files, members, requests } = page
  const { isAdmin, ask, browser } = view
  // `me` is also set while a request to join is pending, so being a member takes more than `me`
  // not being null.
  const isMember = team.me !== null && !team.me.requested
  // Administrators of the organisation can manage each team, even one they don't belong to.
  const canAdmin = isAdmin || team.me?.admin === true || team.me?.owner === true
  const canEdit = canAdmin || canEditInTeam(team)
  const isGuest = view.info?.role === 'guest'
  // Whether the user may see the team's content. For example, with an `orgAccess` of "viewer",
  // somebody who hasn't joined may read, but a guest who hasn't joined may not.
  const reads = isMember || canAdmin || (!isGuest && team.orgAccess !== 'none')
  // fonts are uploaded from the device, which only the desktop application can do
  const hasFonts = bridgeFor.home() !== undefined && reads
  // Null means that fonts aren't offered at all, while `canManage: false` offers them without the
  // right to change them. A guest who edits in the team gets the latter, unless they also
  // administer it.
  const fonts = hasFonts ? { canManage: canAdmin || (canEditInTeam(team) && !isGuest) } : null
  // Lets each file show the name of the folder it is in, as the page mixes the files of all its
  // folders.
  const names = new Map(folders.map(({ id, name }) => [id, name]))
  // The separators depend on the same conditions as the entries after them, so none is left at the
  // end. A plain member gets the settings, the members, a separator and "Leave team…". An owner
  // can't leave, but can transfer or delete the team.
  const entries: MenuEntry[] = [
    { id: 'team-settings', label: t('Team settings…') },
    { id: 'members', label: t('Members') },
    ...(canAdmin
      ? [
          '-' as const,
          { id: 'rename-team', label: t('Rename…') },
          { id: 'team-icon', label: t('Change icon…') },
          ...(team.icon ? [{ id: 'remove-icon', label: t('Remove icon') }] : []),
        ]
      : []),
    ...(isAdmin || team.me?.owner ? [{ id: 'transfer', label: t('Transfer ownership…') }] : []),
    ...((isMember && !team.me?.owner) || canAdmin ? ['-' as const] : []),
    ...(isMember && !team.me?.owner ? [{ id: 'leave-team', label: t('Leave team…') }] : []),
    ...(canAdmin ? [{ id: 'delete-team', label: t('Delete team…') }] : []),
  ]
  // Ids without a branch of their own are passed on as the `kind` of a dialog that needs only the
  // team. The cast hides this from the type checker, so a new entry needs either a matching dialog
  // or its own branch.
  const choose = (id: string) => {
    if (id === 'members') showMembers()
    else if (id === 'remove-icon')
      void saveChange(() => browser.backend.org.teams.removeIcon(team.id), t('Icon removed'))
    else if (id === 'transfer') ask({ kind: id, team, members })
    else if (id === 'team-settings') ask({ kind: id, team, canAdmin, fonts })
    else ask({ kind: id, team } as Parameters<typeof ask>[0])
  }
  // Only folders can be created at the top level of a team. Without the right to edit, the empty
  // object removes the button in the title bar as well as the one on the empty page.
  const makes: NewItemPlaces = canEdit ? { folders: { teamId: team.id, parentId: null } } : {}
  return {
    title: <TeamTitle team={team} canRename={canAdmin} entries={entries} onSelect={choose} />,
    items: [
      ...withoutTrashed(folders).map((folder) => folderItem(folder)),
      ...sortAndFilter(withoutTrashed(files)).map((file) => fileItem(file, names.get(file.projectId ?? ''))),
    ],
    empty: (
      <EmptyState
        size="page"
        icon="24.folder"
        title={t('No folders yet')}
        body={t('Use folders to keep related files together.')}
        action={
          makes.folders && { label: t('New folder'), onClick: () => askForNewFolder(view, makes.folders!) }
        }
      />
    ),
    actions: (
      <>
        {!isMember && !isGuest && <JoinTeamButton team={team} />}
        {createButtons(view, makes)}
      </>
    ),
    members: (
      <TeamAccessAndMembers
        team={team}
        members={members}
        requests={requests}
        canEdit={canEdit}
        canAdmin={canAdmin}
      />
    ),
    makes,
  }
}

function folderPageContents(
  view: OrgView,
  page: Shown<'project'>,
  sortAndFilter: SortAndFilter,
): PageContents {
  const { project, team, folders, files, members } = page
  // A folder in the trash can't be edited by anybody, not even an administrator. This one value
  // decides about renaming, creating, the members and the hint on the empty page.
  const canEdit = project.trashedAt === null && canEditFolder(project, view.isAdmin)
  // The open folder is the place for new files and also the parent of new folders.
  const makes: NewItemPlaces = canEdit
    ? { files: { projectId: project.id }, folders: { teamId: project.teamId, parentId: project.id } }
    : {}
  return {
    title: <FolderTitle project={project} team={team} canRename={canEdit} />,
    items: [
      ...withoutTrashed(folders).map((folder) => folderItem(folder)),
      ...sortAndFilter(withoutTrashed(files)).map((file) => fileItem(file)),
    ],
    empty: emptyPage(
      '24.folder',
      'This folder is empty',
      canEdit ? 'Create a design file here, or drag files in.' : undefined,
    ),
    actions: createButtons(view, makes),
    members: (
      <FolderAccessAndMembers
        project={project}
        parentName={team?.name ?? t('Team')}
        members={members}
        canEdit={canEdit}
      />
    ),
    makes,
  }
}
