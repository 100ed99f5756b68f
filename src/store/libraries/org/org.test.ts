/*
 * Tests how uploads are bundled, versions cached, payload responses read, and queries and settings
 * cleaned. No service is needed: the version test passes stubs with a few members, cast to the
 * full types, and the others call the functions directly.
 */
import { expect, test } from 'vitest'
import { packFrames, unpackFrames } from '../../../shared/cloud/frames.ts'
import { createMemoryCache } from './cache.ts'
import type { LibraryCloud, LibraryHost } from './host.ts'
import { OrgLibraries, parsePayloadFrames } from './libraries.ts'
import { parseLibraryQuery, parseLibrarySettings } from './library-settings.ts'
import { packBundles, type UploadItem } from './publish.ts'

const item = (size: number): UploadItem => ({
  head: { type: 'blob', sha1: 'a' },
  bytes: new Uint8Array(size),
})

test('items are sent in as few bundles as the limits allow, and a larger one by itself', () => {
  // Unpacks each bundle again, so the result shows the byte lengths of the items per bundle.
  const counts = (sizes: number[], limits: { bytes: number; items: number }) =>
    packBundles(sizes.map(item), limits).map((bundle) =>
      unpackFrames(bundle)!.map(({ bytes }) => bytes.length),
    )
  expect(counts([], { bytes: 100, items: 2 })).toEqual([])
  expect(counts([1, 2, 3], { bytes: 1000, items: 2 })).toEqual([[1, 2], [3]])
  // The 200 exceeds the limit of 150 and still gets a bundle. The next 10 doesn't join the first
  // bundle, because that would change the order.
  expect(counts([10, 200, 10, 10], { bytes: 150, items: 9 })).toEqual([[10], [200], [10, 10]])
})

test('a version number that a restored service uses again refers to the new version', async () => {
  // `at` is the publication time that the stub reports, and `lists` counts how often the asset
  // list is fetched. The version stays 5, so only the time tells the two publications apart.
  let at = 1
  let lists = 0
  const call = async (route: string) =>
    route === 'GET /libraries/:library'
      ? { library: { libraryFileKey: 'kit', latestVersion: 5, lastPublishedAt: at } }
      : { libraryFileKey: 'kit', version: 5, publishedAt: at, assets: [], description: `list ${++lists}` }
  const host = { now: () => 0, log: () => {}, cacheOf: createMemoryCache, blobs: { has: async () => [] } }
  const libraries = new OrgLibraries(
    { userId: 'ada', client: { call } } as unknown as LibraryCloud,
    host as unknown as LibraryHost,
  )
  const read = async () => (await libraries.getVersion('kit')).description
  // The second read must come from the cache, otherwise it would say 'list 2'.
  expect([await read(), await read()]).toEqual(['list 1', 'list 1'])
  at = 2
  expect([await read(), await read()]).toEqual(['list 2', 'list 2'])
})

test('a response with an incomplete or unnamed payload is rejected as a whole', () => {
  const whole = packFrames([
    { head: { key: 'a', versionHash: 'b' }, bytes: new Uint8Array([1]) },
    { head: { key: 'c', versionHash: 'd' }, bytes: new Uint8Array([2, 3]) },
  ])
  // Extra bytes after the last frame are ignored.
  const trailing = new Uint8Array([...whole, 9, 9])
  expect(parsePayloadFrames(trailing).map(({ key, bytes }) => [key, [...bytes]])).toEqual([
    ['a', [1]],
    ['c', [2, 3]],
  ])
  const nameless = packFrames([{ head: { key: 'a' }, bytes: new Uint8Array() }])
  // The cases are three bytes that hold no frames, a missing last byte, a cut after 12 bytes, and
  // a head without `versionHash`.
  for (const bytes of [new Uint8Array(3), whole.subarray(0, -1), whole.subarray(0, 12), nameless])
    expect(() => parsePayloadFrames(bytes)).toThrow('couldn')
})

test('queries and settings for an organisation’s libraries contain only valid fields', () => {
  expect(parseLibraryQuery({ text: ' Icons ', approved: true, teamId: '' })).toEqual({
    text: 'Icons',
    approved: '1',
  })
  expect([parseLibraryQuery(null), parseLibraryQuery({ text: 'a'.repeat(300) }).text?.length]).toEqual([
    {},
    256,
  ])
  const scope = { type: 'team', id: 't1' }
  // 'yes' isn't a boolean, so `approved` is missing from the result. The second mode is dropped
  // because it has no `collectionKey`.
  expect(
    parseLibrarySettings({
      scope,
      approved: 'yes',
      defaults: { design: true, vidudo: 'x', other: true },
      defaultModes: [{ collectionKey: 'c', modeId: null }, { modeId: '1:1' }],
    }),
  ).toEqual({ scope, defaults: { design: true }, defaultModes: [{ collectionKey: 'c', modeId: null }] })
  expect(() => parseLibrarySettings({ scope: { type: 'file', id: 'x' } })).toThrow('bad scope')
})
