/*
 * Checks `EncodedNodes`, which reads single nodes straight from a document's bytes, with
 * `decodeMessage` as the reference. `index` runs the indexer and passes on its null for rejected
 * bytes; otherwise `expectAsDecoded` compares every node and the blobs with the full decoding. The
 * callback of the indexer picks the bits that `foundBits` later returns for a node.
 */
import { deepStrictEqual } from 'node:assert'
import { expect, test } from 'vitest'
import { generateMessageWithAllTypes } from '../../../scripts/every-record.ts'
import { generateDocument } from '../../../scripts/generate-document.ts'
import { decodeMessage, EncodedNodes, encodeMessage, type Message, type NodeChange } from './index.ts'
import { createNodeIndexer } from './node-index.ts'

/**
 * Separate bits, so that several findings in one node can be combined: `MASK | BLUR` is 3.
 */
const [MASK, BLUR, NAMES_A_NODE] = [1, 2, 4]
const indexOf = createNodeIndexer((_owner, field, value) => {
  if (value) return value === 'BACKGROUND_BLUR' ? BLUR : 0
  return (field.name === 'mask' ? MASK : 0) | (field.type === 'GUID' ? NAMES_A_NODE : 0)
})
const index = (bytes: Uint8Array) => {
  const found = indexOf(bytes)
  return found && new EncodedNodes(bytes, found)
}

/**
 * The node is spread last, so a guid of its own replaces the numbered one.
 */
const withIds = (message: Message): Message => ({
  ...message,
  nodeChanges: message.nodeChanges?.map((node, localID) => ({ guid: { sessionID: 1, localID }, ...node })),
})

function expectAsDecoded(nodes: EncodedNodes, bytes: Uint8Array) {
  const { nodeChanges = [], blobs = [], derivedDataVersion } = decodeMessage(bytes)
  // In reverse order, because decoding a node must not depend on the one before it.
  const read = nodeChanges
    .map((_, i) => nodes.count - 1 - i)
    .map((i) => ({
      record: nodes.decode(i),
      head: [nodes.guid(i), nodes.type(i), nodes.parent(i), nodes.positionKey(i)],
    }))
  // Reversing again restores the order of the file. A wrong `count` would shift the indexes and
  // show up as a difference.
  deepStrictEqual(
    read.reverse(),
    nodeChanges.map((record) => ({
      record,
      head: [record.guid, record.type, record.parentIndex?.guid, record.parentIndex?.position],
    })),
  )
  expect([nodes.blobs, nodes.derivedDataVersion]).toEqual([
    blobs.map((blob) => blob.bytes),
    derivedDataVersion,
  ])
}

test.each([
  ['a design', () => generateDocument({ layers: 300, pages: 2 })],
  ['every record of the schema', () => withIds(generateMessageWithAllTypes())],
])('%s reads as the decoder reads it', (_, make) => {
  const bytes = encodeMessage(make())
  expectAsDecoded(index(bytes)!, bytes)
})

test('accepts damaged bytes only if the decoder can read them too, with the same result', () => {
  const whole = encodeMessage(generateDocument({ layers: 24 }))
  let seed = 7
  // The product stays below 2^53, so it is exact, and the fixed seed gives the same damage in
  // every run.
  const random = (below: number) => (seed = (seed * 48271) % 2147483647) % below
  let passed = 0
  for (let round = 0; round < 600; round++) {
    const bytes = whole.slice(0, round % 10 === 0 ? random(whole.length) : whole.length)
    for (let left = random(3); left >= 0; left--) bytes[random(bytes.length)] = random(256)
    const nodes = index(bytes)
    // The index may refuse bytes that the decoder could still read, but what it accepts must match
    // the decoder.
    if (!nodes) continue
    passed++
    expectAsDecoded(nodes, bytes)
  }
  // These bounds keep the test meaningful: too few accepted inputs would compare hardly anything,
  // and too many would mean that damage is hardly noticed.
  expect(passed).toBeGreaterThan(100)
  expect(passed).toBeLessThan(560)
})

test('rejects deeply nested records and nodes without an id', () => {
  let deep: NodeChange = {}
  for (let i = 0; i < 200; i++) deep = { symbolData: { symbolOverrides: [deep] } }
  expect(index(encodeMessage(withIds({ nodeChanges: [deep] })))).toBeNull()
  // `withIds` is left out on purpose, so the node has no guid.
  expect(index(encodeMessage({ nodeChanges: [{ name: 'Nobody' }] }))).toBeNull()
})

test('finds the requested fields and values at any depth', () => {
  const id = { sessionID: 0, localID: 0 }
  // In the first case neither `mask: false` nor the parent's guid counts, and in the last one both
  // findings lie inside an override, giving 4 | 1 = 5.
  const cases: [NodeChange, number][] = [
    [{ parentIndex: { guid: id, position: '!' }, mask: false, effects: [{ type: 'DROP_SHADOW' }] }, 0],
    [{ mask: true, effects: [{ type: 'DROP_SHADOW' }, { type: 'BACKGROUND_BLUR' }] }, MASK | BLUR],
    [{ symbolData: { symbolID: id } }, NAMES_A_NODE],
    [{ symbolData: { symbolOverrides: [{ guidPath: { guids: [id] }, mask: true }] } }, NAMES_A_NODE | MASK],
  ]
  const nodes = index(encodeMessage(withIds({ nodeChanges: cases.map(([node]) => node) })))!
  expect(cases.map((_, i) => nodes.foundBits(i))).toEqual(cases.map(([, found]) => found))
})
