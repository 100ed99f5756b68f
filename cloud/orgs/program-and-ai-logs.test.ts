/*
 * Runs one organisation through its settings in order and checks after each step what has been
 * logged. The steps build on each other: the same report is sent before logging is on, with
 * `governancePlus`, and with `discovery` as well, so a later count includes what earlier steps
 * stored.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { deleteExpiredData } from '../jobs/clean-up.ts'
import { sayYes } from '../testing/organisation.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(() => cloud.stop())

it('logs programs’ requests and AI prompts only if the organisation has turned this on, and deletes them later', async () => {
  const { db } = cloud.service
  const { json } = await cloud.call('owner', 'POST /orgs', { body: { name: 'Studio' } })
  const org = json.org.id
  const params = { org }
  await cloud.call('owner', 'POST /orgs/:org/admin/people', {
    params,
    body: { emails: ['editor@example.com'], role: 'member' },
  })
  await sayYes(cloud, org)
  // Only the first file belongs to the organisation. Calls on the second must not appear in its
  // log.
  const [inside, outside] = [await cloud.addFile({ org_id: org }), await cloud.addFile()]
  const report = async () => {
    const now = cloud.service.now()
    const calls = [
      { tool: 'get_screenshot', fileKey: inside, at: now - 5000 },
      { tool: 'get_screenshot', fileKey: outside, at: now },
    ]
    const prompt = { fileKey: inside, text: 'Make it pop', feature: 'agents_chat', at: now }
    return [
      (await cloud.call('editor', 'POST /orgs/:org/developer-logs/mcp', { params, body: { calls } })).status,
      (await cloud.call('editor', 'POST /orgs/:org/discovery/ai-prompt', { params, body: prompt })).status,
    ]
  }
  const prompts = () => db.all('SELECT text FROM prompts')
  const logged = async () =>
    (await cloud.call('owner', 'GET /orgs/:org/admin/developer-logs', { params })).json.meta?.items

  // Requests are accepted even while nothing is logged, so programs get no error. The log is read
  // only after `governancePlus` is on, which shows that the earlier calls weren't stored, rather
  // than just hidden.
  expect(await report()).toEqual([200, 200])
  await cloud.call('owner', 'PUT /orgs/:org/admin/governance', { params, body: { governancePlus: true } })
  expect([await logged(), await prompts()]).toEqual([[], []])

  await report()
  expect(await prompts()).toEqual([])
  // `toMatchObject` also compares the length of arrays, so an entry for the outside file would
  // fail here.
  expect(await logged()).toMatchObject([
    { action: { event_name: 'get_screenshot' }, resource: { id_or_key: inside, name: 'Plan' } },
  ])
  // Prompts depend on this separate setting: the previous report stored none although
  // `governancePlus` was on.
  await cloud.call('owner', 'PATCH /orgs/:org/admin/settings', { params, body: { discovery: true } })
  await report()
  expect(await prompts()).toEqual([{ text: 'Make it pop' }])

  const body = { calls: [] }
  const status = async (who: 'stranger' | 'guest') =>
    (await cloud.call(who, 'POST /orgs/:org/developer-logs/mcp', { params, body })).status
  expect([await status('stranger'), await status('guest')]).toEqual([404, 401])

  // 31 * 86,400,000 ms are 31 days. After that time the log must be empty, while the prompt is
  // still kept.
  cloud.service.faults.ahead += 31 * 86_400_000
  await deleteExpiredData(cloud.service)
  expect(await db.all('SELECT id FROM dev_log')).toEqual([])
  expect(await prompts()).toHaveLength(1)
})
