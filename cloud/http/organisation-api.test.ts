/*
 * Tests the HTTP interface that an organisation's programs use, from issuing a token to receiving
 * a signed webhook call. The tests that need a service share one test cloud and its clock offset
 * `service.faults.ahead`, which they raise to reach expiry and retry times without waiting. Those
 * tests each create their own organisation, so that tokens, log events and webhooks don't mix.
 * Webhook jobs are run by calling deliverWebhooks directly after the clock has moved. The last
 * test needs no cloud and checks the outgoing client by itself.
 */
import { createHmac, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { PLAN_TOKEN_SCOPES, type PlanTokenScope } from '../../src/shared/cloud/governance.ts'
import { createOutgoingHttpClient } from '../engines/outgoing-requests.ts'
import { deliverWebhooks } from '../jobs/webhooks.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

const MINUTE = 60_000

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud({ local: true })
})
afterAll(() => cloud.stop())

async function organisation() {
  const { json } = await cloud.call('owner', 'POST /orgs', { body: { name: 'Studio' } })
  const params = { org: json.org.id }
  // The result holds `headers` next to the token's details, so that it can be passed as it is as
  // the options of cloud.call.
  const make = async (...scopes: PlanTokenScope[]) => {
    const body = { description: 'Reports', expiresInDays: 30, scopes }
    const made = await cloud.call('owner', 'POST /orgs/:org/admin/plan-tokens', { params, body })
    return { ...made.json.info, headers: { 'x-vuzir-token': made.json.token } }
  }
  return { params, make }
}

it('lets programs read the data in the scopes of an organisation’s token, until it expires', async () => {
  const { params, make } = await organisation()
  const token = await make('org:activity_log_read')
  const log = (headers: Record<string, string> = token.headers, query = {}) =>
    cloud.call(null, 'GET /v1/activity_logs', { headers, query })
  // Creating the organisation was logged before the token, so finding the token's event at index 0
  // also shows that the newest event comes first by default.
  expect((await log()).json.activity_logs[0]).toMatchObject({ action: { type: 'plan_access_token_create' } })
  const page = { limit: '1', order: 'asc' }
  // The log has at least two events by now, org_create and the token's creation, so a page of one
  // must announce another.
  expect((await log(token.headers, page)).json).toMatchObject({ next_page: true, activity_logs: [{}] })
  // A missing token and a user's session token both give 401. A valid token without the scope of
  // the route gives 403 instead.
  expect((await log({})).status).toBe(401)
  expect((await log({ authorization: `Bearer ${cloud.people.owner.token}` })).status).toBe(401)
  expect((await cloud.call(null, 'GET /v1/ai_usage', token)).status).toBe(403)
  // The token can't be used like a user's session.
  expect((await cloud.call(null, 'GET /me', token)).status).toBe(401)
  const list = () => cloud.call('owner', 'GET /orgs/:org/admin/plan-tokens', { params })
  // The token has been used by the requests above, so its last use must be a number by now.
  expect((await list()).json.tokens).toMatchObject([{ id: token.id, lastUsedAt: expect.any(Number) }])

  await cloud.call('owner', 'DELETE /orgs/:org/admin/plan-tokens/:id', {
    params: { ...params, id: token.id },
  })
  // The same headers worked before the deletion, so the token must be looked up again for each
  // request.
  expect((await log()).status).toBe(401)
  const short = await make('org:activity_log_read')
  expect((await log(short.headers)).status).toBe(200)
  const { faults } = cloud.service
  const { ahead } = faults
  // Tokens from `make` expire after 30 days. Moving the clock by 31 days, or 2,678,400,000 ms,
  // passes that limit.
  faults.ahead += 31 * 24 * 60 * MINUTE
  expect((await log(short.headers)).status).toBe(401)
  // The cloud is shared, so the offset is put back for the tests that follow.
  faults.ahead = ahead
})

it('returns the AI credits that members have used each day', async () => {
  const { params, make } = await organisation()
  const row = { orgId: params.org, day: '2026-12-28', editorType: 'design', credits: 2.5 }
  const report = (credits: number, orgId = params.org) =>
    cloud.call('owner', 'POST /me/ai-usage', { body: { rows: [{ ...row, orgId, credits }] } })
  await report(2.5)
  // A second report for the same day and editor replaces the first, so the result is 4.25 and not
  // the sum 6.75.
  await report(4.25)
  // The owner isn't a member of this organisation. The row is skipped without an error.
  await report(9, 'elsewhere')
  const usage = await cloud.call(null, 'GET /v1/ai_usage', await make('org:ai_usage_read'))
  expect(usage.json.rows).toMatchObject([{ email: 'owner@example.com', day: '2026-12-28', credits: 4.25 }])
})

it('calls webhooks with a signature, and repeats the call after an error', async () => {
  const { service } = cloud
  const { params, make } = await organisation()
  const { headers } = await make(...PLAN_TOKEN_SCOPES)
  const heard: { body: string; headers: Record<string, unknown> }[] = []
  // The server reads this variable when it answers, so changing it later lets the same URL
  // succeed.
  let status = 500
  const server = createServer(async (request, answer) => {
    let body = ''
    for await (const chunk of request) body += chunk
    heard.push({ body, headers: request.headers })
    answer.writeHead(status).end()
  })
  // Port 0 lets the system choose a free port. It is known only once the server is listening, so
  // the URL must be built after that event.
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/hook`
  const add = (event: 'comment' | 'file_changed') =>
    cloud.call(null, 'POST /v1/webhooks', { headers, body: { event, url } })
  const { webhook, secret } = (await add('comment')).json
  // This second webhook has the same URL but another event. It shows that an error is recorded
  // only for the webhook whose call failed.
  await add('file_changed')

  const key = `file-${'p'.repeat(22)}`
  const { json } = await cloud.call('owner', 'POST /orgs/:org/teams', { params, body: { name: 'Brand' } })
  const team = { team: json.team.id }
  const made = await cloud.call('owner', 'POST /teams/:team/projects', {
    params: team,
    body: { name: 'Spring' },
  })
  const place = { orgId: params.org, projectId: made.json.project.id }
  await cloud.call('owner', 'POST /files', { body: { key, name: 'Poster', ...place } })
  await cloud.addFile()
  const comment = {
    threadId: null,
    anchor: { pageId: '0:1', x: 1, y: 2, nodeId: null, offset: null },
    mentions: [],
  }
  const say = async (file: string, message: string) => {
    const body = { ...comment, id: randomUUID(), message }
    const said = await cloud.call('owner', 'POST /files/:key/comments', { params: { key: file }, body })
    // The response's text is given as the message, so a failed check shows the reason for the
    // refusal.
    expect(said.status, said.text).toBe(200)
  }
  // Drafts are private, so webhooks aren't called for them.
  const draft = `file-${'d'.repeat(22)}`
  await cloud.call('owner', 'POST /orgs/:org/drafts', { params, body: { key: draft, name: 'Try' } })
  await say(draft, 'Mine')
  await say(key, 'Larger?')
  // Moves the clock, runs the job and returns the events received. `splice(0)` also empties
  // `heard`, so each call returns only what is new.
  const later = async (ms: number) => {
    service.faults.ahead += ms
    await deliverWebhooks(service)
    return heard.splice(0).map((call) => JSON.parse(call.body).event)
  }
  // Two comments were written, but only the one in the project's file is reported.
  expect(await later(5000)).toEqual(['comment'])
  const list = async () => (await cloud.call(null, 'GET /v1/webhooks', { headers })).json.webhooks
  expect(await list()).toMatchObject([{ id: webhook.id, error: 'It answered 500' }, { error: null }])
  // Five seconds after the failed call the repetition isn't due yet. It arrives after one more
  // minute, below.
  expect(await later(5000)).toEqual([])
  status = 200
  service.faults.ahead += MINUTE
  await deliverWebhooks(service)
  // `later` would return only the event names, but the checks below need the headers and the exact
  // body.
  const told = heard.splice(0).find((call) => call.body.includes('Larger?'))!
  const time = told.headers['x-mirelo-time']
  // The signed text is the time, a dot and the body. The body must be used as received, because
  // parsing it and writing it again could change its bytes.
  const signature = createHmac('sha256', secret).update(`${time}.${told.body}`).digest('hex')
  expect(told.headers['x-mirelo-signature']).toBe(`sha256=${signature}`)
  expect(JSON.parse(told.body)).toMatchObject({ file_key: key, user_id: cloud.people.owner.id })
  // After a successful answer the delivery isn't repeated, and the webhook's error is cleared.
  expect(await later(2 * MINUTE)).toEqual([])
  expect((await list())[0]).toMatchObject({ error: null })
  await cloud.call(null, 'DELETE /v1/webhooks/:id', { headers, params: { id: webhook.id } })
  expect(await list()).toHaveLength(1)
  server.close()
})

it('doesn’t let other webhooks wait for one that doesn’t respond', async () => {
  const { service } = cloud
  const { make } = await organisation()
  const { headers } = await make('org:webhooks_write')
  const body = { event: 'comment' as const, url: 'http://127.0.0.1:1/hook' }
  const { webhook } = (await cloud.call(null, 'POST /v1/webhooks', { headers, body })).json
  // A due time of 0 is long past, so all 60 deliveries are due in the same run.
  for (let i = 0; i < 60; i++)
    await service.db.all('INSERT INTO deliveries (id, webhook_id, body, due_at) VALUES ($1, $2, $3, 0)', [
      `silent ${i}`,
      webhook.id,
      '{}',
    ])
  // The spy has no replacement, so the real calls still happen and are only counted.
  const call = vi.spyOn(service.outside, 'call')
  await deliverWebhooks(service)
  expect(call.mock.calls.length).toBeLessThan(60)
  call.mockRestore()
  const waiting = await service.db.all('SELECT DISTINCT tries FROM deliveries WHERE webhook_id = $1', [
    webhook.id,
  ])
  // DISTINCT returns a single row only if all 60 deliveries have the same number of tries. Those
  // that weren't sent in this run are thus counted as tried as well, and put off with the others.
  expect(waiting).toEqual([{ tries: 1 }])
})

it('reports all events of a time at which more than a run’s limit have happened', async () => {
  const { service } = cloud
  const { params, make } = await organisation()
  const { headers } = await make('org:webhooks_write')
  const body = { event: 'version' as const, url: 'http://127.0.0.1:1/hook' }
  const { webhook } = (await cloud.call(null, 'POST /v1/webhooks', { headers, body })).json
  const key = await cloud.addFile({ org_id: params.org, folder_id: 'spring' })
  const at = service.now() + 1000
  await service.db.tx(async (t) => {
    // The loop inserts 601 versions: numbers 0 to 599 share the time `at`, and number 600 is one
    // millisecond later.
    for (let i = 0; i <= 600; i++)
      await t.all(
        `INSERT INTO versions (id, room, seq, kind, by_user, at) VALUES ($1, $2, 1, 'named', 'someone', $3)`,
        [`${key} ${i}`, key, i < 600 ? at : at + 1],
      )
  })
  service.faults.ahead += MINUTE
  const reported = async () => {
    await deliverWebhooks(service)
    const rows = await service.db.all<{ body: string }>('SELECT body FROM deliveries WHERE webhook_id = $1', [
      webhook.id,
    ])
    // The first number counts deliveries and the second counts different versions. They are equal
    // only if no version was reported twice.
    return [rows.length, new Set(rows.map((row) => JSON.parse(row.body).version_id)).size]
  }
  // The first run must report all 600 versions of the shared time, even beyond its limit. The
  // later one follows in the next run, without repeating the others.
  expect(await reported()).toEqual([600, 600])
  service.faults.ahead += 5000
  expect(await reported()).toEqual([601, 601])
})

it('sends no requests to addresses in its own network', async () => {
  const outside = createOutgoingHttpClient({ local: false, dns: [] })
  // Covers plain http, loopback, a private IPv4 address written as IPv6, a local host name, a
  // range reserved for benchmarks, IPv6 multicast, and text that isn't a URL.
  const inward = [
    'http://example.com/',
    'https://127.0.0.1/',
    'https://[::ffff:10.0.0.1]/',
    'https://localhost/',
    'https://198.18.0.1/',
    'https://[ff02::1]/',
    'no',
  ]
  for (const address of inward) await expect(outside.call(address), address).rejects.toThrow()
})
