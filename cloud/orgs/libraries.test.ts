/*
 * Tests how component libraries are published, read and enabled by two users of an organisation,
 * on simulated devices that talk to one test cloud. The cloud is shared by the tests, so each test
 * makes its own users and organisation. The tests drive a device through its `api`, look into its
 * `store`, and use `net` to cut, refuse or delay its traffic. Much of the work happens in the
 * background, so results that travel between devices are polled for rather than expected at once.
 */
import { createHash } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { encodeMessage, type NodeChange } from '../../src/shared/schema/index.ts'
import type { LibraryEvent, PublishAsset } from '../../src/shared/store/index.ts'
import { createTestDevice as newComputer } from '../../src/store/cloud/test-device.ts'
import { createTestUser } from '../testing/newcomer.ts'
import { sayYes } from '../testing/organisation.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
/**
 * Filled by `computer` in order of creation, so a restarted device comes after the one whose
 * folder it took over.
 */
const ends: (() => Promise<unknown>)[] = []
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(async () => {
  // Stop the latest first. A restarted device uses the folder of its first start, which is deleted here.
  for (const end of ends.reverse()) await end()
  await cloud.stop()
})

/**
 * Pass the result of another device's `quit()` as `folder` to restart that device with the data it
 * had stored. `events` keeps growing while the device runs, so tests can check it later for
 * library events.
 */
async function computer(folder?: string) {
  const made = await newComputer(cloud.service.origin, { live: true, folder })
  ends.push(made.end)
  const events: LibraryEvent[] = []
  made.store.serviceEvents.on(({ topic, d }) => topic === 'library' && events.push(d as LibraryEvent))
  return { ...made, store: made.store, events }
}
type Computer = Awaited<ReturnType<typeof computer>>

const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==',
  'base64',
)
/**
 * Content is addressed by this hash, so a test can work out the key of an image without asking the
 * store. In `component`, the key depends on the name alone and the version hash on name plus
 * state. "Button" with states "1" and "2" would therefore be two versions of one asset.
 */
const hash = (text: string | Uint8Array) => createHash('sha1').update(text).digest('hex')

/** Creates a component as editors publish it. It shows the image `picture`. */
const component = (name: string, state: string, picture?: string): PublishAsset => {
  const node: NodeChange = { guid: { sessionID: 1, localID: 1 }, phase: 'CREATED', type: 'SYMBOL', name }
  // The paint holds the hash as raw bytes, while the tests pass it around as hex.
  if (picture) node.fillPaints = [{ type: 'IMAGE', image: { hash: Buffer.from(picture, 'hex') } }]
  return {
    key: hash(name),
    versionHash: hash(name + state),
    kind: 'COMPONENT',
    name,
    description: '',
    guid: '1:1',
    dependencies: [],
    payload: encodeMessage({ type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges: [node], blobs: [] }),
    thumbnailPng: new Uint8Array(PNG),
  }
}

/**
 * Creates an organisation. Ada (`here`) has the file `kit` in one team, and Bob (`there`) the file `app` in another.
 * Each file is only on its owner's device.
 */
async function createOrgWithTwoUsers() {
  const [here, there, ada, bob] = [
    await computer(),
    await computer(),
    await createTestUser(cloud),
    await createTestUser(cloud),
  ]
  await here.signIn(await ada.login())
  await there.signIn(await bob.login())
  const org = await here.api.orgs.create({ name: 'Studio' })
  await here.api.admin.addPeople(org.id, { emails: [bob.email], role: 'member', seat: 'full' })
  await sayYes(cloud, org.id)
  // Bob's device learns of his membership with a delay, and `fileOf(there, …)` below needs it to
  // create a team.
  await vi.waitFor(async () => expect(await there.api.orgs.list()).toMatchObject([{ name: 'Studio' }]))
  // The result has two keys for one file: `fileKey` is the local one on the owner's device, and
  // `key` is the one that the organisation's users share. Devices other than the owner's must be
  // given `key`.
  const fileOf = async ({ api, store }: Computer, name: string) => {
    const team = await api.teams.create(org.id, { name })
    const folder = await api.projects.create(team.id, { name: 'Work' })
    const { fileKey } = await api.workspace.createFile({ name })
    const host = store.hosts.createPersonalDraftsHost()
    // The snapshot goes together with the number of the last change, so that the move hands over
    // the content and its position in the file's history.
    const content = { snapshot: await host.headSnapshot(fileKey), headSeq: await host.lastChangeSeq(fileKey) }
    const { key } = await api.projects.moveLocalFile(fileKey, folder.id, content)
    return { fileKey, key, team, folder }
  }
  return { here, there, bob, kit: await fileOf(here, 'Kit'), app: await fileOf(there, 'App') }
}

it('makes a library available to another team, and offline to the same user', async () => {
  const { here, there, bob, kit, app } = await createOrgWithTwoUsers()
  const picture = new Uint8Array([1, 2, 3])
  // The picture must be in the publisher's store before publishing, because the component refers
  // to it only by hash.
  await here.store.blobs.put(picture)
  // Star is published only because Button depends on it. It still counts as an asset, so the
  // version lists two.
  const star = { ...component('Star', '1'), dependencyOnly: true }
  const button = { ...component('Button', '1', hash(picture)), dependencies: [star.key] }
  const { libraries } = here.api
  const assets = [button, star]
  const version = await libraries.publish({ libraryFileKey: kit.fileKey, assets, scope: 'org' })
  expect(version).toMatchObject({ libraryFileKey: kit.key, version: 1, assets: [{ name: 'Button' }, {}] })
  expect(here.file('Kit')?.library).toEqual({ status: 'published', latestVersion: 1 })
  await vi.waitFor(() => expect(there.events).toContainEqual(expect.objectContaining({ version: 1 })))

  const offered = await there.api.libraries.listAvailable(app.fileKey)
  expect(offered).toMatchObject([{ libraryFileKey: kit.key, org: { name: 'Kit', teamName: 'Kit' } }])
  const file = await there.api.libraries.setEnabled(app.fileKey, kit.key, true)
  expect(file.enabledLibraries).toEqual([kit.key])
  const manifest = await there.api.libraries.getVersion(kit.key)
  const { key, versionHash } = button
  // Asks for Button alone. Star is delivered as well because of `withDependencies`, and it comes
  // after Button.
  const read = ({ api }: Computer) =>
    api.libraries.getPayloads(kit.key, [{ key, versionHash }], { withDependencies: true })
  expect((await read(there))[0]?.message).toEqual(button.payload)

  // The new device starts in the folder of the old one and is cut off before its session is set.
  // Whatever it answers from here on must have been stored by the calls that `there` made earlier.
  const again = await computer(await there.quit())
  again.net.isDown = true
  await again.setSession({ server: cloud.service.origin, token: await bob.login(), userId: bob.id })
  expect((await read(again)).map(({ message }) => message)).toEqual([button.payload, star.payload])
  expect(await again.api.libraries.listAvailable(app.fileKey)).toEqual(offered)
  expect(await again.api.libraries.getVersion(kit.key)).toEqual(manifest)
  // The clean-up must spare images that only a stored library refers to. Here these are a
  // thumbnail and the picture inside Button.
  await again.store.operations.deleteUnusedBlobs()
  expect(await again.store.blobs.has([manifest.assets[0]!.thumbnail!.sha1, hash(picture)])).toEqual([
    true,
    true,
  ])

  // Another user of the same device can't read the library that was stored for Bob.
  const carol = await createTestUser(cloud)
  // The device is still offline. Carol gets an empty list, and direct requests fail as "offline"
  // instead of being answered from Bob's stored data.
  await again.setSession({ server: cloud.service.origin, token: await carol.login(), userId: carol.id })
  expect(await again.api.libraries.listAvailable(app.fileKey)).toEqual([])
  await expect(again.api.libraries.getVersion(kit.key)).rejects.toMatchObject({ code: 'offline' })
  await expect(read(again)).rejects.toMatchObject({ code: 'offline' })
})

it('publishes and loads components although images or other assets are lost, damaged or slow', async () => {
  const { here, there, kit } = await createOrgWithTwoUsers()
  // Each picture is nine equal bytes, so their hashes differ. `lost` is never put into the store,
  // `damaged` is overwritten there, and `sound` stays intact.
  const [lost, damaged, sound] = [1, 2, 3].map((n) => new Uint8Array(9).fill(n)) as [
    Uint8Array,
    Uint8Array,
    Uint8Array,
  ]
  for (const picture of [damaged, sound]) await here.store.blobs.put(picture)
  // The file keeps its name, but its content no longer matches the hash in that name.
  await writeFile(here.store.blobs.path(hash(damaged)), 'other')
  const assets = [lost, damaged, sound].map((picture, i) => component(`Card ${i}`, '1', hash(picture)))
  const published = await here.api.libraries.publish({ libraryFileKey: kit.key, assets, scope: 'org' })
  // `missing` counts the lost and the damaged picture. All three components are published
  // nevertheless.
  expect(published).toMatchObject({ version: 1, missing: 2, assets: [{}, {}, {}] })

  // Neither the list of assets nor a component waits for images, which arrive later.
  let release = () => {}
  const slow = new Promise<void>((done) => {
    release = done
  })
  // Holds back the answers to image requests until `release` is called. Other requests pass
  // without delay.
  there.net.pass = async (url, answer) => {
    if (url.includes('/blobs/')) await slow
    return answer
  }
  const [thumbnail] = (await there.api.libraries.getVersion(kit.key)).assets.map(
    (each) => each.thumbnail!.sha1,
  )
  // An asset that was never published. Among others it is left out of the result, but a request
  // for nothing else is rejected.
  const gone = { key: hash('Gone'), versionHash: hash('Gone') }
  const payloads = await there.api.libraries.getPayloads(kit.key, [...assets, gone])
  expect(payloads.map(({ key }) => key)).toEqual(assets.map(({ key }) => key))
  await expect(there.api.libraries.getPayloads(kit.key, [gone])).rejects.toMatchObject({ code: 'not-found' })
  const wanted = [thumbnail!, hash(sound)]
  // Shows that the calls above really returned before the images did.
  expect(await there.store.blobs.has(wanted)).toEqual([false, false])
  const arrived: unknown[] = []
  // The listener and the request for the image must both be in place before `release`, or the test
  // could miss the notification and would no longer show that `get` waits.
  there.store.serviceEvents.on(({ topic, d }) => topic === 'blobs' && arrived.push(d))
  const shown = there.api.blobs.get(hash(sound))
  release()
  expect(await shown).toEqual(sound)
  // The image is stored a moment before pages are notified of it.
  await expect.poll(() => arrived).toContainEqual({ arrived: [thumbnail] })
  expect(await there.store.blobs.has(wanted)).toEqual([true, true])
})

it('adds a library’s image that arrives late to the file that shows it, also after a restart', async () => {
  const { here, there, bob, kit, app } = await createOrgWithTwoUsers()
  const [slow, left] = [1, 2].map((n) => new Uint8Array(9).fill(n)) as [Uint8Array, Uint8Array]
  for (const picture of [slow, left]) await here.store.blobs.put(picture)
  const assets = [component('Card', '1', hash(slow)), component('Photo', '1', hash(left))]
  await here.api.libraries.publish({ libraryFileKey: kit.key, assets, scope: 'org' })
  await there.api.libraries.setEnabled(app.fileKey, kit.key, true)
  let release = () => {}
  const held = new Promise<void>((done) => {
    release = done
  })
  const never = new Promise<never>(() => {})
  there.net.pass = async (url, answer) => {
    // The image of Photo never arrives on this device, and that of Card arrives after `release`.
    // The pattern matches only image requests that go through a library.
    if (/libraries.*blobs/.test(url)) await (url.endsWith(hash(left)) ? never : held)
    return answer
  }
  await there.api.libraries.getPayloads(kit.key, assets)
  await there.draw(app.fileKey, 'Card', hash(slow))
  await there.draw(app.fileKey, 'Photo', hash(left))
  // Waits until the drawn changes have been sent, which happens although the images they show are
  // absent.
  await expect.poll(() => there.links.connectionOf(app.fileKey)?.pendingCount).toBe(0)
  // Asks the service itself which of the two images the file `app` lacks, so the answer doesn't
  // depend on what the device believes.
  const lacking = async ({ links }: Computer) => {
    const asked = { params: { key: app.key }, body: { sha1s: [hash(slow), hash(left)] } }
    return (await links.client.call('POST /files/:key/blobs/missing', asked)).missing
  }
  expect(await lacking(there)).toHaveLength(2)
  release()
  // Once Card's image has arrived, the device adds it to the file by itself. Only Photo's image is
  // still lacking.
  await expect.poll(() => lacking(there)).toEqual([hash(left)])
  // An image that is still awaited must not be reported as a failed upload.
  expect(there.tracker.list().filter(({ state }) => state === 'failed')).toEqual([])

  // The restarted device has no `pass` hook, so the image that was stuck can now load. This shows
  // that the outstanding work survived the restart.
  const again = await computer(await there.quit())
  await again.signIn(await bob.login())
  await expect.poll(() => lacking(again)).toEqual([])
  expect(await again.api.blobs.get(hash(left))).toEqual(left)
})

it('refuses to overwrite another user’s version, and uploads only new assets', async () => {
  const { here, there, kit } = await createOrgWithTwoUsers()
  const [button, card] = [component('Button', '1'), component('Card', '1')]
  // `baseVersion` is the version that the publisher has seen last. If the library has moved on
  // since, the publish is rejected as a conflict.
  const publish = (assets: PublishAsset[], baseVersion: number) =>
    here.api.libraries.publish({ libraryFileKey: kit.key, assets, baseVersion })
  const both = await Promise.allSettled([publish([button], 0), publish([card], 0)])
  // Both calls start from version 0 and either may win, so the results are sorted before they are
  // compared.
  expect(both.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
  expect(both.find(({ status }) => status === 'rejected')).toMatchObject({ reason: { code: 'conflict' } })

  // Builds on version 1, made by whichever call won, and creates version 2.
  await publish([button, card], 1)
  // The next publish keeps the scope that was set elsewhere in the meantime.
  await here.links.client.call('PATCH /libraries/:key', { params: { key: kit.key }, body: { scope: 'org' } })
  // Leaves out the payload and the thumbnail. The service already has both for this version hash,
  // so the asset can be published by reference, and its thumbnail is still listed.
  const { payload: _, thumbnailPng: __, ...known } = button
  here.net.refuse = /bundle/
  // The new version holds just the assets that were passed, so Card is no longer in it.
  expect((await publish([known], 2)).assets).toMatchObject([{ name: 'Button', thumbnail: { width: 1 } }])
  expect(await here.api.libraries.getRecord(kit.key)).toMatchObject({ org: { scope: 'org' } })
  // The version hash is new and there is no payload with it, so the service can't know the
  // content. The base is 3 because the publish above succeeded.
  await expect(publish([{ ...known, versionHash: hash('new') }], 3)).rejects.toMatchObject({
    detail: { code: 'payload_missing' },
  })

  // All users who can use the library are notified that its file was moved to the trash.
  await here.links.client.call('POST /files/:key/trash', { params: { key: kit.key } })
  const gone = { type: 'status', libraryFileKey: kit.key, status: 'trashed' }
  await vi.waitFor(() => expect(there.events).toContainEqual(gone))
})

it('redirects files that use a local library after it was moved to an organisation', async () => {
  const { here } = await createOrgWithTwoUsers()
  const { workspace, libraries, projects, teams, orgs } = here.api
  const local = await workspace.createFolder({ name: 'Own' })
  const { fileKey: library } = await workspace.createFile({ name: 'Icons', folderId: local.id })
  const { fileKey: user } = await workspace.createFile({ name: 'Page', folderId: local.id })
  const [star, moon] = [component('Star', '1'), component('Moon', '1')]
  await libraries.publish({ libraryFileKey: library, assets: [star, moon] })
  // While both files are local, the library is enabled under its local key. The move below gives
  // it a second key.
  await libraries.setEnabled(user, library, true)

  const [{ id: org }] = await orgs.list()
  const team = await teams.create(org, { name: 'Signs' })
  const folder = await projects.create(team.id, { name: 'Work' })
  const host = here.store.hosts.createPersonalDraftsHost()
  const content = { snapshot: await host.headSnapshot(library), headSeq: await host.lastChangeSeq(library) }
  const { key } = await projects.moveLocalFile(library, folder.id, content)
  // The move alone doesn't make the library usable under its new key. The same call succeeds at
  // the end of the test, after the library was published again.
  await expect(libraries.setEnabled(user, key, true)).rejects.toMatchObject({ code: 'forbidden' })
  // The local key still works for the owner after the move. Moon is left out on purpose, so that
  // the comparison below has one removed and one moved asset.
  await libraries.publish({ libraryFileKey: library, assets: [star] })
  const have = [star, moon].map(({ key, versionHash }) => ({ key, versionHash }))
  // Asks under the old key, as the page that still uses the local library would. Star is
  // redirected to the new key, where versions begin at 1 again, and Moon is reported as removed.
  expect(await libraries.diff(library, have)).toMatchObject({
    removed: [moon.key],
    moved: [{ fromLibraryFileKey: library, toLibraryFileKey: key, toKey: star.key, version: 1 }],
  })
  expect((await libraries.setEnabled(user, key, true)).enabledLibraries).toEqual([key])
})
