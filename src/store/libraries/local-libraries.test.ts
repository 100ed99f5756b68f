import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { encodeMessage } from '../../shared/schema/index.ts'
import { PAYLOAD_MISSING, type PublishAsset, type StoreRepositories } from '../../shared/store/index.ts'
import { StoreInPage } from '../page/store.ts'
import { LocalStore } from '../root.ts'
import { LibraryVersionReader } from './library-versions.ts'

const ends: (() => unknown)[] = []
afterEach(async () => {
  for (const end of ends.splice(0)) await end()
})

const places: [string, () => Promise<StoreRepositories>][] = [
  [
    'on disk',
    async () => {
      const workspaceDir = mkdtempSync(join(tmpdir(), 'libraries-'))
      const store = await LocalStore.open({ workspaceDir, gcDelayMs: null, log: () => {} })
      ends.push(async () => {
        await store.shutdown()
        rmSync(workspaceDir, { recursive: true })
      })
      return store.api({})
    },
  ],
  [
    'in a page',
    async () => {
      const store = await StoreInPage.open()
      ends.push(() => store.dispose())
      return store.api({})
    },
  ],
]

const key = (digit: string) => digit.repeat(40)
const message = encodeMessage({ type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges: [], blobs: [] })
const asset = (digit: string, hash: string, more: Partial<PublishAsset> = {}): PublishAsset => ({
  key: key(digit),
  versionHash: key(hash),
  kind: 'COMPONENT',
  name: digit,
  description: '',
  guid: '0:1',
  dependencies: [],
  payload: message,
  ...more,
})

test.each(places)('a library %s can be published, used, changed and deleted', async (_place, open) => {
  const { workspace, libraries, files } = await open()
  const draft = await workspace.createFile({ name: 'Draft' })
  await expect(libraries.publish({ libraryFileKey: draft.fileKey, assets: [] })).rejects.toMatchObject({
    code: 'draft-cannot-publish',
  })
  const folder = await workspace.createFolder({ name: 'Systems' })
  const { fileKey: library } = await workspace.createFile({ name: 'Kit', folderId: folder.id })
  const token = asset('b', '2', { kind: 'VARIABLE', dependencyOnly: true })
  const first = await libraries.publish({
    libraryFileKey: library,
    assets: [asset('a', '1', { dependencies: [key('b')] }), token],
  })
  expect(first).toMatchObject({ version: 1, changes: { created: [key('a')], removed: [] } })
  expect((await files.listVersions(library))[0]).toMatchObject({ kind: 'publish', libraryVersion: 1 })

  await libraries.setEnabled(draft.fileKey, library, true)
  expect((await libraries.listAvailable(draft.fileKey)).map((record) => record.counts.components)).toEqual([
    1,
  ])
  const payloads = await libraries.getPayloads(library, [{ key: key('a'), versionHash: key('1') }], {
    withDependencies: true,
  })
  expect(payloads.map((payload) => payload.key)).toEqual([key('a'), key('b')])
  expect(payloads[0]!.message).toEqual(message)

  // Content that the library has already needn't be sent again. New content must be, or nothing is published.
  const { payload: _, ...bare } = asset('a', '3')
  await expect(
    libraries.publish({ libraryFileKey: library, assets: [asset('c', '4'), bare] }),
  ).rejects.toThrow('needs its payload')
  expect((await libraries.getRecord(library))?.latestVersion).toBe(1)
  await expect(
    libraries.getPayloads(library, [{ key: key('c'), versionHash: key('4') }]),
  ).rejects.toMatchObject({ code: 'not-found' })
  const { payload: __, ...known } = token
  await libraries.publish({
    libraryFileKey: library,
    assets: [asset('a', '3'), known],
    description: 'Rounder',
  })
  const diff = await libraries.diff(library, [{ key: key('a'), versionHash: key('1') }])
  expect(diff.updated.map(({ versionHash, userFacingVersion }) => [versionHash, userFacingVersion])).toEqual([
    [key('3'), '2'],
  ])
  expect(diff.publishes).toMatchObject([{ version: 2, description: 'Rounder' }])

  // The keys of organisations' libraries have another format.
  await expect(libraries.getVersion('org-key')).rejects.toMatchObject({ code: 'unavailable' })
  await expect(libraries.setEnabled(draft.fileKey, 'org-key', true)).rejects.toMatchObject({
    code: 'forbidden',
  })
  await libraries.setEnabled(draft.fileKey, 'org-key', false)

  await workspace.trash({ files: [library] })
  expect(await libraries.listAvailable(draft.fileKey)).toEqual([])
  await workspace.emptyTrash()
  expect(await libraries.getRecord(library)).toMatchObject({ status: 'deleted' })
  await expect(libraries.getVersion(library)).rejects.toThrow('is not a library')
})

test('a branch can’t be published as a library', async () => {
  const { workspace, libraries, branches } = await places[0]![1]()
  const folder = await workspace.createFolder({ name: 'Systems' })
  const { fileKey } = await workspace.createFile({ name: 'Kit', folderId: folder.id })
  const { branchFileKey } = await branches.create(fileKey, 'Rounder')
  await expect(libraries.publish({ libraryFileKey: branchFileKey, assets: [] })).rejects.toMatchObject({
    detail: { code: 'branch_cannot_publish' },
  })
})

test('if two windows publish at once, one gets an error, and nothing is lost', async () => {
  const store = await StoreInPage.open()
  ends.push(() => store.dispose())
  const { workspace, libraries } = store.api({})
  const folder = await workspace.createFolder({ name: 'Systems' })
  const { fileKey: libraryFileKey } = await workspace.createFile({ name: 'Kit', folderId: folder.id })
  const publish = (name: string) =>
    libraries.publish({ libraryFileKey, baseVersion: 0, assets: [asset(name, name)] })
  const [first, second] = await Promise.allSettled([publish('a'), publish('b')])
  expect(first).toMatchObject({ status: 'fulfilled', value: { version: 1 } })
  expect(second).toMatchObject({ status: 'rejected', reason: { code: 'conflict' } })
  expect((await libraries.getVersion(libraryFileKey))!.assets.map(({ name }) => name)).toEqual(['a'])
})

test('a library with damaged files continues its version numbers, and accepts lost content again', async () => {
  const workspaceDir = mkdtempSync(join(tmpdir(), 'libraries-'))
  const open = () => LocalStore.open({ workspaceDir, gcDelayMs: null, log: () => {} })
  let store = await open()
  ends.push(async () => {
    await store.shutdown()
    rmSync(workspaceDir, { recursive: true })
  })
  const folder = await store.api({}).workspace.createFolder({ name: 'Systems' })
  const { fileKey: library } = await store.api({}).workspace.createFile({ name: 'Kit', folderId: folder.id })
  const publish = (...assets: PublishAsset[]) =>
    store.api({}).libraries.publish({ libraryFileKey: library, assets })
  await publish(asset('a', '1'))
  await publish(asset('a', '2'))
  await store.shutdown()

  const at = join(workspaceDir, 'libraries', library)
  writeFileSync(join(at, 'library.json'), '{"libraryFileKey":')
  writeFileSync(join(at, 'assets', key('a'), `${key('2')}.kiwi`), 'cut')
  store = await open()
  const { libraries } = store.api({})
  expect(await libraries.getRecord(library)).toMatchObject({ status: 'published', latestVersion: 2 })
  const wants = [{ key: key('a'), versionHash: key('2') }]
  await expect(libraries.getPayloads(library, wants)).rejects.toMatchObject({ code: 'corrupt' })
  const { payload: _, ...bare } = asset('a', '2')
  await expect(publish(bare)).rejects.toMatchObject({ detail: { code: PAYLOAD_MISSING } })
  expect(await publish(asset('a', '2'))).toMatchObject({ version: 3 })
  expect((await libraries.getPayloads(library, wants))[0]!.message).toEqual(message)
})

test('comparing many outdated assets reads each version of a library once, and doesn’t block other work', async () => {
  const versions = 10
  const hash = (version: number) => String(version).padStart(40, '0')
  const keys = Array.from({ length: 1000 }, (_, i) => `a${String(i).padStart(39, '0')}`)
  const listing = (version: number) =>
    ({ version, assets: keys.map((each) => ({ key: each, versionHash: hash(version) })) }) as never
  const read = vi.fn(async (_library: string, version: number) => listing(version))
  const past = new LibraryVersionReader(read)
  let turns = 0
  const others = setInterval(() => turns++)
  const found = await Promise.all(
    keys
      .slice(0, 100)
      .map((each) => past.findAssetVersion('kit', versions, { key: each, versionHash: hash(1) })),
  )
  clearInterval(others)
  expect(found.map((entry) => entry?.manifest.version)).toEqual(found.map(() => 1))
  expect(read).toHaveBeenCalledTimes(versions)
  expect(turns).toBeGreaterThan(2)
})
