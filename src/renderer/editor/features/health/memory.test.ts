/*
 * Drives the memory monitor with a fake source, and checks that the recovery mode survives a round
 * trip through the URL.
 */
import { expect, test, vi } from 'vitest'
import { HeapMemoryMode, heapModeOf, MemoryMonitor, type MemoryState, urlWithRecoveryMode } from './memory.ts'

test('frees caches once each time memory usage becomes high, and never recovers from running out', () => {
  let percent = 10
  // Stays 0 until `subscribe` calls the listener immediately with the current state, whose limit
  // turns percentages into bytes.
  let limit = 0
  const purge = vi.fn()
  const monitor = new MemoryMonitor({ used: () => (percent * limit) / 100, purge })
  const states: MemoryState[] = []
  monitor.subscribe((state) => {
    limit = state.limit
    states.push(state)
  })
  const read = (next: number) => {
    percent = next
    monitor.checkMemoryUsage()
    const { warning, recovered } = states.at(-1) as MemoryState
    return `${warning}${recovered ? ', recovered' : ''} ${purge.mock.calls.length}`
  }
  // Only a change from normal to high purges: 91 follows 90 without another purge, but the last 90
  // comes after 50.
  expect([50, 90, 91, 50, 90].map(read)).toEqual([
    'none 0',
    'high 1',
    'high 1',
    'none, recovered 1',
    'high 2',
  ])
  const told = states.length
  read(90)
  expect(states.length).toBe(told)
  // Usage was already high, so reaching 100 purges nothing more.
  expect([100, 10].map(read)).toEqual(['out 2', 'out 2'])
})

test('stores the recovery mode in the URL, without changing other parameters', () => {
  const there = urlWithRecoveryMode('http://a/?editor&file=k', true)
  expect(heapModeOf(new URL(there).search)).toBe(HeapMemoryMode.RECOVERY)
  expect(new URL(there).searchParams.get('file')).toBe('k')
  expect(heapModeOf(new URL(urlWithRecoveryMode(there, false)).search)).toBe(HeapMemoryMode.DEFAULT)
})
