import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Frame } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { needs } from '../scripts/needs.ts'
import type { AiCalls } from '../src/shared/ai/calls.ts'
import type { AiEvent, AiRunRequest } from '../src/shared/ai/runs.ts'
import type { HomeBridge } from '../src/shared/bridge.ts'
import type { StoreClient } from '../src/shared/store/index.ts'
import {
  answerTextOf,
  errorOf,
  openEditorWithAgentRecording,
  sendChatPrompt,
  waitForAnswer,
} from './agent-chat.ts'
import { FakeAgentPrograms } from './agent-programs.ts'
import { type Application, pressKeysThatClose, startApplication, waitUntil } from './application.ts'
import { startTestMcpServer } from './connector-servers.ts'
import type { EditorControls } from './editor.ts'
import { FakeModelServer, portOfTestRun } from './model-server.ts'

// Users connect their own AI models and agents. At first none is available. Each test continues where the previous one
// ended.

const KEY = 'sk-a-key-that-nobody-may-read'
const OLLAMA = portOfTestRun()
const home = mkdtempSync(join(tmpdir(), 'mirelo-ai-'))
const programs = new FakeAgentPrograms(join(home, 'standins'))
const ollama = new FakeModelServer()
const hosted = new FakeModelServer()
let app: Application
let files: Frame
let design: EditorControls

beforeAll(async () => {
  mkdirSync(join(home, '.gemini/config'), { recursive: true })
  writeFileSync(join(home, '.gemini/config/mcp_config.json'), '{ "mcpServers": { "bank": {} } }')
  app = await startApplication({
    settings: {
      locale: process.env.MIRELO_LOOK?.split(' ')[0],
      theme: process.env.MIRELO_LOOK?.split(' ')[1],
    },
    env: {
      HOME: home,
      PATH: `${programs.bin}:/usr/bin:/bin`,
      QUORIX_TEST_KEY: '42'.repeat(32),
      ...programs.env,
      MIRELO_HEADLESS: '1280x900',
      QUORIX_TEST_OLLAMA: `${OLLAMA}`,
    },
  })
  files = await app.frame('files')
})
afterAll(async () => {
  await app?.stop()
  await Promise.all([ollama.stop(), hosted.stop()])
  rmSync(home, { recursive: true, force: true })
})

/** Saves a screenshot in the folder that `MIRELO_SHOTS` names, if it is set. */
async function saveScreenshot(name: string) {
  const folder = process.env.MIRELO_SHOTS
  if (!folder) return
  mkdirSync(folder, { recursive: true })
  await new Promise((done) => setTimeout(done, 300))
  await app.window.screenshot({ path: join(folder, `${name}.png`) })
}
const row = (item: string) => files.locator(`[data-agents-row="${item}"]`)
const openTab = (id: string) => files.locator(`#settings-tab-${id}`).click()
const back = () => files.locator('.agents-bar button').first().click()

test('without any agent or model nothing is started, and the settings say that none was found', async () => {
  design = await openEditorWithAgentRecording(app, 'Poster')
  expect(programs.readLog()).toEqual([])
  files = await waitUntil('the settings', async () => {
    // a new page may not listen to commands yet, so the command is repeated
    await app.command('prefs.settings')
    await new Promise((done) => setTimeout(done, 300))
    for (const frame of app.window.frames()) {
      // a page that is just closing may still contain the settings dialog
      if (frame.url().includes('_blank')) continue
      const tab = frame.locator('[data-settings-modal] #settings-tab-ai')
      if (await tab.isVisible().catch(() => false)) return frame
    }
    return null
  })
  await openTab('ai')
  await files.locator('[data-ai-nobody]').waitFor()
  await saveScreenshot('ai-nobody')
  await files.locator('[data-ai-nobody] button').click()
  for (const id of ['claude-code', 'antigravity', 'codex', 'cursor-agent', 'ollama', 'lmstudio'])
    await row(`provider:${id}`).waitFor()
  const rows = files.locator('[data-agents-group="providers"] .agents-dimmed')
  expect(await rows.count()).toBe(6)
  await saveScreenshot('agents-nobody')
})

test('changing one setting keeps changes that another window has made meanwhile', async () => {
  const home = await app.frame('files')
  await row('manager').click()
  await files.getByText(/^@reviewer/).waitFor()
  await home.evaluate(() => {
    const printer = { id: 'printer', name: 'Printer', instructions: 'Print.' }
    return (window.quorix as HomeBridge).agents.setSettings({
      team: { members: [printer], removed: ['copywriter'] },
    })
  })
  await files.getByText(/^@printer/).waitFor()
  await files.locator('.agents-member', { hasText: '@reviewer' }).getByRole('switch').click()
  const team = () => home.evaluate(async () => (await (window.quorix as HomeBridge).agents.settings()).team!)
  await waitUntil('the switch', async () => (await team()).members.some(({ id }) => id === 'reviewer'))
  expect(await team()).toMatchObject({
    members: [{ id: 'printer' }, { id: 'reviewer', enabled: false }],
    removed: ['copywriter'],
  })
  await saveScreenshot('team-of-two-tabs')
  await back()

  const skills = (...changes: object[]) =>
    design.page.evaluate(async (list) => {
      const { ai } = (window.__quorixEditor!.source as unknown as { store: StoreClient }).store
      for (const change of list) await ai.saveSkill(change as never)
      return ai.skills()
    }, changes)
  const fold = { name: 'fold', description: 'Folds', instructions: 'Fold once.' }
  const [skill] = await skills(fold)
  await row(`skill:${skill!.id}`).click()
  await files.getByText('Fold once.').waitFor()
  await skills({ ...skill, instructions: 'Fold twice.' })
  await files.getByText('Fold twice.').waitFor()
  await files.locator('.agents-page').getByRole('switch').click()
  await waitUntil('the skill turned off', async () => !(await skills())[0]!.enabled)
  expect(await skills()).toMatchObject([{ instructions: 'Fold twice.' }])
  await back()
})

test('a model server that starts is detected, tested and then used', async () => {
  await ollama.start(OLLAMA)
  await files.locator('.agents-bar > button').click()
  await row('provider:ollama')
    .getByText(/Connected|Bağlı/)
    .waitFor()
  await row('provider:ollama').click()
  await files.getByRole('button', { name: /^(Test|Sına|Dene)/ }).click()
  await files.locator('[data-agents-test="true"]').waitFor()
  expect(await files.locator('[data-agents-test]').textContent()).toMatch(/· 1 model/)
  await saveScreenshot('provider-ollama')
  await back()

  hosted.key = KEY
  // users enter the host name and port without the path `/v1`
  const address = (await hosted.start()).replace('/v1', '')
  const servers = files.locator('[data-agents-group="servers"]')
  for (const [name, key, state] of [
    ['Mistyped', 'sk-another', /Key refused|reddedildi/],
    ['Hosted', KEY, /Connected|Bağlı/],
  ] as const) {
    await row('add-server').click()
    await files.locator('.agents-page input').nth(0).fill(name)
    await files.locator('.agents-page input').nth(1).fill(address)
    await files.locator('.agents-page input').nth(2).fill(key)
    if (name === 'Hosted') await saveScreenshot('add-server')
    await files.locator('.agents-page button[type=submit]').click()
    await servers.locator('.agents-row', { hasText: name }).getByText(state).waitFor()
  }
  await servers.getByText('Mistyped').click()
  await saveScreenshot('key-refused')
  // former versions stored URLs as they were typed, without `/v1`
  const kept = join(app.userData, 'agents/settings.json')
  writeFileSync(kept, readFileSync(kept, 'utf8').replaceAll(`${address}/v1`, address))
  await files.locator('.agents-page .settings-actions button').last().click()
  await servers.getByText('Mistyped').waitFor({ state: 'detached' })
  await waitUntil('the whole address', () => readFileSync(kept, 'utf8').includes(`${address}/v1`))
  await servers
    .locator('.agents-row', { hasText: 'Hosted' })
    .getByText(/Connected|Bağlı/)
    .waitFor()
  await saveScreenshot('agents-servers')
  await openTab('ai')
  await files.getByText(/\(Ollama\)/).waitFor()
  await saveScreenshot('ai-automatic')
})

/**
 * Starts an AI request in the page and returns all events that it receives. With `cancelsAtText` the request is
 * cancelled as soon as the first text arrives.
 */
const runAiRequest = (request: Partial<AiRunRequest>, cancelsAtText = false) =>
  design.page.evaluate(
    ([given, cancels]) =>
      new Promise<AiEvent[]>((done, fail) => {
        const { ai } = window.quorix as unknown as { ai: AiCalls }
        const runId = `r${Math.random()}`
        const events: AiEvent[] = []
        const off = ai.onEvent((told) => {
          if (told.runId !== runId) return
          events.push(told.event as AiEvent)
          if (cancels && told.event.type === 'delta') void ai.cancel({ runId })
          if (told.event.type !== 'done') return
          off()
          done(events)
        })
        const whole = { action: 'rewrite' as const, system: 'Be brief', prompt: 'Hello', ...given, runId }
        ai.run(whole).catch(fail)
      }),
    [request, cancelsAtText] as const,
  )
const kinds = (events: AiEvent[]) => events.map((event) => event.type).join(' ')

test('a request goes to an available model, and is repeated if the server or its answer is inadequate', async () => {
  const schema = { type: 'object', required: ['title'] }
  const images = [{ data: 'iVBORw0KGgo=' }]
  ollama.replies = [
    { refuse: { status: 400, text: 'response_format json_schema is not supported' } },
    { refuse: { status: 500, text: 'Unsupported content part type' } },
    { words: ['{"name"', ':1}'] },
    { words: ['{"title":"Hi"}'] },
  ]
  const events = await runAiRequest({ schema, images })
  expect(kinds(events)).toBe('status delta delta status delta usage result done')
  expect(events.at(-2)).toMatchObject({ json: { title: 'Hi' } })
  const asked = ollama.requests.length
  await runAiRequest({ schema, images })
  const next = ollama.requests.slice(asked).filter(({ body }) => body)
  expect(next).toHaveLength(1)
  expect(next[0]!.body.response_format.type).toBe('json_object')

  // The requested model no longer exists. Of the others, the first can only create embeddings, so the second must be
  // used
  ollama.models = ['nomic-embed-text', 'qwen3']
  ollama.replies = [{ words: ['Hello'] }]
  await runAiRequest({ route: { providerId: 'ollama', model: 'llama3' } })
  for (const more of [{}, { role: 'worker' }]) {
    const { turnId } = await sendChatPrompt(design, 'Hello', {
      providerId: 'ollama',
      model: 'llama3',
      ...more,
    })
    expect(errorOf(await waitForAnswer(design, turnId))).toBe('')
  }
  const models = ollama.requests.flatMap(({ body }) => body?.model ?? [])
  expect(models.slice(-3)).toEqual(['qwen3', 'qwen3', 'qwen3'])
  ollama.models = ['llama3']

  ollama.replies = [{ words: ['Wait'], silent: true }]
  expect((await runAiRequest({}, true)).at(-1)).toEqual({ type: 'done', cancelled: true })
  await waitUntil('the end of the request', () => ollama.left === 1)
  ollama.replies = [{ words: ['Hello'] }]
})

const FRAME = { nodes: [{ type: 'FRAME', name: 'Made', width: 100, height: 100 }] }
const frames = () =>
  design.page.evaluate(() => {
    const { store, engine } = window.__quorixEditor!
    return engine.readNode(store.page, { fields: [], childIds: true })!.childIds!.length
  })

test.each([
  ['claude-code', 'claude'],
  ['codex', 'codex'],
  ['antigravity', 'agy'],
  ['cursor-agent', 'cursor-agent'],
  ['ollama', null],
])('%s puts a frame into the open file, and goes on with the chat', async (providerId, program) => {
  if (program) {
    programs.install(program)
    programs.setSignedIn(program)
    programs.setScenario({
      turns: {
        'Draw a frame': [{ say: 'On it' }, { call: 'create_nodes', args: FRAME }],
        'And then': [{ say: 'Done' }],
      },
    })
  } else
    ollama.replies = [
      {
        words: ['On', ' it'],
        calls: [
          { name: 'create_nodes', args: FRAME },
          { name: 'get_selection', args: {} },
        ],
      },
      { words: ['!'] },
    ]
  const chat = { providerId, chatId: providerId, model: program ? undefined : 'llama3' }
  const before = await frames()
  const { turnId } = await sendChatPrompt(design, 'Draw a frame', chat)
  const events = await waitForAnswer(design, turnId)
  expect(errorOf(events)).toBe('')
  expect(answerTextOf(events)).toBe(program ? 'On it' : 'On it!')
  const calls = events.flatMap((event) => (event.type === 'tool' ? `${event.name} ${event.state}` : []))
  expect(calls.slice(0, 2)).toEqual(['create_nodes running', 'create_nodes done'])
  expect(events.filter(({ type }) => type === 'usage')).toHaveLength(1)
  await waitUntil('the frame', async () => (await frames()) === before + 1)
  if (!program) return
  const session = events.find((event) => event.type === 'session')
  const resume = session?.type === 'session' ? session.resume : ''
  const next = await sendChatPrompt(design, 'And then', {
    ...chat,
    resume,
    history: [{ role: 'user', text: 'Earlier words' }],
  })
  expect(answerTextOf(await waitForAnswer(design, next.turnId))).toBe('Done')
  const start = await programs.started('And then')
  // agents that don't store conversations get the earlier messages with each request
  expect(start.input.includes('Earlier words')).toBe(providerId === 'cursor-agent')
})

test('permissions that an agent gets in the user’s own folder are removed after its answer', () => {
  const kept = programs.readLog().filter(({ project }) => project)
  expect(kept.length).toBe(2)
  for (const { at, project } of kept) {
    expect(existsSync(at)).toBe(false)
    expect(project.projectResources.resources[0].folderUri).toMatch(/agents\/work\/antigravity$/)
    // the chat must not use the other tool servers that the user has connected to this agent
    expect(project.permissionGrants.permissionGrants.deny).toContain('mcp(bank/*)')
  }
})

test('credits are counted and shown, and can limit paid requests', async () => {
  await openTab('ai')
  const record = (credits: number) =>
    design.page.evaluate(async (spent) => {
      const { ai } = window.quorix as unknown as { ai: AiCalls }
      await ai.setSettings({ patch: { monthlyCredits: 50, stopAtLimit: true } })
      const { store } = window.__quorixEditor!.source as unknown as { store: StoreClient }
      await store.ai.record({ action: 'rewrite', providerId: 'ollama', credits: spent })
    }, credits)
  await record(60)
  await openTab('agents')
  await openTab('ai')
  await waitUntil('the meter', async () => {
    const now = await files.getByRole('meter').getAttribute('aria-valuenow')
    return now === '50'
  })
  await saveScreenshot('ai-credits')
  const refused = await runAiRequest({})
  expect(refused).toMatchObject([
    { code: 'over-limit', message: expect.stringMatching(/all 50 AI credits/) },
    {},
  ])
  expect(kinds(await runAiRequest({ action: 'rename-layers' }))).toMatch(/result done$/)
  const { turnId } = await sendChatPrompt(design, 'Draw a frame', {})
  expect(errorOf(await waitForAnswer(design, turnId))).toMatch(/all 50 AI credits/)
})

test('skills and connectors are added, changed and removed from one list', async () => {
  await openTab('agents')
  await row('add-skill').click()
  await files.locator('.agents-page input').fill('Tidy Up')
  await files.locator('.agents-page textarea').nth(0).fill('When layers lie about')
  await files.locator('.agents-page textarea').nth(1).fill('Line them up.')
  await files.locator('.agents-page button[type=submit]').click()
  await files.getByRole('alert').waitFor()
  // The name belongs to a built-in skill. Agents would continue to use that one
  await files.locator('.agents-page input').fill('read-the-web')
  await files.locator('.agents-page button[type=submit]').click()
  await files.getByRole('alert').getByText('“read-the-web” is a built-in skill’s name').waitFor()
  await saveScreenshot('skill-taken')
  // leaving the form and opening it again keeps the typed text
  await back()
  await row('add-skill').click()
  expect(await files.locator('.agents-page textarea').nth(1).inputValue()).toBe('Line them up.')
  await files.locator('.agents-page input').fill('tidy-up')
  await saveScreenshot('skill')
  await files.locator('.agents-page button[type=submit]').click()
  await files.getByText('/tidy-up').click()
  await files.locator('.agents-page').getByRole('switch').click()
  await back()
  await files.locator('.agents-row.agents-dimmed', { hasText: '/tidy-up' }).click()
  await files.locator('.agents-page .settings-actions button').nth(1).click()
  await row('add-skill').waitFor()
  expect(await files.getByText('/tidy-up').count()).toBe(0)

  const connector = await startTestMcpServer()
  await row('add-connector').click()
  await files.locator('.agents-page input').nth(0).fill('Tickets')
  await files.locator('.agents-page input').nth(1).fill(connector.url)
  await files.locator('.agents-page button[type=submit]').click()
  await files.locator('[data-agents-page^="connector:"]').waitFor()
  await saveScreenshot('connector')
  await back()
  await files.locator('[data-agents-group="connectors"]').getByText('Tickets').waitFor()
  await saveScreenshot('agents-all')
  await connector.stop()
})

test('another program is connected to the open file and disconnected again', async () => {
  const config = join(home, '.claude.json')
  await row('client:claude-code').click()
  await app.answer('Connect')
  await files.locator('.agents-page .settings-actions button').first().click()
  await waitUntil('our entry', () => existsSync(config) && readFileSync(config, 'utf8').includes('quorix'))
  await files.locator('.agents-page .agents-dot[data-on]').waitFor()
  await saveScreenshot('client')
  await files.locator('.agents-page .settings-actions button').first().click()
  // the settings file contained only our entry, so disconnecting deletes the file
  await waitUntil('its end', () => !existsSync(config))
  await back()
})

test('nobody can read the server’s key or an agent’s token', async () => {
  needs('ps')
  const tokens = programs
    .readLog()
    .flatMap(({ server }) => server?.headers.Authorization.slice('Bearer '.length) ?? [])
  expect(tokens.length).toBeGreaterThan(3)
  const commandLines = programs
    .readLog()
    .flatMap(({ args }) => args ?? [])
    .join('\n')
  const searched = readdirSync(app.userData, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !entry.parentPath.includes('/browser'))
    .map((entry) => join(entry.parentPath, entry.name))
    // these files are for agents, which need the token
    .filter((path) => !/agents\/(server\.json|work\/)/.test(path))
  const texts = searched.map((path) => readFileSync(path, 'latin1'))
  const all = [
    ...texts,
    app.output(),
    commandLines,
    execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' }),
  ]
  for (const secret of [KEY, ...tokens]) expect(all.some((text) => text.includes(secret))).toBe(false)
})

test('closing the page cancels its AI request', async () => {
  ollama.replies = [{ words: ['Wait'], silent: true }]
  const left = ollama.left
  const questions = () => ollama.requests.filter(({ body }) => body).length
  const asked = questions()
  runAiRequest({ action: 'rename-layers', route: { providerId: 'ollama' } }).catch(() => {})
  await waitUntil('the request', () => questions() > asked)
  await files.locator('[data-settings-close]').click()
  pressKeysThatClose(app.window, 'Control+w')
  await waitUntil('the end of the request', () => ollama.left === left + 1)
})
