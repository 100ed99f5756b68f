/*
 * Runs the sign-in routes over HTTP against one test cloud that starts before the first test and
 * stops after the last. The tests share its database and depend on their order: the first one
 * creates Ada's account, and later ones log in with it. Most requests carry the same `flow`, whose
 * challenge belongs to `verifier`, so a code from any redirect can be exchanged at `POST
 * /auth/token`. Only the test of the operator starts a cloud of its own, because it needs a
 * service without an operator.
 */
import { createHash } from 'node:crypto'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { TRIES } from '../../src/shared/cloud/limits.ts'
import type { Query } from '../../src/shared/cloud/routes.ts'
import { deleteUser } from '../accounts/deletion.ts'
import { getOrCreateSetupCode } from '../accounts/operators.ts'
import { hashPassword } from '../secrets.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
/**
 * Collects the printed lines that contain "outside". The proxy test expects exactly one in the
 * whole run up to that point.
 */
const said: string[] = []
beforeAll(async () => {
  cloud = await startTestCloud({
    returns: ['https://design.example.com'],
    printLine: (line) => line.includes('outside') && said.push(line),
  })
})
afterAll(() => cloud.stop())

/**
 * `flow.challenge` is the base64url SHA-256 of this text. The token route hashes the verifier it
 * receives and compares the two, so changing only one of them makes each exchange fail.
 */
const verifier = 'a-long-random-text-that-only-the-application-knows'
const flow: Query<'GET /auth/login'> = {
  port: '4321',
  state: 'its state',
  challenge: createHash('sha256').update(verifier).digest('base64url'),
}
const ada = { email: 'Ada@Example.com', password: 'correct horse', name: 'Ada <b>' }
/**
 * Throws if there is no `location` header, because an empty string isn't a valid URL. A missing
 * redirect therefore fails the test at once.
 */
const wayBack = (headers: Headers) => new URL(headers.get('location') ?? '')

it('creates an account and a session, for which each code works only once', async () => {
  // Redirects at once instead of asking for an email confirmation, because the request comes from
  // the same device and the service has no mail server.
  const made = await cloud.call(null, 'POST /auth/sign-up', { query: flow, body: ada })
  expect(made.status).toBe(303)
  const back = wayBack(made.headers)
  expect([back.origin, back.pathname, back.searchParams.get('state')]).toEqual([
    'http://127.0.0.1:4321',
    '/callback',
    'its state',
  ])
  const code = back.searchParams.get('code') ?? ''
  const traded = await cloud.call(null, 'POST /auth/token', { body: { code, verifier } })
  expect(traded.json.user).toMatchObject({ email: ada.email, name: ada.name })
  const headers = { authorization: `Bearer ${traded.json.token}` }
  expect((await cloud.call(null, 'GET /me', { headers })).json).toMatchObject(traded.json.user)

  expect((await cloud.call(null, 'POST /auth/token', { body: { code, verifier } })).status).toBe(400)
  await cloud.call(null, 'DELETE /me/sessions/current', { headers })
  const ended = await cloud.call(null, 'GET /me', { headers })
  expect([ended.status, ended.json.code]).toEqual([401, 'logged_out'])
})

it('accepts forms only from its own pages', async () => {
  const from = (site: string) =>
    cloud.call(null, 'POST /auth/password', { query: flow, body: ada, headers: { 'sec-fetch-site': site } })
  expect([(await from('cross-site')).status, (await from('same-origin')).status]).toEqual([400, 303])
})

it('invalidates a sign-in code when it is used with a wrong verifier', async () => {
  const { headers } = await cloud.call(null, 'POST /auth/password', { query: flow, body: ada })
  const code = wayBack(headers).searchParams.get('code') ?? ''
  // The route redeems the code before it compares the challenge, so this failure uses the code up.
  // The right verifier then comes too late.
  expect((await cloud.call(null, 'POST /auth/token', { body: { code, verifier: 'guessed' } })).status).toBe(
    400,
  )
  expect((await cloud.call(null, 'POST /auth/token', { body: { code, verifier } })).status).toBe(400)
})

it('responds the same to a wrong password and an unknown address, and refuses after too many attempts', async () => {
  let count = 0
  const ask = async (email: string) => {
    const got = await cloud.call(null, 'POST /auth/password', {
      query: flow,
      body: { email, password: 'wrong' },
      // Pretending to have another IP address gives no new attempts.
      headers: { 'x-forwarded-for': `10.0.0.${count++}` },
    })
    // The form repeats the typed address. Without removing it, the two pages would differ even if
    // the service revealed nothing.
    return [got.status, got.text.replaceAll(email, '')]
  }
  expect(await ask('ada@example.com')).toEqual(await ask('nobody@example.com'))
  cloud.enableAttemptLimits(TRIES.password.window)
  const statuses = []
  // The first ten attempts are checked and get 403; the eleventh and twelfth get 429, although
  // each one names a different IP address.
  for (let i = 0; i < 12; i++) statuses.push((await ask('ada@example.com'))[0])
  await cloud.call(null, 'POST /dev/fault', { body: {} })
  expect(statuses).toEqual([...Array(10).fill(403), 429, 429])
})

it('lets 30 people log in from one IP address, but limits the password attempts from there', async () => {
  cloud.service.faults.limits = true
  // Sends `most` requests at the same time and returns how many were refused with 429.
  const each = async (most: number, ask: () => Promise<{ status: number }>) =>
    (await Promise.all(Array.from({ length: most }, ask))).filter(({ status }) => status === 429).length
  const refused = []
  for (let people = 0; people < 30; people++)
    refused.push(await each(10, () => cloud.call(null, 'GET /auth/login', { query: flow })))
  expect(refused).toEqual(Array(30).fill(0))
  // Each guess uses a new address, so the counters per account stay at one attempt. The refusals
  // must come from a limit on the IP address: of 70 guesses, at most 60 may get through.
  let guess = 0
  const guesses = () =>
    each(35, () =>
      cloud.call(null, 'POST /auth/password', {
        query: flow,
        body: { email: `${guess++}@example.com`, password: 'password' },
      }),
    )
  expect((await guesses()) + (await guesses())).toBeGreaterThanOrEqual(10)
  // Must be switched off again, because the following tests log in from the same IP address.
  cloud.service.faults.limits = false
})

it('redirects only to the user’s own device, the application and allowed websites', async () => {
  // Without the port, each case below sets its own target. A flow with two targets is refused, as
  // is one with none.
  const { port: _, ...rest } = flow
  const after = async (target: Partial<typeof flow>) => {
    const got = await cloud.call(null, 'POST /auth/password', { query: { ...rest, ...target }, body: ada })
    return got.headers.get('location')?.replace(/code=\w+/, 'code=C') ?? got.status
  }
  expect(await after({ callback: 'quorix' })).toBe('quorix://auth/callback?code=C&state=its+state')
  expect(await after({ return: 'https://design.example.com/f/1?a=b' })).toBe(
    'https://design.example.com/f/1?a=b&auth_code=C&auth_state=its+state',
  )
  // `returnUrlOf` accepts none of these: a foreign origin, a URL without a web origin, a port that
  // isn't a number, one above 65535, two targets, and no target.
  for (const target of [
    { return: 'https://evil.example.com/' },
    { return: 'javascript:alert(1)' },
    { port: '4321@evil.example.com' },
    { port: '99999' },
    { port: '4321', return: 'https://design.example.com/' },
    {},
  ])
    expect(await after(target), JSON.stringify(target)).toBe(400)
})

it('escapes the user’s input, and responds in the browser’s language', async () => {
  const email = '"><script>x</script>@example.com'
  const got = await cloud.call(null, 'POST /auth/password', {
    query: flow,
    body: { email, password: 'wrong' },
    headers: { 'accept-language': 'tr-TR,tr;q=0.9' },
  })
  expect(got.text).toContain('E-posta veya parola doğru değil.')
  expect(got.text).not.toContain('<script>x')
})

it('doesn’t treat requests through a proxy as requests from the same device', async () => {
  const signUp = (headers: Record<string, string>) =>
    cloud.call(null, 'POST /auth/sign-up', {
      query: flow,
      body: { ...ada, email: 'eve@example.com' },
      headers,
    })
  // The forwarding header alone makes the request count as remote, so it gets the page about
  // invitations instead of an account. The same sign-up without the header succeeds below, which
  // shows that the address was still free.
  const far = await signUp({ 'x-forwarded-for': '203.0.113.7' })
  expect([far.status, far.text]).toEqual([200, expect.stringContaining('by invitation')])
  const body = { email: 'owner@example.com' }
  const dev = await cloud.call(null, 'POST /dev/token', { body, headers: { via: '1.1 proxy' } })
  expect(dev.status).toBe(404)
  expect(said).toEqual([expect.stringContaining('MIRELO_CLOUD_PROXIES')])
  expect((await signUp({})).status).toBe(303)
})

it('makes only one user the operator, who needs the set-up code', async () => {
  const open = await startTestCloud({ host: '0.0.0.0', dev: false, origin: null })
  open.service.origin = open.service.origin.replace('0.0.0.0', '127.0.0.1')
  const setup = (await getOrCreateSetupCode(open.service)) ?? ''
  const signUp = (email: string, code?: string) =>
    open.call(null, 'POST /auth/sign-up', {
      query: flow,
      body: { ...ada, email, ...(code ? { setup: code } : {}) },
    })
  expect((await signUp('b@example.com')).headers.get('location')).toBe(null)
  expect((await signUp('a@example.com', 'AAAA-AAAA-AAAA')).status).toBe(403)
  // Both requests use the same set-up code at once. Redeeming must be atomic, so that exactly one
  // of them gets the account.
  const both = await Promise.all([signUp('a@example.com', setup), signUp('b@example.com', setup)])
  expect(both.map(({ status }) => status).sort()).toEqual([303, 403])
  const operators = () => open.service.db.all<{ id: string }>('SELECT id FROM users WHERE operator = 1')
  const [first, ...more] = await operators()
  expect([more, await getOrCreateSetupCode(open.service)]).toEqual([[], null])

  // When the last operator deletes their account, a new set-up code is printed. With it, an existing user can become
  // the operator.
  await deleteUser(open.service, first.id)
  const next = (await getOrCreateSetupCode(open.service)) ?? ''
  // Gives the existing user a known password, because an existing account becomes the operator's
  // only if its password is entered too.
  await open.service.db.all('UPDATE users SET password = $1 WHERE email = $2', [
    await hashPassword(ada.password),
    'viewer@example.com',
  ])
  // The code is right but the password isn't the owner's. The code must survive this failure, as
  // the next line uses it again.
  expect((await signUp('owner@example.com', next)).status).toBe(403)
  expect((await signUp('viewer@example.com', next)).status).toBe(303)
  expect([await operators(), await getOrCreateSetupCode(open.service)]).toEqual([
    [{ id: open.people.viewer.id }],
    null,
  ])
  await open.stop()
})
