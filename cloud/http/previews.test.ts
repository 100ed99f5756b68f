/*
 * Takes one preview through its whole life against a running test service: uploading parts,
 * publishing, reading without an account, losing stored data, losing rights, expiry and clean-up.
 * The single test is one long sequence on the same preview and file, so a step relies on the rows,
 * roles and clock that earlier steps left behind. Moving or removing a step can therefore change
 * the statuses expected further down.
 */
import { createHash } from 'node:crypto'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { PREVIEW_FORMAT } from '../../src/shared/preview/preview-package.ts'
import { deleteExpiredData } from '../jobs/clean-up.ts'
import { startTestCloud, type TestCloud } from '../testing/service.ts'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(() => cloud.stop())

/**
 * Has to match PREVIEW_ID_PATTERN, or requireOwnPreview refuses the first request as invalid.
 */
const id = 'p'.repeat(22)
const params = { id }
const picture = new TextEncoder().encode('a picture')
const sha1 = createHash('sha1').update(picture).digest('hex')
/**
 * `more` is spread last, so a test can override a field. `previewId` must equal the ID in the URL,
 * and images that aren't listed in `images` are deleted on publishing.
 */
const manifest = (more = {}) => ({
  format: PREVIEW_FORMAT,
  previewId: id,
  fileName: 'Plan',
  pages: [],
  images: [sha1],
  expiresAt: null,
  ...more,
})

it('shows a preview to everybody after it was published, until it expires', async () => {
  const key = await cloud.addFile()
  const missing = { params, body: { sha1s: [sha1] } }
  // Although it only asks a question, this first request also creates the preview's row and so
  // makes the editor its owner.
  expect((await cloud.call('editor', 'POST /previews/:id/images/missing', missing)).json).toEqual({
    missing: [sha1],
  })
  const image = { params: { id, sha1 }, bytes: picture }
  expect((await cloud.call('editor', 'PUT /previews/:id/images/:sha1', image)).status).toBe(200)
  // Without the g flag, `replace` changes just the first of the 40 digits, so the name still looks
  // like a hash but doesn't fit the bytes.
  const other = { params: { id, sha1: sha1.replace(/./, 'f') }, bytes: picture }
  expect((await cloud.call('editor', 'PUT /previews/:id/images/:sha1', other)).json.code).toBe(
    'hash_mismatch',
  )
  await cloud.call('editor', 'PUT /previews/:id/doc', { params, bytes: picture })
  // The document is stored by now, but the row has no manifest until publishing, and
  // requireOpenPreview answers 404 without one.
  expect((await cloud.call(null, 'GET /previews/:id/doc', { params })).status).toBe(404)
  // A preview belongs to the user who uploaded its first part.
  expect((await cloud.call('stranger', 'PUT /previews/:id/doc', { params, bytes: picture })).status).toBe(403)

  const publish = (more = {}, who: 'editor' | 'viewer' = 'editor') =>
    cloud.call(who, 'PUT /previews/:id/manifest', {
      params,
      body: { manifest: manifest(more), fileKey: key },
    })
  expect((await publish({ format: 'other' })).status).toBe(400)
  const { url } = (await publish()).json
  expect(url).toBe(`${cloud.service.origin}/p/${id}`)
  expect((await cloud.call(null, 'GET /previews/:id/manifest', { params })).json).toMatchObject({
    fileName: 'Plan',
  })
  expect((await cloud.call(null, 'GET /previews/:id/images/:sha1', { params: { id, sha1 } })).bytes).toEqual(
    picture,
  )

  await cloud.damageStoredObject('preview_files', 'preview_id = $1', id)
  expect((await cloud.call(null, 'GET /previews/:id/images/:sha1', { params: { id, sha1 } })).status).toBe(
    404,
  )
  // The image's row in preview_files still exists. The route skips rows whose object is marked as
  // lost, so the client is asked to upload the image again.
  expect((await cloud.call('editor', 'POST /previews/:id/images/missing', missing)).json.missing).toEqual([
    sha1,
  ])

  // Users who can no longer edit a file can't change its preview.
  const setRole = (role: string) =>
    cloud.service.db.all('UPDATE members SET role = $2 WHERE user_id = $1', [cloud.people.editor.id, role])
  await setRole('viewer')
  expect((await cloud.call('editor', 'PUT /previews/:id/doc', { params, bytes: picture })).status).toBe(403)
  // The right to publish is checked for the file stored with the preview before `fileKey` is read,
  // so naming a different file doesn't avoid the 403.
  const asAnother = { params, body: { manifest: manifest(), fileKey: 'another' } }
  expect((await cloud.call('editor', 'PUT /previews/:id/manifest', asAnother)).status).toBe(403)
  await setRole('editor')
  // Naming another file doesn't separate the preview from its file, because that would bypass the rules of the file's
  // organisation.
  expect((await cloud.call('editor', 'PUT /previews/:id/manifest', asAnother)).status).toBe(200)
  expect(await cloud.service.db.all('SELECT file_key FROM previews WHERE id = $1', [id])).toEqual([
    { file_key: key },
  ])

  // Expires 1000 ms from now, and the clock then jumps 2000 ms, which puts the expiry 1000 ms in
  // the past.
  await publish({ expiresAt: cloud.service.now() + 1000 })
  cloud.service.faults.ahead += 2000
  expect((await cloud.call(null, 'GET /previews/:id/doc', { params })).status).toBe(410)
  await deleteExpiredData(cloud.service)
  // An expired preview answers 410 as long as its row exists. After the clean-up the ID is
  // unknown, so even its former owner gets 404.
  expect((await cloud.call(null, 'GET /previews/:id/doc', { params })).status).toBe(404)
  expect((await cloud.call('editor', 'DELETE /previews/:id', { params })).status).toBe(404)
})
