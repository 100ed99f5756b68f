/*
 * Drives the task queue with work that the tests end by hand. `workshop` builds a queue with a
 * fixed clock and adjustable limits, and each run that starts is parked in `work`, where a test
 * can resolve it, reject it or look at its abort signal. A run begins one microtask after its task
 * is marked as running, so tests await `soon` before reaching into `work`.
 */
import { expect, test, vi } from 'vitest'
import type { StudioTask } from '../../../../shared/agents/chats.ts'
import { type TaskOutcome, TaskQueue } from './queue.ts'

const TASK = { chatId: 'c', messageId: 'm', kind: 'agent', route: { providerId: 'a' } } as const

function workshop() {
  // The queue asks for the limits at each check, so a test can change this object in place.
  const limits = { agent: 2, image: 2 }
  const onChange = vi.fn<(task: StudioTask) => void>()
  const queue = new TaskQueue({ limits: () => limits, onChange, now: () => 7 })
  interface Work {
    signal: AbortSignal
    resolve(outcome: TaskOutcome): void
    reject(error: Error): void
  }
  const work = new Map<string, Work>()
  const add = (id: string, more: Partial<StudioTask> = {}) =>
    queue.add(
      { ...TASK, id, title: id.toUpperCase(), ...more },
      (signal) =>
        new Promise((resolve, reject) => {
          // This runs only when the queue calls the task's function, so a missing key proves that
          // the work never began.
          work.set(id, { signal, resolve, reject })
        }),
    )
  const states = () => queue.list().map(({ id, state }) => `${id} ${state}`)
  return { queue, limits, onChange, work, add, states }
}
const soon = () => new Promise((next) => setTimeout(next))

test('runs two tasks at once, and the third when one has ended or the limit is raised', async () => {
  const { queue, limits, work, add, states } = workshop()
  for (const id of ['a', 'b', 'c', 'd']) add(id)
  // Both places for agents are taken, yet the review starts, because reviews aren't limited.
  add('look', { kind: 'review' })
  expect(states()).toEqual(['a running', 'b running', 'c queued', 'd queued', 'look running'])
  await soon()
  work.get('a')!.resolve({ summary: 'Made', nodeIds: ['1:2'] })
  expect(await queue.whenEnded('a')).toMatchObject({
    state: 'done',
    summary: 'Made',
    nodeIds: ['1:2'],
    endedAt: 7,
  })
  await soon()
  expect(queue.get('c')?.state).toBe('running')
  // Raising the limit starts nothing by itself; `d` stays queued until the next call.
  limits.agent = 3
  queue.startReadyTasks()
  expect(queue.get('d')?.state).toBe('running')
  await expect(queue.whenEnded('x')).rejects.toThrow('No task x')
})

test('fails all tasks that directly or indirectly depend on a failed or stopped one', async () => {
  const { queue, work, add } = workshop()
  add('a')
  add('b', { dependsOn: ['a'] })
  add('c', { dependsOn: ['b'] })
  // The returned record is the one from before the queue's first pass, so it says `queued`
  // although the task has already failed.
  expect(add('d', { dependsOn: ['x'] }).state).toBe('queued')
  expect(queue.get('d')?.error).toBe("It depends on a task that doesn't exist (x).")
  await soon()
  work.get('a')!.reject(new Error('No credits'))
  // The error names the direct dependency, B, and not A, where the failure began.
  expect(await queue.whenEnded('c')).toMatchObject({ state: 'failed', error: '“B” failed.' })
  expect(queue.get('a')?.error).toBe('No credits')
  expect([...work.keys()]).toEqual(['a'])
})

test('keeps a stopped task stopped, even if its agent still responds', async () => {
  const { queue, work, add, states, onChange } = workshop()
  add('a')
  add('b')
  // The stop comes before the microtask has passed, so the function of `b` is never called.
  queue.stop('b')
  await soon()
  expect(work.has('b')).toBe(false)
  queue.stopWhere(({ messageId }) => messageId === 'm')
  expect(work.get('a')!.signal.aborted).toBe(true)
  // Neither the late result nor the second stop may cause another notification after this count.
  const told = onChange.mock.calls.length
  work.get('a')!.resolve({ summary: 'Late' })
  queue.stop('a')
  await soon()
  expect(states()).toEqual(['a stopped', 'b stopped'])
  expect(queue.get('a')).not.toHaveProperty('summary')
  expect(onChange).toHaveBeenCalledTimes(told)
  // Details may still change after the end, but the state must stay `stopped`.
  queue.addDetails('a', { prompt: 'Again' })
  expect(queue.get('a')).toMatchObject({ state: 'stopped', prompt: 'Again' })
})

test('marks running tasks as stopped after a restart, and stops waiting at the time limit', async () => {
  const { queue, add } = workshop()
  const old = { ...TASK, title: 'Old' }
  queue.restore([
    { ...old, id: 'ran', state: 'running' },
    { ...old, id: 'did', state: 'done', endedAt: 1 },
  ])
  // The restored task had no end time, so it gets the clock's 7.
  expect(await queue.whenEnded('ran')).toMatchObject({ state: 'stopped', endedAt: 7 })
  add('a')
  // With no time to wait, `a` is returned still running, and the unknown `x` is left out.
  expect((await queue.waitFor(['a', 'x', 'did'], 0)).map(({ state }) => state)).toEqual(['running', 'done'])
  // A signal that is already aborted fires no further event, so the queue must check it directly
  // or this would wait a minute.
  expect(await queue.waitFor(['a'], 60_000, AbortSignal.abort())).toHaveLength(1)
  expect(await queue.waitFor(['did', 'ran'], 60_000)).toHaveLength(2)
})
