/*
 * Shows notices through `notice.show` on a fake clock, with a mock answering the calls into the
 * plugin. The tests move the clock or press the button, then read the current toast and the
 * recorded calls. Toasts outlive a test, so each test ends by dismissing them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { currentToast, dismissToast } from '../../../design/overlay/toasts.ts'
import { createNoticeOps } from './notices.ts'

beforeEach(() => vi.useFakeTimers())
afterEach(() => {
  for (let toast = currentToast(); toast; toast = currentToast()) dismissToast(toast.id)
  vi.useRealTimers()
})

function notices(answer = '') {
  const enter = vi.fn(async (_name: string, ..._args: unknown[]) => answer)
  const { ops } = createNoticeOps({ queueVmCall: enter })
  return { enter, show: ops['notice.show'] as unknown as (message: string, asked: object) => number }
}

// A timeout of 50 is raised to 100, and only durations above 3000 get an `onDismiss`. An infinite
// notice gets no timer, so no `__noticeGone` follows.
test.each([
  [{ timeout: 50 }, 100, false],
  [{}, 3000, false],
  [{ timeout: 5000 }, 5000, true],
  [{ error: true }, Number.POSITIVE_INFINITY, true],
  [{ timeout: 'Infinity' }, Number.POSITIVE_INFINITY, true],
])('%j shows for its time', (asked, duration, closes) => {
  const { enter, show } = notices()
  show('Hi', asked)
  expect([currentToast()?.duration, !!currentToast()?.onDismiss]).toEqual([duration, closes])
  vi.advanceTimersByTime(5000)
  expect(enter.mock.calls).toEqual(Number.isFinite(duration) ? [['__noticeGone', 1, 'timeout']] : [])
})

test('equal notices share a toast until the last one ends', () => {
  const { show } = notices()
  show('Hi', {})
  vi.advanceTimersByTime(2000)
  show('Hi', {})
  expect(currentToast()?.count).toBe(2)
  // At 3500 ms the first notice has ended, but the second, shown at 2000, keeps the toast until
  // 5000.
  vi.advanceTimersByTime(1500)
  expect(currentToast()).not.toBeNull()
  vi.advanceTimersByTime(1500)
  expect(currentToast()).toBeNull()
})

test.each([
  ['keep', true],
  ['', false],
])('a button whose action returns %j', async (answer, stays) => {
  const { show } = notices(answer)
  show('Hi', { button: 'Go' })
  currentToast()?.action?.onAction()
  // Lets the plugin's answer arrive without moving the clock, so the 3000 ms timeout can't be what
  // removes the toast.
  await vi.advanceTimersByTimeAsync(0)
  expect(currentToast() !== null).toBe(stays)
})
