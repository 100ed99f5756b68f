import { LIFETIMES } from '../../src/shared/cloud/limits.ts'
import { formatUtcDay } from '../../src/shared/library-usage/calendar.ts'
import { deletePreviews } from '../files/previews.ts'
import { deleteOldLogEvents } from '../orgs/activity-log.ts'
import { deleteOldLogs } from '../orgs/program-and-ai-logs.ts'
import { deleteUnfinishedPluginVersions } from '../orgs/published-plugins.ts'
import type { Service } from '../service.ts'

const HOUR_MS = 60 * 60 * 1000
/** Number of rows to delete at a time. It is limited because users' changes have to wait during each deletion. */
const ROWS_AT_ONCE = 1000
/**
 * How long unused stored objects are kept, in ms. This time applies twice: before an object is marked for deletion, and
 * before it is deleted.
 */
const UNUSED_OBJECT_LIFETIME_MS = 24 * HOUR_MS

/** Deletes unused data every hour. Returns a function that stops the clean-up. */
export function startCleanUp(service: Service): () => void {
  let sweeping = false
  let stopped = false
  const timer = setInterval(async () => {
    if (sweeping || !service.nodes.runsBackgroundJobs()) return
    sweeping = true
    await deleteExpiredData(service).catch((error) => {
      // When the service stops, closing the database aborts the clean-up. This does no harm, so it isn't reported.
      if (!stopped) service.settings.printLine(`Sweeping failed: ${error}`)
    })
    sweeping = false
  }, HOUR_MS)
  timer.unref()
  return () => {
    stopped = true
    clearInterval(timer)
  }
}

/** Deletes data that users can no longer access. If this is interrupted, the next run deletes the rest. */
export async function deleteExpiredData(service: Service): Promise<void> {
  const { db } = service
  const now = service.now()
  for (const table of ['codes', 'auth_sessions'])
    await db.all(`DELETE FROM ${table} WHERE expires_at <= $1`, [now])
  await db.all('DELETE FROM counters WHERE ends_at <= $1', [now])
  await deleteOldLogs(service)
  await db.all('DELETE FROM notifications WHERE read_at <= $1', [now - LIFETIMES.readNotification])
  await deleteOldLogEvents(db, now - LIFETIMES.orgLog)

  const uploads = await db.all<{ id: string }>('SELECT id FROM uploads WHERE expires_at <= $1', [now])
  for (const { id } of uploads) {
    await service.objects.parts.drop(id)
    await db.all('DELETE FROM uploads WHERE id = $1', [id])
  }

  const over = await db.all<{ id: string }>('SELECT id FROM previews WHERE expires_at <= $1', [now])
  for (const { id } of over) await db.tx((t) => deletePreviews(t, 'id', id))

  await db.all('DELETE FROM library_batches WHERE at <= $1', [now - LIFETIMES.usageReportIds])
  await db.all('DELETE FROM library_actions WHERE day <= $1', [formatUtcDay(now - LIFETIMES.usageFigures)])

  await deleteUnfinishedPluginVersions(db, now - LIFETIMES.upload)

  // Find deleted files whose data hasn't been completely deleted yet. A file's activity history is deleted last, so as
  // long as it exists, the clean-up isn't finished.
  const files = await db.all<{ key: string }>(
    `SELECT key FROM files f WHERE deleted_at <= $1
       AND EXISTS (SELECT 1 FROM file_activity a WHERE a.file_key = f.key)`,
    [now - LIFETIMES.deletedFile],
  )
  for (const { key } of files) await deleteFileData(service, key)
  await deleteUnusedObjects(service, now)
}

/**
 * Deletes all data of a deleted file except its row in `files`. The row is kept, so that requests for the file can
 * still be told that it was deleted.
 */
async function deleteFileData({ db }: Service, fileKey: string) {
  for (;;) {
    const frames = await db.all(
      `DELETE FROM frames WHERE room = $1
         AND seq IN (SELECT seq FROM frames WHERE room = $1 ORDER BY seq LIMIT ${ROWS_AT_ONCE}) RETURNING seq`,
      [fileKey],
    )
    if (frames.length < ROWS_AT_ONCE) break
  }
  await db.tx((t) => deletePreviews(t, 'file_key', fileKey))
  for (const table of ['snapshots', 'versions'])
    await db.all(`DELETE FROM ${table} WHERE room = $1`, [fileKey])
  await db.all('DELETE FROM branch_bases WHERE branch = $1', [fileKey])
  await db.all('DELETE FROM branches WHERE key = $1', [fileKey])
  for (const table of ['library_usage', 'library_actions'])
    await db.all(`DELETE FROM ${table} WHERE library_key = $1 OR file_key = $1`, [fileKey])
  for (const table of ['library_versions', 'library_parts', 'enabled_libraries'])
    await db.all(`DELETE FROM ${table} WHERE library_key = $1`, [fileKey])
  await db.all('DELETE FROM libraries WHERE key = $1', [fileKey])
  await db.all('DELETE FROM enabled_libraries WHERE file_key = $1', [fileKey])
  for (const table of ['comments', 'comment_reactions', 'comment_reads', 'notifications'])
    await db.all(`DELETE FROM ${table} WHERE file_key = $1`, [fileKey])
  for (const table of ['hand_off', 'status_readers', 'prototype_members'])
    await db.all(`DELETE FROM ${table} WHERE file_key = $1`, [fileKey])
  for (const table of ['file_blobs', 'thumbnails', 'members', 'edit_requests', 'opened', 'file_activity'])
    await db.all(`DELETE FROM ${table} WHERE file_key = $1`, [fileKey])
}

const WITHOUT_REFERENCES = [
  'file_blobs',
  'preview_files',
  'plugin_parts',
  'fonts',
  'snapshots',
  'library_versions',
  'library_parts',
  'versions',
  'branch_bases',
]
  .map((table) => `AND NOT EXISTS (SELECT 1 FROM ${table} p WHERE p.object = objects.id)`)
  .join(' ')

/**
 * Deletes stored objects to which nothing refers, such as interrupted uploads and the data of deleted or changed files.
 * Objects are first marked, and deleted a day later. Backups copy the database before the objects, so a backup in
 * progress may still refer to them.
 */
async function deleteUnusedObjects({ db, objects }: Service, now: number) {
  for (let after = ''; ; ) {
    const page = await db.all<{ id: string }>(
      `SELECT id FROM objects WHERE id > $1 ORDER BY id LIMIT ${ROWS_AT_ONCE}`,
      [after],
    )
    const last = page.at(-1)?.id
    if (last === undefined) return
    const loose = await db.all<{ id: string }>(
      `SELECT id FROM objects WHERE id > $1 AND id <= $2 AND at <= $3 AND sha256 = '' ${WITHOUT_REFERENCES}`,
      [after, last, now - UNUSED_OBJECT_LIFETIME_MS],
    )
    for (const { id } of loose) {
      await objects.drop(id)
      await db.all('DELETE FROM objects WHERE id = $1', [id])
    }
    // Removing the hash marks an object for deletion. An upload with the same content can then no longer share it.
    await db.all(
      `UPDATE objects SET sha256 = '', at = $4
       WHERE id > $1 AND id <= $2 AND at <= $3 AND sha256 <> '' ${WITHOUT_REFERENCES}`,
      [after, last, now - UNUSED_OBJECT_LIFETIME_MS, now],
    )
    after = last
  }
}
