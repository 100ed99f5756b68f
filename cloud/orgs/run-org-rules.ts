import { createOrgOperations, type OrganisationRules } from '../../src/shared/cloud/orgs/index.ts'
import {
  type OrgContext,
  removeAdminRoles,
  updateMemberAndTeamCounts,
} from '../../src/shared/cloud/orgs/org-context.ts'
import type { OrgPerson, PersonIdp } from '../../src/shared/cloud/orgs/records.ts'
import type { Db } from '../engines/db.ts'
import { runWithLocale } from '../language.ts'
import type { Service } from '../service.ts'
import { type Actor, storeLogEvents } from './activity-log.ts'
import { returnFilesToOwners } from './org-files.ts'
import { readOrgContext, readStatePart, storeOrgChanges, storeStatePart } from './org-state.ts'
import type { Org } from './orgs.ts'

/**
 * Returns the people of an organisation, or only the one with `email`, in the order in which they joined. Until a
 * person has joined, their ID is their email address.
 */
export async function readOrgPeople(db: Db, orgId: string, email?: string): Promise<OrgPerson[]> {
  const ofOne = (table: string) => (email === undefined ? '' : `AND ${table}.email = $2`)
  const rows = await db.all<{
    email: string
    user_id: string | null
    role: OrgPerson['role']
    seat: OrgPerson['seat']
    joined_at: number
    name: string | null
    picture: string | null
    two_factor: number
    active_at: number | null
    teams: number
    workspace_id: string | null
    billing_group_id: string | null
    expires_at: number | null
    idp: string | null
    offered: OrgPerson['role'] | null
  }>(
    `SELECT p.email, p.user_id, p.role, p.offered, p.seat, p.joined_at, p.workspace_id, p.billing_group_id, p.expires_at, p.idp,
       u.name, u.picture,
       CASE WHEN u.two_factor IS NULL THEN 0 ELSE 1 END AS two_factor,
       CASE WHEN p.role = 'guest' THEN (
         SELECT MAX(v.at) FROM opened v JOIN files f ON f.key = v.file_key WHERE f.org_id = $1 AND v.user_id = p.user_id)
       ELSE (SELECT MAX(active_at) FROM auth_sessions s WHERE s.user_id = p.user_id) END AS active_at,
       COALESCE(c.teams, 0) AS teams
     FROM org_people p LEFT JOIN users u ON u.id = p.user_id
     LEFT JOIN (SELECT m.email, COUNT(*) AS teams FROM team_members m JOIN teams t ON t.id = m.team_id
                WHERE t.org_id = $1 AND t.deleted_at IS NULL ${ofOne('m')} GROUP BY m.email) c ON c.email = p.email
     WHERE p.org_id = $1 ${ofOne('p')} ORDER BY p.joined_at, p.email`,
    email === undefined ? [orgId] : [orgId, email],
  )
  return rows.map(({ idp: said, ...row }) => {
    const idp: PersonIdp | null = said === null ? null : JSON.parse(said)
    const role = row.offered ?? row.role
    // Anybody can be made a guest without being asked. So the organisation only learns whether a guest uses two-factor
    // login after the guest has opened one of its files.
    const isStranger = row.role === 'guest' && row.active_at === null
    return {
      id: row.user_id ?? row.email,
      email: row.email,
      name: row.name || idp?.displayName || null,
      picture: row.picture || null,
      role,
      seat: row.seat,
      workspaceId: row.workspace_id,
      billingGroupId: row.billing_group_id,
      lastActiveAt: row.active_at,
      joinedAt: row.joined_at,
      pending: row.user_id === null || row.offered !== null,
      teams: row.teams,
      twoFactor: row.two_factor === 1 && !isStranger,
      ...(role === 'guest' && { guestExpiresAt: row.expires_at }),
      idp,
    }
  })
}

/**
 * Runs an operation on an organisation's stored state, on behalf of one of its people. Stores the changes and new log
 * entries. `extendContext` adds data that only some operations need.
 */
export async function runOrgRulesAndStore<T>(
  service: Service,
  t: Db,
  org: Org,
  actor: Actor,
  run: (rules: OrganisationRules, orgContext: OrgContext) => T,
  extendContext?: (orgContext: OrgContext) => void,
): Promise<T> {
  const orgContext = await readOrgContext(service, t, org, actor, await readOrgPeople(t, org.id))
  extendContext?.(orgContext)
  const before = structuredClone(orgContext.org)
  const read = new Set(orgContext.org.activity)
  updateMemberAndTeamCounts(orgContext)
  const answer = runWithLocale(actor.languages ?? '', () => run(createOrgOperations(orgContext), orgContext))
  await storeOrgChanges(service, t, orgContext, before)
  for (const { email, id } of before.people)
    if (!orgContext.org.people.some((person) => person.email === email))
      await removePersonFromOrg(service, t, org.id, { email, id }, actor.heir ?? actor.caller.user.id)
  await storeLogEvents(t, {
    ...orgContext.org,
    activity: orgContext.org.activity.filter((event) => !read.has(event)),
  })
  return answer
}

/**
 * Removes a person from an organisation, with all their roles and access in it. Their teams and files go to the user
 * `successorId`.
 */
export async function removePersonFromOrg(
  service: Service,
  t: Db,
  orgId: string,
  { email, id }: { email: string; id: string },
  successorId: string,
) {
  const teams = 'SELECT id FROM teams WHERE org_id = $1'
  await t.all(
    `DELETE FROM notifications WHERE kind = 'org_invite' AND thread_id = $1 AND state IS NULL
       AND user_id IN (SELECT id FROM users WHERE id = $3 OR lower(email) = $2)`,
    [orgId, email, id],
  )
  await t.all('DELETE FROM org_people WHERE org_id = $1 AND email = $2', [orgId, email])
  await t.all(`DELETE FROM team_members WHERE email = $2 AND team_id IN (${teams})`, [orgId, email])
  await t.all(
    `DELETE FROM folder_members WHERE email = $2
       AND folder_id IN (SELECT id FROM folders WHERE team_id IN (${teams}))`,
    [orgId, email],
  )
  await t.all('DELETE FROM group_people WHERE org_id = $1 AND email = $2', [orgId, email])
  const workspaces = await readStatePart(t, orgId, 'workspaces')
  const billingGroups = await readStatePart(t, orgId, 'billingGroups')
  if (removeAdminRoles({ workspaces, billingGroups }, new Set([id]))) {
    await storeStatePart(t, orgId, 'workspaces', workspaces)
    await storeStatePart(t, orgId, 'billingGroups', billingGroups)
  }
  await t.all(`DELETE FROM team_requests WHERE user_id = $2 AND team_id IN (${teams})`, [orgId, id])
  await t.all(
    `INSERT INTO team_members (team_id, email, role, admin)
     SELECT t.id, p.email, 'editor', 1 FROM teams t JOIN org_people p ON p.org_id = t.org_id AND p.user_id = $3
     WHERE t.org_id = $1 AND t.owner_id = $2
     ON CONFLICT (team_id, email) DO UPDATE SET role = 'editor', admin = 1`,
    [orgId, id, successorId],
  )
  for (const table of ['members', 'prototype_members'])
    await t.all(
      `DELETE FROM ${table} WHERE email = $2 AND file_key IN (SELECT key FROM files WHERE org_id = $1)`,
      [orgId, email],
    )
  // The person's files stay in the organisation. Their drafts are marked with `left_by`, until an admin decides what
  // happens to them.
  if (successorId) {
    const [user] = await t.all<{ name: string }>('SELECT name FROM users WHERE id = $1', [id])
    const leftBy = JSON.stringify({ id, email, name: user?.name || null, removedAt: service.now() })
    await t.all(
      `UPDATE files SET left_by = $3 WHERE org_id = $1 AND owner_id = $2 AND folder_id IS NULL
         AND left_by IS NULL AND main_key IS NULL`,
      [orgId, id, leftBy],
    )
    await t.all('UPDATE files SET owner_id = $3 WHERE org_id = $1 AND owner_id = $2', [
      orgId,
      id,
      successorId,
    ])
  }
  await t.all('UPDATE teams SET owner_id = $3 WHERE org_id = $1 AND owner_id = $2', [orgId, id, successorId])
}

/**
 * Removes an account from all its organisations before it is deleted. If it was the only admin, the member who joined
 * first becomes an admin. An organisation without other members is deleted.
 */
export async function removeFromAllOrgs(service: Service, t: Db, userId: string) {
  const own = await t.all<{ org_id: string; email: string }>(
    'SELECT org_id, email FROM org_people WHERE user_id = $1',
    [userId],
  )
  for (const { org_id: orgId, email } of own) {
    const [heir] = await t.all<{ user_id: string }>(
      `SELECT user_id FROM org_people WHERE org_id = $1 AND user_id <> $2 AND role <> 'guest'
       ORDER BY CASE role WHEN 'admin' THEN 0 ELSE 1 END, joined_at, email LIMIT 1`,
      [orgId, userId],
    )
    await removePersonFromOrg(service, t, orgId, { email, id: userId }, heir?.user_id ?? '')
    if (heir)
      await t.all("UPDATE org_people SET role = 'admin' WHERE org_id = $1 AND user_id = $2", [
        orgId,
        heir.user_id,
      ])
    else {
      await t.all('UPDATE orgs SET deleted_at = created_at WHERE id = $1', [orgId])
      // No members are left, but guests may own files in the organisation. Give these files back to them.
      await returnFilesToOwners(t, orgId)
    }
  }
}
