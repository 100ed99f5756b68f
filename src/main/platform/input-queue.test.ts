import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { InputQueue } from './input-queue.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Opens two pages, and records in which order input is handled. A capital letter marks input that is meant for the page
 * that is opening.
 */
function play(turns: InputQueue, first: Promise<unknown>, second: Promise<unknown> = Promise.resolve()) {
  const done: string[] = []
  const note = (name: string) => turns.enqueue(() => done.push(name), name !== name.toLowerCase())
  note('a')
  turns.holdInputForPage(first)
  note('B')
  turns.holdInputForPage(second)
  note('C')
  note('d')
  return done
}

test('input waits until the last page has opened, and is discarded if it was meant for a page that fails to open', async () => {
  let come = () => {}
  const done = play(new InputQueue(), new Promise<void>((resolve) => (come = resolve)))
  await vi.advanceTimersByTimeAsync(100)
  expect(done).toEqual(['a'])
  come()
  await vi.advanceTimersByTimeAsync(0)
  expect(done).toEqual(['a', 'B', 'C', 'd'])

  const failed = play(new InputQueue(), Promise.reject(new Error('no room on the disk')))
  await vi.advanceTimersByTimeAsync(0)
  expect(failed).toEqual(['a', 'd'])

  const hung = play(new InputQueue(), new Promise(() => {}))
  await vi.advanceTimersByTimeAsync(10_000)
  expect(hung).toEqual(['a', 'd'])
})
