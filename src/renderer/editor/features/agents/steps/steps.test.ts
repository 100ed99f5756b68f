/*
 * Checks the texts, the grouping of steps and the progress figures that the chat derives from an
 * agent's answer. Small builders make message parts, tasks and a chat with a single assistant
 * message, and the tests override just the fields they need. `read` runs the segment builder and
 * reduces its result to strings and arrays, so that expectations stay short. The ids in the
 * builders have to agree: tasks point to chat `c` and message `m`, and questions are matched to an
 * answer through its turn id `t`.
 */
import { expect, test } from 'vitest'
import type { AgentChat, AnswerMessage, MessagePart, StudioTask } from '../../../../../shared/agents/chats.ts'
import type { ConsentRequest } from '../../../../../shared/agents/questions.ts'
import { TOOLS } from '../../../../../shared/agents/tools/index.ts'
import { TR } from '../../../../../shared/i18n/tr/index.ts'
import { summaryHeading } from '../cards/summary-heading.ts'
import {
  elapsedLabel,
  finishedToolLabel,
  runningToolLabel,
  stepDetail,
  stepsSummary,
  TOOL_TEXTS,
} from './labels.ts'
import { agentPhaseIndex, computeProgress, currentStepLabel } from './progress.ts'
import { type Segment, splitIntoSegments } from './segments.ts'

const text = (words: string): MessagePart => ({ kind: 'text', text: words })
/**
 * `as const` keeps `kind` and the state literal, so the result fits `MessagePart` and also the
 * narrower lists of tool steps.
 */
const step = (id: string, name: string, state: 'running' | 'done' | 'error' = 'done') =>
  ({ kind: 'tool', id, name, state }) as const
/**
 * `more` is spread last and typed loosely, so the compiler doesn't check the names of extra fields
 * such as `asked` and `tool`.
 */
const image = (id: string, state: 'generating' | 'ready' | 'placed', more: object = {}): MessagePart => ({
  kind: 'image',
  id,
  state,
  aspect: 1,
  ...more,
})

test('every tool has texts in both languages', () => {
  // Compares a list of names with an empty list, so a failure prints the tools that lack texts.
  expect(TOOLS.filter(({ name }) => !Object.hasOwn(TOOL_TEXTS, name)).map(({ name }) => name)).toEqual([])
  const texts = Object.values(TOOL_TEXTS).flat()
  expect(texts.filter((words) => words !== null && !Object.hasOwn(TR, words))).toEqual([])
})

test('tools without texts are shown by their names', () => {
  // `constructor` makes sure that a property inherited from `Object.prototype` isn't taken for a
  // tool's text. `_` has no words left to show and falls back to the general text, and the `mcp__`
  // name loses its server part.
  const named = ['Read', 'read', 'export_posts', 'stop_task', '_', 'mcp__my_site__find_pages', 'constructor']
  expect(named.map(runningToolLabel)).toEqual([
    ...['Looking at the attached file…', 'Read…', 'Export posts…', 'Stop task…', 'Working…'],
    ...['Find pages…', 'Constructor…'],
  ])
  expect(finishedToolLabel('stop_task')).toBe('Stopped a task')
  expect(stepsSummary([])).toBe('Thinking')
  expect(stepDetail('create_nodes', 'create_nodes: everything applied.')).toBe('')
  expect(stepDetail('get_metadata', '{"id":"1"}')).toBe('')
  expect(stepDetail('export_nodes', '3 files')).toBe('3 files')
})

// Durations are rounded down and stay hidden below 5 s: 5900 − 1000 = 4900 ms shows nothing, while
// 59,900 ms shows 59s. A start of 0 or a start later than now also gives an empty text. Minutes
// aren't turned into hours, so 3700 s is 61m 40s.
test.each([
  [0, 9e9, ''],
  [10_000, 5000, ''],
  [1000, 5900, ''],
  [1000, 6000, '5s'],
  [1000, 60_900, '59s'],
  [1000, 61_000, '1m 00s'],
  [1000, 3_701_000, '61m 40s'],
])('an answer that began at %s takes at %s: "%s"', (start, now, shown) => {
  expect(elapsedLabel(start, now)).toBe(shown)
})

/**
 * Reduces a group to its heading, its step ids joined by commas and, while it is highlighted, the
 * word `active`.
 */
const shape = (segment: Segment) =>
  segment.kind === 'text'
    ? segment.text
    : [segment.label, segment.steps.map(({ id }) => id).join(), ...(segment.active ? ['active'] : [])]
const read = (state: AnswerMessage['state'], ...parts: MessagePart[]) =>
  splitIntoSegments({ state, parts }).map(shape)

test('splits an answer into texts, groups of steps and images', () => {
  const [a, b, c] = [step('a', 'get_selection'), step('b', 'create_nodes'), text('Done')]
  // The blank text between `a` and `b` is dropped without closing the group, so both steps share
  // one heading.
  expect(read('done', text('First'), a, text(' \n'), b, c)).toEqual([
    'First',
    ['Created layers', 'a,b'],
    'Done',
  ])
  expect(read('running', { kind: 'status', text: 'Starting…' })).toEqual([['Starting…', '', 'active']])
  // The last segment is a text and no step is running, so an empty group is appended to carry the
  // highlight.
  expect(read('running', a, c)).toEqual([
    ['Looked at the selection', 'a'],
    'Done',
    ['Thinking…', '', 'active'],
  ])
  const make = step('m', 'generate_image')
  const place = step('p', 'place_image')
  // The card's id is `image:` plus the step id `m`, which puts the card into the segment of that
  // step.
  expect(read('running', make, image('image:m', 'ready'))).toEqual([['Placing the image…', 'm', 'active']])
  // `place` joins the image that is still waiting to be placed instead of opening a group of its
  // own.
  expect(read('done', a, make, image('image:m', 'placed'), place)).toEqual([
    ['Looked at the selection', 'a'],
    ['Generate image', 'm,p'],
  ])
  // an image that was announced before the agent generated it
  expect(read('done', image('x', 'placed', { asked: true, tool: 'm' }), make, place)).toEqual([
    ['Generate image', 'm,p'],
  ])
  // an image from a file, which no step has generated
  expect(read('done', place, image('image:hash:1', 'placed'))).toEqual([['Place image', 'p']])
})

test('a group keeps its key while its answer gets longer', () => {
  const parts = [text('One'), step('a', 'create_nodes', 'running')]
  const keys = (all: MessagePart[]) =>
    splitIntoSegments({ state: 'running', parts: all }).map(({ key }) => key)
  // The first two keys are `text:0` and `steps:1` in both cases, because a key holds the position
  // of the first part.
  expect(keys([...parts, text('Two'), step('b', 'get_screenshot')]).slice(0, 2)).toEqual(keys(parts))
})

const task = (id: string, state: StudioTask['state'], more: Partial<StudioTask> = {}): StudioTask => ({
  id,
  state,
  kind: 'agent',
  title: id,
  chatId: 'c',
  messageId: 'm',
  route: { providerId: 'codex' },
  ...more,
})
const chat = (answer: Partial<AnswerMessage>, tasks: StudioTask[] = []): AgentChat => ({
  id: 'c',
  title: '',
  updatedAt: 0,
  providerId: null,
  tasks,
  messages: [
    {
      id: 'm',
      role: 'assistant',
      parts: [],
      state: 'running',
      provider: 'Codex',
      turnId: 't',
      startedAt: 1000,
      ...answer,
    },
  ],
})
/**
 * The cast allows a request with just the three fields that the progress code needs here.
 */
const question = (turnId: string, chatId = 'c') => ({ reqId: 1, chatId, turnId }) as ConsentRequest
const phaseOf = (progress: ReturnType<typeof computeProgress>) =>
  progress?.phases.findIndex(({ state }) => state === 'now' || state === 'ended')

test('summarises what a single agent does; an answer without steps has no summary', () => {
  const options = { running: true, consents: [] }
  const over = { state: 'done' as const, parts: [text('Hello')] }
  expect(computeProgress(chat(over), { ...options, running: false })).toBeUndefined()
  expect(computeProgress(chat({}), options)).toMatchObject({ live: true, pct: null, total: null, working: 1 })
  const steps = [step('a', 'create_nodes'), step('b', 'get_screenshot', 'running')]
  // The same running screenshot gives phase 3 after `create_nodes` but phase 1 after
  // `get_metadata`, so earlier steps decide the phase.
  expect(agentPhaseIndex(steps)).toBe(3)
  expect(agentPhaseIndex([...steps, text(' ')])).toBe(3)
  expect(agentPhaseIndex([step('a', 'get_metadata'), step('b', 'get_screenshot', 'running')])).toBe(1)
  // An open question for turn `t` puts the progress at phase 2, although the steps alone give 3.
  const waiting = computeProgress(chat({ parts: steps }), { ...options, consents: [question('t')] })!
  expect([waiting.waiting, phaseOf(waiting), waiting.done]).toEqual([1, 2, 1])
  expect(summaryHeading(waiting, 'Codex', '')).toEqual({
    title: 'Codex is working',
    rest: '1 waiting for approval',
  })
  const others = computeProgress(chat({ parts: steps }), { ...options, consents: [question('x', 'other')] })
  expect(others?.waiting).toBe(0)
  // The answer's own state outweighs `running: true`. The time is 66,000 − 1000 = 65,000 ms, shown
  // as 1m 05s.
  const stopped = computeProgress(chat({ parts: steps, state: 'stopped', endedAt: 66_000 }), options)!
  expect(summaryHeading(stopped, 'Codex', '')).toEqual({ title: 'Stopped', rest: '1m 05s' })
})

test('lists the tasks of a manager if there are at least two', () => {
  const parts = [step('a', 'create_nodes', 'running')]
  const worker = { turnId: 'w', provider: 'Codex', state: 'running', parts } as const
  const tasks = [task('one', 'done'), task('two', 'running', { worker }), task('three', 'queued')]
  const options = { running: true, consents: [] }
  const live = computeProgress(chat({ manager: true }, tasks), options)!
  // One of three tasks is done, and 33.3 is rounded to 33.
  expect(live).toMatchObject({ done: 1, total: 3, pct: 33, working: 2, waiting: 0 })
  expect(live.rows.map(({ step: line }) => line)).toEqual(['Done', 'Creating layers…', 'Queued'])
  expect(summaryHeading(live, 'Studio', 'Codex').title).toBe('2 agents working')
  expect(currentStepLabel(tasks[1]!, true)).toBe('Waiting for approval')
  // the manager's answer has ended, but the tasks continue
  const after = computeProgress(chat({ manager: true, state: 'done' }, tasks), {
    ...options,
    running: false,
  })!
  expect(summaryHeading(after, 'Studio', 'Codex').title).toBe('2 agents working')
  // The question names another chat, but it still counts for the second row because its turn id is
  // that of the worker.
  const asked = computeProgress(chat({ manager: true }, tasks), {
    ...options,
    consents: [question('w', 'x')],
  })!
  expect(asked.rows[1]).toMatchObject({ waiting: true })
  const cards = [{ id: 'q', kind: 'choice' as const, question: '?', options: [] }]
  const open = { ...options, cardOpen: () => true }
  // Without tasks there is nothing to take a percentage of, yet an open card still counts as
  // waiting.
  expect(computeProgress(chat({ manager: true, cards }), open)).toMatchObject({
    waiting: 1,
    pct: null,
    total: null,
  })
  // the manager's answer has ended, but a task is still waiting for permission
  const later = computeProgress(chat({ manager: true, state: 'done', endedAt: 1000 }, tasks.slice(1, 2)), {
    running: false,
    consents: [question('w', 'x')],
  })!
  expect(summaryHeading(later, 'Studio', '')).toEqual({
    title: 'Studio is working',
    rest: '1 waiting for approval',
  })
  const ended = [task('one', 'done'), task('two', 'done'), task('three', 'failed')]
  const over = computeProgress(chat({ manager: true, state: 'done' }, ended), { ...options, running: false })!
  // A failed task is counted as stopped in the heading.
  expect(summaryHeading(over, 'Studio', '').title).toBe('2 agents finished, 1 stopped')
  // One task is too few for a list, so the rows stay empty and the heading names the manager.
  const alone = computeProgress(chat({ manager: true, state: 'done' }, [task('one', 'done')]), options)!
  expect([alone.rows, summaryHeading(alone, 'Studio', '').title]).toEqual([[], 'Studio finished'])
})
