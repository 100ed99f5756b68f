import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Body, Query } from '../../src/shared/cloud/routes.ts'
import { type Person, startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(() => cloud.stop())

const create = async (who: Person, body: Body<'POST /files'>) => {
  const { status, json } = await cloud.call(who, 'POST /files', { body })
  return status === 200 ? json.file.name : json.code
}

it('registers a file’s key for one owner, and not again after the file was deleted', async () => {
  const key = 'file-registeredOnce'
  expect(await create('owner', { key, name: 'Plan' })).toBe('Plan')
  expect(await create('owner', { key, name: 'Again' })).toBe('Plan')
  expect(await create('editor', { key, name: 'Mine' })).toBe('taken')

  const { db } = cloud.service
  await db.all(
    `INSERT INTO frames (room, seq, session, batch, user_id, at, bytes) VALUES ($1, 1, 1, 1, '', 0, '')`,
    [key],
  )
  const remove = (query: Query<'DELETE /files/:key'>) =>
    cloud.call('owner', 'DELETE /files/:key', { params: { key }, query })
  expect((await remove({ empty: '1' })).json.code).toBe('not_empty')
  // A client's list of the trash may be out of date and still contain a file that was restored.
  expect((await remove({})).json.code).toBe('not_trashed')
  await cloud.call('owner', 'POST /files/:key/trash', { params: { key } })
  expect((await remove({})).status).toBe(200)
  expect((await remove({})).json.code).toBe('gone')
  expect(await create('owner', { key, name: 'New' })).toBe('taken')
})

it('copies a file with its images, if the user may copy it', async () => {
  const source = await cloud.addFile()
  const add = 'INSERT INTO file_blobs (file_key, sha1, object, size) VALUES ($1, $2, $3, 10)'
  await cloud.service.db.all(add, [source, 'a', 'object'])
  expect(await create('stranger', { key: 'copy-1', name: 'Copy', duplicateOf: source })).toBe('not_found')
  expect(await create('viewer', { key: 'copy-1', name: 'Copy', duplicateOf: source })).toBe('Copy')
  const report = await cloud.call('viewer', 'GET /files/:key/report', { params: { key: 'copy-1' } })
  expect(report.json).toMatchObject({ totalBytes: 10, quota: { storageBytes: 10, files: 1 } })

  const closed = { params: { key: source }, body: { viewersCanCopy: false } }
  expect((await cloud.call('editor', 'PATCH /files/:key/link', closed)).status).toBe(403)
  expect((await cloud.call('owner', 'PATCH /files/:key/link', closed)).status).toBe(200)
  expect(await create('viewer', { key: 'copy-2', name: 'Copy', duplicateOf: source })).toBeUndefined()

  cloud.service.faults.quota = { storage_bytes: 15 }
  expect(await create('editor', { key: 'copy-3', name: 'Copy', duplicateOf: source })).toBe('Copy')
  const full = await cloud.call('editor', 'POST /files', {
    body: { key: 'copy-4', name: 'Copy', duplicateOf: source },
  })
  cloud.service.faults.quota = {}
  expect(full.json).toMatchObject({ code: 'quota_exceeded', kind: 'storage_bytes', limit: 15 })
  expect((await cloud.call('editor', 'GET /files/:key', { params: { key: 'copy-4' } })).status).toBe(404)
})

it('lists a user’s drafts, and files that were shared with them or opened by a link that still works', async () => {
  const drafts = async (query: Query<'GET /me/drafts'> = {}) =>
    (await cloud.call('stranger', 'GET /me/drafts', { query })).json.drafts.map(({ name }) => name)
  const shared = async (who: Person) =>
    (await cloud.call(who, 'GET /me/shared')).json.files.map(({ name, role }) => `${name} ${role}`)
  await cloud.call('stranger', 'POST /me/drafts', { body: { key: 'draft-1', name: 'One' } })
  await create('stranger', { key: 'draft-2', name: 'Two' })
  await cloud.call('stranger', 'POST /files/:key/trash', { params: { key: 'draft-1' } })
  expect([await drafts(), await drafts({ trashed: '1' })]).toEqual([['Two'], ['One']])

  const key = await cloud.addFile({ name: 'Linked', link_access: 'editor' })
  expect(await shared('stranger')).toEqual([])
  await cloud.call('stranger', 'GET /files/:key', { params: { key } })
  expect(await shared('stranger')).toEqual(['Linked editor'])
  expect(await shared('viewer')).toContain('Linked editor')
  // After the link gets a password, users who don't know it yet no longer have the file in their list. Invited users
  // don't need the password.
  for (const who of ['owner', 'viewer'] as const)
    await cloud.call(who, 'GET /files/:key', { params: { key } })
  const password = { params: { key }, body: { linkPassword: 'right' } }
  await cloud.call('owner', 'PATCH /files/:key/link', password)
  expect(await shared('stranger')).toEqual([])
  const { owner, viewer } = cloud.people
  const visitors = await cloud.service.db.all('SELECT user_id FROM opened WHERE file_key = $1', [key])
  expect(visitors.map(({ user_id }) => user_id).sort()).toEqual([owner.id, viewer.id].sort())
  const { json } = await cloud.call('stranger', 'POST /files/:key/unlock', {
    params: { key },
    body: { password: 'right' },
  })
  expect(await shared('stranger')).toEqual(['Linked editor'])
  // An editor who has the file only by its link loses access by turning the link off, but still gets the response.
  const off = await cloud.call('stranger', 'PATCH /files/:key/link', {
    params: { key },
    body: { linkAccess: 'none' },
    pass: json.pass,
  })
  expect(off.json.linkAccess).toBe('none')
  expect(await shared('stranger')).toEqual([])
})

it('lists a file’s history in pages, and shows views only between users who share theirs', async () => {
  const key = await cloud.addFile()
  for (const name of ['A', 'B', 'C'])
    await cloud.call('editor', 'PATCH /files/:key', { params: { key }, body: { name } })
  for (const who of ['viewer', 'owner'] as const)
    await cloud.call(who, 'GET /files/:key', { params: { key } })
  const read = async (query: Query<'GET /files/:key/activity'>) => {
    const { json } = await cloud.call('owner', 'GET /files/:key/activity', { params: { key }, query })
    return {
      next: json.next,
      events: json.events.map((event) => event.detail ?? `${event.kind} ${event.actor}`),
    }
  }
  const first = await read({ limit: '3', cursor: '0' })
  expect(first.events).toEqual(['viewed owner', 'viewed viewer', 'C'])
  expect(await read({ limit: '3', cursor: String(first.next) })).toEqual({ events: ['B', 'A'], next: null })
  expect((await read({ kinds: 'viewed,nonsense' })).events).toHaveLength(2)

  const hide = 'UPDATE users SET view_history = 0 WHERE id = $1'
  await cloud.service.db.all(hide, [cloud.people.viewer.id])
  expect((await read({ kinds: 'viewed' })).events).toEqual(['viewed owner'])
  await cloud.service.db.all(hide, [cloud.people.owner.id])
  expect((await read({})).events).toEqual(['C', 'B', 'A'])
})

it('opens files while the disk is full', async () => {
  const key = await cloud.addFile({ link_access: 'viewer' })
  const { db } = cloud.service
  const fault = (full: boolean) => cloud.call(null, 'POST /dev/fault', { body: { full } })
  await fault(true)
  // Fill up the database, so that there is no space to store the user's next visit.
  const fill = async () => {
    for (let i = 0; ; i++)
      await db.all('INSERT INTO opened (file_key, user_id, at) VALUES ($1, $2, 0)', [
        key,
        `someone-else-${i}`,
      ])
  }
  await expect(fill()).rejects.toMatchObject({ kind: 'full' })
  const read = await cloud.call('stranger', 'GET /files/:key', { params: { key } })
  const visits = await db.all('SELECT at FROM opened WHERE file_key = $1 AND user_id = $2', [
    key,
    cloud.people.stranger.id,
  ])
  await fault(false)
  expect([read.status, visits.length]).toEqual([200, 0])
})
