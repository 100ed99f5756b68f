import { FILE_ACTIONS, type FileAction } from '../../src/shared/cloud/activity.ts'
import type { Db } from '../engines/db.ts'
import type { Service } from '../service.ts'

/** Writes a line of the file's history, in the transaction of what it tells. */
export const addEvent = (
  service: Service,
  t: Db,
  key: string,
  action: FileAction,
  actorId: string,
  detail: string | null = null,
) =>
  t.all(
    `INSERT INTO file_activity (file_key, id, at, kind, action, actor_id, detail)
     VALUES ($1, (SELECT COALESCE(MAX(id), 0) + 1 FROM file_activity WHERE file_key = $1), $2, $3, $4, $5, $6)`,
    [key, service.now(), FILE_ACTIONS[action], action, actorId, detail],
  )
