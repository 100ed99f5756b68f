/*
 * Tests the comments service against real record files in a temporary folder and an imitation
 * cloud kept in memory. Each test builds a service over that folder, then changes the cloud's
 * fields to sign in, share the file or make requests fail. Results are checked in three places:
 * the returned state, the imitation's stored threads and its log of requests. Services built
 * within one test share the folder and the clock but no memory, so a second one sees just what was
 * saved.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { CommentsState } from '../../shared/comments/records.ts'
import { StoreError } from '../../shared/store/index.ts'
import { createDiskFileTexts } from '../disk/file-texts.ts'
import { createCommentsApi } from './api.ts'
import { parseComments, serializeComments } from './local-comments.ts'
import { type CommentsCloud, CommentsService } from './service.ts'

const FILE = 'F'.repeat(22)
let folder: string
/**
 * The services read this clock through `now++`, so two readings are never equal. It advances 1 ms
 * per reading, not with real time, so a response stays reusable (2000 ms) throughout a short test.
 */
let now: number
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'comments-'))
  await mkdir(join(folder, FILE))
  now = 1000
})
afterEach(() => rm(folder, { recursive: true }))

const ANCHOR = { pageId: '0:1', x: 10, y: 20, nodeId: null, offset: null }
/**
 * Forty hexadecimal digits, because `blobRefs` finds images by searching the record's text for
 * exactly that pattern.
 */
const SHA1 = 'a'.repeat(40)
const PICTURE = { name: 'a.png', mime: 'image/png', size: 10, sha1: SHA1, width: 4, height: 4 }

/** A simple imitation of the service's comments. */
function server() {
  const said: string[] = []
  const threads: { id: string; number: number; comments: { id: string }[] }[] = []
  const listeners = new Set<(event: { fileKey: string; connection: string }) => void>()
  const notices = new Set<(fileKey: string) => void>()
  // The fields can be changed during a test. The service reads `signedIn` and `roomKey` again for
  // each operation, so a change applies at once, without a new service.
  const cloud = {
    signedIn: false,
    key: null as string | null,
    fails: null as Error | null,
    roomKey: (): string | null => cloud.key,
    async call(method: string, path: string, body?: unknown): Promise<unknown> {
      // Logged before anything can fail, so refused requests are counted too.
      said.push(`${method} ${path}`)
      if (path === '/me') return { id: 'u1', name: 'Ann', email: 'ann@x.y', picture: null }
      // Checked after `/me`, so the user's own name still arrives while requests for comments
      // fail.
      if (cloud.fails) throw cloud.fails
      type Posted = { id: string; threadId: string | null }
      const add = ({ id, threadId }: Posted) => {
        if (threadId) threads.find((each) => each.id === threadId)!.comments.push({ id })
        else threads.push({ id, number: threads.length + 1, comments: [{ id }] })
      }
      // Looks through replies as well as first comments. Only carried comments are filtered this
      // way. A plain POST with a known id adds a second thread, which shows the repeated id to the
      // test about lost responses.
      const isNew = ({ id }: Posted) =>
        !threads.some(({ comments }) => comments.some((each) => each.id === id))
      if (path.endsWith('/carried')) (body as { comments: Posted[] }).comments.filter(isNew).forEach(add)
      else if (method === 'POST' && path.endsWith('/comments')) add(body as Posted)
      const me = { id: 'u1', name: 'Ann' }
      // The copy keeps states that were already returned from changing when `threads` grows later.
      // `canDeleteAny` is deliberately no boolean: the parsed state must contain false for it.
      return { me, canResolveAny: true, canDeleteAny: 1, threads: structuredClone(threads) }
    },
    // Without a `userId` and with an empty name, the service has to fall back to the address: the
    // id becomes the whole address and the name the part before the @.
    members: async () => [{ email: 'bo@x.y', name: '' }],
    onComments: (listener: (fileKey: string) => void) => {
      notices.add(listener)
      return () => notices.delete(listener)
    },
    onFileState: (listener: (event: { fileKey: string; connection: string }) => void) => {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  } satisfies CommentsCloud & Record<string, unknown>
  const connect = () => {
    // The service reacts only when a file's connection becomes live, so a second call in a row
    // would start no upload.
    for (const listener of listeners) listener({ fileKey: FILE, connection: 'live' })
  }
  return { cloud, said, threads, connect }
}

/**
 * With the default cloud, nobody is signed in and `roomKey` returns null, so comments go to the
 * local record.
 */
function service(cloud: CommentsCloud = server().cloud) {
  const host = { ...createDiskFileTexts(folder, folder, 'comments'), now: () => now++, random: Math.random }
  return new CommentsService(host, cloud)
}

const numbers = (state: CommentsState) => state.threads.map(({ number }) => number)

test('a local file keeps its threads, replies, read marks and reactions after a restart', async () => {
  const api = createCommentsApi(service())
  const first = (await api.add(FILE, { message: ' Hello ', anchor: ANCHOR })).threads[0]!
  await api.add(FILE, { message: 'And?', threadId: first.id })
  await api.react(FILE, first.id, '👍', true)
  // Adding the same reaction again must not add the user twice. The check below expects one
  // reaction with one user.
  await api.react(FILE, first.id, '👍', true)
  await api.setResolved(FILE, first.id, true)
  // A new service has nothing in memory, so this state comes from the saved record.
  const { threads, me } = await service().list(FILE)
  expect(threads).toMatchObject([
    {
      number: 1,
      anchor: ANCHOR,
      unread: false,
      resolvedBy: { id: me.id },
      comments: [{}, { message: 'And?' }],
    },
  ])
  expect(threads[0]!.comments[0]).toMatchObject({ message: 'Hello', reactions: [{ users: [{ id: me.id }] }] })
  expect((await api.react(FILE, first.id, '👍', false)).threads[0]!.comments[0]!.reactions).toEqual([])
  expect((await api.remove(FILE, threads[0]!.comments[1]!.id)).threads[0]!.comments).toHaveLength(1)
  // A thread has the id of its first comment, so removing that id removes the thread.
  expect((await api.remove(FILE, first.id)).threads).toEqual([])
})

test('the number of a deleted thread is reused only if it was the last thread', async () => {
  const comments = service()
  const add = () => comments.add(FILE, { message: 'x', anchor: ANCHOR })
  // Both calls start before either has saved. The file's queue runs them one after the other;
  // otherwise both would read the same empty record and one thread would be lost.
  await Promise.all([add(), add()])
  const { threads } = await add()
  await comments.remove(FILE, threads[2]!.id)
  // A new number is one more than the highest that remains. Without thread 3, the highest is 2, so
  // 3 is given again. Without thread 2, the highest is still 3, so the next is 4.
  expect(numbers(await add())).toEqual([1, 2, 3])
  await comments.remove(FILE, threads[1]!.id)
  expect(numbers(await add())).toEqual([1, 3, 4])
})

test('invalid comments are rejected with an explanation, and later ones still work', async () => {
  const comments = service()
  const refused: [unknown, string][] = [
    [{ message: 'x' }, 'A new comment needs its place'],
    [{ message: 'x', anchor: { pageId: '0:1', x: Number.NaN, y: 0 } }, 'A new comment needs its place'],
    [{ message: '  ', anchor: ANCHOR }, 'A comment needs some text'],
    [{ message: 'x'.repeat(10_001), anchor: ANCHOR }, 'A comment can be up to 10,000 characters long'],
    [{ message: 'x', threadId: 'c_missing' }, 'No such thread'],
    [{ attachments: [{ ...PICTURE, mime: 'image/svg+xml' }], anchor: ANCHOR }, 'attachment type'],
    [{ attachments: [{ ...PICTURE, sha1: '../x' }], anchor: ANCHOR }, 'attachment bytes'],
  ]
  // Most of these inputs fail before they reach the file's queue. The missing thread is noticed
  // only inside it, so the successful `add` below also shows that a failed change doesn't block
  // the queue.
  for (const [input, message] of refused) await expect(comments.add(FILE, input)).rejects.toThrow(message)
  const nested = [{ styles: ['b'], children: [] }]
  const { threads } = await comments.add(FILE, { message: 'x', messageMeta: nested, anchor: ANCHOR })
  // Invalid formatting is dropped, and the comment is stored as plain text instead of being
  // refused.
  expect(threads[0]!.comments[0]).not.toHaveProperty('messageMeta')
})

test('an invalid file key reads and writes nothing', async () => {
  const comments = service()
  // The key becomes part of the record's path, and these two would lead out of the folder.
  await expect(comments.add('../other', { message: 'x', anchor: ANCHOR })).rejects.toThrow('No such file')
  await expect(comments.blobRefs('..')).rejects.toThrow('No such file')
})

test('a damaged record is kept with its images, and new comments can be added', async () => {
  const comments = service()
  await comments.add(FILE, { attachments: [PICTURE], anchor: ANCHOR })
  const path = join(folder, FILE, 'comments.json')
  // Cutting off the end makes the JSON incomplete but leaves the image's digest in the text.
  await writeFile(path, (await readFile(path, 'utf8')).slice(0, -5))
  expect(await comments.list(FILE)).toMatchObject({ threads: [], error: expect.stringContaining('read') })
  expect(await comments.blobRefs(FILE)).toEqual([SHA1])
  // Listing only reports the damage. This first write renames the record and starts an empty one,
  // so numbers begin at 1 again.
  expect(numbers(await comments.add(FILE, { message: 'on', anchor: ANCHOR }))).toEqual([1])
  // The new record has no images, so the digest must come from the renamed one.
  expect(await comments.blobRefs(FILE)).toEqual([SHA1])
  // A newer record isn't treated as damaged: the write fails before anything is renamed or saved.
  await writeFile(path, '{"v":2,"comments":[]}')
  await expect(comments.add(FILE, { message: 'x', anchor: ANCHOR })).rejects.toThrow('newer version')
})

test('views share one request, a write replaces its result, and a failed request keeps the last result', async () => {
  const { cloud, said } = server()
  Object.assign(cloud, { signedIn: true, key: 'K/1' })
  const comments = service(cloud)
  const events: string[] = []
  comments.onChange((fileKey) => events.push(fileKey))
  // The second call finds the first request still in progress. Its time is Infinity, so its age is
  // below the limit and both get the same promise.
  await Promise.all([comments.list(FILE), comments.list(FILE)])
  await comments.list(FILE)
  expect(said).toEqual(['GET /files/K%2F1/comments'])
  const { threads, canDeleteAny } = await comments.add(FILE, { message: 'x', anchor: ANCHOR })
  expect([threads.length, canDeleteAny]).toEqual([1, false])
  await comments.setRead(FILE, [threads[0]!.id], true)
  // One event, from `add`. Read marks are private to the user, so `setRead` emits nothing for a
  // shared file.
  expect(events).toEqual([FILE])
  cloud.fails = new StoreError('offline', 'No way')
  // The writes discarded the reusable response, so this sends a request, which fails. The threads
  // come from the answer to the last successful write.
  expect(await comments.list(FILE)).toMatchObject({ threads: [{ id: threads[0]!.id }], error: 'No way' })
  await expect(comments.remove(FILE, threads[0]!.id)).rejects.toThrow('No way')
  cloud.fails = null
  await comments.setReaction(FILE, threads[0]!.id, '👍', false)
  expect(said.at(-1)).toContain('/reactions?emoji=%F0%9F%91%8D')
  // The refusal comes while the request is being built, so nothing is sent.
  await expect(comments.add(FILE, { attachments: [PICTURE], anchor: ANCHOR })).rejects.toThrow(
    'local files only',
  )
  expect(await comments.mentionableUsers(FILE)).toEqual([{ id: 'bo@x.y', name: 'bo', email: 'bo@x.y' }])
  cloud.signedIn = false
  // The file is still shared, so the comment is refused rather than put in the local record.
  await expect(comments.add(FILE, { message: 'lost?', anchor: ANCHOR })).rejects.toThrow('Log in')
})

test('comments from before a file was shared are uploaded, except threads with attachments', async () => {
  const { cloud, threads, connect } = server()
  const comments = service(cloud)
  const { id } = (await comments.add(FILE, { message: 'one', anchor: ANCHOR })).threads[0]!
  await comments.add(FILE, { message: 'answer', threadId: id })
  const picture = (await comments.add(FILE, { attachments: [PICTURE], anchor: ANCHOR })).threads[1]!
  Object.assign(cloud, { signedIn: true, key: 'K' })
  // An earlier upload was interrupted after the first comment.
  threads.push({ id, number: 1, comments: [{ id }] })
  // The first thread is now in both places, with one comment at the service and two in the record.
  // It must appear once, with both comments.
  expect((await comments.list(FILE)).threads.map((each) => each.comments.length)).toEqual([2, 1])
  const done = new Promise((resolve) => {
    let events = 0
    // The first event comes as soon as the connection is live, the second after the upload has
    // finished. Listening must start before `connect`, which emits the first one immediately.
    comments.onChange(() => ++events === 2 && resolve(null))
  })
  connect()
  await done
  // The repeated first comment is skipped and the answer is added. The thread with the picture
  // stays on the device.
  expect(threads.map((each) => each.comments.length)).toEqual([2])
  const { threads: all } = await comments.list(FILE)
  expect(all.map((each) => [each.id, each.number])).toEqual([
    [id, 1],
    [picture.id, 2],
  ])
  // The thread is still in the local record, so the reply goes there and the service receives
  // nothing.
  await comments.add(FILE, { message: 'nice', threadId: picture.id })
  expect(threads).toHaveLength(1)
})

test('a thousand threads are uploaded in a few requests', async () => {
  const { cloud, threads, said, connect } = server()
  const record = parseComments(null)
  for (let number = 1; number <= 1000; number++) {
    const id = `c_thread${number}`
    const [user, anchor] = [{ id: 'local', name: 'You', email: null, picture: null }, ANCHOR]
    // The same id in `id` and `threadId`, with no parent, makes each entry the first comment of
    // its own thread. One message is much longer than the others, but still far below the 200,000
    // characters allowed in a request.
    const entry = { id, threadId: id, parentId: null, user, message: 'x'.repeat(number === 7 ? 9000 : 9) }
    record.entries.push({
      ...entry,
      mentions: [],
      createdAt: 1,
      editedAt: null,
      reactions: [],
      anchor,
      number,
      resolvedAt: null,
    })
  }
  await writeFile(join(folder, FILE, 'comments.json'), serializeComments(record))
  const comments = service(cloud)
  expect((await comments.list(FILE)).threads).toHaveLength(1000)
  Object.assign(cloud, { signedIn: true, key: 'K' })
  const done = new Promise((resolve) => {
    let events = 0
    comments.onChange(() => ++events === 2 && resolve(null))
  })
  connect()
  await done
  expect(threads).toHaveLength(1000)
  // 1000 threads in 10 requests are 100 per request on average. Other methods are left out because
  // the log also contains GET requests, such as the one for the user's name.
  expect(said.filter((each) => each.startsWith('POST')).length).toBe(10)
})

test('a comment that is sent again after a lost response isn’t stored twice', async () => {
  const { cloud, threads } = server()
  Object.assign(cloud, { signedIn: true, key: 'K' })
  const comments = service(cloud)
  const { call } = cloud
  let lost = true
  cloud.call = async (...given) => {
    // The request is carried out before the error is thrown, so the comment is stored although the
    // sender sees a failure.
    const answer = await call(...given)
    if (lost) throw new StoreError('offline', 'No way')
    return answer
  }
  const say = (message: string) => comments.add(FILE, { message, anchor: ANCHOR })
  await expect(say('x')).rejects.toThrow('No way')
  lost = false
  // The first call takes the remembered id and forgets it at once, so the second gets a new one.
  // Stored ids are therefore A, A, B.
  await Promise.all([say('x'), say('x')])
  const [first, again, other] = threads.map(({ id }) => id)
  expect(again).toBe(first)
  expect(other).not.toBe(first)
})

test('a pending comment isn’t posted by the account that signs in next', async () => {
  const { cloud } = server()
  Object.assign(cloud, { signedIn: true, key: 'K' })
  const comments = service(cloud)
  const { call } = cloud
  let answer: (() => void) | null = null
  cloud.call = async (...given) => {
    const found = await call(...given)
    // Holding back the PATCH response keeps the file's queue busy, so the new comment has to wait
    // behind it.
    if (given[0] === 'PATCH') await new Promise<void>((done) => (answer = done))
    return found
  }
  const moved = comments.setResolved(FILE, 'c_thread', true)
  const waiting = comments.add(FILE, { message: 'mine', anchor: ANCHOR })
  // Continues only once the PATCH has reached the service, so the account changes while it is in
  // progress.
  await expect.poll(() => answer).not.toBeNull()
  cloud.call = async (...given) => ({ ...((await call(...given)) as object), me: { id: 'u2', name: 'Bo' } })
  comments.resetForNewSession()
  answer!()
  await expect(waiting).rejects.toThrow('Somebody else')
  // The held response belongs to the previous session and is ignored. The state is requested
  // again, and that answer names the new account.
  expect((await moved).me.id).toBe('u2')
  expect((await comments.list(FILE)).me.id).toBe('u2')
})
