/*
 * Runs against a started test cloud, calling its HTTP routes as different people to check what
 * joining, leaving or deleting an organisation does to accounts and notifications. An admin's
 * request creates a membership or an invitation, the invited person's notification list shows it,
 * and answering that notification decides whether the organisation's rules take effect. The tests
 * share one cloud and its database, so state left by one remains for the next. They stay
 * independent because each creates its own organisation and watches a different person: the
 * editor, the viewer, then the owner.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { OrgPerson } from '../../src/shared/cloud/orgs/records.ts'
import { requiredSignInMethod } from '../saml/tenants.ts'
import type { Service } from '../service.ts'
import { addVerifiedDomain } from '../testing/organisation.ts'
import { type Person, startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(() => cloud.stop())

/**
 * Creates an organisation whose rules affect its members' accounts: how they log in, when their sessions end, and which
 * other files they may edit.
 */
async function trap(): Promise<{ org: string }> {
  const { json } = await cloud.call('stranger', 'POST /orgs', { body: { name: 'Trap' } })
  const params = { org: json.org.id }
  // The idle limit is stored twice in the update below and both values must agree: 0.25 hours ×
  // 3,600,000 ms = 900,000 ms, which is the figure the first test expects in the session.
  const settings = { authMethod: 'google', externalContent: 'restricted', idleSessionTimeoutHours: 0.25 }
  await cloud.service.db.all('UPDATE orgs SET settings = $2, idle_ms = 900000 WHERE id = $1', [
    params.org,
    JSON.stringify(settings),
  ])
  return params
}
/**
 * Works only for organisations made by `trap`, because the stranger who creates them is also the
 * one who sends this request. The same holds for `people`.
 */
const add = (params: { org: string }, who: Person, role: 'admin' | 'member' | 'guest') =>
  cloud.call('stranger', 'POST /orgs/:org/admin/people', {
    params,
    body: { emails: [cloud.people[who].email], role },
  })
const people = async (params: { org: string }) => {
  const { items } = (await cloud.call('stranger', 'GET /orgs/:org/admin/people', { params })).json
  return items as OrgPerson[]
}
const bell = async (who: Person) =>
  (await cloud.call(who, 'GET /notifications', { query: { filter: 'requests' } })).json.items
/**
 * Answers whichever request comes first in the list, and throws if there is none. An answered
 * request leaves this filtered list, so calling it again reaches the next one.
 */
const answer = async (who: Person, approve: boolean) => {
  const [{ id }] = (await bell(who)) as [{ id: string }]
  return (await cloud.call(who, 'POST /notifications/:id/answer', { params: { id }, body: { approve } }))
    .status
}

it('applies an organisation’s rules to a user’s account only after the user has accepted', async () => {
  const key = await cloud.addFile()
  // Collects the three things the rules can change: the session's idle limit, the user's role in a
  // file, and the sign-in method they must use. Comparing the whole array shows that none of them
  // moved.
  const standing = async () => {
    const { json: me } = await cloud.call('editor', 'GET /me')
    const { json: file } = await cloud.call('editor', 'GET /files/:key', { params: { key } })
    const service = { ...cloud.service, provider: {} } as unknown as Service
    return [me.session.idleLimitMs, file.role, await requiredSignInMethod(service, cloud.people.editor)]
  }
  const free = await standing()
  expect(free).toEqual([null, 'editor', null])

  const params = await trap()
  // Each round ends with a refusal, which brings the list back to the creator alone. Without it,
  // the next role would meet an invitation that is still open.
  for (const role of ['admin', 'member', 'guest'] as const) {
    expect((await add(params, 'editor', role)).json.people).toMatchObject([{ role, pending: true }])
    expect(await standing()).toEqual(free)
    expect((await cloud.call('editor', 'GET /orgs')).json.orgs).toEqual([])
    // The empty object matches the creator, whose details don't matter here. The editor has
    // already made requests, yet the admin must not see activity or two-factor details of someone
    // who hasn't accepted.
    expect(await people(params)).toMatchObject([{}, { pending: true, lastActiveAt: null, twoFactor: false }])
    expect(await bell('editor')).toMatchObject([{ kind: 'org_invite', text: 'Trap', role }])
    expect(await answer('editor', false)).toBe(200)
    expect(await people(params)).toHaveLength(1)
  }

  // A user who is invited to a team becomes a guest. If an admin then gives them a higher role, they stay a guest until
  // they accept it.
  const team = await cloud.call('stranger', 'POST /orgs/:org/teams', { params, body: { name: 'Bait' } })
  const { id } = team.json.team
  await cloud.call('stranger', 'PUT /teams/:team/members', {
    params: { team: id },
    body: { email: 'editor@example.com', role: 'editor' },
  })
  expect((await cloud.call('editor', 'GET /teams/:team', { params: { team: id } })).status).toBe(200)
  expect(await people(params)).toMatchObject([
    {},
    { role: 'guest', pending: false, lastActiveAt: null, twoFactor: false },
  ])
  await cloud.call('stranger', 'PATCH /orgs/:org/admin/people', {
    params,
    body: { userIds: [cloud.people.editor.id], role: 'admin' },
  })
  // The raised role is only an offer so far: the account is unchanged, and the admin route still
  // answers 403.
  expect(await standing()).toEqual(free)
  expect((await cloud.call('editor', 'GET /orgs/:org/admin/people', { params })).status).toBe(403)

  expect(await answer('editor', true)).toBe(200)
  // All three rules apply at once after acceptance. The file was created before the organisation,
  // so it lies outside it, and restricted external content lowers the editor to a viewer there.
  expect(await standing()).toEqual([900_000, 'viewer', { by: 'google' }])
  expect((await cloud.call('editor', 'GET /orgs/:org/admin/people', { params })).status).toBe(200)
})

it('adds people at its own domain without asking, and withdraws the invitations of removed people', async () => {
  const params = await trap()
  await add(params, 'viewer', 'member')
  // The id must be read before the removal, since the list is empty afterwards. It is then used to
  // show that a late acceptance gets 404.
  const [asked] = (await bell('viewer')) as [{ id: string }]
  await cloud.call('stranger', 'POST /orgs/:org/admin/people/remove', {
    params,
    body: { userIds: ['viewer@example.com'] },
  })
  expect(await bell('viewer')).toEqual([])
  const late = { params: { id: asked.id }, body: { approve: true } }
  expect((await cloud.call('viewer', 'POST /notifications/:id/answer', late)).status).toBe(404)

  // Must come after the invitation part, because from here on adding an address at this domain
  // takes effect without asking.
  await addVerifiedDomain(cloud, params.org, 'example.com')
  expect((await add(params, 'viewer', 'member')).json.people).toMatchObject([{ pending: false }])
  const { items } = (await cloud.call('viewer', 'GET /notifications')).json
  expect(items).toMatchObject([{ kind: 'org_domain_captured', text: 'Trap' }])

  // People who were invited before they had an account are notified when they log in for the first time.
  await cloud.call('stranger', 'POST /orgs/:org/admin/people', {
    params,
    body: { emails: ['new@example.com'], role: 'member', seat: 'full' },
  })
  // The account comes into being here, after the invitation, so the notification has to be found
  // by email address.
  const made = await cloud.call(null, 'POST /dev/token', { body: { email: 'new@example.com' } })
  const headers = { authorization: `Bearer ${made.json.token}` }
  expect((await cloud.call(null, 'GET /notifications', { headers })).json.items).toMatchObject([
    { kind: 'org_domain_captured', text: 'Trap' },
  ])
})

it('notifies admins of requests, and members of the answers', async () => {
  const { json } = await cloud.call('owner', 'POST /orgs', { body: { name: 'Studio' } })
  const params = { org: json.org.id }
  await addVerifiedDomain(cloud, params.org, 'studio.test')
  const made = await cloud.call(null, 'POST /dev/token', { body: { email: 'ida@studio.test' } })
  const headers = { authorization: `Bearer ${made.json.token}` }
  const heard = async (who: typeof headers | Person) => {
    const { items } = (
      typeof who === 'string'
        ? await cloud.call(who, 'GET /notifications')
        : await cloud.call(null, 'GET /notifications', { headers: who })
    ).json
    // Missing fields are dropped, so a refused request reads "seat_request full denied" while a
    // deleted organisation is just "org_deleted".
    return (items as Record<string, string>[]).map(({ kind, role, state }) =>
      [kind, role, state].filter(Boolean).join(' '),
    )
  }
  await cloud.call('owner', 'POST /orgs/:org/admin/people', {
    params,
    body: { emails: ['ida@studio.test'], role: 'member', seat: 'view' },
  })
  const team = await cloud.call('owner', 'POST /orgs/:org/teams', { params, body: { name: 'Design' } })
  const join = () =>
    cloud.call(null, 'POST /teams/:team/join', { params: { team: team.json.team.id }, headers })
  expect((await join()).json.status).toBe('requested')
  // Asking twice must not create a second request; the owner's list below holds a single one.
  await join()
  await cloud.call(null, 'POST /orgs/:org/seat-requests', {
    params,
    headers,
    body: { seat: 'full', note: 'For the campaign' },
  })
  expect(await heard('owner')).toEqual(['seat_request full', 'team_join_request'])
  const [request] = (await cloud.call('owner', 'GET /notifications')).json.items
  expect(request).toMatchObject({ text: 'For the campaign' })
  // The newest request comes first, so this refuses the seat, and the next answer approves joining
  // the team.
  expect(await answer('owner', false)).toBe(200)
  expect(await answer('owner', true)).toBe(200)
  expect(await heard('owner')).toEqual(['seat_request full denied', 'team_join_request approved'])
  expect((await join()).json.status).toBe('joined')
  // Signing in first gives this person an account, whose id the removal below needs.
  const away = await cloud.call(null, 'POST /dev/token', { body: { email: 'leo@studio.test' } })
  const body = { emails: ['leo@studio.test'], role: 'member' as const }
  await cloud.call('owner', 'POST /orgs/:org/admin/people', { params, body })
  const userIds = [away.json.user.id]
  await cloud.call('owner', 'POST /orgs/:org/admin/people/remove', { params, body: { userIds } })
  expect((await heard({ authorization: `Bearer ${away.json.token}` }))[0]).toBe('org_removed')
  await cloud.call('owner', 'DELETE /orgs/:org', { params, body: { confirmName: 'Studio' } })
  // The list outlives the organisation, newest first. The approved team request adds no entry of
  // its own here, whereas the refused seat does.
  expect(await heard(headers)).toEqual(['org_deleted', 'seat_request_denied full', 'org_domain_captured'])
})
