/*
 * Sends missed changes from a fake database to fake sessions, and records the frames sent and the
 * close codes.
 */
import { expect, test } from 'vitest'
import { CLOSE } from '../../src/shared/cloud/room.ts'
import type { Service } from '../service.ts'
import { MissedChangesSender } from './missed-changes.ts'
import type { Session } from './room-session.ts'

test('disconnects a client if changes that it needs were deleted while it waited', async () => {
  // Every query gets these same rows, whatever range it asks for.
  const kept = [5, 6].map((seq) => ({ seq, size: 1, session: 1, batch: 1, bytes: new Uint8Array(1) }))
  const replay = new MissedChangesSender({ db: { all: async () => kept } } as unknown as Service)
  const sent: number[] = []
  const ends: number[] = []
  const room = { key: 'a', head: 6, disconnect: (_: unknown, code: number) => void ends.push(code) }
  const session = (at: number) =>
    ({
      at,
      room,
      ended: false,
      sitter: { userId: 'u' },
      say() {},
      drained: async () => {},
      sendFrame: ({ seq }: { seq: number }) => void sent.push(seq),
    }) as unknown as Session
  await replay.sendNextPage(session(4))
  expect([sent, ends]).toEqual([[5, 6], []])
  // A copy at 3 needs change 4 next, but the oldest one kept is 5. It must be disconnected before
  // any frame is sent, so `sent` stays as it was.
  await replay.sendNextPage(session(3))
  expect([sent, ends]).toEqual([[5, 6], [CLOSE.tooOld]])
})
