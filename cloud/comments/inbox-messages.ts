import {
  type NotificationPrefs,
  parseNotificationPrefs,
} from '../../src/shared/notifications/notification-types.ts'
import { type Db, firstRow } from '../engines/db.ts'
import type { Service } from '../service.ts'
import { notificationCountsOf } from './notifications.ts'

export async function notificationPrefsOf(db: Db, userId: string): Promise<NotificationPrefs> {
  const row = await firstRow(
    db.all<{ prefs: string }>('SELECT prefs FROM notification_prefs WHERE user_id = $1', [userId]),
  )
  return parseNotificationPrefs(row && JSON.parse(row.prefs))
}

/** A message to all connections of one user. */
export interface InboxMessage {
  userId: string
  message: Record<string, unknown>
}

export const sendToInbox = (service: Service, notice: InboxMessage) =>
  service.bus.publish('inbox', JSON.stringify(notice))

/**
 * Asks the application of a file's owner to open the file in the background. This is needed when an external program
 * requests a file that no user has open.
 */
export async function requestBackgroundEditor(service: Service, fileKey: string): Promise<void> {
  const file = await firstRow(
    service.db.all<{ userId: string }>('SELECT owner_id AS "userId" FROM files WHERE key = $1', [fileKey]),
  )
  if (file) sendToInbox(service, { ...file, message: { t: 'rest-wanted', fileKey } })
}

/**
 * Sends the numbers of unread notifications and open requests to all devices of a user, after one of them has read or
 * answered something.
 */
export async function sendNotificationCounts(service: Service, userId: string) {
  const counts = await notificationCountsOf(service.db, userId)
  sendToInbox(service, { userId, message: { t: 'notifications', ...counts } })
  return counts
}
