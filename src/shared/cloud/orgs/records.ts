/**
 * Records of an organisation, shared by the service and all pages. Times are in ms since 1970, except those
 * of the activity log.
 */
import type { FileExporting } from '../governance.ts'

export const SEATS = ['full', 'dev', 'collab', 'view'] as const
export type Seat = (typeof SEATS)[number]
/** Types of seats that a user can request. */
export const ASKED_SEATS = ['full', 'dev', 'collab'] as const
export type AskedSeat = (typeof ASKED_SEATS)[number]
export type OrgRole = 'admin' | 'member' | 'guest'
/** Types of files for which an organisation can choose default libraries. Social files have the type "buzz". */
export const LIBRARY_EDITOR_TYPES = ['design', 'vidudo', 'slides', 'buzz'] as const
export type LibraryEditorType = (typeof LIBRARY_EDITOR_TYPES)[number]

export interface PersonRef {
  id: string
  email: string
  name: string | null
  picture: string | null
  role: OrgRole
}

/** What an organisation's identity provider knows about a person. */
export interface PersonIdp {
  provisionedBy: 'scim' | 'jit'
  /**
   * Whether the identity provider lists the person as active. Null for people who were added when they first
   * logged in.
   */
  scimActive: boolean | null
  title: string
  /** Name from the identity provider. It is shown until the person logs in and has a name of their own. */
  displayName?: string
  externalId?: string
  employeeNumber?: string
  costCenter?: string
  organization?: string
  division?: string
  department?: string
  managerValue?: string
  managerDisplayName?: string
}

export interface OrgPerson extends PersonRef {
  seat: Seat
  workspaceId: string | null
  billingGroupId: string | null
  lastActiveAt: number | null
  joinedAt: number
  /** Whether the person was invited but hasn't joined yet. */
  pending: boolean
  /** Set in the response to an invitation if no email was sent to the person. */
  noLetter?: boolean
  teams: number
  twoFactor?: boolean
  guestExpiresAt?: number | null
  idp?: PersonIdp | null
}

export type SeatRule = 'automatic' | 'admin'

export interface OrgSettings {
  authMethod: 'any' | 'google' | 'saml'
  idleSessionTimeoutHours: number | null
  domainCapture: boolean
  externalContent: 'allowed' | 'restricted'
  defaultSeat: Seat
  seatApproval: Record<AskedSeat, SeatRule>
  teamCreation: 'members' | 'admins'
  guestMembership: 'allowed' | 'approval' | 'blocked'
  cursorChat: boolean
  audio: boolean
  passwordMode: 'free' | 'generated'
  openSessions: 'on' | 'off'
  twoFactorForGuests: boolean
  guestExpiryDays: number | null
  fileExporting: FileExporting
  discovery: boolean
  pluginApproval: 'all' | 'approved'
  pluginRequests: boolean
  widgetApproval: 'all' | 'approved'
  widgetRequests: boolean
  aiEnabled: boolean
  /** Monthly limit of AI credits for each member. Null for no limit. */
  aiCreditLimit: number | null
  publicLinks: boolean
  passwordRequired: boolean
  linkExpiryMaxHours: number | null
}
export type SettingsPatch = Partial<Omit<OrgSettings, 'seatApproval'>> & {
  seatApproval?: Partial<OrgSettings['seatApproval']>
}

export interface OrgInfo {
  id: string
  name: string
  iconUrl: string | null
  role: OrgRole
  seat: Seat
  workspaceId: string | null
  createdAt: number
  workspaceAdminOf: string[]
  billingGroupAdminOf: string[]
  counts: { members: number; guests: number; teams: number }
  settings: OrgSettings
  /**
   * Whether the organisation has the larger plan, which adds access rules and encryption keys. A missing value counts
   * as true.
   */
  governancePlus?: boolean
  /** When the user's own access expires, if the user is a guest. */
  guestExpiresAt?: number | null
  /** A rule that the user has to meet before they can access the organisation's content. */
  gate?: { kind: string; orgId: string; [field: string]: unknown } | null
}

export interface TeamMe {
  role: 'editor' | 'viewer'
  admin: boolean
  owner: boolean
  requested: boolean
}

export interface OrgTeam {
  id: string
  orgId: string
  name: string
  icon: string | null
  workspaceId: string | null
  visibility: 'visible' | 'hidden'
  orgAccess: 'none' | 'viewer' | 'editor'
  workspaceAccess: 'none' | 'viewer'
  me: TeamMe | null
  memberCount: number
  /** Number of the team's folders, which are called projects in the code. */
  projectCount: number
  description: string
  ownerId: string
  ownerName: string | null
  createdAt: number
  deletedAt: number | null
  adminCount: number
  fileCount: number
  lastEditedAt: number | null
}

export interface OrgFileAccess {
  role: string
  canEdit: boolean
  canComment: boolean
  canExport: boolean
  canDevMode: boolean
  canShare: boolean
  canManage: boolean
  capped: 'external' | 'seat' | null
  prototypeOnly: boolean
  via: string[]
}

export interface OrgFile {
  key: string
  name: string
  editorType: LibraryEditorType
  ownerId: string
  ownerName: string | null
  orgId: string
  teamId: string | null
  projectId: string | null
  updatedAt: number
  createdAt: number
  trashedAt: number | null
  thumbnailUrl: string | null
  /** Number of active branches. Missing in responses of older services. */
  branchCount?: number
  access: OrgFileAccess
  /** Key of the file's local copy on this device, or null if there is none. */
  fileKey: string | null
}

/** Sharing settings of a workspace. For missing fields the organisation's settings apply. */
export interface WorkspaceSharing {
  publicLinks?: boolean
  passwordRequired?: boolean
  linkExpiryMaxHours?: number | null
  fileExporting?: FileExporting
}

export interface OrgWorkspace {
  id: string
  name: string
  hidden: boolean
  admins: PersonRef[]
  defaultTeamIds: string[]
  memberCount: number
  teamCount: number
  createdAt: number
  sharing?: WorkspaceSharing | null
}

export interface OrgBillingGroup {
  id: string
  name: string
  admins: PersonRef[]
  memberCount: number
}

type RequestState = 'pending' | 'approved' | 'denied'

export interface SeatRequest {
  id: string
  userId: string
  person: { name: string | null; email: string; picture: string | null }
  seat: AskedSeat
  note: string
  state: RequestState
  createdAt: number
  answeredAt: number | null
  answeredBy: string | null
}

export interface GuestRequest {
  id: string
  email: string
  resource: { type: 'team' | 'project' | 'file'; name: string }
  role: 'editor' | 'viewer'
  invitedBy: { name: string | null; email: string }
  state: RequestState
  createdAt: number
}

export interface OrgGroup {
  id: string
  name: string
  description: string
  createdBy: string
  external: boolean
  members: PersonRef[]
  memberCount: number
  canManage: boolean
}

export interface AdminDashboard {
  members: number
  guests: number
  seats: Record<Seat, number>
  pendingSeatRequests: number
  pendingGuestRequests: number
  teams: number
  workspaces: number
  activeLast30Days: number
}

export interface ActivityEntity {
  type: string
  id: string
  name: string
  email?: string
  key?: string
  editor_type?: string
  link_access?: string
  proto_link_access?: string
}

export interface ActivityEvent {
  id: string
  /** In seconds since 1970, unlike all other times. */
  timestamp: number
  actor: { type: 'user'; id: string; email: string; name: string } | null
  action: { type: string; details: Record<string, unknown> }
  entity: ActivityEntity
  context: {
    client_name: string
    ip_address: string
    is_vuzir_support_team_action: boolean
    org_id: string
    team_id: string | null
  }
}

export interface ActivityPage {
  activity_logs: ActivityEvent[]
  cursor: string | null
  next_page: boolean
}

export interface ActivityQuery {
  events?: string[]
  email?: string
  teamId?: string
  /** In seconds since 1970, like `endTime`. */
  startTime?: number
  endTime?: number
  order?: 'asc' | 'desc'
  cursor?: string | null
  limit?: number
}

export interface PeopleQuery {
  text?: string
  role?: OrgRole
  seat?: Seat
  /** Id of a workspace, or "none" for people without one. The same applies to `billingGroupId`. */
  workspaceId?: string
  billingGroupId?: string
  /** Selects people who haven't been active since this time. */
  activeBefore?: number
}

export interface TeamQuery {
  text?: string
  workspaceId?: string
  includeHidden?: boolean
  includeDeleted?: boolean
}

export interface UnassignedDrafts {
  owner: { id: string; email: string; name: string | null; removedAt: number }
  files: OrgFile[]
}

export interface PlanTokenInfo {
  id: string
  description: string
  scopes: string[]
  kind: 'plan'
  orgId: string
  createdAt: number
  expiresAt: number | null
  lastUsedAt: number | null
}
