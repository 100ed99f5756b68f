/*
 * Checks that background work waits for a visible tab. `show` sets the visibility of a substitute
 * `document` and fires the event that announces it, while fake timers let a minute pass at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { whenPageVisible } from '../../session/scheduling.ts'
import { createIdleWaiter } from './idle-steps.ts'

let page: EventTarget & { visibilityState: string }
beforeEach(() => {
  vi.useFakeTimers()
  page = Object.assign(new EventTarget(), { visibilityState: 'hidden' })
  vi.stubGlobal('document', page)
  const window = new EventTarget()
  vi.stubGlobal('addEventListener', window.addEventListener.bind(window))
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const show = (visibilityState: string) => {
  page.visibilityState = visibilityState
  page.dispatchEvent(new Event('visibilitychange'))
}

test('starts nothing in a hidden tab until the user switches to it', () => {
  const run = vi.fn()
  whenPageVisible(run, new AbortController().signal)
  expect(run).not.toHaveBeenCalled()
  // Becoming visible a second time must not run the callback again.
  show('visible')
  show('hidden')
  show('visible')
  expect(run).toHaveBeenCalledTimes(1)
})

test('background work pauses while the tab is hidden, and ends when its time is used up', async () => {
  const ended = new AbortController()
  const moment = createIdleWaiter(() => false, 100, ended)
  let pieces = 0
  // The loop has no exit of its own: it ends when `moment` rejects, and the catch lets `work` be
  // awaited normally.
  const work = (async () => {
    for (; ; pieces++) {
      await moment()
      // Each piece uses 10 ms of the 100 allowed, so about ten are expected, and the bounds below
      // leave some room.
      vi.advanceTimersByTime(10)
    }
  })().catch(() => {})
  await vi.advanceTimersByTimeAsync(5000)
  expect(pieces).toBe(0)
  show('visible')
  await vi.advanceTimersByTimeAsync(60_000)
  await work
  expect(pieces).toBeGreaterThan(5)
  expect(pieces).toBeLessThan(20)
  expect(ended.signal.aborted).toBe(true)
})
