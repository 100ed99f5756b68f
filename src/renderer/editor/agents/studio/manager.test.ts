/*
 * These tests drive the manager through scripted agents: each script is looked up by its prompt,
 * and every request an agent receives is collected in `asked`. Most tests start from `studio`,
 * which finishes one ordinary response so that tasks and cards have a chat and a message to belong
 * to. Tasks then pass through the queue to workers, and the tests compare the queue's state with
 * what the chat has stored. Timing is controlled by scripts that wait for a release, so a task can
 * be observed while it is still running.
 */
import { expect, test } from 'vitest'
import type { AnswerMessage, ChoiceCard, StudioTask } from '../../../../shared/agents/chats.ts'
import type { ConsentRequest } from '../../../../shared/agents/questions.ts'
import { createTextResult } from '../../../../shared/agents/tool-call.ts'
import { type AgentScript, createFrameByCall, createScriptedAgents } from '../chats/fixture.ts'
import type { ManagerAbilities } from './abilities.ts'
import type { ManagerEnv } from './manager-env.ts'

/**
 * Even at 0 ms, the timer fires only after pending promise callbacks have run, which gives queued
 * tasks time to start.
 */
const soon = (ms = 0) => new Promise((next) => setTimeout(next, ms))

/** Returns a scripted agent that waits until the test releases it. */
function held(step: AgentScript = async () => {}) {
  let release = () => {}
  // The promise's executor runs synchronously, so `release` already holds the real resolver when
  // `held` returns it.
  const free = new Promise<void>((go) => {
    release = go
  })
  const play: AgentScript = async (call, say) => {
    await free
    await step(call, say)
  }
  return { play, release }
}

async function studio(plays: Record<string, AgentScript>, abilities: Partial<ManagerAbilities> = {}) {
  // The response to 'Design the app' becomes `asked[0]`, so tests that look at workers skip the
  // first entry.
  const run = await createScriptedAgents({ plays, abilities })
  const { agents } = run
  const answer = await run.ask('Design the app', async () => {})
  const chat = agents.currentChat()!.id
  const manager = agents.studio
  // The key 'm1' stands for the response's turn. Cards asked through this environment, and its
  // abort signal, end when `endResponse` is called with the same key.
  const env = await manager.createEnv('m1', { chat, message: answer.id })
  let tasks = 0
  // Ids follow the order of the calls, starting at task-1, so a later task can name an earlier one
  // in `dependsOn`.
  const hand = (prompt: string, dependsOn: string[] = []): StudioTask =>
    env.queue.add(
      {
        id: `task-${++tasks}`,
        kind: 'agent',
        title: prompt,
        chatId: chat,
        messageId: answer.id,
        route: { providerId: 'claude-code', model: 'sonnet' },
        dependsOn,
      },
      (signal, task) => env.runWorker(task, prompt, signal),
    )
  return { ...run, manager, env, hand, chat, answer }
}

test('gives each task an agent of its own, and records its layers, response and summary', async () => {
  let id = ''
  const first = held(async (call, say) => {
    say({ type: 'status', text: 'Asking opus', model: 'opus' })
    id = await createFrameByCall(call, 'Screen')
    await call('set_selection', { nodeIds: [id] })
    say({ type: 'usage', usage: { input: 1000, output: 100 } })
    // The text has 1001 characters, and the summary expected below is 299 times 'a' plus the 'b':
    // the last 300 characters, not the first.
    say({ type: 'text', delta: `${'a'.repeat(1000)}b` })
  })
  const second = held()
  const { ed, agents, asked, env, hand, question } = await studio({
    One: first.play,
    Two: second.play,
    Three: async () => {},
  })
  const [one, two, three] = [hand('One'), hand('Two'), hand('Three', ['task-1'])]
  await soon()
  // The third task is queued because it depends on task-1, which is still held.
  expect(env.queue.list().map(({ state }) => state)).toEqual(['running', 'running', 'queued'])
  expect(asked.slice(1)).toMatchObject([
    { role: 'worker', prompt: 'One', history: [], model: 'sonnet' },
    { role: 'worker', prompt: 'Two' },
  ])
  first.release()
  const done = await env.queue.whenEnded(one.id)
  expect(done).toMatchObject({ state: 'done', nodeIds: [id], worker: { state: 'done', provider: 'Claude' } })
  // The requested model was no longer available, so another one responded.
  expect(done.route.model).toBe('opus')
  expect(done.summary).toBe(`${'a'.repeat(299)}b`)
  expect(done.credits).toBeGreaterThan(0)
  // This agent says nothing, so its summary falls back to 'Done'. It can finish while the second
  // task is still held, because it waits for task-1 alone.
  expect(await env.queue.whenEnded(three.id)).toMatchObject({ state: 'done', summary: 'Done' })
  // The agent called `set_selection`, yet the user's own selection stays empty. Its new layer
  // isn't in the user's undo history either; `undoTurn` below takes it back instead.
  expect(ed.selection).toEqual([])
  expect(ed.engine.undoState().canUndo).toBe(false)
  // This is a function because saving a task replaces its object in the chat; a stored reference
  // would keep showing the old state.
  const log = () => agents.currentChat()!.tasks![0]!.worker!
  expect(log().changes).toEqual({ count: 1, state: 'applied' })
  agents.undoTurn(log().turnId)
  expect(log().changes?.state).toBe('undone')
  expect(ed.engine.readNode(id)).toBeNull()

  question({ reqId: 7, chatId: two.chatId, turnId: env.queue.get(two.id)!.worker!.turnId } as ConsentRequest)
  expect(agents.get().consents).toHaveLength(1)
  // The task is stopped before its script is released, so the script ends late. That must neither
  // turn the task into 'done' nor keep its consent request open.
  agents.studio.stopTask(two.id)
  second.release()
  await soon(5)
  expect(agents.get().consents).toEqual([])
  const kept = agents.currentChat()!.tasks!
  expect(kept[1]).toMatchObject({ state: 'stopped', worker: { state: 'stopped' } })
  // Saving an already known task replaces it in place, so the order of creation survives even
  // though the third task ended before the second.
  expect(kept.map(({ id: each }) => each)).toEqual([one.id, two.id, three.id])
})

test('stops all agents before the user leaves the file', async () => {
  // The script is never released, so the task can end only by being stopped.
  const { ed, env, hand } = await studio({ Slow: held().play })
  const { id } = hand('Slow')
  await soon()
  await ed.flush('hide')
  expect(env.queue.get(id)!.state).toBe('running')
  await ed.flush('leave')
  expect(env.queue.get(id)).toMatchObject({ state: 'stopped', worker: { state: 'stopped' } })
})

test('says why a task has failed, or why it has no agent', async () => {
  const { agents, env, hand } = await studio({
    Bad: async (_, say) => say({ type: 'error', message: 'No credits left' }),
  })
  expect(await env.queue.whenEnded(hand('Bad').id)).toMatchObject({
    state: 'failed',
    error: 'No credits left',
  })
  // The same prompt now fails before its script matters: no provider matches the task's route, and
  // the error names that provider.
  agents.state.set({ providers: [] })
  expect(await env.queue.whenEnded(hand('Bad').id)).toMatchObject({
    error: "claude-code isn't connected (Agent settings).",
  })
  expect(await agents.studio.restartTask('none', 'x')).toBe("This task can't run again.")
})

test('closes cards when the manager’s response ends, but stops its tasks only on request', async () => {
  const slow = held()
  const { agents, manager, env, hand, chat, answer } = await studio({ Slow: slow.play })
  const card = (id: string): ChoiceCard => ({ id, kind: 'choice', question: 'Which?', options: [] })
  const cards = () => (agents.currentChat()!.messages.at(-1) as AnswerMessage).cards
  // The promise must not be awaited yet, since it stays pending until `answerCard` resolves it.
  const first = env.ask(card('a'))
  expect(manager.isCardOpen('a')).toBe(true)
  manager.answerCard('a', { text: 'Blue' })
  expect(await first).toEqual({ text: 'Blue' })
  expect(cards()).toMatchObject([{ id: 'a', answer: { text: 'Blue' } }])

  const second = env.ask(card('b'))
  const task = hand('Slow')
  const place = { chat, message: answer.id }
  // Passing false cancels card 'b' and aborts the signal, but leaves the queue alone. A card asked
  // afterwards is cancelled at once instead of waiting forever.
  manager.endResponse('m1', place, false)
  expect(await second).toEqual({ cancelled: true })
  expect(env.signal.aborted).toBe(true)
  expect(await env.ask(card('c'))).toEqual({ cancelled: true })
  expect(env.queue.get(task.id)?.state).toBe('running')
  // Tasks are matched by message, not by turn: another message stops nothing, while the right
  // message stops the task even under the key 'm2'.
  manager.endResponse('m2', { ...place, message: 'another' }, true)
  expect(env.queue.get(task.id)?.state).toBe('running')
  manager.endResponse('m2', place, true)
  expect(env.queue.get(task.id)?.state).toBe('stopped')
})

test('sends the manager’s full instructions once, and its own tools each time', async () => {
  let reached: ManagerEnv | undefined
  const abilities: Partial<ManagerAbilities> = {
    loadPrompts: async () => ({ managerPrompt: () => 'ALL', managerReminder: () => 'REMINDER' }),
    tools: async () => ({
      MANAGER_TOOLS: [{ name: 'ask_choice', description: 'Asks', inputSchema: {} }],
      async runManagerTool(env) {
        reached = env
        return createTextResult('asked')
      },
      runAgain: async () => {
        throw new Error('no')
      },
    }),
  }
  const { agents, asked, ask } = await createScriptedAgents({ abilities })
  const settings = agents.managerSettings()
  agents.state.set({ settings: { ...agents.get().settings, manager: { ...settings, enabled: true } } })
  let told: unknown
  const answer = await ask('Two posts', async (call, say) => {
    say({ type: 'session', resume: 's1' })
    told = await call('ask_choice', {})
    // `get_selection` isn't among the manager's tools, so `runToolCall` returns null and the call
    // is handled as a tool that all agents share.
    expect(await call('get_selection', {})).not.toHaveProperty('isError')
  })
  expect(told).toEqual(createTextResult('asked'))
  expect(reached?.messageId).toBe(answer.id)
  expect(answer).toMatchObject({ manager: true, provider: 'Studio', providerId: 'claude-code' })
  // The conversation continues and neither settings nor team have changed, so the reminder is sent
  // instead of the full instructions.
  await ask('And a story', async () => {})
  await ask('@copywriter Shorten it', async () => {})
  expect(asked).toMatchObject([
    { role: 'manager', prompt: 'ALL\n\nTwo posts', managerTools: [{ name: 'ask_choice' }] },
    { role: 'manager', prompt: 'REMINDER\n\nAnd a story', resume: 's1' },
    { prompt: '@copywriter Shorten it', member: { id: 'copywriter' } },
  ])
  // `toMatchObject` ignores extra properties, so the missing role needs a check of its own.
  expect(asked[2]).not.toHaveProperty('role')
  expect(agents.currentChat()!.messages.at(-1)).toMatchObject({ provider: 'Copywriter' })
})

test('uses an available agent for the manager and its tasks until the user chooses one', async () => {
  const abilities: Partial<ManagerAbilities> = {
    loadPrompts: async () => ({ managerPrompt: () => 'ALL', managerReminder: () => 'REMINDER' }),
    tools: async () => ({
      MANAGER_TOOLS: [],
      runManagerTool: async () => createTextResult(''),
      runAgain: async () => {
        throw new Error('no')
      },
    }),
  }
  const { agents, asked, ask } = await createScriptedAgents({ abilities })
  const server = { kind: 'openai-compatible', available: true, models: ['small', 'large'] }
  agents.state.set({
    providers: [
      { id: 'claude-code', kind: 'claude-code', label: 'Claude', available: false, models: [] },
      { id: 'ollama', label: 'Ollama', ...server },
    ],
  })
  const settings = agents.managerSettings()
  expect(settings.general).toEqual({ providerId: 'ollama' })
  // Storing the settings fixes the choice: the manager now names 'ollama' explicitly.
  agents.state.set({ settings: { ...agents.get().settings, manager: { ...settings, enabled: true } } })
  await ask('Two posts', async () => {})
  expect(asked).toMatchObject([{ role: 'manager', providerId: 'ollama', model: 'small' }])
  expect(agents.studio.provider?.id).toBe('ollama')
  // Availability is swapped, so Claude could run and Ollama can't. The manager has no provider
  // then, rather than silently moving to another one.
  agents.state.set({
    providers: agents.get().providers.map((each) => ({ ...each, available: !each.available })),
  })
  expect(agents.studio.provider).toBeUndefined()
})
