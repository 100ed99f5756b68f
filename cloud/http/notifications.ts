/*
 * Lets users read their notifications, mark them as read, set their preferences and answer
 * requests from the list. Reading and answering both end in the same page reader, which first
 * removes entries for files that the user can no longer open and then hides details they may not
 * see. An answer is looked up by notification, passed to the handler for its kind, and treated as
 * an answer to an edit request if no handler is listed.
 */
import {
  type NotificationPage,
  parseNotificationPrefs,
} from '../../src/shared/notifications/notification-types.ts'
import { accessOf } from '../access/access.ts'
import type { Caller } from '../accounts/sessions.ts'
import { notificationPrefsOf, sendNotificationCounts } from '../comments/inbox-messages.ts'
import { hideFileDetails, pruneAndGetVisibility } from '../comments/notification-access.ts'
import { listNotifications, markNotificationsRead, REQUEST_KINDS } from '../comments/notifications.ts'
import { firstRow } from '../engines/db.ts'
import { forbidden, notFound } from '../refusal.ts'
import { answerSeatRequest, answerTeamJoinRequest } from './admin-requests.ts'
import type { RouteGroup } from './checked-routes.ts'
import { answerEditRequest } from './file-members.ts'
import { answerGuestRequest } from './guest-invitations.ts'
import { answerOrgInvitation } from './org-invitations.ts'

export const registerNotifications: RouteGroup = (serve, service) => {
  const { db } = service

  async function readNotificationPage(
    { caller, ip }: { caller: Caller; ip: string },
    query: Parameters<typeof listNotifications>[2],
  ): Promise<NotificationPage> {
    const { id } = caller.user
    const page = await listNotifications(db, id, query)
    const files = page.items.map(({ fileKey }) => fileKey)
    // The result maps file keys to what the user may see of each. It is needed twice: 'lost'
    // causes another read, and the other values control the hiding below.
    const heard = await pruneAndGetVisibility(service, { id, ip }, files)
    // Some notifications on this page were just deleted, because the user can no longer open their files. Read the page
    // again, so that it is full.
    if ([...heard.values()].includes('lost')) return readNotificationPage({ caller, ip }, query)
    return { ...page, items: page.items.map((item) => hideFileDetails(item, heard.get(item.fileKey ?? ''))) }
  }

  serve('GET /notifications', (call) => {
    // The limit arrives as text. '20' becomes 20, while '0', 'abc' or no value leaves the limit
    // out, so that `listNotifications` decides.
    const { limit, ...query } = call.query
    return readNotificationPage(call, { ...query, ...(Number(limit) > 0 && { limit: Number(limit) }) })
  })

  serve('POST /notifications/read', async ({ caller: { user }, body: { all, ids = [], read } }) => {
    // Null in place of the ids means all of the user's notifications. A body with neither `all`
    // nor `ids` passes an empty list.
    await db.tx((t) => markNotificationsRead(t, user.id, all ? null : ids, read, service.now()))
    return sendNotificationCounts(service, user.id)
  })

  serve('GET /notifications/prefs', ({ caller }) => notificationPrefsOf(db, caller.user.id))

  serve('PUT /notifications/prefs', async ({ caller, body }) => {
    // Store and return the parsed preferences, not the raw body, so the client sees what was
    // saved.
    const prefs = parseNotificationPrefs(body)
    await db.all(
      `INSERT INTO notification_prefs (user_id, prefs) VALUES ($1, $2)
       ON CONFLICT (user_id) DO UPDATE SET prefs = excluded.prefs`,
      [caller.user.id, JSON.stringify(prefs)],
    )
    return prefs
  })

  serve('POST /notifications/:id/answer', async (call) => {
    const { caller, params, body } = call
    const { approve } = body
    // The user's id is part of the condition, so somebody else's notification looks the same as
    // one that doesn't exist and ends in `notFound` below.
    const entry = await firstRow(
      db.all<Record<'kind' | 'file_key' | 'actor_id' | 'thread_id', string | null>>(
        `SELECT kind, file_key, actor_id, thread_id FROM notifications
         WHERE id = $1 AND user_id = $2 AND kind IN ${REQUEST_KINDS}`,
        [params.id, caller.user.id],
      ),
    )
    // 'abc/xyz' gives the place 'abc' and the id 'xyz'. An organisation invitation stores only the
    // organisation's id, so its second part is ''.
    const [place = '', id = ''] = entry?.thread_id?.split('/') ?? []
    // These are functions, so that only the handler chosen by kind runs.
    const answers: Record<string, () => Promise<unknown>> = {
      org_invite: () => answerOrgInvitation(service, call, place, approve),
      guest_request: () => answerGuestRequest(service, call, place, id, approve),
      seat_request: () => answerSeatRequest(service, call, place, id, approve),
      team_join_request: () => answerTeamJoinRequest(service, call, place, id, approve),
    }
    const answer = answers[entry?.kind ?? '']
    if (answer) {
      await answer()
      return readNotificationPage(call, { filter: 'requests' })
    }
    // An edit request needs both the file and the person who asked. This also catches an entry
    // that wasn't found.
    if (!entry?.file_key || !entry.actor_id) throw notFound()
    // Check the user's right to edit again, because they may have lost it since they received this request.
    const access = await accessOf(service, { id: caller.user.id, guest: false, ip: call.ip }, entry.file_key)
    if (!access.rights.canEdit || access.locked) throw forbidden()
    await answerEditRequest(service, access.file, entry.actor_id, approve, call)
    await sendNotificationCounts(service, caller.user.id)
    return readNotificationPage(call, { filter: 'requests' })
  })
}
