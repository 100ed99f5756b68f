import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Db } from '../engines/db.ts'
import { Replay } from './replay.ts'
import type { Session } from './session.ts'

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

it('sends those away who don’t read what they missed, once others wait for the room they take', async () => {
  const frame = { seq: 1, size: 4 * 1024 * 1024, bytes: { length: 4 * 1024 * 1024 } }
  const replay = new Replay({ all: async () => [frame] } as unknown as Db)
  const ended: string[] = []
  const join = (name: string, reads: boolean) => {
    const hangUp: (() => void)[] = []
    const session = {
      ended: false,
      sendFrame: () => {},
      drained: () => (reads ? Promise.resolve() : new Promise<void>((done) => hangUp.push(done))),
      socket: { terminate: () => hangUp.forEach((done) => done()) },
      room: {
        end: () => {
          session.ended = true
          ended.push(name)
        },
      },
    }
    return replay.sendPage(session as unknown as Session)
  }
  for (let i = 0; i < 65; i++) void join(`lazy ${i}`, false)
  await vi.advanceTimersByTimeAsync(0)
  const served = join('ada', true).then(() => 'served')
  await vi.advanceTimersByTimeAsync(9000)
  expect(ended).toEqual([])
  await vi.advanceTimersByTimeAsync(1100)
  expect(await served).toBe('served')
  expect(ended).toEqual(['lazy 0'])
})
