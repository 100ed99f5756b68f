/*
 * Loads an organisation's state into one object for an operation, and afterwards writes back what
 * differs from an earlier copy. Parts kept as JSON are laid over initial values, then completed
 * with data from other tables, such as the last use of tokens and the acting user's policy
 * agreements. Changes are found by comparing JSON text, so the caller must pass a copy of the
 * state that the operation hasn't touched. Domains are stored before people, because whether
 * somebody joins directly or must accept first depends on the domains in the database.
 */
import { IDLE_DEFAULT_HOURS } from '../../src/shared/cloud/governance.ts'
import {
  logEvent,
  namedEntity,
  type OrgContext,
  type OrgState,
} from '../../src/shared/cloud/orgs/org-context.ts'
import type { OrgPerson } from '../../src/shared/cloud/orgs/records.ts'
import { revokeForbiddenSharing } from '../access/forbidden-links.ts'
import { enforcedRanges } from '../access/reserved-networks.ts'
import { markRightsChanged } from '../access/rights-changes.ts'
import { userByEmail } from '../accounts/users.ts'
import type { Db } from '../engines/db.ts'
import type { Service } from '../service.ts'
import { accessConditionsOf } from './access-conditions.ts'
import type { Actor } from './activity-log.ts'
import { storeDomainsAndTenants } from './domains.ts'
import { createDomainCheck, deleteInvitationNotification, notifyAddedByDomain } from './org-membership.ts'
import { type Org, orgSettingsOf } from './orgs.ts'
import { findTeams, toOrgTeam } from './teams.ts'
import { deleteGroupAccess, storeGroupMembers, withCurrentMembers } from './user-groups.ts'

/** The parts of an organisation's state that are stored as JSON in the table `org_parts` */
const STATE_PARTS = [
  'counter',
  'workspaces',
  'billingGroups',
  'seatRequests',
  'guestRequests',
  'groups',
  'identity',
  'governance',
  'planTokens',
  'approvals',
  'pluginRequests',
  'librarySettings',
] as const
/**
 * The return type of `initialStateParts` is built from this, so a name added to the list above
 * doesn't compile until it has an initial value there.
 */
type StatePart = (typeof STATE_PARTS)[number]

const HOUR_MS = 3_600_000

/**
 * Builds new objects on each call, because `readOrgContext` and `addTokenLastUsedTimes` write into
 * them. The counter is drawn anew each time too: a random 7 gives 1000 + 3 * 1000 = 4000. The
 * highest possible start is about 2.1 * 10^12, far below the limit for exact integers.
 */
const initialStateParts = (): Pick<OrgState, StatePart> => ({
  // The IDs of user groups and workspaces are created from this counter. It starts at a random number, so that
  // organisations don't use the same IDs.
  counter: 1000 + Math.floor((crypto.getRandomValues(new Uint32Array(1))[0] ?? 0) / 2) * 1000,
  workspaces: [],
  billingGroups: [],
  seatRequests: [],
  guestRequests: [],
  groups: [],
  planTokens: [],
  approvals: [],
  pluginRequests: [],
  librarySettings: {},
  identity: {
    idp: null,
    scimToken: null,
    domains: [],
    dns: {},
    taken: [],
    region: 'default',
    regionAvailable: false,
    objects: [],
    outside: [],
  },
  governance: {
    governancePlus: false,
    callerIp: '',
    allowlist: { enabled: false, ranges: [] },
    networkRanges: [],
    policies: [],
    agreed: {},
    ekm: { enabled: false, state: null, checkedAt: null },
    files: [],
    developerLogs: [],
    extraIdps: [],
    domainIdp: {},
    scimTokens: {},
  },
})

/** Returns one part of an organisation's state as it was last stored, or its initial value. */
export async function readStatePart<P extends StatePart>(
  db: Db,
  orgId: string,
  part: P,
): Promise<OrgState[P]> {
  const [row] = await db.all<{ value: string }>(
    'SELECT value FROM org_parts WHERE org_id = $1 AND part = $2',
    [orgId, part],
  )
  // The stored value is returned as it is, without the additions of `readOrgContext`, such as the
  // last use of tokens.
  return row ? JSON.parse(row.value) : (initialStateParts()[part] as OrgState[P])
}

/** Reads the state of an organisation on which its operations run, including the user who runs them. */
export async function readOrgContext(
  service: Service,
  t: Db,
  org: Org,
  actor: Actor,
  people: OrgPerson[],
): Promise<OrgContext> {
  const me = actor.caller.user.id
  const rows = await t.all<{ part: StatePart; value: string }>(
    'SELECT part, value FROM org_parts WHERE org_id = $1',
    [org.id],
  )
  const kept = Object.fromEntries(rows.map(({ part, value }) => [part, JSON.parse(value)]))
  // The spread is shallow: a stored part replaces the initial one as a whole, and its fields
  // aren't merged. Everything in `parts` was created in this call, so the lines below can change
  // it in place.
  const parts = { ...initialStateParts(), ...kept } as Pick<OrgState, StatePart>
  parts.governance.callerIp = actor.ip
  parts.groups = withCurrentMembers(parts.groups, people)
  await addTokenLastUsedTimes(t, org.id, parts)
  const acks = await t.all<{ policy_id: string; at: number }>(
    'SELECT policy_id, at FROM policy_acks WHERE user_id = $1',
    [me],
  )
  // Replaces whatever the stored part holds here, so that an operation sees the agreements of the
  // acting user only. A row for policy `p1` becomes `{ p1: { [me]: at } }`, the shape that
  // `storeOrgChanges` reads.
  parts.governance.agreed = Object.fromEntries(acks.map(({ policy_id, at }) => [policy_id, { [me]: at }]))
  const teams = await findTeams(t, me, 't.org_id = $2', [org.id])
  return createOrgContext(service, org, actor, {
    people,
    teams: teams.map((team) => toOrgTeam(team, me)),
    ...parts,
  })
}

/**
 * Creates the state for an organisation's operations from the given parts. All other parts have their initial values,
 * so use this only for operations that don't read them.
 */
export function createOrgContext(
  service: Service,
  org: Org,
  actor: Actor,
  state: Partial<OrgState>,
): OrgContext {
  return {
    me: actor.caller.user.id,
    now: service.now,
    // Dividing a 32-bit number by 2^32 gives at least 0 and less than 1, as `Math.random` does:
    // 2^31 becomes 0.5.
    random: () => (crypto.getRandomValues(new Uint32Array(1))[0] ?? 0) / 2 ** 32,
    origin: service.origin,
    client: { name: actor.client, ip: actor.ip },
    org: {
      id: org.id,
      name: org.name,
      createdAt: org.created_at,
      iconUrl: null,
      people: [],
      teams: [],
      settings: orgSettingsOf(org),
      activity: [],
      unassigned: [],
      libraries: [],
      privatePlugins: [],
      ...initialStateParts(),
      ...state,
    },
  }
}

/** Adds to each access token when it was last used, which is stored in a separate table. */
async function addTokenLastUsedTimes(
  t: Db,
  orgId: string,
  { planTokens, identity, governance }: Pick<OrgState, StatePart>,
) {
  const rows = await t.all<{ id: string; last_used_at: number | null }>(
    'SELECT id, last_used_at FROM org_tokens WHERE org_id = $1 AND last_used_at IS NOT NULL',
    [orgId],
  )
  const used = new Map(rows.map((row) => [row.id, row.last_used_at]))
  // Changes the token objects in place and overwrites a `lastUsedAt` that was stored along with
  // the part. Tokens without a row were never used and get null. The check is needed because
  // `scimToken` can be null.
  for (const token of [...planTokens, identity.scimToken, ...Object.values(governance.scimTokens)])
    if (token) token.lastUsedAt = used.get(token.id) ?? null
}

/**
 * Used for storing and for comparing. The order of keys counts, so equal objects with differently
 * ordered keys look changed, which only costs an extra write.
 */
const text = (value: unknown) => JSON.stringify(value)

/**
 * Overwrites the whole part, so `value` must be complete. Data that was only loaded for an
 * operation must be removed first, for which `storeOrgChanges` uses `toStoredPart`.
 */
export const storeStatePart = <P extends StatePart>(t: Db, orgId: string, part: P, value: OrgState[P]) =>
  t.all(
    `INSERT INTO org_parts (org_id, part, value) VALUES ($1, $2, $3)
     ON CONFLICT (org_id, part) DO UPDATE SET value = excluded.value`,
    [orgId, part, text(value)],
  )

/**
 * Returns a part of the organisation's state as it is stored. Leaves out data from other tables, which was only loaded
 * for an operation.
 */
function toStoredPart(org: OrgState, part: StatePart) {
  const { identity, governance, [part]: whole } = org
  // Blank values for the fields of `identity` that aren't kept in this JSON. Of that part, only
  // `idp`, `scimToken`, `domains` and `region` are stored with their current values.
  const { objects, outside, dns, taken, regionAvailable } = initialStateParts().identity
  if (part === 'identity') return { ...identity, objects, outside, dns, taken, regionAvailable }
  return part === 'governance' ? { ...governance, files: [], developerLogs: [], callerIp: '' } : whole
}

/**
 * Stores everything that an operation has changed in an organisation, except that it doesn't delete removed people.
 * `runOrgRulesAndStore` does that.
 */
export async function storeOrgChanges(
  service: Service,
  t: Db,
  context: OrgContext,
  previousOrg: OrgState,
): Promise<void> {
  const { org, me } = context
  for (const part of STATE_PARTS)
    if (text(org[part]) !== text(previousOrg[part]))
      await storeStatePart(t, org.id, part, toStoredPart(org, part))
  // A new group has no entry in this map, so it counts as changed and its members are stored.
  // Groups that are missing from the new state lose their access below.
  const groups = new Map(previousOrg.groups.map((group) => [group.id, text(group)]))
  for (const group of org.groups)
    if (groups.get(group.id) !== text(group)) await storeGroupMembers(t, org.id, group)
  for (const { id } of previousOrg.groups)
    if (!org.groups.some((group) => group.id === id)) await deleteGroupAccess(t, id)
  // Writes only the acting user's agreements, and only if their time is new. Rows are added or
  // updated but not deleted, so an agreement that is missing from `org` stays in the table.
  for (const [policy, agreed] of Object.entries(org.governance.agreed))
    if (agreed[me] && agreed[me] !== previousOrg.governance.agreed[policy]?.[me])
      await t.all(
        `INSERT INTO policy_acks (policy_id, user_id, at) VALUES ($1, $2, $3)
         ON CONFLICT (policy_id, user_id) DO UPDATE SET at = excluded.at`,
        [policy, me, agreed[me]],
      )
  // Must come before `storeChangedPeople`, which compares email addresses with the domains in the
  // database, not with those in `org`.
  await storeDomainsAndTenants(t, org)
  await storeChangedPeople(service, t, context, previousOrg)
  const teams = new Map(previousOrg.teams.map((team) => [team.id, text(team)]))
  for (const team of org.teams) {
    if (teams.get(team.id) === text(team)) continue
    const old = previousOrg.teams.find(({ id }) => id === team.id)
    if (old && old.workspaceId !== team.workspaceId)
      await revokeForbiddenSharing(
        t,
        linkRulesOfWorkspace(previousOrg, old.workspaceId),
        service.now(),
        'folder_id IN (SELECT id FROM folders WHERE team_id = $1)',
        [team.id],
      )
    // This only updates existing rows. A team that was created in the state alone wouldn't get a
    // row here.
    await t.all(
      `UPDATE teams SET workspace_id = $2, workspace_access = $3, visibility = $4, org_access = $5 WHERE id = $1`,
      [team.id, team.workspaceId, team.workspaceAccess, team.visibility, team.orgAccess],
    )
  }

  // Without conditions the text is `null` in JSON, which is turned into an SQL NULL below, so that
  // the column doesn't contain the word.
  const gates = text(accessConditionsOf(org))
  // Without a limit of its own, the organisation gets the default number of hours. A limit of 12
  // hours is stored as 12 * 3,600,000 = 43,200,000 ms.
  const timeout = org.settings.idleSessionTimeoutHours
  await t.all('UPDATE orgs SET settings = $2, gates = $3, idle_ms = $4, networks = $5 WHERE id = $1', [
    org.id,
    text(org.settings),
    gates === 'null' ? null : gates,
    (timeout ?? IDLE_DEFAULT_HOURS) * HOUR_MS,
    enforcedRanges(org),
  ])
  if (timeout !== previousOrg.settings.idleSessionTimeoutHours)
    // Restart the idle time of all members' sessions, so that a shorter limit doesn't log anybody out immediately.
    await t.all(
      `UPDATE auth_sessions SET active_at = $2
       WHERE user_id IN (SELECT user_id FROM org_people WHERE org_id = $1 AND role <> 'guest')`,
      [org.id, service.now()],
    )
}

/**
 * The workspace's own sharing rules take precedence over the organisation's settings of the same
 * name. If the ID is null or unknown, nothing is spread and the organisation's settings apply
 * alone.
 */
const linkRulesOfWorkspace = ({ settings, workspaces }: OrgState, workspaceId: string | null) => ({
  ...settings,
  ...workspaces.find(({ id }) => id === workspaceId)?.sharing,
})

/** Stores people who were added to an organisation, and changes to the others. */
export async function storeChangedPeople(
  service: Service,
  t: Db,
  context: OrgContext,
  previousOrg: OrgState,
) {
  const { org, me } = context
  const known = new Map(
    previousOrg.people.map((person) => {
      // People without an account have their email address as their ID. Somebody who has an
      // account but is still pending counts as a guest below, because they haven't accepted their
      // higher role yet.
      const hasAccount = person.id !== person.email
      return [
        person.email,
        {
          text: text(person),
          workspaceId: person.workspaceId,
          isGuest: hasAccount && (person.role === 'guest' || person.pending),
        },
      ]
    }),
  )
  const isAtDomain = await createDomainCheck(t, org.id)
  for (const person of org.people) {
    const old = known.get(person.email)?.text
    if (old === text(person)) continue
    const { email, role, seat, workspaceId, billingGroupId, guestExpiresAt = null, idp } = person
    const isOurs = isAtDomain(email)
    // Only new people at an own domain are linked to their account at once, and only if its
    // address is confirmed. Others are stored without an account until they accept.
    const account = old || !isOurs ? undefined : await userByEmail(t, email)
    // Guests who get a higher role must accept it first, because the organisation's rules would then affect their whole
    // account. People at the organisation's own domain needn't accept.
    const isGuest = known.get(email)?.isGuest === true
    // If a guest from another domain is made an admin, their row keeps the role `guest` and
    // `offered` becomes `admin`. At an own domain, the role becomes `admin` immediately and
    // `offered` stays null.
    const offered = isGuest && role !== 'guest' && !isOurs ? role : null
    // On conflict, `user_id` and `joined_at` keep their values. While a role is offered, the old
    // `expires_at` is kept as well, because the new value is null for any role but guest, and the
    // person's access as a guest would otherwise lose its end.
    await t.all(
      `INSERT INTO org_people
         (org_id, email, user_id, role, seat, joined_at, workspace_id, billing_group_id, expires_at, idp, offered)
       VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10, $11)
       ON CONFLICT (org_id, email) DO UPDATE SET role = excluded.role, seat = excluded.seat,
         workspace_id = excluded.workspace_id, billing_group_id = excluded.billing_group_id,
         expires_at = CASE WHEN excluded.offered IS NULL THEN excluded.expires_at ELSE org_people.expires_at END,
         idp = excluded.idp, offered = excluded.offered`,
      [
        org.id,
        email,
        account?.confirmed_at ? account.id : null,
        offered ? 'guest' : role,
        seat,
        service.now(),
        workspaceId,
        billingGroupId,
        role === 'guest' ? guestExpiresAt : null,
        idp ? text(idp) : null,
        offered,
      ],
    )
    // Either the offer was withdrawn or the role no longer needs to be accepted, so an open
    // question is obsolete. `person.id` is a user ID here, because `isGuest` requires an account.
    if (isGuest && !offered) await deleteInvitationNotification(t, org.id, person.id)
    // If `me` is empty, null makes `notifyAddedByDomain` name the organisation's earliest admin as
    // the actor.
    if (account?.confirmed_at) await notifyAddedByDomain(t, org.id, account.id, service.now(), me || null)
    // New people count as having had no workspace, so joining with one adds them to its default
    // teams. A change to no workspace adds nothing, as none is found.
    if (role !== 'guest' && workspaceId !== (known.get(email)?.workspaceId ?? null))
      await addToDefaultTeams(t, context, person)
    const userId = old ? person.id : account?.id
    if (userId && userId !== email) await markRightsChanged(t, `user:${userId}`)
  }
}

/** Adds a person to the default teams of their workspace. */
async function addToDefaultTeams(t: Db, context: OrgContext, { email, workspaceId }: OrgPerson) {
  const workspace = context.org.workspaces.find(({ id }) => id === workspaceId)
  for (const id of workspace?.defaultTeamIds ?? []) {
    // The list of default teams can contain teams that have since been deleted or moved to another
    // workspace. They are skipped.
    const [team] = await t.all<{ id: string; name: string; org_access: string }>(
      'SELECT id, name, org_access FROM teams WHERE id = $1 AND workspace_id = $2 AND deleted_at IS NULL',
      [id, workspaceId],
    )
    if (!team) continue
    const role = team.org_access === 'viewer' ? 'viewer' : 'editor'
    // Somebody who is already in the team keeps their role. The insert then returns no row, so
    // nothing is logged.
    const added = await t.all(
      `INSERT INTO team_members (team_id, email, role, admin) VALUES ($1, $2, $3, $4)
       ON CONFLICT (team_id, email) DO NOTHING RETURNING email`,
      [id, email, role, false],
    )
    if (added.length > 0) logEvent(context, 'team_member_add', namedEntity('team', team), { email, role }, id)
  }
}
