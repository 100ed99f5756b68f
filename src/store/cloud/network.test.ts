/*
 * Drives `watchNetwork` through faked addresses and a faked clock, collecting what it reports at
 * each 3-second check.
 */
import { type NetworkInterfaceInfo, networkInterfaces } from 'node:os'
import { expect, test, vi } from 'vitest'
import { noteUsedAddress, watchNetwork } from './network.ts'

vi.mock('node:os', () => ({ networkInterfaces: vi.fn() }))

test('connections count as lost only if the network address that they used is gone', () => {
  vi.useFakeTimers()
  const told: boolean[] = []
  const now = (...addresses: string[]) => {
    vi.mocked(networkInterfaces).mockReturnValue({
      all: addresses.map((address) => ({ address, internal: false }) as NetworkInterfaceInfo),
    })
    vi.advanceTimersByTime(3000)
    return told.splice(0)
  }
  now('10.0.0.7')
  const end = watchNetwork((isLost) => told.push(isLost))
  try {
    noteUsedAddress('10.0.0.7')
    expect(now('10.0.0.7', '172.18.0.1')).toEqual([false])
    expect(now('10.0.0.7')).toEqual([])
    expect(now('192.168.1.4')).toEqual([true])
    // Moves the clock without firing timers, so the next check finds 63 s since the last one, over
    // the limit of 23 s, and reports a loss though no address changed.
    vi.setSystemTime(Date.now() + 60_000)
    expect(now('192.168.1.4')).toEqual([true])
  } finally {
    end()
    vi.useRealTimers()
  }
})
