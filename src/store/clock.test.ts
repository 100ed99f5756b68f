/*
 * Checks that the timestamps of `HlcClock` keep rising as strings while the test sets the system
 * time by hand, and that `SerialQueue` goes on after a rejected task.
 */
import { expect, test } from 'vitest'
import { formatHlc, HlcClock } from './clock.ts'
import { SerialQueue } from './serial-queue.ts'

test('timestamps increase even if the system clock stops, goes back or the counter overflows', () => {
  let ms = 1_700_000_000_000
  const clock = new HlcClock(1295, { now: () => ms })
  // The first 46,656 stamps (36 ** 3) use up the counters 0 to 46,655 of one millisecond, so the
  // last one moves on to `ms + 1`.
  const stamps = Array.from({ length: 46_657 }, () => clock.now())
  expect(stamps[0]).toBe(formatHlc(ms, 0, 1295))
  expect(stamps.at(-1)).toBe(formatHlc(ms + 1, 0, 1295))
  ms -= 5000
  stamps.push(clock.now())
  clock.observe(formatHlc(ms + 90_000, 7, 2))
  clock.observe('no stamp at all!')
  stamps.push(clock.now())
  expect(stamps.at(-1)).toBe(formatHlc(ms + 90_000, 8, 1295))
  expect(stamps.every((stamp, i) => i === 0 || stamp > stamps[i - 1]!)).toBe(true)
})

test('a queue continues after a failed task, and becomes idle', async () => {
  const queue = new SerialQueue()
  const order: number[] = []
  const first = queue.run(async () => {
    await new Promise((resolve) => setTimeout(resolve, 5))
    order.push(1)
    throw new Error('no')
  })
  const second = queue.run(async () => {
    await new Promise((resolve) => setTimeout(resolve, 5))
    order.push(2)
  })
  await expect(first).rejects.toThrow('no')
  // The second task is still waiting for its timer here.
  expect(queue.busy).toBe(true)
  await second
  await queue.idle()
  expect([order, queue.busy]).toEqual([[1, 2], false])
})
