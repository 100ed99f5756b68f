/*
 * Checks who uploads snapshots and when. The first test varies one client's state, the second
 * moves a simulated clock past a schedule that reads the shared `now` object on each check, so
 * changing its fields acts as news from the service.
 */
import { expect, test } from 'vitest'
import { COMPACT_EVERY, type RoomPeer, type RoomRole } from '../../shared/cloud/room.ts'
import { SlowTime } from './fixture.ts'
import { type ClientState, isSnapshotUploader, SnapshotSchedule } from './snapshot-schedule.ts'

const peer = (sessionID: number, role: RoomRole): RoomPeer => ({
  sessionID,
  role,
  client: '',
  userId: '',
  name: '',
  color: '',
})
const standing = (more: Partial<ClientState> = {}): ClientState => ({
  sessionID: 5,
  role: 'editor',
  limited: false,
  peers: [],
  since: 10,
  snapshotSeq: 0,
  pending: 0,
  ...more,
})

/**
 * The client under test has number 5. An owner wins even with the higher number 9, editor 4 goes
 * before it, and viewer 4 doesn't count.
 */
const CASES: [what: string, more: Partial<ClientState>, is: boolean][] = [
  ['alone', {}, true],
  ['a viewer', { role: 'viewer' }, false],
  ['the hundred and first editor', { limited: true }, false],
  ['the owner is here', { peers: [peer(9, 'owner')] }, false],
  ['the owner', { role: 'owner', peers: [peer(1, 'editor')] }, true],
  ['after another editor', { peers: [peer(4, 'editor')] }, false],
  ['before another, after a viewer', { peers: [peer(4, 'viewer'), peer(6, 'editor')] }, true],
]
test.each(CASES)('decides which client uploads a snapshot: %s', (_, more, is) =>
  expect(isSnapshotUploader(standing(more))).toBe(is),
)

test('uploads a snapshot at once after many changes, after few when the file is quiet, and not too often', async () => {
  const time = new SlowTime()
  const now = standing()
  const sent: number[] = []
  const compaction = new SnapshotSchedule(
    time,
    () => now,
    async (seq) => {
      sent.push(seq)
      // Without this the same changes would stay due.
      now.snapshotSeq = seq
      return true
    },
  )
  compaction.scheduleUpload()
  await time.pass(59_000)
  expect(sent).toEqual([])
  await time.pass(1000)
  expect(sent).toEqual([10])
  now.since = 11
  compaction.scheduleUpload()
  // One change is new, but the last upload was only a minute ago.
  await time.pass(60_000)
  expect(sent).toEqual([10])
  now.since = 10 + COMPACT_EVERY
  // A change without acknowledgement blocks even an upload that is due.
  now.pending = 1
  compaction.scheduleUpload()
  now.pending = 0
  expect(sent).toEqual([10])
  compaction.scheduleUpload()
  expect(sent).toEqual([10, 510])
})
