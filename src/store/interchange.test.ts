import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { deflateRawSync } from 'node:zlib'
import { afterAll, expect, test } from 'vitest'
import { encodeOwnCanvas } from '../shared/container/index.ts'
import { NodeTable } from '../shared/document/index.ts'
import { readFigFile, writeFigFile } from '../shared/interchange/index.ts'
import { createSizeLimitedCodecs } from '../shared/interchange/limited-decompression.ts'
import { decodeMessage, encodeMessage, type NodeChange, SCHEMA_BINARY } from '../shared/schema/index.ts'
import { StoreInPage } from './page/store.ts'
import { LocalStore } from './root.ts'

const folder = mkdtempSync(join(tmpdir(), 'interchange-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

test('a local copy opens on another device with its images, and new layers can’t take existing ids', async () => {
  const store = await LocalStore.open({ workspaceDir: join(folder, 'a'), gcDelayMs: null, log: () => {} })
  const { workspace, files, blobs } = store.api({})
  const { fileKey } = await workspace.createFile({ name: 'Poster' })
  const { sha1 } = await blobs.put(new Uint8Array([1, 2, 3]))
  const { sha1: damaged } = await blobs.put(new Uint8Array([4, 5, 6]))
  writeFileSync(store.blobs.path(damaged), 'other')
  const pictures = [sha1, damaged, 'f'.repeat(40)]
  const { sessionID } = await files.open(fileKey, { mode: 'edit' })
  const guid = { sessionID, localID: 7 }
  const layers: NodeChange[] = [
    {
      guid,
      phase: 'CREATED',
      type: 'FRAME',
      name: 'Frame',
      parentIndex: { guid: { sessionID: 0, localID: 1 }, position: '!' },
      fillPaints: pictures.map((id) => ({ type: 'IMAGE', image: { hash: Buffer.from(id, 'hex') } })),
    },
    {
      guid: { sessionID, localID: 3 },
      phase: 'CREATED',
      type: 'ELLIPSE',
      name: 'Dot',
      parentIndex: { guid, position: '!' },
    },
  ]
  const message = encodeMessage({ type: 'NODE_CHANGES', sessionID, ackID: 0, nodeChanges: layers })
  await files.append(fileKey, { sessionID, batchSeq: 1, kind: 'edit', message })
  const path = join(folder, 'Poster.fig')
  // the result counts the images that are missing in the copy
  expect(await files.exportLocalCopy(fileKey, path)).toMatchObject({ images: 1, missing: 2 })
  await store.shutdown()

  const page = (await StoreInPage.open()).api({})
  const copy = await page.files.importFigBytes(new Uint8Array(readFileSync(path)), 'renamed.fig')
  expect(copy).toMatchObject({ name: 'Poster', importedFrom: { kind: 'fig' } })
  expect(await page.blobs.get(sha1)).toEqual(new Uint8Array([1, 2, 3]))
  const opened = await page.files.open(copy.fileKey, { mode: 'edit' })
  const table = NodeTable.fromMessage(decodeMessage(opened.snapshot))
  const [frame, dot] = ['Frame', 'Dot'].map(
    (name) => [...table.nodes.values()].find((node) => node.name === name)!,
  )
  expect(dot!.parentIndex!.guid).toEqual(frame!.guid)
  expect(frame!.guid!.sessionID).toBeLessThan(opened.sessionID)
  expect((await page.files.listVersions(copy.fileKey)).map((version) => version.kind)).toEqual(['import'])
})

test('refuses to import other file types, and small files that decompress to huge ones', async () => {
  const page = (await StoreInPage.open()).api({})
  const attempts: [Uint8Array, string][] = [
    [new Uint8Array(), 'unsupported-format'],
    [new TextEncoder().encode('just a text'), 'unsupported-format'],
    [
      writeFigFile(
        { canvas: new Uint8Array(5), meta: null, thumbnail: null, images: new Map() },
        { date: new Date() },
      ),
      'corrupt',
    ],
  ]
  for (const [bytes, code] of attempts) {
    await expect(page.files.importFigBytes(bytes, 'x')).rejects.toMatchObject({ code })
  }
  // a compressed file of less than 20 kB with one layer more than allowed
  const layers = new Uint8Array(2 ** 20 + 6)
  layers.set([4, 0x81, 0x80, 0x40])
  const codecs = { deflateRaw: deflateRawSync, inflateRaw: () => new Uint8Array() }
  const crowd = encodeOwnCanvas(SCHEMA_BINARY, layers, 1, codecs)
  expect(crowd.length).toBeLessThan(20_000)
  await expect(page.files.importFigBytes(crowd, 'x')).rejects.toMatchObject({
    code: 'too-large',
    message: 'This file is too large to import',
  })
  // 5,000 nested frames, which no editor could open
  const frame = (localID: number): NodeChange => ({
    guid: { sessionID: 1, localID },
    phase: 'CREATED',
    type: 'FRAME',
    parentIndex: { guid: { sessionID: 1, localID: localID - 1 }, position: '!' },
  })
  const nodeChanges = [
    { guid: { sessionID: 0, localID: 0 }, phase: 'CREATED', type: 'DOCUMENT' } as NodeChange,
  ]
  for (let level = 1; level < 5000; level++) nodeChanges.push(frame(level))
  const deep = encodeMessage({ type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges })
  await expect(
    page.files.importFigBytes(encodeOwnCanvas(SCHEMA_BINARY, deep, 1, codecs), 'x'),
  ).rejects.toMatchObject({ code: 'too-large' })
  await expect(
    page.files.importFigBytes(new Uint8Array(9), 'x', null, { orgId: 'o', projectId: null }),
  ).rejects.toMatchObject({ code: 'unavailable' })
  expect(await page.workspace.listFiles({ in: 'drafts' })).toEqual([])
  const { inflateRaw } = createSizeLimitedCodecs(1_000_000)
  const bomb = deflateRawSync(new Uint8Array(2_000_000))
  expect(() => inflateRaw(bomb)).toThrow('too large')
  expect(() => readFigFile(new TextEncoder().encode('PK'), { inflateRaw })).toThrow("isn't a .fig")
})
