/*
 * Runs the HTTP and stdio clients, and the connection that wraps them, against real local servers
 * and child processes instead of mocks. An HTTP test passes an `Answer` callback to `client`,
 * which starts a loopback server through `serve` and points a new client at it. A stdio test
 * passes a script to `command`, which has it run in a child process of Node. The HTTP servers
 * collect in one shared array that is emptied after each test, whereas child processes end by
 * themselves or are closed by the test that started them.
 */
import { spawn } from 'node:child_process'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, expect, test, vi } from 'vitest'
import { McpConnection } from './connection.ts'
import { findReplyInEvents, HttpMcpClient, type HttpServer } from './http-client.ts'
import { StdioMcpClient } from './stdio-client.ts'

const servers: Server[] = []
// Several tests leave a stream or an unanswered request open on purpose. `close()` only stops new
// connections and would wait for those, so they are cut as well. `splice(0)` empties the array, so
// the next test starts without old servers.
afterEach(() => {
  for (const server of servers.splice(0)) server.close().closeAllConnections()
})

/**
 * Notifications arrive without an `id`, although the type has one. That is why handlers check
 * `message.id` before they decide how to answer.
 */
type Message = { id: number; method: string }
type Answer = (message: Message, response: ServerResponse, request: IncomingMessage) => void

async function serve(answer: Answer): Promise<string> {
  const server = createServer(async (request, response) => {
    let text = ''
    for await (const part of request) text += part
    // A request without a body becomes an empty object, because `JSON.parse('')` would throw.
    answer(text ? JSON.parse(text) : {}, response, request)
  })
  servers.push(server)
  // Port 0 lets the system choose a free port, which is known only once the server listens. The
  // address must therefore be read after this wait.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`
}
/**
 * `more` is spread last, so a test can replace even the URL, as the case of the unreachable
 * address does.
 */
const client = async (answer: Answer, more: Partial<HttpServer> = {}) =>
  new HttpMcpClient({ name: 'Tickets', url: await serve(answer), ...more })
/**
 * Sends the message's own `id` back, which ties the reply to its request. For a notification it is
 * undefined, and `JSON.stringify` leaves the field out.
 */
const reply = (response: ServerResponse, { id }: Message, result: unknown = 'ok') =>
  response.writeHead(200, { 'Content-Type': 'application/json' }).end(JSON.stringify({ id, result }))

test('returns a response as soon as it is complete, even if the stream stays open', async () => {
  const open = await client(({ id }, response) => {
    response.writeHead(200, { 'Content-Type': 'text/event-stream' })
    response.write('data: {"method":"notifications/progress"}\n\n')
    // The reply is spread over two `data:` lines, which the event format joins with a line break,
    // and it is cut in the middle of the string "ok". The notification before it has no `id` and
    // must not be taken for the reply.
    response.write(`event: message\ndata: {"id":${id},\ndata: "result":"o`)
    // This event ends with CRLF pairs, the one before with plain line feeds, so both kinds of line
    // ending are covered.
    setTimeout(() => response.write('k"}\r\n\r\n'), 20)
    // the stream stays open after the response
  })
  expect(await open.request('tools/list')).toBe('ok')
  // One event can also carry an array of replies, from which the one with the wanted id is picked.
  expect(findReplyInEvents('data: [{"id":7},{"id":8,"result":1}]\n\n', 8).answer).toEqual({
    id: 8,
    result: 1,
  })
})

// Each row holds the expected text, the server's behaviour and additional client options. The two
// 401 rows differ in the key: with one, the key is reported as refused; without one, a bearer
// challenge leads to signing in, even in lower case and after a space. The body of 17 MB is just
// above the limit of 16 MB.
test.each<[string, Answer, Partial<HttpServer>]>([
  ['500 Internal Server Error', (_, response) => response.writeHead(500).end(), {}],
  [
    '401: the server wants a key (or this one isn’t valid)',
    (_, response) => response.writeHead(401, { 'WWW-Authenticate': 'Bearer' }).end(),
    { key: 'wrong' },
  ],
  [
    'This server wants you to sign in.',
    (_, response) => response.writeHead(401, { 'WWW-Authenticate': ' bearer scope="a"' }).end(),
    {},
  ],
  ['The server didn’t answer.', (_, response) => response.end('hello'), {}],
  ['Error -1', ({ id }, response) => response.end(JSON.stringify({ id, error: { code: -1 } })), {}],
  ['No answer in 0 s.', () => {}, {}],
  [
    'The server leads elsewhere (http://elsewhere.test). Add that address instead.',
    (_, response) => response.writeHead(307, { Location: 'http://elsewhere.test/mcp' }).end(),
    {},
  ],
  ['Tickets can’t be reached at http://127.0.0.1:1/mcp.', () => {}, { url: 'http://127.0.0.1:1/mcp' }],
  ['The answer is larger than 16 MB.', (_, response) => response.end(Buffer.alloc(17 * 2 ** 20)), {}],
])('fails with “%s”', async (text, answer, more) => {
  // The row “No answer in 0 s.” gets a timeout of 50 ms, which is rounded to 0 seconds in the
  // message. The other rows get 5 s, so they fail for their own reason first.
  const asking = (await client(answer, more)).request(
    'tools/list',
    {},
    { timeoutMs: text.includes('0 s') ? 50 : 5000 },
  )
  await expect(asking).rejects.toThrow(text)
})

test('follows redirects within the server’s origin', async () => {
  // Status 308 keeps the method and the body. If the body got lost on the way to `/mcp/`, the
  // reply would have no `id` to match.
  const moved = await client((message, response, { url }) =>
    url === '/mcp' ? response.writeHead(308, { Location: '/mcp/' }).end() : reply(response, message),
  )
  expect(await moved.request('ping')).toBe('ok')
})

test('renews a refused token once and repeats the request', async () => {
  const refresh = vi.fn(async () => 'new')
  const seen: unknown[] = []
  // `token` keeps returning “old”, so “new” can only come from `refresh`. The exact list in `seen`
  // also rules out a third attempt.
  const renewed = await client(
    (message, response, { headers }) => {
      seen.push(headers.authorization)
      if (headers.authorization === 'Bearer new') reply(response, message)
      else response.writeHead(401, { 'WWW-Authenticate': 'Bearer' }).end()
    },
    { auth: { token: async () => 'old', refresh } },
  )
  expect(await renewed.request('ping')).toBe('ok')
  expect(seen).toEqual(['Bearer old', 'Bearer new'])
})

test('repeats the handshake once for all requests when the server has lost the session', async () => {
  const methods: string[] = []
  let session = 0
  const connection = new McpConnection(
    await client((message, response, { headers }) => {
      methods.push(message.method)
      // Each handshake starts a new session: s1, s2 and so on. Other messages that name a
      // different session get a 404.
      if (message.method === 'initialize') response.setHeader('Mcp-Session-Id', `s${++session}`)
      else if (headers['mcp-session-id'] !== `s${session}`) return response.writeHead(404).end()
      reply(response, message)
    }),
  )
  const both = () => Promise.all([connection.request('tools/call'), connection.request('tools/call')])
  expect(await both()).toEqual(['ok', 'ok'])
  // The server now expects s5 while the client still sends s1, so both parallel requests are
  // refused. One new handshake starts s6 and serves both, which makes two handshakes in the whole
  // test.
  session = 5
  expect(await both()).toEqual(['ok', 'ok'])
  expect(methods.filter((method) => method === 'initialize')).toHaveLength(2)
})

test('sends the first request after the handshake, also if the server never confirms its end', async () => {
  // Builds a server that answers “too early” until 50 ms after the notification has arrived. With
  // `answersNotices` off, it never responds to that notification.
  const strict = (answersNotices: boolean) => {
    let isReady = false
    return client((message, response) => {
      if (message.method === 'initialize') return reply(response, message)
      if (!message.id) {
        // this server needs a moment to process the notification
        setTimeout(() => {
          isReady = true
          if (answersNotices) response.writeHead(202).end()
        }, 50)
      } else reply(response, message, isReady ? 'ok' : 'too early')
    })
  }
  expect(await new McpConnection(await strict(true)).request('tools/list')).toBe('ok')
  // Only `setTimeout` is faked: the loop below needs a real `setImmediate` to let network events
  // through.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  let answer: unknown
  void new McpConnection(await strict(false)).request('tools/list').then((said) => (answer = said))
  // Alternates between real network events and 10 ms of fake time, so the 3000 ms that the
  // connection waits for a confirmation pass quickly. The request can't be awaited directly,
  // because nothing else would move the clock.
  while (answer === undefined) {
    await new Promise(setImmediate)
    await vi.advanceTimersByTimeAsync(10)
  }
  vi.useRealTimers()
  expect(answer).toBe('ok')
})

test('tells the server to cancel a request that nobody waits for', async () => {
  const heard: (Message & { params: object })[] = []
  // Requests stay unanswered, so only the abort can end them.
  const slow = await client((message, response) => {
    heard.push(message as never)
    if (!message.id) response.writeHead(202).end()
  })
  const stop = new AbortController()
  const asking = slow.request('tools/call', {}, { signal: stop.signal })
  // Aborts only after the server has received the request, so that there is something to cancel.
  await expect.poll(() => heard).toHaveLength(1)
  stop.abort()
  await expect(asking).rejects.toThrow('Nobody waits')
  await expect(slow.request('tools/call', {}, { signal: stop.signal })).rejects.toThrow('Nobody waits')
  // Expects the first call and its cancellation, but nothing from the call whose signal had
  // already been aborted.
  await expect.poll(() => heard).toHaveLength(2)
  expect(heard[1]).toMatchObject({ method: 'notifications/cancelled', params: { requestId: heard[0]!.id } })

  // The script remembers which request was cancelled and tells it in reply to `ping`. Without a
  // cancellation, the reply would be “nothing”.
  const telling = command(`
    require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
      const { id, method, params } = JSON.parse(line)
      if (method === 'tools/call') global.left = 'nothing'
      if (method === 'notifications/cancelled') global.left = params.requestId
      if (method === 'initialize' || method === 'ping') console.log(JSON.stringify({ id, result: global.left ?? '' }))
    })`)
  await telling.request('initialize')
  await expect(telling.request('tools/call', {}, { timeoutMs: 50 })).rejects.toThrow('No answer')
  // `initialize` had id 1 and the call that timed out had id 2, so a timeout cancels a request
  // just as an abort does.
  expect(await telling.request('ping')).toBe(2)
  telling.close()
})

/**
 * Runs the script with the same Node binary as the tests. Its full path is known, so the empty
 * environment without a PATH is enough.
 */
const command = (script: string) =>
  new StdioMcpClient({
    command: 'notes',
    program: process.execPath,
    args: ['-e', script],
    spawn,
    env: {},
    cwd: '/',
    end: (child) => void child.kill('SIGKILL'),
  })

test('reports why a server process ended, and doesn’t repeat requests that it may have executed', async () => {
  // The script writes two lines to stderr, and only the last one is expected after the exit code.
  const failing = command('console.error("x\\nError: bad config"); process.exit(1)')
  await expect(failing.request('initialize')).rejects.toThrow('notes exited (1): Error: bad config')
  // The server replies with its process id, which shows whether two replies came from the same
  // process. `McpConnection` repeats a request only after `SessionLost`, so an exit during a call
  // has to reach the caller as an ordinary error.
  const dying = new McpConnection(
    command(`
      require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
        const { id, method } = JSON.parse(line)
        if (method === 'tools/call') process.exit(3)
        if (id) console.log(JSON.stringify({ id, result: process.pid }))
      })`),
  )
  const first = await dying.request('ping')
  await expect(dying.request('tools/call')).rejects.toThrow('exited (3)')
  // A different process id proves that the next request started a new process.
  expect(await dying.request('ping')).not.toBe(first)
  dying.close()
  const missing = new StdioMcpClient({
    command: 'none',
    program: '/none',
    args: [],
    spawn,
    env: {},
    cwd: '/',
    end: () => {},
  })
  await expect(missing.request('initialize')).rejects.toThrow('none: ')
})
