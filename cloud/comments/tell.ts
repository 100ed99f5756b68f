import { cleanPrefs, type NotificationPrefs } from '../../src/shared/notifications/records.ts'
import { type Db, one } from '../engines/db.ts'
import type { Service } from '../service.ts'
import { hearingOf } from './hearing.ts'
import { countsOf, listNotifications, type News, notify } from './notifications.ts'
import { letterDue, wantsDesktop } from './rules.ts'

export async function prefsOf(db: Db, userId: string): Promise<NotificationPrefs> {
  const row = await one(
    db.all<{ prefs: string }>('SELECT prefs FROM notification_prefs WHERE user_id = $1', [userId]),
  )
  return cleanPrefs(row && JSON.parse(row.prefs))
}

/** What the sockets of one person hear. */
export interface InboxNotice {
  userId: string
  message: Record<string, unknown>
}

export const tellInbox = (service: Service, notice: InboxNotice) =>
  service.bus.tell('inbox', JSON.stringify(notice))

/** An outside program asks about a file that nobody has open: its owner's computer can open it unseen. */
export async function summonEditor(service: Service, fileKey: string): Promise<void> {
  const file = await one(
    service.db.all<{ userId: string }>('SELECT owner_id AS "userId" FROM files WHERE key = $1', [fileKey]),
  )
  if (file) tellInbox(service, { ...file, message: { t: 'rest-wanted', fileKey } })
}

/** Another device read or answered something. */
export async function tellCounts(service: Service, userId: string) {
  const counts = await countsOf(service.db, userId)
  tellInbox(service, { userId, message: { t: 'notifications', ...counts } })
  return counts
}

/** Keeps news for people's bells and rings them. Whatever it is about stands already: a failure only costs the bell. */
export async function ring(service: Service, news: readonly News[]): Promise<void> {
  const { db } = service
  for (const each of news) {
    const { userId, kind, fileKey } = each
    try {
      if (fileKey && (await hearingOf(service, { id: userId }, fileKey)) === 'lost') continue
      const prefs = await prefsOf(db, userId)
      const now = service.now()
      await db.tx((t) => notify(t, { ...each, letterAt: letterDue(prefs, kind, now) }, now))
      const { items, ...counts } = await listNotifications(db, userId, { limit: 1 })
      const desktop = wantsDesktop(prefs, kind)
      const { next: _, ...message } = { t: 'notifications', ...counts, item: items[0], desktop }
      tellInbox(service, { userId, message })
    } catch (error) {
      service.settings.say(`A notice was lost: ${(error as Error).stack}`)
    }
  }
}
