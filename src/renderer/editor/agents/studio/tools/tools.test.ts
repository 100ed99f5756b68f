/*
 * Calls the manager's tools by name in a test environment and checks the answers that the manager
 * would get. The board is opened once and closed at the end, while the environment is created anew
 * before each test, so that queued tasks don't carry over. Tests play the user by setting
 * `world.answer`, and look in `world.cards` for what was shown.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { closeBoard, createTestBoard, type TestBoard } from '../../../social/fixture.ts'
import { createTestManagerEnv } from '../fixture.ts'
import { MANAGER_TOOLS, runAgain } from './index.ts'

let ed: TestBoard
let at: ReturnType<typeof createTestManagerEnv>
beforeAll(async () => {
  ed = await createTestBoard()
})
beforeEach(() => {
  at = createTestManagerEnv(ed)
})
afterAll(() => closeBoard(ed))

const task = { title: 'Look', prompt: 'Look at it' }

// The expected words need only be part of the message. The last case matches no tool and gets the
// dispatcher's own error.
test.each([
  ['delegate_task', { title: ' ' }, 'delegate_task needs a title and a prompt.'],
  ['delegate_task', { ...task, kind: 'image' }, 'Only kind "agent" can be delegated'],
  [
    'delegate_task',
    { ...task, member: 'cook' },
    'No team member “cook”: the team is post-designer, reels-maker',
  ],
  ['delegate_task', { ...task, agent: 'codex' }, 'No agent “codex” on this computer.'],
  ['delegate_task', { ...task, dependsOn: ['x'] }, 'No task x to depend on.'],
  ['wait_tasks', {}, 'wait_tasks needs taskIds.'],
  ['stop_task', { taskId: 'x' }, 'No task x.'],
  ['ask_choice', { question: 'So?', options: [{}] }, 'ask_choice needs a question and options'],
  ['ask_choice', { imageRoute: true }, 'No image model can run'],
  ['show_form', { form: 'product' }, 'show_form product needs the brandId.'],
  ['review', {}, 'review needs nodeIds'],
  ['report_review', {}, 'report_review needs report.items'],
  ['sing', {}, 'Unknown tool sing'],
])('%s refuses %o', async (name, args, words) => {
  const { isError, text } = await at.call(name, args)
  expect(isError).toBe(true)
  expect(text).toContain(words)
  // A refused call must leave no task behind, so `delegate_task` has to finish its checks before
  // it adds anything.
  expect(at.env.queue.list()).toEqual([])
})

test('gives a task to a team member, waits for it, and runs it again with another prompt', async () => {
  const { call, env, world } = at
  // A model without an agent keeps the member's usual provider, hence `Claude Code` followed by
  // the requested model.
  const given = (await call('delegate_task', { ...task, member: 'copywriter', model: 'opus' })).json()
  expect(given).toMatchObject({ agent: 'Claude Code · opus', member: 'Copywriter' })
  // The unknown id `x` doesn't make the call fail; it is reported beside the finished task.
  const waited = (await call('wait_tasks', { taskIds: [given.taskId, 'x'] })).json()
  expect(waited).toMatchObject({ tasks: [{ state: 'done', summary: 'Done' }], unknown: ['x'] })
  const ended = env.queue.get(given.taskId)!
  // The prompt is trimmed first, so a single space counts as empty.
  await expect(runAgain(env, ended, ' ')).rejects.toThrow('The prompt is empty.')
  const again = await runAgain(env, ended, 'Look twice')
  await env.queue.whenEnded(again.id)
  // The rerun keeps the title `Look`. The pattern is tied only to the end, because the worker's
  // prompt may have other text before the user's.
  expect(world.prompts.get('Look')).toMatch(/Look twice$/)
  // The task itself holds the member's name, but its recipe holds the id, which a further rerun
  // needs for the lookup.
  expect(again).toMatchObject({ member: 'Copywriter', again: { member: 'copywriter' } })
})

test('returns the user’s choice, their own text, or that they cancelled', async () => {
  const { call, world } = at
  const options = Array.from({ length: 15 }, (_, i) => ({ id: `o${i}`, label: `Option ${i}` }))
  const ask = (more = {}) => call('ask_choice', { question: 'Which?', options, ...more })
  expect((await ask()).text).toBe('cancelled')
  // Fifteen options were passed, but the card gets only the first 12 places filled.
  expect(world.cards[0]).toMatchObject({ options: { length: 12 } })
  world.answer = { optionId: 'o2', remember: false }
  expect((await ask()).json()).toEqual({ optionId: 'o2', label: 'Option 2' })
  world.answer = { text: 'Both' }
  expect((await ask()).json().text).toBe('Both')
  // The answer is still `Both` from above. With suggestions, the result also lists labels that
  // were shown, here three.
  expect((await ask({ suggestions: true })).json().shown).toEqual(['Option 0', 'Option 1', 'Option 2'])
})

test('remembers an image model that the user has chosen for the whole chat', async () => {
  const { call, env, world } = at
  // Clear the stored route, so that the last check can only pass if the answer was saved.
  env.setData(() => ({ imageRoute: undefined }))
  env.imageRoutes = async () => [
    { providerId: 'agy', label: 'Agy', models: [], available: false, references: true },
    {
      providerId: 'gemini-images',
      label: 'Gemini',
      available: true,
      references: true,
      models: [{ id: 'pro', label: 'Pro' }],
    },
  ]
  // An option id joins provider and model with a bar. The unavailable provider has no models, so
  // its id ends at the bar: `agy|`.
  world.answer = { optionId: 'gemini-images|pro', remember: true }
  const answer = (await call('ask_choice', { imageRoute: true })).json()
  expect(answer).toEqual({ imageRoute: { providerId: 'gemini-images', model: 'pro' }, keptForChat: true })
  expect(world.cards[0]).toMatchObject({ disabled: ['agy|'] })
  expect(env.data().imageRoute).toEqual(answer.imageRoute)
})

test('the main process accepts as many tools as the manager has', () => {
  // Adding or removing a tool means changing this number. The set below catches two tools with the
  // same name.
  expect(MANAGER_TOOLS).toHaveLength(17)
  expect(new Set(MANAGER_TOOLS.map(({ name }) => name)).size).toBe(17)
})
