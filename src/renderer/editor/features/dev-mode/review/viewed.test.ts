/*
 * Checks the hourly limit on view reports with a stubbed `localStorage` and explicit times, so no
 * real clock is involved.
 */
import { expect, test, vi } from 'vitest'
import { reportDevModeViewOncePerHour } from './viewed.ts'

test('reports each file at most once per hour', () => {
  const storage = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, value: string) => void storage.set(key, value),
  })
  const viewed = vi.fn(async () => {})
  const look = (file: string, minutes: number) =>
    reportDevModeViewOncePerHour(file, { viewed }, minutes * 60_000)
  // For 'a', minute 59 is too early and minute 60 is exactly one hour, which is enough. 'b' has
  // its own time.
  expect([look('a', 0), look('a', 59), look('b', 59), look('a', 60)]).toEqual([true, false, true, true])
  expect(viewed).toHaveBeenCalledTimes(3)
  vi.unstubAllGlobals()
})
