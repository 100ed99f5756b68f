/*
 * Tests comments, the rules for who is notified, and stored notifications by calling their
 * functions directly on a temporary SQLite database. The database and the clock are shared by the
 * whole file, so the order of the tests matters: the second one continues with the thread from the
 * first and ends by deleting it. The test of the notification rules needs no database.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { DEFAULT_NOTIFICATION_PREFS } from '../../src/shared/notifications/notification-types.ts'
import type { Db } from '../engines/db.ts'
import { openSqlite } from '../engines/sqlite.ts'
import {
  addComment,
  type CommentViewer,
  changeComment,
  commentsOf,
  markThreadsRead,
  removeComment,
  setReaction,
} from './comments.ts'
import { commentRecipients, wantsDesktopNotification, wantsEmail } from './notification-rules.ts'
import {
  deleteNotificationsOfFile,
  listNotifications,
  markNotificationsRead,
  storeOrMergeNotification,
} from './notifications.ts'

let folder: string
let db: Db
/**
 * A clock that the tests move by hand. Each action gets a later time than the one before, so
 * sorting by time and unread marks don't depend on the speed of the test.
 */
let now = 1000
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'mirelo-comments-'))
  db = await openSqlite(folder, await readFile(new URL('../schema.sql', import.meta.url), 'utf8'))
  for (const id of ['ann', 'bo', 'cy'])
    await db.all("INSERT INTO users (id, email, provider, name, created_at) VALUES ($1, $2, 'dev', $3, 0)", [
      ...[id, `${id}@x.y`, id.toUpperCase()],
    ])
})
afterAll(async () => {
  // The database is closed before its folder is deleted, as an open file can block this on some
  // systems.
  await db.close()
  await rm(folder, { recursive: true, force: true })
})

/**
 * Each call takes the next moment of the clock, so call it anew for each action. `edits` says
 * whether the user may edit the file.
 */
const as = (id: string, edits = false): CommentViewer => {
  const user = { id, name: id.toUpperCase(), email: `${id}@x.y`, picture: '' }
  return { user, edits, now: now++ }
}
const ANCHOR = { pageId: '0:1', x: 1, y: 2, nodeId: null, offset: null }

it('stores threads, and marks what each user hasn’t read', async () => {
  const first = { id: 'c_first1', threadId: null, message: ' Hello ', anchor: ANCHOR, mentions: ['bo'] }
  expect(await addComment(db, 'F', first, as('ann'))).toBe(true)
  // Sending the same comment again adds nothing and returns false, so a client can repeat a
  // request. The same ID from another user is refused.
  expect(await addComment(db, 'F', first, as('ann'))).toBe(false)
  await expect(addComment(db, 'F', first, as('bo'))).rejects.toMatchObject({ code: 'taken' })
  // The link's scheme could run a script when clicked. The text and style are kept, but the link
  // must be gone when the comment is read below.
  const link = [{ t: 'Hi', link: 'javascript:x', styles: ['b'] }]
  await addComment(
    db,
    'F',
    { id: 'c_reply1', threadId: 'c_first1', message: 'Hi', messageMeta: link },
    as('bo'),
  )
  await setReaction(db, 'F', 'c_reply1', '👍', true, as('ann'))
  expect(await setReaction(db, 'F', 'c_reply1', '👍', true, as('ann'))).toBe(false)
  const { threads, me } = await commentsOf(db, 'F', as('ann'))
  expect(me.email).toBe('ann@x.y')
  // Ann started the thread, but Bo's reply makes it unread for her. The spaces around her message
  // were trimmed.
  expect(threads).toMatchObject([
    { number: 1, unread: true, anchor: ANCHOR, comments: [{ message: 'Hello' }, {}] },
  ])
  // Ann gets her own address in `me`, but other people's addresses are left out.
  expect(threads[0]!.comments[1]).toMatchObject({
    user: { name: 'BO', email: null },
    messageMeta: [{ t: 'Hi', styles: ['b'] }],
    reactions: [{ emoji: '👍', users: [{ id: 'ann' }] }],
  })
  // An unknown thread ID is ignored, and doesn't stop the others from being marked.
  await markThreadsRead(db, 'F', ['c_first1', 'c_nowhere'], true, as('ann'))
  expect((await commentsOf(db, 'F', as('ann'))).threads[0]!.unread).toBe(false)
  expect((await commentsOf(db, 'G', as('ann'))).threads).toEqual([])
})

it('users can change only their own comments, and editors can resolve all threads', async () => {
  const refused = { code: 'forbidden' }
  // The right to edit the file isn't enough to change someone else's text.
  await expect(changeComment(db, 'F', 'c_first1', { message: 'x' }, as('bo', true))).rejects.toMatchObject(
    refused,
  )
  // Cy neither wrote the comment nor may edit the file, so he can't resolve the thread. With edit
  // rights, he can further below.
  await expect(changeComment(db, 'F', 'c_first1', { resolved: true }, as('cy'))).rejects.toMatchObject(
    refused,
  )
  await expect(removeComment(db, 'F', 'c_reply1', as('ann'))).rejects.toMatchObject(refused)
  // Bo wrote this comment, but it belongs to another file than the one given, so it isn't found.
  await expect(removeComment(db, 'G', 'c_reply1', as('bo'))).rejects.toMatchObject({ code: 'not_found' })
  await expect(changeComment(db, 'F', 'c_first1', { message: ' ' }, as('ann'))).rejects.toMatchObject({
    code: 'invalid',
  })
  await changeComment(db, 'F', 'c_first1', { resolved: true }, as('cy', true))
  expect((await commentsOf(db, 'F', as('ann'))).threads[0]).toMatchObject({ resolvedBy: { id: 'cy' } })
  // Removing a thread's first comment removes the whole thread, with its replies, reactions and
  // read marks. It was the only thread, so all three tables must be empty.
  await removeComment(db, 'F', 'c_first1', as('ann'))
  for (const table of ['comments', 'comment_reactions', 'comment_reads'])
    expect(await db.all(`SELECT * FROM ${table}`)).toEqual([])
})

it('notifies each person once, and only people with access to the file', () => {
  const members = ['ann', 'bo', 'cy', 'di'].map((id) => ({ id, email: `${id}@x.y` }))
  // Each person gets one reason, the most specific. Bo was mentioned and also took part, so he
  // gets "mention". Di only has access, so she gets "comment". Ann is the one who acted and the
  // stranger isn't a member, so neither is told.
  const hear = commentRecipients({
    actor: 'ann',
    mentions: ['bo@x.y', 'stranger'],
    participants: ['ann', 'bo', 'cy'],
    members,
  })
  expect([...hear]).toEqual([
    ['bo', 'mention'],
    ['cy', 'reply'],
    ['di', 'comment'],
  ])
  const prefs = DEFAULT_NOTIFICATION_PREFS
  const kinds = ['mention', 'reply', 'comment', 'dev_ready']
  expect(kinds.map((kind) => wantsEmail(prefs, kind))).toEqual([true, true, false, true])
  // With "mentions", replies still come through and only plain comments are silenced. Kinds that
  // aren't about comments aren't affected.
  const quiet = { ...prefs, desktop: { enabled: true, comments: 'mentions' as const } }
  expect(kinds.map((kind) => wantsDesktopNotification(quiet, kind))).toEqual([true, true, false, true])
})

it('lists notifications in pages, and groups unread ones', async () => {
  const news = (threadId: string) => ({ userId: 'bo', kind: 'reply', actorId: 'ann', fileKey: 'F', threadId })
  // The two notifications of thread "a" become one entry with a count of 2. With "b", "c" and the
  // edit request, this makes four unread entries.
  for (const thread of ['a', 'a', 'b', 'c']) await storeOrMergeNotification(db, news(thread), now++)
  await storeOrMergeNotification(
    db,
    { userId: 'bo', kind: 'edit-request', actorId: 'cy', fileKey: 'G' },
    now++,
  )
  const page = await listNotifications(db, 'bo', { limit: 2 })
  expect(page).toMatchObject({ unread: 4, pending: 1, items: [{ kind: 'edit-request' }, { threadId: 'c' }] })
  // `next` from the first page continues the list with older entries. These two are the last, so
  // there is no further page.
  const older = await listNotifications(db, 'bo', { limit: 2, before: page.next })
  expect(older.items).toMatchObject([{ threadId: 'b' }, { threadId: 'a', count: 2, actor: { name: 'ANN' } }])
  expect(older.next).toBeUndefined()
  // Ann marks everything as read, but this must not touch Bo's entries.
  await markNotificationsRead(db, 'ann', null, true, now)
  await markNotificationsRead(db, 'bo', [older.items[1]!.id], true, now)
  // The entry for "a" was read, so the new one isn't merged into it and starts again with a count
  // of 1. Together with "b", "c" and the edit request, four are unread again.
  await storeOrMergeNotification(db, news('a'), now++)
  expect(await listNotifications(db, 'bo', { filter: 'unread' })).toMatchObject({
    unread: 4,
    items: [{ count: 1 }, {}, {}, {}],
  })
  // The same thread ID in another file gets its own entry, which must survive when the entries of
  // the first file are deleted.
  await storeOrMergeNotification(db, { ...news('a'), fileKey: 'H' }, now++)
  await deleteNotificationsOfFile(db, 'bo', 'F')
  expect((await listNotifications(db, 'bo', {})).items).toMatchObject([{ fileKey: 'H' }, { fileKey: 'G' }])
})
