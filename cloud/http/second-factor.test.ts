/*
 * Tests two-factor login against a running test cloud, from setup to a changed service key. The
 * tests share one cloud, its clock, the current secret and the first set of recovery codes, and
 * each one uses up or changes some of these. They therefore have to run in the order written.
 */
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
/**
 * Both login steps send the same values. The challenge is the base64url SHA-256 of a verifier, as
 * in PKCE.
 */
const query = {
  port: '4321',
  state: 's',
  challenge: createHash('sha256').update('verifier').digest('base64url'),
}
const owner = { email: 'owner@example.com', password: 'correct horse' }

/**
 * Uses the service's clock, so codes stay right after `advanceClock`, which only moves forward.
 */
const currentCode = () =>
  new TOTP({ secret: Secret.fromBase32(secret) }).generate({ timestamp: cloud.service.now() })
const advanceClock = (ms: number) => {
  cloud.service.faults.ahead += ms
}
const enterCode = (pending: string, typed: string) =>
  cloud.call(null, 'POST /auth/second', { query, body: { pending, code: typed } })
/**
 * Each form carries its own `pending` value, which the next attempt has to send back.
 */
const pendingOf = ({ text }: { text: string }) => /name="pending" value="(\w+)"/.exec(text)?.[1] ?? ''
const enterPassword = () => cloud.call(null, 'POST /auth/password', { query, body: owner })

beforeAll(async () => {
  cloud = await startTestCloud()
  await cloud.service.db.all('UPDATE users SET password = $1 WHERE email = $2', [
    await hashPassword(owner.password),
    owner.email,
  ])
  const setup = (await cloud.call('owner', 'POST /me/two-factor/setup')).json
  secret = setup.secret
  expect(setup.otpauthUrl).toContain('otpauth://totp/Mirelo:owner%40example.com?')
  // If the request is sent twice at the same time, only one succeeds. So the recovery codes that the user sees are
  // valid.
  const body = { code: currentCode() }
  firstCode = body.code
  const enable = () => cloud.call('owner', 'POST /me/two-factor/enable', { body })
  // Either request may win, so sorting by status puts the successful one, which has the recovery
  // codes, first.
  const enabled = (await Promise.all([enable(), enable()])).sort((a, b) => a.status - b.status)
  expect(enabled.map(({ status }) => status)).toEqual([200, 409])
  recoveryCodes = enabled[0].json.recoveryCodes
})
afterAll(() => cloud.stop())

it('asks for a two-factor code after the password, and accepts each code once', async () => {
  const asked = await enterPassword()
  // A page without a redirect means that the password alone didn't complete the login.
  expect([asked.status, asked.headers.get('location')]).toEqual([200, null])
  // The code that turned on two-factor login can't be used again.
  const again = await enterCode(pendingOf(asked), firstCode)
  expect(again.status).toBe(400)
  // The recovery code is unused, but the attempt before it already spent this `pending` value.
  expect((await enterCode(pendingOf(asked), recoveryCodes[0])).text).toContain('out of date')

  // A TOTP code lasts 30 seconds by default, so this step yields a new one.
  advanceClock(30_000)
  const next = currentCode()
  const done = await enterCode(pendingOf(again), next)
  expect(new URL(done.headers.get('location') ?? '').searchParams.get('code')).toBeTruthy()
  // A fresh login doesn't make a used code valid again.
  expect((await enterCode(pendingOf(await enterPassword()), next)).status).toBe(400)
})

it('accepts a recovery code with other spacing and case, but only once', async () => {
  const typed = ` ${recoveryCodes[1].toLowerCase().replace('-', ' ')}`
  // Two separate logins, so the recovery code is the only thing the simultaneous attempts compete
  // for.
  const pages = [await enterPassword(), await enterPassword()]
  const answers = await Promise.all(pages.map((asked) => enterCode(pendingOf(asked), typed)))
  expect(answers.map(({ status }) => status).sort()).toEqual([303, 400])
  expect((await cloud.call('owner', 'GET /me/two-factor')).json).toEqual({
    enabled: true,
    recoveryCodesLeft: 9,
  })
})

it('replaces the recovery codes, refuses after five wrong ones, and turns off with a valid one', async () => {
  const body = { code: recoveryCodes[2] }
  const made = await cloud.call('owner', 'POST /me/two-factor/recovery-codes', { body })
  expect(made.json.recoveryCodes).toHaveLength(10)
  cloud.enableAttemptLimits(TRIES.twoFactor.window)
  // Gives the error code, or undefined when turning off succeeded.
  const end = async (typed: string) =>
    (await cloud.call('owner', 'DELETE /me/two-factor', { body: { code: typed } })).json.code
  const codes = []
  // Code 3 was never used, but the new set replaced it. Five tries count as wrong and the sixth
  // hits the limit.
  for (let i = 0; i < 6; i++) codes.push(await end(recoveryCodes[3]))
  expect(codes).toEqual([...Array(5).fill('two_factor_invalid'), 'rate_limited'])
  advanceClock(TRIES.twoFactor.window)
  expect(await end(made.json.recoveryCodes[0])).toBeUndefined()
  // Now the password alone leads to the redirect.
  expect((await enterPassword()).status).toBe(303)
})

it('discards a key that wasn’t confirmed in time', async () => {
  // Replaces the shared secret, so `currentCode` now makes codes for the editor.
  secret = (await cloud.call('editor', 'POST /me/two-factor/setup')).json.secret
  advanceClock(60 * 60 * 1000)
  const enabled = await cloud.call('editor', 'POST /me/two-factor/enable', { body: { code: currentCode() } })
  expect([enabled.status, enabled.json.code]).toEqual([409, 'setup_expired'])
})

it('shows an error page if the service’s own key was changed', async () => {
  const { service } = cloud
  const { vault, settings } = service
  const { printLine } = settings
  const said: string[] = []
  settings.printLine = (line) => void said.push(line)
  service.vault = await openVault('', 'a'.repeat(64))
  // Encrypted with the former vault, so the service, which now holds another key, can't read it.
  // This also gives the owner a second factor again after an earlier test removed it.
  await service.db.all('UPDATE users SET two_factor = $1 WHERE email = $2', [
    vault.encrypt('{}'),
    owner.email,
  ])
  const got = await enterCode(pendingOf(await enterPassword()), '123456')
  expect([got.status, got.text]).toEqual([500, expect.stringContaining('Something went wrong here')])
  expect(got.headers.get('content-type')).toContain('text/html')
  expect(said.join()).toContain('another key')
  // Puts back the vault and the output that were swapped for this test.
  Object.assign(service, { vault })
  settings.printLine = printLine
})
