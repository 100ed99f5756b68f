/** What each place of an organisation shows, read in one step, and where its files and folders can go. */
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
import { byName } from '../folders.ts'
import type { HomeLocation } from '../places.ts'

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

/** A part of a page that may be missing. */
const or = <T>(read: Promise<T>, missing: T): Promise<T> => read.catch(() => missing)

const namesOf = (teams: readonly OrgTeam[]): Record<string, string> =>
  Object.fromEntries(teams.map(({ id, name }) => [id, name]))

/** Files that are shown first, and those that come behind at a time: each time the page stands still for it. */
export const FIRST = 100
const NEXT = 500
/** Whoever only passes by has the page for themselves. */
const QUIET_MS = 300

/** Shows what is there while the rest comes; false when nobody waits for it any more. */
export type Show = (page?: OrgPage) => boolean

/** Every file that the person sees. `begin` gets those that come first. */
async function readFiles(
  orgs: OrgAccess['orgs'],
  orgId: string,
  begin: (files: OrgFile[]) => Promise<boolean>,
  isWanted: () => boolean,
): Promise<OrgFile[]> {
  const files = new Map<string, OrgFile>()
  for (let from = 0, count = FIRST; ; from += count, count = NEXT) {
    const part = await orgs.files(orgId, { from, count })
    for (const file of part) if (isLive(file) && !files.has(file.key)) files.set(file.key, file)
    if (part.length < count) return [...files.values()]
    if (from === 0 && (await begin([...files.values()])))
      await new Promise((done) => setTimeout(done, QUIET_MS))
    if (!isWanted()) return [...files.values()]
  }
}

/** The same from the lists of all folders, for what of them is known. Null when none of them is. */
async function gatherFiles(
  { orgs, teams, projects }: OrgAccess,
  orgId: string,
  all: readonly OrgTeam[],
): Promise<OrgFile[] | null> {
  let isKnown = false
  const known = async <T>(read: Promise<T[]>): Promise<T[]> => {
    const found = await or<T[] | null>(read, null)
    isKnown ||= found !== null
    return found ?? []
  }
  const seen = new Set<string>()
  const walk = async (teamId: string, parentId: string | null): Promise<OrgFile[]> => {
    const inside = (await known(projects.list(teamId, parentId))).filter(
      (folder) => isLive(folder) && !seen.has(folder.id),
    )
    for (const { id } of inside) seen.add(id)
    const found = inside.map(async ({ id, folderCount }) => [
      ...(await known(projects.files(id))),
      ...(folderCount > 0 ? await walk(teamId, id) : []),
    ])
    return (await Promise.all(found)).flat()
  }
  const found = [await known(orgs.drafts(orgId)), ...(await Promise.all(all.map(({ id }) => walk(id, null))))]
  const byKey = new Map(found.flat().map((file) => [file.key, file]))
  return isKnown ? [...byKey.values()].filter(isLive) : null
}

const isLive = ({ trashedAt }: { trashedAt: number | null }) => trashedAt === null

export async function loadOrgPage(
  access: OrgAccess,
  orgId: string,
  location: HomeLocation,
  show: Show = () => true,
  known?: OrgPage,
): Promise<OrgPage> {
  const { orgs, teams, projects } = access
  switch (location.kind) {
    case 'all-projects': {
      if (known) {
        // thousands of files needn't come again; the store asks whether they are the same, and tells
        void orgs.files(orgId, { from: FIRST, count: 1 }).catch(() => {})
        return known
      }
      const browse = or(teams.list(orgId, 'browse'), [])
      const pageOf = (files: OrgFile[], all: readonly OrgTeam[]): OrgPage => ({
        kind: 'all-projects',
        files,
        teamNames: namesOf(all),
      })
      const files = await readFiles(
        orgs,
        orgId,
        async (first) => show(pageOf(first, await browse)),
        () => show(),
      ).catch(async (error) => {
        // what is closed as a whole is closed folder by folder too
        const isClosed = isStoreError(error) && error.code === 'forbidden'
        const found = isClosed ? null : await gatherFiles(access, orgId, await browse)
        if (!found) throw error
        return found
      })
      return pageOf(files, await browse)
    }
    case 'org-drafts':
      return { kind: 'drafts', files: await orgs.drafts(orgId) }
    case 'teams': {
      const [all, groups] = await Promise.all([teams.list(orgId, 'browse'), or(orgs.groups(orgId), [])])
      return { kind: 'teams', teams: all, groups }
    }
    case 'team': {
      const page = await teams.page(location.teamId)
      const inside = page.folders.filter(isLive).map(({ id }) => or(projects.files(id), []))
      return { kind: 'team', ...page, files: (await Promise.all(inside)).flat() }
    }
    case 'project':
      return { kind: 'project', ...(await projects.page(location.projectId)) }
    case 'org-trash': {
      const [drafts, { projects, files }, all] = await Promise.all([
        or(orgs.trashedDrafts(orgId), []),
        orgs.trashed(orgId),
        or(teams.list(orgId, 'browse'), []),
      ])
      return { kind: 'trash', drafts, projects, files, teamNames: namesOf(all) }
    }
    case 'search': {
      const text = location.text.trim()
      if (!text) return { kind: 'none' }
      const [result, all] = await Promise.all([orgs.search(orgId, text), or(teams.list(orgId, 'browse'), [])])
      return { kind: 'search', text: location.text, result, teamNames: namesOf(all) }
    }
    default:
      return { kind: 'none' }
  }
}

export interface DestinationRow {
  /** "drafts", "team:" and a team's id, or a folder's id. */
  id: string
  label: string
  /** 1 at the top. */
  depth: number
  /** A "header" is a team that only stands above its folders; "top" is where this computer's folders begin. */
  kind: 'drafts' | 'top' | 'local-folder' | 'team' | 'header' | 'folder'
  disabled?: boolean
  color?: string
  teamId?: string
  /** Said beside the name. */
  note?: string
}
export interface DestinationSection {
  title: string
  rows: DestinationRow[]
}

/** Folders below each other further than this are left out. */
const DEEPEST = 11
/** Teams offered because they are open to everybody: the folders of each cost a call. */
const MOST_OPEN = 50

export const worksIn = ({ me }: Pick<OrgTeam, 'me'>): boolean =>
  me !== null && !me.requested && (me.role === 'editor' || me.admin || me.owner)

/** Where files can go, or a folder: `exclude` is that folder. `role` is the person's in the organisation. */
export async function orgDestinations(
  { teams, projects }: Pick<OrgAccess, 'teams' | 'projects'>,
  orgId: string,
  { forFolder = false, role, exclude }: { forFolder?: boolean; role?: OrgRole; exclude?: string },
): Promise<DestinationRow[]> {
  const isAdmin = role === 'admin'
  const walk = async (teamId: string, parentId: string | null, depth: number): Promise<DestinationRow[]> => {
    const inside = await or(projects.list(teamId, parentId), [])
    const shown = inside.filter((folder) => isLive(folder) && folder.id !== exclude).sort(byName)
    const found = shown.map(async ({ id, name: label, me, folderCount }): Promise<DestinationRow[]> => {
      const disabled = !isAdmin && me === 'viewer'
      return [
        { id, label, depth, kind: 'folder', teamId, ...(disabled && { disabled }) },
        ...(folderCount > 0 && depth < DEEPEST ? await walk(teamId, id, depth + 1) : []),
      ]
    })
    return (await Promise.all(found)).flat()
  }
  const [mine, visible] = await Promise.all([
    teams.list(orgId, 'mine'),
    // what a team lets everybody do isn't meant for guests
    role === 'guest' ? [] : or(teams.list(orgId, 'browse'), []),
  ])
  const own = mine.filter((team) => isAdmin || worksIn(team))
  const ids = new Set(own.map(({ id }) => id))
  const open = visible
    .filter(({ id, orgAccess }) => orgAccess === 'editor' && !ids.has(id))
    .filter(({ projectCount }) => forFolder || projectCount > 0)
    .slice(0, MOST_OPEN)
  const offered = [...own, ...open].sort(byName)
  const found = offered.map(
    async ({ id, name }): Promise<DestinationRow[]> => [
      { id: `team:${id}`, label: name, depth: 1, kind: forFolder ? 'team' : 'header', teamId: id },
      ...(await walk(id, null, 2)),
    ],
  )
  const drafts: DestinationRow = { id: 'drafts', label: t('Drafts'), depth: 1, kind: 'drafts' }
  return [...(forFolder ? [] : [drafts]), ...(await Promise.all(found)).flat()]
}

/** The folders of each organisation that the person may put files of this computer into. */
export async function placesInOrgs(org: OrgAccess): Promise<DestinationSection[]> {
  const orgs = await or(org.orgs.list(), [])
  return Promise.all(
    orgs.map(async ({ id, name, role }) => {
      const rows = await or(orgDestinations(org, id, { role }), [])
      // an organisation's drafts begin there: nothing is moved among them
      return { title: name, rows: rows.filter(({ kind }) => kind !== 'drafts') }
    }),
  )
}
