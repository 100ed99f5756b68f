import { userEntity } from '../../src/shared/cloud/orgs/org-context.ts'
import type { OrgRole } from '../../src/shared/cloud/orgs/records.ts'
import { markRightsChanged, recheckRights } from '../access/rights-changes.ts'
import { sendNotificationCounts } from '../comments/inbox-messages.ts'
import { sendNotifications } from '../comments/send-notifications.ts'
import { firstRow } from '../engines/db.ts'
import { addLogEvent } from '../orgs/activity-log.ts'
import { createInvitationNotifications } from '../orgs/org-membership.ts'
import { type LoggedInActor, notifyOrgAndRecheckRights, notifyPeople } from '../orgs/orgs.ts'
import { removePersonFromOrg } from '../orgs/run-org-rules.ts'
import { Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'

/**
 * Notifies people whom an admin has just added to an organisation, or given a higher role, and asks whether they
 * accept. People with an email address at the organisation's own domain are members already, so they are only informed.
 */
export async function notifyInvitedMembers(
  service: Service,
  actor: LoggedInActor,
  orgId: string,
  addedEmails: readonly string[] = [],
) {
  const { id: actorId } = actor.caller.user
  await sendNotifications(service, await createInvitationNotifications(service.db, { orgId }, actorId))
  // People at the organisation's own domain have joined automatically, and their notification is already stored. Only
  // send them their new number of unread notifications.
  const people = await service.db.all<{ email: string; user_id: string }>(
    'SELECT email, user_id FROM org_people WHERE org_id = $1 AND user_id IS NOT NULL',
    [orgId],
  )
  for (const { email, user_id: userId } of people)
    if (addedEmails.includes(email)) await sendNotificationCounts(service, userId)
}

interface InvitedPerson {
  email: string
  user_id: string | null
  role: OrgRole
  offered: OrgRole | null
  name: string
}

/** Accepts or declines an invitation to an organisation for the user who was invited. */
export async function answerOrgInvitation(
  service: Service,
  actor: LoggedInActor,
  orgId: string,
  isAccepted: boolean,
) {
  const { db } = service
  const { user } = actor.caller
  const email = user.email.toLowerCase()
  await db.tx(async (t) => {
    const entry = await firstRow(
      t.all<InvitedPerson>(
        `SELECT p.email, p.user_id, p.role, p.offered, o.name
         FROM org_people p JOIN orgs o ON o.id = p.org_id AND o.deleted_at IS NULL
         JOIN users u ON u.id = $2 AND u.confirmed_at IS NOT NULL
         WHERE p.org_id = $1
           AND ((p.user_id = $2 AND p.offered IS NOT NULL) OR (p.user_id IS NULL AND p.email = $3))`,
        [orgId, user.id, email],
      ),
    )
    if (!entry) throw new Refusal('already', 'This invitation isn’t there any more')
    await t.all(
      `UPDATE notifications SET state = $3, read_at = COALESCE(read_at, $4)
       WHERE kind = 'org_invite' AND thread_id = $1 AND user_id = $2 AND state IS NULL`,
      [orgId, user.id, isAccepted ? 'approved' : 'denied', service.now()],
    )
    const org = { id: orgId, name: entry.name }
    const role = entry.offered ?? entry.role
    const person = userEntity({ id: user.id, email, name: user.name || null, picture: null, role })
    if (isAccepted) {
      await t.all(
        `UPDATE org_people SET user_id = $3, role = $4, offered = NULL, joined_at = $5,
           expires_at = CASE WHEN $4 = 'guest' THEN expires_at ELSE NULL END WHERE org_id = $1 AND email = $2`,
        [orgId, entry.email, user.id, role, service.now()],
      )
      // Restart the idle time of the user's sessions. Otherwise the organisation's limit could log them out as soon as
      // they accept.
      await t.all('UPDATE auth_sessions SET active_at = $2 WHERE user_id = $1', [user.id, service.now()])
      await addLogEvent(
        service,
        t,
        org,
        actor,
        role === 'guest' ? 'org_user_create_external' : 'org_user_create',
        person,
      )
    } else if (entry.user_id !== null)
      // The user declined, but remains a guest with access to everything that they were invited to before.
      await t.all('UPDATE org_people SET offered = NULL WHERE org_id = $1 AND email = $2', [
        orgId,
        entry.email,
      ])
    else {
      await addLogEvent(service, t, org, actor, 'org_user_delete', person)
      await removePersonFromOrg(service, t, orgId, { email: entry.email, id: entry.email }, '')
    }
    await markRightsChanged(t, `user:${user.id}`)
  })
  recheckRights(service, `user:${user.id}`)
  notifyPeople(service, [user.id], { what: 'orgs' })
  await notifyOrgAndRecheckRights(service, orgId, { what: 'org' })
  await sendNotificationCounts(service, user.id)
}
