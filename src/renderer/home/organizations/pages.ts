/** What each place of an organisation shows, read in one step, and where its files and folders can go. */
import type { OrgFile, OrgGroup, OrgTeam } from '../../../shared/cloud/orgs/records.ts'
import { t } from '../../../shared/i18n/index.ts'
import type { OrgProject, OrgSearch, ProjectPage, TeamPage } from '../../../shared/store/index.ts'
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
  | { kind: 'search'; text: string; result: OrgSearch }
  | { kind: 'none' }

/** A part of a page that may be missing. */
const or = <T>(read: Promise<T>, missing: T): Promise<T> => read.catch(() => missing)

const namesOf = (teams: readonly OrgTeam[]): Record<string, string> =>
  Object.fromEntries(teams.map(({ id, name }) => [id, name]))

const isLive = ({ trashedAt }: { trashedAt: number | null }) => trashedAt === null

export async function loadOrgPage(
  { orgs, teams, projects }: OrgAccess,
  orgId: string,
  location: HomeLocation,
): Promise<OrgPage> {
  switch (location.kind) {
    case 'all-projects': {
      const [files, all] = await Promise.all([orgs.files(orgId), or(teams.list(orgId, 'browse'), [])])
      return {
        kind: 'all-projects',
        files: files.filter(isLive),
        teamNames: namesOf(all),
      }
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
      return text
        ? { kind: 'search', text: location.text, result: await orgs.search(orgId, text) }
        : { kind: 'none' }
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
  /** A "header" is a team that only stands above its folders. */
  kind: 'drafts' | 'local-folder' | 'team' | 'header' | 'folder'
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

export const worksIn = ({ me }: Pick<OrgTeam, 'me'>): boolean =>
  me !== null && !me.requested && (me.role === 'editor' || me.admin || me.owner)

/** Where files can go, or a folder: `exclude` is that folder. */
export async function orgDestinations(
  { teams, projects }: Pick<OrgAccess, 'teams' | 'projects'>,
  orgId: string,
  {
    forFolder = false,
    isAdmin = false,
    exclude,
  }: { forFolder?: boolean; isAdmin?: boolean; exclude?: string },
): Promise<DestinationRow[]> {
  const rows: DestinationRow[] = forFolder
    ? []
    : [{ id: 'drafts', label: t('Drafts'), depth: 1, kind: 'drafts' }]
  const walk = async (teamId: string, parentId: string | null, depth: number): Promise<void> => {
    const inside = await or(projects.list(teamId, parentId), [])
    for (const folder of inside.filter(isLive).sort(byName)) {
      if (folder.id === exclude) continue
      const { id, name: label, me, folderCount } = folder
      const disabled = !isAdmin && me === 'viewer'
      rows.push({ id, label, depth, kind: 'folder', teamId, ...(disabled && { disabled }) })
      if (folderCount > 0 && depth < DEEPEST) await walk(teamId, id, depth + 1)
    }
  }
  const offered = (await teams.list(orgId, 'mine')).filter((team) => isAdmin || worksIn(team))
  for (const { id, name } of offered.sort(byName)) {
    rows.push({ id: `team:${id}`, label: name, depth: 1, kind: forFolder ? 'team' : 'header', teamId: id })
    await walk(id, null, 2)
  }
  return rows
}
