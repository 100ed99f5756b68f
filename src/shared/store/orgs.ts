/** Requests about organisations, their teams and the teams' folders, which are called projects here. */
import type { OrgMember, OrgProject, TeamRequest } from '../cloud/org-routes.ts'
import type { OrganisationStore } from '../cloud/orgs/index.ts'
import type {
  AskedSeat,
  OrgFile,
  OrgGroup,
  OrgInfo,
  OrgRole,
  OrgTeam,
  SeatRequest,
} from '../cloud/orgs/records.ts'
import type { EditorType } from './records.ts'

/** An organisation to which the signed-in user belongs. */
export interface OrgSummary {
  id: string
  name: string
  role: OrgRole
  iconUrl: string | null
}

/**
 * Events about changes in organisations. They don't contain the new data, so pages that show it have to load it again.
 */
export type OrgEvent =
  | { type: 'orgs.changed' }
  | { type: 'org.updated' | 'teams.changed'; orgId: string }
  | { type: 'team.updated'; teamId: string }
  /** Sent when folders were changed. `parentId` is null for those directly in the team. */
  | { type: 'projects.changed'; teamId: string; parentId: string | null }
  /** Sent when files were changed. `projectId` is null for drafts. */
  | { type: 'files.changed'; orgId: string; projectId: string | null }
  /** Sent when the service can't be reached, so that the data shown for the organisation may be outdated. */
  | { type: 'cache.stale'; orgId: string; offline: true }
  | AccessBlocked

/** Sent when an organisation's access rules have rejected a request. */
export interface AccessBlocked {
  type: 'access.blocked'
  orgId: string | null
  code: string
  gate?: Record<string, unknown>
  fileKey?: string
}

export interface OrgPeople {
  people: { id: string; email: string; name: string; picture: string }[]
  groups: OrgGroup[]
}

export interface NewOrgFile {
  name?: string
  editorType?: EditorType
}
/** A new file of an organisation: the key of its local copy, and its data at the service. */
export interface CreatedOrgFile {
  fileKey: string
  file: OrgFile
}

export interface OrgSearch {
  teams: OrgTeam[]
  projects: OrgProject[]
  files: OrgFile[]
}

export interface OrgTrash {
  projects: OrgProject[]
  files: OrgFile[]
}

/**
 * A part of the list of files, which is sorted by last change, newest first. Skips `from` files and contains the next
 * `count`.
 */
export interface FileRange {
  from: number
  count: number
}

export interface OrgsRepository {
  list(): Promise<OrgSummary[]>
  get(orgId: string): Promise<OrgInfo>
  create(input: { name: string; importSharedFiles?: boolean }): Promise<OrgInfo>
  update(orgId: string, patch: { name: string }): Promise<OrgInfo>
  setIcon(orgId: string, image: Uint8Array): Promise<OrgInfo>
  removeIcon(orgId: string): Promise<OrgInfo>
  /** Returns an icon or a thumbnail as a URL that a page can show. */
  iconData(path: string | null): Promise<string | null>
  people(orgId: string, options?: { text?: string; limit?: number }): Promise<OrgPeople>
  drafts(orgId: string): Promise<OrgFile[]>
  trashedDrafts(orgId: string): Promise<OrgFile[]>
  /** Lists the deleted folders and files of all teams that the user may restore. */
  trashed(orgId: string): Promise<OrgTrash>
  createDraft(orgId: string, input?: NewOrgFile): Promise<CreatedOrgFile>
  /**
   * Lists all files that the user can see, or a part of them. The first part is available before the service has sent
   * the whole list.
   */
  files(orgId: string, part?: FileRange): Promise<OrgFile[]>
  search(orgId: string, text: string): Promise<OrgSearch>
  requestSeat(orgId: string, seat: AskedSeat, note?: string): Promise<SeatRequest>
  groups(orgId: string): Promise<OrgGroup[]>
  createGroup(
    orgId: string,
    input: { name: string; description?: string; userIds?: string[] },
  ): Promise<OrgGroup>
  updateGroup(groupId: string, patch: { name?: string; description?: string }): Promise<OrgGroup>
  setGroupMembers(groupId: string, change: { add?: string[]; remove?: string[] }): Promise<OrgGroup>
  deleteGroup(groupId: string): Promise<void>
  leave(orgId: string): Promise<void>
  remove(orgId: string, confirmName: string): Promise<void>
}

export interface TeamPage {
  team: OrgTeam
  folders: OrgProject[]
  members: OrgMember[]
  requests: TeamRequest[]
}
export type MemberRole = OrgMember['role']
/** Invites a person by email address, or a user group. */
export interface Invitation {
  email?: string
  groupId?: string
  role: MemberRole
}
export type TeamPatch = Partial<
  Pick<OrgTeam, 'name' | 'description' | 'orgAccess' | 'visibility' | 'workspaceId' | 'workspaceAccess'>
>

export interface TeamsRepository {
  /** Lists the user's own teams, or all teams that the user can see. */
  list(orgId: string, filter: 'mine' | 'browse'): Promise<OrgTeam[]>
  get(teamId: string): Promise<OrgTeam>
  page(teamId: string): Promise<TeamPage>
  create(
    orgId: string,
    input: { name: string } & Pick<TeamPatch, 'workspaceId' | 'orgAccess' | 'visibility'>,
  ): Promise<OrgTeam>
  update(teamId: string, patch: TeamPatch): Promise<OrgTeam>
  setIcon(teamId: string, image: Uint8Array): Promise<OrgTeam>
  removeIcon(teamId: string): Promise<OrgTeam>
  remove(teamId: string): Promise<void>
  restore(teamId: string): Promise<OrgTeam>
  transfer(teamId: string, userId: string): Promise<OrgTeam>
  members(teamId: string): Promise<OrgMember[]>
  invite(teamId: string, invitation: Invitation & { admin?: boolean }): Promise<OrgMember[]>
  setMember(
    teamId: string,
    principal: string,
    change: { role?: MemberRole; admin?: boolean },
  ): Promise<OrgMember[]>
  removeMember(teamId: string, principal: string): Promise<OrgMember[]>
  join(teamId: string): Promise<{ status: 'joined' | 'requested' }>
  leave(teamId: string): Promise<void>
  requests(teamId: string): Promise<TeamRequest[]>
  answerRequest(teamId: string, userId: string, approve: boolean): Promise<TeamRequest[]>
}

export interface ProjectPage {
  project: OrgProject
  team: OrgTeam | null
  folders: OrgProject[]
  files: OrgFile[]
  members: OrgMember[]
}
type FolderAccess = OrgProject['access']

export interface ProjectsRepository {
  list(teamId: string, parentId?: string | null): Promise<OrgProject[]>
  get(projectId: string): Promise<OrgProject>
  page(projectId: string): Promise<ProjectPage>
  create(
    teamId: string,
    input: { name: string; parentId?: string | null; access?: FolderAccess },
  ): Promise<OrgProject>
  update(projectId: string, patch: { name?: string; access?: FolderAccess }): Promise<OrgProject>
  move(projectId: string, to: { teamId: string; parentId?: string | null }): Promise<OrgProject>
  trash(projectId: string): Promise<void>
  restore(projectId: string): Promise<OrgProject>
  deleteForever(projectId: string): Promise<void>
  members(projectId: string): Promise<OrgMember[]>
  invite(projectId: string, invitation: Invitation): Promise<OrgMember[]>
  setMember(projectId: string, principal: string, role: MemberRole): Promise<OrgMember[]>
  removeMember(projectId: string, principal: string): Promise<OrgMember[]>
  files(projectId: string): Promise<OrgFile[]>
  createFile(projectId: string, input?: NewOrgFile): Promise<CreatedOrgFile>
  /** Moves files, which are identified by their keys at the service. Without a folder, they are moved to the drafts. */
  moveFiles(keys: string[], to: { projectId: string | null }): Promise<void>
  /** Moves a file that exists only on this device into a folder. */
  moveLocalFile(
    fileKey: string,
    projectId: string,
    content: { snapshot: Uint8Array; headSeq: number; duplicateOf?: string },
  ): Promise<OrgFile>
  trashFiles(keys: string[]): Promise<void>
  restoreFiles(keys: string[]): Promise<void>
  deleteFilesForever(keys: string[]): Promise<void>
  trashed(teamId: string): Promise<OrgTrash>
}

/** Requests of the console in which admins manage an organisation. */
export type AdminRepository = OrganisationStore['admin']
export type OrgLibrariesRepository = OrganisationStore['orgLibraries']
export type IdentityRepository = OrganisationStore['identity']
/** Requests about an organisation's rules, and about the user's own two-factor login. */
export type GovernanceRepository = OrganisationStore['governance'] & {
  twoFactor(): Promise<{ enabled: boolean; recoveryCodesLeft: number }>
  setupTwoFactor(): Promise<{ otpauthUrl: string; secret: string }>
  enableTwoFactor(code: string): Promise<{ recoveryCodes: string[] }>
  regenerateRecoveryCodes(code: string): Promise<{ recoveryCodes: string[] }>
  disableTwoFactor(code: string): Promise<void>
}
export type { OrgMember, OrgProject, TeamRequest }
