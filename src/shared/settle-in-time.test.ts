/*
 * Runs `settleUntilStalled` on a fake clock, with a stall limit of 100 ms, and compares both the
 * values and the exact time that passed.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { settleUntilStalled } from './settle-in-time.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const after = (ms: number, value: string) => new Promise<string>((done) => setTimeout(() => done(value), ms))
const never = () => new Promise<string>(() => {})

test.each([
  [
    'waits only once for several promises that never settle',
    () => [never(), after(0, 'a'), never()],
    100,
    [null, 'a', null],
  ],
  ['continues while results arrive', () => [after(90, 'a'), after(180, 'b'), never()], 280, ['a', 'b', null]],
  [
    'ends when the last promise settles',
    () => [after(30, 'a'), Promise.reject(new Error('lost'))],
    30,
    ['a', null],
  ],
  ['returns an empty list at once', () => [], 0, []],
])('%s', async (_, ask, ms, expected) => {
  // Fake timers replace `Date` too, so the difference is exact. With results at 90 and 180 ms, the
  // end comes at 180 + 100 = 280.
  const begun = Date.now()
  const waiting = settleUntilStalled(ask(), 100)
  // Runs leftover timers as well: a stall timer not cleared after the last result would push the
  // measured time past 30.
  await vi.runAllTimersAsync()
  const found = await waiting.then((found) => [found, Date.now() - begun])
  expect(found).toEqual([expected, ms])
})
