import { createHash } from 'node:crypto'
import { Secret, TOTP } from 'otpauth'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { TRIES } from '../../src/shared/cloud/limits.ts'
import { hashPassword, openVault } from '../secrets.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
let secret = ''
let recoveryCodes: string[] = []
let firstCode = ''
const query = {
  port: '4321',
  state: 's',
  challenge: createHash('sha256').update('verifier').digest('base64url'),
}
const owner = { email: 'owner@example.com', password: 'correct horse' }

const code = () =>
  new TOTP({ secret: Secret.fromBase32(secret) }).generate({ timestamp: cloud.service.now() })
const later = (ms: number) => {
  cloud.service.faults.ahead += ms
}
const second = (pending: string, typed: string) =>
  cloud.call(null, 'POST /auth/second', { query, body: { pending, code: typed } })
const pendingOf = ({ text }: { text: string }) => /name="pending" value="(\w+)"/.exec(text)?.[1] ?? ''
const password = () => cloud.call(null, 'POST /auth/password', { query, body: owner })

beforeAll(async () => {
  cloud = await startTestCloud()
  await cloud.service.db.all('UPDATE users SET password = $1 WHERE email = $2', [
    await hashPassword(owner.password),
    owner.email,
  ])
  const setup = (await cloud.call('owner', 'POST /me/two-factor/setup')).json
  secret = setup.secret
  expect(setup.otpauthUrl).toContain('otpauth://totp/Mirelo:owner%40example.com?')
  // sent twice at once: the recovery codes that were shown are the ones that count
  const body = { code: code() }
  firstCode = body.code
  const enable = () => cloud.call('owner', 'POST /me/two-factor/enable', { body })
  const enabled = (await Promise.all([enable(), enable()])).sort((a, b) => a.status - b.status)
  expect(enabled.map(({ status }) => status)).toEqual([200, 409])
  recoveryCodes = enabled[0].json.recoveryCodes
})
afterAll(() => cloud.stop())

it('asks for the second factor after the password, and takes each code once', async () => {
  const asked = await password()
  expect([asked.status, asked.headers.get('location')]).toEqual([200, null])
  // the code that turned it on
  const again = await second(pendingOf(asked), firstCode)
  expect(again.status).toBe(400)
  expect((await second(pendingOf(asked), recoveryCodes[0])).text).toContain('out of date')

  later(30_000)
  const next = code()
  const done = await second(pendingOf(again), next)
  expect(new URL(done.headers.get('location') ?? '').searchParams.get('code')).toBeTruthy()
  expect((await second(pendingOf(await password()), next)).status).toBe(400)
})

it('takes a recovery code as people type it, once, even when sent twice at the same time', async () => {
  const typed = ` ${recoveryCodes[1].toLowerCase().replace('-', ' ')}`
  const pages = [await password(), await password()]
  const answers = await Promise.all(pages.map((asked) => second(pendingOf(asked), typed)))
  expect(answers.map(({ status }) => status).sort()).toEqual([303, 400])
  expect((await cloud.call('owner', 'GET /me/two-factor')).json).toEqual({
    enabled: true,
    recoveryCodesLeft: 9,
  })
})

it('gives new recovery codes for an old one, ends with a code, and refuses after five wrong ones', async () => {
  const body = { code: recoveryCodes[2] }
  const made = await cloud.call('owner', 'POST /me/two-factor/recovery-codes', { body })
  expect(made.json.recoveryCodes).toHaveLength(10)
  cloud.countTries(TRIES.twoFactor.window)
  const end = async (typed: string) =>
    (await cloud.call('owner', 'DELETE /me/two-factor', { body: { code: typed } })).json.code
  const codes = []
  for (let i = 0; i < 6; i++) codes.push(await end(recoveryCodes[3]))
  expect(codes).toEqual([...Array(5).fill('two_factor_invalid'), 'rate_limited'])
  later(TRIES.twoFactor.window)
  expect(await end(made.json.recoveryCodes[0])).toBeUndefined()
  expect((await password()).status).toBe(303)
})

it('forgets a key that nobody confirmed', async () => {
  secret = (await cloud.call('editor', 'POST /me/two-factor/setup')).json.secret
  later(60 * 60 * 1000)
  const enabled = await cloud.call('editor', 'POST /me/two-factor/enable', { body: { code: code() } })
  expect([enabled.status, enabled.json.code]).toEqual([409, 'setup_expired'])
})

it('shows a page to people even where the service is at fault: its key was changed', async () => {
  const { service } = cloud
  const { vault, settings } = service
  const { say } = settings
  const said: string[] = []
  settings.say = (line) => void said.push(line)
  service.vault = await openVault('', 'a'.repeat(64))
  await service.db.all('UPDATE users SET two_factor = $1 WHERE email = $2', [vault.seal('{}'), owner.email])
  const got = await second(pendingOf(await password()), '123456')
  expect([got.status, got.text]).toEqual([500, expect.stringContaining('Something went wrong here')])
  expect(got.headers.get('content-type')).toContain('text/html')
  expect(said.join()).toContain('another key')
  Object.assign(service, { vault })
  settings.say = say
})
