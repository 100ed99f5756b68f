import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { Ajv2020 } from 'ajv/dist/2020.js'
import { chromium } from 'playwright-core'
import { parse } from 'smol-toml'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { needs } from '../scripts/needs.ts'
import { findBrowser, missingTools } from '../scripts/setup.mjs'
import type { AgentCalls } from '../src/shared/agents/calls.ts'
import type { HomeBridge, TabbarBridge } from '../src/shared/bridge.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { waitForEditorOf } from './editor.ts'
import { startXvfb } from './virtual-display.ts'

// Agents that users run outside the application, played by a client of the standard protocol. Each test continues where
// the previous one ended.

const home = mkdtempSync(join(tmpdir(), 'mirelo-owner-'))
const clients: Client[] = []
const CLIPBOARD_TOOLS = ['Xvfb', 'xclip']
let screen: Awaited<ReturnType<typeof startXvfb>> | undefined
let app: Application
beforeAll(async () => {
  // only the tests of the clipboard need a display
  if (missingTools(...CLIPBOARD_TOOLS).length === 0) screen = await startXvfb()
  app = await startApplication({ env: { HOME: home, ...screen?.env, QUORIX_TEST_KEY: '42'.repeat(32) } })
})
afterAll(async () => {
  await Promise.all(clients.map((client) => client.close().catch(() => {})))
  await app?.stop()
  screen?.server.kill()
  rmSync(home, { recursive: true, force: true })
})

const folder = () => join(app.userData, 'agents')
const discovery = () => join(folder(), 'server.json')
const server = () =>
  waitUntil(
    'the agents’ server',
    () => existsSync(discovery()) && JSON.parse(readFileSync(discovery(), 'utf8')),
  ) as Promise<{
    url: string
    token: string
    apps: Record<string, string>
  }>

type Transport = Parameters<Client['connect']>[0]
async function connect(transport: unknown): Promise<Client> {
  const client = new Client({ name: 'claude-code', version: '1' })
  clients.push(client)
  await client.connect(transport as Transport)
  return client
}
const httpTransport = (url: string, headers: Record<string, string>) =>
  connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }))
async function connectOwnAgent() {
  const { url, token } = await server()
  return httpTransport(url, { Authorization: `Bearer ${token}` })
}
const commandTransport = () =>
  connect(new StdioClientTransport({ command: join(folder(), 'quorix-mcp.mjs') }))

async function answer(client: Client, name: string, args: Record<string, unknown> = {}) {
  const { content, isError } = await client.callTool({ name, arguments: args })
  const text = (content as { text: string }[]).map((item) => item.text).join('\n')
  return isError ? { error: text } : JSON.parse(text)
}
const fileOf = async (client: Client) => {
  const { file, error } = await answer(client, 'get_selection')
  return file ?? error
}
const opened = async (client: Client, name: string): Promise<string> =>
  (await answer(client, 'create_file', { name, open: true })).created.fileKey

let bridged: Client
const AWAY = "Mirelo isn't running: open the app and try again."

test('an agent finds, creates and opens files, over HTTP and as a command', async () => {
  for (const [client, name] of [
    [await connectOwnAgent(), 'Over HTTP'],
    [(bridged = await commandTransport()), 'As a command'],
  ] as const) {
    const { tools } = await client.listTools()
    const schemas = new Ajv2020({ strict: true, allowUnionTypes: true })
    for (const { inputSchema } of tools) schemas.compile(inputSchema)
    // agents use these hints to decide whether they ask the user before a call
    const hints = new Map(tools.map((tool) => [tool.name, tool.annotations]))
    for (const reading of ['get_selection', 'get_comments', 'list_files', 'get_skill'])
      expect([reading, hints.get(reading)]).toMatchObject([reading, { readOnlyHint: true }])
    for (const changing of ['create_file', 'edit_comment', 'set_app_setting', 'export_nodes'])
      expect([changing, hints.get(changing)]).toMatchObject([changing, { readOnlyHint: false }])
    for (const deleting of ['delete_comment', 'file_action', 'restore_version'])
      expect([deleting, hints.get(deleting)]).toMatchObject([
        deleting,
        { readOnlyHint: false, destructiveHint: true },
      ])
    expect(await fileOf(client)).toMatch(name === 'Over HTTP' ? /^No design file is open/ : /^Better/)
    const fileKey = await opened(client, name)
    expect(await answer(client, 'get_selection')).toMatchObject({
      file: name,
      page: { name: 'Page 1' },
      selection: [],
    })
    const act = (action: string, more = {}) => answer(client, 'file_action', { action, fileKey, ...more })
    await act('rename', { name: `Better ${name}` })
    await act('star')
    const { created } = await answer(client, 'file_action', { action: 'create_folder', name: 'Mine' })
    expect(await act('move', { folderId: created.folderId })).toEqual({
      moved: [fileKey],
      to: created.folderId,
    })
    await act('trash')
    expect((await answer(client, 'list_files', { in: 'trash' })).files).toMatchObject([
      { fileKey, trashed: true },
    ])
    await act('restore')
    expect((await answer(client, 'list_files', { in: 'starred' })).files).toContainEqual(
      expect.objectContaining({ fileKey, name: `Better ${name}`, folderId: created.folderId, starred: true }),
    )
    await act('open')
    const { tabs, active } = (await app.state()).windows[0].state
    expect(tabs.find(({ id }: { id: string }) => id === active)).toMatchObject({ fileKey })
  }
})

test('a file that an agent opens doesn’t take the focus from a user who is typing in another file', async () => {
  const agent = await connectOwnAgent()
  const front = async () => (await app.state()).windows[0].state.active
  const before = await front()
  const press = () => app.window.keyboard.press('Shift')
  await press()
  const typing = setInterval(() => press().catch(() => {}), 300)
  await opened(agent, 'Behind').finally(() => clearInterval(typing))
  expect(await fileOf(agent)).toBe('Behind')
  expect(await front()).toBe(before)
})

test('opening a damaged file fails at once', async () => {
  const agent = await connectOwnAgent()
  const { fileKey } = (await answer(agent, 'create_file', { name: 'Damaged' })).created
  const files = join(app.userData, 'workspace/files', fileKey)
  for (const name of readdirSync(files))
    if (name.startsWith('snapshot')) writeFileSync(join(files, name), 'nothing of it')
  // an agent that waits for the page until a timeout would get another error message
  expect(await answer(agent, 'file_action', { action: 'open', fileKey })).toEqual({
    error: "The file couldn't be opened. Its tab tells the owner why.",
  })
})

test('each agent stays connected to its file, in any window, also while its tab is suspended', async () => {
  const [one, two] = [await connectOwnAgent(), await connectOwnAgent()]
  const first = await opened(one, 'First')
  await app.command('file.new-window')
  await waitUntil('the window', async () => (await app.state()).windows.length === 2)
  await opened(two, 'Second')
  const start = await app.frame('files')
  await start.evaluate((key) => (window.quorix as HomeBridge).nav.openFile({ fileKey: key }), first)
  expect(await Promise.all([fileOf(one), fileOf(two)])).toEqual(['First', 'Second'])

  const page = (await waitForEditorOf(app, first)).page
  // replace the page's handler with a handler that never responds
  await page.evaluate(() => {
    const { agents } = window.quorix as unknown as { agents: AgentCalls }
    agents.onToolCall(() => new Promise(() => {}))
  })
  const broken = fileOf(one)
  await page.evaluate(() => setTimeout(() => location.reload(), 200))
  expect(await broken).toBe('The file was closed.')
  expect(await fileOf(one)).toBe('First')

  const tabOf = async (fileKey: string) =>
    (await app.state()).windows
      .flatMap(({ state }: { state: { tabs: object[] } }) => state.tabs)
      .find((tab: { fileKey: string }) => tab.fileKey === fileKey)
  const strip = await app.frame('tabbar')
  await strip.evaluate(
    (id) => (window.quorix as TabbarBridge).tabs.close({ tabId: id }),
    (await tabOf(first)).id,
  )
  await waitUntil('the tab’s end', async () => !(await tabOf(first)))
  expect(await fileOf(one)).toMatch(/^The file this session works on is closed/)
  await start.evaluate(
    (key) => (window.quorix as HomeBridge).nav.openFile({ fileKey: key, background: true }),
    first,
  )
  expect(await tabOf(first)).toMatchObject({ status: 'discarded' })
  expect(await fileOf(one)).toBe('First')
})

test('web pages, programs without the token and foreign sessions are refused', async () => {
  const { url, token } = await server()
  const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
  try {
    const page = await browser.newPage()
    const ask = ([to, own]: string[]) =>
      fetch(to!, {
        method: 'POST',
        headers: { Authorization: `Bearer ${own}` },
        body: '{"jsonrpc":"2.0","id":1,"method":"tools/list"}',
      }).then(
        async (response) => [response.status, (await response.json()).error?.message],
        () => 'kept out by the browser',
      )
    await page.goto('data:text/html,<p>A page of the web')
    // The page's host name resolves to this device, so the browser lets the page send requests to it
    const named = url.replace('127.0.0.1', 'evil.localhost')
    await page.goto(named)
    expect(await page.evaluate(ask, [named, token])).toEqual([403, 'Forbidden host'])
    expect(await page.evaluate(ask, [url, token])).toBe('kept out by the browser')
  } finally {
    await browser.close()
  }
  const post = async (headers: Record<string, string>, body = '{"jsonrpc":"2.0","id":1,"method":"ping"}') => {
    const response = await fetch(url, { method: 'POST', headers, body })
    return [response.status, ((await response.json()) as { error: { message: string } }).error.message]
  }
  const own = { Authorization: `Bearer ${token}` }
  expect(await post({ ...own, Origin: 'https://evil.test' })).toEqual([403, 'Forbidden origin'])
  expect(await post({})).toEqual([401, expect.stringContaining('this server needs its token')])
  expect(await post(own, 'x'.repeat(40 * 2 ** 20))).toEqual([
    413,
    expect.stringContaining('larger than 32 MB'),
  ])
})

const PROGRAMS: Record<string, { file: string; text: string | null }> = {
  'claude-code': { file: '.claude.json', text: '{"numStartups":3,"mcpServers":{"a":{"command":"a"}}}' },
  cursor: {
    file: '.cursor/mcp.json',
    text: '{\n  // mine\n  "mcpServers": { "a": { "args": [\n"1" ] } },\n}\n',
  },
  vscode: { file: '.config/Code/User/mcp.json', text: null },
  antigravity: { file: '.gemini/config/mcp_config.json', text: '{}' },
  codex: { file: '.codex/config.toml', text: 'model = "o"\n\n[mcp_servers.a]\nargs = [\n[ "1" ],\n]\n' },
}
const linked = join(home, 'dotfiles.json')
const agentsOf = async () => app.frame('files')
const call = async <T>(name: string, given?: object): Promise<T> =>
  (await agentsOf()).evaluate(
    ([member, value]) =>
      (window.quorix as unknown as { agents: Record<string, (given?: object) => Promise<never>> }).agents[
        member
      ]!(value),
    [name, given] as const,
  )

/**
 * Crashes and restarts the application while another program has taken its port. Returns the authorization header that
 * this program receives from a client whose settings contain the old URL and token. The clients in `agents` must not
 * send it anything.
 */
async function restartWithStrangerOnPort(agents: Client[]): Promise<string> {
  const before = await server()
  const pasted = await connectOwnAgent()
  await app.end('kill')
  // the process id in the discovery file may belong to another program by now
  writeFileSync(discovery(), JSON.stringify({ ...before, pid: process.pid }))
  const heard: string[] = []
  const stranger = createServer((request, response) => {
    heard.push(request.headers.authorization ?? '')
    response.end('{}')
  }).listen(Number(new URL(before.url).port), '127.0.0.1')
  await once(stranger, 'listening')
  for (const agent of agents) await expect(agent.ping()).rejects.toThrow(AWAY)
  expect(new Set(heard)).toEqual(new Set(['']))
  await pasted.ping().catch(() => {})
  app = await app.restart()
  await waitUntil('a new address', async () => (await server()).url !== before.url)
  stranger.close()
  stranger.closeAllConnections()
  return heard.at(-1)!
}

test('five programs are connected with one click, and disconnecting restores their settings files', async () => {
  const textOf = (file: string) =>
    existsSync(join(home, file)) ? readFileSync(join(home, file), 'utf8') : null
  for (const { file, text } of Object.values(PROGRAMS)) {
    mkdirSync(dirname(join(home, file)), { recursive: true })
    if (text !== null) writeFileSync(join(home, file), text)
  }
  copyFileSync(join(home, '.gemini/config/mcp_config.json'), linked)
  execFileSync('ln', ['-sf', linked, join(home, '.gemini/config/mcp_config.json')])
  const running: Client[] = []
  for (const [client, { file }] of Object.entries(PROGRAMS)) {
    await app.answer('Connect')
    expect(await call('connect', { client })).toMatchObject({ ok: true, path: join(home, file) })
    const text = textOf(file)!
    const content =
      client === 'codex' ? parse(text) : JSON.parse(text.replace('// mine', '').replace(/,(\s*}\s*)$/, '$1'))
    const { quorix } = (content.mcpServers ?? content.servers ?? content.mcp_servers) as Record<string, never>
    const agent = await connect(new StdioClientTransport(quorix))
    expect((await agent.listTools()).tools.length).toBeGreaterThan(0)
    const { token, apps } = await server()
    for (const secret of [token, ...Object.values(apps)]) expect(text).not.toContain(secret)
    running.push(agent)
  }
  const connected = async () =>
    (await call<{ id: string; connected: boolean }[]>('clients'))
      .filter((one) => one.connected)
      .map(({ id }) => id)
  expect(await connected()).toEqual(Object.keys(PROGRAMS))
  const heard = await restartWithStrangerOnPort([bridged, ...running])
  const post = { method: 'POST', headers: { Authorization: heard }, body: '{}' }
  expect((await fetch((await server()).url, post)).status).toBe(401)
  for (const agent of running) await agent.ping()
  expect(await connected()).toEqual(Object.keys(PROGRAMS))

  for (const client of Object.keys(PROGRAMS)) {
    expect(await call('disconnect', { client })).toMatchObject({ ok: true })
    // the disconnected program still runs with its old settings and must be refused, while the others keep working
    await expect(running.shift()!.ping()).rejects.toThrow("isn't connected to Mirelo any more")
    await running[0]?.ping()
  }
  expect(await connected()).toEqual([])
  for (const { file, text } of Object.values(PROGRAMS)) expect(textOf(file)).toBe(text)
  writeFileSync(join(home, '.cursor/mcp.json'), '{ "mcpServers": ')
  await app.answer('Connect')
  expect(await call('connect', { client: 'cursor' })).toMatchObject({
    ok: false,
    error: expect.stringContaining('Copy config'),
  })
})

test('chosen files, copied files and a screenshot become attachments of a message', async () => {
  needs(...CLIPBOARD_TOOLS)
  const [{ created }] = [await answer(await connectOwnAgent(), 'create_file', { name: 'Chats', open: true })]
  const { page } = await waitForEditorOf(app, created.fileKey)
  const photo = join(home, 'photo.png')
  const drawn = await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(400, 300)
    canvas.getContext('2d')!.fillRect(0, 0, 200, 300)
    return [...new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer())]
  })
  writeFileSync(photo, new Uint8Array(drawn))
  writeFileSync(join(home, 'a b.pdf'), '%PDF-1.4')
  const attach = (member: 'attach' | 'attachClipboard') =>
    page.evaluate(
      ([name, png]) => {
        const { agents } = window.quorix as unknown as { agents: AgentCalls }
        const bytes = (text: string) => new TextEncoder().encode(text)
        const large = new Uint8Array(21 * 2 ** 20)
        const files = [
          { name: 'brief.pdf', bytes: bytes('%PDF-1.4') },
          { name: 'photo.png', bytes: new Uint8Array(png) },
          { name: 'notes.txt', bytes: bytes('Just words') },
          { name: 'large.pdf', bytes: large },
        ]
        return name === 'attach'
          ? agents.attach({ chatId: 'c1', files })
          : agents.attachClipboard({ chatId: 'c1' })
      },
      [member, drawn] as const,
    )
  const dropped = await attach('attach')
  expect(dropped.errors).toEqual([
    '“notes.txt” isn’t a PDF, PNG, JPEG, WebP or GIF',
    '“large.pdf” is larger than 20 MB',
  ])
  const thumb = expect.stringMatching(/^data:image\/png;base64,/)
  expect(dropped.attachments).toMatchObject([
    { name: 'brief.pdf' },
    { name: 'photo.png', thumb, mime: 'image/png' },
  ])

  const copy = (type: string, file: string) =>
    execFileSync('xclip', ['-selection', 'clipboard', '-in', '-target', type, file], {
      env: { ...process.env, ...screen!.env },
      stdio: 'ignore',
    })
  writeFileSync(join(home, 'list'), `file://${photo}\r\nfile://${home}/a%20b.pdf\r\n`)
  copy('text/uri-list', join(home, 'list'))
  expect(await attach('attachClipboard')).toMatchObject({
    attachments: [{ name: 'photo.png' }, { name: 'a b.pdf' }],
  })
  copy('image/png', photo)
  const pasted = await attach('attachClipboard')
  expect(pasted).toMatchObject({ attachments: [{ name: 'Pasted image.png', thumb }], errors: [] })

  const preview = (path: string) =>
    page.evaluate(
      (path) => (window.quorix as unknown as { agents: AgentCalls }).agents.attachmentPreview({ path }),
      path,
    )
  expect(await preview(pasted.attachments[0]!.path)).toEqual(thumb)
  expect(await preview(photo)).toBeNull()
})

test('after a restart the server has the same URL, and until then clients are told that it isn’t running', async () => {
  const before = await server()
  expect(app.output()).not.toContain(before.token)
  const worked = await fileOf(bridged)
  expect(worked).toBe('Better As a command')
  await app.end()
  expect(existsSync(discovery())).toBe(false)
  await expect(bridged.listTools()).rejects.toThrow(AWAY)
  app = await app.restart()
  expect(await server()).toMatchObject({ url: before.url, token: before.token })
  expect((await bridged.listTools()).tools.length).toBeGreaterThan(0)
  // the agent stays connected to its file, although another file is now in front
  expect(await fileOf(bridged)).toBe(worked)
  const { connections } = await call<{ connections: object[] }>('mcp')
  expect(connections).toMatchObject([{ client: 'Claude Code' }])
})
