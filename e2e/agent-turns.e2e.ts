import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { AgentCalls } from '../src/shared/agents/calls.ts'
import type { AgentEvent, TurnEvent } from '../src/shared/agents/turns.ts'
import { AgentPrograms, type Kept } from './agent-programs.ts'
import { type Application, startApplication, until } from './application.ts'
import { type EditorHands, openEditor } from './editor.ts'

// Agents answer in chats: a program named `claude` plays the agent, and the page asks over its bridge.

const home = mkdtempSync(join(tmpdir(), 'mirelo-agents-'))
const programs = new AgentPrograms(join(home, 'standins'))
let app: Application
beforeAll(async () => {
  programs.install('claude')
  programs.signIn('claude')
  app = await startApplication({
    env: {
      ...{ HOME: home, PATH: `${programs.bin}:/usr/bin:/bin`, QUORIX_TEST_KEY: '42'.repeat(32) },
      ...programs.env,
    },
  })
  await until('the agents’ server', () => existsSync(join(app.userData, 'agents/server.json')))
})
afterAll(async () => {
  await app?.stop()
  rmSync(home, { recursive: true, force: true })
})

type Bridge = { agents: AgentCalls }
interface Heard {
  events: TurnEvent[]
  questions: { reqId: number; turnId: string; confirm?: { target: string } }[]
}
type Listening = { heard: Heard }

/** A file's page that keeps what it hears of its turns. */
async function chatPage(name: string): Promise<EditorHands> {
  const hands = await openEditor(app, name)
  await listen(hands)
  return hands
}
const listen = ({ page }: EditorHands) =>
  page.evaluate(() => {
    const heard: Heard = { events: [], questions: [] }
    ;(window as unknown as Listening).heard = heard
    const { agents } = window.quorix as unknown as Bridge
    agents.onEvent((event) => heard.events.push(event))
    agents.onConsent((question) => heard.questions.push(question as never))
  })
const ask = ({ page }: EditorHands, prompt: string, more: object = {}) =>
  page.evaluate(
    async ([words, rest]) => {
      const { agents } = window.quorix as unknown as Bridge
      const known = { chatId: 'c1', providerId: 'claude-code', prompt: words }
      const { turnId } = await agents.turn({ ...known, ...rest })
      // what came before the answer would be about an unknown turn
      const { events } = (window as unknown as Listening).heard
      return { turnId, early: events.some((event) => event.turnId === turnId) }
    },
    [prompt, more] as const,
  )
const heard = ({ page }: EditorHands) => page.evaluate(() => (window as unknown as Listening).heard)
const eventsOf = async (hands: EditorHands, turnId: string): Promise<AgentEvent[]> =>
  (await heard(hands)).events.filter((each) => each.turnId === turnId).map(({ event }) => event)
const isOver = (events: AgentEvent[]) => events.at(-1)?.type === 'done'
async function answered(hands: EditorHands, turnId: string): Promise<AgentEvent[]> {
  await until('the end of the answer', async () => isOver(await eventsOf(hands, turnId)))
  return eventsOf(hands, turnId)
}
const wordsOf = (events: AgentEvent[]) =>
  events.map((event) => (event.type === 'text' ? event.delta : '')).join('')
const errorOf = (events: AgentEvent[]) =>
  events.flatMap((event) => (event.type === 'error' ? [event.message] : [])).join('\n')
const startOf = (words: string) => programs.kept().findLast(({ input }) => input?.includes(words))
const startsOf = (words: string) =>
  until(`the agent's start for “${words}”`, () => startOf(words)) as Promise<Kept>

let design: EditorHands

test('an agent reads the selection and answers in pieces, and the next message goes on with it', async () => {
  design = await chatPage('Poster')
  programs.play({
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
  const { turnId, early } = await ask(design, 'What is this?', { effort: 'low', model: '--bad' })
  expect(early).toBe(false)
  const events = await answered(design, turnId)
  expect(errorOf(events)).toBe('')
  expect(wordsOf(events)).toBe('İyi gün')
  expect(events.map(({ type }) => type)).toEqual([
    ...['status', 'session', 'text', 'tool', 'tool', 'text', 'usage', 'done'],
  ])
  expect(events.filter(({ type }) => type === 'tool')).toMatchObject([
    { name: 'get_selection', state: 'running' },
    { name: 'get_selection', state: 'done' },
  ])
  const first = await startsOf('What is this?')
  expect(first.cwd).toBe(join(app.userData, 'agents/work/c1'))
  expect(first.files).toEqual({ 'mcp.json': 0o600 })
  expect(first.args.join(' ')).not.toContain(first.server.headers.Authorization.slice(7))
  expect(first.args).toContain('low')
  expect(first.args).not.toContain('--bad')
  expect(programs.kept().find(({ call }) => call === 'get_selection')?.text).toContain('"Poster"')

  const session = events.find((event) => event.type === 'session')!
  const resume = (session as { resume: string }).resume
  const next = await ask(design, 'And now?', { resume })
  expect(wordsOf(await answered(design, next.turnId))).toBe('Still here')
  const second = await startsOf('And now?')
  expect(second.args.slice(-2)).toEqual(['--resume', resume])
  expect(second.server).toEqual(first.server)
  const late = await fetch(first.server.url, {
    ...{ method: 'POST', headers: first.server.headers },
    body: '{"jsonrpc":"2.0","id":1,"method":"tools/call","params":{"name":"get_selection"}}',
  })
  expect(await late.text()).toContain('nothing runs between messages')
})
