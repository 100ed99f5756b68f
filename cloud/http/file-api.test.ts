import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { type IncomingMessage, request } from 'node:http'
import { gzipSync } from 'node:zlib'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { WebSocket } from 'ws'
import { SIZES, TOKEN_SCOPES } from '../../src/shared/cloud/limits.ts'
import type { restRoutes } from '../../src/shared/cloud/rest-routes.ts'
import { PROTOCOL_VERSION, type RestJob } from '../../src/shared/cloud/room.ts'
import type { RouteName } from '../../src/shared/cloud/routes.ts'
import { hashSecret } from '../secrets.ts'
import { PEOPLE, type Person, startTestCloud, type TestCloud, type TestRequest } from '../testing/service.ts'

let cloud: TestCloud
const sockets: WebSocket[] = []
beforeAll(async () => {
  cloud = await startTestCloud()
  // Don't wait until a device of the owner opens the file, because there is none in these tests.
  cloud.service.jobs.openTimeoutMs = 0
})
afterAll(async () => {
  for (const socket of sockets) socket.terminate()
  await cloud.stop()
})

const tokenOf = async (who: Person, ...scopes: (typeof TOKEN_SCOPES)[number][]) => {
  const body = { description: 'script', scopes, expiresInDays: 1 as const }
  return { 'x-vuzir-token': (await cloud.call(who, 'POST /me/tokens', { body })).json.token }
}

type Parts = Record<string, [type: string, bytes: Uint8Array]>

/**
 * Connects an editor that has the file open and computes responses for external programs. If `answer` returns null, it
 * doesn't respond. `taken` lists the requests that it received.
 */
async function connectEditor(
  key: string,
  who: Person,
  answer: (job: RestJob, id: string) => Parts | string | null,
  more = {},
) {
  const taken: string[] = []
  const { token } = cloud.people[who]
  const socket = new WebSocket(`${cloud.service.origin.replace('http', 'ws')}/files/${key}/ws?token=${token}`)
  sockets.push(socket)
  const hello = { t: 'hello', since: 0, v: PROTOCOL_VERSION, client: who, render: true, ...more }
  const tell = async (id: string, parts: Parts) => {
    const told = []
    for (const [name, [contentType, bytes]] of Object.entries(parts)) {
      const sent = { params: { key, id, name }, bytes: new Uint8Array(bytes) }
      await cloud.call(who, 'PUT /files/:key/rest-jobs/:id/parts/:name', sent)
      const sha1 = createHash('sha1').update(bytes).digest('hex')
      told.push({ name, sha1, size: bytes.length, contentType })
    }
    socket.send(JSON.stringify({ t: 'rest-job-done', id, parts: told }))
  }
  socket.on('open', () => socket.send(JSON.stringify(hello)))
  await new Promise<void>((ready) => {
    socket.on('message', async (data) => {
      const message = JSON.parse(String(data))
      if (message.t === 'ready') ready()
      if (message.t !== 'rest-job') return
      const { id, job } = message as { id: string; job: RestJob }
      taken.push(job.kind)
      const parts = answer(job, id)
      if (typeof parts === 'string')
        return socket.send(JSON.stringify({ t: 'rest-job-failed', id, err: parts }))
      if (parts) await tell(id, parts)
    })
  })
  return { taken, socket, tell }
}

const jsonPart = (value: unknown): Parts => ({
  json: ['application/json', gzipSync(JSON.stringify(value))],
})

it('checks who may use the routes for external programs', async () => {
  const key = await cloud.addFile()
  const tokens = await Promise.all(
    PEOPLE.map(async (who) => {
      const token = `token of ${who}`.replaceAll(' ', '-')
      await cloud.service.db.all(
        `INSERT INTO api_tokens (hash, id, user_id, description, scopes, created_at, expires_at)
         VALUES ($1, $2, $3, '', $4, 0, $5)`,
        [
          hashSecret(token),
          token,
          cloud.people[who].id,
          JSON.stringify(TOKEN_SCOPES),
          cloud.service.now() * 2,
        ],
      )
      return token
    }),
  )
  // Expected statuses for the owner, editor, viewer, stranger, guest and suspended user. 503 means that the user has
  // the right to do this, but no editor has the file open.
  const read = [503, 503, 503, 404, 401, 403]
  const nobodys = Array(6).fill(404)
  const ids = { query: { ids: '1:2' } }
  const rows: Record<keyof typeof restRoutes, [sent: object, expected: number[]]> = {
    'GET /v1/files/:key': [{}, read],
    'GET /v1/files/:key/nodes': [ids, read],
    'GET /v1/files/:key/texts': [{}, read],
    'GET /v1/images/:key': [ids, read],
    'GET /v1/files/:key/variables/local': [{}, read],
    'POST /v1/files/:key/variables': [{ body: {} }, [503, 503, 403, 404, 401, 403]],
    'GET /v1/renders/:id': [{}, nobodys],
    // 401: this route requires a session, not a token
    'PUT /files/:key/rest-jobs/:id/parts/:name': [{ bytes: new Uint8Array(1) }, Array(6).fill(401)],
  }
  for (const [route, [sent, expected]] of Object.entries(rows)) {
    const statuses = tokens.map(async (token) => {
      const headers = { authorization: `Bearer ${token}` }
      const all = { params: { key, id: 'none', name: 'json' }, headers, ...sent } as TestRequest<RouteName>
      return (await cloud.call(null, route as RouteName, all)).status
    })
    expect(await Promise.all(statuses), route).toEqual(expected)
  }
})

it('lets an open editor compute responses for external programs, once for each state of the file', async () => {
  const key = await cloud.addFile()
  const headers = await tokenOf('viewer', 'files:read')
  const read = (query = {}) => cloud.call(null, 'GET /v1/files/:key', { params: { key }, query, headers })
  expect((await read()).status).toBe(503)

  // The service doesn't ask viewers' clients, because they could return made-up data.
  const liar = await connectEditor(key, 'viewer', () => jsonPart('lies'))
  const helper = await connectEditor(key, 'owner', (job) => jsonPart(job), { helper: true })
  const tab = await connectEditor(key, 'editor', (job) =>
    job.version ? '404 Version not found' : jsonPart(job),
  )
  const asked = { ids: '1:2,1:3', depth: '2' }
  const first = await read(asked)
  expect(first.json).toEqual({ kind: 'file', params: { ids: ['1:2', '1:3'], depth: 2 } })
  expect(await read(asked)).toMatchObject({ status: 200, text: first.text })
  const missing = await read({ version: 'none' })
  expect([missing.status, missing.json.error]).toEqual([404, 'Version not found'])
  expect([liar.taken, helper.taken, tab.taken]).toEqual([[], [], ['file', 'file']])
  tab.socket.terminate()
  expect((await read()).status).toBe(200)
  expect(helper.taken).toEqual(['file'])
})

it('accepts the response to a change from a client that had to connect again', async () => {
  const key = await cloud.addFile()
  const headers = await tokenOf('owner', 'variables:write')
  const copy = { copy: 'c'.repeat(24) }
  let taken = ''
  const note = (_: RestJob, id: string) => {
    taken = id
    return null
  }
  const first = await connectEditor(key, 'owner', note, copy)
  const posted = cloud.call(null, 'POST /v1/files/:key/variables', { params: { key }, headers, body: {} })
  await expect.poll(() => taken).not.toBe('')
  first.socket.terminate()
  const other = await connectEditor(key, 'editor', () => jsonPart('again'))
  const next = await connectEditor(key, 'owner', () => jsonPart('again'), copy)
  await next.tell(taken, jsonPart('made'))
  expect(await posted).toMatchObject({ status: 200, json: 'made' })
  expect([other.taken, next.taken]).toEqual([[], []])
})

it('returns URLs of images that open without a token and can’t run scripts', async () => {
  const key = await cloud.addFile()
  const picture = new TextEncoder().encode('<svg onload="alert(1)"/>')
  const lacking = { '1:2': { images: 1, texts: 0 } }
  let list = jsonPart(lacking)
  await connectEditor(key, 'owner', ({ params }) => ({
    '1:2': [`image/${params?.format}`, picture],
    ...list,
  }))
  const headers = await tokenOf('editor', 'files:read')
  const ask = (format: 'png' | 'svg', scale = '0.5') => {
    const query = { ids: '1:2,9:9', format, scale }
    return cloud.call(null, 'GET /v1/images/:key', { params: { key }, query, headers })
  }
  const draw = async (format: 'png' | 'svg') => {
    const { json } = await ask(format)
    expect(json).toMatchObject({ images: { '9:9': null }, lacking })
    expect(json.images).not.toHaveProperty('json')
    const got = await fetch(json.images['1:2'] ?? '')
    return [got.headers.get('content-type'), await got.text()]
  }
  expect(await draw('png')).toEqual(['image/png', new TextDecoder().decode(picture)])
  expect((await draw('svg'))[0]).toBe('application/octet-stream')
  // The list of missing content is read into memory. Its size is limited, because a few compressed bytes could contain
  // any amount of data.
  const large = Buffer.alloc(SIZES.json + 1, ' ')
  const cut = gzipSync('[]').subarray(0, 15)
  const sent = [
    { bytes: gzipSync(large), status: 413 },
    { bytes: large, status: 413 },
    { bytes: cut, status: 503 },
  ]
  for (const [i, { bytes, status }] of sent.entries()) {
    list = { json: ['application/json', bytes] }
    expect((await ask('png', `${i + 1}`)).status).toBe(status)
  }
})

it('limits programs to the scopes of their token and the rights of its user', async () => {
  const key = await cloud.addFile({ viewers_can_copy: 0 })
  const { taken } = await connectEditor(key, 'owner', () => jsonPart({}))
  const status = async (who: Person, scope: (typeof TOKEN_SCOPES)[number]) => {
    const headers = await tokenOf(who, scope)
    const params = { key }
    return [
      (await cloud.call(null, 'GET /v1/files/:key/texts', { params, headers })).status,
      (await cloud.call(null, 'GET /v1/files/:key/variables/local', { params, headers })).status,
      (await cloud.call(null, 'POST /v1/files/:key/variables', { params, headers, body: {} })).status,
    ]
  }
  expect(await status('editor', 'files:read')).toEqual([200, 403, 403])
  expect(await status('editor', 'variables:read')).toEqual([403, 200, 403])
  expect(await status('editor', 'variables:write')).toEqual([403, 403, 200])
  expect(await status('viewer', 'files:read')).toEqual([403, 403, 403])
  expect(await status('stranger', 'files:read')).toEqual([404, 403, 403])
  expect((await cloud.call('owner', 'GET /v1/files/:key/texts', { params: { key } })).status).toBe(401)
  expect(taken).toEqual(['discovery_text', 'variables_local', 'variables_post'])
  const part = { params: { key, id: 'unknown', name: 'json' }, bytes: new Uint8Array(1) }
  expect((await cloud.call('owner', 'PUT /files/:key/rest-jobs/:id/parts/:name', part)).status).toBe(404)
})

it('never has a whole compressed response in memory, however large it is', async () => {
  const MB = 2 ** 20
  const key = await cloud.addFile()
  const headers = await tokenOf('editor', 'files:read')
  const packed = (megabytes: number): Parts => ({
    json: ['application/json', gzipSync(Buffer.alloc(megabytes * MB, ' '))],
  })
  // Compress the data before any client connects. It blocks this process for so long that connections would be closed.
  const tooMuch = packed(257)
  let next = packed(200)
  await connectEditor(key, 'owner', () => next)
  const address = `${cloud.service.origin}/v1/files/${key}`
  const held = () => process.memoryUsage().arrayBuffers / MB
  const before = held()
  // The clients don't read the responses yet.
  const slow = await Promise.all([1, 2, 3].map(() => fetch(`${address}?depth=1`, { headers })))
  await new Promise((done) => setTimeout(done, 500))
  expect(held() - before).toBeLessThan(60)
  const [first, ...others] = slow
  for (const { body } of others) await body?.cancel()
  let size = 0
  for await (const chunk of first!.body!) size += chunk.length
  expect(size).toBe(200 * MB)
  // A response that exceeds the size limit is aborted.
  next = tooMuch
  const large = await fetch(`${address}?depth=2`, { headers })
  await expect(large.arrayBuffer()).rejects.toThrow()
})

it('keeps space for the responses of other accounts if one account uses a lot', async () => {
  const greedy = await cloud.addFile()
  const headers = await tokenOf('viewer', 'files:read')
  const read = (key: string) => cloud.call(null, 'GET /v1/files/:key', { params: { key }, headers })
  let job = ''
  const { socket } = await connectEditor(greedy, 'owner', (_, id) => {
    job = id
    return null
  })
  const asked = read(greedy)
  await expect.poll(() => job).not.toBe('')
  // The uploads have only begun, but their full size counts from the start.
  const parts = [1, 2, 3, 4, 5].map((name) => {
    const part = request(`${cloud.service.origin}/files/${greedy}/rest-jobs/${job}/parts/${name}`, {
      method: 'PUT',
      headers: {
        authorization: `Bearer ${cloud.people.owner.token}`,
        'content-type': 'application/octet-stream',
        'content-length': SIZES.restPart,
      },
    })
    part.on('error', () => {})
    part.write('x')
    return part
  })
  const [refused] = (await Promise.race(parts.map((part) => once(part, 'response')))) as [IncomingMessage]
  expect(refused.statusCode).toBe(503)
  const other = await cloud.addFile({ owner_id: cloud.people.editor.id })
  await connectEditor(other, 'editor', () => jsonPart('here'))
  expect((await read(other)).status).toBe(200)
  for (const part of parts) part.destroy()
  socket.terminate()
  await asked
})
