/*
 * Serves the comments of a file over HTTP. A request that writes first passes the check of
 * `canComment`, then makes its change in one transaction, and only then sends notices and
 * notifications, so that nobody hears of a change that was rolled back. Reading comments and
 * marking threads as read skip that check. Adding and importing comments also count towards a
 * limit per minute. When a single comment or reaction is sent, the database step reports whether
 * anything changed, and this decides whether others are told.
 */
import type { Access, FileRow } from '../access/access.ts'
import { notifyCommentsChanged } from '../access/room-notices.ts'
import { mentionablePeople } from '../access/team-people.ts'
import { limitOf } from '../accounts/quotas.ts'
import type { Caller } from '../accounts/sessions.ts'
import {
  addComment,
  type CommentViewer,
  changeComment,
  commentsOf,
  markThreadsRead,
  removeComment,
  setReaction,
} from '../comments/comments.ts'
import { sendNotificationCounts } from '../comments/inbox-messages.ts'
import { commentRecipients } from '../comments/notification-rules.ts'
import { markThreadNotificationsRead } from '../comments/notifications.ts'
import { sendNotifications } from '../comments/send-notifications.ts'
import { incrementCounter } from '../counters.ts'
import { firstRow } from '../engines/db.ts'
import { forbidden, Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'
import type { RouteGroup } from './checked-routes.ts'

const MINUTE_MS = 60_000

/**
 * Registers the routes for comments of files. Most respond with all current comments, so that the client also gets what
 * others wrote in the meantime.
 */
export const registerComments: RouteGroup = (serve, service) => {
  const { db } = service
  // A request builds its viewer once, so the steps that receive it share one `now`.
  const viewerOf = ({ caller: { user }, access }: { caller: Caller; access: Access }): CommentViewer => ({
    user: { id: user.id, name: user.name, email: user.email, picture: user.picture },
    edits: access.rights.canEdit,
    now: service.now(),
  })
  /** Returns the user as the author of a change. Throws if they can't comment. */
  const requireCommenter = (call: { caller: Caller; access: Access }): CommentViewer => {
    if (!call.access.rights.canComment) throw forbidden()
    return viewerOf(call)
  }
  // Reads the list after the change was committed, so the response contains it. Callers pass
  // `isNews` as false if nothing changed for others.
  const currentComments = async (key: string, reader: CommentViewer, isNews = true) => {
    if (isNews) notifyCommentsChanged(service, key)
    return commentsOf(db, key, reader)
  }

  /** Marks notifications as read if they are about threads that the user has just read in the file. */
  const markNotificationsAsRead = async (
    key: string,
    threadIds: readonly string[],
    { user, now }: CommentViewer,
  ) => {
    // New counts are sent only if notifications were marked, and after the transaction, so that
    // they reflect committed rows.
    if (await db.tx((t) => markThreadNotificationsRead(t, user.id, key, threadIds, now)))
      await sendNotificationCounts(service, user.id)
  }

  serve('GET /files/:key/comments', (call) => commentsOf(db, call.params.key, viewerOf(call)))

  serve('POST /files/:key/comments', async (call) => {
    const { params, body } = call
    const writer = requireCommenter(call)
    // This comes before the comment is stored, so sending an existing comment again uses up the
    // limit too.
    await enforceCommentRateLimit(service, writer.user.id)
    const isNew = await db.tx((t) => addComment(t, params.key, body, writer))
    // Must come after the transaction, because `notifyOfComment` reads the new comment back from
    // the database. If a client repeats its request, `isNew` is false and nobody is notified
    // twice.
    if (isNew) await notifyOfComment(service, call.access.file, body, writer)
    // Whoever replies has read the thread. A comment without `threadId` starts a new thread, so
    // there are no earlier notifications to mark.
    if (body.threadId) await markNotificationsAsRead(params.key, [body.threadId], writer)
    return currentComments(params.key, writer, isNew)
  })

  serve('POST /files/:key/comments/carried', async (call) => {
    const { key } = call.params
    const writer = requireCommenter(call)
    // Counts as one towards the limit, however many comments the request carries.
    await enforceCommentRateLimit(service, writer.user.id)
    // One transaction for the whole list: if one comment fails, none is kept, and the client can
    // send the same list again.
    await db.tx(async (t) => {
      for (const { resolved, reactions, ...comment } of call.body.comments) {
        // An earlier attempt may have imported this comment already. Skip it, because it may have been changed since.
        if (!(await addComment(t, key, comment, writer))) continue
        // `addComment` gets neither the reactions nor the resolved state, so both are applied
        // afterwards, in the name of the user who imports.
        for (const emoji of reactions) await setReaction(t, key, comment.id, emoji, true, writer)
        if (resolved) await changeComment(t, key, comment.id, { resolved }, writer)
      }
    })
    // One notice covers the whole list. `notifyOfComment` isn't called, so importing old comments
    // sends no notifications to the people they mention.
    notifyCommentsChanged(service, key)
    return {}
  })

  serve('PATCH /files/:key/comments/:id', async (call) => {
    const { key, id } = call.params
    const writer = requireCommenter(call)
    await db.tx((t) => changeComment(t, key, id, call.body, writer))
    return currentComments(key, writer)
  })

  serve('DELETE /files/:key/comments/:id', async (call) => {
    const { key, id } = call.params
    const writer = requireCommenter(call)
    await db.tx((t) => removeComment(t, key, id, writer))
    return currentComments(key, writer)
  })

  // Only the user's own view changes, so other clients aren't notified.
  serve('POST /files/:key/comments/read', async (call) => {
    const { params, body } = call
    const reader = viewerOf(call)
    // If `read` is false, the threads become unread again, but notifications about them stay as
    // they are.
    await db.tx((t) => markThreadsRead(t, params.key, body.threadIds, body.read, reader))
    if (body.read) await markNotificationsAsRead(params.key, body.threadIds, reader)
    return currentComments(params.key, reader, false)
  })

  const changeReaction = async (
    call: { params: { key: string; id: string }; caller: Caller; access: Access },
    emoji: string,
    on: boolean,
  ) => {
    const { key, id } = call.params
    const writer = requireCommenter(call)
    // False if the reaction already was in the requested state, so a repeated request tells nobody
    // again.
    const changed = await db.tx((t) => setReaction(t, key, id, emoji, on, writer))
    // The request names only the comment, so its author and thread are looked up. Nothing is found
    // if the comment is gone or its author has no row in `users`, and then no notification is
    // sent.
    const comment = await firstRow(
      db.all<{ user_id: string; thread_id: string }>(
        `SELECT c.user_id, c.thread_id FROM comments c JOIN users u ON u.id = c.user_id
         WHERE c.file_key = $1 AND c.id = $2`,
        [key, id],
      ),
    )
    if (on && changed && comment && comment.user_id !== writer.user.id) {
      const { user_id: userId, thread_id: threadId } = comment
      await sendNotifications(service, [
        { userId, kind: 'reaction', actorId: writer.user.id, fileKey: key, threadId },
      ])
    }
    return currentComments(key, writer, changed)
  }
  serve('PUT /files/:key/comments/:id/reactions', (call) => changeReaction(call, call.body.emoji, true))
  serve('DELETE /files/:key/comments/:id/reactions', (call) => changeReaction(call, call.query.emoji, false))
}

async function enforceCommentRateLimit(service: Service, userId: string) {
  const kind = 'comments_per_minute'
  // Unless one of these two settings is present, there is no limit and the counter isn't touched.
  if (!service.faults.limits && service.faults.quota[kind] === undefined) return
  const limit = await limitOf(service, service.db, userId, kind)
  // The counter goes up before the comparison, so refused requests count too. With a limit of 3,
  // the third request passes and the fourth is refused.
  const { n } = await incrementCounter(service, `user:${userId}`, kind, MINUTE_MS)
  if (n > limit) throw new Refusal('quota_exceeded', 'That was fast. Go on in a minute.', { kind, limit })
}

/** Notifies the users whom a new comment concerns: those it mentions, and those who wrote in the thread before. */
async function notifyOfComment(
  service: Service,
  file: FileRow,
  { id, threadId }: { id: string; threadId: string | null },
  { user }: CommentViewer,
) {
  const { db } = service
  const { key } = file
  // A thread has the ID of its first comment. Comment `a` with `threadId` null belongs to thread
  // `a`, and a reply `b` with `threadId` `a` does too.
  const thread = threadId ?? id
  const [members, rows] = await Promise.all([
    mentionablePeople(db, file),
    db.all<{ id: string; user_id: string; mentions: string; email: string }>(
      `SELECT c.id, c.user_id, c.mentions, u.email FROM comments c JOIN users u ON u.id = c.user_id
       WHERE c.file_key = $1 AND c.thread_id = $2`,
      [key, thread],
    ),
  ])
  const known = new Set(members.map(({ userId }) => userId))
  // Also notify users who have written in this thread but have the file only by its link. `sendNotifications` leaves
  // them out if the link no longer works for them.
  const visitors = rows.filter((row) => !known.has(row.user_id))
  // Mentions come from the new comment, participants from the others in the thread. If the new
  // comment was deleted in the meantime, it mentions nobody. Members without a `userId` are left
  // out, because a notification needs one.
  const hears = commentRecipients({
    actor: user.id,
    mentions: JSON.parse(rows.find((row) => row.id === id)?.mentions ?? '[]'),
    participants: rows.filter((row) => row.id !== id).map((row) => row.user_id),
    members: [
      ...members.flatMap(({ userId, email, byTeam }) => (userId ? [{ id: userId, email, byTeam }] : [])),
      ...visitors.map(({ user_id, email }) => ({ id: user_id, email })),
    ],
  })
  await sendNotifications(
    service,
    [...hears].map(([userId, kind]) => ({ userId, kind, actorId: user.id, fileKey: key, threadId: thread })),
  )
}
