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
