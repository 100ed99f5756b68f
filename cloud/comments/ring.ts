import type { Service } from '../service.ts'
import { hearingOf } from './hearing.ts'
import { listNotifications, type News, notify } from './notifications.ts'
import { isOfComments, letterDue, wantsDesktop } from './rules.ts'
import { prefsOf, tellInbox } from './tell.ts'

/** Keeps news for people's bells and rings them. Whatever it is about stands already: a failure only costs the bell. */
export async function ring(service: Service, news: readonly News[]): Promise<void> {
  const { db } = service
  for (const each of news) {
    const { userId, kind, fileKey } = each
    try {
      const hearing = fileKey ? await hearingOf(service, { id: userId }, fileKey) : 'all'
      // whoever only plays the prototype sees no comments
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
