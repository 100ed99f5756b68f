/*
 * Tests the agents' server over real HTTP, from the checks of a request's headers to sessions,
 * tool lists, chat tokens and cancelled calls. start() runs a server on a local port with a stub
 * host, and its helpers build and send messages, while ran records which calls reached the host.
 * Two tests also run the stdio bridge as a separate process, and one uses Sessions directly with
 * invented times. Servers are stopped after each test.
 */
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { type AgentToolCall, createTextResult } from '../../../shared/agents/tool-call.ts'
import type { AgentTool } from '../../../shared/agents/tools/index.ts'
import type { McpHost, ToolRunResult } from './mcp-host.ts'
import { McpServer } from './mcp-server.ts'
import { Sessions } from './sessions.ts'
import { createStdioBridgeScript } from './stdio-bridge.ts'

/**
 * start() gives this token to the server and post() sends it, unless a test passes its own
 * Authorization header.
 */
const TOKEN = 'the-owners'
const tool = (name: string, more: Partial<AgentTool> = {}): AgentTool => ({
  name,
  title: name,
  description: name,
  write: false,
  inputSchema: { type: 'object', properties: {} },
  ...more,
})

const servers: McpServer[] = []
// splice(0) empties the list while it hands over the servers, so the next test doesn't stop them
// again.
afterEach(() => Promise.all(servers.splice(0).map((server) => server.stop())))

/**
 * `more` replaces single members of the stub host. `times` shortens the waits before a slow
 * response is padded, so that a test needn't wait long.
 */
async function start(more: Partial<McpHost> = {}, times?: { begin: number; blank: number }) {
  const ran: (AgentToolCall & { fileKey: string | null })[] = []
  const host: McpHost = {
    version: '2',
    tools: [
      tool('get_selection'),
      tool('list_files', { withoutFile: true }),
      tool('file_action', { withoutFile: true }),
      tool('library_get', { only: 'outside' }),
    ],
    activeFileKey: () => 'front',
    isOpen: () => true,
    // wait_tasks is missing from the tools above on purpose: a manager's chat gets it through its
    // grant, and other chats are told why they can't call it.
    isManagerTool: (name) => name === 'wait_tasks',
    extraTools: async ({ chat }) =>
      chat ? [{ name: 'x__find', description: 'Finds', inputSchema: {} }] : [],
    report() {},
    onConnections() {},
    async runTool(fileKey, call): Promise<ToolRunResult> {
      ran.push({ ...call, fileKey })
      // `touched` is an extra field for the application. A later test compares the whole result
      // and would fail if the field reached the client.
      return { ...createTextResult(`${call.name} ran`), touched: ['1:2'] }
    },
    ...more,
  }
  const server = new McpServer(host, TOKEN, times)
  servers.push(server)
  const port = (await server.start())!
  // Sends a string body unchanged, so that tests can send broken JSON. Everything else is
  // converted to JSON.
  async function post(body: unknown, headers: Record<string, string> = {}, method = 'POST', path = '/mcp') {
    const sent = request({
      host: '127.0.0.1',
      port,
      path,
      method,
      headers: { Authorization: `Bearer ${TOKEN}`, ...headers },
    })
    sent.end(typeof body === 'string' ? body : JSON.stringify(body))
    const [answer] = await once(sent, 'response')
    let text = ''
    for await (const part of answer) text += part
    const session = answer.headers['mcp-session-id'] as string
    // An empty body leaves json as an empty string instead of failing to parse. Leading spaces are
    // valid JSON, so padded responses still parse.
    return {
      status: answer.statusCode,
      headers: answer.headers,
      session,
      text,
      json: text.trim() && JSON.parse(text),
    }
  }
  // Requests have id 1 by default. The tests that cancel a call rely on it with requestId: 1.
  const rpc = (method: string, params: object = {}, id: number | undefined = 1) => ({
    jsonrpc: '2.0',
    method,
    params,
    ...(id === undefined ? {} : { id }),
  })
  const call = (name: string, args: unknown = {}) => rpc('tools/call', { name, arguments: args })
  return { server, port, post, rpc, call, ran }
}

// Each row holds the headers, the expected status and the error message, where null means that the
// ping succeeds. Host names are compared without regard to case, and so is the word Bearer. The
// IPv6 loopback address is refused although it is local.
test.each([
  [{ Host: 'evil.test' }, 403, 'Forbidden host'],
  [{ Host: '[::1]:80' }, 403, 'Forbidden host'],
  [{ Host: 'LOCALHOST:1' }, 200, null],
  [{ Origin: 'https://evil.test' }, 403, 'Forbidden origin'],
  [{ Origin: 'null' }, 200, null],
  [
    { Authorization: 'Bearer nobody' },
    401,
    'Unauthorized: this server needs its token (Agents › Set up agents)',
  ],
  [{ Authorization: `bearer ${TOKEN}` }, 200, null],
  [{ 'Mcp-Session-Id': 'unknown' }, 404, 'Session not found'],
])('a request with %j gets the status %i', async (headers, status, message) => {
  const { post, rpc } = await start()
  const answer = await post(rpc('ping'), headers as Record<string, string>)
  expect(answer.status).toBe(status)
  if (message) expect(answer.json.error.message).toBe(message)
  else expect(answer.json).toEqual({ jsonrpc: '2.0', id: 1, result: {} })
})

test('refuses other paths, methods and bodies with different errors', async () => {
  const { post, rpc } = await start()
  expect(await post(rpc('ping'), {}, 'POST', '/other')).toMatchObject({ status: 404 })
  expect(await post('', {}, 'GET')).toMatchObject({
    status: 405,
    headers: { allow: 'POST, DELETE' },
    text: '',
  })
  // Text that isn't JSON gives -32700. JSON that is no valid message gives -32600 and keeps its
  // id, so the client can match the error to its request.
  expect((await post('{')).json.error).toEqual({ code: -32700, message: 'Parse error' })
  expect((await post({ id: 4 })).json).toMatchObject({ id: 4, error: { code: -32600 } })
  expect((await post(rpc('sampling'))).json.error.message).toBe('Method not found: sampling')
  // The body is a valid JSON string of 40 MiB, so it is refused for its size and not for its
  // syntax.
  const large = await post(`"${'x'.repeat(40 * 2 ** 20)}"`)
  expect(large).toMatchObject({ status: 413, json: { error: { message: expect.stringContaining('32 MB') } } })
})

test('uses the requested protocol version, or else the newest', async () => {
  const { post, rpc, server } = await start()
  const greet = async (protocolVersion?: string) => {
    const { json, session } = await post(
      rpc('initialize', { protocolVersion, clientInfo: { name: 'claude-code' } }),
    )
    // Uses the session a second time. Sessions that are never reused are counted together as one
    // connection, but three are expected below.
    await post({ jsonrpc: '2.0', method: 'notifications/initialized' }, { 'Mcp-Session-Id': session })
    return json.result
  }
  expect(await greet('2024-11-05')).toMatchObject({
    protocolVersion: '2024-11-05',
    serverInfo: { name: 'quorix' },
  })
  expect(await greet('2030-01-01')).toMatchObject({ protocolVersion: '2025-06-18' })
  expect(await greet()).toMatchObject({ protocolVersion: '2025-06-18' })
  expect(server.connections()).toHaveLength(3)
  expect(server.connections()[0]).toMatchObject({ client: 'Claude Code', chat: false, fileKey: null })
  // Passes a time 16 minutes ahead instead of waiting: by then none of the sessions counts as
  // active.
  expect(server.connections(Date.now() + 16 * 60_000)).toEqual([])
})

test('a script that never reuses its session counts as one connection and displaces no other', () => {
  const sessions = new Sessions(TOKEN)
  const agent = sessions.open('external', 0)
  // Marks this session as one that its client reuses. It must survive the 1100 others opened after
  // it, although it is the oldest.
  agent.isKept = true
  for (let now = 1; now <= 1100; now++) sessions.open('external', now)
  expect(sessions.find(agent.id)).toBe(agent)
  // One connection is the kept session, and the other stands for all 1100 sessions of the script.
  expect(sessions.listActiveConnections(1100)).toHaveLength(2)
})

test('responds to several messages with a list, and to notifications with nothing', async () => {
  const { post, rpc } = await start()
  const notice = { jsonrpc: '2.0', method: 'notifications/initialized' }
  // Nothing needs an answer here, so the body is empty, but the client still learns its session
  // from the headers.
  expect(await post([notice, notice])).toMatchObject({ status: 202, text: '', session: expect.any(String) })
  expect((await post([rpc('initialize'), notice, rpc('ping', {}, 2)])).json).toMatchObject([
    { id: 1 },
    { id: 2 },
  ])
})

test('a client keeps working on its file when the user shows another one', async () => {
  let front: string | null = 'a'
  const open = new Set(['a', 'b'])
  const { post, call, ran } = await start({ activeFileKey: () => front, isOpen: (key) => open.has(key) })
  // The first call ties the session to 'a', the file in front at that moment.
  const { session, json } = await post(call('get_selection'))
  expect(json.result).toEqual({ content: [{ type: 'text', text: 'get_selection ran' }] })
  front = 'b'
  const own = { 'Mcp-Session-Id': session }
  await post(call('get_selection'), own)
  // Without the session header this is a new client, so it gets 'b', while the call before it
  // stayed with 'a'.
  await post(call('get_selection'))
  expect(ran.map(({ fileKey }) => fileKey)).toEqual(['a', 'a', 'b'])
  // The session must get an error now. Moving it silently to 'b' would let the agent change a file
  // it never looked at.
  open.delete('a')
  expect((await post(call('get_selection'), own)).json.result).toMatchObject({
    isError: true,
    content: [{ text: expect.stringContaining('is closed. Open it again') }],
  })
  // tools that find and open files still work
  expect((await post(call('list_files'), own)).json.result.isError).toBeUndefined()
  front = null
  expect((await post(call('get_selection'))).json.result.content[0].text).toContain('No design file is open')
  expect((await post(call('list_files'))).json.result.isError).toBeUndefined()
})

test('a client goes on with the file that its tool has opened', async () => {
  const { post, call, server } = await start({
    // With no file in front, the key can come only from the `opened` of the tool's result.
    // file_action may run without a file.
    activeFileKey: () => null,
    runTool: async () => ({ ...createTextResult('ok'), opened: 'new' }),
  })
  await post(call('file_action'))
  expect(server.connections()[0]?.fileKey).toBe('new')
})

test('a chat’s token gives access only to its file, and only during a turn', async () => {
  const { server, post, call, rpc, ran } = await start()
  // `denied` removes list_files from this chat's tools. library_get is missing from the list below
  // for another reason: it is meant for agents outside chats.
  const grant = {
    fileKey: 'own',
    turnId: 't1',
    client: 'Claude Code',
    connectors: [],
    denied: ['list_files'],
  }
  const token = server.createChatToken(grant)
  const chat = { Authorization: `Bearer ${token}` }
  const { session, json } = await post(rpc('tools/list'), chat)
  expect(json.result.tools.map(({ name }: AgentTool) => name)).toEqual([
    'get_selection',
    'file_action',
    'x__find',
  ])
  await post(call('get_selection'), chat)
  // The file comes from the grant, not from the host, whose file in front is 'front'.
  expect(ran).toMatchObject([{ fileKey: 'own', turnId: 't1', client: 'Claude Code' }])
  const textOf = async (name: string) => (await post(call(name), chat)).json.result.content[0].text
  // Tools that exist but aren't for this chat give a readable tool result. library_get is treated
  // as unknown and gives a protocol error instead.
  expect(await textOf('list_files')).toContain("isn't one of your tools")
  expect(await textOf('wait_tasks')).toContain("is the manager's tool: a task can't call it")
  expect((await post(call('library_get'), chat)).json.error).toEqual({
    code: -32602,
    message: 'Unknown tool: library_get',
  })
  expect((await post(call('get_selection', [1]), chat)).json.error.message).toBe(
    'arguments must be an object',
  )

  // post() adds the owner's token here, so a valid token meets a session that was opened with the
  // chat's token. Knowing a session's id is not enough to use or end it.
  const others = { 'Mcp-Session-Id': session }
  expect((await post(rpc('ping'), others)).json.error.message).toBe('Session belongs to another token')
  expect((await post('', others, 'DELETE')).status).toBe(403)

  // Between turns the token stays valid, and calls get an explanation. Once it is revoked, even a
  // ping is refused with 401.
  server.updateChatAccess(token, { turnId: null })
  expect(await textOf('get_selection')).toBe("This chat's answer is over: nothing runs between messages.")
  server.revokeChatToken(token)
  expect((await post(rpc('ping'), chat)).status).toBe(401)
})

test('lists different tools for agents outside chats and for managers', async () => {
  const { server, post, rpc } = await start()
  const names = async (headers = {}) =>
    (await post(rpc('tools/list'), headers)).json.result.tools.map(({ name }: AgentTool) => name)
  expect(await names()).toEqual(['get_selection', 'list_files', 'file_action', 'library_get'])
  // The stub has write: false, yet readOnlyHint is expected to be false, so the hint doesn't
  // simply follow from `write`.
  const library = (await post(rpc('tools/list'))).json.result.tools.at(-1)
  expect(library.annotations).toEqual({ title: library.title, readOnlyHint: false })
  const managerTools = [{ name: 'wait_tasks', description: 'Waits', inputSchema: {} }]
  const grant = {
    fileKey: 'a',
    turnId: 't',
    client: 'M',
    connectors: [],
    role: 'manager' as const,
    managerTools,
  }
  const token = server.createChatToken(grant)
  // The order is the host's tools, then those of the manager from the grant, then those of the
  // connectors.
  expect(await names({ Authorization: `Bearer ${token}` })).toEqual([
    ...['get_selection', 'list_files', 'file_action', 'wait_tasks', 'x__find'],
  ])
})

test('starts a slow response with spaces', async () => {
  // The result arrives after 120 ms. With both times at 20, several spaces fit in before it; the
  // test asks for just two, which tolerates slow timers.
  const runTool = () => new Promise<ToolRunResult>((done) => setTimeout(done, 120, createTextResult('late')))
  const { post, call } = await start({ runTool }, { begin: 20, blank: 20 })
  const answer = await post(call('get_selection'))
  expect(answer.text).toMatch(/^ {2,}\{/)
  // The status and the session header are sent ahead of the first space, so they can't depend on
  // the result.
  expect(answer).toMatchObject({ status: 200, session: expect.any(String), json: { result: {} } })
})

test('cancels a call when its client disconnects', async () => {
  const dropped = vi.fn()
  const { port, call } = await start({
    // Runs once the request has arrived, so `sent` is already assigned although it is declared
    // further down. Destroying it drops the connection in the middle of the call.
    runTool: (_key, _call, signal) =>
      new Promise((done) => {
        signal.addEventListener('abort', () => done(createTextResult(dropped())))
        sent.destroy()
      }),
  })
  const headers = { Authorization: `Bearer ${TOKEN}` }
  const sent = request({ host: '127.0.0.1', port, path: '/mcp', method: 'POST', headers })
  // Destroying the request makes it emit an error, which Node would throw if nothing listened.
  sent.on('error', () => {})
  sent.end(JSON.stringify(call('get_selection')))
  await expect.poll(() => dropped.mock.calls.length).toBe(1)
})

test('stops all calls of a program whose access is revoked', async () => {
  // Replaces the program's token from within its own call. The signal must have aborted by the
  // time setAppToken returns, because it is read right after.
  const runTool = vi.fn(async (_key: string | null, _call: AgentToolCall, signal: AbortSignal) => {
    server.setAppToken('editor', 'new')
    return createTextResult(String(signal.aborted))
  })
  const { server, post, call, rpc } = await start({ runTool })
  server.setAppToken('editor', 'old')
  const old = { Authorization: 'Bearer old' }
  const { json } = await post([call('get_selection'), call('get_selection')], old)
  // The list has one entry, so the second call of the batch was never started.
  expect(json).toMatchObject([{ result: { content: [{ text: 'true' }] } }])
  expect(runTool).toHaveBeenCalledOnce()
  expect((await post(rpc('ping'), old)).status).toBe(401)
})

test.each(['address', 'command'])('cancels a call that its client gave up, by %s', async (way) => {
  const ended = vi.fn()
  const { port, post, call, rpc, server } = await start({
    // Finishes only when the signal aborts, so a cancellation that gets lost would leave the call
    // hanging.
    runTool: (_key, _call, signal) =>
      new Promise((done) => signal.addEventListener('abort', () => done(createTextResult(ended())))),
  })
  const notice = { jsonrpc: '2.0', method: 'notifications/cancelled', params: { requestId: 1 } }
  if (way === 'address') {
    // Uses id 0, so that id 1 in the notice can only mean the tool call.
    const { session } = await post(rpc('initialize', {}, 0))
    const own = { 'Mcp-Session-Id': session }
    const answer = post(call('get_selection'), own)
    // Sends the notice again at every poll, because an early one may reach the server before the
    // call does.
    await expect.poll(() => post(notice, own).then(() => ended.mock.calls.length)).toBe(1)
    expect((await answer).status).toBe(200)
    return
  }
  const folder = mkdtempSync(join(tmpdir(), 'mirelo-bridge-'))
  const discovery = { url: `http://127.0.0.1:${port}/mcp`, token: TOKEN, pid: process.pid }
  // Writes the file in which the bridge looks up the server. It must lie in the same folder as the
  // script.
  const announce = (more = {}) =>
    writeFileSync(join(folder, 'server.json'), JSON.stringify({ ...discovery, ...more }))
  announce()
  writeFileSync(join(folder, 'bridge.mjs'), createStdioBridgeScript())
  const bridge = spawn(process.execPath, [join(folder, 'bridge.mjs')], { stdio: ['pipe', 'pipe', 'inherit'] })
  try {
    const send = (message: object) => bridge.stdin.write(`${JSON.stringify(message)}\n`)
    let said = ''
    bridge.stdout.on('data', (part) => (said += part))
    send(rpc('initialize', {}, 0))
    send(call('get_selection'))
    // a call that is cancelled while it waits never reaches the server
    send({ ...call('get_selection'), id: 2 })
    // Call 2 is still waiting behind call 1, so the bridge can drop it by itself. The ping after
    // it shows that the queue goes on.
    send({ ...notice, params: { requestId: 2 } })
    send(rpc('ping', {}, 3))
    await expect.poll(() => said).toContain('"id":0')
    // The comma expression sends the notice and then reads the counter, again because a single
    // notice could come too early.
    await expect.poll(() => (send(notice), ended.mock.calls.length)).toBe(1)
    await expect.poll(() => said).toContain('"id":3')
    expect(said).not.toContain('"id":2')
    announce({ token: 'another' })
    send(rpc('ping', {}, 4))
    // a different server on this port can't prove that it knows the token
    await expect.poll(() => said).toMatch(/"id":4,"error":.*isn't running/)
    // Restores the right token, so that the bridge can reach the server once more and end its
    // session when it exits.
    announce()
    expect(server.connections()).toHaveLength(1)
    // the connection ends together with the agent
    bridge.stdin.end()
    await once(bridge, 'exit')
    expect(server.connections()).toEqual([])
  } finally {
    // Also runs after a failed expectation, so that no process or folder is left behind.
    bridge.kill()
    rmSync(folder, { recursive: true })
  }
})

test('the stdio bridge refuses programs of chats, which must ask the user for permission', () => {
  const folder = mkdtempSync(join(tmpdir(), 'mirelo-bridge-'))
  // The bridge judges by its working directory: a folder under `work` next to the script belongs
  // to a chat.
  const chat = join(folder, 'work/c1')
  mkdirSync(chat, { recursive: true })
  writeFileSync(join(folder, 'bridge.mjs'), createStdioBridgeScript())
  const said = (cwd: string) =>
    spawnSync(process.execPath, [join(folder, 'bridge.mjs')], { cwd, input: '{"id":1}\n' }).stdout.toString()
  expect(said(chat)).toContain('use the one that the chat gave you')
  // Started outside a chat's folder, the same script gets past that check and then finds no
  // server.json.
  expect(said(folder)).toContain("isn't running")
  rmSync(folder, { recursive: true })
})
