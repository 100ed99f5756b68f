/**
 * An organisation's state and what every operation on it needs: the acting user, the time and the activity
 * log. Operations check everything before they change the state in place. An operation that fails therefore
 * changes nothing.
 */
import { t } from '../../i18n/index.ts'
import { StoreError, type StoreErrorCode } from '../../store/errors.ts'
import type { DataRegion } from '../governance.ts'
import type {
  DeveloperLogEntry,
  EkmState,
  IdpConfig,
  IdpConnection,
  IpAllowlist,
  NetworkRange,
  OrgDomain,
  OrgPolicy,
  ScimTokenInfo,
} from './identity-records.ts'
import type {
  Library,
  LibrarySetting,
  PluginApproval,
  PluginRequest,
  PrivatePlugin,
} from './library-plugin-records.ts'
import type {
  ActivityEntity,
  ActivityEvent,
  GuestRequest,
  OrgBillingGroup,
  OrgGroup,
  OrgPerson,
  OrgSettings,
  OrgTeam,
  OrgWorkspace,
  PersonRef,
  PlanTokenInfo,
  SeatRequest,
  UnassignedDrafts,
} from './records.ts'

export interface IdentityState {
  idp: IdpConfig | null
  scimToken: ScimTokenInfo | null
  domains: OrgDomain[]
  /** The TXT records found at each domain. */
  dns: Record<string, string[]>
  /** Domains that other organisations have verified. */
  taken: string[]
  region: DataRegion
  regionAvailable: boolean
  objects: { key: string; kind: 'file' | 'library'; name: string; region: DataRegion }[]
  /** Accounts that don't belong to the organisation although their email addresses are at its domains. */
  outside: PersonRef[]
  /**
   * Email addresses of people removed by admins. They don't become members automatically until a user
   * invites them again.
   */
  removed?: string[]
}

export interface GovernanceState {
  governancePlus: boolean
  callerIp: string
  allowlist: IpAllowlist
  networkRanges: NetworkRange[]
  /** Newest first. */
  policies: OrgPolicy[]
  /** When each person accepted each policy, by policy id and user id. */
  agreed: Record<string, Record<string, number>>
  ekm: EkmState
  files: { key: string; name: string; encrypted: boolean }[]
  /** Newest first. */
  developerLogs: DeveloperLogEntry[]
  /** All identity providers except the first, which is `idp` in `IdentityState`. */
  extraIdps: IdpConfig[]
  domainIdp: Record<string, string>
  scimTokens: Record<string, ScimTokenInfo>
}

export interface OrgState {
  id: string
  name: string
  iconUrl: string | null
  createdAt: number
  /** The last number used for the id of a new record. Ids count up from it. */
  counter: number
  people: OrgPerson[]
  teams: OrgTeam[]
  workspaces: OrgWorkspace[]
  billingGroups: OrgBillingGroup[]
  seatRequests: SeatRequest[]
  guestRequests: GuestRequest[]
  /** Newest first. */
  activity: ActivityEvent[]
  groups: OrgGroup[]
  unassigned: UnassignedDrafts[]
  settings: OrgSettings
  identity: IdentityState
  governance: GovernanceState
  libraries: Library[]
  librarySettings: Record<string, LibrarySetting>
  approvals: PluginApproval[]
  pluginRequests: PluginRequest[]
  privatePlugins: PrivatePlugin[]
  planTokens: PlanTokenInfo[]
}

/** An organisation's state together with the user who acts on it. */
export interface OrgContext {
  org: OrgState
  /** Id of the acting user. */
  me: string
  now(): number
  /**
   * Returns a random number from 0 to below 1. Secret tokens are generated with it, so the service must
   * provide a cryptographically secure source.
   */
  random(): number
  /** Base URL of the service, under which identity providers reach it. */
  origin: string
  client: { name: string; ip: string }
  /**
   * Connection data read from the identity provider that is being configured. Without it, synthetic data is
   * generated.
   */
  connection?: IdpConnection
}

/**
 * Throws an error with the message translated to the user's language. Messages that contain values must have
 * been translated with `t` before.
 */
export const refuse = (code: StoreErrorCode, message: string, detail?: unknown): never => {
  throw new StoreError(code, t(message), detail)
}

export const DAY = 86_400_000

export const nextRecordNumber = ({ org }: OrgContext): number => ++org.counter

export function requirePerson({ org }: OrgContext, id: string): OrgPerson {
  return (
    org.people.find((person) => person.id === id) ??
    refuse('not-found', "This person isn't in the organization any more")
  )
}

export function personRefOf(orgContext: OrgContext, id: string): PersonRef {
  const { email, name, picture, role } = requirePerson(orgContext, id)
  return { id, email, name, picture, role }
}

/** Removes the "+" suffix of an email address. Mail to both addresses reaches the same person. */
const mailboxOf = (email: string) => email.toLowerCase().replace(/\+[^@]*/, '')

/**
 * Returns a function that checks whether an admin has removed the person with an email address from the organisation.
 * Only an admin or an identity provider can add such a person again.
 * Removing `ada@example.com` also excludes `ada+work@example.com`. The reverse isn't true: a person's second account
 * can be removed without the first.
 */
export function removedEmailCheck({
  removed = [],
}: Pick<IdentityState, 'removed'>): (email: string) => boolean {
  const out = new Set(removed.map((email) => email.toLowerCase()))
  return (email) => out.has(email.toLowerCase()) || out.has(mailboxOf(email))
}

/** Allows people to join again whom an admin had removed, because they have been added or invited since. */
export function allowRejoining({ org }: OrgContext, emails: ReadonlySet<string>): void {
  const { identity } = org
  const back = new Set([...emails].map(mailboxOf))
  if (identity.removed) identity.removed = identity.removed.filter((email) => !back.has(mailboxOf(email)))
}

/**
 * Removes people from the admins of workspaces and billing groups, because they left or became guests.
 * Returns whether any of them was such an admin.
 */
export function removeAdminRoles(
  { workspaces, billingGroups }: Pick<OrgState, 'workspaces' | 'billingGroups'>,
  userIds: ReadonlySet<string>,
): boolean {
  const theirs = [...workspaces, ...billingGroups].filter(({ admins }) =>
    admins.some(({ id }) => userIds.has(id)),
  )
  for (const place of theirs) place.admins = place.admins.filter(({ id }) => !userIds.has(id))
  return theirs.length > 0
}

/** Returns the time at which a new guest's access expires, or null if it never does. */
export function newGuestExpiry({ org, now }: OrgContext): number | null {
  const days = org.governance.governancePlus ? org.settings.guestExpiryDays : null
  return days === null ? null : now() + days * DAY
}

export const isAdmin = (orgContext: OrgContext): boolean =>
  orgContext.org.people.some(({ id, role, pending }) => id === orgContext.me && role === 'admin' && !pending)

/** Returns what the acting user may manage: the organisation or some of its workspaces. */
export const adminScopeOf = (orgContext: OrgContext) => ({
  orgAdmin: isAdmin(orgContext),
  workspaces: new Set(
    orgContext.org.workspaces
      .filter(({ admins }) => admins.some(({ id }) => id === orgContext.me))
      .map(({ id }) => id),
  ),
  workspaceOf: orgContext.org.people.find(({ id }) => id === orgContext.me)?.workspaceId ?? null,
})

/**
 * Throws unless the acting user is an admin of the organisation or of a workspace. Returns which of these the user may
 * manage.
 */
export function requireAdminScope(orgContext: OrgContext) {
  const reach = adminScopeOf(orgContext)
  if (!reach.orgAdmin && reach.workspaces.size === 0) refuse('forbidden', 'Only admins can change this')
  return reach
}

export const orgEntity = ({ org }: OrgContext): ActivityEntity => ({
  type: 'org',
  id: org.id,
  name: org.name,
})
export const userEntity = ({ id, name, email }: PersonRef): ActivityEntity => ({
  type: 'user',
  id,
  name: name ?? email,
  email,
})
export const namedEntity = (type: string, { id, name }: { id: string; name: string }): ActivityEntity => ({
  type,
  id,
  name,
})

/** Adds an event at the start of the organisation's activity log. */
export function logEvent(
  orgContext: OrgContext,
  type: string,
  entity: ActivityEntity,
  details: Record<string, unknown> = {},
  teamId: string | null = null,
): void {
  const { org, me, client } = orgContext
  const actor = org.people.find(({ id }) => id === me)
  org.activity.unshift({
    id: String(900_000 + nextRecordNumber(orgContext)),
    timestamp: Math.floor(orgContext.now() / 1000),
    // null: the change was made automatically by an identity provider
    actor: actor ? { type: 'user', id: me, email: actor.email, name: actor.name ?? actor.email } : null,
    action: { type, details },
    entity,
    context: {
      client_name: client.name,
      ip_address: client.ip,
      is_vuzir_support_team_action: false,
      org_id: org.id,
      team_id: teamId,
    },
  } as ActivityEvent)
}

/** Updates the numbers of people and teams that are stored with workspaces and billing groups. */
export function updateMemberAndTeamCounts({ org }: OrgContext): void {
  const tally = (ids: (string | null)[]) => {
    const counts = new Map<string | null, number>()
    for (const id of ids) counts.set(id, (counts.get(id) ?? 0) + 1)
    return counts
  }
  const members = tally(org.people.map((person) => person.workspaceId))
  const teams = tally(org.teams.filter((team) => team.deletedAt === null).map((team) => team.workspaceId))
  const billed = tally(org.people.map((person) => person.billingGroupId))
  for (const workspace of org.workspaces) {
    workspace.memberCount = members.get(workspace.id) ?? 0
    workspace.teamCount = teams.get(workspace.id) ?? 0
  }
  for (const group of org.billingGroups) group.memberCount = billed.get(group.id) ?? 0
}

const randomCharacters = (orgContext: OrgContext, from: string, length: number): string =>
  Array.from({ length }, () => from[Math.floor(orgContext.random() * from.length)]).join('')
export const randomDigits = (orgContext: OrgContext, length: number) =>
  randomCharacters(orgContext, '0123456789', length)
export const randomHex = (orgContext: OrgContext, length: number) =>
  randomCharacters(orgContext, '0123456789abcdef', length)
export const randomKey = (orgContext: OrgContext, length: number) =>
  randomCharacters(orgContext, 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_', length)
export const randomAlphanumeric = (orgContext: OrgContext, length: number) =>
  randomCharacters(orgContext, '0123456789abcdefghijklmnopqrstuvwxyz', length)

/** Compares two values by their JSON. Objects with the same fields in a different order count as different. */
export const isEqualAsJson = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b)
