import type { Service } from '../service.ts'
import { notificationPrefsOf, sendToInbox } from './inbox-messages.ts'
import { notificationVisibilityOf } from './notification-access.ts'
import { emailDueAt, isCommentKind, wantsDesktopNotification } from './notification-rules.ts'
import { listNotifications, type NewNotification, storeOrMergeNotification } from './notifications.ts'

/**
 * Stores notifications and sends them to connected users. Errors are only logged, because the events that caused the
 * notifications are already stored.
 */
export async function sendNotifications(
  service: Service,
  newNotifications: readonly NewNotification[],
): Promise<void> {
  const { db } = service
  for (const each of newNotifications) {
    const { userId, kind, fileKey } = each
    try {
      const hearing = fileKey ? await notificationVisibilityOf(service, { id: userId }, fileKey) : 'all'
      // Users who may only play the prototype don't see comments.
      if (hearing === 'lost' || (hearing === 'name' && isCommentKind(kind))) continue
      const prefs = await notificationPrefsOf(db, userId)
      const now = service.now()
      await db.tx((t) =>
        storeOrMergeNotification(t, { ...each, letterAt: emailDueAt(prefs, kind, now) }, now),
      )
      const { items, ...counts } = await listNotifications(db, userId, { limit: 1 })
      const desktop = wantsDesktopNotification(prefs, kind)
      const { next: _, ...message } = { t: 'notifications', ...counts, item: items[0], desktop }
      sendToInbox(service, { userId, message })
    } catch (error) {
      service.settings.printLine(`A notice was lost: ${(error as Error).stack}`)
    }
  }
}
