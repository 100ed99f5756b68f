import { FILE_ACTIONS, type FileAction } from '../../src/shared/cloud/activity.ts'
import { type Db, DbError, firstRow } from '../engines/db.ts'
import type { Service } from '../service.ts'

/** Adds an entry to a file's history. Call this in the transaction of the event. */
export const addHistoryEvent = (
  service: Service,
  t: Db,
  fileKey: string,
  action: FileAction,
  actorId: string,
  detail: string | null = null,
  occurredAt = service.now(),
) =>
  t.all(
    `INSERT INTO file_activity (file_key, id, at, kind, action, actor_id, detail)
     VALUES ($1, (SELECT COALESCE(MAX(id), 0) + 1 FROM file_activity WHERE file_key = $1), $2, $3, $4, $5, $6)`,
    [fileKey, occurredAt, FILE_ACTIONS[action], action, actorId, detail],
  )

/** Time within which viewing or editing a file again counts as the same visit, in ms. */
const VISIT_MS = 60 * 60 * 1000

/**
 * Stores when a user has viewed a file. This time is shown in the user's list of shared files and in the file's
 * history.
 */
export async function recordVisit(service: Service, fileKey: string, userId: string) {
  const now = service.now()
  const last = await firstRow(
    service.db.all<{ at: number }>('SELECT at FROM opened WHERE file_key = $1 AND user_id = $2', [
      fileKey,
      userId,
    ]),
  )
  if (last && last.at > now - VISIT_MS) return
  const note = service.db.tx(async (t) => {
    await t.all(
      `INSERT INTO opened (file_key, user_id, at) VALUES ($1, $2, $3)
       ON CONFLICT (file_key, user_id) DO UPDATE SET at = excluded.at`,
      [fileKey, userId, now],
    )
    await addHistoryEvent(service, t, fileKey, 'viewed', userId)
  })
  await note.catch((error) => {
    // A full disk mustn't prevent users from reading files.
    if (!(error instanceof DbError)) throw error
  })
}

/**
 * Adds to a file's history that a user has edited it. This is done at most once per hour, because the history shows who
 * has worked on a file and not each change.
 */
export async function recordEdit(service: Service, t: Db, fileKey: string, userId: string) {
  const recent = await t.all(
    "SELECT id FROM file_activity WHERE file_key = $1 AND actor_id = $2 AND action = 'edited' AND at > $3 LIMIT 1",
    [fileKey, userId, service.now() - VISIT_MS],
  )
  if (recent.length === 0) await addHistoryEvent(service, t, fileKey, 'edited', userId)
}
