import { emailDomain } from '../../src/shared/cloud/governance.ts'
import { markRightsChanged } from '../access/rights-changes.ts'
import { type NewNotification, storeOrMergeNotification } from '../comments/notifications.ts'
import type { Db } from '../engines/db.ts'

/**
 * People must accept before they become members of an organisation, because its rules affect their accounts. Until
 * then, their row in `org_people` has no account, or contains the new role in `offered`. They accept in their
 * notifications.
 */

/**
 * Returns a function that checks whether an email address is at a verified domain of the organisation. Such people join
 * without being asked.
 */
export async function createDomainCheck(db: Db, orgId: string): Promise<(email: string) => boolean> {
  const rows = await db.all<{ name: string }>(
    "SELECT name FROM org_names WHERE org_id = $1 AND kind = 'domain'",
    [orgId],
  )
  const own = new Set(rows.map(({ name }) => name))
  return (email) => own.has(emailDomain(email) ?? '')
}

export const isAtOrgDomain = async (db: Db, orgId: string, email: string): Promise<boolean> =>
  (await createDomainCheck(db, orgId))(email)

const CONFIRMED_USER_QUERY = 'SELECT id FROM users WHERE lower(email) = $2 AND confirmed_at IS NOT NULL'

/**
 * Adds a person to the organisation as a guest, because they were invited to a team, folder or file. They needn't
 * accept this, because the organisation's rules don't affect the accounts of guests. If they were also offered a higher
 * role, they must still accept that role.
 */
export async function activateInvitedGuest(t: Db, orgId: string, email: string): Promise<void> {
  const [entered] = await t.all<{ user_id: string; offered: string | null }>(
    `UPDATE org_people SET user_id = (${CONFIRMED_USER_QUERY}), role = 'guest',
       offered = CASE WHEN role = 'guest' THEN NULL ELSE role END
     WHERE org_id = $1 AND email = $2 AND user_id IS NULL AND EXISTS (${CONFIRMED_USER_QUERY}) RETURNING user_id, offered`,
    [orgId, email],
  )
  if (!entered) return
  if (entered.offered === null) await deleteInvitationNotification(t, orgId, entered.user_id)
  await markRightsChanged(t, `user:${entered.user_id}`)
}

/**
 * Applies the invitations to organisations that a newly confirmed email address has received. If the address is at an
 * organisation's own domain, the user becomes a member. If it was invited to a team, folder or file, the user becomes a
 * guest. Returns whether there were any invitations.
 */
export async function applyInvitations(t: Db, userId: string, email: string, now: number): Promise<boolean> {
  const waiting = await t.all<{ org_id: string; joined_at: number }>(
    'SELECT org_id, joined_at FROM org_people WHERE email = $1 AND user_id IS NULL',
    [email],
  )
  for (const { org_id: orgId } of waiting)
    if (await isAtOrgDomain(t, orgId, email)) {
      await t.all('UPDATE org_people SET user_id = $3 WHERE org_id = $1 AND email = $2', [
        orgId,
        email,
        userId,
      ])
      await notifyAddedByDomain(t, orgId, userId, now)
    } else if (await hasSharedContent(t, orgId, email)) await activateInvitedGuest(t, orgId, email)
  return waiting.length > 0
}

/** Whether an email address was invited to a team, folder or file of the organisation. */
async function hasSharedContent(t: Db, orgId: string, email: string): Promise<boolean> {
  const teams = 'SELECT id FROM teams WHERE org_id = $1'
  const places = await t.all(
    `SELECT team_id FROM team_members WHERE email = $2 AND team_id IN (${teams})
     UNION ALL SELECT folder_id FROM folder_members WHERE email = $2
       AND folder_id IN (SELECT id FROM folders WHERE team_id IN (${teams}))
     UNION ALL SELECT file_key FROM members WHERE email = $2
       AND file_key IN (SELECT key FROM files WHERE org_id = $1) LIMIT 1`,
    [orgId, email],
  )
  return places.length > 0
}

/**
 * Returns new notifications that ask users to accept an invitation to an organisation. Users who already have such a
 * notification get no second one. `filter` selects all invitations of an organisation, or all invitations to an email
 * address.
 */
export async function createInvitationNotifications(
  db: Db,
  filter: { orgId: string } | { email: string },
  actorId: string | null = null,
): Promise<NewNotification[]> {
  const [column, value] = 'orgId' in filter ? ['p.org_id', filter.orgId] : ['p.email', filter.email]
  const rows = await db.all<{ org_id: string; name: string; user_id: string; role: string; admin: string }>(
    `SELECT p.org_id, o.name, u.id AS user_id, COALESCE(p.offered, p.role) AS role,
       (SELECT a.user_id FROM org_people a WHERE a.org_id = p.org_id AND a.role = 'admin' AND a.user_id IS NOT NULL
        ORDER BY a.joined_at, a.email LIMIT 1) AS admin
     FROM org_people p JOIN orgs o ON o.id = p.org_id AND o.deleted_at IS NULL
     JOIN users u ON lower(u.email) = p.email AND u.confirmed_at IS NOT NULL
     WHERE ${column} = $1 AND (p.user_id IS NULL OR p.offered IS NOT NULL) AND NOT EXISTS (
       SELECT 1 FROM notifications n WHERE n.user_id = u.id AND n.kind = 'org_invite' AND n.thread_id = p.org_id
         AND n.state IS NULL)`,
    [value],
  )
  return rows.map(({ org_id: threadId, name: text, user_id: userId, role, admin }) => ({
    userId,
    kind: 'org_invite',
    actorId: actorId ?? admin,
    threadId,
    text,
    role,
  }))
}

/** Notifies a user that they are now a member of an organisation, because it owns the domain of their email address. */
export async function notifyAddedByDomain(
  t: Db,
  orgId: string,
  userId: string,
  now: number,
  actorId: string | null = null,
): Promise<void> {
  const [org] = await t.all<{ name: string; admin: string | null }>(
    `SELECT name, (SELECT user_id FROM org_people WHERE org_id = $1 AND role = 'admin' AND user_id IS NOT NULL
       ORDER BY joined_at, email LIMIT 1) AS admin FROM orgs WHERE id = $1`,
    [orgId],
  )
  const by = actorId ?? org?.admin ?? null
  if (org && by !== userId)
    await storeOrMergeNotification(
      t,
      { userId, kind: 'org_domain_captured', actorId: by, threadId: orgId, text: org.name },
      now,
    )
}

/** Deletes the notification that asks a user whether they accept an invitation, because it no longer applies. */
export const deleteInvitationNotification = (t: Db, orgId: string, userId: string) =>
  t.all(
    "DELETE FROM notifications WHERE kind = 'org_invite' AND thread_id = $1 AND user_id = $2 AND state IS NULL",
    [orgId, userId],
  )
