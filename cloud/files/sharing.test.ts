/*
 * Tests sharing between users from end to end, against one cloud service that all tests here use.
 * Each test signs in its own users on separate devices, and `share` gives it an uploaded file with
 * its key, which others pass to `openShared`. Live devices receive changes on their own, so
 * results are polled; devices that aren't live are updated by explicit calls, which lets a test
 * choose the moment. Where a test needs changes that the editor wouldn't make, it connects a
 * simulated client to the file or calls the service's routes directly.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { newDocumentMessage } from '../../src/shared/document/index.ts'
import {
  DOCUMENT_GUID,
  decodeMessage,
  encodeMessage,
  FIRST_PAGE_GUID,
  guidKey,
  type NodeChange,
} from '../../src/shared/schema/index.ts'
import { withRoomVersions } from '../../src/store/cloud/calls/room-versions.ts'
import { createTestDevice as newComputer } from '../../src/store/cloud/test-device.ts'
import { waitUntilSynchronised } from '../testing/killed-service.ts'
import { createTestUser } from '../testing/newcomer.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'
import { createStoredClientState, SimulatedClient } from '../testing/simulated-client.ts'

let cloud: TestCloud
const ends: (() => Promise<unknown>)[] = []
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(async () => {
  // Devices end before the service they are connected to is stopped.
  for (const end of ends) await end()
  await cloud.stop()
})

/**
 * Signs in a new user on a separate computer. Only with `live` does it exchange changes with the service while a file
 * is open.
 */
async function person(live = true) {
  // The device and the account are separate: the device knows nothing of the user until it signs
  // in with the token.
  const [at, account] = [await newComputer(cloud.service.origin, { live }), await createTestUser(cloud)]
  ends.push(at.end)
  await at.signIn(await account.login())
  return { ...at, email: account.email }
}

/**
 * Creates a file with one layer, "Card", and shares it. It returns the owner's local `fileKey` and
 * the `key` under which the service knows the file; the two are not interchangeable in the calls
 * below.
 */
async function share(owner: Awaited<ReturnType<typeof person>>, editorType?: 'buzz') {
  // a file that is created offline isn't uploaded until it is shared
  owner.net.isDown = true
  const { fileKey } = await owner.api.workspace.createFile({ name: 'Plan', editorType })
  await owner.draw(fileKey, 'Card')
  await owner.uploads.whenSettled(fileKey)
  owner.net.isDown = false
  const { snapshot, headSeq } = await owner.api.files.open(fileKey, { mode: 'view' })
  // Drawing the card was one change, so the number of the last change is 1.
  expect(headSeq).toBe(1)
  // the editor sends a document that contains all changes
  const whole = await owner.store.hosts.createPersonalDraftsHost().headSnapshot(fileKey)
  // The opened snapshot is shorter than the whole document, which proves that sharing really gets
  // a different document here.
  expect(whole.length).toBeGreaterThan(snapshot.length)
  expect(await owner.multiplayer.share(fileKey, { snapshot: whole, headSeq })).toMatchObject({
    role: 'owner',
  })
  // Waits until the service has everything, so that a test doesn't mistake the owner's pending
  // upload for its own changes.
  await expect.poll(() => owner.links.hasUnsentChanges(fileKey)).toBe(false)
  return { fileKey, key: owner.links.record(fileKey)!.key }
}

it('opens a shared file from its link only once, and asks for its password', async () => {
  const [ada, bob] = [await person(), await person()]
  const { fileKey, key } = await share(ada)
  const open = (password?: string) =>
    bob.multiplayer.openShared(key, password, { nodeId: '1:2', mode: 'design' as 'dev' }, {})
  // Sharing alone doesn't open the link to others. Until link access is set, Bob gets the same
  // answer as for a file that doesn't exist.
  await expect(open()).rejects.toMatchObject({ code: 'not-found' })
  expect(
    await ada.multiplayer.updateLink(fileKey, { linkAccess: 'editor', linkPassword: 'sesame' }),
  ).toMatchObject({
    passwordProtected: true,
  })
  await expect(open()).rejects.toMatchObject({ detail: { passwordRequired: true } })
  // A wrong password is reported differently from a missing one, by the additional `wrong`.
  await expect(open('guess')).rejects.toMatchObject({ detail: { passwordRequired: true, wrong: true } })
  // Two simultaneous calls, as from a double click, must end in the same local copy. Equal answers
  // mean equal file keys.
  const [one, two] = await Promise.all([open('sesame'), open('sesame')])
  expect(two).toEqual(one)
  await expect.poll(() => bob.layers(one.fileKey)).toEqual(['Card'])
  expect(bob.store.ws.files.get(one.fileKey)?.name).toBe('Plan')
  // Of the place to open, just the node is kept: "design" isn't an accepted mode, hence the cast
  // above. Taking the intent also removes it, so the second call returns null.
  expect(await bob.multiplayer.takeOpenIntent(one.fileKey)).toEqual({ nodeId: '1:2' })
  expect(await bob.multiplayer.takeOpenIntent(one.fileKey)).toBe(null)

  // A user who has deleted the copy and opens the link again gets it back. The owner's file stays in the trash.
  for (const [who, thrown] of [
    [bob, one.fileKey],
    [ada, fileKey],
  ] as const) {
    // Neither call passes a password, although the link still has one: Bob has entered it before,
    // and Ada owns the file. Both must get their existing local file key back instead of a new
    // one.
    await who.api.workspace.trash({ files: [thrown] })
    expect(await who.multiplayer.openShared(key, undefined, undefined, {})).toEqual({ fileKey: thrown })
  }
  expect(bob.store.ws.files.get(one.fileKey)?.trashedAt).toBe(null)
  expect(ada.store.ws.files.get(fileKey)?.trashedAt).not.toBe(null)
  await ada.api.workspace.restore({ files: [fileKey] })

  // Changing the password locks out Bob, who knew the old one. `closeIfInaccessible` returns true
  // when it had to close the file, and false again once he has unlocked it with the new password.
  await ada.multiplayer.setLinkPassword(fileKey, 'changed')
  expect(await bob.access.closeIfInaccessible(one.fileKey)).toBe(true)
  expect(await bob.multiplayer.fileState(one.fileKey)).toMatchObject({ locked: true, connection: 'offline' })
  expect(await bob.multiplayer.unlockFile(one.fileKey, 'changed')).toMatchObject({ locked: false })
  expect(await bob.access.closeIfInaccessible(one.fileKey)).toBe(false)
})

it('a new copy replaces one with unsent changes only after it was downloaded, and the old one keeps them', async () => {
  // Bob's device isn't live, so what he draws stays unsent and his copy changes only through the
  // calls below.
  const [ada, bob] = [await person(), await person(false)]
  const { fileKey, key } = await share(ada, 'buzz')
  await ada.multiplayer.setLinkAccess(fileKey, 'editor')
  const { fileKey: old } = await bob.multiplayer.openShared(key, undefined, undefined, {})
  // Simulates a new name that wasn't sent yet. Such a copy isn't replaced: there is still one
  // file, and the name is still noted in its record.
  bob.links.record(old)!.renamed = ['Other']
  await bob.copies.updateOrReplaceCopy(old, 'too-old')
  expect([[...bob.store.ws.files.keys()], bob.links.record(old)!.renamed]).toEqual([[old], ['Other']])
  delete bob.links.record(old)!.renamed
  await bob.draw(old, 'Not sent')
  // This method must leave a copy with unsent changes alone, so the layer is still there
  // afterwards.
  await bob.copies.updateUnchangedCopy(old)
  expect(await bob.layers(old)).toEqual(['Card', 'Not sent'])
  bob.net.isDown = true
  // Without a network the new copy can't be downloaded, so the old one must stay linked to the
  // key. If the link were given up first, Bob would be left without the shared file.
  await bob.copies.updateOrReplaceCopy(old, 'too-old')
  expect(bob.links.record(old)?.key).toBe(key)
  bob.net.isDown = false
  await bob.copies.updateOrReplaceCopy(old, 'too-old')
  const fresh = bob.links.localFileKeyOf(key)!
  // The key has moved to the new copy. The old one has no link record any more and becomes a file
  // of Bob's own, which is why it keeps "Not sent" and the new one doesn't have it.
  expect([fresh === old, bob.links.record(old)]).toEqual([false, null])
  expect([await bob.layers(fresh), await bob.layers(old)]).toEqual([['Card'], ['Card', 'Not sent']])
  const nameOf = (copy: string) => bob.store.ws.files.get(copy)
  expect(nameOf(fresh)).toMatchObject({ name: 'Plan' })
  expect(nameOf(old)).toMatchObject({ name: 'Plan (your copy)', copyOf: { key, name: 'Plan' } })
  // the user's other devices show the same name
  const drafts = async () => (await bob.links.client.call('GET /me/drafts', {})).drafts
  await expect.poll(async () => (await drafts()).map(({ name }) => name)).toEqual(['Plan (your copy)'])
  // Replacing a second time must not produce the same name twice: "Plan (your copy)" is taken, so
  // this copy gets the number 2.
  await bob.copies.updateOrReplaceCopy(fresh, 'read-only')
  expect(nameOf(fresh)).toMatchObject({ name: 'Plan (your copy 2)' })
  const kinds = [old, fresh].map((copy) => bob.store.ws.files.get(copy)?.editorType)
  // The editor type has to survive both the download and the separation from the shared file.
  expect(kinds).toEqual(['buzz', 'buzz'])
})

it('a tab knows a file’s name before its copy was downloaded', async () => {
  const [ada, bob] = [await person(), await person(false)]
  const { fileKey, key } = await share(ada)
  await ada.multiplayer.setLinkAccess(fileKey, 'viewer')
  const { fileKey: copy } = await bob.multiplayer.openShared(key, undefined, undefined, { early: true })
  // Checked without polling, because the name must be there as soon as `openShared` returns.
  expect(await bob.api.workspace.getFile(copy)).toMatchObject({ name: 'Plan' })
})

it('updates a viewer’s outdated copy without creating a second one', async () => {
  const [ada, bob] = [await person(), await person(false)]
  const { fileKey, key } = await share(ada)
  await ada.multiplayer.setLinkAccess(fileKey, 'viewer')
  const { fileKey: copy } = await bob.multiplayer.openShared(key, undefined, undefined, {})
  await bob.api.files.open(copy, { mode: 'edit' })
  const seen: unknown[] = []
  // Listens before Ada draws, to record how the update enters Bob's journal. A single "remote"
  // entry means that it arrived as one change from outside and not as his own edit.
  bob.store.documents.store.journaledChanges.on(({ kind }) => seen.push(kind))
  await ada.draw(fileKey, 'Later')
  await expect.poll(() => ada.links.hasUnsentChanges(fileKey)).toBe(false)
  // Stores Ada's current document under the number of the last change it contains. This must wait
  // until her layer was sent, because otherwise the document would hold a layer that its number
  // doesn't cover.
  await ada.links.client.call('PUT /files/:key/snapshot', {
    params: { key },
    query: { seq: String(ada.links.record(fileKey)!.since) },
    bytes: await ada.store.hosts.createPersonalDraftsHost().headSnapshot(fileKey),
  })
  await bob.copies.updateOrReplaceCopy(copy, 'too-old')
  expect([await bob.layers(copy), seen]).toEqual([['Card', 'Later'], ['remote']])
  expect([...bob.store.ws.files.keys()]).toEqual([copy])
  // The copy is still linked, and the downloaded layer doesn't count as unsent work. If it did,
  // the next update would treat Bob's copy as changed.
  expect([bob.links.record(copy)?.key, await bob.links.hasUnsentChanges(copy)]).toEqual([key, false])
})

it('users can request to edit a file, become editors and take over its ownership', async () => {
  const [ada, bob] = [await person(), await person()]
  const { fileKey, key } = await share(ada)
  await ada.multiplayer.setLinkAccess(fileKey, 'viewer')
  const { fileKey: copy } = await bob.multiplayer.openShared(key, undefined, undefined, {})
  expect(bob.links.record(copy)?.role).toBe('viewer')
  // a request that was answered on another device is no longer counted here
  await bob.multiplayer.requestEdit(copy)
  const counted = async () => (await ada.multiplayer.fileState(fileKey)).requests
  await expect.poll(counted).toBe(1)
  const user = (await ada.multiplayer.requests(fileKey))[0]!.userId
  // Calls the service directly, bypassing Ada's `multiplayer`, so her device has to learn of the
  // answer from the service.
  await ada.links.client.call('POST /files/:key/requests/:user', {
    params: { key, user },
    body: { approve: false },
  })
  await expect.poll(counted).toBe(0)

  await bob.multiplayer.requestEdit(copy)
  const [request] = await ada.multiplayer.requests(fileKey)
  expect([request!.email, (await ada.multiplayer.fileState(fileKey)).requests]).toEqual([bob.email, 1])
  // Answering returns the requests that are still open, here none.
  expect(await ada.multiplayer.answerRequest(fileKey, request!.userId, true)).toEqual([])
  const roles = (members: { email: string; role: string }[]) =>
    Object.fromEntries(members.map(({ email, role }) => [email, role]))
  expect(roles(await ada.multiplayer.members(fileKey))).toEqual({
    [ada.email]: 'owner',
    [bob.email]: 'editor',
  })
  // The previous owner isn't removed but remains as an editor, so the file has exactly one owner
  // throughout.
  expect(roles(await ada.multiplayer.transferOwnership(fileKey, bob.email))).toEqual({
    [ada.email]: 'editor',
    [bob.email]: 'owner',
  })
  expect(ada.links.record(fileKey)?.role).toBe('editor')
  // A fractional cursor, a limit of 0 and an unknown kind must not make the call fail. The set
  // below contains "sharing", so at least one event came back in spite of the limit, and "x" added
  // nothing.
  const activity = await ada.multiplayer.fileActivity(fileKey, {
    cursor: 12.7,
    limit: 0,
    kinds: ['sharing', 'x'],
  })
  expect(new Set(activity!.events.map(({ kind }) => kind))).toEqual(new Set(['sharing']))
  // Bob owns the file now, but it isn't listed as remote, as he already has it on this device.
  expect((await bob.multiplayer.listRemote()).map((file) => file.key)).toEqual([])
  // The cast gets a plain string past the type check, to test the check at run time.
  await expect(ada.multiplayer.updateLink(fileKey, 'open' as never)).rejects.toThrow('needs the settings')

  // Ada has the file open while Bob deletes it permanently.
  const heard: unknown[] = []
  // Collects events from now on, so the one about the deletion can't be missed.
  ada.store.serviceEvents.on(({ topic, d }) => topic === 'multiplayer' && heard.push(d))
  await bob.links.client.call('POST /files/:key/trash', { params: { key } })
  await bob.links.client.call('DELETE /files/:key', { params: { key } })
  await expect.poll(() => heard).toContainEqual(expect.objectContaining({ fileKey, isOver: true }))
  // Ada loses the link but not the content: her local file still has its layer.
  expect([ada.links.record(fileKey), await ada.layers(fileKey)]).toEqual([null, ['Card']])
})

it('opens a version of a shared file with all changes up to it', async () => {
  const ada = await person()
  const { fileKey, key } = await share(ada)
  // Wraps the file calls so that versions of a shared file are handled through `ada.versions`,
  // while callers keep using the same methods.
  const files = withRoomVersions(ada.api.files, ada.versions)
  const { server, token } = ada.links.client.session!
  // Renames the first page once for each name, as a client of its own that starts from a new
  // document, and returns when the service has the changes. Two names make two separate changes,
  // so the version created next has to include the second one.
  const rename = async (...names: string[]) => {
    const disk = createStoredClientState(newDocumentMessage())
    // Replacing "http" by "ws" also turns "https" into "wss", so the connection stays encrypted if
    // the service's address is.
    const link = new SimulatedClient(
      disk,
      () => `${server.replace('http', 'ws')}/files/${key}/ws?token=${token}`,
    )
    for (const name of names)
      link.edit({ type: 'NODE_CHANGES', nodeChanges: [{ guid: FIRST_PAGE_GUID, name }] })
    await waitUntilSynchronised([{ disk, link }])
    link.stop()
  }
  await rename('First', 'Second')
  const { id } = await files.createVersion(fileKey, { title: 'Good' })
  await rename('Third')
  expect((await files.updateVersion(fileKey, id, { title: 'Best' })).title).toBe('Best')
  expect((await files.listVersions(fileKey)).map(({ title }) => title)).toContain('Best')
  const nameIn = (message: Uint8Array) =>
    decodeMessage(message).nodeChanges!.find(({ guid }) => guidKey(guid!) === guidKey(FIRST_PAGE_GUID))?.name
  // The page is called "Third" by now, but the version must still have the name it was created
  // with.
  expect(nameIn((await files.openVersion(fileKey, id)).snapshot)).toBe('Second')
  // A layer that is drawn while the older version is being restored belongs to no version, and is kept.
  const { client } = ada.links
  const call = client.call
  // Draws a layer right after the service has answered the savepoint request, which is the moment
  // between saving the current state and applying the old one. `call.call(client, …)` keeps `this`
  // intact, and the original method is put back after the restoration.
  client.call = (async (route: 'POST /files/:key/savepoint', options: never) => {
    const answer = await call.call(client, route, options)
    if (route === 'POST /files/:key/savepoint') await ada.draw(fileKey, 'Just now')
    return answer
  }) as typeof call
  const restored = await files.restoreDiff(fileKey, id)
  client.call = call
  expect(nameIn(restored)).toBe('Second')
  // The difference would list "Just now" as removed if it were computed against the state
  // including that layer.
  expect(decodeMessage(restored).nodeChanges!.filter(({ phase }) => phase === 'REMOVED')).toEqual([])
  // The state before restoring is saved as a version too, even if the last version is very recent.
  const [newest] = await files.listVersions(fileKey)
  expect(nameIn((await files.openVersion(fileKey, newest!.id)).snapshot)).toBe('Third')
  const copy = await files.duplicateVersion(fileKey, id)
  // The copy takes its name from the file and the version's title. It has the version's content,
  // so "Just now" is missing, and it starts without versions of its own.
  expect([copy.name, await ada.layers(copy.fileKey)]).toEqual(['Plan (Best)', ['Card']])
  expect(await files.listVersions(copy.fileKey)).toEqual([])
})

it('copes with an unreadable document and a change with an unknown schema', async () => {
  const [ada, bob] = [await person(), await person()]
  const { fileKey, key } = await share(ada)
  await ada.multiplayer.updateLink(fileKey, { linkAccess: 'editor' })
  const opened = await bob.multiplayer.openShared(key, undefined, undefined, {})
  await expect.poll(() => bob.layers(opened.fileKey)).toEqual(['Card'])
  // Simulates a change that was stored before the service required the schema of each change.
  await ada.draw(fileKey, 'Lost')
  await expect.poll(() => bob.layers(opened.fileKey)).toEqual(['Card', 'Lost'])
  // Gives the stored changes of this file a schema hash that matches no schema. Ada and Bob have
  // received "Lost" already and keep it.
  await cloud.service.db.all('UPDATE frames SET schema_sha1 = $1 WHERE room = $2', ['f'.repeat(40), key])
  await bob.draw(opened.fileKey, 'Button')
  await expect.poll(() => ada.layers(fileKey)).toEqual(['Card', 'Lost', 'Button'])
  // Random bytes take the place of the newest document, so a user who joins later can't start from
  // it.
  await ada.links.client.call('PUT /files/:key/snapshot', {
    params: { key },
    query: { seq: String(ada.links.record(fileKey)!.since) },
    bytes: crypto.getRandomValues(new Uint8Array(5000)),
  })
  const cem = await person()
  const late = await cem.multiplayer.openShared(key, undefined, undefined, {})
  // Cem gets "Card" from an earlier document and "Button" from a change that can still be read.
  // "Lost" is skipped, without stopping the changes after it.
  await expect.poll(() => cem.layers(late.fileKey)).toEqual(['Card', 'Button'])
  await cem.draw(late.fileKey, 'Badge')
  await expect.poll(() => ada.layers(fileKey)).toContain('Badge')
})

it('a file whose document record was removed is complete for everybody, also a month later', async () => {
  const [ada, bob] = [await person(), await person(false)]
  const { fileKey, key } = await share(ada)
  await ada.multiplayer.updateLink(fileKey, { linkAccess: 'editor' })
  const { server, token } = bob.links.client.session!
  const disk = createStoredClientState(newDocumentMessage())
  const link = new SimulatedClient(
    disk,
    () => `${server.replace('http', 'ws')}/files/${key}/ws?token=${token}`,
  )
  // Four ways to damage the record at the root of the document: removing it, changing its type,
  // creating it again without a type, and giving it a parent.
  const ways: NodeChange[] = [
    { phase: 'REMOVED' },
    { type: 'FRAME' },
    { phase: 'CREATED', name: 'Mine' },
    { parentIndex: { guid: FIRST_PAGE_GUID, position: '!' } },
  ]
  for (const way of ways) link.edit({ nodeChanges: [{ guid: DOCUMENT_GUID, ...way }] })
  await waitUntilSynchronised([{ disk, link }])
  link.stop()
  // Sharing left the count at 0, and each edit is one change, so 4 means that Ada has received
  // them all. Without this wait, the next check could pass simply because nothing had arrived yet.
  await expect.poll(() => ada.links.record(fileKey)!.since).toBe(ways.length)
  const documentIn = async ({ store }: typeof ada, file: string) => {
    const { table } = await store.documents.snapshots.readCurrentTable(file)
    const { type, parentIndex } = table.get(DOCUMENT_GUID)!
    return [type, parentIndex]
  }
  expect(await documentIn(ada, fileKey)).toEqual(['DOCUMENT', undefined])

  // Earlier versions stored documents without this record, until the service had no complete one left.
  const { snapshot } = await ada.api.files.open(fileKey, { mode: 'view' })
  // Builds a document that lacks its root record but is otherwise complete and readable.
  const nodeChanges = decodeMessage(snapshot).nodeChanges!.filter(({ type }) => type !== 'DOCUMENT')
  const store = (seq: number) =>
    ada.links.client.call('PUT /files/:key/snapshot', {
      params: { key },
      query: { seq: String(seq) },
      bytes: encodeMessage({ nodeChanges }) as Uint8Array<ArrayBuffer>,
    })
  await store(1)
  await store(2)
  // Moves the service's clock 31 days ahead between the uploads, so that the first two documents
  // are a month old when the others arrive. Nothing sets it back, so a test added after this one
  // would run with the shifted clock.
  await cloud.call(null, 'POST /dev/clock', { body: { ahead: 31 * 24 * 60 * 60_000 } })
  await store(3)
  await store(4)
  const cem = await person()
  // Cem has no earlier copy, so his device depends on what the service delivers. It must still end
  // up with a root record of the right type and without a parent.
  const late = await cem.multiplayer.openShared(key, undefined, undefined, {})
  expect(await cem.layers(late.fileKey)).toEqual(['Card'])
  expect(await documentIn(cem, late.fileKey)).toEqual(['DOCUMENT', undefined])
})
