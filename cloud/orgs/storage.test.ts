/*
 * Checks where an organisation's files are stored and whether they are encrypted, through the HTTP
 * routes of a test cloud that both tests share. A test creates its own organisation with files and
 * pictures, changes a setting, and then calls a route repeatedly that converts one file per call
 * until none is left. In between, it compares the routes' answers with the database rows. Because
 * the database is shared, the tests use different file keys.
 */
import { createHash } from 'node:crypto'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { newDocumentMessage } from '../../src/shared/document/index.ts'
import { encodeMessage, FIRST_PAGE_GUID } from '../../src/shared/schema/index.ts'
import { placeOf } from '../engines/placed.ts'
import { CopyLink, newDisk } from '../testing/copy.ts'
import { settled } from '../testing/kills.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
let europe: string
const links: CopyLink[] = []
beforeAll(async () => {
  europe = await mkdtemp(join(tmpdir(), 'mirelo-eu-'))
  cloud = await startTestCloud({ objectsEu: europe })
})
afterAll(async () => {
  // The links stop before the server they connect to, and the directory goes last because the
  // cloud was started with it.
  for (const link of links) link.stop()
  await cloud.stop()
  await rm(europe, { recursive: true, force: true })
})

const PICTURE = new TextEncoder().encode('a picture')
const SHA1 = createHash('sha1').update(PICTURE).digest('hex')

async function organisation(...keys: string[]) {
  const { json } = await cloud.call('owner', 'POST /orgs', { body: { name: 'Studio' } })
  const params = { org: json.org.id }
  for (const key of keys) {
    await cloud.call('owner', 'POST /orgs/:org/drafts', { params, body: { key, name: key.slice(-3) } })
    // Even a file without a picture thus has a stored object that `places` can find.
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
 * Collects the distinct places of a file's pictures and snapshots. A set with one entry means that
 * nothing was left behind elsewhere.
 */
const places = async (key: string) => {
  const rows = await cloud.service.db.all<{ object: string }>(
    `SELECT object FROM file_blobs WHERE file_key = $1 UNION SELECT object FROM snapshots WHERE room = $1`,
    [key],
  )
  return new Set(rows.map(({ object }) => placeOf(object)))
}

it('keeps an organisation’s files in the region that it chose, the older ones once they were moved', async () => {
  const [one, two] = ['1', '2'].map((each) => `file-${each.repeat(22)}`)
  const params = await organisation(one, two)
  await addPicture(one)
  const set = await cloud.call('owner', 'PUT /orgs/:org/admin/data-region', {
    params,
    body: { region: 'eu' },
  })
  // Choosing a region moves nothing by itself: 0 of the 2 files have moved.
  expect(set.json).toMatchObject({ region: 'eu', available: true, files: { total: 2, moved: 0 } })
  const move = async () =>
    (await cloud.call('owner', 'POST /orgs/:org/admin/data-region/move', { params })).json
  expect(await move()).toMatchObject({ moving: one, files: { total: 2, moved: 1 } })
  // This picture arrives after the region was chosen but before its file is moved, whereas the
  // first file's picture is older than the choice.
  await addPicture(two)
  expect(await move()).toMatchObject({ moving: two, files: { moved: 2 } })
  expect(await move()).toMatchObject({ moving: null })
  for (const key of [one, two])
    expect([await places(key), await picture(key)]).toEqual([new Set(['eu-']), 'a picture'])
})

it('encrypts what people send under the organisation’s key, and file by file what was there', async () => {
  const { service, people } = cloud
  const key = `file-${'3'.repeat(22)}`
  const params = await organisation(key)
  await addPicture(key)
  // Each call starts from a new document and connects as the owner, so `ada` and `ben` are two
  // copies of one user's file.
  const open = () => {
    const disk = newDisk(newDocumentMessage())
    const address = `${service.origin.replace('http', 'ws')}/files/${key}/ws?token=${people.owner.token}`
    const link = new CopyLink(disk, () => address)
    links.push(link)
    return { disk, link }
  }
  const ada = open()
  const rename = async (name: string) => {
    ada.link.edit({ type: 'NODE_CHANGES', nodeChanges: [{ guid: FIRST_PAGE_GUID, name }] })
    await settled([ada])
  }
  await settled([ada])
  await rename('readable before')

  await cloud.call('owner', 'PUT /orgs/:org/admin/governance', { params, body: { governancePlus: true } })
  const body = { source: 'managed' as const }
  const on = await cloud.call('owner', 'PUT /orgs/:org/admin/key-management', { params, body })
  expect(on.json).toMatchObject({ enabled: true, state: 'ok', encrypted: 0 })
  await rename('readable after')
  // Tells for each stored frame, oldest first, whether its bytes contain the word that both names
  // share. The `true` for the first frame also proves that the search finds unencrypted names.
  const stored = async () => {
    const rows = await service.db.all<{ bytes: Uint8Array }>(
      'SELECT bytes FROM frames WHERE room = $1 ORDER BY seq',
      [key],
    )
    return rows.map(({ bytes }) => Buffer.from(bytes).includes('readable'))
  }
  expect(await stored()).toEqual([true, false])
  const next = async () =>
    (await cloud.call('owner', 'POST /orgs/:org/admin/key-management/encrypt-next', { params })).json
  expect(await next()).toMatchObject({ file: key, files: 1, encrypted: 1 })
  expect((await next()).file).toBeNull()
  // The older frame is now unreadable too, and there are still two, so it was encrypted in place
  // of being dropped.
  expect(await stored()).toEqual([false, false])
  expect([...(await places(key))]).toEqual([expect.stringMatching(/^k\w{8}-$/)])
  expect(await picture(key)).toBe('a picture')
  // Ben's copy starts without the new name, so he can only get it from the server, which must
  // decrypt the stored data or pass on what it holds.
  const ben = open()
  await settled([ada, ben])
  expect(ben.disk.table.get(FIRST_PAGE_GUID)?.name).toBe('readable after')
})
