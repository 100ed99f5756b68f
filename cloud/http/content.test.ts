/*
 * Tests the routes for a file's content against a running service: snapshots, changes, images,
 * versions and the storage they use. The tests share one cloud and its people, so quotas set for a
 * person stay in force for later tests, and some tests rely on rows that earlier ones inserted.
 * Each test adds its own files to keep their content apart. Most send plain text as a document and
 * compare the bytes that come back. Real changes come from a simulated client that renames a page
 * over a WebSocket, which moves the file's sequence number forward.
 */
import { createHash } from 'node:crypto'
import { Agent, request } from 'node:http'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { contentRoutes } from '../../src/shared/cloud/content-routes.ts'
import { SIZES } from '../../src/shared/cloud/limits.ts'
import { unpackChangeFrames } from '../../src/shared/cloud/room.ts'
import type { RouteName } from '../../src/shared/cloud/routes.ts'
import { newDocumentMessage } from '../../src/shared/document/index.ts'
import { FIRST_PAGE_GUID } from '../../src/shared/schema/index.ts'
import { latestSnapshotSeqOf } from '../files/snapshots.ts'
import { waitUntilSynchronised } from '../testing/killed-service.ts'
import { startTestCloud, type TestCloud, type TestRequest } from '../testing/service.ts'
import { createStoredClientState, SimulatedClient } from '../testing/simulated-client.ts'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
  // Owner and editor count as two devices from here on. The tests of layer IDs and of the first
  // upload depend on these names.
  for (const who of ['owner', 'editor'] as const) await setInstallation(who, `computer of ${who}`)
})
afterAll(() => cloud.stop())

/**
 * Sets the installation for all sessions of the user, so it doesn't matter which of them sends a
 * request.
 */
const setInstallation = (who: 'owner' | 'editor', installation: string) =>
  cloud.service.db.all('UPDATE auth_sessions SET installation = $1 WHERE user_id = $2', [
    installation,
    cloud.people[who].id,
  ])

const bytesOf = (text: string) => new Uint8Array(Buffer.from(text))
const sha1 = (bytes: Uint8Array) => createHash('sha1').update(bytes).digest('hex')
const png = new Uint8Array([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a, 1])

/**
 * `seq` is the number of the last change that the snapshot claims to contain, and 0 means none.
 * The text doesn't have to be a valid document.
 */
const putSnapshot = (key: string, seq: number, text: string, who: 'owner' | 'editor' = 'owner') =>
  cloud.call(who, 'PUT /files/:key/snapshot', {
    params: { key },
    query: { seq: String(seq) },
    bytes: bytesOf(text),
  })

/** Connects to a file as "editor" and renames its first page `times` times. Each time adds one change to the file. */
async function renamePageTimes(key: string, times: number): Promise<void> {
  // Replacing `http` by `ws` also turns `https` into `wss`, because only the first match is
  // replaced.
  const address = `${cloud.service.origin.replace('http', 'ws')}/files/${key}/ws?token=${cloud.people.editor.token}`
  const disk = createStoredClientState(newDocumentMessage())
  const link = new SimulatedClient(disk, () => address)
  for (let i = 0; i < times; i++)
    link.edit({ type: 'NODE_CHANGES', nodeChanges: [{ guid: FIRST_PAGE_GUID, name: `${i}` }] })
  // Stopping earlier could lose edits that haven't reached the service, and the tests rely on the
  // exact number of changes.
  await waitUntilSynchronised([{ disk, link }])
  link.stop()
}

it('checks who may use the routes for a file’s content', async () => {
  // Rows of the table below build on this content: reading a snapshot needs the one stored here,
  // and the version routes need the version.
  const key = await cloud.addFile()
  await putSnapshot(key, 0, 'document')
  const { json } = await cloud.call('editor', 'POST /files/:key/versions', {
    params: { key },
    body: { title: 'One' },
  })
  const blob = bytesOf('blob')
  // One set of parameters serves all routes. No upload is called `none`, so sending a part to it
  // or deleting it gives 404 even to those who may write. Completing it still gives 200, since an
  // earlier row has stored the image by then.
  const at = { key, sha1: sha1(blob), id: json.version.id, upload: 'none', part: '1' }
  // Expected statuses for the owner, editor, viewer, stranger, guest and suspended user. The type requires an entry for
  // every new route.
  const rows: Record<keyof typeof contentRoutes, [sent: object, expected: number[]]> = {
    'POST /files/:key/ids': [{ body: { after: 0 } }, [200, 200, 403, 404, 401, 403]],
    'GET /files/:key/snapshot': [{}, [200, 200, 200, 404, 404, 403]],
    'PUT /files/:key/snapshot': [
      { query: { seq: '0' }, bytes: bytesOf('document') },
      [200, 200, 403, 404, 401, 403],
    ],
    'GET /files/:key/frames': [{ query: { after: '0' } }, [200, 200, 200, 404, 404, 403]],
    'PUT /files/:key/blobs/:sha1': [{ bytes: blob }, [200, 200, 403, 404, 401, 403]],
    'GET /files/:key/blobs/:sha1': [{}, [200, 200, 200, 404, 404, 403]],
    'POST /files/:key/blobs/sizes': [{ body: { sha1s: [at.sha1] } }, [200, 200, 200, 404, 404, 403]],
    'POST /files/:key/blobs/missing': [{ body: { sha1s: [at.sha1] } }, [200, 200, 403, 404, 401, 403]],
    'POST /files/:key/blobs/:sha1/uploads': [{ body: { size: 4 } }, [200, 200, 403, 404, 401, 403]],
    'PUT /files/:key/blobs/:sha1/uploads/:upload/parts/:part': [
      { bytes: blob },
      [404, 404, 403, 404, 401, 403],
    ],
    'POST /files/:key/blobs/:sha1/uploads/:upload/complete': [
      { body: { parts: [{ part: 1, sha1: at.sha1 }] } },
      [200, 200, 403, 404, 401, 403],
    ],
    'DELETE /files/:key/blobs/:sha1/uploads/:upload': [{}, [404, 404, 403, 404, 401, 403]],
    'PUT /files/:key/thumbnail': [{ bytes: png }, [200, 200, 403, 404, 401, 403]],
    'GET /files/:key/thumbnail': [{}, [200, 200, 200, 404, 404, 403]],
    'PUT /schemas/:sha1': [{ bytes: blob }, [200, 200, 200, 200, 401, 403]],
    'GET /schemas/:sha1': [{}, [200, 200, 200, 200, 200, 403]],
    'GET /files/:key/versions': [{}, [200, 200, 200, 404, 404, 403]],
    'POST /files/:key/versions': [{ body: {} }, [200, 200, 403, 404, 401, 403]],
    'GET /files/:key/versions/:id': [{}, [200, 200, 200, 404, 404, 403]],
    'PATCH /files/:key/versions/:id': [{ body: { title: 'Two' } }, [200, 200, 403, 404, 401, 403]],
    'GET /files/:key/versions/:id/snapshot': [{}, [200, 200, 200, 404, 404, 403]],
    'PUT /files/:key/versions/:id/snapshot': [{ bytes: blob }, [200, 409, 403, 404, 401, 403]],
    'POST /files/:key/savepoint': [{}, [200, 200, 403, 404, 401, 403]],
  }
  // The order of the rows matters, because the requests run one after another on the same file.
  // For example, the image is uploaded before it is read. A stranger gets 404 for a file rather
  // than 403, so the answer doesn't reveal that the file exists.
  for (const [route, [sent, expected]] of Object.entries(rows)) {
    const statuses = await cloud.statusForEveryUser(
      route as RouteName,
      { params: at, ...sent } as TestRequest<RouteName>,
    )
    // The route is passed as the message, so that a failure names it.
    expect(statuses, route).toEqual(expected)
  }
})

it('gives each device its own number for new layers, and no layer ID twice', async () => {
  const key = await cloud.addFile()
  // The branch belongs to the family of the first file. Layer numbers are shared within a family,
  // as the requests below show.
  const branch = await cloud.addFile({ family: key })
  const ask = async (who: 'owner' | 'editor', file: string, after = 0) =>
    (await cloud.call(who, 'POST /files/:key/ids', { params: { key: file }, body: { after } })).json
  // `end` is exclusive: this range has the 1024 numbers from 1 to 1024.
  expect(await ask('owner', key)).toEqual({ ordinal: 2, start: 1, end: 1025 })
  // The same device keeps its ordinal in the branch, and its range continues where the one for the
  // first file ended. Otherwise, two layers could have the same ID after a merge.
  expect(await ask('owner', branch)).toEqual({ ordinal: 2, start: 1025, end: 2049 })
  // Another device can start at 1 again, because its ordinal differs.
  expect(await ask('editor', branch)).toEqual({ ordinal: 3, start: 1, end: 1025 })
  // A client that already uses numbers up to 5000 gets a range after them, although the service
  // had handed out fewer.
  expect(await ask('owner', key, 5000)).toEqual({ ordinal: 2, start: 5001, end: 6025 })
  const both = await Promise.all([ask('editor', key), ask('editor', key)])
  // Either request can be served first, so the ranges are sorted before they are compared. What
  // matters is that they don't overlap.
  expect(both.map(({ start }) => start).sort((a, b) => a - b)).toEqual([1025, 2049])
  // The numbers of a device are finite. After 2 ** 20, the service refuses instead of starting
  // over.
  expect(await ask('owner', key, 2 ** 20)).toMatchObject({ code: 'capacity_reached' })
})

it('lets one device upload the first content, and accepts no older snapshots afterwards', async () => {
  // Reserves the first upload for the installation that `beforeAll` gave to the owner.
  const key = await cloud.addFile({ upload_installation: 'computer of owner' })
  const code = async (answer: ReturnType<typeof putSnapshot>) => (await answer).json.code ?? 'fine'
  const get = (before?: string) =>
    cloud.call('viewer', 'GET /files/:key/snapshot', { params: { key }, query: before ? { before } : {} })
  // A file without content is a normal state that has its own code.
  expect((await get()).json.code).toBe('no_snapshot')
  expect(await code(putSnapshot(key, 0, 'theirs', 'editor'))).toBe('uploading_elsewhere')
  expect(await code(putSnapshot(key, 0, 'first'))).toBe('fine')
  // Clients send a snapshot again if they didn't receive the response.
  expect(await code(putSnapshot(key, 0, 'first'))).toBe('fine')
  // The same number with other bytes is refused, while the identical upload before it was
  // accepted. So a repeated request does no harm, but it can't replace the content.
  expect(await code(putSnapshot(key, 0, 'other'))).toBe('already')
  // The file has no changes yet, so no snapshot can contain change 1.
  expect(await code(putSnapshot(key, 1, 'ahead'))).toBe('invalid')

  await renamePageTimes(key, 5)
  // With the first content in place, the reservation has ended and the editor can send snapshots
  // too. It needn't contain the last change: 4 of 5 is enough.
  expect(await code(putSnapshot(key, 4, 'fourth', 'editor'))).toBe('fine')
  // Snapshot 4 is stored already, so one that ends at 3 would be a step back.
  expect(await code(putSnapshot(key, 3, 'third'))).toBe('head_moved')
  const newest = await get()
  expect([newest.text, newest.headers.get('x-seq'), newest.headers.get('x-sha1')]).toEqual([
    'fourth',
    '4',
    sha1(bytesOf('fourth')),
  ])
  // If the newest snapshot can't be read, clients can load the one before it.
  const before = await get('4')
  expect([before.text, before.headers.get('x-seq')]).toEqual(['first', '0'])
})

it('deletes old snapshots and changes that no version needs', async () => {
  const key = await cloud.addFile()
  await putSnapshot(key, 0, 'first')
  await renamePageTimes(key, 12)
  const { db } = cloud.service
  const seqs = async (table: string) =>
    (await db.all<{ seq: number }>(`SELECT seq FROM ${table} WHERE room = $1 ORDER BY seq`, [key])).map(
      ({ seq }) => seq,
    )
  await putSnapshot(key, 2, 'second')
  // Removes versions that may exist already, so that the one inserted below is the only reason to
  // keep old data.
  await db.all('DELETE FROM versions WHERE room = $1', [key])
  // The version is at change 4, where no snapshot exists. To rebuild it, the service needs
  // snapshot 2 and the changes up to 4.
  await db.all(
    "INSERT INTO versions (id, room, seq, kind, by_user, at) VALUES ($1, $2, 4, 'named', 'ada', $3)",
    [`v-${key.slice(-8)}`, key, cloud.service.now()],
  )
  // Old data is deleted when snapshots are uploaded. Snapshot 5 is gone after these four, since
  // later ones replace it and the version starts from snapshot 2.
  for (const seq of [5, 6, 7, 10]) await putSnapshot(key, seq, `${seq}`)
  // No snapshot is a month old yet, so the first one is kept together with all changes since.
  expect([await seqs('snapshots'), (await seqs('frames')).length]).toEqual([[0, 2, 6, 7, 10], 12])
  // Makes snapshots 0, 2 and 6 look older than a month. Nothing is deleted until the next upload.
  await db.all('UPDATE snapshots SET at = 0 WHERE room = $1 AND seq < 7', [key])
  await putSnapshot(key, 11, 'last')
  await putSnapshot(key, 12, 'very last')
  // A version needs snapshot 2 and the changes 3 and 4. Snapshot 6 is the newest snapshot that is more than a month
  // old. The changes from 7 on are kept to update clients with old copies, and change 6 so that these clients can check
  // that their copy matches the service.
  expect(await seqs('snapshots')).toEqual([2, 6, 10, 11, 12])
  // Changes 1 and 2 are part of snapshot 2. Change 5 is part of snapshot 6 and comes after the
  // version, so it isn't needed either.
  expect(await seqs('frames')).toEqual([3, 4, 6, 7, 8, 9, 10, 11, 12])
  const { text, headers } = await cloud.call('viewer', 'GET /files/:key/versions/:id/snapshot', {
    params: { key, id: `v-${key.slice(-8)}` },
  })
  // The response says 2 rather than 4, so that the client knows that changes 3 and 4 are still to
  // be applied.
  expect([text, headers.get('x-seq')]).toEqual(['second', '2'])
  const frames = (after: string) =>
    cloud.call('viewer', 'GET /files/:key/frames', { params: { key }, query: { after } })
  // After 2, change 5 is missing, and after 0, change 1 is. The service must answer 404 rather
  // than send a list with a gap, from which a client would build a wrong document. After 6, the
  // list is complete.
  expect([(await frames('2')).status, (await frames('6')).status, (await frames('0')).status]).toEqual([
    404, 200, 404,
  ])
})

it('refuses an image while the disk is full, and handles the next request on the same connection', async () => {
  const [key, { objects, origin }] = [await cloud.addFile(), cloud.service]
  const { put } = objects
  // Fails at the first chunk, as a full disk would, and leaves the rest of the body unread. This
  // is the difficult case for a connection that is to be used again.
  objects.put = async (_id, bytes) => {
    for await (const _ of bytes) throw Object.assign(new Error('no space left'), { code: 'ENOSPC' })
  }
  // A single socket that is kept alive makes the second request use the connection of the first.
  const agent = new Agent({ keepAlive: true, maxSockets: 1 })
  // Large enough that much of the body is still to be sent when storing fails.
  const bytes = Buffer.alloc(5_000_000)
  const headers = {
    authorization: `Bearer ${cloud.people.owner.token}`,
    'content-type': 'application/octet-stream',
    'content-length': bytes.length,
  }
  const send = () =>
    new Promise<number | undefined>((done, failed) => {
      const path = `${origin}/files/${key}/blobs/${sha1(bytes)}`
      const call = request(path, { method: 'PUT', agent, headers }, (answer) => {
        // The body must be consumed, or `end` never fires and the agent doesn't get its socket
        // back.
        answer.resume().on('end', () => done(answer.statusCode))
      })
      call.on('error', failed).end(bytes)
    })
  expect(await send()).toBe(503)
  // The other tests use the same service, so the real function has to be put back.
  objects.put = put
  expect(await send()).toBe(200)
  agent.destroy()
})

it('keeps a readable snapshot even if an editor stores unreadable ones again and again', async () => {
  const key = await cloud.addFile()
  await putSnapshot(key, 0, 'document')
  await renamePageTimes(key, 8)
  // The service stores these without checking that they are documents, so each of them is
  // accepted.
  for (let seq = 1; seq <= 8; seq++) expect((await putSnapshot(key, seq, 'x', 'editor')).status).toBe(200)
  // One more than the newest snapshot, because `before` is exclusive.
  let at = 9
  // Goes back one snapshot per round, as a client does that can't read what it got. It ends at the
  // first other text, which must be the original document and not an error message.
  for (let text = 'x'; text === 'x'; ) {
    const got = await cloud.call('viewer', 'GET /files/:key/snapshot', {
      params: { key },
      query: { before: String(at) },
    })
    at = Number(got.headers.get('x-seq'))
    text = got.text
    if (text !== 'x') expect(text).toBe('document')
  }
  const frames = await cloud.call('viewer', 'GET /files/:key/frames', {
    params: { key },
    query: { after: '0' },
  })
  // The readable snapshot is the one at 0, and all 8 changes since are still there, so a client
  // can rebuild the newest state.
  expect([at, unpackChangeFrames(frames.bytes).length]).toEqual([0, 8])
})

it('returns an image only for files to which it was uploaded', async () => {
  const [key, other] = [await cloud.addFile(), await cloud.addFile()]
  const blob = bytesOf('<svg onload="alert(1)"/>')
  const at = { key, sha1: sha1(blob) }
  const put = (params: typeof at, bytes = blob) =>
    cloud.call('editor', 'PUT /files/:key/blobs/:sha1', { params, bytes })
  // The address contains the hash of the image, so other bytes are refused there.
  expect((await put(at, bytesOf('else'))).json.code).toBe('hash_mismatch')
  expect((await put(at)).status).toBe(200)
  // An SVG image can contain scripts. The neutral content type and the policy keep a browser from
  // running them if someone opens the address directly.
  const got = await cloud.call('viewer', 'GET /files/:key/blobs/:sha1', { params: at })
  expect([got.text, got.headers.get('content-type'), got.headers.get('content-security-policy')]).toEqual([
    '<svg onload="alert(1)"/>',
    'application/octet-stream',
    "default-src 'none'; sandbox",
  ])

  const there = { ...at, key: other }
  // The owner can open both files, but the second one doesn't have the image. Knowing a hash isn't
  // enough to read an image through any file.
  expect((await cloud.call('owner', 'GET /files/:key/blobs/:sha1', { params: there })).status).toBe(404)
  const missing = () =>
    cloud.call('owner', 'POST /files/:key/blobs/missing', {
      params: { key: other },
      body: { sha1s: [at.sha1] },
    })
  // The image counts as missing although the service has stored it for the first file.
  expect((await missing()).json.missing).toEqual([at.sha1])
  expect((await put(there)).status).toBe(200)
  expect((await missing()).json.missing).toEqual([])
  // Both files have the image, but it is stored only once.
  const objects = await cloud.service.db.all('SELECT DISTINCT object FROM file_blobs WHERE sha1 = $1', [
    at.sha1,
  ])
  expect(objects).toHaveLength(1)
})

it('accepts a large image in parts, if none is missing', async () => {
  const key = await cloud.addFile()
  // Two parts: a full one and one of 1000 bytes.
  const blob = new Uint8Array(SIZES.blobPart + 1000).fill(7)
  const at = { key, sha1: sha1(blob) }
  const parts = [blob.slice(0, SIZES.blobPart), blob.slice(SIZES.blobPart)]
  const begin = async () => {
    const { json } = await cloud.call('owner', 'POST /files/:key/blobs/:sha1/uploads', {
      params: at,
      body: { size: blob.length },
    })
    // `done` is set instead of `uploadId` if the file has the image already, as the check further
    // below shows.
    return json as unknown as { uploadId: string; done?: boolean }
  }
  // Parts are numbered from 1, but the array starts at 0.
  const send = (upload: string, part: number, bytes = parts[part - 1]) =>
    cloud.call('owner', 'PUT /files/:key/blobs/:sha1/uploads/:upload/parts/:part', {
      params: { ...at, upload, part: String(part) },
      bytes,
    })
  const complete = (upload: string, receipts: { part: number; sha1: string }[]) =>
    cloud.call('owner', 'POST /files/:key/blobs/:sha1/uploads/:upload/complete', {
      params: { ...at, upload },
      body: { parts: receipts },
    })

  const { uploadId } = await begin()
  const receipts = [(await send(uploadId, 1)).json, (await send(uploadId, 2)).json]
  // Part 2 must have 1000 bytes, and these are more. The part that was stored before stays valid,
  // because completing the upload works later.
  expect((await send(uploadId, 2, parts[0])).json.code).toBe('invalid')
  // Receipts without part 1 don't cover the whole image.
  expect((await complete(uploadId, receipts.slice(1))).json.code).toBe('invalid')
  // Clients repeat the last request if they didn't receive the response.
  expect([(await complete(uploadId, receipts)).status, (await complete(uploadId, receipts)).status]).toEqual([
    200, 200,
  ])
  expect(await begin()).toEqual({ done: true })
  const got = await cloud.call('viewer', 'GET /files/:key/blobs/:sha1', { params: at })
  expect(Buffer.compare(got.bytes, blob)).toBe(0)

  // The helpers read `at` when they are called, so from here on they use the new hash.
  at.sha1 = sha1(bytesOf('something else'))
  const wrong = await begin()
  for (const part of [1, 2]) await send(wrong.uploadId, part)
  // The parts are the same as before, so the old receipts fit. Only the hash of the whole image is
  // wrong, and this shows when the upload is completed.
  expect((await complete(wrong.uploadId, receipts)).json.code).toBe('hash_mismatch')
})

it('reads a version whose document was lost from the file’s snapshot, until it is uploaded again', async () => {
  const key = await cloud.addFile()
  await putSnapshot(key, 0, 'first')
  const { json } = await cloud.call('owner', 'POST /files/:key/versions', { params: { key }, body: {} })
  const params = { key, id: json.version.id }
  const bytes = bytesOf('a document that loses its end')
  await cloud.call('owner', 'PUT /files/:key/versions/:id/snapshot', { params, bytes })
  // Leaves only the first 10 bytes of the stored document, so its content no longer matches its
  // hash.
  await cloud.damageStoredObject('versions', 'id = $1', params.id, 10)
  const read = () => cloud.call('viewer', 'GET /files/:key/versions/:id/snapshot', { params })
  // An older state of the file is more useful than an error, so the file's snapshot is returned.
  expect((await read()).text).toBe('first')
  // When the same document is uploaded again, to any file, the version can be read again.
  await putSnapshot(await cloud.addFile(), 0, 'a document that loses its end')
  expect((await read()).text).toBe('a document that loses its end')
})

it('accepts the document from a client again after all snapshots of a file were lost', async () => {
  const key = await cloud.addFile()
  await putSnapshot(key, 0, 'first')
  await renamePageTimes(key, 3)
  await putSnapshot(key, 3, 'second')
  // Damages both snapshots, so there is no older one to fall back to.
  for (const seq of [0, 3]) await cloud.damageStoredObject('snapshots', `seq = ${seq} AND room = $1`, key)
  const read = () => cloud.call('viewer', 'GET /files/:key/snapshot', { params: { key } })
  expect((await read()).json.code).toBe('no_snapshot')
  // Snapshot 3 must no longer count as the newest. Otherwise, the upload below would be refused,
  // as it has the same number but other bytes.
  expect(await latestSnapshotSeqOf(cloud.service.db, key)).toBe(0)
  // Another client's snapshot of the same state can consist of different bytes.
  expect((await putSnapshot(key, 3, 'second, of a colleague')).status).toBe(200)
  expect((await read()).text).toBe('second, of a colleague')
  expect(await latestSnapshotSeqOf(cloud.service.db, key)).toBe(3)
})

it.each([0, 3])(
  'opens a file by an older snapshot if only %i bytes of the newest one are left',
  async (left) => {
    const key = await cloud.addFile()
    await putSnapshot(key, 0, 'first')
    await renamePageTimes(key, 3)
    await putSnapshot(key, 2, 'second')
    // With 0 bytes left the object is empty, and with 3 it is cut off. Both must be recognised as
    // damaged.
    await cloud.damageStoredObject('snapshots', 'seq = 2 AND room = $1', key, left)
    const read = await cloud.call('viewer', 'GET /files/:key/snapshot', { params: { key } })
    // Number and hash must belong to the older snapshot too. With the number of the damaged one,
    // the client would skip changes 1 and 2.
    expect([read.text, read.headers.get('x-seq'), read.headers.get('x-sha1')]).toEqual([
      'first',
      '0',
      sha1(bytesOf('first')),
    ])
    // Falling back helps only if the changes since the older snapshot still exist.
    const since = await cloud.call('viewer', 'GET /files/:key/frames', {
      params: { key },
      query: { after: '0' },
    })
    expect(since.status).toBe(200)
  },
)

it.each([0, 3])('asks clients to upload an image again if only %i bytes of it are left', async (left) => {
  const [key, other] = [await cloud.addFile(), await cloud.addFile()]
  // The key makes the image different in each run. Otherwise, the second run would share the
  // stored object of the first.
  const bytes = bytesOf(`a picture of ${key}`)
  const at = (key: string) => ({ params: { key, sha1: sha1(bytes) } })
  const put = (key: string) => cloud.call('editor', 'PUT /files/:key/blobs/:sha1', { ...at(key), bytes })
  for (const each of [key, other]) await put(each)
  // Selects the object by one file, but both files use it, so the image is lost for both.
  await cloud.damageStoredObject('file_blobs', 'file_key = $1', key, left)
  const read = (key: string) => cloud.call('viewer', 'GET /files/:key/blobs/:sha1', at(key))
  expect((await read(key)).status).toBe(404)
  const body = { sha1s: [sha1(bytes)] }
  const missing = () => cloud.call('editor', 'POST /files/:key/blobs/missing', { params: { key }, body })
  // Clients upload only what is listed as missing, so a damaged image has to be listed here to be
  // repaired.
  expect((await missing()).json).toEqual({ missing: body.sha1s })
  expect((await put(key)).status).toBe(200)
  expect((await missing()).json).toEqual({ missing: [] })
  // Every file with this image shows it again.
  for (const each of [key, other]) expect((await read(each)).text).toBe(`a picture of ${key}`)
})

it('limits an account’s storage, even if many images arrive at once', async () => {
  const { db } = cloud.service
  const owner = cloud.people.stranger.id
  // Later tests change this row with UPDATE, so they need this one to run first.
  await db.all("INSERT INTO quotas (user_id, kind, most) VALUES ($1, 'storage_bytes', 2500)", [owner])
  const key = await cloud.addFile({ owner_id: owner })
  const statuses = await Promise.all(
    [1, 2, 3, 4, 5].map(async (n) => {
      const bytes = new Uint8Array(1000).fill(n)
      const params = { key, sha1: sha1(bytes) }
      return (await cloud.call('editor', 'PUT /files/:key/blobs/:sha1', { params, bytes })).status
    }),
  )
  // Two images of 1000 bytes fit into 2500, and a third would make 3000. Which two win is open,
  // hence the sorting.
  expect(statuses.sort()).toEqual([200, 200, 403, 403, 403])
  // The storage limit applies to previews. They count for the user who publishes them.
  const shown = await Promise.all(
    [1, 2, 3].map(async (n) => {
      const id = String(n).repeat(22)
      const bytes = new Uint8Array(400).fill(n)
      return (await cloud.call('stranger', 'PUT /previews/:id/doc', { params: { id }, bytes })).status
    }),
  )
  // 2000 bytes are in use, so one preview of 400 fits, and a second would make 2800.
  expect(shown.sort()).toEqual([200, 403, 403])
  // Thumbnails are refused as soon as the account has no storage left for changes of files.
  const picture = new Uint8Array(400)
  // Replaces just the first bytes, so the file begins like `png` but still counts as 400 bytes.
  picture.set(png)
  const pictured = async (key: string) =>
    (await cloud.call('editor', 'PUT /files/:key/thumbnail', { params: { key }, bytes: picture })).status
  // At 2400 of 2500 bytes there is storage left, so the first thumbnail is accepted although it
  // goes beyond the limit. After that nothing is left, and the second one is refused. It belongs
  // to another file, so it doesn't replace the first.
  expect([await pictured(key), await pictured(await cloud.addFile({ owner_id: owner }))]).toEqual([200, 403])
})

it('counts unfinished uploads as used storage', async () => {
  const { db } = cloud.service
  const { id: owner } = cloud.people.stranger
  const part = SIZES.blobPart
  await db.all("UPDATE quotas SET most = $2 WHERE user_id = $1 AND kind = 'storage_bytes'", [owner, part * 2])
  const key = await cloud.addFile({ owner_id: owner })
  const begin = (n: number, who: 'stranger' | 'editor' = 'stranger') =>
    cloud.call(who, 'POST /files/:key/blobs/:sha1/uploads', {
      params: { key, sha1: sha1(bytesOf(String(n))) },
      body: { size: part + 1 },
    })
  const all = await Promise.all([1, 2, 3, 4].map((n) => begin(n)))
  // Each upload announces one byte more than a part. Two of them need 2 bytes more than the limit
  // of two parts, so only one can begin, although no data has been sent yet.
  expect(all.map(({ status }) => status).sort()).toEqual([200, 403, 403, 403])
  const { usage } = (await cloud.call('stranger', 'GET /me/usage')).json
  expect(usage.storageBytes).toBeGreaterThan(part)
  // The same upload can be continued, but new ones are refused. An editor learns that the owner's storage is full.
  // Deleting the file doesn't free the storage immediately.
  const [n] = all.flatMap(({ status }, i) => (status === 200 ? [i + 1] : []))
  expect((await begin(n!)).status).toBe(200)
  const [own, others] = [await begin(5), await begin(5, 'editor')]
  expect([own.status, others.status]).toEqual([403, 403])
  expect(own.json).not.toHaveProperty('ofOwner')
  expect(others.json).toMatchObject({ ofOwner: true })
  await cloud.deleteFile('stranger', key)
  const other = await cloud.addFile({ owner_id: owner })
  // A hash that wasn't used before, in another file, so this is a new upload and not a continued
  // one.
  const again = { params: { key: other, sha1: sha1(bytesOf('6')) }, body: { size: part + 1 } }
  expect((await cloud.call('stranger', 'POST /files/:key/blobs/:sha1/uploads', again)).status).toBe(403)

  // The owner gets a notification before the storage is full.
  const more = Math.floor(part * 2.1)
  await db.all("UPDATE quotas SET most = $2 WHERE user_id = $1 AND kind = 'storage_bytes'", [owner, more])
  expect((await cloud.call('stranger', 'POST /files/:key/blobs/:sha1/uploads', again)).status).toBe(200)
  const { items } = (await cloud.call('stranger', 'GET /notifications')).json
  // The array must match in length too, so there is exactly one notification.
  expect(items).toMatchObject([{ kind: 'capacity_warning' }])
})

it('counts incomplete uploads until their connection ends', async () => {
  const { db, origin } = cloud.service
  const { id: owner, token } = cloud.people.viewer
  await db.all("INSERT INTO quotas (user_id, kind, most) VALUES ($1, 'storage_bytes', 3000)", [owner])
  const key = await cloud.addFile({ owner_id: owner })
  const bytes = bytesOf('x'.repeat(2000))
  const used = async () => (await cloud.call('viewer', 'GET /me/usage')).json.usage.storageBytes
  // These hashes don't fit the data, but that doesn't matter, as no upload gets as far as the
  // comparison.
  const paths = [1, 2, 3].map((n) => `/files/${key}/blobs/${sha1(bytesOf(`${n}`))}`)
  const open = [...paths, `/previews/${'o'.repeat(22)}/doc`].map((path) => {
    const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/octet-stream' }
    const call = request(`${origin}${path}`, {
      method: 'PUT',
      headers: { ...headers, 'content-length': bytes.length },
    })
    const answer = new Promise((done) => {
      call.on('response', (got) => done(got.resume().statusCode))
      // Destroying the request below causes an error, which would be unhandled without this
      // listener.
      call.on('error', () => done(null))
    })
    // Sends 1999 of the announced 2000 bytes and doesn't end the request, so the service keeps
    // waiting for the last one.
    call.write(bytes.subarray(1))
    return { call, answer }
  })
  const refused = new Set()
  for (const { answer } of open) void answer.then((status) => refused.add([status, refused.size]))
  // Exactly three of the four are refused, since two times 2000 bytes exceed 3000. The second
  // number is the position in which the answer came. The fourth request stays open without an
  // answer.
  await expect.poll(() => [...refused]).toEqual([0, 1, 2].map((i) => [403, i]))
  // The announced length counts, not the 1999 bytes that arrived.
  expect(await used()).toBe(2000)
  for (const { call } of open) call.destroy()
  await expect.poll(used).toBe(0)
  // Data that arrives completely but is rejected doesn't count as used storage.
  const sent = { params: { key, sha1: sha1(bytes) }, bytes: bytes.slice(1) }
  expect((await cloud.call('viewer', 'PUT /files/:key/blobs/:sha1', sent)).json.code).toBe('hash_mismatch')
  expect(await used()).toBe(0)
})

it('accepts plausible snapshots of stored changes although the account is full', async () => {
  const { db } = cloud.service
  const { id: owner } = cloud.people.viewer
  // Inserts or updates, because the previous test has already created a quota for this user.
  const allow = (most: number) =>
    db.all(
      `INSERT INTO quotas (user_id, kind, most) VALUES ($1, 'storage_bytes', $2)
       ON CONFLICT (user_id, kind) DO UPDATE SET most = excluded.most`,
      [owner, most],
    )
  await allow(10_000)
  const key = await cloud.addFile({ owner_id: owner })
  const status = async (seq: number, size: number) =>
    (await putSnapshot(key, seq, 'x'.repeat(size), 'editor')).status
  expect(await status(0, 1000)).toBe(200)
  await renamePageTimes(key, 6)
  // Millions of bytes aren't plausible after a few renamed pages, whichever change the snapshot
  // ends with.
  for (const seq of [1, 3, 6]) expect(await status(seq, 3_000_000)).toBe(403)
  // Outlines of characters can make a snapshot much larger than the changes themselves.
  expect(await status(3, 100_000)).toBe(200)
  // Now the storage is full and no more changes are stored. Only one more snapshot is accepted, and it must contain the
  // last change.
  expect([await status(4, 1000), await status(5, 1000), await status(6, 1000)]).toEqual([403, 403, 200])
  // Clients send this snapshot again if they didn't receive the response.
  expect(await status(6, 1000)).toBe(200)

  // The extra storage for snapshots is granted once for an account, not for each of its files.
  const files = await Promise.all([1, 2, 3, 4].map(() => cloud.addFile({ owner_id: cloud.people.viewer.id })))
  // Gives enough room to prepare the files. The limit is lowered again before the snapshots that
  // matter.
  await allow(1_000_000)
  for (const each of files) {
    await putSnapshot(each, 0, 'x'.repeat(1000), 'editor')
    await renamePageTimes(each, 1)
  }
  await allow(150_000)
  const grown: number[] = []
  // One after another, so that it is certain which file gets the extra storage: the first.
  for (const each of files) grown.push((await putSnapshot(each, 1, 'x'.repeat(900_000), 'editor')).status)
  expect(grown).toEqual([200, 403, 403, 403])
  for (const each of files) await cloud.deleteFile('viewer', each)

  // After a small change, a much larger snapshot is refused.
  await allow(3_000_000)
  const large = await cloud.addFile({ owner_id: owner })
  expect((await putSnapshot(large, 0, 'x'.repeat(2_000_000), 'editor')).status).toBe(200)
  await renamePageTimes(large, 1)
  expect((await putSnapshot(large, 1, 'x'.repeat(3_500_000), 'editor')).status).toBe(403)
  // Compared with the 2,000,000 bytes before, this grows by 100,000, while the refused one would
  // have grown by 1,500,000.
  expect((await putSnapshot(large, 1, 'x'.repeat(2_100_000), 'editor')).status).toBe(200)
})

it('lists the editors of each version, and seldom saves versions automatically', async () => {
  const key = await cloud.addFile()
  await putSnapshot(key, 0, 'first')
  const savepoint = () => cloud.call('owner', 'POST /files/:key/savepoint', { params: { key } })
  // The file has no changes yet, so this request leaves no version in the list below.
  await savepoint()
  await renamePageTimes(key, 2)
  await savepoint()
  await renamePageTimes(key, 1)
  // Only one change has followed the last automatic version, which was saved a moment ago, so no
  // further one is saved.
  await savepoint()
  await cloud.call('owner', 'POST /files/:key/versions', { params: { key }, body: { title: 'Done' } })
  const { versions } = (await cloud.call('viewer', 'GET /files/:key/versions', { params: { key } })).json
  const editor = { id: cloud.people.editor.id, name: 'editor' }
  // The newest version comes first. The owner requested both, but only the editor changed the
  // file, so the editor alone is listed.
  expect(versions.map(({ kind, seq, title, editors }) => [kind, seq, title, editors])).toEqual([
    ['named', 3, 'Done', [editor]],
    ['autosave', 2, null, [editor]],
  ])
})
