/*
 * Checks against a test cloud and its own name server that accounts join an organisation by email
 * domain, whichever comes first: the account, the domain's verification or the setting. The steps
 * share one organisation and build on each other, so their order matters.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { createUser } from '../accounts/users.ts'
import { startNameServer } from '../testing/name-server.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

/**
 * Filled only after the name server has started with this map, so the server has to see later
 * entries.
 */
const records = new Map<string, string[]>()
let names: Awaited<ReturnType<typeof startNameServer>>
let cloud: TestCloud
beforeAll(async () => {
  names = await startNameServer(records)
  cloud = await startTestCloud({ dns: [names.address] })
})
afterAll(async () => {
  await cloud.stop()
  names.stop()
})

it('adds all accounts at a verified domain to the organisation, also later ones', async () => {
  const { service } = cloud
  const account = (email: string) =>
    createUser(service, service.db, { email, name: '', provider: 'dev', confirmed: true })
  const { json } = await cloud.call('owner', 'POST /orgs', { body: { name: 'Studio' } })
  const params = { org: json.org.id }
  const people = async () => {
    const { items } = (await cloud.call('owner', 'GET /orgs/:org/admin/people', { params })).json
    return (items as { email: string }[]).map(({ email }) => email.split('@').join(' ')).slice(1)
  }
  const prove = async (domain: string) => {
    const added = await cloud.call('owner', 'POST /orgs/:org/admin/domains', { params, body: { domain } })
    records.set(domain, [added.json.domain.txtRecord])
    await cloud.call('owner', 'POST /orgs/:org/admin/domains/:name/verify', {
      params: { ...params, name: domain },
    })
  }
  const capture = (domainCapture: boolean) =>
    cloud.call('owner', 'PATCH /orgs/:org/admin/settings', { params, body: { domainCapture } })

  await account('before@one.test')
  // Ends in `one.test` too, but is another domain, so this account must never appear in the list.
  await account('elsewhere@notone.test')
  expect((await capture(true)).status).toBe(409)
  await prove('one.test')
  await account('between@one.test')
  expect(await people()).toEqual([])
  expect((await capture(true)).status).toBe(200)
  await account('After@one.test')
  expect(await people()).toEqual(['before one.test', 'between one.test', 'after one.test'])
  // Capture is already on here, so verifying the domain must itself add the existing account.
  await account('before@two.test')
  await prove('two.test')
  expect((await people()).at(-1)).toBe('before two.test')
  const log = await cloud.call('owner', 'GET /orgs/:org/admin/activity', {
    params,
    query: { events: 'org_user_create' },
  })
  // Three people at `one.test` and one at `two.test`, each logged once.
  expect(log.json.activity_logs).toHaveLength(4)
})
