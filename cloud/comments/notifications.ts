import { COUNTS } from '../../src/shared/cloud/limits.ts'
import type { NotificationItem, NotificationPage } from '../../src/shared/notifications/notification-types.ts'
import { type Db, firstRow, type Value } from '../engines/db.ts'
import { randomCharacters } from '../secrets.ts'

/** A new notification for one user. */
export interface NewNotification {
  userId: string
  kind: string
  actorId: string | null
  fileKey?: string
  threadId?: string
  role?: string
  text?: string
  /**
   * The design that the notification is about. If the same design changes again before the notification is read, the
   * notification's count doesn't increase.
   */
  about?: string
  /** The result of a request, if this notification reports it */
  state?: string
  /** When to send an email about this, unless the notification was read before */
  letterAt?: number | null
}

const DAY_MS = 24 * 60 * 60 * 1000
/** Kinds of notifications that wait for an answer, which is then stored as their state. */
export const REQUEST_KINDS =
  "('edit-request', 'org_invite', 'team_join_request', 'seat_request', 'guest_request')"

/**
 * Stores a notification and returns its ID. If there is an unread one of the same kind about the same thread from the
 * last 24 hours, that one is updated instead.
 */
export async function storeOrMergeNotification(
  t: Db,
  notification: NewNotification,
  now: number,
): Promise<string> {
  const {
    userId,
    kind,
    actorId,
    fileKey = null,
    threadId = null,
    role = null,
    text = null,
    state = null,
    letterAt = null,
    about = null,
  } = notification
  if (threadId !== null) {
    // Compare the file as well as the thread. Clients choose the IDs of threads, so another file may have a thread with
    // the same ID.
    const again = await firstRow(
      t.all<{ id: string }>(
        `UPDATE notifications SET updated_at = $5, actor_id = $6, letter_at = COALESCE(letter_at, $8),
           count = CASE WHEN about LIKE $9 THEN count ELSE count + 1 END,
           text = CASE WHEN about LIKE $9 THEN $10 ELSE text END,
           about = CASE WHEN about LIKE $9 THEN about ELSE about || $11 END
         WHERE user_id = $1 AND kind = $2 AND thread_id = $3 AND file_key = $7 AND read_at IS NULL
           AND created_at > $4 RETURNING id`,
        [
          ...[userId, kind, threadId, now - DAY_MS, now, actorId, fileKey, letterAt],
          ...(about === null ? ['', text, ''] : [`% ${about} %`, text, `${about} `]),
        ],
      ),
    )
    if (again) return again.id
  }
  const id = randomCharacters(20)
  await t.all(
    `INSERT INTO notifications (id, user_id, kind, file_key, thread_id, actor_id, role, text, created_at, updated_at,
       letter_at, state, about)
     VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $9, $10, $11, $12)`,
    [
      ...[id, userId, kind, fileKey, threadId, actorId, role, text, now, letterAt, state],
      about === null ? null : ` ${about} `,
    ],
  )
  return id
}

export async function notificationCountsOf(
  db: Db,
  userId: string,
): Promise<{ unread: number; pending: number }> {
  const [counts] = await db.all<{ unread: number; pending: number }>(
    `SELECT (SELECT COUNT(*) FROM notifications WHERE user_id = $1 AND read_at IS NULL) AS unread,
       (SELECT COUNT(*) FROM notifications WHERE user_id = $1 AND state IS NULL AND kind IN ${REQUEST_KINDS}) AS pending`,
    [userId],
  )
  return counts!
}

export type NotificationRow = Record<string, string | null> & {
  id: string
  user_id: string
  kind: string
  count: number
  created_at: number
  updated_at: number
}

/** The columns that `toNotificationItem` needs, with their tables. */
export const NOTIFICATION_COLUMNS = `n.*, u.name AS actor_name, u.picture AS actor_picture, f.name AS file_name
  FROM notifications n LEFT JOIN users u ON u.id = n.actor_id LEFT JOIN files f ON f.key = n.file_key`

export function toNotificationItem(row: NotificationRow): NotificationItem {
  const more = {
    role: row.role,
    state: row.state,
    text: row.text,
    fileKey: row.file_key,
    threadId: row.thread_id,
    fileName: row.file_name,
  }
  const known = Object.fromEntries(Object.entries(more).filter(([, value]) => value !== null))
  const { id, kind, count, updated_at: updatedAt, actor_name: name, actor_picture: picture } = row
  return {
    id,
    kind,
    count,
    updatedAt,
    ...known,
    ...(name !== null && { actor: { name: name!, picture: picture || null } }),
  }
}

interface NotificationQuery {
  filter?: string
  file?: string
  /** The value `next` of the previous page */
  before?: string
  limit?: number
}

/** Returns a page of a user's notifications, the newest first. */
export async function listNotifications(
  db: Db,
  userId: string,
  query: NotificationQuery,
): Promise<NotificationPage> {
  const { filter, file, before, limit = COUNTS.page } = query
  const args: Value[] = [userId]
  const add = (value: Value) => `$${args.push(value)}`
  const where = ['n.user_id = $1']
  if (filter === 'unread') where.push('n.read_at IS NULL')
  if (filter === 'requests') where.push(`n.state IS NULL AND n.kind IN ${REQUEST_KINDS}`)
  if (file) where.push(`n.file_key = ${add(file)}`)
  const [, at, id] = /^(\d{1,15})\.(\w+)$/.exec(before ?? '') ?? []
  if (at && id) {
    const time = add(Number(at))
    where.push(`(n.updated_at < ${time} OR (n.updated_at = ${time} AND n.id < ${add(id)}))`)
  }
  const most = Math.min(COUNTS.page, Math.max(1, limit))
  const rows = await db.all<NotificationRow>(
    `SELECT ${NOTIFICATION_COLUMNS}
     WHERE ${where.join(' AND ')} ORDER BY n.updated_at DESC, n.id DESC LIMIT ${add(most + 1)}`,
    args,
  )
  const items = rows.slice(0, most).map(toNotificationItem)
  const last = items.at(-1)
  const next = rows.length > most && last ? { next: `${last.updatedAt}.${last.id}` } : {}
  return { items, ...(await notificationCountsOf(db, userId)), ...next }
}

/** Marks notifications as read or unread: those with the given IDs, or all of them for null. */
export async function markNotificationsRead(
  t: Db,
  userId: string,
  ids: readonly string[] | null,
  read: boolean,
  now: number,
): Promise<void> {
  const set = 'UPDATE notifications SET read_at = $2 WHERE user_id = $1'
  const at = read ? now : null
  if (!ids) await t.all(set, [userId, at])
  else for (const id of new Set(ids)) await t.all(`${set} AND id = $3`, [userId, at, id])
}

/**
 * Marks the notifications about some threads as read, because the user has seen these threads. Returns whether there
 * were any.
 */
export async function markThreadNotificationsRead(
  t: Db,
  userId: string,
  fileKey: string,
  threadIds: readonly string[],
  now: number,
): Promise<boolean> {
  let changed = false
  for (const id of new Set(threadIds)) {
    const read = await t.all(
      `UPDATE notifications SET read_at = $4 WHERE user_id = $1 AND file_key = $2 AND thread_id = $3
         AND read_at IS NULL RETURNING id`,
      [userId, fileKey, id, now],
    )
    changed ||= read.length > 0
  }
  return changed
}

/**
 * Deletes a user's notifications about a file. They contain its name and quotes from comments, which the user may not
 * read after losing access.
 */
export const deleteNotificationsOfFile = (t: Db, userId: string, key: string) =>
  t.all('DELETE FROM notifications WHERE user_id = $1 AND file_key = $2', [userId, key])
