/*
 * Checks the agents' chats at two levels. The first tests call pure functions that analyse
 * prompts, build a response from events and restore stored chats. The later ones run whole
 * responses through `createScriptedAgents`, where a script plays the agent: it makes tool calls
 * with `call` and reports events with `say`. They then compare the document, the chat and the
 * requests that the agent received.
 */
import { expect, test, vi } from 'vitest'
import type { AgentChat, AnswerMessage } from '../../../../shared/agents/chats.ts'
import { QUESTION_PATIENCE_MS } from '../../../../shared/agents/questions.ts'
import type { AgentEvent } from '../../../../shared/agents/turns.ts'
import { createPostData } from '../../../../shared/social/index.ts'
import { nextTask } from '../../session/scheduling.ts'
import { writePost } from '../../social/post-data.ts'
import { restoreStoredChat } from './chat-store.ts'
import { type AgentScript, createFrameByCall, createScriptedAgents } from './fixture.ts'
import { asksForImage, createChatTitle, requestedAspectRatio } from './message-analysis.ts'
import { applyAgentEvent, markImagePlaced } from './responses.ts'
import { parentSettingsItemOf, settingsSectionOf } from './state.ts'

// Naming an image isn't enough, as “delete the photo” shows, and “imagery” must not count as
// “image”. Turkish prompts are recognised too.
test.each([
  ['draw a red arrow', false],
  ['add a photo of a cat', true],
  ['delete the photo', false],
  ['bir kedi resmi', true],
  ['sketch the logo', true],
  ['İki görsel üret', true],
  ['make the imagery calm', false],
])('“%s” asks for an image: %s', (prompt, asks) => expect(asksForImage(prompt)).toBe(asks))

// The ratio 1:10 would be 0.1 but is raised to 0.25. An unreadable ratio such as “wide” gives 1,
// even though the width and height beside it would give 3.
test.each<[unknown, number]>([
  [{ aspect_ratio: '16:9' }, 16 / 9],
  [{ aspectRatio: '1:10' }, 0.25],
  [{ AspectRatio: 'wide', width: 300, height: 100 }, 1],
  [{ width: 300, height: 100 }, 3],
  [undefined, 1],
])('a call with %j requests an image with the aspect ratio %d', (args, aspect) =>
  expect(requestedAspectRatio(args)).toBe(aspect),
)

// The title drops “Please”, ends with the first sentence and has at most 40 characters. A blank
// message gives an empty title.
test('names a chat after its first sentence', () => {
  expect(createChatTitle('  Please make a poster. Use red.')).toBe('Make a poster')
  expect(createChatTitle(' \n ')).toBe('')
  expect(createChatTitle('a'.repeat(90))).toHaveLength(40)
})

test('finds the section of each settings item', () => {
  expect(settingsSectionOf('provider:codex')).toBe('agents')
  expect(settingsSectionOf('section:nothing')).toBeNull()
  expect(parentSettingsItemOf('skill:x')).toBe('section:skills')
  expect(parentSettingsItemOf('manager')).toBeNull()
})

const EMPTY: AnswerMessage = {
  id: 'a',
  role: 'assistant',
  parts: [],
  state: 'running',
  provider: 'Claude',
  startedAt: 0,
}
/**
 * `applyAgentEvent` returns only the fields that change, so each result is merged into the answer
 * before the next event is applied.
 */
const grown = (...events: AgentEvent[]) =>
  events.reduce((answer, event) => ({ ...answer, ...applyAgentEvent(answer, event) }), EMPTY)
/**
 * The events share the id `t` by default, so a later state updates the same tool part instead of
 * adding another.
 */
const tool = (name: string, state: 'running' | 'done' | 'error', id = 't') =>
  ({ type: 'tool', id, name, state }) as const

test('builds a response from texts, tool calls and images', () => {
  const status = (text: string) => ({ type: 'status', text }) as const
  const words = (delta: string) => ({ type: 'text', delta }) as const
  // A new status replaces the previous one. Once there is text, the status disappears and later
  // ones are ignored.
  expect(grown(status('Starting'), status('Asking')).parts).toEqual([{ kind: 'status', text: 'Asking' }])
  expect(grown(status('Asking'), words('Hel'), words('lo'), status('Late')).parts).toEqual([
    { kind: 'text', text: 'Hello' },
  ])
  // A finished image tool leaves two parts: the call itself and an image that is ready to be
  // placed. After an error, only the call remains.
  const ready = grown(tool('generate_image', 'running'), tool('generate_image', 'done'))
  expect(ready.parts).toMatchObject([
    { kind: 'tool', state: 'done' },
    { kind: 'image', state: 'ready' },
  ])
  expect(grown(tool('generate_image', 'running'), tool('generate_image', 'error')).parts).toHaveLength(1)
  const placed = markImagePlaced(ready.parts, { hash: 'h', width: 200, height: 100 })
  expect(placed[1]).toMatchObject({ state: 'placed', aspect: 2, hash: 'h' })
  // The image is already on the canvas, so a late error of the same call must not remove its part.
  const failed = { ...ready, parts: placed }
  expect({ ...failed, ...applyAgentEvent(failed, tool('generate_image', 'error')) }.parts).toHaveLength(2)
})

test('describes a post among a message’s layers by its format', async () => {
  const { ed, agents } = await createScriptedAgents()
  // Creates two equal frames on the page `0:1`. Only the first one gets post data, so only that
  // one may report a format.
  const [post, plain] = ['a', 'b'].map((position) => {
    const id = ed.engine.newGuid()
    ed.engine.applyChanges(
      {
        type: 'NODE_CHANGES',
        sessionID: 0,
        nodeChanges: [{ guid: id, phase: 'CREATED', type: 'FRAME', parentIndex: { guid: '0:1', position } }],
      },
      'user',
    )
    return id
  })
  writePost(ed, post!, createPostData('instagram.post'))
  expect(agents.contextItemsOf([post!, plain!]).map(({ format }) => format)).toEqual([
    'Instagram post',
    undefined,
  ])
})

test('marks what was running when the file was closed as stopped, without undo', () => {
  const parts = [
    { kind: 'text', text: 'Half' },
    { kind: 'tool', id: 't', name: 'x', state: 'running' },
  ] as const
  // The second message had already ended, but it must lose its changes too, because the undo data
  // doesn't survive closing the file.
  const changes = { count: 3, state: 'applied' } as const
  const chat: AgentChat = {
    id: 'c',
    title: '',
    updatedAt: 1,
    providerId: 'p',
    messages: [
      { ...EMPTY, parts: [...parts] },
      { ...EMPTY, state: 'done', changes },
    ],
  }
  const { messages } = restoreStoredChat(chat)
  expect(messages[0]).toMatchObject({ state: 'stopped', parts: [{ text: 'Half' }, { state: 'error' }] })
  expect(messages[1]).not.toHaveProperty('changes')
  // The status is rewritten only if the last message was still running. The slice therefore drops
  // the finished message, after which “Before” gives way to the text of the interrupted answer.
  expect(restoreStoredChat({ ...chat, status: 'Before', messages: chat.messages.slice(0, 1) }).status).toBe(
    'Half',
  )
})

// ---------------------------------------------------------------- whole responses, with a scripted agent

test('undoes and redoes a response’s changes without touching those of the user', async () => {
  const { ed, agents, ask } = await createScriptedAgents()
  const ids: string[] = []
  const answer = await ask('Please make three screens.', async (call, say) => {
    for (const name of ['One', 'Two', 'Three']) {
      ids.push(await createFrameByCall(call, name))
      // The user edits the first frame between the agent's calls, so steps of both are interleaved
      // in the history. This is also the one layer that counts as overwritten.
      if (name !== 'Three') ed.setProps([ids[0]!], { opacity: name === 'One' ? 0.5 : 0.7 }, `By hand ${name}`)
    }
    say({ type: 'text', delta: 'Done.' })
  })
  expect(answer).toMatchObject({ state: 'done', changes: { count: 3, state: 'applied', overwritten: 1 } })
  // The user's own last edit is on top of the undo history, although the agent created “Three”
  // after it.
  expect(ed.engine.undoState().undoLabel).toBe('By hand Two')
  const there = () => ed.engine.readNodes(ids, { fields: ['name'] }).map(({ name }) => name)
  agents.undoTurn(answer.turnId!)
  // The user has changed this layer since, so it stays.
  expect(there()).toEqual(['One'])
  expect((agents.currentChat()!.messages.at(-1) as AnswerMessage).changes?.state).toBe('undone')
  agents.applyTurn(answer.turnId!)
  expect(there()).toEqual(['One', 'Two', 'Three'])
  // An ordinary undo must not take away the frames that `applyTurn` has just brought back.
  ed.engine.undo()
  expect(there()).toEqual(['One', 'Two', 'Three'])
  expect(agents.currentChat()).toMatchObject({ title: 'Make three screens', status: 'Done.' })
})

test('writes nothing for a response that has ended or a call that was cancelled', async () => {
  const { ed, agents, ask } = await createScriptedAgents()
  // This script does nothing, so the response has ended by the time its id is used below.
  const { turnId } = await ask('Hi', async () => {})
  const call = { reqId: 9, client: 'Claude', name: 'create_nodes', args: { nodes: [{ type: 'FRAME' }] } }
  expect(await agents.runToolCall({ ...call, turnId: turnId! })).toMatchObject({ isError: true })
  expect(await agents.runToolCall({ ...call, turnId: null }, AbortSignal.abort())).toMatchObject({
    isError: true,
  })
  // A busy page receives the call and its cancellation one right after the other.
  const ended = new AbortController()
  // The call has no `at`, so it counts as late and waits for a task before its tool runs. This
  // abort was queued earlier and takes effect first.
  void nextTask().then(() => ended.abort())
  expect(await agents.runToolCall({ ...call, turnId: null }, ended.signal)).toMatchObject({ isError: true })
  expect(ed.engine.readNode('0:1', { childIds: true })?.childIds).toEqual([])
  expect(agents.get().running).toEqual({})
})

test('ends a rejected response with the reason, and tells the next agent what was said', async () => {
  const { agents, asked, ask, refuse } = await createScriptedAgents()
  await ask('First', async (_, say) => {
    say({ type: 'session', resume: 's1', model: 'claude-sonnet-9' })
    say({ type: 'text', delta: 'Yes' })
  })
  // The agent reported the full name of the model behind “sonnet”. It is kept for the provider,
  // while the next request still asks for “sonnet”.
  expect(agents.get().resolved).toMatchObject({ 'claude-code': { sonnet: 'claude-sonnet-9' } })
  await ask('Second', async () => {})
  // The history holds what came before the new message, so “Second” isn't part of it.
  expect(asked[1]).toMatchObject({
    resume: 's1',
    model: 'sonnet',
    history: [
      { role: 'user', text: 'First' },
      { role: 'assistant', text: 'Yes' },
    ],
  })
  refuse('The agents’ server isn’t running')
  // The rejected message still gets an answer in the chat, which carries the reason.
  await agents.send('Third')
  expect(agents.currentChat()!.messages.at(-1)).toMatchObject({
    state: 'error',
    error: 'The agents’ server isn’t running',
  })
})

test('restarts a conversation that the agent has forgotten, with all earlier messages', async () => {
  const { agents, asked, ask } = await createScriptedAgents()
  await ask('First', async (_, say) => say({ type: 'session', resume: 's1' }))
  const lost = await ask('Second', async (_, say) => say({ type: 'error', message: 'No such conversation' }))
  expect(lost.state).toBe('error')
  await ask('Third', async (_, say) => say({ type: 'session', resume: 's2' }))
  // The error makes the chat drop `s1`, so the third request starts a new conversation. It has to
  // carry the earlier messages, since the agent no longer knows them.
  expect(asked.map(({ resume }) => resume)).toEqual([undefined, 's1', undefined])
  expect(asked[2]!.history.map(({ text }) => text)).toEqual(['First', 'Second'])
  await agents.send('Fourth')
  expect(asked[3]!.resume).toBe('s2')
})

test('stops the agent of a deleted chat', async () => {
  const { ed, agents, ask } = await createScriptedAgents()
  // Replaced once the script is waiting. Calling it then lets the script go on.
  let release = () => {}
  const answer = ask('Work on', async (call) => {
    await new Promise<void>((go) => {
      release = go
    })
    await createFrameByCall(call, 'Late')
  }).catch(() => {})
  // Gives the script time to reach its promise. Released too early, it would wait forever.
  await new Promise((done) => setTimeout(done, 20))
  // Not awaited yet, so that the script makes its call while the chat is being deleted.
  const deleted = agents.deleteChat(agents.currentChat()!.id)
  release()
  await Promise.all([deleted, answer])
  expect(agents.get()).toMatchObject({ chats: [], running: {} })
  expect(ed.backgroundWork.size).toBe(1)
  // The callback must report that no work is left, although the agent was interrupted.
  expect([...ed.backgroundWork][0]!()).toBe(false)
})

test('removes a question that has expired', async () => {
  const { agents, question } = await createScriptedAgents()
  // Faked only after the setup, which runs with real timers.
  vi.useFakeTimers()
  try {
    question({ reqId: 1, chatId: 'c', turnId: 't', tool: 'run_plugin', confirm: { action: '', target: '' } })
    // Tests both sides of the limit: the question is still there 1 ms before it and gone exactly
    // at it.
    vi.advanceTimersByTime(QUESTION_PATIENCE_MS - 1)
    expect(agents.get().consents).toHaveLength(1)
    vi.advanceTimersByTime(1)
    expect(agents.get().consents).toEqual([])
  } finally {
    // Restores the timers even if an expectation fails, because later tests need real ones.
    vi.useRealTimers()
  }
})

test('selects an agent’s layers at the end of its response, unless the user has moved on', async () => {
  const { ed, ask } = await createScriptedAgents()
  let id = ''
  const select: AgentScript = async (call) => {
    id = await createFrameByCall(call, 'Chosen')
    await call('set_selection', { nodeIds: [id] })
    // The request is only noted during the response. The selection changes when the response ends.
    expect(ed.selection).not.toContain(id)
  }
  await ask('Select it', select)
  expect(ed.selection).toEqual([id])
  await ask('Select another', async (call, say) => {
    await select(call, say)
    // Stands for the user clearing the selection. The response started with one selected layer and
    // ends with none, so the agent's request is dropped.
    ed.engine.setSelection([])
  })
  expect(ed.selection).toEqual([])
})
