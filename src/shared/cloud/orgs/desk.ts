/**
 * An organisation's state and what every operation on it needs: who acts, when, and the log of what was done.
 * Operations check everything first, then change the state in place; a refusal therefore changes nothing.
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
import type {
  Library,
  LibrarySetting,
  PluginApproval,
  PluginRequest,
  PrivatePlugin,
} from './shelf-records.ts'

export interface IdentityState {
  idp: IdpConfig | null
  scimToken: ScimTokenInfo | null
  domains: OrgDomain[]
  /** The TXT records that a look at each domain finds. */
  dns: Record<string, string[]>
  /** Domains that other organisations have verified. */
  taken: string[]
  region: DataRegion
  regionAvailable: boolean
  objects: { key: string; kind: 'file' | 'library'; name: string; region: DataRegion }[]
  /** Accounts with addresses at the organisation's domains that don't belong to it. */
  outside: PersonRef[]
  /** Addresses that admins removed: they stay out until somebody invites them again. */
  removed?: string[]
}

export interface GovernanceState {
  governancePlus: boolean
  callerIp: string
  allowlist: IpAllowlist
  networkRanges: NetworkRange[]
  /** Newest first. */
  policies: OrgPolicy[]
  /** Policy, person, and when they agreed. */
  agreed: Record<string, Record<string, number>>
  ekm: EkmState
  files: { key: string; name: string; encrypted: boolean }[]
  /** Newest first. */
  developerLogs: DeveloperLogEntry[]
  /** Identity providers after the first. */
  extraIdps: IdpConfig[]
  domainIdp: Record<string, string>
  scimTokens: Record<string, ScimTokenInfo>
}

export interface OrgState {
  id: string
  name: string
  iconUrl: string | null
  createdAt: number
  /** The last number given to a new record. */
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

/** An organisation, with somebody acting on it. */
export interface Desk {
  org: OrgState
  /** The id of who acts. */
  me: string
  now(): number
  /** From 0 to below 1. Secrets are made of it: a service gives one that can't be guessed. */
  random(): number
  /** The address of the service, as identity providers call it. */
  origin: string
  client: { name: string; ip: string }
  /** What the identity provider of this call says of itself. Where nobody can ask it, one is made up. */
  connection?: IdpConnection
}

/** The sentence in the language of whoever is refused: texts with values in them come through `t` already. */
export const refuse = (code: StoreErrorCode, message: string, detail?: unknown): never => {
  throw new StoreError(code, t(message), detail)
}

export const DAY = 86_400_000

export const nextNumber = ({ org }: Desk): number => ++org.counter

export function personOf({ org }: Desk, id: string): OrgPerson {
  return (
    org.people.find((person) => person.id === id) ??
    refuse('not-found', "This person isn't in the organization any more")
  )
}

export function refOf(desk: Desk, id: string): PersonRef {
  const { email, name, picture, role } = personOf(desk, id)
  return { id, email, name, picture, role }
}

/** What follows a "+" leads to the same person. */
const mailbox = (email: string) => email.toLowerCase().replace(/\+[^@]*/, '')

/**
 * Says whom admins removed: only an admin or an identity provider lets them back in. An address keeps out its own further
 * ones, not the reverse: somebody's second account may go without them.
 */
export function removedFrom({ removed = [] }: Pick<IdentityState, 'removed'>): (email: string) => boolean {
  const out = new Set(removed.map((email) => email.toLowerCase()))
  return (email) => out.has(email.toLowerCase()) || out.has(mailbox(email))
}

/** Nothing that an admin did before keeps these addresses out any more. */
export function letBack({ org }: Desk, emails: ReadonlySet<string>): void {
  const { identity } = org
  const back = new Set([...emails].map(mailbox))
  if (identity.removed) identity.removed = identity.removed.filter((email) => !back.has(mailbox(email)))
}

/** Whoever left, or is a guest by now, manages no workspace and no billing group. Says whether somebody did. */
export function endManaging(
  { workspaces, billingGroups }: Pick<OrgState, 'workspaces' | 'billingGroups'>,
  ids: ReadonlySet<string>,
): boolean {
  const theirs = [...workspaces, ...billingGroups].filter(({ admins }) =>
    admins.some(({ id }) => ids.has(id)),
  )
  for (const place of theirs) place.admins = place.admins.filter(({ id }) => !ids.has(id))
  return theirs.length > 0
}

/** When the access of somebody ends who becomes a guest now; null for never. */
export function guestEnd({ org, now }: Desk): number | null {
  const days = org.governance.governancePlus ? org.settings.guestExpiryDays : null
  return days === null ? null : now() + days * DAY
}

export const isAdmin = (desk: Desk): boolean =>
  desk.org.people.some(({ id, role, pending }) => id === desk.me && role === 'admin' && !pending)

/** How far the word of whoever acts goes. */
export const reachOf = (desk: Desk) => ({
  orgAdmin: isAdmin(desk),
  workspaces: new Set(
    desk.org.workspaces.filter(({ admins }) => admins.some(({ id }) => id === desk.me)).map(({ id }) => id),
  ),
  workspaceOf: desk.org.people.find(({ id }) => id === desk.me)?.workspaceId ?? null,
})

/** For what admins of a workspace do too. Answers how far their word goes. */
export function requireAnyAdmin(desk: Desk) {
  const reach = reachOf(desk)
  if (!reach.orgAdmin && reach.workspaces.size === 0) refuse('forbidden', 'Only admins can change this')
  return reach
}

export const orgEntity = ({ org }: Desk): ActivityEntity => ({ type: 'org', id: org.id, name: org.name })
export const userEntity = ({ id, name, email }: PersonRef): ActivityEntity => ({
  type: 'user',
  id,
  name: name ?? email,
  email,
})
export const named = (type: string, { id, name }: { id: string; name: string }): ActivityEntity => ({
  type,
  id,
  name,
})

/** Writes what was done to the top of the organisation's log. */
export function log(
  desk: Desk,
  type: string,
  entity: ActivityEntity,
  details: Record<string, unknown> = {},
  teamId: string | null = null,
): void {
  const { org, me, client } = desk
  const actor = org.people.find(({ id }) => id === me)
  org.activity.unshift({
    id: String(900_000 + nextNumber(desk)),
    timestamp: Math.floor(desk.now() / 1000),
    // null: an identity provider, by itself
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

/** Brings the counts of workspaces and billing groups up to date with people and teams. */
export function recount({ org }: Desk): void {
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

const pick = (desk: Desk, from: string, length: number): string =>
  Array.from({ length }, () => from[Math.floor(desk.random() * from.length)]).join('')
export const randomDigits = (desk: Desk, length: number) => pick(desk, '0123456789', length)
export const randomHex = (desk: Desk, length: number) => pick(desk, '0123456789abcdef', length)
export const randomKey = (desk: Desk, length: number) =>
  pick(desk, 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_', length)
export const randomWord = (desk: Desk, length: number) =>
  pick(desk, '0123456789abcdefghijklmnopqrstuvwxyz', length)

/** Whether two plain values say the same. */
export const same = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b)
