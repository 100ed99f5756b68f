/*
 * Runs single questions, chat turns, the stream reader and the model list against simulated
 * servers. Most tests pass in a fake `ask` that hands out prepared responses and keeps the parsed
 * request bodies, so they can check both what is sent and what is made of the answers. The tests
 * of the stream reader hand it a body directly, and the last test opens a real socket, because it
 * needs status lines that a prepared `Response` can't have.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import type { AgentEvent } from '../../../shared/agents/turns.ts'
import { listModels } from './models.ts'
import { runServerOneShot } from './one-shot.ts'
import type { SendRequest } from './request.ts'
import { readChatResponse } from './stream.ts'
import { runServerTurn } from './turn.ts'

/**
 * Builds an event stream with one "data:" line per chunk. The closing "[DONE]" isn't JSON, so the
 * reader has to skip it.
 */
const lines = (...chunks: object[]) =>
  new Response(chunks.map((chunk) => `data: ${JSON.stringify(chunk)}\n\n`).join('') + 'data: [DONE]\n')
const says = (content: string, more: object = {}) => ({ choices: [{ delta: { content } }], ...more })
const calls = (...tool_calls: object[]) => ({ choices: [{ delta: { tool_calls } }] })
const call = (index: number, id: string | undefined, name: string, args: string) => ({
  index,
  ...(id && { id }),
  function: { name, arguments: args },
})

/** Simulates a server that returns the given responses in order, and records the requests. */
function server(...answers: (() => Response)[]) {
  // The request is recorded before its answer is chosen, so the first request gets answer 0. When
  // the answers are used up, the last one is repeated: with three answers, the fourth request gets
  // index min(4, 3) - 1 = 2.
  const asked: Record<string, any>[] = []
  const ask: SendRequest = async (_address, { body } = {}) => {
    asked.push(JSON.parse(body!))
    return answers[Math.min(asked.length, answers.length) - 1]!()
  }
  return { asked, ask }
}
const question = (ask: SendRequest, more: object = {}) => ({
  baseUrl: 'http://one/v1/',
  apiKey: 'sk-secret',
  model: 'm',
  system: 's',
  prompt: 'p',
  ask,
  signal: new AbortController().signal,
  onDelta: () => {},
  ...more,
})

test('sends a refused question again without schema and images, and remembers that', async () => {
  const schema = { type: 'object' }
  const images = [{ data: 'AAAA' }]
  // The 400 costs the request its schema and the 500 its images; the third attempt succeeds.
  const { asked, ask } = server(
    () => new Response('{"error":"response_format is not supported"}', { status: 400 }),
    () => new Response('Unsupported content part type', { status: 500 }),
    () => lines(says('{"a":1}', { model: 'm1' }), { usage: { prompt_tokens: 7, completion_tokens: 2 } }),
  )
  const answer = await runServerOneShot(question(ask, { schema, images }))
  expect(answer).toEqual({ text: '{"a":1}', model: 'm1', usage: { input: 7, output: 2 } })
  // The same question again must need a single request, already in the reduced form. That makes
  // four requests in total, of which the last two look the same.
  await runServerOneShot(question(ask, { schema, images }))
  // Message 1 is the user's. Its content is a list of parts while images are sent, and a plain
  // string without them.
  expect(
    asked.map(({ response_format: format, messages }) => [format.type, typeof messages[1].content]),
  ).toEqual([
    ...[
      ['json_schema', 'object'],
      ['json_object', 'object'],
    ],
    ...[
      ['json_object', 'string'],
      ['json_object', 'string'],
    ],
  ])
})

// The rows whose server repeats the key expect "…" in its place, both in a failed response and in
// an error inside a stream that began with status 200.
test.each([
  [() => new Response('Wrong key: sk-secret', { status: 401 }), 'signed-out', '401 : Wrong key: …'],
  [() => new Response('', { status: 503 }), 'network', '503 '],
  [() => new Response('nobody', { status: 404 }), 'refused', '404 : nobody'],
  [() => lines({ error: { message: 'unknown model sk-secret' } }), 'no-model', 'unknown model …'],
  [() => lines({ choices: [{ delta: { refusal: 'No.' } }] }), 'refused', 'No.'],
  [
    () => {
      // The fake `ask` is async, so this becomes a rejected promise, like a failed connection. The
      // expected message names the address without its trailing slash.
      throw new Error('connect ECONNREFUSED')
    },
    'network',
    'http://one/v1: connect ECONNREFUSED',
  ],
])('reports a failure with the right code and message (%#)', async (answer, code, message) => {
  await expect(runServerOneShot(question(server(answer).ask))).rejects.toMatchObject({ code, message })
})

test('joins tool calls that arrive in pieces, in any order and with equal indices', async () => {
  const read = (...chunks: object[]) => readChatResponse(lines(...chunks).body!, () => {})
  // Index 1 arrives before index 0, and the result is sorted by index. The call without an id gets
  // "call_0" from its index, and the third piece has only an index, which is enough to append
  // ":1}" to the arguments of "b".
  const pieces = await read(
    calls(call(1, 'b', 'two', '{"x"')),
    calls(call(0, undefined, 'one', '')),
    calls(call(1, undefined, '', ':1}')),
  )
  expect(pieces.toolCalls).toEqual([
    { id: 'call_0', name: 'one', arguments: '' },
    { id: 'b', name: 'two', arguments: '{"x":1}' },
  ])
  // Both calls claim index 0, but the second has another id, so it must not be merged into the
  // first.
  const same = await read(calls(call(0, 'a', 'one', '{}')), calls(call(0, 'b', 'two', '{}')))
  expect(same.toolCalls.map(({ id, name }) => [id, name])).toEqual([
    ['a', 'one'],
    ['b', 'two'],
  ])
  // Text that has already arrived doesn't save a response that was cut off or that reports an
  // error later.
  await expect(read(says('half'), { choices: [{ finish_reason: 'length' }] })).rejects.toThrow('too small')
  await expect(read(says('half'), { error: { message: 'Out of memory' } })).rejects.toThrow('Out of memory')
})

test('reports an error if a response breaks off', async () => {
  const body = new ReadableStream({
    // Fails at the first read. The reader replaces the message "aborted" with one for users.
    pull: (stream) => stream.error(new Error('aborted')),
  })
  await expect(readChatResponse(body, () => {})).rejects.toThrow('The connection broke off')
})

test('a chat’s model can call tools until it responds, and the earlier prompt never changes', async () => {
  // The second call's arguments are cut off and can't be parsed. It must be reported as an error
  // without reaching `runTool`, while the first call still runs.
  const { asked, ask } = server(
    () =>
      lines(calls(call(0, 'a', 'look', '{"deep":true}'), call(1, 'b', 'look', '{"deep')), {
        usage: { prompt_tokens: 5 },
      }),
    () => lines(says('Do'), says('ne'), { usage: { prompt_tokens: 9, completion_tokens: 1 } }),
  )
  const events: AgentEvent[] = []
  const ran: object[] = []
  const request = {
    chatId: 'c',
    providerId: 'ollama',
    prompt: 'Hello',
    history: [],
    attachments: [],
    skills: [],
    context: { fileName: 'F', pageName: 'P', selection: [] },
    connectors: [],
  }
  const turn = {
    baseUrl: 'http://two/v1',
    model: 'm',
    request,
    ask,
    signal: new AbortController().signal,
    tools: [{ name: 'look', description: 'Looks', inputSchema: { type: 'object' } }],
    async runTool(_: string, args: object) {
      ran.push(args)
      return { content: [{ type: 'text' as const, text: 'Seen\nmore' }] }
    },
    emit: (event: AgentEvent) => void events.push(event),
  }
  await runServerTurn(turn)
  expect(ran).toEqual([{ deep: true }])
  // Each tool call emits two events, one before and one after it. The two texts come from the
  // second response, and the usage follows once, at the end of the turn.
  expect(events.map((event) => ('state' in event ? event.state : event.type))).toEqual([
    ...['running', 'done', 'running', 'error', 'text', 'text', 'usage'],
  ])
  // The sum of both rounds: 5 + 9 tokens read, 0 + 1 written.
  expect(events.at(-1)).toEqual({ type: 'usage', usage: { input: 14, output: 1 } })
  const [first, second] = asked
  expect(second!.tools).toEqual(first!.tools)
  // With an empty history, the first request has just the system and the user message. The second
  // must begin with the same two, so that the server can reuse what it has processed.
  expect(second!.messages.slice(0, 2)).toEqual(first!.messages)
  expect(second!.messages.at(-1).content).toContain('Nothing was done')

  // The first page has status 200 but no "data:" line, so it fails in the stream reader. The 502
  // keeps no text, because HTML is left out of the message.
  const answers: [() => Response, string][] = [
    [() => new Response('<html>Sign in to the Wi-Fi</html>'), 'The server’s answer couldn’t be read.'],
    [() => new Response('<h1>Down</h1>', { status: 502 }), '502 '],
    [() => new Response('{"error":{"message":"Slower, please"}}', { status: 429 }), '429 : Slower, please'],
    [() => new Response('{"error":"no such model"}', { status: 404 }), '404 : no such model'],
  ]
  // An `Error` instead of a string makes `toThrow` compare the whole message, not a part of it.
  for (const [answer, message] of answers)
    await expect(runServerTurn({ ...turn, ask: server(answer).ask })).rejects.toThrow(new Error(message))

  // This model asks for a tool even in round 2, where it is offered none. The turn then ends with
  // an error after three requests.
  const endless = server(() => lines(calls(call(0, 'a', 'look', '{}'))))
  // Emptied in place, because `emit` keeps adding to this same array.
  events.length = 0
  await runServerTurn({ ...turn, ask: endless.ask, maxRounds: 2 })
  expect(endless.asked.map(({ tools }) => tools !== undefined)).toEqual([true, true, false])
  // The server repeats the id "a" in each round; the steps become "a", "a.1" and "a.2".
  const steps = new Set(events.flatMap((event) => (event.type === 'tool' ? event.id : [])))
  expect(steps.size).toBe(3)
  expect(events.at(-1)).toMatchObject({ type: 'error' })
})

// `Response` throws for a 205 with a body and for 999, which is above its range. Such an error
// must reach the caller as a rejection.
test.each(['205 Odd', '302 Odd', '999 Odd', '200 O\u0001K'])(
  'handles a server that responds with %j',
  async (status) => {
    const server = createServer((request) => {
      // Writes to the socket directly, so that the status line goes out exactly as given.
      request.socket.end(`HTTP/1.1 ${status}\r\nContent-Length: 2\r\n\r\nhi`)
    })
    // Port 0 lets the system pick a free port, which is known once the server is listening.
    server.listen(0, '127.0.0.1')
    await once(server, 'listening')
    const { port } = server.address() as AddressInfo
    await expect(listModels(`http://127.0.0.1:${port}/v1`)).rejects.toThrow()
    server.close()
  },
)
