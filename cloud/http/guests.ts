import type { GuestRequest } from '../../src/shared/cloud/orgs/records.ts'
import { tellRights } from '../access/revs.ts'
import { ring, tellCounts } from '../comments/tell.ts'
import type { Entry } from '../orgs/members.ts'
import { type By, type Org, orgOf, tellOrg } from '../orgs/orgs.ts'
import { joinAsked } from '../orgs/requests.ts'
import { withRules } from '../orgs/rules.ts'
import type { Service } from '../service.ts'
import { inviteByLetter } from './orgs.ts'

type Inviting = By & { languages: string }

/** After an invitation: writes to who is new in the organisation, or rings those who decide. */
export async function tellInvited(
  service: Service,
  { caller: { user }, languages }: Inviting,
  org: Org,
  email: string,
  entry: Entry,
): Promise<void> {
  if (entry === 'known') return
  if (entry === 'new') {
    inviteByLetter(service, org, user, email, languages)
    return tellOrg(service, org.id, { what: 'orgs' })
  }
  const admins = await service.db.all<{ user_id: string }>(
    "SELECT user_id FROM org_people WHERE org_id = $1 AND role = 'admin' AND user_id IS NOT NULL",
    [org.id],
  )
  const news = {
    kind: 'guest_request',
    actorId: user.id,
    threadId: requestName(org.id, entry.id),
    text: email,
  }
  await ring(
    service,
    admins.map(({ user_id: userId }) => ({ userId, ...news })),
  )
  await tellOrg(service, org.id, { what: 'org' })
}

/** By this an entry of the bell finds what it asks about. */
const requestName = (orgId: string, id: string) => `${orgId}/${id}`

/** An admin lets an invited guest in, or doesn't; the bells of the others stop asking. */
export async function answerGuest(
  service: Service,
  by: Inviting,
  orgId: string,
  id: string,
  approve: boolean,
): Promise<GuestRequest> {
  const { db } = service
  const { request, org, asked } = await db.tx(async (t) => {
    const org = await orgOf(t, by.caller, orgId, 'admin')
    const request = await withRules(service, t, org, by, ({ admin }) =>
      admin.answerGuestRequest(orgId, id, approve),
    )
    if (approve) await joinAsked(t, orgId, request, service.now())
    const asked = await t.all<{ user_id: string }>(
      `UPDATE notifications SET state = $2 WHERE kind = 'guest_request' AND thread_id = $1 AND state IS NULL
       RETURNING user_id`,
      [requestName(orgId, id), approve ? 'approved' : 'denied'],
    )
    return { request, org, asked }
  })
  for (const { user_id } of asked) await tellCounts(service, user_id)
  if (approve) {
    const { type, id: fileKey } = request.resource as { type: string; id?: string }
    if (type === 'file' && fileKey) tellRights(service, `file:${fileKey}`)
    inviteByLetter(service, org, by.caller.user, request.email, by.languages)
    await tellOrg(service, orgId, { what: 'teams' })
  }
  await tellOrg(service, orgId, { what: 'org' })
  return request
}

/** The same from the bell. */
export const answerFromBell = (service: Service, by: Inviting, name: string, approve: boolean) => {
  const [orgId = '', id = ''] = name.split('/')
  return answerGuest(service, by, orgId, id, approve)
}
