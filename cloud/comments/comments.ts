/*
 * Stores a file's comments, reactions and read marks in the database and turns the rows into
 * threads for one viewer. A thread has no record of its own here: the comment whose `id` equals
 * its `thread_id` starts it, and that row carries the number, the anchor and the resolved state.
 * Writes validate client input first, load the row they act on through `requireComment`, and
 * compare its `user_id` with the viewer to decide on rights. Nothing here checks access to the
 * file itself, so callers pass a viewer whose `edits` is already settled.
 */
import {
  COMMENT_ID,
  type CommentReaction,
  type CommentsState,
  type CommentUser,
} from '../../src/shared/comments/records.ts'
import { buildThreads } from '../../src/shared/comments/threads.ts'
import {
  cleanAnchor,
  cleanEmoji,
  cleanFormattedText,
  cleanMentions,
  validateMessage,
} from '../../src/shared/comments/validate.ts'
import { isStoreError } from '../../src/shared/store/index.ts'
import { type Db, firstRow, placeholders } from '../engines/db.ts'
import { forbidden, notFound, Refusal } from '../refusal.ts'

/** The user who reads or changes a file's comments. */
export interface CommentViewer {
  /**
   * An empty `name` or `picture` is allowed; `commentsOf` replaces them with the email address and
   * null.
   */
  user: { id: string; name: string; email: string; picture: string }
  /** Whether the user may edit the file. Editors may resolve, move and delete the comments of others. */
  edits: boolean
  /**
   * The time written to every timestamp of a call, so a new comment and its author's read mark get
   * the same value.
   */
  now: number
}

interface CommentRow {
  id: string
  thread_id: string
  user_id: string
  message: string
  /**
   * JSON text, or null for a message without formatting data.
   */
  meta: string | null
  /**
   * JSON array as text. `mentionsOf` compares it with the literal `[]` to skip comments that
   * mention nobody.
   */
  mentions: string
  created_at: number
  edited_at: number | null
  /**
   * Set only on the comment that starts a thread; replies hold null.
   */
  number: number | null
  anchor: string | null
  /**
   * Written together with `resolved_by`: both are set when a thread is resolved, and both are null
   * when it is reopened.
   */
  resolved_at: number | null
  resolved_by: string | null
}

/**
 * Returns a file's comments as one user sees them. The email addresses of other users are left out, because anyone with
 * an open link to the file can read the comments.
 */
export async function commentsOf(
  db: Db,
  key: string,
  { user, edits }: CommentViewer,
): Promise<Omit<CommentsState, 'fileKey' | 'shared' | 'error'>> {
  // The queries don't depend on each other, so they run together. The second sort column keeps the
  // order stable when two rows have the same time.
  const [rows, reacted, reads] = await Promise.all([
    db.all<CommentRow>('SELECT * FROM comments WHERE file_key = $1 ORDER BY created_at, id', [key]),
    db.all<{ comment_id: string; emoji: string; user_id: string; at: number }>(
      'SELECT comment_id, emoji, user_id, at FROM comment_reactions WHERE file_key = $1 ORDER BY at, user_id',
      [key],
    ),
    db.all<{ thread_id: string; at: number }>(
      'SELECT thread_id, at FROM comment_reads WHERE file_key = $1 AND user_id = $2',
      [key, user.id],
    ),
  ])
  const me: CommentUser = { ...user, name: user.name || user.email, picture: user.picture || null }
  // May contain duplicates and nulls, which `readCommentUsers` drops.
  const ids = [...rows.flatMap((row) => [row.user_id, row.resolved_by]), ...reacted.map((row) => row.user_id)]
  const people = await readCommentUsers(db, ids)
  // Must follow the lookup: it replaces the viewer's entry, which has no email address, with the
  // full one.
  people.set(me.id, me)
  // An ID without a row in `users` yields a nameless user, so the comment can still be shown.
  const person = (id: string): CommentUser => people.get(id) ?? { id, name: '', email: null, picture: null }

  const reactions = new Map<string, CommentReaction[]>()
  // Rows arrive by time, so the first use of an emoji sets its position and `createdAt`. For
  // example, 👍 from A at 10, 🎉 from B at 20 and 👍 from C at 30 give 👍 with A and C, created at 10,
  // then 🎉 with B, created at 20.
  for (const { comment_id, emoji, user_id, at } of reacted) {
    const all = reactions.get(comment_id) ?? []
    reactions.set(comment_id, all)
    const known = all.find((each) => each.emoji === emoji)
    if (known) known.users.push(person(user_id))
    else all.push({ emoji, users: [person(user_id)], createdAt: at })
  }
  // Each reply gets the thread's first comment as its parent, so threads are only one level deep.
  const threads = buildThreads(
    rows.map((row) => ({
      comment: {
        id: row.id,
        threadId: row.thread_id,
        parentId: row.id === row.thread_id ? null : row.thread_id,
        user: person(row.user_id),
        message: row.message,
        ...(row.meta && { messageMeta: JSON.parse(row.meta) }),
        mentions: JSON.parse(row.mentions),
        createdAt: row.created_at,
        editedAt: row.edited_at,
        reactions: reactions.get(row.id) ?? [],
      },
      number: row.number ?? undefined,
      anchor: row.anchor ? JSON.parse(row.anchor) : undefined,
      resolvedAt: row.resolved_at,
      resolvedBy: row.resolved_by ? person(row.resolved_by) : null,
    })),
    Object.fromEntries(reads.map(({ thread_id, at }) => [thread_id, at])),
    me.id,
  )
  return { me, canResolveAny: edits, canDeleteAny: edits, threads }
}

/**
 * Returns the comments that mention an email address, the oldest first. When an account with that address gets access
 * to the file, it is notified of them.
 */
export async function mentionsOf(
  t: Db,
  fileKey: string,
  email: string,
): Promise<{ actorId: string; threadId: string; at: number }[]> {
  const rows = await t.all<{ actorId: string; threadId: string; at: number; mentions: string }>(
    `SELECT user_id AS "actorId", thread_id AS "threadId", created_at AS at, mentions FROM comments
     WHERE file_key = $1 AND mentions <> '[]' ORDER BY created_at, id`,
    [fileKey],
  )
  // Compares whole array entries, so an address that is merely part of a longer one doesn't match.
  // The comparison is case-sensitive.
  return rows.filter(({ mentions }) => JSON.parse(mentions).includes(email))
}

/**
 * Limits the parameters of a single query: 1200 IDs are read as 500, 500 and 200.
 */
const USERS_AT_ONCE = 500

async function readCommentUsers(db: Db, userIds: (string | null)[]): Promise<Map<string, CommentUser>> {
  // If no IDs remain, the loop below doesn't run, which avoids a query with an empty `IN` list.
  const wanted = [...new Set(userIds)].filter((id) => id !== null)
  const people = new Map<string, CommentUser>()
  for (let from = 0; from < wanted.length; from += USERS_AT_ONCE) {
    const some = wanted.slice(from, from + USERS_AT_ONCE)
    const found = await db.all<{ id: string; name: string; picture: string }>(
      `SELECT id, name, picture FROM users WHERE id IN ${placeholders(some.length)}`,
      some,
    )
    for (const { id, name, picture } of found)
      people.set(id, { id, name, email: null, picture: picture || null })
  }
  return people
}

/** Runs a validation function, and converts its error to a response for the client. */
function refuseIfInvalid<T>(validateInput: () => T): T {
  try {
    return validateInput()
  } catch (error) {
    // Only store errors describe bad input. Others are rethrown unchanged, so that they aren't
    // reported as the client's mistake.
    if (isStoreError(error)) throw new Refusal('invalid', error.message)
    throw error
  }
}

/**
 * The formatting is cleaned against the validated message, not the raw one, so the message must be
 * validated first.
 */
function cleanCommentBody(body: CommentBody) {
  const message = refuseIfInvalid(() => validateMessage(body.message))
  return {
    message,
    mentions: cleanMentions(body.mentions),
    meta: cleanFormattedText(body.messageMeta, message),
  }
}

/**
 * The fields are `unknown` because they come from the client; use them only through
 * `cleanCommentBody`.
 */
interface CommentBody {
  message: unknown
  mentions?: unknown
  messageMeta?: unknown
}

/**
 * Adds a comment. Returns false if it exists already because the request was repeated. Call this inside a transaction.
 */
export async function addComment(
  t: Db,
  fileKey: string,
  body: CommentBody & { id: string; threadId: string | null; anchor?: unknown },
  { user, now }: CommentViewer,
): Promise<boolean> {
  const { id, threadId } = body
  if (!COMMENT_ID.test(id)) throw new Refusal('invalid', 'id')
  const { message, mentions, meta } = cleanCommentBody(body)
  // An anchor sent with a reply is ignored, because the place belongs to the thread's first
  // comment.
  const anchor = threadId ? null : cleanAnchor(body.anchor)
  if (!threadId && !anchor) throw new Refusal('invalid', 'A new comment needs its place')
  // The ID must name the first comment of a thread in this file. Replying to the ID of a reply is
  // answered with "not found".
  if (threadId) await requireComment(t, fileKey, threadId, true)
  // For a new thread `$2` equals `$3`, and it gets the file's highest number plus one: 1 in a file
  // without threads, 8 if the highest is 7. For a reply the `CASE` has no match and gives null.
  const added = await t.all(
    `INSERT INTO comments (file_key, id, thread_id, user_id, message, meta, mentions, created_at, anchor, number)
     VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9,
       CASE WHEN $2 = $3 THEN (SELECT COALESCE(MAX(number), 0) + 1 FROM comments WHERE file_key = $1) END)
     ON CONFLICT (file_key, id) DO NOTHING RETURNING id`,
    [
      ...[fileKey, id, threadId ?? id, user.id, message, meta ? JSON.stringify(meta) : null],
      ...[JSON.stringify(mentions), now, anchor && JSON.stringify(anchor)],
    ],
  )
  // No returned row means that the ID exists in this file. From the same author this counts as a
  // repeated request and changes nothing; from another user the ID is refused.
  if (added.length === 0) {
    if ((await requireComment(t, fileKey, id)).user_id !== user.id) throw new Refusal('taken', 'id')
    return false
  }
  // Otherwise the author's own comment could leave the thread unread for them.
  await markThreadsRead(t, fileKey, [threadId ?? id], true, { user, now })
  return true
}

/**
 * Searches by file and ID together, so a comment of another file is reported as not found. With
 * `mustStartThread`, so is a reply.
 */
async function requireComment(
  t: Db,
  fileKey: string,
  commentId: string,
  mustStartThread = false,
): Promise<CommentRow> {
  const row = await firstRow(
    t.all<CommentRow>('SELECT * FROM comments WHERE file_key = $1 AND id = $2', [fileKey, commentId]),
  )
  if (!row || (mustStartThread && row.thread_id !== commentId)) throw notFound()
  return row
}

/**
 * Changes a comment's text, or resolves or moves a thread. Only the author can change the text. A thread can be
 * resolved and moved by the user who started it, and by all users who may edit the file.
 */
export async function changeComment(
  t: Db,
  fileKey: string,
  commentId: string,
  change: Partial<CommentBody> & { resolved?: boolean; anchor?: unknown },
  { user, edits, now }: CommentViewer,
): Promise<void> {
  // Compares with undefined because `resolved: false` is a change too: it reopens the thread.
  const isThread = change.resolved !== undefined || change.anchor !== undefined
  const row = await requireComment(t, fileKey, commentId, isThread)
  const owns = row.user_id === user.id
  if (change.message !== undefined) {
    if (!owns) throw forbidden()
    // The three columns are replaced together, so mentions or formatting left out of the change
    // don't keep their old values. Without a `message`, both are ignored.
    const { message, mentions, meta } = cleanCommentBody(change as CommentBody)
    await t.all(
      'UPDATE comments SET message = $3, mentions = $4, meta = $5, edited_at = $6 WHERE file_key = $1 AND id = $2',
      [fileKey, commentId, message, JSON.stringify(mentions), meta ? JSON.stringify(meta) : null, now],
    )
  }
  // Stricter than for text in one way and looser in another: the row must start a thread, but
  // editors may change it too.
  if (isThread && !owns && !edits) throw forbidden()
  if (change.resolved !== undefined)
    await t.all('UPDATE comments SET resolved_at = $3, resolved_by = $4 WHERE file_key = $1 AND id = $2', [
      ...[fileKey, commentId, change.resolved ? now : null, change.resolved ? user.id : null],
    ])
  if (change.anchor === undefined) return
  const anchor = cleanAnchor(change.anchor)
  if (!anchor) throw new Refusal('invalid', 'anchor')
  await t.all('UPDATE comments SET anchor = $3 WHERE file_key = $1 AND id = $2', [
    ...[fileKey, commentId, JSON.stringify(anchor)],
  ])
}

/** Deletes a comment, or the whole thread if it is the first comment. */
export async function removeComment(
  t: Db,
  fileKey: string,
  commentId: string,
  { user, edits }: CommentViewer,
): Promise<void> {
  const row = await requireComment(t, fileKey, commentId)
  if (row.user_id !== user.id && !edits) throw forbidden()
  // For a reply, the `thread_id` condition matches nothing, because threads are named after their
  // first comment; only the reply itself goes.
  const gone = await t.all<{ id: string }>(
    'DELETE FROM comments WHERE file_key = $1 AND (id = $2 OR thread_id = $2) RETURNING id',
    [fileKey, commentId],
  )
  // Reactions are stored by comment, not by thread, so the returned IDs are needed to find those
  // of deleted replies.
  for (const { id: comment } of gone)
    await t.all('DELETE FROM comment_reactions WHERE file_key = $1 AND comment_id = $2', [fileKey, comment])
  await t.all('DELETE FROM comment_reads WHERE file_key = $1 AND thread_id = $2', [fileKey, commentId])
}

/**
 * Keeps one row per user and thread. Marking as unread doesn't delete the row but sets its time to
 * 0, and a later call overwrites it.
 */
export async function markThreadsRead(
  t: Db,
  fileKey: string,
  threadIds: readonly string[],
  read: boolean,
  { user, now }: Pick<CommentViewer, 'user' | 'now'>,
): Promise<void> {
  for (const id of new Set(threadIds))
    await t.all(
      // select from the existing comments, so that unknown threads are ignored
      `INSERT INTO comment_reads (file_key, thread_id, user_id, at)
       SELECT file_key, id, $3, $4 FROM comments WHERE file_key = $1 AND id = $2 AND thread_id = $2
       ON CONFLICT (file_key, thread_id, user_id) DO UPDATE SET at = excluded.at`,
      [fileKey, id, user.id, read ? now : 0],
    )
}

/** Adds or removes a reaction. Returns whether anything has changed. */
export async function setReaction(
  t: Db,
  fileKey: string,
  commentId: string,
  rawEmoji: unknown,
  isAdded: boolean,
  { user, now }: CommentViewer,
): Promise<boolean> {
  const emoji = refuseIfInvalid(() => cleanEmoji(rawEmoji))
  // An unknown comment is answered with "not found", which keeps it apart from the result false
  // for a reaction that was already as requested.
  await requireComment(t, fileKey, commentId)
  // Both statements return a row only if they changed one, so adding a reaction twice gives true,
  // then false.
  const changed = isAdded
    ? await t.all(
        `INSERT INTO comment_reactions (file_key, comment_id, emoji, user_id, at) VALUES ($1, $2, $3, $4, $5)
         ON CONFLICT (file_key, comment_id, emoji, user_id) DO NOTHING RETURNING at`,
        [fileKey, commentId, emoji, user.id, now],
      )
    : await t.all(
        `DELETE FROM comment_reactions WHERE file_key = $1 AND comment_id = $2 AND emoji = $3 AND user_id = $4
         RETURNING at`,
        [fileKey, commentId, emoji, user.id],
      )
  return changed.length > 0
}
