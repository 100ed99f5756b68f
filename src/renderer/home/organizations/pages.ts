/** Loads the data of an organisation's pages, and lists the folders to which files and folders can be moved. */
import type { OrgFile, OrgGroup, OrgRole, OrgTeam } from '../../../shared/cloud/orgs/records.ts'
import { t } from '../../../shared/i18n/index.ts'
import {
  isStoreError,
  type OrgProject,
  type OrgSearch,
  type ProjectPage,
  type TeamPage,
} from '../../../shared/store/index.ts'
import type { FilesBackend } from '../../files/backend.ts'
import { compareByName } from '../folders.ts'
import type { HomeLocation } from '../locations.ts'

export type OrgAccess = Pick<FilesBackend['org'], 'orgs' | 'teams' | 'projects'>

export type OrgPage =
  | { kind: 'all-projects'; files: OrgFile[]; teamNames: Record<string, string> }
  | { kind: 'drafts'; files: OrgFile[] }
  | { kind: 'teams'; teams: OrgTeam[]; groups: OrgGroup[] }
  | ({ kind: 'team'; files: OrgFile[] } & TeamPage)
  | ({ kind: 'project' } & ProjectPage)
  | {
      kind: 'trash'
      drafts: OrgFile[]
      projects: OrgProject[]
      files: OrgFile[]
      teamNames: Record<string, string>
    }
  | { kind: 'search'; text: string; result: OrgSearch; teamNames: Record<string, string> }
  | { kind: 'none' }

/** Returns the result of a request, or `missing` if the request fails. Used for data that a page can do without. */
const orIfFailed = <T>(read: Promise<T>, missing: T): Promise<T> => read.catch(() => missing)

const teamNamesById = (teams: readonly OrgTeam[]): Record<string, string> =>
  Object.fromEntries(teams.map(({ id, name }) => [id, name]))

/** Number of files to load and show first. */
export const FIRST_FILES = 100
/**
 * Number of files in each of the following requests. It is limited, because the page is blocked for a moment while it
 * processes them.
 */
const FILES_PER_REQUEST = 500
/** Pause after the first files, in ms. If the user leaves the page during this time, the other files aren't loaded. */
const PAUSE_MS = 300

/**
 * Shows the first part of a page while the rest is still loading. Returns false if the user has left the page, so that
 * loading can stop.
 */
export type ShowPart = (page?: OrgPage) => boolean

/**
 * Loads all files of the organisation that the user may see. `showFirstFiles` receives the first ones, to show them
 * early.
 */
async function loadAllFiles(
  orgs: OrgAccess['orgs'],
  orgId: string,
  showFirstFiles: (files: OrgFile[]) => Promise<boolean>,
  isStillNeeded: () => boolean,
): Promise<OrgFile[]> {
  const files = new Map<string, OrgFile>()
  for (let from = 0, count = FIRST_FILES; ; from += count, count = FILES_PER_REQUEST) {
    const part = await orgs.files(orgId, { from, count })
    for (const file of part) if (isNotTrashed(file) && !files.has(file.key)) files.set(file.key, file)
    if (part.length < count) return [...files.values()]
    if (from === 0 && (await showFirstFiles([...files.values()])))
      await new Promise((done) => setTimeout(done, PAUSE_MS))
    if (!isStillNeeded()) return [...files.values()]
  }
}

/**
 * Loads the user's drafts and the files of all teams, folder by folder. Folders that can't be loaded are skipped.
 * Returns null if nothing can be loaded.
 */
async function loadDraftsAndTeamFiles(
  { orgs, teams, projects }: OrgAccess,
  orgId: string,
  allTeams: readonly OrgTeam[],
): Promise<OrgFile[] | null> {
  let isKnown = false
  const known = async <T>(read: Promise<T[]>): Promise<T[]> => {
    const found = await orIfFailed<T[] | null>(read, null)
    isKnown ||= found !== null
    return found ?? []
  }
  const seen = new Set<string>()
  const walk = async (teamId: string, parentId: string | null): Promise<OrgFile[]> => {
    const inside = (await known(projects.list(teamId, parentId))).filter(
      (folder) => isNotTrashed(folder) && !seen.has(folder.id),
    )
    for (const { id } of inside) seen.add(id)
    const found = inside.map(async ({ id, folderCount }) => [
      ...(await known(projects.files(id))),
      ...(folderCount > 0 ? await walk(teamId, id) : []),
    ])
    return (await Promise.all(found)).flat()
  }
  const found = [
    await known(orgs.drafts(orgId)),
    ...(await Promise.all(allTeams.map(({ id }) => walk(id, null)))),
  ]
  const byKey = new Map(found.flat().map((file) => [file.key, file]))
  return isKnown ? [...byKey.values()].filter(isNotTrashed) : null
}

const isNotTrashed = ({ trashedAt }: { trashedAt: number | null }) => trashedAt === null

export async function loadOrgPage(
  access: OrgAccess,
  orgId: string,
  location: HomeLocation,
  showPartialPage: ShowPart = () => true,
  cachedPage?: OrgPage,
): Promise<OrgPage> {
  const { orgs, teams, projects } = access
  switch (location.kind) {
    case 'all-projects': {
      if (cachedPage) {
        // Keep the known files, because loading thousands of them again takes long. This request only makes the store
        // check whether they are up to date; if not, an event follows.
        void orgs.files(orgId, { from: FIRST_FILES, count: 1 }).catch(() => {})
        return cachedPage
      }
      const browse = orIfFailed(teams.list(orgId, 'browse'), [])
      const pageOf = (files: OrgFile[], all: readonly OrgTeam[]): OrgPage => ({
        kind: 'all-projects',
        files,
        teamNames: teamNamesById(all),
      })
      const files = await loadAllFiles(
        orgs,
        orgId,
        async (first) => showPartialPage(pageOf(first, await browse)),
        () => showPartialPage(),
      ).catch(async (error) => {
        // if access to all files is forbidden, access to the folders is forbidden, too, so don't try them
        const isClosed = isStoreError(error) && error.code === 'forbidden'
        const found = isClosed ? null : await loadDraftsAndTeamFiles(access, orgId, await browse)
        if (!found) throw error
        return found
      })
      return pageOf(files, await browse)
    }
    case 'org-drafts':
      return { kind: 'drafts', files: await orgs.drafts(orgId) }
    case 'teams': {
      const [all, groups] = await Promise.all([
        teams.list(orgId, 'browse'),
        orIfFailed(orgs.groups(orgId), []),
      ])
      return { kind: 'teams', teams: all, groups }
    }
    case 'team': {
      const page = await teams.page(location.teamId)
      const inside = page.folders.filter(isNotTrashed).map(({ id }) => orIfFailed(projects.files(id), []))
      return { kind: 'team', ...page, files: (await Promise.all(inside)).flat() }
    }
    case 'project':
      return { kind: 'project', ...(await projects.page(location.projectId)) }
    case 'org-trash': {
      const [drafts, { projects, files }, all] = await Promise.all([
        orIfFailed(orgs.trashedDrafts(orgId), []),
        orgs.trashed(orgId),
        orIfFailed(teams.list(orgId, 'browse'), []),
      ])
      return { kind: 'trash', drafts, projects, files, teamNames: teamNamesById(all) }
    }
    case 'search': {
      const text = location.text.trim()
      if (!text) return { kind: 'none' }
      const [result, all] = await Promise.all([
        orgs.search(orgId, text),
        orIfFailed(teams.list(orgId, 'browse'), []),
      ])
      return { kind: 'search', text: location.text, result, teamNames: teamNamesById(all) }
    }
    default:
      return { kind: 'none' }
  }
}

export interface DestinationRow {
  /**
   * Identifies the destination: "drafts", "team:" followed by the id of a team, or the id of a folder. Folders on this
   * device start with "local:".
   */
  id: string
  label: string
  /** Level in the tree, starting at 1. */
  depth: number
  /**
   * A "header" is the name of a team above its folders, which can't be chosen itself. "top" is the top level of the
   * folders on this device.
   */
  kind: 'drafts' | 'top' | 'local-folder' | 'team' | 'header' | 'folder'
  disabled?: boolean
  color?: string
  teamId?: string
  /** Text next to the name, such as "Current place". */
  note?: string
}
export interface DestinationSection {
  title: string
  rows: DestinationRow[]
}

/** Folders that are nested deeper than this are left out. */
const MAX_DEPTH = 11
/**
 * Maximum number of teams to list that all members of the organisation may edit in. The user's own teams are listed
 * without a limit. Each team needs further requests for its folders.
 */
const MAX_OPEN_TEAMS = 50

export const canEditInTeam = ({ me }: Pick<OrgTeam, 'me'>): boolean =>
  me !== null && !me.requested && (me.role === 'editor' || me.admin || me.owner)

/**
 * Lists the places in an organisation to which files can be moved. With `forFolder`, lists the places to which the
 * folder with the id `exclude` can be moved. `role` is the user's role in the organisation.
 */
export async function listOrgDestinations(
  { teams, projects }: Pick<OrgAccess, 'teams' | 'projects'>,
  orgId: string,
  {
    forFolder = false,
    role,
    exclude: excludedFolderId,
  }: { forFolder?: boolean; role?: OrgRole; exclude?: string },
): Promise<DestinationRow[]> {
  const isAdmin = role === 'admin'
  const walk = async (teamId: string, parentId: string | null, depth: number): Promise<DestinationRow[]> => {
    const inside = await orIfFailed(projects.list(teamId, parentId), [])
    const shown = inside
      .filter((folder) => isNotTrashed(folder) && folder.id !== excludedFolderId)
      .sort(compareByName)
    const found = shown.map(async ({ id, name: label, me, folderCount }): Promise<DestinationRow[]> => {
      const disabled = !isAdmin && me === 'viewer'
      return [
        { id, label, depth, kind: 'folder', teamId, ...(disabled && { disabled }) },
        ...(folderCount > 0 && depth < MAX_DEPTH ? await walk(teamId, id, depth + 1) : []),
      ]
    })
    return (await Promise.all(found)).flat()
  }
  const [mine, visible] = await Promise.all([
    teams.list(orgId, 'mine'),
    // guests can't edit in teams that are open to all members of the organisation
    role === 'guest' ? [] : orIfFailed(teams.list(orgId, 'browse'), []),
  ])
  const own = mine.filter((team) => isAdmin || canEditInTeam(team))
  const ids = new Set(own.map(({ id }) => id))
  const open = visible
    .filter(({ id, orgAccess }) => orgAccess === 'editor' && !ids.has(id))
    .filter(({ projectCount }) => forFolder || projectCount > 0)
    .slice(0, MAX_OPEN_TEAMS)
  const offered = [...own, ...open].sort(compareByName)
  const found = offered.map(
    async ({ id, name }): Promise<DestinationRow[]> => [
      { id: `team:${id}`, label: name, depth: 1, kind: forFolder ? 'team' : 'header', teamId: id },
      ...(await walk(id, null, 2)),
    ],
  )
  const drafts: DestinationRow = { id: 'drafts', label: t('Drafts'), depth: 1, kind: 'drafts' }
  return [...(forFolder ? [] : [drafts]), ...(await Promise.all(found)).flat()]
}

/** Lists the folders of each organisation into which the user can move files from this device. */
export async function listDestinationsInAllOrgs(access: OrgAccess): Promise<DestinationSection[]> {
  const orgs = await orIfFailed(access.orgs.list(), [])
  return Promise.all(
    orgs.map(async ({ id, name, role }) => {
      const rows = await orIfFailed(listOrgDestinations(access, id, { role }), [])
      // files from this device can only be moved into folders, not into an organisation's drafts
      return { title: name, rows: rows.filter(({ kind }) => kind !== 'drafts') }
    }),
  )
}
