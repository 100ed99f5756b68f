import type { Service } from '../service.ts'
import { hearingOf } from './hearing.ts'
import { listNotifications, type News, notify } from './notifications.ts'
import { isOfComments, letterDue, wantsDesktop } from './rules.ts'
import { prefsOf, tellInbox } from './tell.ts'

/**
 * Stores notifications and sends them to connected users. Errors are only logged: the events themselves are stored
 * already.
 */
export async function ring(service: Service, news: readonly News[]): Promise<void> {
  const { db } = service
  for (const each of news) {
    const { userId, kind, fileKey } = each
    try {
      const hearing = fileKey ? await hearingOf(service, { id: userId }, fileKey) : 'all'
      // Users who may only play the prototype don't see comments.
      if (hearing === 'lost' || (hearing === 'name' && isOfComments(kind))) continue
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
