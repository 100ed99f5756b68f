import type { OrgFile, OrgGroup, OrgInfo, OrgTeam } from '../../shared/cloud/orgs/records.ts'
import type { OrgMember, OrgPeople, OrgProject, OrgSummary, TeamRequest } from '../../shared/store/index.ts'

/** What the service last returned about one organisation, for one user. Missing entries have to be requested. */
export interface OrgCache {
  v: 1
  orgId: string
  uid: string
  savedAt: number
  summary: OrgSummary | null
  info: OrgInfo | null
  teams: { mine?: OrgTeam[]; browse?: OrgTeam[] }
  team: Record<string, OrgTeam>
  /** Lists of folders, by `folderListKey`. */
  projects: Record<string, OrgProject[]>
  project: Record<string, OrgProject>
  /**
   * Lists of files, by folder id. The user's drafts are stored under `DRAFTS_KEY`. Which files have a copy on this
   * device isn't stored here, since that changes independently.
   */
  files: Record<string, OrgFile[]>
  /**
   * All files of the organisation that the user can see. Discarded after each change, whereas the lists in `files` are
   * updated.
   */
  allFiles: OrgFile[] | null
  teamMembers: Record<string, OrgMember[]>
  requests: Record<string, TeamRequest[]>
  projectMembers: Record<string, OrgMember[]>
  people: OrgPeople | null
  groups: OrgGroup[] | null
  /** Outdated entries, which are only shown while the service can't be reached. */
  older?: CacheEntries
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
type CacheEntries = Pick<OrgCache, (typeof MAPS)[number] | (typeof RECORDS)[number]>

/** Returns the cached data. Where a current entry is missing, the outdated one takes its place. */
export function withOutdatedEntries(cache: OrgCache): OrgCache {
  const { older } = cache
  const maps = MAPS.map((name) => [name, { ...older?.[name], ...cache[name] }])
  const records = RECORDS.map((name) => [name, cache[name] ?? older?.[name] ?? null])
  return { ...cache, ...Object.fromEntries([...maps, ...records]) }
}

/** Keeps entries that the cache has lost in a change. They are stored as outdated entries, in `older`. */
export function keepAsOutdated(cache: OrgCache, previousEntries: CacheEntries): void {
  const maps = MAPS.map((name) => {
    const lost = Object.entries(previousEntries[name]).filter(([key]) => !(key in cache[name]))
    return [name, Object.fromEntries(lost)]
  })
  const records = RECORDS.map((name) => [name, cache[name] ? null : previousEntries[name]])
  cache.older = Object.fromEntries([...maps, ...records])
}

/** Key of the user's drafts. It contains a dot, so it can't be a folder's id. */
export const DRAFTS_KEY = '.drafts'

export const folderListKey = (teamId: string, parentId: string | null | undefined): string =>
  `${teamId}/${parentId ?? ''}`

export const createEmptyCache = (orgId: string, uid: string): OrgCache => ({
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

/** Checks a saved cache. Returns null if it belongs to another user or organisation, or has another format version. */
export function parseSavedCache(value: unknown, orgId: string, uid: string): OrgCache | null {
  const record = value as Partial<OrgCache> | null
  if (record?.v !== 1 || record.orgId !== orgId || record.uid !== uid) return null
  return { ...createEmptyCache(orgId, uid), ...record }
}
