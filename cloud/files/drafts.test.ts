/*
 * Checks how drafts travel between a user's computers and the cloud: uploads, downloads on demand,
 * names given offline, deletion and the trash. A test acts through a computer's `api`, lets
 * `drafts.sync` or polling carry the change over, and reads the result from the stores or the
 * service. Failures are staged in two places. `net` belongs to one computer and can cut its
 * connection, refuse requests or hold back answers. `cloud.service.faults` is shared by all tests
 * here, so delays and limits are switched off again after use, while `ahead` only grows.
 */
import { cp, mkdtemp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { CommentsState } from '../../src/shared/comments/records.ts'
import { StoreError } from '../../src/shared/store/index.ts'
import { createTestDevice as newComputer } from '../../src/store/cloud/test-device.ts'
import { createTestUser } from '../testing/newcomer.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
const ends: (() => Promise<unknown>)[] = []
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(async () => {
  // Some computers use the folder of an earlier one, so end the last one first.
  for (const end of ends.reverse()) await end()
  await cloud.stop()
})

async function computer(minutesOff = 0, folder?: string) {
  // Reads the service's clock on each call instead of once, so the offset stays the same while
  // that clock moves. With -10, the computer is ten minutes behind.
  const clock = { now: () => cloud.service.now() + minutesOff * 60_000 }
  const made = await newComputer(cloud.service.origin, { clock, folder })
  ends.push(made.end)
  return made
}

/** Waits until a new draft was uploaded. */
const sent = ({ uploads }: Awaited<ReturnType<typeof computer>>, fileKey: string) =>
  expect.poll(() => uploads.resumeUpload(fileKey)).toBe('done')

it('uploads the files of a computer with their images, for all devices of their owner', async () => {
  const [here, there, ada] = [await computer(), await computer(), await createTestUser(cloud)]
  const work = await here.api.workspace.createFolder({ name: 'Work', parentId: null })
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan', folderId: work.id })
  // The hash ties the image to the layer drawn next. It is the same on both computers, unlike the
  // file's key.
  const { sha1 } = await here.api.blobs.put(new Uint8Array(5000).fill(7))
  await here.draw(fileKey, 'Card', sha1)
  const anchor = { x: 1, y: 2, pageId: '0:1', nodeId: null, offset: null }
  await here.api.comments.add(fileKey, { message: 'Larger?', mentions: [], anchor })
  const long = await here.api.workspace.createFolder({ name: 'W'.repeat(500), parentId: null })
  await here.api.workspace.createFile({ name: 'P'.repeat(500), folderId: long.id })
  await here.signIn(await ada.login())
  // The folder becomes part of the name when the draft joins the account: "Plan" in "Work" is now
  // "Work / Plan" and lies in no folder. Its local key stays.
  expect(here.file('Work / Plan')).toMatchObject({ fileKey, folderId: null, cloud: { uid: ada.id } })
  expect(here.drafts.status).toMatchObject({ online: true, checked: true, migration: null })

  await there.signIn(await ada.login())
  const copy = there.file('Work / Plan')!
  // The name looked up has 500 + 3 + 9 = 512 characters, out of the 1,003 that the folder's and
  // the file's name make together.
  expect(there.file(`${'W'.repeat(500)} / ${'P'.repeat(9)}`)).toBeDefined()
  // `remote` marks a draft that is listed here while its document is still only in the cloud.
  // `ensureDownloaded` fetches it.
  expect(copy.cloud).toMatchObject({ remote: true })
  await there.drafts.ensureDownloaded(copy.fileKey)
  expect(await there.layers(copy.fileKey)).toEqual(['Card'])
  // Images are downloaded apart from the document, so having the layers doesn't mean having the
  // image yet.
  await there.images.downloads.whenIdle()
  expect(await there.api.blobs.has([sha1])).toEqual([true])
  // earlier comments are uploaded with the file
  const messages = async () => {
    const { threads } = (await there.api.comments.list(copy.fileKey)) as CommentsState
    return threads.map(({ comments }) => comments[0]!.message)
  }
  await expect.poll(messages).toEqual(['Larger?'])

  // A name that was given offline isn't replaced by the old one after connecting again.
  const renamed = `Master plan ${'of everything '.repeat(35)}`.trim()
  there.net.isDown = true
  await there.api.workspace.renameFile(copy.fileKey, renamed)
  // Nothing can be sent now. The name has to wait on this computer and win over the one the
  // service still has.
  await there.drafts.sendNewName(copy.fileKey)
  there.net.isDown = false
  // The order matters: the first sync sends the name, and the second fetches it on the other
  // computer.
  await there.drafts.sync()
  await here.drafts.sync()
  expect([there.file(renamed)?.cloud, here.file(renamed)?.fileKey]).toEqual([
    { uid: ada.id, key: copy.cloud!.key },
    fileKey,
  ])
})

it('lists the uploads of older files, but not of new ones', async () => {
  const shown = async (minutesOff: number) => {
    const here = await computer(minutesOff)
    await here.api.workspace.createFile({ name: 'Plan' })
    await here.signIn(await (await createTestUser(cloud)).login())
    expect(here.file('Plan')?.cloud).toHaveProperty('key')
    return (await here.api.multiplayer.uploads()).map(({ name }) => name)
  }
  // The draft made two minutes behind the service's clock counts as older and is listed; the one
  // made by a matching clock isn't.
  expect([await shown(-2), await shown(0)]).toEqual([['Plan'], []])
})

it('waits for images that are still downloading before it uploads a copy of their file', async () => {
  // The second computer's clock is slow by two minutes. The copy therefore doesn't count as new, and its upload is
  // listed.
  const [here, there, ada] = [await computer(), await computer(-2), await createTestUser(cloud)]
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  const { sha1 } = await here.api.blobs.put(new Uint8Array(5000).fill(9))
  await here.draw(fileKey, 'Card', sha1)
  await here.signIn(await ada.login())
  await there.signIn(await ada.login())

  let arrive = () => {}
  // The function given to a promise runs at once, so `arrive` already releases the image when the
  // next statement runs.
  const arrived = new Promise<void>((done) => {
    arrive = done
  })
  let isAsked = false
  // Holds back the answer with the image until `arrive` is called, and notes when the computer has
  // asked the service which images it lacks. Other answers pass straight through.
  there.net.pass = async (url, answer) => {
    if (url.endsWith(sha1)) await arrived
    isAsked ||= url.endsWith('/blobs/missing')
    return answer
  }
  const api = there.api
  // other queries about a document download it first, too
  expect(await api.files.needsPlainDocument(there.file('Plan')!.fileKey)).toBe(false)
  const copy = await api.workspace.duplicateFile(there.file('Plan')!.fileKey)
  // The duplicate exists although its image hasn't arrived, which is the situation this test is
  // about.
  expect(await api.blobs.has([sha1])).toEqual([false])
  const row = () => there.tracker.list().find((each) => each.fileKey === copy.fileKey)
  await expect.poll(() => isAsked).toBe(true)
  // Leaves time for an upload that doesn't wait to finish and be caught. Checking at once would
  // find "queued" in either case.
  await new Promise((later) => setTimeout(later, 300))
  expect(row()).toMatchObject({ state: 'queued' })
  arrive()
  await expect.poll(row).toMatchObject({ state: 'done' })
  expect(row()).not.toHaveProperty('missingImages')
  const { key } = there.links.record(copy.fileKey)!
  // Asks the service itself: an empty list means that it has the image, whatever the computer's
  // own list says.
  const missing = await there.links.client.call('POST /files/:key/blobs/missing', {
    params: { key },
    body: { sha1s: [sha1] },
  })
  expect(missing).toEqual({ missing: [] })

  // An image that doesn't exist anywhere doesn't delay the upload, but the list says that it is missing.
  const { fileKey: torn } = await here.api.workspace.createFile({ name: 'Torn' })
  // No bytes were stored under this hash on either computer, so the image can't be found.
  await here.draw(torn, 'Card', '1'.repeat(40))
  const duplicate = await here.api.workspace.duplicateFile(torn)
  const uploaded = () => here.tracker.list().find((each) => each.fileKey === duplicate.fileKey)
  await expect.poll(uploaded).toMatchObject({ state: 'done', missingImages: 1 })
})

it('leaves an upload to the computer that began it, and never deletes what exists only there', async () => {
  const [here, there, ada] = [await computer(), await computer(), await createTestUser(cloud)]
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await here.draw(fileKey, 'Card')
  // Refuses just the upload of the content. The draft is registered all the same, so the other
  // computer lists a file that it can't download yet.
  here.net.refuse = /PUT .*snapshot/
  await here.signIn(await ada.login())
  await there.signIn(await ada.login())
  const copy = there.file('Plan')!
  await expect(there.drafts.ensureDownloaded(copy.fileKey)).rejects.toMatchObject({ code: 'unavailable' })
  // The only copy of the content is here, so the file is counted as pinned and its layers remain.
  expect(await here.drafts.clearCache()).toMatchObject({ files: 1, pinned: 1 })
  expect(await here.layers(fileKey)).toEqual(['Card'])

  // Matches nothing but an empty text, so requests get through again.
  here.net.refuse = /^$/
  here.links.connectionOf(fileKey)?.stop()
  await sent(here, fileKey)
  await there.drafts.ensureDownloaded(copy.fileKey)
  expect(await there.layers(copy.fileKey)).toEqual(['Card'])
})

// The name is the one given on the offline computer, the number how far its clock is off. In the
// second case the older name gets the later time: ten minutes ahead against one minute that
// passes. In the third, the newer name is given by a clock that shows nine minutes before the
// older one.
it.each([
  ['Older', 0],
  ['Older', 10],
  ['Newer', -10],
])(
  'keeps the latest name of a draft: “%s” was given offline, with a clock that is %i minutes off',
  async (own, off) => {
    const [here, there, ada] = [await computer(off), await computer(), await createTestUser(cloud)]
    await here.signIn(await ada.login())
    const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
    await sent(here, fileKey)
    await there.signIn(await ada.login())
    const rename = async (at: typeof here, name: string) => {
      // Each computer has a single file here, so the first key is the right one on both, though
      // the keys may differ.
      const [file] = [...at.store.ws.files.keys()]
      await at.api.workspace.renameFile(file!, name)
      await at.drafts.sendNewName(file!)
    }
    here.net.isDown = true
    // "Older" means that the offline computer renames first, "Newer" that it comes second.
    const [first, second] = own === 'Older' ? [here, there] : [there, here]
    await rename(first, 'Older')
    // Two users never rename a file as quickly after each other as this test does.
    cloud.service.faults.ahead += 60_000
    await rename(second, 'Newer')
    here.net.isDown = false
    await here.drafts.sync()
    const { name, cloud: place } = here.store.ws.getMeta(fileKey)
    // `renamed` holds names that still wait to be sent. Undefined shows that nothing is left that
    // could overwrite the result later.
    expect([name, place?.renamed]).toEqual(['Newer', undefined])
    await there.drafts.sync()
    expect(there.file('Newer')).toBeDefined()
  },
)

it('keeps the latest of several names that arrive late, from two computers or from one', async () => {
  const [here, there, ada] = [await computer(), await computer(), await createTestUser(cloud)]
  await here.signIn(await ada.login())
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await sent(here, fileKey)
  await there.signIn(await ada.login())
  const copy = there.file('Plan')!.fileKey
  here.net.isDown = there.net.isDown = true
  await here.api.workspace.renameFile(fileKey, 'Older')
  cloud.service.faults.ahead += 60_000
  await there.api.workspace.renameFile(copy, 'Newer')
  // Waits until the name is noted as unsent, so that it carries a time from before the clock moves
  // on.
  await expect.poll(() => there.store.ws.getMeta(copy).cloud?.renamed).toEqual(['Newer'])
  cloud.service.faults.ahead += 60_000
  // The first computer comes twice. It sends "Older", the second one sends "Newer", and the first
  // then has to fetch that.
  for (const each of [here, there, here]) {
    each.net.isDown = false
    await each.drafts.sync()
  }
  const names = () => [here.store.ws.getMeta(fileKey).name, there.store.ws.getMeta(copy).name]
  expect(names()).toEqual(['Newer', 'Newer'])

  // The slow service leaves "On its way" unfinished when the connection breaks, so the computer
  // can't tell whether that name arrived.
  cloud.service.faults.delay = 500
  await here.api.workspace.renameFile(fileKey, 'On its way')
  here.net.isDown = true
  await here.api.workspace.renameFile(fileKey, 'Last')
  await here.drafts.sendNewName(fileKey)
  cloud.service.faults.delay = 0
  here.net.isDown = false
  for (const each of [here, there]) await each.drafts.sync()
  expect(names()).toEqual(['Last', 'Last'])

  // a name that was replaced before it was uploaded can be given again on another device
  const isUnsent = () => here.store.ws.getMeta(fileKey).cloud?.renamed !== undefined
  // In the first round "Early" is replaced by "Late" without having been sent. In the second, the
  // other computer gives "Early" in earnest, and it must not be taken for the old name that lost.
  for (const [mine, theirs] of [
    ['Early', 'Late'],
    ['Again', 'Early'],
  ] as const) {
    here.net.isDown = true
    await here.api.workspace.renameFile(fileKey, mine)
    // The name has to be noted before the clock moves on, so that it is the older of the two.
    await expect.poll(isUnsent).toBe(true)
    cloud.service.faults.ahead += 60_000
    await there.api.workspace.renameFile(copy, theirs)
    await there.drafts.sendNewName(copy)
    here.net.isDown = false
    await here.drafts.sync()
    expect(names()).toEqual([theirs, theirs])
  }
})

it('keeps a new name if the program ended while it was sending the previous one', async () => {
  const [there, ada] = [await computer(), await createTestUser(cloud)]
  let here = await computer()
  await here.signIn(await ada.login())
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await sent(here, fileKey)
  await there.signIn(await ada.login())
  // Renaming goes through PATCH, so the service doesn't get this name, and it is still unsent when
  // the program ends.
  here.net.refuse = /PATCH/
  await here.api.workspace.renameFile(fileKey, 'On its way')
  await here.drafts.sendNewName(fileKey)
  const { key } = here.store.ws.getMeta(fileKey).cloud as { key: string }

  here = await computer(0, await here.quit())
  here.net.isDown = true
  // Not awaited: there is no connection, and the next name has to be given before the session has
  // settled.
  void here.setSession({ server: cloud.service.origin, token: await ada.login(), userId: ada.id })
  await here.api.workspace.renameFile(fileKey, 'Next')
  cloud.service.faults.ahead += 60_000
  // Puts the service into the state it would have if the interrupted request had arrived after
  // all. The old name is now there with a later time than "Next" and still must not win.
  await there.links.client.call('PATCH /files/:key', { params: { key }, body: { name: 'On its way' } })
  here.net.isDown = false
  // simulates that the connection for notifications was opened again
  here.drafts.syncIfDue()
  const names = async () => {
    await there.drafts.sync()
    // Both computers have to find "Next" under the key from before the restart. A second draft of
    // that name would have another key.
    return [here, there].map((each) => each.file('Next')?.cloud?.key)
  }
  await expect.poll(names).toEqual([key, key])
})

it('uploads a draft that was created offline before its folder was copied to another computer', async () => {
  const [here, ada] = [await computer(), await createTestUser(cloud)]
  const token = await ada.login()
  await here.signIn(token)
  here.net.isDown = true
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await here.draw(fileKey, 'Card')
  const folder = await mkdtemp(join(tmpdir(), 'mirelo-copied-'))
  // `quit` finishes before the copying starts, so the folder isn't written to while it is read.
  await cp(await here.quit(), folder, { recursive: true })

  const there = await newComputer(cloud.service.origin, { folder })
  ends.push(there.end)
  // Delay the response about the account, so that the list of drafts is requested before the service knows this
  // computer.
  there.net.pass = async (url, answer) => {
    if (url.endsWith('/me')) await new Promise((later) => setTimeout(later, 300))
    return answer
  }
  // Keeps the content from being uploaded during the first sync, so that the upload has to be
  // resumed afterwards.
  there.net.refuse = /PUT .*snapshot/
  const signingIn = there.setSession({ server: cloud.service.origin, token, userId: ada.id })
  await Promise.all([there.drafts.sync(), signingIn])
  there.net.refuse = /^$/
  await expect.poll(() => there.uploads.resumeUpload(fileKey)).toBe('done')
})

it('deletes local documents that are in the cloud, and downloads them again', async () => {
  const [here, ada] = [await computer(), await createTestUser(cloud)]
  const files = await Promise.all(
    ['Old', 'Open', 'Changed'].map((name) => here.api.workspace.createFile({ name })),
  )
  // One draft for each case: `old` is wholly in the cloud, `open` is being edited, and `changed`
  // gets a layer that hasn't been sent.
  const [old, open, changed] = files.map(({ fileKey }) => fileKey) as [string, string, string]
  await here.draw(old, 'Card')
  await here.signIn(await ada.login())
  await here.draw(changed, 'Not sent')
  await here.api.files.open(open, { mode: 'edit' })
  await expect(here.cloud.setCacheLimit(200 * 1024 ** 2)).rejects.toThrow('at least 256 MB')
  // Of the three documents only `old` is deleted. Two remain, and both are pinned: one because it
  // is open, the other because of its unsent layer.
  expect(await here.cloud.clearCache()).toMatchObject({ files: 2, pinned: 2 })
  expect(await here.cloud.refresh()).toMatchObject({ online: true, checked: true })
  expect([old, open, changed].map((key) => here.store.ws.files.get(key)?.cloud?.remote)).toEqual([
    true,
    undefined,
    undefined,
  ])
  here.net.isDown = true
  // The document is gone from here and can't be fetched now. The error names the file, so that the
  // user knows which one is meant.
  await expect(here.drafts.ensureDownloaded(old)).rejects.toThrow('“Old” isn')
  here.net.isDown = false
  await here.drafts.ensureDownloaded(old)
  expect(await here.layers(old)).toEqual(['Card'])
})

it('a draft that was deleted elsewhere is moved to the trash, unless it has unsent changes', async () => {
  const [here, ada] = [await computer(), await createTestUser(cloud)]
  const files = await Promise.all(['Sent', 'Changed'].map((name) => here.api.workspace.createFile({ name })))
  const [sent, changed] = files.map(({ fileKey }) => fileKey) as [string, string]
  const token = await ada.login()
  await here.signIn(token)
  await here.draw(changed, 'Not sent')
  const keys = files.map(({ fileKey }) => here.links.record(fileKey)!.key)
  // Deletes the drafts at the service directly, with the user's own token, so the computer learns
  // of it only afterwards. Each is moved to the trash before it is deleted.
  for (const key of keys)
    for (const route of ['POST /files/:key/trash', 'DELETE /files/:key'] as const)
      await cloud.call(null, route, { params: { key }, headers: { authorization: `Bearer ${token}` } })
  // the connection to the file reports its deletion as well
  await Promise.all([here.drafts.sync(), here.drafts.handleDeletedAtService(sent)])
  expect(here.store.ws.files.get(sent)).toMatchObject({ trashedAt: expect.any(Number) })
  await here.drafts.sync()
  // With its record gone, the file in the trash no longer points to a draft that the service has
  // deleted.
  expect(here.links.record(sent)).toBe(null)
  const anew = here.store.ws.files.get(changed)!
  // The changed draft stays out of the trash and gets a new key, as its old one is deleted. It is
  // registered anew, and its unsent layer is kept.
  expect([anew.trashedAt, keys.includes(anew.cloud!.key as string)]).toEqual([null, false])
  expect(await here.layers(changed)).toEqual(['Not sent'])
  expect(here.links.record(changed)).toMatchObject({ role: 'owner' })
})

it('empties the trash except for files that were restored elsewhere or can’t be deleted', async () => {
  const [here, there, ada] = [await computer(), await computer(), await createTestUser(cloud)]
  for (const at of [here, there]) await at.signIn(await ada.login())
  const names = ['Back', 'Refused', 'Old']
  const [back, refused, old] = (await Promise.all(
    names.map(async (name) => (await here.api.workspace.createFile({ name })).fileKey),
  )) as [string, string, string]
  // The drafts have to be uploaded before they are moved and deleted, or the second computer would
  // have nothing to restore.
  for (const fileKey of [back, refused, old]) await sent(here, fileKey)
  const folder = await here.api.workspace.createFolder({ name: 'Work', parentId: null })
  await here.api.workspace.moveFiles([back, refused], folder.id)
  await here.api.workspace.trash({ files: [old], folders: [folder.id] })
  await there.drafts.sync()
  // The first computer hasn't heard of this when it empties its trash, and must not delete the
  // file on the strength of its own older list.
  await there.api.workspace.restore({ files: [there.file('Back')!.fileKey] })

  const { client } = here.links
  // Bound to its client, because a method taken off its object loses `this`. It also serves to put
  // the original behaviour back below.
  const call = client.call.bind(client) as (...args: unknown[]) => Promise<unknown>
  const { key } = here.links.record(refused)!
  // Fails for the deletion of "Refused" only; other calls go through to the service.
  client.call = ((route: string, sent: { params?: { key?: string } }) =>
    route === 'DELETE /files/:key' && sent.params?.key === key
      ? Promise.reject(new StoreError('unavailable', 'The server is busy'))
      : call(route, sent)) as never
  // Two files can't be deleted, for different reasons, and the test accepts the message of either.
  await expect(here.api.workspace.emptyTrash()).rejects.toThrow(/“Back” was taken out|busy/)
  client.call = call as never
  expect(here.file('Back')).toMatchObject({ trashedAt: null, folderId: null })
  // The file is in the trash with its folder, which therefore isn't deleted either.
  expect(await here.api.workspace.restore({ folders: [folder.id] })).toEqual({ files: [refused] })
  await here.drafts.sync()
  await there.drafts.sync()
  expect(there.file('Back')).toMatchObject({ trashedAt: null })
  // "Old" is the one file with nothing in the way of its deletion, and it is gone from both
  // computers although the call as a whole failed.
  expect([there.file('Old'), here.store.ws.files.has(old)]).toEqual([undefined, false])
})

it('removes a draft completely that is deleted while the service registers it', async () => {
  const [here, ada] = [await computer(), await createTestUser(cloud)]
  await here.signIn(await ada.login())
  let isTold = false
  // The service has already answered when this waits, so the draft exists there while the computer
  // doesn't know it yet. The deletion below falls into those 300 milliseconds.
  here.net.pass = async (url, answer) => {
    if (!url.endsWith('/me/drafts')) return answer
    isTold = true
    await new Promise((later) => setTimeout(later, 300))
    return answer
  }
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await expect.poll(() => isTold).toBe(true)
  await here.api.workspace.trash({ files: [fileKey] })
  await here.api.workspace.emptyTrash()
  here.net.pass = async (_, answer) => answer
  // Syncs twice, so that a draft that the service still lists would have a chance to come back.
  await here.drafts.sync()
  await here.drafts.sync()
  expect(here.file('Plan')).toBeUndefined()
})

it('keeps a draft’s new name if the service’s response to its registration got lost', async () => {
  const [here, ada] = [await computer(), await createTestUser(cloud)]
  await here.signIn(await ada.login())
  let isLost = false
  // Throws the answer away after the service has given it: the draft is registered, but the
  // computer sees a failed request. Cutting the connection as well keeps it from trying again
  // before the file is renamed.
  here.net.pass = async (url, answer) => {
    if (!url.endsWith('/me/drafts')) return answer
    isLost = true
    here.net.isDown = true
    throw new TypeError('fetch failed')
  }
  const { fileKey } = await here.api.workspace.createFile({ name: 'Plan' })
  await expect.poll(() => isLost).toBe(true)
  await here.api.workspace.renameFile(fileKey, 'Better plan')
  here.net.pass = async (_, answer) => answer
  here.net.isDown = false
  const names = async () => {
    await here.drafts.sync(true)
    const { drafts } = await here.links.client.call('GET /me/drafts', {})
    // The local name comes first, then those of all drafts at the service. Registering the file a
    // second time would make the list longer than two.
    return [here.store.ws.files.get(fileKey)!.name, ...drafts.map(({ name }) => name)]
  }
  await expect.poll(names).toEqual(['Better plan', 'Better plan'])
})

it('doesn’t limit how many files a user deletes and restores at once', async () => {
  const key = await cloud.addFile({})
  cloud.service.faults.limits = true
  const statuses = new Set<number>()
  // Makes 20 rounds of 40 calls, 800 in all. Even rounds move the file to the trash and odd ones
  // restore it; each round ends before the next begins, so the two kinds never mix.
  for (let round = 0; round < 20; round++) {
    const route = round % 2 ? 'POST /files/:key/restore' : 'POST /files/:key/trash'
    const calls = Array.from({ length: 40 }, () => cloud.call('owner', route, { params: { key } }))
    for (const { status } of await Promise.all(calls)) statuses.add(status)
  }
  // Comes before the check, so that a failure there doesn't leave the limits on for the shared
  // cloud.
  cloud.service.faults.limits = false
  expect(statuses).not.toContain(429)
})
