/*
 * Tests `CloudClient` and its retry helpers against a scripted `fetch`, without a network. Each
 * test queues responses with `clientOf`, makes calls, and compares the requests, errors or
 * callbacks that result. A client's requests all draw from one queue, so its order must match the
 * order of attempts, repeats included.
 */
import { expect, test, vi } from 'vitest'
import { type AccessRefusal, CloudClient, type SessionEnd } from './client.ts'
import { isTemporaryError, rejectOnAbort, withRetry } from './retry.ts'

const json = (status: number, body: object) => new Response(JSON.stringify(body), { status })

/**
 * Creates a client that receives these responses in order. `null` simulates a network error, 'dead' a connection that
 * never responds.
 */
function clientOf(...answers: (Response | null | 'dead')[]) {
  // Holds an entry for each attempt, also for failed ones, because it is filled before the answer
  // is chosen. Its length therefore shows whether a request was repeated.
  const asked: { url: string; headers: Record<string, string>; body: unknown }[] = []
  const ended: SessionEnd[] = []
  const closed: AccessRefusal[] = []
  const client = new CloudClient({
    log: () => {},
    onEnded: (reason) => ended.push(reason),
    onClosed: (each) => closed.push(each),
    // Makes the delays between attempts take no time.
    sleep: async () => {},
    fetch: async (url, init) => {
      asked.push({ url: String(url), headers: init!.headers as Record<string, string>, body: init!.body })
      const answer = answers.shift()
      // Stays pending until the request's signal is aborted, by `abortRequests` or by the time
      // limit of the first attempt.
      if (answer === 'dead') return rejectOnAbort(init!.signal!)
      // An empty queue gives undefined, which counts as a network error like null. A test that
      // queues too few responses thus fails instead of hanging.
      if (!answer) throw new TypeError('fetch failed')
      return answer
    },
  })
  client.setSession({ server: 'http://cloud.test', token: 'secret' })
  return { client, asked, ended, closed }
}

const KEY = 'file-1234567890'
const info = ({ client }: ReturnType<typeof clientOf>, key = KEY) =>
  client.call('GET /files/:key', { params: { key } })

test('sends the session token, and for a password-protected file its pass', async () => {
  const there = clientOf(json(200, {}), json(200, { missing: [] }))
  there.client.passes.set(KEY, 'open sesame')
  await info(there)
  // `passes` has no entry for 'other-key', so this request must lack `x-file-pass`, although its
  // route also belongs to a file.
  await there.client.call('POST /files/:key/blobs/missing', {
    params: { key: 'other-key' },
    body: { sha1s: [] },
  })
  expect(there.asked).toEqual([
    {
      url: `http://cloud.test/files/${KEY}`,
      headers: { 'accept-language': 'en', authorization: 'Bearer secret', 'x-file-pass': 'open sesame' },
      body: undefined,
    },
    {
      url: 'http://cloud.test/files/other-key/blobs/missing',
      headers: {
        'accept-language': 'en',
        authorization: 'Bearer secret',
        'content-type': 'application/json',
      },
      body: '{"sha1s":[]}',
    },
  ])
  // Browsers can't set headers on a WebSocket, so token and pass go into the URL. There the space
  // becomes `+`.
  expect(there.client.roomSocketUrl(KEY)).toBe(
    `ws://cloud.test/files/${KEY}/ws?token=secret&pass=open+sesame`,
  )
})

test("a manipulated link can't send the token to another path", async () => {
  const there = clientOf(json(200, {}))
  await info(there, '../me?x=#')
  // The slash, `?`, `=` and `#` are escaped, so the whole value stays one segment below `/files/`.
  expect(there.asked[0]!.url).toBe('http://cloud.test/files/..%2Fme%3Fx%3D%23')
  // Escaping leaves '..' unchanged, and `URL` would resolve `/files/..` to `/`. It must therefore
  // be refused before a request is made.
  await expect(info(there, '..')).rejects.toMatchObject({ code: 'invalid' })
  expect(() => there.client.roomSocketUrl('..')).toThrow()
})

/**
 * String bodies are sent as they are, objects as JSON. `code`, `message` and `detail` describe the
 * resulting `StoreError`; for example, a limit of 5e9 bytes is worded as 5 GB. The test also
 * expects the session to survive, so a 401 fits in here only with `login_required`, which doesn't
 * end it.
 */
const REFUSALS: [status: number, body: object | string, code: string, message: string, detail?: object][] = [
  [401, { code: 'login_required' }, 'forbidden', 'Log in to do this.'],
  [
    404,
    'no snapshot yet',
    'unavailable',
    expect.stringContaining('still being uploaded'),
    { code: 'no_snapshot' },
  ],
  [403, 'x'.repeat(300), 'forbidden', "You don't have access"],
  [410, '', 'not-found', 'This link has expired', { code: 'gone' }],
  [409, { error: 'Somebody has it', code: 'taken' }, 'conflict', 'Somebody has it', { code: 'taken' }],
  [
    403,
    { error: 'no', code: 'quota_exceeded', kind: 'storage_bytes', limit: 5e9 },
    'forbidden',
    expect.stringContaining('used your 5 GB'),
  ],
  [
    403,
    { error: 'no', code: 'quota_exceeded', kind: 'storage_bytes', limit: 5e9, ofOwner: true },
    'forbidden',
    expect.stringContaining('owner’s 5 GB'),
  ],
  [
    403,
    { error: 'no', code: 'quota_exceeded', kind: 'invitations_per_day', limit: 200, left: 50 },
    'forbidden',
    expect.stringContaining('50 more people'),
  ],
  [408, {}, 'unavailable', 'The server is busy. Try again in a moment.'],
  [503, { code: 'capacity_reached', error: 'The disk is full' }, 'unavailable', 'The disk is full'],
  [
    403,
    '<!doctype html><p>Error code: <b>1015</b>',
    'unavailable',
    expect.stringContaining('Too many'),
    { code: 'rate_limited', status: 403, cloudflare: 1015 },
  ],
  [418, '', 'invalid', 'The server said 418'],
]

test.each(REFUSALS)('%s %j', async (status, body, code, message, detail) => {
  const there = clientOf(new Response(typeof body === 'string' ? body : JSON.stringify(body), { status }))
  // A write is sent once. A read could be repeated, find the queue empty and fail as offline
  // instead.
  const call = there.client.call('POST /files/:key/trash', { params: { key: KEY } })
  await expect(call).rejects.toMatchObject({ code, message, ...(detail && { detail }) })
  expect(there.client.session).not.toBeNull()
})

test('repeats failed reads, but never writes', async () => {
  // Three failures precede the success, so the default delays must allow at least three repeats.
  const reading = clientOf(null, json(503, {}), json(503, { code: 'internal' }), json(200, { name: 'Plan' }))
  expect(await info(reading)).toEqual({ name: 'Plan' })
  // This 503 states a definite reason, so it isn't repeated. A repeat would get the 200 and the
  // call would wrongly succeed.
  const told = clientOf(json(503, { code: 'capacity_reached' }), json(200, {}))
  await expect(info(told)).rejects.toMatchObject({ code: 'unavailable' })
  const offline = clientOf(null, json(200, {}))
  const trash = () => offline.client.call('POST /files/:key/trash', { params: { key: KEY } })
  const failure = await trash().catch((error) => error)
  expect([failure.code, isTemporaryError(failure), offline.asked.length]).toEqual(['offline', true, 1])
  const attempts: number[] = []
  // Two delays mean three attempts. The callback gets the number of the attempt that comes next,
  // hence 2 and 3, and the last error is passed on as the same object.
  const again = withRetry(
    [1, 1],
    async () => {
      throw failure
    },
    (attempt) => attempts.push(attempt),
  )
  await expect(again).rejects.toBe(failure)
  expect(attempts).toEqual([2, 3])
})

test('requests on a dead connection are repeated or fail soon', async () => {
  // The first read uses up 'dead' and Plan, the write the next 'dead', and the last read the
  // remaining two.
  const there = clientOf('dead', json(200, { name: 'Plan' }), 'dead', 'dead', json(200, { name: 'Poster' }))
  const first = info(there)
  // The request is already registered when `info` returns, because the client's code runs
  // synchronously up to its first `await`. Otherwise there would be nothing to abort.
  there.client.abortRequests()
  expect(await first).toEqual({ name: 'Plan' })
  const trash = there.client.call('POST /files/:key/trash', { params: { key: KEY } })
  there.client.abortRequests()
  await expect(trash).rejects.toMatchObject({ code: 'offline' })
  // without a notice about the changed network, the request is repeated after 10 s
  vi.useFakeTimers()
  try {
    // Starts after the switch to fake timers, so that its time limit runs on the fake clock.
    const second = info(there)
    await vi.advanceTimersByTimeAsync(10_000)
    expect(await second).toEqual({ name: 'Poster' })
  } finally {
    // Also runs after a failure, so that later tests don't get the fake clock.
    vi.useRealTimers()
  }
})

test("the login page of a public network doesn't count as a response, whatever its status", async () => {
  const page = (status: number) =>
    new Response('<!doctype html>Welcome to our hotel', {
      status,
      headers: { 'content-type': 'text/html; charset=utf-8' },
    })
  // One response for each call below: the upload, the download and the two trash requests.
  const there = clientOf(page(200), page(200), new Response('Welcome'), page(401))
  const params = { key: KEY, sha1: 'a'.repeat(40) }
  const sent: number[] = []
  const photo = there.client.ask('PUT /files/:key/blobs/:sha1', {
    params,
    bytes: new Uint8Array(3),
    // Without `streams`, a successful upload would report 3 bytes once. The check for HTML comes
    // earlier, so `sent` stays empty.
    onSent: (bytes) => sent.push(bytes),
  })
  await expect(photo).rejects.toMatchObject({ code: 'offline' })
  const get = there.client.bytes('GET /files/:key/blobs/:sha1', { params })
  await expect(get).rejects.toMatchObject({ code: 'offline' })
  const trash = () => there.client.call('POST /files/:key/trash', { params: { key: KEY } })
  // 'Welcome' isn't marked as HTML, but `call` can't parse it as JSON and reports the server as
  // unreachable.
  await expect(trash()).rejects.toMatchObject({ code: 'offline' })
  // A real 401 would end the session. This one has an error page as its body, so `ended` stays
  // empty.
  await expect(trash()).rejects.toMatchObject({ code: 'unavailable' })
  expect([sent, there.ended]).toEqual([[], []])
})

test('a session ends only once, and not by a late response to an earlier session', async () => {
  const there = clientOf(json(401, { code: 'idle_timeout' }), json(401, {}))
  // Both requests start in the same session. The first 401 clears it, so the second no longer
  // matches the current session and isn't reported as 'expired'.
  const both = await Promise.allSettled([info(there), info(there)])
  expect(both.map(({ status }) => status)).toEqual(['rejected', 'rejected'])
  expect([there.ended, there.client.session]).toEqual([['idle_timeout'], null])
  // Without a session, the call fails before `fetch` is reached.
  await expect(info(there)).rejects.toMatchObject({ code: 'offline', message: 'Log in to share files' })

  const late = clientOf(json(401, {}))
  const call = info(late)
  // Replaces the session while the request is still pending. The client compares session objects,
  // so the 401 for the old one can't sign out the new one.
  late.client.setSession({ server: 'http://cloud.test', token: 'new' })
  await expect(call).rejects.toMatchObject({ code: 'forbidden' })
  expect([late.ended, late.client.session?.token]).toEqual([[], 'new'])
})

test('reports that an organisation closed a file, but not that it refused a single action', async () => {
  const there = clientOf(
    json(403, { code: 'policy_required', gate: { id: 'p' } }),
    json(403, { code: 'export_restricted' }),
  )
  for (let i = 0; i < 2; i++) await expect(info(there)).rejects.toMatchObject({ code: 'forbidden' })
  // Both calls were refused, but only the first code closes the file. `roomKey` comes from the
  // request's `key` parameter, not from the response.
  expect(there.closed).toEqual([{ code: 'policy_required', gate: { id: 'p' }, roomKey: KEY }])
})
