import { LIFETIMES } from '../../src/shared/cloud/limits.ts'
import type { FileRow } from '../access/access.ts'
import { bytesLeftForChanges, limitOf, quotaErrorOfOwner, requireQuota } from '../accounts/quotas.ts'
import type { Caller } from '../accounts/sessions.ts'
import { ENCRYPTION_BYTES } from '../engines/data-keys.ts'
import { type Db, firstRow } from '../engines/db.ts'
import type { BytesResponse } from '../http/checked-routes.ts'
import { Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import { openStoredOrMarkLost, type ReceivedData, storePermanently } from './stored-data.ts'
import { addAutosaveIfDue } from './versions.ts'

interface Snapshot {
  seq: number
  object: string
  sha1: string
  size: number
}

/**
 * Number of recent snapshots to keep. If the last one can't be read because of a faulty editor, the file can still be
 * opened from an earlier one.
 */
const KEPT_SNAPSHOTS = 3
/** Minimum time between two versions that are saved automatically with a snapshot, in ms. */
const AUTOSAVE_INTERVAL_MS = 30 * 60_000

const newestSnapshotOf = (db: Db, room: string, maxSeq = Number.MAX_SAFE_INTEGER) =>
  firstRow(
    db.all<Snapshot>(
      'SELECT seq, object, sha1, size FROM snapshots WHERE room = $1 AND seq <= $2 ORDER BY seq DESC LIMIT 1',
      [room, maxSeq],
    ),
  )

const noContentError = () => new Refusal('no_snapshot', 'This file’s content hasn’t arrived yet')

/**
 * Returns the number of the last change that a room's newest snapshot contains. Lost snapshots don't count, so that a
 * client uploads a new one.
 */
export const latestSnapshotSeqOf = async (db: Db, roomKey: string): Promise<number> =>
  (
    await firstRow(
      db.all<{ seq: number }>(
        `SELECT s.seq FROM snapshots s JOIN objects o ON o.id = s.object
         WHERE o.lost_at IS NULL AND s.room = $1 ORDER BY s.seq DESC LIMIT 1`,
        [roomKey],
      ),
    )
  )?.seq ?? 0

export const hasNoSnapshot = async (db: Db, roomKey: string): Promise<boolean> =>
  (await db.all('SELECT 1 AS one FROM snapshots WHERE room = $1 LIMIT 1', [roomKey])).length === 0

/**
 * Returns a room's newest snapshot. With `maxSeq`, returns the newest snapshot that contains no changes after this
 * number. If the snapshot's data is lost, returns the previous snapshot. The changes since then are still stored, so
 * clients can apply them.
 */
export async function readLatestSnapshot(
  service: Service,
  roomKey: string,
  maxSeq?: number,
): Promise<BytesResponse> {
  let snapshot = await newestSnapshotOf(service.db, roomKey, maxSeq)
  if (!snapshot) throw noContentError()
  while (snapshot) {
    const { seq, sha1, size }: Snapshot = snapshot
    const bytes = await openStoredOrMarkLost(service, snapshot)
    if (bytes) return { bytes, size, headers: { 'x-seq': String(seq), 'x-sha1': sha1 } }
    snapshot = await newestSnapshotOf(service.db, roomKey, seq - 1)
  }
  // Clients that still have the file upload it again after this error.
  throw noContentError()
}

/**
 * Limits the plausible size of a snapshot. It may be as large as the previous snapshot plus this many times the size of
 * the changes since then. Snapshots grow by more than the changes, because outlines of characters are added.
 */
const MAX_GROWTH = 4
/**
 * Bytes by which a snapshot may exceed the size that `MAX_GROWTH` allows, because even a small change can add more.
 * This allowance is shared by all files of an account.
 */
const SLACK_BYTES = 2 ** 20

/**
 * Throws if a file's owner has no storage for a snapshot. `size` is the snapshot's size, and `more` the part of it that
 * isn't counted yet. The first snapshot of a file is limited like any upload. Later ones are needed even if the storage
 * is full: they contain changes that were already accepted, and make it possible to delete those. So they are accepted
 * in two cases:
 * - Changes are still accepted, and the snapshot has a plausible size.
 * - Changes are no longer accepted, and this is the one snapshot that contains the last change. It may be sent again if
 *   the response got lost.
 */
export async function requireSnapshotQuota(
  service: Service,
  t: Db,
  { key, owner_id: owner }: FileRow,
  { seq, size, more }: { seq: number; size: number; more: number },
): Promise<void> {
  const newest = await newestSnapshotOf(t, key)
  if (!newest) return requireQuota(service, t, owner, 'storage_bytes', more)
  const left = (await bytesLeftForChanges(service, t, owner)) - more
  if (left >= 0) return
  const [{ last, since, arriving }] = await t.all<{ last: number; since: number; arriving: number }>(
    `SELECT COALESCE(MAX(seq), 0) AS last, CAST(COALESCE(SUM(length(bytes)), 0) AS BIGINT) AS since,
       (SELECT CAST(COALESCE(SUM(size), 0) AS BIGINT) FROM objects WHERE arriving_for = $3) AS arriving
     FROM frames WHERE room = $1 AND seq > $2`,
    [key, newest.seq, owner],
  )
  const before = left + size
  const most = newest.size + MAX_GROWTH * since + Math.max(0, SLACK_BYTES + Math.min(0, before))
  const areChangesStored = before > 0
  const isPlace = seq === last || seq === newest.seq
  if (areChangesStored ? size <= most : isPlace && arriving + more <= most) return
  throw quotaErrorOfOwner(owner, 'storage_bytes', await limitOf(service, t, owner, 'storage_bytes'))
}

/** Stores a snapshot, which is the whole document of a room after the change with number `seq`. */
export async function storeSnapshot(
  service: Service,
  file: FileRow,
  seq: number,
  caller: Caller,
  received: ReceivedData,
): Promise<void> {
  const { key } = file
  const { sha1, size } = received
  await storePermanently(service, received, async (t, object) => {
    const there = await firstRow(
      t.all<Snapshot>(
        `SELECT s.sha1 FROM snapshots s JOIN objects o ON o.id = s.object
         WHERE o.lost_at IS NULL AND s.room = $1 AND s.seq = $2`,
        [key, seq],
      ),
    )
    // The request was repeated because its response got lost. A different snapshot can't replace this one, because
    // others may have read it.
    if (there?.sha1 === sha1) return
    if (there) throw new Refusal('already', 'There is a snapshot of this place')
    const newest = await newestSnapshotOf(t, key)
    const room = await firstRow(t.all<{ head: number }>('SELECT head FROM rooms WHERE key = $1', [key]))
    if (newest ? seq < newest.seq : seq > 0) throw new Refusal('head_moved', 'The file has moved on')
    if (seq > (room?.head ?? 0)) throw new Refusal('invalid', 'The file isn’t there yet', { field: 'seq' })
    if (!newest) requireUploadingDevice(service, file, caller)
    const now = service.now()
    await t.all(
      `INSERT INTO snapshots (room, seq, object, sha1, size, by_user, at) VALUES ($1, $2, $3, $4, $5, $6, $7)
       ON CONFLICT (room, seq) DO UPDATE SET object = $3, sha1 = $4, size = $5, by_user = $6, at = $7`,
      [key, seq, object, sha1, size, caller.user.id, now],
    )
    await addAutosaveIfDue(service, t, key, seq, caller.user, AUTOSAVE_INTERVAL_MS)
    await pruneSnapshotsAndChanges(t, key, now)
  })
}

/**
 * Throws if another device is uploading the first content of this file. Only the device that registered the file may do
 * that. If it hasn't finished after some time, other devices may, too.
 */
function requireUploadingDevice(
  service: Service,
  { upload_installation, created_at }: FileRow,
  { session }: Caller,
) {
  if (upload_installation === null || upload_installation === session.installation) return
  if (service.now() - created_at < LIFETIMES.uploadClaim)
    throw new Refusal('uploading_elsewhere', 'Another device is uploading this file')
}

/**
 * Deletes old snapshots and changes. Keeps these:
 * - the newest snapshots
 * - snapshots and changes that versions need
 * - the newest snapshot that is at least a month old, and all changes since then, so that the file can be recovered
 *   even if a user stores unreadable snapshots again and again
 */
async function pruneSnapshotsAndChanges(t: Db, roomKey: string, now: number) {
  const newest = await t.all<{ seq: number }>(
    'SELECT seq FROM snapshots WHERE room = $1 ORDER BY seq DESC LIMIT $2',
    [roomKey, KEPT_SNAPSHOTS],
  )
  const oldest = newest.at(-1)!.seq
  const [{ seq: base }] = await t.all<{ seq: number }>(
    `SELECT COALESCE(MAX(CASE WHEN at <= $2 THEN seq END), MIN(seq)) AS seq FROM snapshots WHERE room = $1`,
    [roomKey, now - LIFETIMES.oldChanges],
  )
  await t.all(
    `DELETE FROM snapshots WHERE room = $1 AND seq < $2 AND seq <> $3 AND NOT EXISTS (
       SELECT 1 FROM versions v WHERE v.room = $1 AND v.object IS NULL AND v.seq >= snapshots.seq
         AND NOT EXISTS (SELECT 1 FROM snapshots s WHERE s.room = $1 AND s.seq > snapshots.seq AND s.seq <= v.seq))`,
    [roomKey, oldest, base],
  )
  const dropped = await t.all<{ size: number }>(
    `DELETE FROM frames WHERE room = $1 AND seq < $2 AND NOT EXISTS (
       SELECT 1 FROM versions v WHERE v.room = $1 AND v.object IS NULL AND v.seq >= frames.seq
         AND NOT EXISTS (SELECT 1 FROM snapshots s WHERE s.room = $1 AND s.seq >= frames.seq AND s.seq <= v.seq))
     RETURNING length(bytes) - CASE WHEN key_name IS NULL THEN 0 ELSE ${ENCRYPTION_BYTES} END AS size`,
    [roomKey, Math.min(base, oldest)],
  )
  await t.all('UPDATE rooms SET bytes = bytes - $2 WHERE key = $1', [
    roomKey,
    dropped.reduce((sum, { size }) => sum + size, 0),
  ])
}
