import type { GuestRequest } from '../../src/shared/cloud/orgs/records.ts'
import { tellRights } from '../access/revs.ts'
import { ring } from '../comments/ring.ts'
import { tellCounts } from '../comments/tell.ts'
import type { Entry } from '../orgs/members.ts'
import { type By, type Org, orgOf, tellOrg } from '../orgs/orgs.ts'
import { joinAsked } from '../orgs/requests.ts'
import { withRules } from '../orgs/rules.ts'
import type { Service } from '../service.ts'
import { askName, ringAdmins, settleAsk } from './asks.ts'
import { type InvitedTo, inviteByLetter } from './orgs.ts'

type InvitationContext = By & { languages: string }

/**
 * Sends notifications and emails after an invitation to a team, folder or file: to the invited person, or to the admins
 * who must approve a guest first. Returns false if a person who is new to the organisation gets no email, so that the
 * inviter can tell them.
 */
export async function tellInvited(
  service: Service,
  { caller: { user }, languages }: InvitationContext,
  org: Org,
  email: string,
  entry: Entry,
  /** The team or folder to which the person was invited; omitted if they were a member of it before */
  invitedTo?: InvitedTo & { type: 'team' | 'project'; id: string; role: string },
): Promise<boolean> {
  if (invitedTo && typeof entry === 'string') {
    const [person] = await service.db.all<{ user_id: string | null }>(
      'SELECT user_id FROM org_people WHERE org_id = $1 AND email = $2',
      [org.id, email],
    )
    if (person?.user_id && person.user_id !== user.id) {
      const { type, id, name: text, role } = invitedTo
      const threadId = askName(org.id, id)
      const kind = `${type}_invite` as const
      await ring(service, [{ userId: person.user_id, actorId: user.id, threadId, kind, role, text }])
    }
  }
  if (entry === 'known') return true
  if (entry === 'new') {
    const isTold = await inviteByLetter(service, org, user, email, languages, { place: invitedTo })
    await tellOrg(service, org.id, { what: 'orgs' })
    return isTold
  }
  const threadId = askName(org.id, entry.id)
  await ringAdmins(service, org.id, { kind: 'guest_request', actorId: user.id, threadId, text: email })
  await tellOrg(service, org.id, { what: 'org' })
  return true
}

/**
 * Approves or denies the invitation of a guest as an admin. It then disappears from the open requests of the other
 * admins.
 */
export async function answerGuest(
  service: Service,
  actor: InvitationContext,
  orgId: string,
  requestId: string,
  isApproved: boolean,
): Promise<GuestRequest> {
  const { db } = service
  const { request, org, asked } = await db.tx(async (t) => {
    const org = await orgOf(t, actor.caller, orgId, 'admin')
    const request = await withRules(service, t, org, actor, ({ admin }) =>
      admin.answerGuestRequest(orgId, requestId, isApproved),
    )
    if (isApproved) await joinAsked(t, orgId, request, service.now())
    return { request, org, asked: await settleAsk(t, 'guest_request', askName(orgId, requestId), isApproved) }
  })
  for (const userId of asked) await tellCounts(service, userId)
  if (isApproved) {
    const { type, id: fileKey } = request.resource as { type: string; id?: string }
    if (type === 'file' && fileKey) tellRights(service, `file:${fileKey}`)
    await inviteByLetter(service, org, actor.caller.user, request.email, actor.languages, {
      place: request.resource,
    })
    await tellOrg(service, orgId, { what: 'teams' })
  }
  await tellOrg(service, orgId, { what: 'org' })
  return request
}
