/*
 * Checks when a `WorkerClient` ends its worker and how it settles requests, with a fake worker and
 * a fake clock in place of a thread and real waiting. `lineOf` gives a test its client and the
 * list of workers started so far. The tests play the worker's side through `answer` and `onerror`,
 * then look at the promises and at `ended`. Request ids start at 1 in a new client, so the tests
 * can name them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { WorkerClient } from './worker-line.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

class FakeWorker {
  heard: { reqId: number; cancel?: true }[] = []
  ended = false
  onmessage: (event: { data: object }) => void = () => {}
  onerror: (event: { message: string }) => void = () => {}
  postMessage(message: never) {
    this.heard.push(message)
  }
  terminate() {
    this.ended = true
  }
  answer(reqId: number, reply: object) {
    this.onmessage({ data: { reqId, ...reply } })
  }
}

function lineOf() {
  const workers: FakeWorker[] = []
  const line = new WorkerClient<string, string>(() => {
    workers.push(new FakeWorker())
    return workers.at(-1) as unknown as Worker
  })
  return { line, workers }
}

test('the worker ends 30 s after its last response, and the next request starts a new one', async () => {
  const { line, workers } = lineOf()
  const [a, b] = [line.ask('a'), line.ask('b')]
  workers[0]!.answer(1, { ok: true, output: 'A' })
  // Request 2 is still pending, so no idle timer has been set and even 60 s don't end the worker.
  await vi.advanceTimersByTimeAsync(60_000)
  expect([await a, workers[0]!.ended]).toEqual(['A', false])
  workers[0]!.answer(2, { ok: false })
  await expect(b).rejects.toThrow('The model failed.')
  // The 30 s count from the failed reply: a failure is a response too. The worker still runs after
  // 29 s.
  await vi.advanceTimersByTimeAsync(29_000)
  expect(workers[0]!.ended).toBe(false)
  await vi.advanceTimersByTimeAsync(1000)
  expect(workers[0]!.ended).toBe(true)
  void line.ask('c')
  expect(workers).toHaveLength(2)
})

test('after a change of its files, the worker ends as soon as it has responded', async () => {
  const { line, workers } = lineOf()
  const asked = line.ask('a')
  line.restartAfterRequests()
  expect(workers[0]!.ended).toBe(false)
  workers[0]!.answer(1, { ok: true, output: 'A' })
  expect([await asked, workers[0]!.ended]).toEqual(['A', true])
})

test('if the worker crashes, all pending requests fail', async () => {
  const { line, workers } = lineOf()
  const asked = [line.ask('a'), line.ask('b')]
  // An empty message makes the client use its own text.
  workers[0]!.onerror({ message: '' })
  for (const each of asked) await expect(each).rejects.toThrow("The model's worker failed.")
})

test('cancelling rejects the request immediately, and ends the worker if no other request is pending', async () => {
  const { line, workers } = lineOf()
  const [first, second] = [new AbortController(), new AbortController()]
  const [a, b] = [line.ask('a', { signal: first.signal }), line.ask('b', { signal: second.signal })]
  first.abort(new Error('Cancelled.'))
  await expect(a).rejects.toThrow('Cancelled.')
  // Request 2 is pending, so request 1 is cancelled by a message. The second abort leaves nothing
  // pending and terminates the worker instead.
  expect([workers[0]!.heard.at(-1), workers[0]!.ended]).toEqual([{ reqId: 1, cancel: true }, false])
  second.abort(new Error('Cancelled.'))
  await expect(b).rejects.toThrow('Cancelled.')
  expect(workers[0]!.ended).toBe(true)
})
