import type { OrgFile, OrgGroup, OrgInfo, OrgTeam } from '../../shared/cloud/orgs/records.ts'
import type { OrgMember, OrgPeople, OrgProject, OrgSummary, TeamRequest } from '../../shared/store/index.ts'

/** What one person was last told of one organisation. Whatever is missing has to be asked for. */
export interface OrgCache {
  v: 1
  orgId: string
  uid: string
  savedAt: number
  summary: OrgSummary | null
  info: OrgInfo | null
  teams: { mine?: OrgTeam[]; browse?: OrgTeam[] }
  team: Record<string, OrgTeam>
  /** By `folderListKey`. */
  projects: Record<string, OrgProject[]>
  project: Record<string, OrgProject>
  /** By folder, and under `DRAFTS`. Their copies on this computer aren't noted here: they change by themselves. */
  files: Record<string, OrgFile[]>
  /** Every file that they see there. Any write makes it go: `files` is kept in line instead. */
  allFiles: OrgFile[] | null
  teamMembers: Record<string, OrgMember[]>
  requests: Record<string, TeamRequest[]>
  projectMembers: Record<string, OrgMember[]>
  people: OrgPeople | null
  groups: OrgGroup[] | null
  /** What writes and notices made old: better than nothing while the service can't be reached. */
  older?: Known
}

const MAPS = [
  'teams',
  'team',
  'projects',
  'project',
  'files',
  'teamMembers',
  'requests',
  'projectMembers',
] as const
const RECORDS = ['info', 'allFiles', 'people', 'groups'] as const
type Known = Pick<OrgCache, (typeof MAPS)[number] | (typeof RECORDS)[number]>

/** All that is known, old or not. */
export function withOlder(cache: OrgCache): OrgCache {
  const { older } = cache
  const maps = MAPS.map((name) => [name, { ...older?.[name], ...cache[name] }])
  const records = RECORDS.map((name) => [name, cache[name] ?? older?.[name] ?? null])
  return { ...cache, ...Object.fromEntries([...maps, ...records]) }
}

/** Notes what isn't known any more of what was known before. */
export function keepOlder(cache: OrgCache, before: Known): void {
  const maps = MAPS.map((name) => {
    const lost = Object.entries(before[name]).filter(([key]) => !(key in cache[name]))
    return [name, Object.fromEntries(lost)]
  })
  const records = RECORDS.map((name) => [name, cache[name] ? null : before[name]])
  cache.older = Object.fromEntries([...maps, ...records])
}

/** No folder's id has a dot. */
export const DRAFTS = '.drafts'

export const folderListKey = (teamId: string, parentId: string | null | undefined): string =>
  `${teamId}/${parentId ?? ''}`

export const emptyCache = (orgId: string, uid: string): OrgCache => ({
  v: 1,
  orgId,
  uid,
  savedAt: 0,
  summary: null,
  info: null,
  teams: {},
  team: {},
  projects: {},
  project: {},
  files: {},
  allFiles: null,
  teamMembers: {},
  requests: {},
  projectMembers: {},
  people: null,
  groups: null,
})

/** A record from the disk, or null for one that is another's, or of another build. */
export function readCache(value: unknown, orgId: string, uid: string): OrgCache | null {
  const record = value as Partial<OrgCache> | null
  if (record?.v !== 1 || record.orgId !== orgId || record.uid !== uid) return null
  return { ...emptyCache(orgId, uid), ...record }
}
