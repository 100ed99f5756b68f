import type { GuestRequest } from '../../src/shared/cloud/orgs/records.ts'
import { recheckRights } from '../access/rights-changes.ts'
import { sendNotificationCounts } from '../comments/inbox-messages.ts'
import { sendNotifications } from '../comments/send-notifications.ts'
import { addApprovedGuest } from '../orgs/guest-approval.ts'
import { type LoggedInActor, notifyOrgAndRecheckRights, type Org, requireOrg } from '../orgs/orgs.ts'
import { runOrgRulesAndStore } from '../orgs/run-org-rules.ts'
import type { InvitationResult } from '../orgs/team-members.ts'
import type { Service } from '../service.ts'
import { markRequestNotificationsAnswered, notifyOrgAdmins, requestThreadId } from './admin-requests.ts'
import { type InvitationTarget, sendOrgInvitationEmail } from './orgs.ts'

type InvitationContext = LoggedInActor & { languages: string }

/**
 * Sends notifications and emails after a person was invited to a team, folder or file. They go to the person, or to the
 * admins if these must approve a guest first. Returns false if the person is new to the organisation but gets no email,
 * so that the inviter can tell them.
 */
export async function notifyAfterInvitation(
  service: Service,
  { caller: { user }, languages }: InvitationContext,
  org: Org,
  inviteeEmail: string,
  result: InvitationResult,
  /** The team or folder to which the person was invited; omitted if they were a member of it before */
  invitedTo?: InvitationTarget & { type: 'team' | 'project'; id: string; role: string },
): Promise<boolean> {
  if (invitedTo && typeof result === 'string') {
    const [person] = await service.db.all<{ user_id: string | null }>(
      'SELECT user_id FROM org_people WHERE org_id = $1 AND email = $2',
      [org.id, inviteeEmail],
    )
    if (person?.user_id && person.user_id !== user.id) {
      const { type, id, name: text, role } = invitedTo
      const threadId = requestThreadId(org.id, id)
      const kind = `${type}_invite` as const
      await sendNotifications(service, [
        { userId: person.user_id, actorId: user.id, threadId, kind, role, text },
      ])
    }
  }
  if (result === 'known') return true
  if (result === 'new') {
    const isTold = await sendOrgInvitationEmail(service, org, user, inviteeEmail, languages, {
      place: invitedTo,
    })
    await notifyOrgAndRecheckRights(service, org.id, { what: 'orgs' })
    return isTold
  }
  const threadId = requestThreadId(org.id, result.id)
  await notifyOrgAdmins(service, org.id, {
    kind: 'guest_request',
    actorId: user.id,
    threadId,
    text: inviteeEmail,
  })
  await notifyOrgAndRecheckRights(service, org.id, { what: 'org' })
  return true
}

/**
 * Approves or denies the invitation of a guest as an admin. It then disappears from the open requests of the other
 * admins.
 */
export async function answerGuestRequest(
  service: Service,
  actor: InvitationContext,
  orgId: string,
  requestId: string,
  isApproved: boolean,
): Promise<GuestRequest> {
  const { db } = service
  const { request, org, asked } = await db.tx(async (t) => {
    const org = await requireOrg(t, actor.caller, orgId, 'admin')
    const request = await runOrgRulesAndStore(service, t, org, actor, ({ admin }) =>
      admin.answerGuestRequest(orgId, requestId, isApproved),
    )
    if (isApproved) await addApprovedGuest(t, orgId, request, service.now())
    return {
      request,
      org,
      asked: await markRequestNotificationsAnswered(
        t,
        'guest_request',
        requestThreadId(orgId, requestId),
        isApproved,
      ),
    }
  })
  for (const userId of asked) await sendNotificationCounts(service, userId)
  if (isApproved) {
    const { type, id: fileKey } = request.resource as { type: string; id?: string }
    if (type === 'file' && fileKey) recheckRights(service, `file:${fileKey}`)
    await sendOrgInvitationEmail(service, org, actor.caller.user, request.email, actor.languages, {
      place: request.resource,
    })
    await notifyOrgAndRecheckRights(service, orgId, { what: 'teams' })
  }
  await notifyOrgAndRecheckRights(service, orgId, { what: 'org' })
  return request
}
