/*
 * Checks the operator's controls through the HTTP routes: who may sign up in each mode, and when
 * uploads stop. The owner is made an operator directly in the database, and both tests use the
 * same cloud, changing its settings step by step.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Body } from '../../src/shared/cloud/routes.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
  await cloud.service.db.all('UPDATE users SET operator = 1 WHERE id = $1', [cloud.people.owner.id])
})
afterAll(() => cloud.stop())

/**
 * Returns the settings from the response, so that each change can be checked without another
 * request.
 */
const change = async (body: Body<'PATCH /operator/settings'>) =>
  (await cloud.call('owner', 'PATCH /operator/settings', { body })).json

it('accepts new accounts according to the operator’s settings', async () => {
  // Returns only the status: 303 if the account was created, 403 if the mode refused it.
  const signUp = async (email: string) => {
    const query = { port: '4321', state: 's', challenge: 'c'.repeat(43) }
    const body = { email, name: 'Somebody', password: 'correct horse' }
    return (await cloud.call(null, 'POST /auth/sign-up', { query, body })).status
  }
  const first = await cloud.call('owner', 'GET /operator/settings')
  expect(first.json).toMatchObject({ signupMode: 'open', allowlist: [] })
  expect(await signUp('one@example.com')).toBe(303)

  expect((await change({ signupMode: 'invite' })).signupMode).toBe('invite')
  expect(await signUp('two@example.com')).toBe(403)
  expect((await change({ allow: 'Two@Example.com' })).allowlist).toEqual(['two@example.com'])
  expect(await signUp('two@example.com')).toBe(303)
  const key = await cloud.addFile()
  await cloud.service.db.all(
    "INSERT INTO members (file_key, email, role, created_at) VALUES ($1, 'three@example.com', 'viewer', 0)",
    [key],
  )
  // This address isn't on the allowlist. Being invited to a file is enough in this mode.
  expect(await signUp('three@example.com')).toBe(303)

  await change({ allow: 'four@example.com' })
  expect((await change({ disallow: 'two@example.com' })).allowlist).toEqual(['four@example.com'])
  await change({ signupMode: 'closed' })
  // The address is still on the allowlist, but closed mode refuses it all the same.
  expect(await signUp('four@example.com')).toBe(403)
})

it('refuses uploads when the service’s storage limit is reached', async () => {
  const upload = async () => {
    // Random bytes give each upload a different hash, so no upload repeats content that is already
    // stored.
    const bytes = crypto.getRandomValues(new Uint8Array(1000))
    const digest = new Uint8Array(await crypto.subtle.digest('SHA-1', bytes))
    const sha1 = [...digest].map((byte) => byte.toString(16).padStart(2, '0')).join('')
    return cloud.call('owner', 'PUT /files/:key/blobs/:sha1', { params: { key, sha1 }, bytes })
  }
  const key = await cloud.addFile()
  expect((await upload()).status).toBe(200)
  const { json } = await cloud.call('owner', 'POST /operator/spend-guard/check')
  const [{ used, limit }] = json.metrics
  expect(used).toBeGreaterThanOrEqual(1000)
  expect(json.stopped).toBe(false)

  const set = async (limit: number | null) => {
    const body = { metric: 'server_storage_bytes' as const, limit }
    return (await cloud.call('owner', 'PATCH /operator/spend-guard', { body })).json
  }
  // At least 1000 bytes are in use, so a limit of 10 is exceeded at once.
  expect((await set(10)).stopped).toBe(true)
  expect((await upload()).json).toMatchObject({ code: 'quota_exceeded', kind: 'server_storage_bytes' })
  // Null removes the operator's limit and brings back the initial state, whether or not that had a
  // limit.
  expect((await set(null)).metrics[0].limit === null).toBe(limit === null)
  expect((await upload()).status).toBe(200)
})
