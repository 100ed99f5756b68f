// Checks that merging a branch gives a valid document, and measures the time and memory for a preview of the merge.
import { strict as assert } from 'node:assert'
import { createHash } from 'node:crypto'
import { EngineInstance } from '../../engine/instance.ts'
import { startPaintingInNode } from '../../engine/look/fixture.ts'
import { hooks } from '../../engine/parts.ts'
import { NodeTable } from '../../src/shared/document/index.ts'
import {
  collectReferences,
  compareDocuments,
  type MergeDirection,
  mergeDocuments,
} from '../../src/shared/merge/index.ts'
import { groupByParent } from '../../src/shared/merge/merged-document.ts'
import { cloneWithRandomEdits, createSeededRandom } from '../../src/shared/merge/test-documents.ts'
import { decodeMessage, encodeMessage, type GuidText, guidKey, MODEL } from '../../src/shared/schema/index.ts'
import { generateDocument } from '../generate-document.ts'

const ROUNDS = 5

type Edit = (table: NodeTable, session: number) => NodeTable

/**
 * Returns a document, two changed versions of it, and the memory that one document needs. Each version is decoded
 * separately, as in the store, so that the versions share no records.
 */
function createDocumentVersions(layerCount: number, edit: Edit) {
  const bytes = encodeMessage(generateDocument({ layers: layerCount }))
  const read = (from: Uint8Array) => NodeTable.fromMessage(decodeMessage(from))
  const changed = (session: number) => read(encodeMessage(edit(read(bytes), session).toMessage()))
  const before = usedMemoryAfterGc()
  const base = read(bytes)
  const tableSize = usedMemoryAfterGc() - before
  return { documents: { base, main: changed(2), branch: changed(3) }, tableSize }
}

/** Makes 250 layers all over the document more transparent. */
const makeLayersTransparent: Edit = (table, session) => {
  const guids = [...table.nodes.values()].map(({ guid }) => guid)
  const some = guids.filter((_, i) => i > 9 && i % Math.floor(guids.length / 250) === session)
  table.apply({ nodeChanges: some.map((guid) => ({ guid, opacity: 0.3 })) })
  return table
}

function usedMemoryAfterGc(): number {
  // run it twice: the second run frees what only weak references referred to
  for (let round = 0; round < 2; round++) gc?.()
  const { heapUsed, arrayBuffers } = process.memoryUsage()
  return heapUsed + arrayBuffers
}

const { documents, tableSize } = createDocumentVersions(50_000, makeLayersTransparent)
const times: number[] = []
const before = usedMemoryAfterGc()
let preview = mergeDocuments({ ...documents, direction: 'merge' })
const grown = usedMemoryAfterGc() - before
for (let round = 0; round < ROUNDS; round++) {
  const start = performance.now()
  preview = mergeDocuments({ ...documents, direction: 'merge' })
  times.push(performance.now() - start)
}
assert.ok(preview.result.chunks.length > 0)
print('merge.preview', times.sort((a, b) => a - b)[ROUNDS >> 1] / 1000, 's')
// print the memory as a multiple of one document: the three documents themselves, and what the merge needs in addition
print('merge.memory', 3 + grown / tableSize, 'tables')

const kit = await startPaintingInNode()

/** Opens a document in an engine, and checks that it has every layer. */
function openInEngine(table: NodeTable): EngineInstance {
  const { nodeChanges = [], blobs = [] } = table.toMessage()
  const engine = new EngineInstance({ sessionID: 1, theme: 'LIGHT', wire: 'kiwi' }, kit)
  engine.doc.load(
    nodeChanges,
    blobs.map(({ bytes }) => bytes ?? new Uint8Array()),
  )
  engine.resetAfterLoad(null)
  for (const { guid, type } of nodeChanges)
    assert.ok(engine.doc.node(guid), `the engine opens ${type} ${guidKey(guid!)}`)
  return engine
}

const pictureOf = (engine: EngineInstance, node: string) => {
  const picture = hooks.calls.renderNodeThumbnailPixels?.(engine, { node, maxSize: 160 })
  assert.ok(picture, `${node} has a picture`)
  return picture.pixels
}

/**
 * Returns a hash for each top-level layer, by the layer's id. The hash changes if the layer's image may change: it
 * includes all descendants, and the styles and components that they use.
 */
function hashTopLevelLayers(table: NodeTable): Map<string, string> {
  const children = groupByParent(table.nodes)
  const made = new Map<GuidText, string>()
  const textOf = (key: GuidText): string => {
    const known = made.get(key)
    if (known !== undefined) return known
    made.set(key, '')
    const node = table.get(key)
    if (!node) return ''
    const refs = new Set<GuidText>()
    for (const [field, value] of Object.entries(node)) collectReferences(MODEL, field, value, refs)
    const below = [...(children.get(key) ?? []), ...refs].map(textOf)
    const text = createHash('sha1')
      .update(encodeMessage({ nodeChanges: [node] }))
      .update(below.join())
      .digest('hex')
    made.set(key, text)
    return text
  }
  const pages = [...table.nodes.values()].filter(({ type }) => type === 'CANVAS')
  const tops = pages.flatMap(({ guid }) => [...(children.get(guidKey(guid!)) ?? [])])
  return new Map(tops.map((key) => [key, textOf(key)]))
}

{
  const { documents } = createDocumentVersions(20_000, (table, session) =>
    cloneWithRandomEdits(table, session, createSeededRandom(session), 200),
  )
  for (const direction of ['merge', 'update'] satisfies MergeDirection[]) {
    const { result, merged } = mergeDocuments({ ...documents, direction })
    const head = documents[direction === 'merge' ? 'main' : 'branch'].clone()
    head.apply(result.batch)
    assert.equal(
      compareDocuments(head, merged.toTable()).deltas.size,
      0,
      'the batch makes the merged document',
    )
    assert.deepEqual(mergeDocuments({ ...documents, direction }).result.conflicts, result.conflicts)
    const before = documents[direction === 'merge' ? 'main' : 'branch']
    const [old, now] = [openInEngine(before), openInEngine(head)]
    const after = hashTopLevelLayers(head)
    const same = [...hashTopLevelLayers(before)].flatMap(([key, text]) =>
      after.get(key) === text ? [key] : [],
    )
    for (const key of same)
      assert.deepEqual(pictureOf(now, key), pictureOf(old, key), `${key} was left alone and looks as before`)
    assert.ok(same.length > 50)
    print(`merge.${direction}.untouched`, same.length, 'designs')
    print(`merge.${direction}.conflicts`, result.conflicts.length, '')
  }
}

function print(name: string, value: number, unit: string) {
  console.log(name, Number(value.toFixed(3)), unit)
}
