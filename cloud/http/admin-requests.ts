import type { SeatRequest } from '../../src/shared/cloud/orgs/records.ts'
import { sendNotificationCounts } from '../comments/inbox-messages.ts'
import type { NewNotification } from '../comments/notifications.ts'
import { sendNotifications } from '../comments/send-notifications.ts'
import type { Db } from '../engines/db.ts'
import { addLogEvent } from '../orgs/activity-log.ts'
import { type LoggedInActor, notifyOrgAndRecheckRights, notifyPeople, requireOrg } from '../orgs/orgs.ts'
import { runOrgRulesAndStore } from '../orgs/run-org-rules.ts'
import { requirePrincipalEmail, setTeamMember } from '../orgs/team-members.ts'
import { requireTeam, type Team } from '../orgs/teams.ts'
import { Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'

/**
 * Requests of members that admins decide about, such as a different seat. All admins who may decide about a request get
 * a notification. As soon as one of them has decided, all these notifications show the decision. They share a thread
 * ID, see `requestThreadId`.
 */

type AdminRequestKind = 'guest_request' | 'seat_request' | 'team_join_request'

/**
 * Returns the thread ID under which all notifications of one request are stored. `placeId` is the ID of the
 * organisation or team.
 */
export const requestThreadId = (placeId: string, id: string) => `${placeId}/${id}`

/**
 * Marks all notifications of a request as answered. Returns the users who had one. Call `sendNotificationCounts` for
 * them after the commit.
 */
export async function markRequestNotificationsAnswered(
  t: Db,
  kind: AdminRequestKind,
  threadId: string,
  isApproved: boolean,
): Promise<string[]> {
  const asked = await t.all<{ user_id: string }>(
    `UPDATE notifications SET state = $3 WHERE kind = $1 AND thread_id = $2 AND state IS NULL RETURNING user_id`,
    [kind, threadId, isApproved ? 'approved' : 'denied'],
  )
  return asked.map(({ user_id }) => user_id)
}

/** Notifies all admins of an organisation except the user who caused the notification. */
export async function notifyOrgAdmins(
  service: Service,
  orgId: string,
  notification: Omit<NewNotification, 'userId'>,
) {
  const admins = await service.db.all<{ user_id: string }>(
    "SELECT user_id FROM org_people WHERE org_id = $1 AND role = 'admin' AND user_id IS NOT NULL AND user_id <> $2",
    [orgId, notification.actorId],
  )
  await sendNotifications(
    service,
    admins.map(({ user_id: userId }) => ({ userId, ...notification })),
  )
}

export async function notifyAdminsOfSeatRequest(
  service: Service,
  actor: LoggedInActor,
  orgId: string,
  request: SeatRequest,
) {
  const { id: actorId } = actor.caller.user
  // A new request for a seat replaces the member's older ones.
  const older = await service.db.all<{ user_id: string }>(
    `DELETE FROM notifications WHERE kind = 'seat_request' AND actor_id = $1 AND thread_id LIKE $2
       AND state IS NULL RETURNING user_id`,
    [actorId, requestThreadId(orgId, '%')],
  )
  for (const { user_id } of older) await sendNotificationCounts(service, user_id)
  if (request.state !== 'pending') return
  const threadId = requestThreadId(orgId, request.id)
  await notifyOrgAdmins(service, orgId, {
    kind: 'seat_request',
    actorId,
    threadId,
    role: request.seat,
    text: request.note,
  })
}

export async function answerSeatRequest(
  service: Service,
  actor: LoggedInActor,
  orgId: string,
  requestId: string,
  isApproved: boolean,
) {
  const { request, asked } = await service.db.tx(async (t) => {
    const org = await requireOrg(t, actor.caller, orgId, 'admin')
    const request = await runOrgRulesAndStore(service, t, org, actor, ({ admin }) =>
      admin.answerSeatRequest(orgId, requestId, isApproved),
    )
    return {
      request,
      asked: await markRequestNotificationsAnswered(
        t,
        'seat_request',
        requestThreadId(orgId, requestId),
        isApproved,
      ),
    }
  })
  for (const userId of asked) await sendNotificationCounts(service, userId)
  await sendNotifications(service, [
    {
      userId: request.userId,
      kind: isApproved ? 'seat_request_approved' : 'seat_request_denied',
      actorId: actor.caller.user.id,
      role: request.seat,
    },
  ])
  // The member's seat may have changed, so applications reload their organisations.
  await notifyOrgAndRecheckRights(service, orgId, { what: 'orgs' })
  return request
}

/** Notifies a team's admins that a member of the organisation wants to join the team. */
export async function notifyTeamJoinRequest(service: Service, actor: LoggedInActor, team: Team) {
  const leading = await service.db.all<{ user_id: string }>(
    `SELECT p.user_id FROM team_members m JOIN org_people p ON p.org_id = $2 AND p.email = m.email
     WHERE m.team_id = $1 AND m.admin = 1 AND p.user_id IS NOT NULL`,
    [team.id, team.org_id],
  )
  const { id: actorId } = actor.caller.user
  const threadId = requestThreadId(team.id, actorId)
  const news = { kind: 'team_join_request', actorId, threadId, text: team.name }
  await sendNotifications(
    service,
    leading.map(({ user_id: userId }) => ({ userId, ...news })),
  )
}

export async function answerTeamJoinRequest(
  service: Service,
  actor: LoggedInActor,
  teamId: string,
  userId: string,
  isApproved: boolean,
) {
  const { team, asked } = await service.db.tx(async (t) => {
    const team = await requireTeam(t, actor.caller, teamId, 'manage')
    const waiting = await t.all(
      'DELETE FROM team_requests WHERE team_id = $1 AND user_id = $2 RETURNING user_id',
      [team.id, userId],
    )
    if (waiting.length === 0) throw new Refusal('already', 'This request was answered')
    const asked = await markRequestNotificationsAnswered(
      t,
      'team_join_request',
      requestThreadId(team.id, userId),
      isApproved,
    )
    if (!isApproved) return { team, asked }
    const email = await requirePrincipalEmail(t, team.org_id, `u:${userId}`)
    await setTeamMember(t, team.id, email, { role: 'editor', admin: false })
    const org = await requireOrg(t, actor.caller, team.org_id)
    const entity = { type: 'team', id: team.id, name: team.name }
    await addLogEvent(service, t, org, actor, 'team_member_add', entity, { email }, team.id)
    return { team, asked }
  })
  for (const asker of asked) await sendNotificationCounts(service, asker)
  await notifyOrgAndRecheckRights(service, team.org_id, { what: 'team', teamId: team.id })
  notifyPeople(service, [userId], { what: 'teams', orgId: team.org_id })
}
