/*
 * Fills a replay with fake sessions that never finish reading, and checks on a fake clock who gets
 * served and who is sent away.
 */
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
  const replay = new Replay({ all: async () => [] } as unknown as Db)
  const ended: string[] = []
  const join = (name: string, userId: string, reads = false) => {
    const hangUp: (() => void)[] = []
    const session = {
      ended: false,
      sitter: { userId },
      sendFrame: () => {},
      // A session that doesn't read stays pending until its socket is terminated, so its page is
      // not given back by itself.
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
  const isServed = async (reader: Promise<void>) => {
    let served = false
    void reader.then(() => {
      served = true
    })
    // Advancing by 0 ms lets promises settle without any waiting time passing, so this tells
    // whether the reader was served at once.
    await vi.advanceTimersByTimeAsync(0)
    return served
  }
  // however many sockets one person opens, others don't wait
  for (let i = 0; i < 100; i++) void join(`eve ${i}`, 'eve')
  expect(await isServed(join('ada', 'ada', true))).toBe(true)
  for (let i = 0; i < 56; i++) void join(`mob ${i}`, `mob ${i}`)
  const late = join('ada', 'ada', true)
  // The 56 other people make the difference: now Ada has to wait, but nobody is sent away yet.
  expect([await isServed(late), ended]).toEqual([false, []])
  await vi.advanceTimersByTimeAsync(10_100)
  await late
  expect(ended.length).toBeGreaterThan(0)
})
