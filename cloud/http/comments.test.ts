/*
 * Checks, through requests to a running test service, who is told about comments and edit requests
 * on a file, and who may read or change them. All tests share one service, so what a person finds
 * in their notifications can depend on an earlier test, while each test adds a file of its own.
 * Within a test the order of calls matters, because later checks rely on comments, memberships and
 * answers that earlier calls created or changed.
 */
import { once } from 'node:events'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { CLOSE } from '../../src/shared/cloud/room.ts'
import { collectNotifications, connectToNotifications } from '../testing/inbox.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(() => cloud.stop())

const ANCHOR = { pageId: '0:1', x: 1, y: 2, nodeId: null, offset: null }

it('notifies members of comments that concern them, unless they lost access to the file', async () => {
  const key = await cloud.addFile({ name: 'Plan', link_access: 'viewer' })
  const { viewer } = cloud.people
  // Listening has to start before the comment is posted, or its notification could be sent before
  // anyone collects it.
  const { heard, close } = await collectNotifications(cloud, 'viewer')

  // A null `threadId` starts a new thread, which takes the id of its first comment. That is why
  // the notification below has the `threadId` `c_first1`.
  const body = { id: 'c_first1', threadId: null, message: 'Look', mentions: [viewer.id], anchor: ANCHOR }
  const posted = await cloud.call('editor', 'POST /files/:key/comments', { params: { key }, body })
  expect(posted.json).toMatchObject({ canResolveAny: true, threads: [{ number: 1, unread: false }] })
  // The notification arrives separately from the response to the post, so the check is repeated
  // until it passes or times out.
  await vi.waitFor(() =>
    expect(heard.at(-1)).toMatchObject({
      t: 'notifications',
      unread: 1,
      desktop: true,
      item: {
        kind: 'mention',
        fileKey: key,
        threadId: 'c_first1',
        fileName: 'Plan',
        actor: { name: 'editor' },
      },
    }),
  )
  const report = await cloud.call('viewer', 'GET /files/:key/report', { params: { key } })
  expect(report.json.comments).toEqual({ threads: 1, open: 1 })
  // Users who only have the file's link can read and write comments, but aren't notified of them.
  expect(await cloud.statusForEveryUser('GET /files/:key/comments', { params: { key } })).toEqual([
    ...[200, 200, 200, 200, 401, 403],
  ])
  expect((await cloud.call('stranger', 'GET /notifications')).json).toMatchObject({ items: [] })
  const others = { params: { key, id: 'c_first1' }, body: { message: 'Mine' } }
  expect((await cloud.call('viewer', 'PATCH /files/:key/comments/:id', others)).status).toBe(403)

  // The file's link still allows viewing, so the empty list shows that losing membership is enough
  // to hide earlier notifications, and that they no longer count as unread.
  await cloud.call('owner', 'DELETE /files/:key/members/:email', { params: { key, email: viewer.email } })
  expect((await cloud.call('viewer', 'GET /notifications')).json).toMatchObject({ items: [], unread: 0 })

  const stranger = connectToNotifications(cloud, 'wrong')
  expect((await once(stranger, 'close'))[0]).toBe(CLOSE.access)
  close()
})

it('imports the comments of a file that is being shared once, and notifies nobody', async () => {
  const key = await cloud.addFile()
  const said = (id: string, more = {}) => ({
    id,
    threadId: null,
    message: id,
    anchor: ANCHOR,
    reactions: ['👍'],
    mentions: [cloud.people.viewer.id],
    ...more,
  })
  // Three comments make two threads, because `c_answer` names `c_first1` as its thread. The
  // threads are numbered 1 and 2 in the order given here.
  const body = {
    comments: [
      said('c_first1', { resolved: true }),
      said('c_answer', { threadId: 'c_first1' }),
      said('c_other1'),
    ],
  }
  // Comparing with the count from before the import keeps the check independent of notifications
  // that other tests left behind.
  const before = (await cloud.call('viewer', 'GET /notifications')).json.unread
  const carried = { params: { key }, body }
  // The loop runs once for each of the string's five characters. Every repetition must succeed,
  // yet the check below still expects exactly two threads, so repeating an import must not add
  // duplicates.
  for (const _ of 'twice')
    expect((await cloud.call('owner', 'POST /files/:key/comments/carried', carried)).status).toBe(200)
  const { threads } = (await cloud.call('owner', 'GET /files/:key/comments', { params: { key } })).json
  expect(threads).toMatchObject([
    { number: 1, comments: [{ reactions: [{ emoji: '👍' }] }, { message: 'c_answer' }] },
    { number: 2, resolvedAt: null },
  ])
  expect((threads[0] as { resolvedAt: unknown }).resolvedAt).not.toBeNull()
  expect((await cloud.call('viewer', 'GET /notifications')).json.unread).toBe(before)
  const taken = { params: { key }, body: { comments: [said('c_other1')] } }
  expect((await cloud.call('editor', 'POST /files/:key/comments/carried', taken)).status).not.toBe(200)
})

it('lets editors answer requests for permission to edit in their notifications', async () => {
  const key = await cloud.addFile()
  await cloud.call('viewer', 'POST /files/:key/requests', { params: { key } })
  const asked = (await cloud.call('editor', 'GET /notifications', { query: { filter: 'requests' } })).json
  const [request] = asked.items as { id: string }[]
  expect(asked.pending).toBe(1)
  const answer = { params: { id: request!.id }, query: {}, body: { approve: true } }
  // The stranger has to try first, while the request is still open. The editor's answer then
  // brings `pending` from 1 to 0, which shows that the refused attempt didn't settle it.
  expect((await cloud.call('stranger', 'POST /notifications/:id/answer', answer)).status).toBe(404)
  expect((await cloud.call('editor', 'POST /notifications/:id/answer', answer)).json).toMatchObject({
    pending: 0,
  })
  expect((await cloud.call('viewer', 'GET /files/:key', { params: { key } })).json.role).toBe('editor')
  const news = (await cloud.call('viewer', 'GET /notifications')).json.items as { kind: string }[]
  expect(news[0]?.kind).toBe('request-approved')
  // The owner's notification about the request doesn't wait for an answer any more.
  expect((await cloud.call('owner', 'GET /notifications')).json.pending).toBe(0)
})
