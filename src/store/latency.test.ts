import { expect, test, vi } from 'vitest'
import { withFakeLatency } from './latency.ts'

test.each([
  ['250.9', 250],
  [60_000, 10_000],
  ['-5', 0],
  ['soon', 0],
  [undefined, 0],
])('a setting of %s slows requests by %d ms', async (setting, delay) => {
  vi.useFakeTimers()
  const request = vi.fn(async () => new Response())
  const slowed = withFakeLatency(request, setting)
  void slowed('x')
  await vi.advanceTimersByTimeAsync(Math.max(0, delay - 1))
  expect(request).toHaveBeenCalledTimes(delay > 0 ? 0 : 1)
  await vi.advanceTimersByTimeAsync(1)
  expect(request).toHaveBeenCalledWith('x')
  vi.useRealTimers()
})
