import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { needs } from '../scripts/needs.ts'
import type { AgentSettings } from '../src/shared/agents/calls.ts'
import type { ConnectorView } from '../src/shared/agents/connectors.ts'
import type { AuthState, ProviderInfo } from '../src/shared/agents/providers.ts'
import {
  answerTextOf,
  type Bridge,
  callIn,
  errorOf,
  eventsOf,
  openEditorWithAgentRecording,
  readRecordedEvents,
  recordAgentEvents,
  sendChatPrompt,
  stopTurn,
  waitForAnswer,
} from './agent-chat.ts'
import { FakeAgentPrograms, isProcessAlive, type LogEntry, type Step } from './agent-programs.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { startTestMcpServer } from './connector-servers.ts'
import { type EditorControls, openEditor } from './editor.ts'

// Agents answer messages in chats. A stand-in program named `claude` plays the agent, and the page requests answers
// through its bridge to the main process.

const home = mkdtempSync(join(tmpdir(), 'mirelo-agents-'))
const programs = new FakeAgentPrograms(join(home, 'standins'))
let app: Application
beforeAll(async () => {
  programs.install('claude')
  programs.setSignedIn('claude')
  app = await startApplication({
    env: {
      HOME: home,
      PATH: `${programs.bin}:/usr/bin:/bin`,
      QUORIX_TEST_KEY: '42'.repeat(32),
      ...programs.env,
    },
  })
  await waitUntil('the agents’ server', () => existsSync(join(app.userData, 'agents/server.json')))
})
afterAll(async () => {
  await app?.stop()
  rmSync(home, { recursive: true, force: true })
})

const chatPage = (name: string) => openEditorWithAgentRecording(app, name)
let design: EditorControls

/** Calls a tool with the token of an answer that has ended, and returns the response. */
const callWithExpiredToken = ({ server: { url, headers } }: LogEntry) =>
  fetch(url, {
    method: 'POST',
    headers,
    body: '{"jsonrpc":"2.0","id":1,"method":"tools/call","params":{"name":"list_files"}}',
  }).then((answer) => answer.text())

test('an agent reads the selection and streams its answer, and the next message continues the conversation', async () => {
  design = await chatPage('Poster')
  // no agent is started before the user sends a message
  expect(programs.readLog()).toEqual([])
  programs.setScenario({
    turns: {
      'What is this': [
        {
          raw: '{"type":"stream_event","event":{"type":"content_block_delta","delta":{"type":"text_delta","text":"İ',
        },
        { wait: 30 },
        { raw: 'yi"}}}\n' },
        { tools: true },
        { call: 'get_selection' },
        { say: ' gün' },
      ],
      'And now': [{ call: 'get_selection' }, { say: 'Still here' }],
    },
  })
  const { turnId, early } = await sendChatPrompt(design, 'What is this?', { effort: 'low', model: '--bad' })
  expect(early).toBe(false)
  const events = await waitForAnswer(design, turnId)
  expect(errorOf(events)).toBe('')
  expect(answerTextOf(events)).toBe('İyi gün')
  expect(events.map(({ type }) => type)).toEqual([
    ...['status', 'session', 'text', 'tool', 'tool', 'text', 'usage', 'done'],
  ])
  expect(events.filter(({ type }) => type === 'tool')).toMatchObject([
    { name: 'get_selection', state: 'running' },
    { name: 'get_selection', state: 'done' },
  ])
  const first = await programs.started('What is this?')
  expect(first.cwd).toBe(join(app.userData, 'agents/work/c1'))
  expect(first.files).toEqual({ 'mcp.json': 0o600 })
  expect(first.args.join(' ')).not.toContain(first.server.headers.Authorization.slice(7))
  expect(first.args).toContain('low')
  expect(first.args).not.toContain('--bad')
  expect(programs.readLog().find(({ call }) => call === 'get_selection')?.text).toContain('"Poster"')

  const session = events.find((event) => event.type === 'session')!
  const resume = (session as { resume: string }).resume
  const next = await sendChatPrompt(design, 'And now?', { resume })
  expect(answerTextOf(await waitForAnswer(design, next.turnId))).toBe('Still here')
  const second = await programs.started('And now?')
  expect(second.args.slice(-2)).toEqual(['--resume', resume])
  expect(second.server).toEqual(first.server)
  expect(await callWithExpiredToken(first)).toContain('nothing runs between messages')
})

const STUBBORN: Step[] = [
  { stubborn: true },
  { say: 'Working' },
  { call: 'file_action', args: { action: 'trash', fileKey: 'none' } },
  { wait: 60_000 },
]
/**
 * Starts an agent that ignores interrupts and waits for the user to answer a question. `all` contains the ids of its
 * processes.
 */
async function startStubbornAgent(hands: EditorControls, words: string) {
  // the application finds the detached process with it
  needs('ps')
  programs.setScenario({ turns: { [words]: STUBBORN } })
  const { turnId } = await sendChatPrompt(hands, words, { chatId: 'stubborn' })
  const { pid } = await programs.started(words)
  await waitUntil('the question', async () =>
    (await readRecordedEvents(hands)).questions.some((one) => one.turnId === turnId),
  )
  const { started, detached } = programs.readLog().find((kept) => kept.pid === pid && kept.started)!
  const all: number[] = [pid, started, detached]
  expect(all.map(isProcessAlive)).toEqual([true, true, true])
  return { turnId, pid, all }
}
/** Waits until the agent's processes have been killed. Without that they would run for minutes. */
const waitForProcessesToEnd = ({ all }: { all: number[] }) =>
  waitUntil('the end of its programs', () => !all.some(isProcessAlive))

test('Stop, a reload, closing the tab and quitting each end an agent that ignores interrupts', async () => {
  const first = await startStubbornAgent(design, 'Stop me')
  await stopTurn(design, first.turnId)
  // the token is invalid at once, although the process lives on for a while
  expect(await callWithExpiredToken(programs.findStart('Stop me')!)).toContain(
    'nothing runs between messages',
  )
  await waitForProcessesToEnd(first)
  expect((await waitForAnswer(design, first.turnId)).at(-1)).toEqual({ type: 'done', stopped: true })
  expect(programs.readLog().findLast(({ call }) => call === 'file_action')?.text).toContain("didn't allow")

  // Stopped during the first checks, before any program has started. None may start afterwards
  const turnId = await design.page.evaluate(async () => {
    const { agents } = window.quorix as unknown as Bridge
    const { turnId } = await agents.turn({ chatId: 'c2', providerId: 'claude-code', prompt: 'Never' })
    void agents.stop({ turnId })
    return turnId
  })
  expect((await waitForAnswer(design, turnId)).at(-1)).toEqual({ type: 'done', stopped: true })

  const switchAi = (enabled: boolean) =>
    design.page.evaluate((on) => {
      const { ai } = window.quorix as unknown as { ai: { setSettings(given: object): Promise<unknown> } }
      return ai.setSettings({ patch: { enabled: on } })
    }, enabled)
  const forbidden = await startStubbornAgent(design, 'Forbid me')
  await switchAi(false)
  expect(errorOf(await waitForAnswer(design, forbidden.turnId))).toBe('AI is turned off in Settings › AI.')
  await waitForProcessesToEnd(forbidden)
  await switchAi(true)

  const second = await startStubbornAgent(design, 'Reload me')
  const other = await chatPage('Closed')
  const third = await startStubbornAgent(other, 'Close me')
  await design.page.evaluate(() => setTimeout(() => location.reload(), 50))
  await app.window.keyboard.press('Control+w')
  await Promise.all([waitForProcessesToEnd(second), waitForProcessesToEnd(third)])
  expect(programs.findStart('Never')).toBeUndefined()
})

test('an agent can put files into Trash only if the user allows it', async () => {
  const { fileKey } = await openEditor(app, 'Old')
  design = await openEditor(app, 'Poster', design.fileKey)
  await recordAgentEvents(design)
  const trashing = async (words: string, decide: (reqId: number) => Promise<unknown>) => {
    const args = { action: 'trash', fileKey }
    programs.setScenario({ turns: { [words]: [{ call: 'file_action', args }] } })
    const { turnId } = await sendChatPrompt(design, words)
    const question = await waitUntil('the question', async () =>
      (await readRecordedEvents(design)).questions.find((one) => one.turnId === turnId),
    )
    expect(question.confirm?.target).toBe('1 file: “Old”')
    await decide(question.reqId)
    await waitForAnswer(design, turnId)
    return waitUntil('the tool’s answer', () => {
      const { pid } = programs.findStart(words)!
      return programs.readLog().find((kept) => kept.pid === pid && kept.call)
    })
  }
  const say = ({ page }: EditorControls, reqId: number, allow: boolean) =>
    page.evaluate(
      ([id, yes]) => (window.quorix as unknown as Bridge).agents.answerConsent({ reqId: id, allow: yes }),
      [reqId, allow] as const,
    )
  const stranger = await chatPage('Stranger')
  const refused = await trashing('Trash it', async (reqId) => {
    await say(stranger, reqId, true)
    await say(design, reqId, false)
  })
  expect(refused).toMatchObject({ isError: true, text: expect.stringContaining("didn't allow file_action") })
  const allowed = await trashing('Trash it now', (reqId) => say(design, reqId, true))
  expect(allowed).toMatchObject({ isError: false, text: expect.stringContaining(fileKey) })
})

test('an agent that opens a new file still works in the file of its chat', async () => {
  const make = { call: 'create_file', args: { name: 'Landing', open: true } }
  const draw = { call: 'create_nodes', args: { nodes: [{ type: 'FRAME', name: 'Hero' }] } }
  programs.setScenario({ turns: { 'Make a landing page': [make, { call: 'get_selection' }, draw] } })
  const { turnId } = await sendChatPrompt(design, 'Make a landing page')
  await waitForAnswer(design, turnId)
  const { pid } = programs.findStart('Make a landing page')!
  const [made, looked] = programs.readLog().filter((kept) => kept.pid === pid && kept.call)
  expect(made!.text).toContain('This chat goes on working in its own file')
  expect(JSON.parse(looked!.text)).toMatchObject({ file: 'Poster' })
  const { fileKey } = JSON.parse(made!.text).created
  const landing = await openEditor(app, 'Landing', fileKey)
  const names = async (hands: EditorControls) =>
    Object.values((await hands.readDocument()) as Record<string, { name?: string }>).map(({ name }) => name)
  expect(await names(landing)).not.toContain('Hero')
  expect(await names(design)).toContain('Hero')
})

const files: EditorControls[] = []

test('ten simultaneous answers in three files each work in their own file', async () => {
  const names = ['Red', 'Green', 'Blue']
  for (const name of names) files.push(await chatPage(name))
  const asked = Array.from({ length: 10 }, (_, i) => ({ words: `Number ${i}.`, at: i % 3 }))
  programs.setScenario({
    turns: Object.fromEntries(
      asked.map(({ words }) => [words, [{ call: 'get_selection' }, { say: words }] satisfies Step[]]),
    ),
  })
  const turns = await Promise.all(
    asked.map(({ words, at }, i) => sendChatPrompt(files[at]!, words, { chatId: `many-${i}` })),
  )
  for (const [i, { turnId }] of turns.entries()) {
    const { words, at } = asked[i]!
    expect(answerTextOf(await waitForAnswer(files[at]!, turnId))).toBe(words)
    const { pid } = programs.findStart(words)!
    const call = programs.readLog().find((kept) => kept.pid === pid && kept.call)
    expect(JSON.parse(call!.text).file).toBe(names[at])
    const others = await Promise.all(files.filter((_, n) => n !== at).map((other) => eventsOf(other, turnId)))
    expect(others.flat()).toEqual([])
  }
})

test('agents are detected, signed in and installed, and custom model servers are tested and removed', async () => {
  const call = callIn(files[0]!)
  const claude = { providerId: 'claude-code' }
  const found = async () =>
    ((await call('providers', { fresh: true })) as ProviderInfo[]).find(({ id }) => id === 'claude-code')
  expect(await found()).toMatchObject({
    available: true,
    detail: join(programs.bin, 'claude'),
    auth: { state: 'connected', account: 'ada@example.com', plan: 'Claude Max' },
  })
  expect(await call('usage', claude)).toMatchObject({
    windows: [{ usedPct: 12, resetText: '5pm' }, { usedPct: 100 }],
  })
  expect(await call('test', claude)).toMatchObject({ ok: true, version: '2.1.0 (Claude Code)' })

  expect(await call('signOut', claude)).toEqual({ state: 'signed-out' })
  expect(await found()).toMatchObject({ available: false, problem: 'Signed out' })
  const confirmation = programs.gate()
  programs.setScenario({ signIn: confirmation.step })
  expect(await call('signIn', claude)).toMatchObject({ state: 'signing-in' })
  expect(await waitUntil('the address', async () => ((await call('auth', claude)) as AuthState).url)).toBe(
    'https://example.com/sign-in?from=claude',
  )
  confirmation.open()
  await waitUntil(
    'the account',
    async () => ((await call('auth', claude)) as AuthState).state === 'connected',
  )

  // a file that isn't executable doesn't count as an installed agent
  programs.remove('claude')
  writeFileSync(join(programs.bin, 'claude'), '')
  expect(await found()).toMatchObject({ available: false, problem: "claude isn't installed" })
  const { turnId } = await sendChatPrompt(files[0]!, 'Anybody?')
  expect(errorOf(await waitForAnswer(files[0]!, turnId))).toBe(
    "Claude Code isn't installed on this computer.",
  )

  // before an installation users see the command that will run
  const all = (await call('providers')) as ProviderInfo[]
  expect(all.find(({ id }) => id === 'codex')!.install!.command).toContain('--prefix "$HOME/.local"')

  const own = join(home, '.local/bin')
  const curl = (script: string) => {
    writeFileSync(join(programs.bin, 'curl'), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  }
  curl('exit 22')
  expect(await call('install', claude)).toEqual({ ok: false, error: "Couldn't install Claude Code" })
  curl(`echo "printf 'a\\\\nb\\\\nc\\\\nd\\\\n'; exit 1"`)
  expect(await call('install', claude)).toEqual({ ok: false, error: "Couldn't install Claude Code: b c d" })
  programs.install('claude', join(home, 'download'))
  curl(`echo 'mkdir -p ${own} && cp ${home}/download/claude ${own}'`)
  expect(await call('install', claude)).toEqual({ ok: true, opened: 'installed' })
  expect(await found()).toMatchObject({ available: true, detail: join(own, 'claude') })

  const key = 'sk-a-secret-of-the-owner'
  const server = createServer(({ headers }, response) => {
    response.statusCode = headers.authorization === `Bearer ${key}` ? 200 : 401
    response.end('{"data":[{"id":"small"}]}')
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`
  const { custom } = (await call('addServer', {
    label: 'Mine',
    baseUrl: `${baseUrl}/`,
    apiKey: key,
  })) as AgentSettings
  const { id } = custom[0]!
  expect(custom).toEqual([{ id, label: 'Mine', baseUrl }])
  expect(await call('providers')).toContainEqual(
    expect.objectContaining({ id, available: true, models: ['small'], hasKey: true }),
  )
  expect(await call('test', { providerId: id })).toEqual({ ok: true, models: ['small'] })
  const clear = spawnSync('grep', ['-rl', '--exclude-dir=browser', key, app.userData]).stdout.toString()
  expect(clear + (app.output().includes(key) ? 'output' : '')).toBe('')
  expect(await call('removeServer', { id })).toMatchObject({ custom: [] })
  expect(readFileSync(join(app.userData, 'agents/keys.json'), 'utf8')).toBe('{}')
  server.close()
  await expect(call('addServer', { label: '', baseUrl: 'localhost:1' })).rejects.toThrow('A base URL like')
})

test('chats can use the tools of connected servers that the user allows', async () => {
  const [hands] = files as [EditorControls]
  const connector = await startTestMcpServer()
  const silent = createServer(() => {}).listen(0, '127.0.0.1')
  await once(silent, 'listening')
  // replace the user's browser with a script that only requests the URL, as if the user were already signed in
  writeFileSync(
    join(programs.bin, 'xdg-open'),
    `#!/bin/sh\nexec '${process.execPath}' -e 'fetch(process.argv[1])' "$1"\n`,
    { mode: 0o755 },
  )
  const call = callIn(hands)
  const add = async (name: string, transport: object) =>
    ((await call('addConnector', { name, transport })) as ConnectorView[]).at(-1)!.id
  try {
    const notes = await add('My nötes', {
      kind: 'stdio',
      command: process.execPath,
      args: [join(import.meta.dirname, 'connector-command.mjs')],
    })
    expect(await call('testConnector', { id: notes })).toMatchObject({ state: 'connected' })
    const tickets = await add('Tickets', { kind: 'http', url: connector.url })
    expect(await call('testConnector', { id: tickets })).toMatchObject({ state: 'sign-in', tools: [] })
    const signedIn = (await call('signInConnector', { id: tickets })) as ConnectorView
    expect(signedIn).toMatchObject({ state: 'connected', transport: { signedIn: true } })
    expect(signedIn.tools).toHaveLength(200)
    const { port } = silent.address() as AddressInfo
    const never = await add('Never', { kind: 'http', url: `http://127.0.0.1:${port}/mcp` })

    const connectors = [notes, tickets, never]
    /**
     * Lets the agent play `steps`, answers its questions with `answers` in turn, and returns the log entries of its
     * tool calls.
     */
    const use = async (
      words: string,
      steps: Step[],
      answers: { allow: boolean; remember?: boolean }[] = [],
    ) => {
      programs.setScenario({ turns: { [words]: steps } })
      const { turnId } = await sendChatPrompt(hands, words, { connectors, chatId: 'connected' })
      for (const [i, answer] of answers.entries()) {
        const question = await waitUntil('the question', async () =>
          (await readRecordedEvents(hands)).questions.filter((one) => one.turnId === turnId).at(i),
        )
        await call('answerConsent', { reqId: question.reqId, ...answer })
      }
      expect(errorOf(await waitForAnswer(hands, turnId))).toBe('')
      const { pid } = programs.findStart(words)!
      return programs.readLog().filter((kept) => kept.pid === pid && (kept.call || kept.tools))
    }
    /** Returns the texts of tool results without the tags that mark them as untrusted. */
    const said = (kept: LogEntry[]) =>
      kept.map(
        ({ text }) =>
          /^<untrusted-data source="connector:.*>\n.*\n(.*)\n<\/untrusted-data>$/.exec(text)?.[1] ?? text,
      )
    const seventh: Step = { call: 'tickets__tool_7', args: { a: 1 } }
    const read: Step = { call: 'my-notes__read_notes' }

    const began = Date.now()
    const [list] = await use('List them', [{ tools: true }])
    // waiting for the server that never responds would take half a minute
    expect(Date.now() - began).toBeLessThan(25_000)
    expect(list!.tools).toEqual(
      expect.arrayContaining(['get_selection', 'tickets__tool_199', 'my-notes__end']),
    )
    expect(list!.tools).not.toContain('tickets__tool_200')

    expect(said(await use('No', [seventh], [{ allow: false }]))).toEqual([
      "The user didn't allow tool_7 of Tickets. Don't call it again for this request.",
    ])
    const always = { allow: true, remember: true }
    expect(said(await use('Always', [seventh, seventh], [always]))).toEqual(
      Array(2).fill('tool_7 did {"a":1}'),
    )
    // between two calls the token expires, and the server restarts and forgets its sessions
    connector.accounts.expire()
    connector.restart()
    expect(said(await use('Later', [seventh]))).toEqual(['tool_7 did {"a":1}'])
    expect(connector.accounts.renewals).toBe(1)
    const [before] = said(await use('Ends', [read, { call: 'my-notes__end' }], [always, always]))
    await waitUntil('the end of its program', () => !isProcessAlive(Number(/\d+/.exec(before!))))
    const [after] = said(await use('Starts anew', [read]))
    expect(before).toMatch(/^Notes of \d+$/)
    expect(after).toMatch(/^Notes of \d+$/)
    expect(after).not.toBe(before)

    await call('updateConnector', { id: tickets, policies: { tool_7: 'off' } })
    const [now, refused] = await use('Off', [{ tools: true }, seventh])
    expect(now!.tools).not.toContain('tickets__tool_7')
    expect(refused).toMatchObject({ isError: true })
    for (const id of connectors) await call('removeConnector', { id })
    expect(await call('connectors')).toEqual([])
    expect(readFileSync(join(app.userData, 'agents/keys.json'), 'utf8')).toBe('{}')
  } finally {
    connector.stop()
    silent.close()
    silent.closeAllConnections()
  }
})

test('each agent of a team has its own role, and each task its own folder and token', async () => {
  const [hands] = files as [EditorControls]
  const member = { id: 'copywriter', name: 'Copywriter', instructions: 'Write texts.', tools: ['styles'] }
  programs.setScenario({
    turns: { 'Write it': [{ tools: true }, { call: 'create_nodes', args: { nodes: [] } }] },
  })
  const { turnId } = await sendChatPrompt(hands, 'Write it', { member, role: 'worker', chatId: 'team' })
  await waitForAnswer(hands, turnId)
  const { pid, input, cwd, server } = programs.findStart('Write it')!
  expect(input).toContain("[You are Copywriter, a member of the owner's team.\nWrite texts.]\n\n")
  expect(cwd).toBe(join(app.userData, 'agents/work/team/tasks', turnId))
  const [list, refused] = programs.readLog().filter((kept) => kept.pid === pid && (kept.tools || kept.call))
  expect(list!.tools).toContain('get_selection')
  expect(list!.tools).not.toContain('create_nodes')
  expect(refused!.text).toContain("create_nodes isn't one of your tools")
  expect((await fetch(server.url, { method: 'POST', headers: server.headers, body: '{}' })).status).toBe(401)

  const members = Array.from({ length: 30 }, (_, i) => ({ id: `m-${i}`, name: `Member ${i}` }))
  const call = callIn(hands)
  await call('setSettings', {
    team: { members: [{ id: 'nameless' }, members[0], ...members], removed: ['reviewer', 'nobody'] },
    manager: { enabled: true, parallel: 9 },
  })
})

test('quitting ends all agents, and the team is still there after a restart', async () => {
  const last = await startStubbornAgent(files[0]!, 'Quit now')
  await app.end()
  await waitForProcessesToEnd(last)

  app = await app.restart()
  const home = await app.frame('files')
  const { team, manager } = await home.evaluate(() => (window.quorix as unknown as Bridge).agents.settings())
  expect(team?.members.map(({ id }) => id)).toEqual(Array.from({ length: 24 }, (_, i) => `m-${i}`))
  expect(team?.removed).toEqual(['reviewer'])
  expect(manager).toMatchObject({ enabled: true, name: 'Studio', parallel: 4 })
})
