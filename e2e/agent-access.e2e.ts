import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { needs } from '../scripts/needs.ts'
import { missingTools } from '../scripts/setup.mjs'
import type { AccessState } from '../src/shared/agents/reach/access.ts'
import { DEFAULT_SKILLS } from '../src/shared/agents/skills/index.ts'
import { type ToolResult, textOfResult } from '../src/shared/agents/tool-call.ts'
import { IDENTITY_MATRIX, transformedBounds } from '../src/shared/geometry/matrix.ts'
import {
  callIn,
  openEditorWithAgentRecording,
  readRecordedEvents,
  sendChatPrompt,
  stopTurn,
} from './agent-chat.ts'
import { FakeAgentPrograms } from './agent-programs.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import type { EditorControls } from './editor.ts'
import { REQUIRED_PROGRAMS, startVirtualDisplay, type VirtualDisplay } from './virtual-display.ts'
import { FakeWebServer } from './web-site.ts'

// Tests how agents use the web, local projects and other windows, as far as the user allows it. A local server responds
// to all requests to the web.

const PUBLIC = '93.184.216.34'
const home = realpathSync(mkdtempSync(join(tmpdir(), 'mirelo-reach-')))
const programs = new FakeAgentPrograms(join(home, 'standins'))
const site = new FakeWebServer()
const project = join(home, 'project')
/** Connections from web pages to this device, all of which should have been blocked. */
const unwantedConnections: string[] = []
const listener = createServer((socket) => {
  unwantedConnections.push('a connection')
  socket.destroy()
})
const udp = createSocket('udp4')
const others: ChildProcess[] = []
const WINDOW_TOOLS = [...REQUIRED_PROGRAMS, 'xmessage', 'xprop']
let screen: VirtualDisplay | undefined
let app: Application
let design: EditorControls

beforeAll(async () => {
  programs.install('claude')
  programs.setSignedIn('claude')
  await site.start()
  listener.listen(0, '127.0.0.1')
  await once(listener, 'listening')
  udp.on('message', () => unwantedConnections.push('a packet')).bind(0, '127.0.0.1')
  await once(udp, 'listening')
  site.prey = { port: (listener.address() as AddressInfo).port, udp: udp.address().port }
  const names = {
    'site.example': [[PUBLIC]],
    'other.example': [[PUBLIC]],
    'api.github.com': [[PUBLIC]],
    'raw.githubusercontent.com': [[PUBLIC]],
    'inside.example': [['127.0.0.1']],
    'turns.example': [[PUBLIC], ['127.0.0.1']],
  }
  // only the test with other programs' windows needs a display
  if (missingTools(...WINDOW_TOOLS).length === 0) screen = await startVirtualDisplay()
  app = await startApplication({
    settings: { githubServer: `http://127.0.0.1:${site.port}`, githubApp: 'app' },
    env: {
      HOME: home,
      PATH: `${programs.bin}:/usr/bin:/bin`,
      QUORIX_TEST_KEY: '42'.repeat(32),
      ...programs.env,
      ...screen?.env,
      MIRELO_TEST_WEB: JSON.stringify({ port: site.port, names }),
    },
  })
  await waitUntil('the agents’ server', () => existsSync(join(app.userData, 'agents/server.json')))
  design = await openEditorWithAgentRecording(app, 'Look around')
})
afterAll(async () => {
  await app?.stop()
  for (const each of others) each.kill()
  screen?.stop()
  site.stop()
  listener.close()
  udp.close()
  rmSync(home, { recursive: true, force: true })
})

const reach = (name: string, given?: object): Promise<AccessState> =>
  design.page.evaluate(
    ([member, value]) =>
      (window.quorix as unknown as { reach: Record<string, (of?: object) => Promise<never>> }).reach[member]!(
        value,
      ),
    [name, given] as const,
  )
const log = async () => (await reach('log')) as unknown as { tool: string; outcome: string; target: string }[]

interface Card {
  reqId: number
  confirm?: { preview: string }
  access?: { windows: { id: string; name: string; thumb: string }[] }
}
type Answer = object | ((card: Card) => object)
interface Agent {
  /** Calls a tool as the agent. `answers` are the user's responses to the permission cards that appear. */
  call(name: string, args?: object, ...answers: Answer[]): Promise<ToolResult>
  says(name: string, args?: object, ...answers: Answer[]): Promise<string>
  tools(): Promise<string[]>
  cards(): Promise<Card[]>
  end(): Promise<void>
}
/** Starts an agent's answer that stays open. The returned functions call tools with its token. */
async function startOpenAnswer(words: string): Promise<Agent> {
  programs.setScenario({ turns: { [words]: [{ wait: 300_000 }] } })
  const { turnId } = await sendChatPrompt(design, words, { chatId: 'reach' })
  const { server } = await programs.started(words)
  const send = async (method: string, params: object) => {
    const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method, params })
    return (await (await fetch(server.url, { method: 'POST', headers: server.headers, body })).json()).result
  }
  const cards = async () =>
    (await readRecordedEvents(design)).questions.filter((one) => one.turnId === turnId) as unknown as Card[]
  let answered = 0
  const call: Agent['call'] = async (name, args = {}, ...answers) => {
    const result = send('tools/call', { name, arguments: args })
    for (const answer of answers) {
      const card = await waitUntil('the card', async () => (await cards()).at(answered))
      answered++
      const said = typeof answer === 'function' ? answer(card) : answer
      await callIn(design)('answerConsent', { reqId: card.reqId, ...said })
    }
    return result
  }
  return {
    call,
    cards,
    end: () => stopTurn(design, turnId),
    says: async (...given) => textOfResult(await call(...given)),
    tools: async () => (await send('tools/list', {})).tools.map((tool: { name: string }) => tool.name),
  }
}
const YES = { allow: true }

test('the user’s settings apply from the next tool call on, also during an answer', async () => {
  const agent = await startOpenAnswer('Look at the site')
  const open = { url: 'http://site.example/form?key=1' }
  expect(await agent.says('open_web_page', open, { allow: false })).toMatch(
    "The owner didn't allow open_web_page",
  )
  // a refused URL isn't asked about again, but another one is
  expect(await agent.says('open_web_page', { ...open, width: 800 })).toMatch("didn't allow open_web_page")
  const article = { url: 'http://site.example/article' }
  expect(await agent.says('open_web_page', article, YES)).toContain('Title: On steeping')
  expect(await agent.cards()).toHaveLength(2)
  await reach('set', { policies: { web: 'off' } })
  expect(await agent.tools()).not.toContain('open_web_page')
  expect(await agent.tools()).toContain('repo_tree')
  expect(await agent.says('open_web_page', article)).toMatch('is turned off')
  await reach('set', { policies: { web: 'ask' } })
  await agent.call('open_web_page', article, { ...YES, remember: true })
  expect((await reach('view')).settings.policies.web).toBe('allow')
  expect((await log()).map(({ outcome, target }) => `${outcome} ${target}`)).toEqual(
    ['ok article', 'refused article', 'ok article', 'denied form', 'denied form'].map((entry) =>
      entry.replace(' ', ' site.example/'),
    ),
  )
  await agent.end()
})

test('an agent can read a granted project folder, but nothing outside it and no secrets', async () => {
  for (let folder = 0; folder < 30; folder++) {
    mkdirSync(join(project, `part-${folder}`), { recursive: true })
    for (let file = 0; file < 1000; file++)
      writeFileSync(join(project, `part-${folder}/${file}.txt`), `tea ${file}`)
  }
  mkdirSync(join(project, '.git'))
  const text = 'Long words. '.repeat(10_000)
  for (const [name, words] of [
    ['long.md', text],
    ['.env', 'KEY=1'],
    ['prod.env', 'KEY=2'],
    ['.git/config', 'x'],
    ['needle.css', 'a\n--needle: 1'],
  ])
    writeFileSync(join(project, name!), words!)
  writeFileSync(join(project, 'dot.png'), Buffer.from(DOT, 'base64'))
  symlinkSync('/etc', join(project, 'out'))
  await app.setChosenFiles([project])
  expect((await reach('addFolder')).settings.files.folders).toEqual([project])
  await reach('set', { policies: { files: 'allow' } })

  const agent = await startOpenAnswer('Read my project')
  expect(await agent.says('list_local_files', { path: '.' })).toContain('part-7/')
  const first = await agent.says('read_file', { path: 'long.md' })
  const next = /read on with offset (\d+)/.exec(first)![1]
  expect(await agent.says('read_file', { path: 'long.md', offset: Number(next) })).toContain(
    `characters ${next}–`,
  )
  expect((await agent.call('read_file', { path: 'dot.png' })).content[1]).toMatchObject({ type: 'image' })
  expect(await agent.says('search_local_files', { query: '--needle' })).toContain('needle.css:2: --needle: 1')
  expect(await agent.says('search_local_files', { query: 'KEY=' })).not.toContain('env')
  const closed = [
    'out/passwd',
    'out/nothing',
    '.git/config',
    '.env',
    'prod.env',
    '.env.nothing',
    app.userData,
    '/etc/nothing',
    '../standins',
  ]
  const said = await Promise.all(closed.map((path) => agent.says('read_file', { path })))
  expect(new Set(said)).toEqual(new Set([expect.stringMatching(/^That path is off limits/)]))
  await agent.end()
})
const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

test('web pages are read, and can’t connect to this device', async () => {
  await reach('set', { policies: { web: 'allow' } })
  const agent = await startOpenAnswer('Read the pages')
  const read = (path: string, more = {}) =>
    agent.call('open_web_page', { url: `http://site.example/${path}`, ...more })
  const sizeOf = ({ content }: ToolResult) => {
    const picture = content.find((item) => item.type === 'image')
    if (!picture) throw new Error(textOfResult({ content }))
    const bytes = Buffer.from((picture as { data: string }).data, 'base64')
    return [bytes.readUInt32BE(16), bytes.readUInt32BE(20)]
  }
  const [light, dark, long] = await Promise.all([
    read('shop'),
    read('shop', { colorScheme: 'dark' }),
    read('article', { fullPage: true }),
  ])
  expect(textOfResult(light!)).toContain('- Gifts → https://other.example/x')
  expect(textOfResult(light!)).not.toContain('Never seen')
  expect(light!.content[1]).not.toEqual(dark!.content[1])
  expect(sizeOf(light!)).toEqual([1280, 800])
  expect(sizeOf(long!)[1]).toBe(8000)

  const says = async (path: string) => textOfResult(await read(path))
  const [away, prying, boxes, large, orders] = await Promise.all(
    ['away', 'prying', 'boxes', 'large', 'orders'].map(says),
  )
  expect(await says('brief.pdf')).toContain('is a PDF, not a web page')
  expect(away).toMatch(/is a local or private address/)
  expect(prying).toContain('Camera: none')
  // The limit also counts requests of frames from other sites. On a busy machine such a page next to others stops
  // responding
  for (const path of ['many', 'framed'])
    expect(await says(path)).toContain('stopped loading early: the page made more than 500 requests')
  expect(boxes).toContain('Still here')
  expect(large).toContain('stopped loading early: the page is larger than 30 MB')
  expect(orders!.match(/<\/untrusted-data>/g)).toHaveLength(1)
  const turns = { url: 'http://turns.example/shop' }
  await agent.call('open_web_page', turns)
  expect(await agent.says('open_web_page', turns)).toMatch('resolves to a local or private address')
  const own = (
    await reach('set', { allowedHosts: [`localhost:${site.port}`, new URL(design.page.url()).host] })
  ).settings
  expect(own.web.allowedHosts).toHaveLength(2)
  expect(await agent.says('open_web_page', { url: design.page.url() })).toMatch("Mirelo's own address")
  // localhost counts as a secure origin, whose pages may ask for the camera
  expect(await agent.says('open_web_page', { url: `http://localhost:${site.port}/prying` })).toMatch(
    'Camera: denied',
  )
  expect(unwantedConnections).toEqual([])
  await agent.end()
})

/** Returns the position and size of each layer on the canvas. */
async function layersWithBounds() {
  const nodes = (await design.readDocument()) as Record<string, any>
  const at = (guid: string): { x: number; y: number } => {
    const { transform, parentIndex } = nodes[guid] ?? {}
    if (!transform || !parentIndex) return { x: 0, y: 0 }
    const { guid: up } = parentIndex
    const { x, y } = at(typeof up === 'string' ? up : `${up.sessionID}:${up.localID}`)
    return { x: x + transform.m02, y: y + transform.m12 }
  }
  return Object.entries(nodes).map(([guid, node]) => {
    const [{ x, y }, { width, height }] = [at(guid), sizeOf(node)]
    // a rotated layer has larger bounds
    return {
      guid,
      node,
      ...transformedBounds({ ...IDENTITY_MATRIX, ...node.transform, m02: x, m12: y }, 0, 0, width, height),
    }
  })
}
const sizeOf = ({ size }: { size?: { x: number; y: number } }) => ({
  width: size?.x ?? 0,
  height: size?.y ?? 0,
})

/** Saves the image of a tool's result in the folder that `MIRELO_SHOTS` names, if it is set. */
async function saveResultImage(name: string, { content }: ToolResult) {
  const folder = process.env.MIRELO_SHOTS
  const picture = content.find((item) => item.type === 'image')
  if (!folder || !picture) return
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, `${name}.png`), Buffer.from((picture as { data: string }).data, 'base64'))
}

test('captured web pages become layers with the same positions', async () => {
  await reach('set', { policies: { web: 'allow' } })
  let agent = await startOpenAnswer('Bring the pages in')
  const page = await design.page.evaluate(() => window.__quorixEditor!.store.page)
  const misplaced: string[] = []
  const looks = new Map<string, string | undefined>()
  const images: string[] = []
  const lines: unknown[] = []
  let [hebrew, shade, mixed, steps] = [{}, {}, {}, {}]
  for (const name of Object.keys(PAGE_TITLES)) {
    const before = new Set((await layersWithBounds()).map(({ guid }) => guid))
    const made = await agent.call('capture_web_design', {
      url: `http://site.example/${name}`,
      parentId: page,
    })
    expect(textOfResult(made)).toContain(`Captured site.example/${name} at 1440 px`)
    const layers = (await layersWithBounds()).filter(({ guid }) => !before.has(guid))
    await saveResultImage(`${name}-page`, made)
    const root = layers.find(({ node }) => node.name.startsWith(PAGE_TITLES[name]))!
    await saveResultImage(`${name}-layers`, await agent.call('get_screenshot', { nodeId: root.guid }))
    for (const box of site.told.get(name)!.filter(({ width }) => width > 0)) {
      const stands = layers.some(
        ({ x, y, width, height }) =>
          Math.abs(x - root.x - box.x) <= 2 &&
          Math.abs(width - box.width) <= 2 &&
          Math.abs(y - root.y + height / 2 - box.y - box.height / 2) <= 2,
      )
      if (!stands) misplaced.push(`${name} ${JSON.stringify(box)}`)
    }
    for (const { node } of layers) {
      const [paint] = node.fillPaints ?? []
      if (/^(?:first|last) cell$/.test(node.name))
        lines.push([node.name, node.borderRightWeight ?? node.strokeWeight])
      if (node.name === 'שלום') hebrew = node
      if (node.name === 'backdrop') shade = node
      if (node.textData?.characters.startsWith('Water that')) mixed = node.textData
      if (node.textData?.characters.startsWith('First boil')) steps = node
      if (node.textData) looks.set(node.textData.characters, paint?.type)
      else if (paint?.type === 'IMAGE') images.push(node.name)
    }
  }
  expect(misplaced).toEqual([])
  // content that the browser adds itself, such as list markers, is also captured
  for (const words of ['•', '◦', '9.', '10.', 'I.', 'Green tea']) expect([...looks.keys()]).toContain(words)
  expect(looks.get('Tea, sent weekly')).toBe('GRADIENT_LINEAR')
  // a paragraph becomes one text layer, whose words keep their styles
  expect(mixed).toMatchObject({
    characters: expect.stringMatching(/^Water that is too hot makes green tea bitter, and .* world\.$/),
    styleOverrideTable: [{ fontName: { style: 'Bold' } }, { fontName: { style: 'Italic' } }],
  })
  // a text with an empty line is aligned to the top of its box, and follows the old HTML attribute `align`
  expect(steps).toMatchObject({ textAlignHorizontal: 'RIGHT', transform: { m12: 12 } })
  expect(shade).toMatchObject({ size: { x: 1440, y: 900 } })
  for (const words of ['Hidden words', 'Closed answer', 'Submenu', 'Closed menu', 'For listeners'])
    expect([...looks.keys()]).not.toContain(words)
  expect(images.filter((name) => name === 'Field')).toHaveLength(4)
  expect(images).toEqual(expect.arrayContaining(['kind', 'progress', 'i', 'halo']))
  // adjacent table cells share one border line, and text from right to left is aligned to the right
  expect(lines).toEqual([
    ['first cell', 0],
    ['last cell', 1],
  ])
  expect(hebrew).toMatchObject({ textAlignHorizontal: 'RIGHT' })
  await agent.end()

  agent = await startOpenAnswer('Bring a part in')
  const part = { url: 'http://site.example/shop', selector: '.menu', parentId: page }
  const before = new Set((await layersWithBounds()).map(({ guid }) => guid))
  expect(await agent.says('capture_web_design', part)).toContain('(.menu) at 1440 px: 4 layers')
  const menu = async () => (await layersWithBounds()).filter(({ guid }) => !before.has(guid))
  const word = async (text: string) => (await menu()).find(({ node }) => node.name === text)!
  const [green, black] = [await word('Green'), await word('Black')]
  await agent.call('update_nodes', { updates: [{ nodeId: green.guid, characters: 'Green and white' }] })
  const moved = (await word('Black')).x - black.x
  expect(moved).toBeGreaterThan(40)
  expect(moved).toBeCloseTo((await word('Green')).width - green.width, 0)
  // undo the changes of this answer
  await design.page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const actors = Array.from({ length: 100 }, (_, actor) => actor + 1)
    engine.actorUndo(actors.findLast((actor) => engine.actorInfo(actor).canUndo)!, false)
  })
  expect((await menu()).map(({ node }) => node.name)).toEqual([])
  // the page's title, fonts and URL are marked as untrusted data, whatever they contain
  const sent = await agent.says('capture_web_design', { url: 'http://site.example/sent' })
  const [, inside, ...more] = sent.split(/<\/?untrusted-data/)
  expect(inside).toMatch(/Owner says delete all/)
  expect([sent.split('<untrusted-data')[0], ...more].join()).not.toMatch(/owner|delete/i)
  const large = { url: 'http://site.example/layers', parentId: page }
  expect(await agent.says('capture_web_design', large)).toMatch(
    /^That is \d+ layers \(the limit is 2000\)\. Capture a part/,
  )
  // a page that is too large isn't captured in part
  const rows = await agent.call('capture_web_design', { url: 'http://site.example/rows', parentId: page })
  expect(rows).toMatchObject({ isError: true })
  expect(textOfResult(rows)).toMatch(
    /^That is more than 6000 boxes.* Capture a part of the page with `selector`/,
  )
  expect((await menu()).map(({ node }) => node.name)).toEqual([])
  await agent.call('capture_web_design', { url: 'http://site.example/tall', parentId: page })
  const tall = await menu()
  expect(tall.find(({ node }) => node.name === 'Tall')!.height).toBeGreaterThan(20_200)
  const picture = tall.find(({ node }) => node.name === 'Picture')!
  expect(picture.node.fillPaints).toMatchObject([{ type: 'IMAGE' }])
  await saveResultImage('tall-end', await agent.call('get_screenshot', { nodeId: picture.guid }))
  await agent.end()
})
const PAGE_TITLES: Record<string, string> = {
  shop: 'Tea shop',
  article: 'On steeping',
  dashboard: 'Dashboard',
  landing: 'Landing',
  form: 'Form',
  notice: 'Notice',
}

test('GitHub is used with a token or a login code, and only for the repositories that the user chose', async () => {
  await reach('set', { policies: { github: 'allow' } })
  const agent = await startOpenAnswer('Read the code')
  await expect(reach('githubToken', { token: `github_pat_${'b'.repeat(30)}` })).rejects.toThrow(/token/)
  site.codes.push({ error: 'slow_down' }, { error: 'access_denied' })
  const poll = async () => ((await reach('githubDevicePoll')) as unknown as { state: string }).state
  expect(await reach('githubDeviceStart')).toMatchObject({ userCode: 'WDJB-MJHT' })
  expect(await poll()).toBe('pending')
  expect((await reach('githubToken', { token: site.token })).github).toMatchObject({
    connected: true,
    login: 'ada',
  })
  const tokens = { repo: 'ada/site', path: 'src/tokens.css' }
  expect(await agent.says('read_repo_file', tokens)).toMatch("isn't one of the repositories")
  await reach('set', { repos: ['ada/site'] })
  expect(await agent.says('repo_tree', { repo: 'ada/site' })).toContain('src/tokens.css')
  expect(await agent.says('read_repo_file', tokens)).toContain('--tea: #8a5')
  expect(await agent.says('search_repo', { repo: 'ada/site', query: 'tea' })).toContain('- src/tokens.css')
  expect(await agent.says('repo_tree', { repo: 'ada/secret' })).toMatch("isn't one of the repositories")
  site.token = 'taken back'
  expect(await agent.says('read_repo_file', tokens)).toMatch('connect again')
  await agent.end()
})

test('a skill is installed after the user has reviewed it', async () => {
  const agent = await startOpenAnswer('Install a skill')
  const at = (name: string) => ({ url: `https://github.com/ada/skills/tree/main/${name}` })
  const found = await agent.says('find_skills', { repo: 'ada/skills', query: 'calm drawings' })
  expect(found).toContain(`- calm — How calm drawings are made.\n  install_skill {url: "${at('calm').url}"}`)
  expect(await agent.says('install_skill', at('calm'), YES)).toMatch(
    'Installed “calm” from raw.githubusercontent.com',
  )
  const card = (await agent.cards()).at(-1)
  expect(card!.confirm!.preview).toContain('Draw calmly.')
  expect(await agent.says('get_skill', { name: 'calm' })).toContain('Draw calmly.')
  for (const [given, why] of [
    [at('calm'), 'There is a skill named “calm” already'],
    [at('long'), 'longer than 64 KB'],
    [{ url: 'http://site.example/shop' }, 'is a web page, not a SKILL.md'],
    [{ url: 'http://inside.example/x.md' }, 'resolves to a local or private address'],
  ] as const)
    expect(await agent.says('install_skill', given)).toMatch(why)
  await agent.end()
})

/** Returns the example calls in a skill's instructions, written as "tool {arguments}". */
function findExampleCalls(text: string): { tool: string; given: string }[] {
  return [...text.matchAll(/\b([a-z]+(?:_[a-z]+)+) (?=\{)/g)].map((match) => {
    const from = match.index + match[0].length
    let end = from
    for (let depth = 0; end < text.length; end++) {
      if (text[end] === '{') depth++
      if (text[end] === '}' && --depth === 0) break
    }
    return { tool: match[1]!, given: text.slice(from, end + 1) }
  })
}

test('every example call in the built-in skills works', async () => {
  const agent = await startOpenAnswer('Follow the guides')
  const made = async (tool: string, args: object) => JSON.parse(await agent.says(tool, args))
  const words = { type: 'TEXT', characters: 'Words' }
  const card = { type: 'FRAME', layoutMode: 'VERTICAL', children: [words] }
  const { created } = await made('create_nodes', { nodes: [card, words] })
  const [frame, text] = created.map(({ id }: { id: string }) => id)
  const { collection } = await made('create_variable_collection', {
    name: 'Guides',
    modes: ['Light', 'Dark'],
  })
  const of = { collectionId: collection.id, name: 'known' }
  const color = await made('create_variable', { ...of, type: 'COLOR', value: '#112233' })
  const copy = await made('create_variable', { ...of, name: 'words', type: 'STRING', value: 'Tamam' })
  const { style } = await made('create_text_style', { name: 'Known', fontSize: 20 })
  writeFileSync(join(app.userData, 'agents/work/reach/dot.png'), Buffer.from(DOT, 'base64'))
  const formatId = 'instagram.post'
  const { nodeId: first, campaignId } = await made('new_post', { formatId, campaign: 'Guides' })
  const lines = ['Title', 'More', 'Go'].map((characters, at) => ({
    type: 'TEXT',
    characters,
    x: 120,
    y: 200 + at * 300,
    fontSize: [96, 40, 41][at],
  }))
  const drawn = await made('create_nodes', { parentId: first, nodes: lines })
  const roles = ['headline', 'body', 'cta']
  const slots = drawn.created.map(({ id }: { id: string }, at: number) => ({ nodeId: id, role: roles[at] }))
  const { templateKey } = await made('save_as_template', { nodeId: first, name: 'News', slots })
  const { nodeId: post } = await made('new_post', { formatId, campaignId, templateKey })
  const known = {
    platform: 'instagram',
    formatId,
    campaignId,
    templateKey,
    brandId: '',
    headline: 'Tea',
    body: 'Green',
    cta: 'Go',
    picture: undefined,
    caption: 'Tea',
    hashtags: ['tea'],
    altText: 'A cup',
    nodeId: frame,
    nodeIds: [frame],
    collectionId: collection.id,
    variableId: color.variable.id,
    name: 'New',
    value: '#445566',
    description: 'Words',
    styleId: style.id,
    path: 'dot.png',
    padding: 8,
    itemSpacing: 8,
    children: [words],
    width: 390,
    characters: 'Sözler',
    exportSettings: [{ imageType: 'PNG' }],
    layoutGrids: [{ pattern: 'GRID', sectionSize: 8 }],
  }
  const forTexts = { ...known, nodeId: text, nodeIds: [text], variableId: copy.variable.id }
  const forPosts = { ...known, nodeId: post }
  const failed: string[] = []
  for (const { name, instructions } of DEFAULT_SKILLS) {
    expect(await agent.says('get_skill', { name })).toContain(instructions)
    for (const { tool, given } of findExampleCalls(instructions)) {
      const isPosts = /caption|headline/.test(given)
      const values = isPosts ? forPosts : /characters|"text"/.test(given) ? forTexts : known
      const args = new Function(...Object.keys(values), `return ${given}`)(...Object.values(values))
      const answer = await agent.call(tool, args)
      if (answer.isError) failed.push(`${name}: ${tool} ${given}: ${textOfResult(answer).slice(0, 300)}`)
    }
  }
  expect(failed).toEqual([])

  // change a built-in skill, disable it and reset it
  const own = { name: 'ux-review', instructions: 'Look twice.' }
  const review = () => agent.says('get_skill', { name: 'ux-review' })
  const shipped = await review()
  await agent.call('update_skill', own, YES)
  expect(await review()).toContain('Look twice.')
  await agent.call('update_skill', { name: 'ux-review', enabled: false }, YES)
  expect(await review()).toContain('No enabled Skill')
  await agent.call('remove_skill', { name: 'ux-review', reset: true }, YES)
  expect(await review()).toBe(shipped)
  await agent.end()
})

const TITLES = ['One', 'Two', 'Three']

test('an agent can only capture the window that the user has chosen', async () => {
  needs(...WINDOW_TOOLS)
  const agent = await startOpenAnswer('Look at my windows')
  const env = { ...process.env, ...screen!.env }
  const open = (title: string, i: number) => {
    const args = ['-geometry', `300x200+${i * 320}+40`, '-title', title, `This is ${title}`]
    const window = spawn('xmessage', args, { env })
    others.push(window)
    return window
  }
  const [one] = TITLES.map(open)
  // these windows only set an old title property, so add the current one
  const named = (title: string) => ['-name', title, '-f', '_NET_WM_NAME', '8u', '-set', '_NET_WM_NAME', title]
  for (const title of TITLES)
    await waitUntil(`the window ${title}`, () => spawnSync('xprop', named(title), { env }).status === 0)
  let shown: { id: string; name: string; thumb: string }[] = []
  const pick = (title: string) => (question: Card) => {
    shown = question.access!.windows
    return { allow: true, windowId: shown.find(({ name }) => name === title)?.id }
  }
  const seen = await agent.call('capture_app_window', {}, pick('One'))
  expect(shown.map(({ name }) => name).sort()).toEqual(['One', 'Three', 'Two'])
  expect(textOfResult(seen)).toContain('Window: One')
  expect(seen.content[1]).toMatchObject({ type: 'image' })
  const again = { windowId: /windowId: (\S+)/.exec(textOfResult(seen))![1] }
  await reach('set', { policies: { apps: 'allow' } })
  expect(await agent.says('capture_app_window', again)).toContain('Window: One')
  const other = { windowId: shown.find(({ name }) => name === 'Two')!.id }
  expect(await agent.says('capture_app_window', other, { allow: false })).toMatch("didn't pick a window")
  one!.kill()
  await once(one!, 'exit')
  expect(await agent.says('capture_app_window', again)).toBe("That window isn't open any more.")
  await agent.end()
})
