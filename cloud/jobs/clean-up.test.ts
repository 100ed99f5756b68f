/*
 * Checks what the clean-up deletes by moving the service's clock forward, running
 * `deleteExpiredData` directly and looking at the rows that are left. Both tests use one cloud, so
 * the clock setting of the first would carry over to the second if it weren't reset. Within a test
 * the steps build on each other, because an unused object is marked in one run and deleted in a
 * later one.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { LIFETIMES } from '../../src/shared/cloud/limits.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'
import { deleteExpiredData } from './clean-up.ts'

const DAY = 86_400_000

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(() => cloud.stop())

it('deletes the data of deleted files after a week, except what other files use', async () => {
  const { service, call } = cloud
  const { db, objects } = service
  // Stores the bytes and adds the row that the clean-up goes through. The row has a hash, so the
  // object starts out unmarked.
  const addObject = async (id: string) => {
    await objects.put(id, [Buffer.from(id)] as unknown as AsyncIterable<Uint8Array>, id.length)
    await db.all('INSERT INTO objects (id, sha256, size, at) VALUES ($1, $1, $2, $3)', [
      id,
      id.length,
      service.now(),
    ])
  }
  // `picture` is used only by the file to be deleted, `shared` by both files, and `loose` by none.
  for (const id of ['picture', 'shared', 'loose']) await addObject(id)
  const [gone, kept] = ['file-gone', 'file-kept']
  for (const key of [gone, kept]) await call('owner', 'POST /files', { body: { key, name: 'Plan' } })
  const addBlob = 'INSERT INTO file_blobs (file_key, sha1, object, size) VALUES ($1, $2, $2, 1)'
  for (const [key, object] of [
    [gone, 'picture'],
    [gone, 'shared'],
    [kept, 'shared'],
  ])
    await db.all(addBlob, [key, object])
  // One frame more than the clean-up deletes at a time: the first round removes 1000, and the
  // second removes the last one and ends the loop.
  for (let seq = 1; seq <= 1001; seq++)
    await db.all(
      `INSERT INTO frames (room, seq, session, batch, user_id, at, bytes) VALUES ($1, $2, 1, 1, '', 0, '')`,
      [gone, seq],
    )
  await cloud.deleteFile('owner', gone)

  // Each call runs the clean-up before it looks, so a call can also mark objects for the next one.
  const left = async () => {
    await deleteExpiredData(service)
    const [frames, found] = await Promise.all([
      db.all('SELECT seq FROM frames'),
      db.all<{ id: string }>('SELECT id FROM objects ORDER BY id'),
    ])
    return [frames.length, ...found.map(({ id }) => id)]
  }
  expect(await left()).toEqual([1001, 'loose', 'picture', 'shared'])
  service.faults.ahead = LIFETIMES.deletedFile - DAY
  // Objects that are no longer used are kept for another day, because a backup may still refer to them.
  expect(await left()).toEqual([1001, 'loose', 'picture', 'shared'])
  // `loose` was marked by the previous run, which is now a minute less than a day ago, so it has
  // to stay.
  service.faults.ahead = LIFETIMES.deletedFile - 60_000
  expect(await left()).toEqual([1001, 'loose', 'picture', 'shared'])
  service.faults.ahead = LIFETIMES.deletedFile
  // The file's rows go before the objects are checked. `picture` therefore loses its last
  // reference in this same run, but is only marked, while the mark of `loose` is now a day old.
  expect(await left()).toEqual([0, 'picture', 'shared'])
  service.faults.ahead += DAY
  expect(await left()).toEqual([0, 'shared'])
  await expect(objects.get('picture')).rejects.toThrow()
  // The row in `files` outlives the data, so the answer is that the file is gone, not that it is
  // unknown.
  expect((await call('owner', 'GET /files/:key', { params: { key: gone } })).json.code).toBe('gone')
  expect((await call('owner', 'GET /files/:key', { params: { key: kept } })).status).toBe(200)
})

it('deletes read notifications after half a year, and log entries after more than a year', async () => {
  const { service, call } = cloud
  const { db } = service
  service.faults.ahead = 0
  const { json } = await call('owner', 'POST /orgs', { body: { name: 'Studio' } })
  // Both are equally old, but only one has been read. A comparison with NULL is never true in SQL,
  // so the unread one stays at any age.
  await db.all(
    `INSERT INTO notifications (id, user_id, kind, created_at, updated_at, read_at)
     VALUES ('read', 'ada', 'mention', 0, 0, $1), ('new', 'ada', 'mention', 0, 0, NULL)`,
    [service.now()],
  )
  const left = async () => {
    await deleteExpiredData(service)
    const notices = await db.all("SELECT id FROM notifications WHERE user_id = 'ada'")
    return [notices.length, (await db.all('SELECT id FROM org_log WHERE org_id = $1', [json.org.id])).length]
  }
  // The single log entry comes from creating the organization.
  expect(await left()).toEqual([2, 1])
  service.faults.ahead = LIFETIMES.readNotification + DAY
  expect(await left()).toEqual([1, 1])
  service.faults.ahead = LIFETIMES.orgLog + DAY
  expect(await left()).toEqual([1, 0])
})
