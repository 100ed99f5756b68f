/*
 * Tests where the data of an organisation's files is stored and how it is encrypted: choosing a
 * region, switching on a managed key, lost objects, and restarts with wrong settings. Most tests
 * share one service with a second object store for the EU region, so each uses file keys of its
 * own. Existing files are converted by repeated calls that handle one file each, and the tests
 * check the answers, the prefixes of the stored object IDs and the raw bytes of changes. The last
 * test starts services on its own data folder.
 */
import { createHash } from 'node:crypto'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { newDocumentMessage } from '../../src/shared/document/index.ts'
import { encodeMessage, FIRST_PAGE_GUID } from '../../src/shared/schema/index.ts'
import { idPrefixOf } from '../engines/regional-store.ts'
import { waitUntilSynchronised } from '../testing/killed-service.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'
import { createStoredClientState, SimulatedClient } from '../testing/simulated-client.ts'

/**
 * Shared by the tests below; `europe` is the folder that serves as the EU object store.
 */
let cloud: TestCloud
let europe: string
/**
 * Every client that `open` creates, so that `afterAll` can stop them before the service ends.
 */
const links: SimulatedClient[] = []
beforeAll(async () => {
  europe = await mkdtemp(join(tmpdir(), 'mirelo-eu-'))
  cloud = await startTestCloud({ objectsEu: europe })
})
afterAll(async () => {
  for (const link of links) link.stop()
  await cloud.stop()
  await rm(europe, { recursive: true, force: true })
})

const PICTURE = new TextEncoder().encode('a picture')
/**
 * The blob routes address a picture by this hash of its content.
 */
const SHA1 = createHash('sha1').update(PICTURE).digest('hex')

/**
 * Creates an organisation with one draft for each key and stores an empty document as its
 * snapshot, so that each file has an object to move or encrypt. The result can be used directly as
 * the `params` of organisation routes.
 */
async function organisation(...keys: string[]) {
  const { json } = await cloud.call('owner', 'POST /orgs', { body: { name: 'Studio' } })
  const params = { org: json.org.id }
  for (const key of keys) {
    await cloud.call('owner', 'POST /orgs/:org/drafts', { params, body: { key, name: key.slice(-3) } })
    const bytes = new Uint8Array(encodeMessage(newDocumentMessage()))
    const put = await cloud.call('owner', 'PUT /files/:key/snapshot', {
      params: { key },
      query: { seq: '0' },
      bytes,
    })
    expect(put.status, put.text).toBe(200)
  }
  return params
}
const addPicture = (key: string) =>
  cloud.call('owner', 'PUT /files/:key/blobs/:sha1', { params: { key, sha1: SHA1 }, bytes: PICTURE })
const picture = async (key: string) =>
  (await cloud.call('owner', 'GET /files/:key/blobs/:sha1', { params: { key, sha1: SHA1 } })).text
/**
 * Returns the distinct ID prefixes of a file's pictures and snapshots. A set with one element
 * means that all these objects are in the same place; a file that is only partly moved would give
 * two.
 */
const places = async (key: string) => {
  const rows = await cloud.service.db.all<{ object: string }>(
    `SELECT object FROM file_blobs WHERE file_key = $1 UNION SELECT object FROM snapshots WHERE room = $1`,
    [key],
  )
  return new Set(rows.map(({ object }) => idPrefixOf(object)))
}

/**
 * Connects a new client that starts with an empty document, so whatever it shows later came from
 * the service. Replacing `http` with `ws` also turns `https` into `wss`.
 */
function open(key: string) {
  const { service, people } = cloud
  const disk = createStoredClientState(newDocumentMessage())
  const address = `${service.origin.replace('http', 'ws')}/files/${key}/ws?token=${people.owner.token}`
  const link = new SimulatedClient(disk, () => address)
  links.push(link)
  return { disk, link }
}
/**
 * Waits until the change is synchronised, so that a test can look for it in the database right
 * afterwards.
 */
async function renamePage(copy: ReturnType<typeof open>, name: string) {
  copy.link.edit({ type: 'NODE_CHANGES', nodeChanges: [{ guid: FIRST_PAGE_GUID, name }] })
  await waitUntilSynchronised([copy])
}
/** Returns for each stored change of a file whether its text is readable, so not encrypted. */
async function areReadable({ db }: Pick<TestCloud['service'], 'db'>, key: string) {
  const rows = await db.all<{ bytes: Uint8Array }>('SELECT bytes FROM frames WHERE room = $1 ORDER BY seq', [
    key,
  ])
  // This works only because the tests put the word "readable" into the page names that they check.
  return rows.map(({ bytes }) => Buffer.from(bytes).includes('readable'))
}

it('stores files in the region that the organisation has chosen, and moves older ones there', async () => {
  // The keys are `file-` and one digit repeated 22 times. Each test takes other digits, because
  // the service is shared.
  const [one, two] = ['1', '2'].map((each) => `file-${each.repeat(22)}`)
  const params = await organisation(one, two)
  await addPicture(one)
  const set = await cloud.call('owner', 'PUT /orgs/:org/admin/data-region', {
    params,
    body: { region: 'eu' },
  })
  // Choosing a region doesn't move existing files yet, so `moved` is still 0.
  expect(set.json).toMatchObject({ region: 'eu', available: true, files: { total: 2, moved: 0 } })
  const move = async () =>
    (await cloud.call('owner', 'POST /orgs/:org/admin/data-region/move', { params })).json
  expect(await move()).toMatchObject({ moving: one, files: { total: 2, moved: 1 } })
  // The second file gets its picture after the region was chosen, but its snapshot is older. It
  // therefore still has to be moved.
  await addPicture(two)
  expect(await move()).toMatchObject({ moving: two, files: { moved: 2 } })
  // A null `moving` tells the caller that no file is left and it can stop calling.
  expect(await move()).toMatchObject({ moving: null })
  for (const key of [one, two])
    expect([await places(key), await picture(key)]).toEqual([new Set(['eu-']), 'a picture'])
})

it('encrypts new changes with the organisation’s key, and existing data file by file', async () => {
  const { service } = cloud
  const key = `file-${'3'.repeat(22)}`
  const params = await organisation(key)
  await addPicture(key)
  const ada = open(key)
  // The client must be synchronised before its first edit, so that exactly the two renamings below
  // are stored as changes.
  await waitUntilSynchronised([ada])
  const rename = (name: string) => renamePage(ada, name)
  await rename('readable before')

  await cloud.call('owner', 'PUT /orgs/:org/admin/governance', { params, body: { governancePlus: true } })
  const body = { source: 'managed' as const }
  const on = await cloud.call('owner', 'PUT /orgs/:org/admin/key-management', { params, body })
  // Switching on the key encrypts nothing that exists already, so `encrypted` starts at 0.
  expect(on.json).toMatchObject({ enabled: true, state: 'ok', encrypted: 0 })
  await rename('readable after')
  const stored = (file = key) => areReadable(service, file)
  // The change from before stays in plain text until its file is converted; the one after it is
  // encrypted at once.
  expect(await stored()).toEqual([true, false])
  const next = async () =>
    (await cloud.call('owner', 'POST /orgs/:org/admin/key-management/encrypt-next', { params })).json
  expect(await next()).toMatchObject({ file: key, files: 1, encrypted: 1 })
  expect((await next()).file).toBeNull()
  expect(await stored()).toEqual([false, false])
  // The prefix now names a key instead of a region, and both the picture and the snapshot have it.
  expect([...(await places(key))]).toEqual([expect.stringMatching(/^k\w{8}-$/)])
  expect(await picture(key)).toBe('a picture')
  // Ben starts with nothing, so he sees the last name only if the service can decrypt the stored
  // changes for him.
  const ben = open(key)
  await waitUntilSynchronised([ada, ben])
  expect(ben.disk.table.get(FIRST_PAGE_GUID)?.name).toBe('readable after')

  // A user's own file is moved into the organisation while they edit it.
  const own = `file-${'4'.repeat(22)}`
  await cloud.call('owner', 'POST /files', { body: { key: own, name: 'Own' } })
  await cloud.call('owner', 'PUT /files/:key/snapshot', {
    params: { key: own },
    query: { seq: '0' },
    bytes: new Uint8Array(encodeMessage(newDocumentMessage())),
  })
  // Carol stays connected while the file changes hands. Her open connection must start to use the
  // organisation's key without reconnecting.
  const carol = open(own)
  await waitUntilSynchronised([carol])
  await renamePage(carol, 'readable at home')
  // Posting the same key again with an `orgId` moves the existing file into the organisation.
  await cloud.call('owner', 'POST /files', { body: { key: own, name: 'Own', orgId: params.org } })
  await renamePage(carol, 'readable there')
  // Only the change made after the move is encrypted; the earlier one was stored without a key.
  expect(await stored(own)).toEqual([true, false])
  // The file is still readable after the organisation was deleted.
  await cloud.call('owner', 'DELETE /orgs/:org', { params, body: { confirmName: 'Studio' } })
  // Dan connects only after the deletion, so he must get the encrypted changes from storage, and
  // then Carol's new one too.
  const dan = open(own)
  await renamePage(carol, 'readable again')
  await waitUntilSynchronised([carol, dan])
  expect(dan.disk.table.get(FIRST_PAGE_GUID)?.name).toBe('readable again')
  // The picture of the organisation's first file was encrypted as well and must also outlive the
  // organisation.
  expect(await picture(key)).toBe('a picture')
})

it('skips a file whose data was lost, and continues with the others', async () => {
  const { service } = cloud
  const [broken, sound] = ['5', '6'].map((each) => `file-${each.repeat(22)}`)
  const params = await organisation(broken, sound)
  // The content differs from `PICTURE`, so dropping its object below doesn't affect the files of
  // other tests.
  const bytes = new TextEncoder().encode('seen nowhere else')
  const sha1 = createHash('sha1').update(bytes).digest('hex')
  await cloud.call('owner', 'PUT /files/:key/blobs/:sha1', { params: { key: broken, sha1 }, bytes })
  const ofFile = 'SELECT object FROM file_blobs WHERE file_key = $1'
  const [{ object }] = await service.db.all<{ object: string }>(ofFile, [broken])
  // Only the object disappears. Its row in `file_blobs` stays, so the service still expects the
  // data, and `object` is kept to put it back later.
  await service.objects.drop(object)

  await cloud.call('owner', 'PUT /orgs/:org/admin/data-region', { params, body: { region: 'eu' } })
  const move = async () =>
    (await cloud.call('owner', 'POST /orgs/:org/admin/data-region/move', { params })).json
  // One call passes over the broken file and moves the next one. The lost file is reported in
  // `lost` and left out of `total`.
  expect(await move()).toMatchObject({ moving: sound, lost: 1, files: { total: 1, moved: 1 } })
  // The broken file doesn't keep the moves going forever: `moving` becomes null although one file
  // is still lost.
  expect(await move()).toMatchObject({ moving: null, lost: 1 })
  const status = await cloud.call('owner', 'GET /orgs/:org/admin/data-region', { params })
  // The plain status counts the lost file again, so here the total is 2 with 1 moved.
  expect(status.json).toMatchObject({ files: { total: 2, moved: 1 } })

  await cloud.call('owner', 'PUT /orgs/:org/admin/governance', { params, body: { governancePlus: true } })
  await cloud.call('owner', 'PUT /orgs/:org/admin/key-management', { params, body: { source: 'managed' } })
  const next = async () =>
    (await cloud.call('owner', 'POST /orgs/:org/admin/key-management/encrypt-next', { params })).json
  // Encryption treats the lost file in the same way as the move between regions: it is skipped and
  // counted.
  expect(await next()).toMatchObject({ file: sound, lost: 1, files: 1, encrypted: 1 })
  expect(await next()).toMatchObject({ file: null, lost: 1 })
  // If the lost data is put back, for example from a backup, the file can be encrypted.
  await service.objects.put(object, Readable.from([bytes]), bytes.length)
  // Lost files are tried again with each call, so the restored one is found without any reset.
  expect(await next()).toMatchObject({ file: broken, lost: 0, files: 2, encrypted: 2 })
})

it('refuses to start with another master key, or without the region that contains files', async () => {
  const data = await mkdtemp(join(tmpdir(), 'mirelo-key-'))
  // The master key is set explicitly, so that the restarts below can give the same one, another
  // one or none.
  const key = 'a'.repeat(64)
  const first = await startTestCloud({ data, key, objectsEu: europe })
  const { json } = await first.call('owner', 'POST /orgs', { body: { name: 'Studio' } })
  const params = { org: json.org.id }
  await first.call('owner', 'PUT /orgs/:org/admin/governance', { params, body: { governancePlus: true } })
  const body = { source: 'managed' as const }
  expect((await first.call('owner', 'PUT /orgs/:org/admin/key-management', { params, body })).status).toBe(
    200,
  )
  // This test adds no files to the organisation. That it has chosen the region is enough for the
  // last refusal.
  await first.call('owner', 'PUT /orgs/:org/admin/data-region', { params, body: { region: 'eu' } })
  // The service must stop before others can start on the same data folder.
  await first.stop()
  // Each start has one thing wrong: another key, no key, and the right key without the EU store.
  // The expected texts show that each is refused for its own reason.
  await expect(startTestCloud({ data, key: 'b'.repeat(64), objectsEu: europe })).rejects.toThrow('master key')
  await expect(startTestCloud({ data, objectsEu: europe })).rejects.toThrow('Put back a copy')
  await expect(startTestCloud({ data, key })).rejects.toThrow('MIRELO_CLOUD_OBJECTS_EU')
  await rm(data, { recursive: true, force: true })
})
