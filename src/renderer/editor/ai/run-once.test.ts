import { expect, test, vi } from 'vitest'
import { AiError } from '../../../shared/ai/errors.ts'
import type { AiEvent } from '../../../shared/ai/runs.ts'
import { type AiRunApi, runAiRequest } from './run-once.ts'

type Told = Parameters<Parameters<AiRunApi['onEvent']>[0]>[0]

/**
 * With `refuses`, `run` rejects as if the request couldn't start. Otherwise it resolves without a
 * result, so the answer has to come from events.
 */
function scripted(refuses?: Error) {
  const listeners = new Set<(told: Told) => void>()
  const api = {
    run: vi.fn(async () => {
      if (refuses) throw refuses
    }),
    cancel: vi.fn(),
    onEvent(listener: (told: Told) => void) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
  const say = (...events: AiEvent[]) => {
    // The `runId` must equal the one in `request`, or `runAiRequest` ignores the event.
    for (const event of events) for (const listener of [...listeners]) listener({ runId: 'a', event })
  }
  return { api: api as unknown as AiRunApi & typeof api, say, listeners }
}
const request = { runId: 'a', action: 'rewrite', system: '', prompt: '' } as const
const error: AiEvent = { type: 'error', code: 'timeout', message: '90 s' }
const result: AiEvent = { type: 'result', text: 'Hi', json: { a: 1 } }
const done: AiEvent = { type: 'done' }

test('resolves with the result and its latest token usage', async () => {
  const { api, say, listeners } = scripted()
  const seen: string[] = []
  const answer = runAiRequest(api, request, { onEvent: ({ type }) => seen.push(type) })
  const usage = { output: 0, credits: 1, providerId: 'p' }
  // Usage replaces the previous value instead of adding up: inputs 1 and 2 give 2, not 3.
  for (const input of [1, 2]) say({ type: 'usage', usage: { ...usage, input } })
  say(result, done)
  expect(await answer).toEqual({ text: 'Hi', json: { a: 1 }, usage: { ...usage, input: 2 } })
  expect(seen).toEqual(['usage', 'usage', 'result', 'done'])
  expect(listeners.size).toBe(0)
})

// An error outweighs a result that follows it, `done` without a result is a failure too, and a
// cancelled run rejects even though its result has arrived.
test.each<[AiEvent[], string]>([
  [[error, result, done], 'timeout'],
  [[done], 'bad-output'],
  [[result, { type: 'done', cancelled: true }], 'cancelled'],
])('%j fails as %s', async (events, code) => {
  const { api, say } = scripted()
  const answer = runAiRequest(api, request)
  say(...events)
  await expect(answer).rejects.toMatchObject({ code })
})

test('rejects with the reason if a run can’t start, and doesn’t start an aborted one', async () => {
  const { api } = scripted(new AiError('over-limit', 'Until June'))
  await expect(runAiRequest(api, request)).rejects.toMatchObject({
    code: 'over-limit',
    message: 'Until June',
  })
  const other = scripted()
  await expect(runAiRequest(other.api, request, { signal: AbortSignal.abort() })).rejects.toThrow(
    'Cancelled.',
  )
  expect(other.api.run).not.toHaveBeenCalled()
  const stop = new AbortController()
  const answer = runAiRequest(other.api, request, { signal: stop.signal })
  // Aborting only requests the cancellation. The promise stays pending until the cancelled `done`
  // event below.
  stop.abort()
  expect(other.api.cancel).toHaveBeenCalledWith({ runId: 'a' })
  other.say({ type: 'done', cancelled: true })
  await expect(answer).rejects.toMatchObject({ code: 'cancelled' })
})
