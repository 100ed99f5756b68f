/*
 * Runs image transfers between computers of one user through a real test service, while requests
 * are refused, fail, stall or meet damaged files. The tests share one service, and most start with
 * pair, which gives them a new user and two signed-in computers connected to the same file. A test
 * then disturbs one computer through its net, stores image bytes, draws a layer that refers to
 * them by sha1, and polls layers, transfer rows, link records and blob stores until the expected
 * state appears. Layers and image bytes travel separately, so a layer's arrival says nothing about
 * its image.
 */
import { rm, utimes, writeFile } from 'node:fs/promises'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { encodeMessage, FIRST_PAGE_GUID } from '../../src/shared/schema/index.ts'
import { createTestDevice as newComputer } from '../../src/store/cloud/test-device.ts'
import { usageOf } from '../accounts/quotas.ts'
import { createTestUser } from '../testing/newcomer.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
/**
 * Filled by computer() as soon as each one has started, so a test that fails halfway still gets
 * its computers ended.
 */
const ends: (() => Promise<unknown>)[] = []
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(async () => {
  // The last user of a folder deletes it, so end the computers in reverse order.
  for (const end of ends.reverse()) await end()
  // Comes after the loop because the computers that were ended there talk to this service.
  await cloud.stop()
})

type Net = Computer['net']
type Computer = Awaited<ReturnType<typeof newComputer>>

/**
 * Starts a computer, on the folder of an earlier one if given. A restart is simulated by passing
 * on the folder that quit() returned, and the ends list then holds an entry for both computers.
 */
async function computer(folder?: string) {
  const made = await newComputer(cloud.service.origin, { live: true, folder })
  ends.push(made.end)
  return made
}

/** Opens a file on two computers of the same user. No other user has access to the file. */
async function pair() {
  const [here, there, ada] = [await computer(), await computer(), await createTestUser(cloud)]
  // The file is made before anybody signs in, so it becomes the user's through the sign-in that
  // follows. The first computer has to sign in before the second, which looks the file up by its
  // name.
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await here.draw(fileKey, 'Card')
  await here.signIn(await ada.login())
  await there.signIn(await ada.login())
  // Each computer has a local key of its own for the file, so fileKey must be used with here and
  // copy with there. The lookup isn't repeated, and relies on the sign-in having listed the file.
  const copy = there.file('Plan')!.fileKey
  // If the layers of the copy can't be read, a layer is drawn on it instead. The copy may
  // therefore contain a Button or not, and tests should look for a name rather than compare the
  // whole list.
  await there.layers(copy).catch(() => there.draw(copy, 'Button'))
  // Both sides must be live before a test disturbs the network, or the disturbance would hit this
  // preparation instead of the image.
  await expect.poll(() => there.links.connectionOf(copy)?.connection).toBe('live')
  await expect.poll(() => here.links.connectionOf(fileKey)?.connection).toBe('live')
  return { here, there, ada, fileKey, copy }
}

let count = 0
/**
 * Each call fills 5003 bytes with the next number, so that images differ in content and thus in
 * sha1. Bytes wrap at 256: call 256 would return zeros, which the tests use as damaged content,
 * and call 257 would repeat the first image.
 */
const picture = () => new Uint8Array(5003).fill(++count)
/**
 * Waits for the layer's name alone. Use has() to learn whether the image arrived too.
 */
const saw = (one: Computer, fileKey: string, name: string) =>
  expect.poll(() => one.layers(fileKey)).toContain(name)
/**
 * Looks in the computer's own store. The store answers with one boolean for each sha1, hence the
 * destructuring.
 */
const has = ({ store }: Computer, sha1: string) => store.blobs.has([sha1]).then(([here]) => here)
/**
 * Takes the last row of this file without a direction, since rows with one are downloads. The
 * result is undefined as long as there is no such row.
 */
const rowOf = (one: Computer, fileKey: string) =>
  one.tracker.list().findLast((row) => row.fileKey === fileKey && !row.direction)

/**
 * Deletes the layer by finding its guid in the current table and appending one REMOVED change in
 * an editing session of its own. A name that doesn't occur makes the destructuring throw.
 */
async function erase({ api, store }: Computer, fileKey: string, layer: string) {
  const { table } = await store.documents.snapshots.readCurrentTable(fileKey)
  const { guid } = [...table.nodes.values()].find(({ name }) => name === layer)!
  const { sessionID } = await api.files.open(fileKey, { mode: 'edit' })
  const nodeChanges = [{ guid, phase: 'REMOVED' as const }]
  const message = encodeMessage({ type: 'NODE_CHANGES', sessionID, ackID: 0, nodeChanges })
  await api.files.append(fileKey, { sessionID, batchSeq: 1, kind: 'edit', message })
  await api.files.close(fileKey, sessionID)
}

/** Leaves an account less free storage than an image needs. */
async function fill(userId: string) {
  const { db } = cloud.service
  const { storageBytes } = await usageOf(db, userId)
  // With 20,000 bytes in use, for example, the limit becomes 24,000, which an image of 5003 bytes
  // would exceed by 1003.
  const quota = [userId, storageBytes + 4000]
  await db.all("INSERT INTO quotas (user_id, kind, most) VALUES ($1, 'storage_bytes', $2)", quota)
}

// Each row holds the end of the title, a part of the expected error, and a function that causes
// the failure. The first two act on one computer's network and the last on the account, so begin
// receives both.
it.each([
  ['can’t be reached', 'Check your connection', (net: Net) => void (net.refuse = /PUT .*blobs/)],
  ['fails', 'busy', (net: Net) => void (net.fail = /PUT .*blobs/)],
  ['has no storage left', "You've used your", (_: Net, userId: string) => fill(userId)],
])(
  'an image for which the service %s delays nothing, and is uploaded after a restart',
  async (_, why, begin) => {
    const { here, there, ada, fileKey, copy } = await pair()
    await begin(here.net, ada.id)
    const { sha1 } = await here.api.blobs.put(picture())
    await here.draw(fileKey, 'Photo', sha1)
    // Drawn after the image's layer, so its arrival on the other computer proves that the failing
    // upload doesn't hold up later changes.
    await here.draw(fileKey, 'Stroke')
    await saw(there, copy, 'Photo')
    await saw(there, copy, 'Stroke')
    await expect
      .poll(() => rowOf(here, fileKey))
      .toMatchObject({ state: 'failed', error: expect.stringContaining(why) })
    expect(rowOf(here, fileKey)!.error).toContain('1 image couldn’t upload.')
    expect(await has(there, sha1)).toBe(false)
    // the image exists only here, so the cache must keep it
    expect(await here.cloud.clearCache()).toMatchObject({ files: 1, pinned: 1 })

    // Matters in the storage case, and deletes nothing in the other two. Their network rules
    // belong to here.net and aren't set on the computer started next.
    await cloud.service.db.all('DELETE FROM quotas WHERE user_id = $1', [ada.id])
    const again = await computer(await here.quit())
    await again.signIn(await ada.login())
    await expect.poll(() => has(there, sha1)).toBe(true)
    // The owed list names images that this computer still has to upload, and images those that the
    // other one waits for. Both properties must disappear in the end, so an empty list wouldn't
    // pass.
    await expect.poll(() => again.links.record(fileKey)).not.toHaveProperty('owed')
    await expect.poll(() => there.links.record(copy)).not.toHaveProperty('images')
  },
)

it('stops reporting a failed image after its layer was deleted, but still uploads it later', async () => {
  const { here, ada, fileKey } = await pair()
  here.net.refuse = /PUT .*blobs/
  const [kept, undone] = await Promise.all([1, 2].map(() => here.api.blobs.put(picture())))
  const ids = [kept!.sha1, undone!.sha1]
  await here.draw(fileKey, 'Kept', kept!.sha1)
  await here.draw(fileKey, 'Undone', undone!.sha1)
  const error = () => rowOf(here, fileKey)?.error
  await expect.poll(error).toContain('2 images couldn’t upload.')
  await erase(here, fileKey, 'Undone')
  // Uploads are still refused, so this attempt fails as well, but the images are counted anew: 2
  // at first, 1 after Undone was erased, and no error after Kept was erased.
  here.tracker.retry(rowOf(here, fileKey)!.id)
  await expect.poll(error).toContain('1 image couldn’t upload.')
  await erase(here, fileKey, 'Kept')
  here.tracker.retry(rowOf(here, fileKey)!.id)
  await expect.poll(error).toBeUndefined()
  // The error is gone, but both uploads are still due. The comparison includes the order, which is
  // that of the drawing.
  expect(here.links.record(fileKey)?.owed).toEqual(ids)

  // The images exist only here, and must be kept because an older version may show them.
  expect(await here.cloud.clearCache()).toMatchObject({ files: 1, pinned: 1 })
  // Sets the files' times back to 1970, so that a recent date can't be what protects them from the
  // clean-up below.
  for (const id of ids) await utimes(here.store.blobs.path(id), 0, 0)
  await here.place.content(fileKey)
  await here.store.operations.deleteUnusedBlobs()
  const again = await computer(await here.quit())
  await again.signIn(await ada.login())
  const { key } = again.links.record(fileKey)!
  // Asks the service directly, because no layer shows these images any more that could tell
  // another computer about them.
  const missing = () =>
    again.links.client.call('POST /files/:key/blobs/missing', { params: { key }, body: { sha1s: ids } })
  await expect.poll(missing).toMatchObject({ missing: [] })
  await expect.poll(() => again.links.record(fileKey)).not.toHaveProperty('owed')
})

it('many images at once need few requests and a single row in the list of transfers', async () => {
  const { here, there, fileKey } = await pair()
  // Should end near 150, one request for each image. The limit of 250 leaves 100 for everything
  // else, while three for each image would make 450.
  let asked = 0
  there.net.pass = async (_, answer) => {
    asked++
    return answer
  }
  const ids = (await Promise.all(Array.from({ length: 150 }, () => here.api.blobs.put(picture())))).map(
    ({ sha1 }) => sha1,
  )
  const { sessionID } = await here.api.files.open(fileKey, { mode: 'edit' })
  // The sha1 also serves as name and position, which keeps both distinct. The paint takes it as 20
  // raw bytes instead of 40 hexadecimal digits.
  const nodeChanges = ids.map((id, i) => ({
    guid: { sessionID, localID: i + 1 },
    phase: 'CREATED' as const,
    type: 'FRAME' as const,
    name: id,
    parentIndex: { guid: FIRST_PAGE_GUID, position: id },
    fillPaints: [{ type: 'IMAGE' as const, image: { hash: Buffer.from(id, 'hex') } }],
  }))
  // All 150 layers go into one message, so the other computer learns of all the images at once.
  const message = encodeMessage({ type: 'NODE_CHANGES', sessionID, ackID: 0, nodeChanges })
  await here.api.files.append(fileKey, { sessionID, batchSeq: 1, kind: 'edit', message })
  await expect
    .poll(async () => (await there.store.blobs.has(ids)).every(Boolean), { timeout: 240_000 })
    .toBe(true)
  // about one request for each image, and not three
  expect(asked).toBeLessThan(250)
  // Downloads are listed only for images that arrive later than the change that contains them.
  expect(there.tracker.list().filter(({ direction }) => direction).length).toBeLessThan(2)
})

it('changes aren’t delayed by an image without a response, which is uploaded after a restart', async () => {
  const { here, there, ada, fileKey, copy } = await pair()
  // The promise for this one request never settles, so the upload gets neither an answer nor an
  // error. Other requests pass as usual.
  here.net.pass = (url, answer) =>
    url.endsWith('/blobs/missing') ? new Promise(() => {}) : Promise.resolve(answer)
  const { sha1 } = await here.api.blobs.put(picture())
  await here.draw(fileKey, 'Photo', sha1)
  await here.draw(fileKey, 'Stroke')
  await saw(there, copy, 'Stroke')
  // The request is still open here, so quit() has to finish without waiting for it.
  const again = await computer(await here.quit())
  await again.signIn(await ada.login())
  await expect.poll(() => has(there, sha1)).toBe(true)
})

it('uploads an image after a network’s log-in page has interrupted it', async () => {
  const { here, there, fileKey, copy } = await pair()
  const page = () => new Response('<html>Welcome', { headers: { 'content-type': 'text/html' } })
  // A Response has status 200 by default, so the page looks like a success until its content is
  // examined. The pattern needs 40 characters after blobs/, so it doesn't match the request for
  // missing images.
  here.net.pass = async (url, answer) => (/blobs\/\w{40}/.test(url) ? page() : answer)
  const { sha1 } = await here.api.blobs.put(picture())
  await here.draw(fileKey, 'Photo', sha1)
  await saw(there, copy, 'Photo')
  // Still owed, so the page wasn't mistaken for a successful upload.
  await expect.poll(() => here.links.record(fileKey)?.owed).toEqual([sha1])
  // Has to come before the reconnect, which would otherwise receive the page again.
  here.net.pass = async (_, answer) => answer
  here.links.reconnect(fileKey)
  await expect.poll(() => has(there, sha1)).toBe(true)
})

it('never uploads a damaged image, but does so once it is repaired', async () => {
  const { here, there, fileKey, copy } = await pair()
  const bytes = picture()
  const { sha1 } = await here.api.blobs.put(bytes)
  // The zeros have the length of the real image, so the damage shows in the content and not in the
  // size.
  await writeFile(here.store.blobs.path(sha1), new Uint8Array(5003))
  await here.draw(fileKey, 'Photo', sha1)
  await here.draw(fileKey, 'Stroke')
  await saw(there, copy, 'Stroke')
  await expect
    .poll(() => rowOf(here, fileKey))
    .toMatchObject({
      state: 'failed',
      error: '1 image is missing or damaged on this computer. Add it again.',
    })
  // The same bytes have the same sha1, so this puts the intact image back in the place of the
  // damaged one. No retry is called: the new layer below has to be enough to upload it.
  await here.api.blobs.put(bytes)
  await here.draw(fileKey, 'Photo again', sha1)
  await expect.poll(() => has(there, sha1)).toBe(true)
  await expect.poll(() => rowOf(here, fileKey)).toMatchObject({ state: 'done' })
})

it('repairs a damaged image after another computer has uploaded it', async () => {
  const { here, there, fileKey, copy } = await pair()
  const bytes = picture()
  const { sha1 } = await here.api.blobs.put(bytes)
  // The other computer holds an intact copy from the start, but none of its own layers refers to
  // it until The same is drawn.
  await there.api.blobs.put(bytes)
  await writeFile(here.store.blobs.path(sha1), new Uint8Array(5003))
  await here.draw(fileKey, 'Photo', sha1)
  await saw(there, copy, 'Photo')
  await expect.poll(() => rowOf(here, fileKey)?.state).toBe('failed')
  await there.draw(copy, 'The same', sha1)
  await expect.poll(() => rowOf(here, fileKey)?.state).toBe('done')
  // Compares the bytes, because the damaged file had the same name and length.
  await expect.poll(() => here.api.blobs.get(sha1)).toEqual(bytes)
})

it('uploads a draft without its damaged images, and reports them', async () => {
  const [here, ada] = [await computer(), await createTestUser(cloud)]
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  const [torn, gone, whole] = await Promise.all([1, 2, 3].map(() => here.api.blobs.put(picture())))
  for (const { sha1 } of [torn!, gone!, whole!]) await here.draw(fileKey, sha1, sha1)
  // The damage is done after drawing and before signing in, so the upload of the draft is the
  // first to meet it. One file has wrong content, one is deleted, and the third stays intact.
  await writeFile(here.store.blobs.path(torn!.sha1), new Uint8Array(5003))
  await rm(here.store.blobs.path(gone!.sha1))
  await here.signIn(await ada.login())
  // The draft itself counts as done although two of its three images are missing, and both stay
  // owed.
  await expect.poll(() => rowOf(here, fileKey)).toMatchObject({ state: 'done', missingImages: 2 })
  expect(here.links.record(fileKey)).toMatchObject({ owed: expect.arrayContaining([torn!.sha1, gone!.sha1]) })
})

it('a layer can be pasted while its image is still downloading', async () => {
  const { here, there, fileKey, copy } = await pair()
  const other = await here.api.workspace.createFile({ name: 'Other' })
  const { sha1 } = await here.api.blobs.put(picture())
  await here.draw(other.fileKey, 'Photo', sha1)
  await expect.poll(() => here.links.connectionOf(other.fileKey)?.connection).toBe('live')

  let arrive = () => {}
  // A promise runs its function immediately, so arrive already has its real value when the network
  // rule below is set.
  const arrived = new Promise<void>((done) => {
    arrive = done
  })
  there.net.pass = async (url, answer) => {
    if (url.endsWith(sha1)) await arrived
    return answer
  }
  await there.cloud.refresh()
  const from = there.file('Other')!.fileKey
  // Editing Other gives this computer the document that refers to the image, whose response is
  // held back by then.
  await there.draw(from, 'Button')
  await there.draw(copy, 'Pasted', sha1)
  await there.draw(copy, 'Stroke')
  await saw(here, fileKey, 'Stroke')
  expect(await has(there, sha1)).toBe(false)
  // The pasted layer makes this file owe an image whose bytes aren't on this computer yet.
  expect(there.links.record(copy)).toMatchObject({ owed: [sha1] })
  arrive()
  await expect.poll(() => there.links.record(copy)?.owed ?? []).toEqual([])
})

it.each([
  ['was uploaded while this computer was off', false],
  ['isn’t listed as missing because of a crash or an earlier version', true],
])('downloads an image after connecting that %s', async (_, isForgotten) => {
  const { here, there, ada, fileKey, copy } = await pair()
  here.net.refuse = /PUT .*blobs/
  const { sha1 } = await here.api.blobs.put(picture())
  await here.draw(fileKey, 'Photo', sha1)
  await saw(there, copy, 'Photo')
  await expect.poll(() => there.links.record(copy)?.images).toEqual([sha1])
  if (isForgotten) {
    // Deletes the note and saves it that way, so after the restart the computer has to find out by
    // other means that the image is missing.
    delete there.links.record(copy)!.images
    await there.links.saveLinks()
  }
  // Quits while the upload is still refused, so this computer can't hear of the image when it is
  // uploaded below.
  const folder = await there.quit()
  // Matches nothing but an empty text, so no request is refused from here on.
  here.net.refuse = /^$/
  await expect.poll(() => rowOf(here, fileKey)?.state).toBe('failed')
  here.tracker.retry(rowOf(here, fileKey)!.id)
  await expect.poll(() => rowOf(here, fileKey)?.state).toBe('done')
  const again = await computer(folder)
  await again.signIn(await ada.login())
  await expect.poll(() => has(again, sha1)).toBe(true)
})

it('opening an older version downloads its images', async () => {
  const { here, ada, fileKey } = await pair()
  const { files } = here.api
  const { sha1 } = await here.api.blobs.put(picture())
  await here.draw(fileKey, 'Photo', sha1)
  // Counts pending changes and not images: it reaches 0 for Late photo too, while that upload is
  // refused.
  const isSent = () => expect.poll(() => here.links.connectionOf(fileKey)?.pendingCount).toBe(0)
  await isSent()
  // this image can be uploaded only after its layer was deleted
  here.net.refuse = /PUT .*blobs/
  const { sha1: late } = await here.api.blobs.put(picture())
  await here.draw(fileKey, 'Late photo', late)
  await isSent()
  // Must be created while both layers exist, since they are erased in the next step.
  const { id } = await files.createVersion(fileKey, { title: 'With photos' })
  for (const layer of ['Photo', 'Late photo']) await erase(here, fileKey, layer)
  await isSent()
  await expect.poll(() => rowOf(here, fileKey)?.state).toBe('failed')
  here.net.refuse = /^$/
  here.tracker.retry(rowOf(here, fileKey)!.id)
  await expect.poll(() => here.links.record(fileKey)).not.toHaveProperty('owed')
  // from now on, new computers receive a document that doesn't contain the images
  const { key, since } = here.links.record(fileKey)!
  const { bytes } = await here.place.content(fileKey)
  const query = { seq: String(since) }
  await here.links.client.call('PUT /files/:key/snapshot', { params: { key }, query, bytes })

  const fresh = await computer()
  await fresh.signIn(await ada.login())
  const copy = fresh.file('Plan')!.fileKey
  await fresh.draw(copy, 'Button')
  // Without this wait, the image could be absent merely because its download hasn't finished.
  await fresh.images.downloads.whenIdle()
  expect(await has(fresh, sha1)).toBe(false)
  await fresh.api.files.openVersion(copy, id)
  for (const each of [sha1, late]) expect(await fresh.api.blobs.get(each)).toHaveLength(5003)
})

it('uploads a branch’s missing image after the branch was merged', async () => {
  const { here, there, fileKey, copy } = await pair()
  const { branches } = here.api
  const { branchFileKey } = await branches.create(fileKey, 'Try')
  here.net.refuse = /PUT .*blobs/
  const { sha1 } = await here.api.blobs.put(picture())
  await here.draw(branchFileKey, 'Photo', sha1)
  const { previewId } = await branches.preview(branchFileKey, 'merge')
  await branches.merge(branchFileKey, { previewId })
  await saw(there, copy, 'Photo')
  // The row is that of the main file, although the image was drawn in the branch: the merge has to
  // hand over the upload that is still due.
  await expect.poll(() => rowOf(here, fileKey)?.state).toBe('failed')
  here.net.refuse = /^$/
  here.tracker.retry(rowOf(here, fileKey)!.id)
  await expect.poll(() => has(there, sha1)).toBe(true)
})
