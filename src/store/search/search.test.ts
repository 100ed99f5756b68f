import { existsSync, mkdtempSync } from 'node:fs'
import { readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { CLIP_DIM, type SearchEntry, type SearchQuery, TEXT_DIM } from '../../shared/store/index.ts'
import { LocalStore } from '../root.ts'
import { rateNameMatch } from './rank.ts'

const folders: string[] = []
const stores: LocalStore[] = []
afterEach(async () => {
  for (const store of stores.splice(0)) await store.shutdown()
  for (const folder of folders.splice(0)) await rm(folder, { recursive: true, force: true })
})

function newFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'search-'))
  folders.push(folder)
  return folder
}

async function open(workspaceDir = newFolder()) {
  const store = await LocalStore.open({ workspaceDir, gcDelayMs: null, log: () => {} })
  stores.push(store)
  const indexOf = (fileKey: string) => join(workspaceDir, 'search', `${fileKey}.idx`)
  return { ...store.api({}), store, workspaceDir, indexOf }
}

/** Returns a vector with the given values on some axes and 0 on all others. */
const towards = (width: number, axes: Record<number, number>) =>
  Float32Array.from({ length: width }, (_, i) => axes[i] ?? 0)

type Given = Partial<SearchEntry['doc']> & { clip?: Record<number, number>; says?: Record<number, number> }

const entry = (fileKey: string, nodeId: string, { clip, says, ...doc }: Given = {}): SearchEntry => ({
  doc: {
    fileKey,
    fileName: 'Plan',
    nodeId,
    kind: 'frame',
    name: `Layer ${nodeId}`,
    pageId: '0:1',
    pageName: 'Page 1',
    version: `v${nodeId}`,
    text: '',
    width: 10,
    height: 10,
    modifiedAt: 1,
    ...doc,
  },
  vectors: { clip: towards(CLIP_DIM, clip ?? {}), text: towards(TEXT_DIM, says ?? {}) },
  thumb: new TextEncoder().encode(`picture of ${nodeId}`),
})

test('finds indexed layers by name after a restart, with their thumbnails', async () => {
  const first = await open()
  const { fileKey } = await first.workspace.createFile({ name: 'Plan' })
  await first.search.upsert([
    entry(fileKey, '1:1', { name: 'Giriş ekranı' }),
    entry(fileKey, '1:2', { name: 'Ekran: giriş', clip: { 0: 3, 1: 4 } }),
    entry(fileKey, '1:3', { name: 'Sepet' }),
  ])
  await first.store.shutdown()

  const { search, workspace, workspaceDir } = await open(first.workspaceDir)
  await workspace.renameFile(fileKey, 'Plans')
  const hits = await search.query({ sort: 'relevance', text: 'GIRIS' })
  expect(hits.map(({ doc, exact }) => [doc.name, doc.fileName, exact])).toEqual([
    ['Giriş ekranı', 'Plans', true],
    ['Ekran: giriş', 'Plans', true],
  ])
  const thumb = async (id: string) => new TextDecoder().decode((await search.thumb(fileKey, id)) ?? undefined)
  expect(await thumb('1:2')).toBe('picture of 1:2')

  // saving the index again moves the thumbnails within the file
  await search.upsert([entry(fileKey, '1:1', { name: 'A much longer name than before', version: 'new' })])
  await search.remove(fileKey, ['1:3'])
  await stores.pop()!.shutdown()
  const again = await open(workspaceDir)
  expect(await again.search.versions(fileKey)).toEqual({ '1:1': 'new', '1:2': 'v1:2' })
  const picture = await again.search.thumb(fileKey, '1:2')
  expect(new TextDecoder().decode(picture!)).toBe('picture of 1:2')
  const [alike] = await again.search.query({ sort: 'relevance', clip: towards(CLIP_DIM, { 0: 3, 1: 4 }) })
  expect([alike!.doc.nodeId, alike!.score]).toEqual(['1:2', expect.closeTo(1, 3)])
})

test('finds nothing in Trash, on branches or in other accounts’ files', async () => {
  const { search, workspace, store } = await open()
  const folder = await workspace.createFolder({ name: 'Old' })
  const [inFolder, shared, branch] = await Promise.all([
    workspace.createFile({ name: 'A', folderId: folder.id }),
    workspace.createFile({ name: 'B' }),
    workspace.createFile({ name: 'C' }),
  ])
  for (const { fileKey } of [inFolder, shared, branch]) await search.upsert([entry(fileKey, '1:1')])
  const found = async () =>
    (await search.query({ sort: 'relevance', text: 'layer' })).map((hit) => hit.doc.fileName)
  expect((await found()).sort()).toEqual(['A', 'B', 'C'])

  await workspace.trash({ folders: [folder.id] })
  store.ws.files.set(shared.fileKey, { ...store.ws.getMeta(shared.fileKey), cloud: { uid: 'ada' } as never })
  store.ws.files.set(branch.fileKey, { ...store.ws.getMeta(branch.fileKey), branch: { mainFileKey: 'main' } })
  store.ws.account = 'grace'
  expect(await found()).toEqual([])
  for (const { fileKey } of [inFolder, shared, branch]) expect(await search.thumb(fileKey, '1:1')).toBeNull()

  await workspace.restore({ folders: [folder.id] })
  expect(await found()).toEqual(['A'])
})

test('searches an organisation’s library by its key if this device has a copy of it', async () => {
  const { search, workspace, store } = await open()
  const { fileKey } = await workspace.createFile({ name: 'Kit' })
  store.ws.files.set(fileKey, { ...store.ws.getMeta(fileKey), space: { key: 'file-kit' } as never })
  store.ws.account = 'ada'
  await search.upsert([entry(fileKey, '1:1', { kind: 'component' }), entry(fileKey, '1:2')])
  const inLibrary = async (libraryKey: string) =>
    (await search.query({ sort: 'relevance', text: 'layer', libraryKey })).map((hit) => [
      hit.libraryKey,
      hit.doc.nodeId,
    ])
  expect(await inLibrary('file-kit')).toEqual([['file-kit', '1:1']])
  expect(await inLibrary('file-other')).toEqual([])
})

test('restores thumbnails after the index file was truncated while in use', async () => {
  const first = await open()
  const { fileKey } = await first.workspace.createFile({ name: 'Plan' })
  await first.search.upsert([entry(fileKey, '1:1'), entry(fileKey, '1:2')])
  await first.store.shutdown()
  const { search, indexOf, store, workspaceDir } = await open(first.workspaceDir)
  const whole = await readFile(indexOf(fileKey))
  expect(Object.keys(await search.versions(fileKey))).toHaveLength(2)
  await writeFile(indexOf(fileKey), whole.subarray(0, -20))
  await search.upsert([entry(fileKey, '1:3')])
  await store.shutdown()
  const again = await open(workspaceDir)
  // the store knows no versions, so an editor will send all layers again
  expect(await again.search.versions(fileKey)).toEqual({})
  await again.search.upsert([entry(fileKey, '1:1')])
  expect(await again.search.thumb(fileKey, '1:1')).toHaveLength('picture of 1:1'.length)
})

test('ranks matching names before similar layers, and sorts only the most relevant by date', async () => {
  const { search, workspace } = await open()
  const { fileKey } = await workspace.createFile({ name: 'Plan' })
  await search.upsert([
    entry(fileKey, '1:1', { clip: { 0: 1 }, modifiedAt: 1 }),
    entry(fileKey, '1:2', { clip: { 0: 1, 1: 1 }, modifiedAt: 2, kind: 'component' }),
    entry(fileKey, '1:3', { clip: { 1: 1 }, modifiedAt: 3 }),
    entry(fileKey, '1:4', { name: 'Login', modifiedAt: 4 }),
    entry(fileKey, '1:5', { says: { 7: 1 }, modifiedAt: 5 }),
  ])
  const ids = async (query: Partial<SearchQuery>) =>
    (await search.query({ sort: 'relevance', ...query })).map(({ doc }) => doc.nodeId)
  const clip = towards(CLIP_DIM, { 0: 1 })
  expect(await ids({ clip })).toEqual(['1:1', '1:2'])
  expect(await ids({ clip, limit: 1, sort: 'modified' })).toEqual(['1:1'])
  expect(await ids({ clip, sort: 'modified' })).toEqual(['1:2', '1:1'])
  expect(await ids({ clip, libraryKey: fileKey })).toEqual(['1:2'])
  expect(await ids({ text: 'login', clip, textVec: towards(TEXT_DIM, { 7: 1 }) })).toEqual([
    '1:4',
    '1:1',
    '1:2',
    '1:5',
  ])
})

test.each([
  ['giris ekrani', 'giris ekrani', 3],
  ['giris ekrani', 'giris', 2],
  ['giris ekrani', 'ekran gir', 1],
  ['giris ekrani', 'ekran sepet', 0],
  ['giris ekrani', '', 0],
])('%s answers %j with %i', (key, wanted, tier) => {
  expect(rateNameMatch(key, wanted, wanted.split(' '))).toBe(tier)
})

test('starts a damaged index again without an error, and deletes the index of a deleted file', async () => {
  const first = await open()
  const files = [
    await first.workspace.createFile({ name: 'A' }),
    await first.workspace.createFile({ name: 'B' }),
  ]
  const [a, b] = files.map(({ fileKey }) => fileKey) as [string, string]
  await first.search.upsert([entry(a, '1:1'), entry(b, '1:1')])
  await first.store.shutdown()
  const whole = await readFile(first.indexOf(a))
  const damages = [
    whole.subarray(0, 5),
    whole.subarray(0, 60),
    whole.subarray(0, whole.length - 1),
    Buffer.concat([Buffer.from('NOPE'), whole.subarray(4)]),
    Buffer.concat([whole.subarray(0, 4), Buffer.from([9]), whole.subarray(5)]),
    await readFile(first.indexOf(b)),
  ]
  for (const damaged of damages) {
    await writeFile(first.indexOf(a), damaged)
    const { search, store } = await open(first.workspaceDir)
    expect(await search.versions(a)).toEqual({})
    expect(existsSync(first.indexOf(a))).toBe(false)
    expect((await search.query({ sort: 'relevance', text: 'layer' })).map(({ doc }) => doc.fileKey)).toEqual([
      b,
    ])
    await store.shutdown()
  }
  const last = await open(first.workspaceDir)
  await last.workspace.trash({ files: [b] })
  await last.workspace.deleteForever({ files: [b] })
  await last.search.stats()
  await last.store.shutdown()
  expect(existsSync(first.indexOf(b))).toBe(false)
})

test('saves nothing if one entry is invalid', async () => {
  const { search, workspace } = await open()
  const { fileKey } = await workspace.createFile({ name: 'Plan' })
  const good = entry(fileKey, '1:1')
  const bad: [unknown, string][] = [
    [{ ...good, doc: { ...good.doc, kind: 'text' } }, 'bad kind'],
    [{ ...good, doc: { ...good.doc, fileKey: '../../etc/passwd' } }, 'bad file key'],
    [{ ...good, thumb: [1, 2] }, 'bad thumbnail'],
    [{ ...good, vectors: { ...good.vectors, clip: [1] } }, 'clip vector has 1 values, not 512'],
    [null, 'missing doc'],
  ]
  for (const [each, message] of bad)
    await expect(search.upsert([good, each as SearchEntry])).rejects.toThrow(message)
  await expect(search.upsert([entry('0123456789abcdefghijkl', '1:1')])).rejects.toThrow('search: no file')
  expect(await search.versions(fileKey)).toEqual({})
  await search.upsert([good])
  await search.clear()
  expect(await search.stats()).toEqual({ files: 0, docs: 0, bytes: 0 })
})
