import { markReviewClosed } from '../../src/shared/branches/reviews.ts'
import type { Envelope } from '../../src/shared/cloud/envelope.ts'
import type { Branch, User } from '../../src/shared/cloud/records.ts'
import { markRightsChanged, recheckRights } from '../access/rights-changes.ts'
import { requireQuota } from '../accounts/quotas.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { addHistoryEvent } from '../files/file-history.ts'
import { addVersion } from '../files/versions.ts'
import { Refusal } from '../refusal.ts'
import { frameEncryptionContext, ROOM_KEY_NAME_SQL } from '../rooms/stored-changes.ts'
import type { Service } from '../service.ts'
import { type BranchRow, requireBranch, reviewOf, toBranch } from './branches.ts'

interface CopiedChanges {
  service: Service
  user: User
  words: Envelope
  batch: Uint8Array
}

/**
 * Runs an operation on a branch and its main file. Waits until all changes that were sent to the two files before are
 * stored. Throws if either file has changed since the user saw the preview.
 */
async function runWithLockedBranchAndMain<T>(
  { service, words }: CopiedChanges,
  { key, main_key }: BranchRow,
  checkAccess: () => Promise<unknown>,
  operation: (t: Db, branch: BranchRow) => Promise<T>,
): Promise<T> {
  const [first, second] = [key, main_key].sort() as [string, string]
  const { line, db } = service
  return line.run(first, () =>
    line.run(second, async () => {
      await checkAccess()
      return db.tx(async (t) => {
        for (const room of [first, second])
          await lockUnchangedRoom(t, room, room === key ? words.branchSeq : words.mainSeq)
        const branch = await requireBranch(t, key)
        requireActive(branch)
        return operation(t, branch)
      })
    }),
  )
}

/**
 * Prevents all processes from adding changes to a room until the transaction ends. Throws if the number of the room's
 * last change isn't `expectedSeq`.
 */
async function lockUnchangedRoom(t: Db, roomKey: string, expectedSeq: number) {
  await t.all(
    `INSERT INTO rooms (key, key_name) VALUES ($1, ${ROOM_KEY_NAME_SQL}) ON CONFLICT (key) DO NOTHING`,
    [roomKey],
  )
  const held = await t.all('UPDATE rooms SET head = head WHERE key = $1 AND head = $2 RETURNING key', [
    roomKey,
    expectedSeq,
  ])
  if (held.length === 0) throw new Refusal('head_moved', 'The files changed meanwhile')
}

export function requireActive({ status }: BranchRow) {
  if (status === 'merged') throw new Refusal('invalid', 'This branch was merged')
  if (status !== 'active') throw new Refusal('invalid', 'This branch is archived. Restore it first.')
}

/**
 * Adds a change that comes from another file to a room, and copies that file's images. An empty change is skipped.
 * Returns the number of the room's last change.
 */
async function addChange(
  { service, user, words, batch }: CopiedChanges,
  t: Db,
  roomKey: string,
  lastSeq: number,
  sourceFileKey: string,
): Promise<number> {
  if (batch.length === 0) return lastSeq
  await t.all(
    `INSERT INTO file_blobs (file_key, sha1, object, size)
     SELECT $1, sha1, object, size FROM file_blobs WHERE file_key = $2 ON CONFLICT (file_key, sha1) DO NOTHING`,
    [roomKey, sourceFileKey],
  )
  const seq = lastSeq + 1
  const now = service.now()
  const [{ key_name }] = await t.all<{ key_name: string | null }>(
    'UPDATE rooms SET head = $2, bytes = bytes + $3 WHERE key = $1 RETURNING key_name',
    [roomKey, seq, batch.length],
  )
  const bytes = key_name
    ? await service.keys.encrypt(key_name, frameEncryptionContext(roomKey, seq), batch)
    : batch
  // No session has the number 0, so all clients treat this as the change of another user.
  await t.all(
    `INSERT INTO frames (room, seq, session, batch, user_id, at, schema_sha1, bytes, key_name)
     VALUES ($1, $2, 0, 0, $3, $4, $5, $6, $7)`,
    [roomKey, seq, user.id, now, words.schema ?? null, bytes, key_name],
  )
  const [file] = await t.all<{ owner_id: string }>(
    'UPDATE files SET updated_at = $1, updated_by = $2 WHERE key = $3 RETURNING owner_id',
    [now, user.id, roomKey],
  )
  if (file) await requireQuota(service, t, file.owner_id, 'storage_bytes', 0)
  return seq
}

/**
 * Copies the main file's changes to the branch. The client must have uploaded the main file's document before, because
 * the branch is based on it from now on.
 */
export async function updateBranchFromMain(
  changes: CopiedChanges,
  branch: BranchRow,
  checkAccess: () => Promise<unknown>,
): Promise<{ branch: Branch; seq: number; versionId: string }> {
  const { service, user, words } = changes
  const { key } = branch
  const done = await runWithLockedBranchAndMain(changes, branch, checkAccess, async (t) => {
    const base = await firstRow(
      t.all('SELECT seq FROM branch_bases WHERE branch = $1 AND seq = $2', [key, words.mainSeq]),
    )
    if (!base) throw new Refusal('invalid', 'The branch’s new base is missing', { field: 'mainSeq' })
    await addVersion(service, t, key, words.branchSeq, user, { kind: 'autosave' })
    const seq = await addChange(changes, t, key, words.branchSeq, branch.main_key)
    const version = await addVersion(service, t, key, seq, user, { kind: 'update' })
    await t.all('UPDATE branches SET base_seq = $2 WHERE key = $1', [key, words.mainSeq])
    return { branch: toBranch(await requireBranch(t, key)), seq, versionId: version.id }
  })
  service.bus.publish('wrote', key)
  return done
}

/** Copies the branch's changes to the main file. The branch is read-only afterwards. */
export async function mergeBranch(
  changes: CopiedChanges,
  branch: BranchRow,
  checkAccess: () => Promise<unknown>,
) {
  const { service, user, words } = changes
  const { key, main_key: mainKey } = branch
  const done = await runWithLockedBranchAndMain(changes, branch, checkAccess, async (t, now) => {
    const main = await firstRow(
      t.all<{ trashed_at: number | null }>('SELECT trashed_at FROM files WHERE key = $1', [mainKey]),
    )
    if (main?.trashed_at != null)
      throw new Refusal('invalid', 'The main file is in the trash. Restore it first.')
    const texts = { title: words.title?.trim() || now.name, description: words.description?.trim() || null }
    const before = await addVersion(service, t, mainKey, words.mainSeq, user, { kind: 'autosave' })
    await addVersion(service, t, key, words.branchSeq, user, { kind: 'autosave' })
    const mainSeq = await addChange(changes, t, mainKey, words.mainSeq, key)
    const version = await addVersion(service, t, mainKey, mainSeq, user, { kind: 'merge', ...texts })
    const own = await addVersion(service, t, key, words.branchSeq, user, { kind: 'merge', ...texts })
    const review = reviewOf(now)
    await t.all(
      `UPDATE branches SET status = 'merged', merged_at = $2, merged_by = $3, merge_version = $4,
         archived_at = COALESCE(archived_at, $2), review = $5 WHERE key = $1`,
      [key, service.now(), user.id, version.id, review && JSON.stringify(markReviewClosed(review))],
    )
    await addHistoryEvent(service, t, mainKey, 'merged', user.id, now.name)
    await markRightsChanged(t, `file:${key}`)
    return {
      branch: toBranch(await requireBranch(t, key)),
      mainSeq,
      versionId: version.id,
      preVersionId: before.id,
      branchVersionId: own.id,
    }
  })
  service.bus.publish('wrote', mainKey)
  recheckRights(service, `file:${key}`)
  return done
}
