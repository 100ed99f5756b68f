/*
 * Runs an organisation's network ranges and its idle limit against a real test service over HTTP
 * and WebSocket. Both tests share one service, and its clock only moves forward through
 * `service.faults.ahead`, so time that passes in the first test has also passed for the second.
 * Each test creates its own organisation, and its steps build on each other: a range is tested,
 * enforced and switched off again, so their order matters.
 */
import { createHash } from 'node:crypto'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { WebSocket } from 'ws'
import { createCode } from '../accounts/one-time-codes.ts'
import { createSession } from '../accounts/sessions.ts'
import { sayYes } from '../testing/organisation.ts'
import { type Person, startTestCloud, type TestCloud } from '../testing/service.ts'

const HOUR = 3_600_000

let cloud: TestCloud
beforeAll(async () => {
  // the service trusts this proxy, so tests can choose the IP address of their clients
  cloud = await startTestCloud({ proxies: ['127.0.0.1'] })
})
afterAll(() => cloud.stop())

/** Creates an organisation of the user "editor", with "viewer" as a member and "owner" as a guest. */
async function organisation() {
  const { json } = await cloud.call('editor', 'POST /orgs', { body: { name: 'Studio' } })
  const params = { org: json.org.id }
  const add = (email: string, role: 'member' | 'guest') =>
    cloud.call('editor', 'POST /orgs/:org/admin/people', { params, body: { emails: [email], role } })
  await add('viewer@example.com', 'member')
  await add('owner@example.com', 'guest')
  await sayYes(cloud, params.org)
  // Without `governancePlus`, `enforcedRanges` returns null and no range would block anybody.
  await cloud.call('editor', 'PUT /orgs/:org/admin/governance', { params, body: { governancePlus: true } })
  return params
}

it('blocks other accounts in a network that an operator has reserved, after a day of testing', async () => {
  const { service, people } = cloud
  const { db } = service
  const operator = (on: number) =>
    db.all('UPDATE users SET operator = $2 WHERE id = $1', [people.editor.id, on])
  await operator(1)
  const params = await organisation()
  const inside = { 'x-forwarded-for': '203.0.113.7' }
  // Returns the error code if the response has one, otherwise the HTTP status, so that one list
  // can expect both 200 and `network_restricted`.
  const me = async (who: Person, headers: Record<string, string> = inside) => {
    const { status, json } = await cloud.call(who, 'GET /me', { headers })
    return json.code ?? status
  }
  await createSession(service, service.db, { userId: people.stranger.id, client: '', ip: '203.0.113.9' })
  const { json } = await cloud.call('editor', 'POST /orgs/:org/admin/network-ranges', {
    params,
    body: { cidr: '203.0.113.0/24' },
  })
  expect(json.range).toMatchObject({ state: 'testing', wouldBlock7d: 1 })
  const enforce = () =>
    cloud.call('editor', 'PATCH /orgs/:org/admin/network-ranges/:id', {
      params: { ...params, id: json.range.id },
      body: { state: 'enforced' },
    })
  expect(await enforce()).toMatchObject({ status: 409, json: { enforceableAt: expect.any(Number) } })
  // A range in the state `testing` only counts and doesn't block yet.
  expect(await me('stranger')).toBe(200)

  service.faults.ahead += 24 * HOUR + 1
  expect((await enforce()).json.range).toMatchObject({ state: 'enforced' })
  // "guest" is an account outside this organisation. The organisation's own guest is "owner".
  expect([await me('viewer'), await me('stranger'), await me('guest')]).toEqual([
    200,
    'network_restricted',
    'network_restricted',
  ])
  // Without the header, the request doesn't come from the reserved range. The same account gets
  // in, because the block depends on the address.
  expect(await me('stranger', {})).toBe(200)

  // Any organisation can claim a network. Unless an operator has done it, only accounts with the organisation's own
  // domains are blocked there.
  await operator(0)
  expect([await me('stranger'), await me('guest')]).toEqual([200, 200])
  await db.all("INSERT INTO org_names (kind, name, org_id) VALUES ('domain', 'example.com', $1)", [
    params.org,
  ])
  expect([await me('viewer'), await me('stranger'), await me('guest')]).toEqual([
    200,
    'network_restricted',
    200,
  ])
  await db.all("DELETE FROM org_names WHERE kind = 'domain'")
  await operator(1)
  const socket = new WebSocket(
    `${service.origin.replace('http', 'ws')}/notifications/ws?token=${people.stranger.token}`,
    { headers: inside },
  )
  // The `close` event passes the close code as its first argument, which becomes the value of the
  // promise.
  expect(await new Promise((closed) => socket.on('close', closed))).toBe(4006)

  const login = async (userId: string) => {
    // The challenge is the SHA-256 hash of the verifier that is sent below, as in PKCE. The two
    // must match, so that a 403 can only come from the network.
    const data = { challenge: createHash('sha256').update('x'.repeat(43)).digest('base64url') }
    const code = await createCode(service, service.db, 'sign-in', { userId, data, life: 60_000 })
    const body = { code, verifier: 'x'.repeat(43) }
    return (await cloud.call(null, 'POST /auth/token', { body, headers: inside })).status
  }
  expect([await login(people.viewer.id), await login(people.stranger.id)]).toEqual([200, 403])

  // The range itself stays `enforced`, but it has no effect while `governancePlus` is off.
  await cloud.call('editor', 'PUT /orgs/:org/admin/governance', { params, body: { governancePlus: false } })
  expect(await me('stranger')).toBe(200)
})

it('logs out members who were inactive too long, but nobody at the moment when the limit is set', async () => {
  const { service } = cloud
  const params = await organisation()
  const limit = async () => (await cloud.call('viewer', 'GET /me')).json.session?.idleLimitMs
  const away = (hours: number) => {
    service.faults.ahead += hours * HOUR
  }
  // Everybody is now inactive for far longer than the limit of 15 minutes that follows. The viewer
  // must still get a response afterwards.
  away(5)
  const body = { idleSessionTimeoutHours: 0.25 }
  expect((await cloud.call('editor', 'PATCH /orgs/:org/admin/settings', { params, body })).status).toBe(200)
  expect(await limit()).toBe(HOUR / 4)
  away(0.2)
  await cloud.call('editor', 'POST /me/sessions/active')
  away(0.1)
  // The viewer has been inactive for 0.2 + 0.1 hours, which is 18 minutes and over the limit. The
  // editor reported activity 6 minutes ago. "owner" was idle as well, but stays logged in as a
  // guest of the organisation.
  expect((await cloud.call('viewer', 'GET /me')).json.code).toBe('idle_timeout')
  expect((await cloud.call('editor', 'GET /me')).status).toBe(200)
  expect((await cloud.call('owner', 'GET /me')).status).toBe(200)
})
