import type { OrgMember } from '../../src/shared/cloud/org-routes.ts'
import type { FileRow } from '../access/access.ts'
import { orgAccessPolicyFor } from '../access/org-limits.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { notFound, Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import { isRemovedFromOrg } from './domain-capture.ts'
import type { Folder } from './folders.ts'
import type { PendingGuest } from './guest-approval.ts'
import { activateInvitedGuest, isAtOrgDomain } from './org-membership.ts'
import { type LoggedInActor, type Org, orgSettingsOf, requireOrg } from './orgs.ts'
import { runOrgRulesAndStore } from './run-org-rules.ts'
import type { Role, Team } from './teams.ts'
import { groupsWithAccess } from './user-groups.ts'

const MEMBER_TABLES = {
  team: { table: 'team_members', column: 'team_id', admin: 'm.admin' },
  folder: { table: 'folder_members', column: 'folder_id', admin: '0' },
} as const
type MemberContainer = keyof typeof MEMBER_TABLES

async function readMembers(
  db: Db,
  kind: MemberContainer,
  teamOrFolderId: string,
  team: Team,
): Promise<OrgMember[]> {
  const { table, column, admin } = MEMBER_TABLES[kind]
  const rows = await db.all<{
    email: string
    role: Role
    admin: number
    user_id: string | null
    account_email: string | null
    name: string | null
    picture: string | null
  }>(
    `SELECT m.email, m.role, ${admin} AS admin, p.user_id, u.email AS account_email, u.name, u.picture
     FROM ${table} m JOIN org_people p ON p.org_id = $2 AND p.email = m.email
     LEFT JOIN users u ON u.id = p.user_id
     WHERE m.${column} = $1 ORDER BY lower(COALESCE(u.name, m.email)), m.email`,
    [teamOrFolderId, team.org_id],
  )
  const groups = (await groupsWithAccess(db, team.org_id, teamOrFolderId)).map(({ group, role, admin }) => ({
    principal: `g:${group.id}`,
    person: null,
    email: null,
    pending: false,
    owner: false,
    inherited: false,
    group: { name: group.name, memberCount: group.memberCount },
    role,
    admin,
  }))
  const people = rows.map(({ user_id: userId, ...row }) => ({
    principal: userId ? `u:${userId}` : `e:${row.email}`,
    person: userId
      ? {
          id: userId,
          email: row.account_email ?? row.email,
          name: row.name ?? '',
          picture: row.picture ?? '',
        }
      : null,
    group: null,
    email: userId ? null : row.email,
    pending: userId === null,
    role: row.role,
    admin: row.admin === 1,
    owner: kind === 'team' && userId === team.owner_id,
    inherited: false,
  }))
  return [...groups, ...people]
}

export const teamMembers = (db: Db, team: Team) => readMembers(db, 'team', team.id, team)

/** Returns the members of a folder, followed by those who have access through its parent folders or its team. */
export async function readEffectiveFolderMembers(
  db: Db,
  team: Team,
  folders: Map<string, Folder>,
  folder: Folder,
): Promise<OrgMember[]> {
  const members = await readMembers(db, 'folder', folder.id, team)
  const known = new Set(members.map(({ principal }) => principal))
  let at: Folder | undefined = folder
  while (at && at.access === 'inherited') {
    const around = folders.get(at.parent_id ?? '')
    const given = around ? await readMembers(db, 'folder', around.id, team) : await teamMembers(db, team)
    for (const member of given) {
      if (known.has(member.principal)) continue
      known.add(member.principal)
      members.push({ ...member, inherited: true })
    }
    at = around
  }
  return members
}

export async function setTeamMember(
  t: Db,
  teamId: string,
  email: string,
  { role, admin }: { role: Role; admin: boolean },
) {
  await t.all(
    `INSERT INTO team_members (team_id, email, role, admin) VALUES ($1, $2, $3, $4)
     ON CONFLICT (team_id, email) DO UPDATE SET role = excluded.role, admin = excluded.admin`,
    [teamId, email, role, admin],
  )
  await t.all(
    `DELETE FROM team_requests WHERE team_id = $1
       AND user_id IN (SELECT user_id FROM org_people WHERE email = $2 AND user_id IS NOT NULL)`,
    [teamId, email],
  )
}

export const setFolderMember = (t: Db, folderId: string, email: string, role: Role) =>
  t.all(
    `INSERT INTO folder_members (folder_id, email, role) VALUES ($1, $2, $3)
     ON CONFLICT (folder_id, email) DO UPDATE SET role = excluded.role`,
    [folderId, email, role],
  )

/** Returns the ID of a user group from a principal such as "g:12", or null if the principal is a person. */
export const groupIdOf = (principal: string): string | null =>
  principal.startsWith('g:') ? principal.slice(2) : null

/** Returns a person's email address. `principal` is "u:" with their user ID, or "e:" with the email address itself. */
export async function requirePrincipalEmail(db: Db, orgId: string, principal: string): Promise<string> {
  const [kind, name] = [principal.slice(0, 2), principal.slice(2)]
  const column = kind === 'u:' ? 'user_id' : kind === 'e:' ? 'email' : null
  const person =
    column &&
    (await firstRow(
      db.all<{ email: string }>(`SELECT email FROM org_people WHERE org_id = $1 AND ${column} = $2`, [
        orgId,
        column === 'email' ? name.toLowerCase() : name,
      ]),
    ))
  if (!person) throw notFound()
  return person.email
}

/**
 * The result of an invitation: the person was in the organisation before, they were just added, or an admin must
 * approve them first.
 */
export type InvitationResult = 'known' | 'new' | PendingGuest

/**
 * Adds an invited person to the organisation, unless they already belong to it. People with an email address at the
 * organisation's own domain become members, all others become guests. An admin must approve people who were removed
 * from the organisation before, and guests if the organisation requires it.
 */
export async function inviteOrRequestApproval(
  service: Service,
  t: Db,
  org: Org,
  actor: LoggedInActor,
  email: string,
  { role, resource }: Pick<PendingGuest, 'role' | 'resource'>,
): Promise<InvitationResult> {
  if (await isInOrg(t, org.id, email)) {
    await activateInvitedGuest(t, org.id, email)
    return 'known'
  }
  if (org.role === 'guest') throw adminsOnlyError()
  const isOurs = await isAtOrgDomain(t, org.id, email)
  const { guestMembership } = orgSettingsOf(org)
  if (!isOurs && guestMembership === 'blocked') throw guestsBlockedError()
  const needsWord = (!isOurs && guestMembership === 'approval') || (await isRemovedFromOrg(t, org.id, email))
  const entry = await runOrgRulesAndStore(service, t, org, actor, ({ admin, orgs }): InvitationResult => {
    if (needsWord && org.role !== 'admin')
      return orgs.askForGuest(org.id, { email, role, resource }) as PendingGuest
    // People who may edit need a seat that includes editing.
    const seat = role === 'editor' ? ('full' as const) : ('view' as const)
    admin.addPeople(org.id, { emails: [email], ...(isOurs ? { role: 'member' } : { role: 'guest', seat }) })
    return 'new'
  })
  if (entry === 'new') await activateInvitedGuest(t, org.id, email)
  return entry
}

/**
 * Throws if the organisation's rules forbid inviting a person to a prototype. Such an invitation can't wait for an
 * admin's approval. If guests need approval, it is therefore only allowed if public links are allowed too, because
 * these would show the prototype anyway.
 */
export async function requireInvitationAllowed(
  db: Db,
  file: FileRow,
  inviterId: string,
  email: string,
): Promise<void> {
  const bounds = await orgAccessPolicyFor(db, file, inviterId)
  const orgId = file.org_id ?? ''
  if (!bounds || (await isInOrg(db, orgId, email))) return
  const { role, settings } = bounds
  if (role !== 'admin' && (await isRemovedFromOrg(db, orgId, email))) throw adminsOnlyError()
  if (await isAtOrgDomain(db, orgId, email)) return
  if (settings.guestMembership === 'blocked') throw guestsBlockedError()
  if (settings.guestMembership === 'approval' && role !== 'admin' && !settings.publicLinks)
    throw adminsOnlyError()
}

const guestsBlockedError = () => new Refusal('guest_blocked', 'This organization lets nobody in from outside')

export const adminsOnlyError = () =>
  new Refusal('admins_only', 'Only an admin of the organization can invite somebody from outside')

export const isInOrg = async (db: Db, orgId: string, email: string): Promise<boolean> => {
  const found = await db.all('SELECT email FROM org_people WHERE org_id = $1 AND email = $2', [orgId, email])
  return found.length > 0
}

/**
 * Called when a file is moved into an organisation. Adds the people with whom the file is shared as guests, so that the
 * organisation's rules apply to them. People who were removed from the organisation before lose access to the file.
 */
export async function addFileMembersToOrg(
  service: Service,
  t: Db,
  actor: LoggedInActor,
  fileKey: string,
  orgId: string,
): Promise<void> {
  await unshareWithRemovedPeople(t, fileKey, orgId)
  const outsiders = await t.all<{ email: string; role: Role }>(
    `SELECT lower(m.email) AS email, m.role FROM members m WHERE m.file_key = $1
       AND NOT EXISTS (SELECT 1 FROM org_people p WHERE p.org_id = $2 AND p.email = lower(m.email))`,
    [fileKey, orgId],
  )
  if (outsiders.length === 0) return
  const org = await requireOrg(t, actor.caller, orgId, 'member')
  if (orgSettingsOf(org).guestMembership === 'blocked')
    throw new Refusal(
      'guest_blocked',
      'People from outside have this file, and this organization lets none in',
    )
  await runOrgRulesAndStore(service, t, org, actor, ({ admin }) => {
    for (const { email, role } of outsiders)
      admin.addPeople(orgId, { emails: [email], role: 'guest', seat: role === 'editor' ? 'full' : 'view' })
  })
  for (const { email } of outsiders) await activateInvitedGuest(t, orgId, email)
}

async function unshareWithRemovedPeople(t: Db, fileKey: string, orgId: string): Promise<void> {
  const invited = await t.all<{ email: string }>(
    `SELECT lower(email) AS email FROM members WHERE file_key = $1
     UNION SELECT lower(email) FROM prototype_members WHERE file_key = $1`,
    [fileKey],
  )
  for (const { email } of invited) {
    if ((await isInOrg(t, orgId, email)) || !(await isRemovedFromOrg(t, orgId, email))) continue
    for (const table of ['members', 'prototype_members'])
      await t.all(`DELETE FROM ${table} WHERE file_key = $1 AND lower(email) = $2`, [fileKey, email])
  }
}
