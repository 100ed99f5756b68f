import { expect, test } from 'vitest'
import { documentOf, layer, page, testEngine } from '../../../engine/fixture.ts'
import { parsePreviewManifest, parsePreviewOptions } from '../../shared/preview/preview-package.ts'
import { decodeMessage } from '../../shared/schema/index.ts'
import { StoreError } from '../../shared/store/index.ts'
import type { CloudClient } from '../cloud/client.ts'
import { buildPreviewPackage, embedPreviewInHtml } from './build-package.ts'
import { previewPagesOf } from './pages.ts'
import { createPreviewService } from './service.ts'

const snapshot = () => {
  const engine = testEngine(
    documentOf(
      page('0:3', 'Second', '"'),
      layer('1:1', '0:1', '!', { type: 'SYMBOL', name: 'Button' }),
      layer('1:2', '1:1', '!'),
      layer('1:3', '0:1', '"', { name: 'Unused' }),
      layer('1:4', '0:3', '!', { type: 'INSTANCE', name: 'Back', symbolData: { symbolID: '1:1' } }),
      layer('1:5', '0:3', '"', { name: 'Hidden', visible: false }),
      layer('1:6', '0:3', '#', {
        name: 'Front',
        fillPaints: [{ type: 'IMAGE', image: { hash: new Uint8Array(20).fill(1) } }],
      }),
    ),
  )
  return engine.encodeDocumentKiwi()
}
const input = (options: object = {}) => ({
  snapshot: snapshot(),
  fileName: 'A </script> $& B',
  previewId: 'x'.repeat(22),
  now: 1000,
  options: parsePreviewOptions(options),
  pictures: async () => async () => null,
  devMode: null,
})
const plain = { pack: (message: Uint8Array) => message }

test('a preview contains the chosen pages and what their layers need from others', async () => {
  const { manifest, doc, lacking } = await buildPreviewPackage(
    input({ pageIds: ['0:3'], expiresInDays: 7 }),
    plain,
  )
  expect(lacking).toEqual({ images: 1, texts: 0 })
  expect(parsePreviewManifest(JSON.parse(JSON.stringify(manifest)))).toBeTruthy()
  expect(manifest.expiresAt).toBe(1000 + 7 * 86_400_000)
  expect(manifest.pages.map(({ name, frames }) => [name, frames.map((frame) => frame.name)])).toEqual([
    ['Second', ['Front', 'Back']],
  ])
  const kept = (decodeMessage(doc).nodeChanges ?? []).map(({ name }) => name)
  expect(kept).toContain('Button')
  expect(kept).not.toContain('Unused')
  expect(previewPagesOf(decodeMessage(doc))).toHaveLength(1)
  await expect(buildPreviewPackage(input({ pageIds: ['9:9'] }), plain)).rejects.toThrow('none of the chosen')
  const html = embedPreviewInHtml('<title>x</title><!--preview-data-->', { manifest, doc, images: new Map() })
  expect(html.match(/<\/script>/g)).toHaveLength(1)
  expect(html).toContain('<title>A &#60;/script&#62; $&#38; B</title>')
})

test('publishing again keeps the URL, and previews that the service no longer has can be removed', async () => {
  let saved: unknown = null
  const calls: string[] = []
  const gone = new Set<string>()
  const owners = new Map<string, string>()
  let made = 0
  let now = 1000
  const client = {
    session: { userId: 'ada' },
    async call(route: string, { params = { id: '' } }: { params?: { id: string } } = {}) {
      calls.push(route)
      const me = client.session?.userId ?? ''
      if (route === 'GET /me') return { id: me, email: `${me}@example.com` }
      if (owners.has(params.id) && owners.get(params.id) !== me)
        throw new StoreError('forbidden', 'not yours')
      owners.set(params.id, me)
      if (route.startsWith('DELETE') && gone.has(params.id)) throw new StoreError('not-found', 'gone')
      return route.endsWith('missing') ? { missing: [] } : { url: `https://a/p/${params.id}` }
    },
  } as unknown as CloudClient
  const { repository } = createPreviewService({
    client,
    now: () => now,
    randomText: (length) => String(made++).repeat(length),
    fileName: () => 'Plan',
    roomKey: () => null,
    // the data of each image is damaged
    blobs: { has: async (ids) => ids.map(() => true), get: async () => new Uint8Array(3) },
    devMode: async () => null,
    pack: plain.pack,
    load: async () => saved,
    save: async (records) => {
      saved = structuredClone(records)
    },
    log() {},
  })
  const fileKey = 'A'.repeat(22)
  const given = { snapshot: snapshot(), options: { expiresInDays: 30 } }
  const first = await repository.publish(fileKey, given)
  expect(first.lacking).toEqual({ images: 1, texts: 0 })
  now = 2000
  const second = await repository.publish(fileKey, given)
  expect([second.previewId, second.createdAt, second.updatedAt]).toEqual([first.previewId, 1000, 2000])

  // another account can't unpublish this preview, and publishing creates a new one
  client.session!.userId = 'ben'
  await expect(repository.stop(first.previewId)).rejects.toThrow('ada@example.com published this preview')
  const other = await repository.publish(fileKey, given)
  expect(other.previewId).not.toBe(first.previewId)
  expect(await repository.list(fileKey)).toMatchObject([
    { account: { id: 'ben' } },
    { account: { id: 'ada' } },
  ])
  // the same applies to an old record that doesn't name the account
  saved = [{ ...second, account: undefined }]
  await expect(repository.stop(first.previewId)).rejects.toMatchObject({ code: 'forbidden' })
  expect((await repository.publish(fileKey, given)).previewId).not.toBe(first.previewId)
  client.session!.userId = 'ada'
  saved = [second]

  gone.add(first.previewId)
  await repository.stop(first.previewId)
  expect(await repository.list(fileKey)).toEqual([])
  await expect(repository.stop(first.previewId)).rejects.toMatchObject({ code: 'not-found' })
  await expect(repository.exportHtml(fileKey, given, '/x')).rejects.toMatchObject({ code: 'io' })
})
