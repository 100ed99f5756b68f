/*
 * Checks that `splitChange` cuts an encoded message into parts that fit a byte limit without
 * changing what they do. The tests encode a message, split it, and decode the parts again. They
 * then compare either the resulting layers or the collected fields and list entries with the
 * original. Parts are read in the order returned, since a later part may rely on a layer that an
 * earlier one creates.
 */
import { expect, test } from 'vitest'
import { createComputedFieldsEntry, NodeTable } from '../../shared/document/index.ts'
import { decodeMessage, encodeMessage, type Message, type NodeChange } from '../../shared/schema/index.ts'
import { splitChange } from './split-change.ts'

const id = (localID: number) => ({ sessionID: 1, localID })
const long = (length: number) => 'x'.repeat(length)

/**
 * Lists are halved with the larger half first: ten names of 300 characters go 10 → 5 + 5 → 3 + 2 +
 * 3 + 2, so four parts. A single layer is split by field instead: the name travels with `phase`
 * and `type`, the text follows alone.
 */
const CASES: [what: string, nodeChanges: NodeChange[], parts: number][] = [
  ['one that needs no splitting', [{ guid: id(1), phase: 'CREATED', name: 'a' }], 1],
  [
    'many layers',
    Array.from({ length: 10 }, (_, i) => ({ guid: id(i), phase: 'CREATED', name: long(300) })),
    4,
  ],
  [
    'one large layer',
    [{ guid: id(1), phase: 'CREATED', type: 'TEXT', name: long(900), textData: { characters: long(900) } }],
    2,
  ],
]

test.each(CASES)('a split change has the same effect as the whole one: %s', (_, nodeChanges, count) => {
  const bytes = encodeMessage({ nodeChanges })
  const parts = splitChange(bytes, 1000)!
  expect(parts).toHaveLength(count)
  for (const part of parts) expect(part.length).toBeLessThanOrEqual(1000)
  const after = (messages: Uint8Array[]) => {
    const table = new NodeTable()
    for (const each of messages) table.apply(decodeMessage(each))
    return table.nodes
  }
  expect(after(parts)).toEqual(after([bytes]))
})

test('each part contains only the blobs of its own layers', () => {
  const blob = (value: number) => ({ bytes: new Uint8Array(400).fill(value) })
  const line = (localID: number, vectorNetworkBlob: number): NodeChange => ({
    guid: id(localID),
    phase: 'CREATED',
    type: 'VECTOR',
    vectorData: { vectorNetworkBlob },
  })
  const message: Message = {
    nodeChanges: [line(1, 2), line(2, 2), line(3, 0)],
    blobs: [blob(1), blob(2), blob(3)],
  }
  const parts = splitChange(encodeMessage(message), 700)!.map((part) => decodeMessage(part))
  // Both layers in the first half share blob 2, so it is stored once. Blob 1 is used by no layer
  // and is dropped.
  expect(parts.map(({ blobs }) => blobs?.map(({ bytes }) => bytes?.[0]))).toEqual([[3], [1]])
  expect(parts[1]!.nodeChanges![0]!.vectorData!.vectorNetworkBlob).toBe(0)
})

test('a change that moves a group’s origin with very many layers can be sent', () => {
  const put = Array.from({ length: 100 }, (_, i) => `1:${i}` as const)
  const transform = { m00: 1, m01: 0, m02: 5, m10: 0, m11: 1, m12: 5 }
  const nodeChanges = [{ guid: id(1), transform, size: { x: 10, y: 10 } }]
  const itemChanges = [
    createComputedFieldsEntry(id(1), { fields: ['transform', 'size'], fit: { x: 5, y: 5 }, put }),
  ]
  const parts = splitChange(encodeMessage({ nodeChanges, itemChanges }), 1000)!
  const fields = parts.flatMap((part) => decodeMessage(part).nodeChanges!)
  // The layer's fields may arrive in separate changes with the same guid, so they are merged
  // before comparing.
  expect(Object.assign({}, ...fields)).toEqual(nodeChanges[0])
})

test('a change with a value larger than a message can’t be split', () => {
  // One field can't be divided, and there is no layout information to leave out.
  expect(splitChange(encodeMessage({ nodeChanges: [{ guid: id(1), name: long(2000) }] }), 1000)).toBeNull()
})

test('a long list of overwritten values is split', () => {
  const overruled = Array.from({ length: 10 }, (_, i) => ({
    theirs: { name: long(300) },
    ours: { guid: id(i) },
  }))
  const parts = splitChange(encodeMessage({ nodeChanges: [], overruled }), 1000)!
  for (const part of parts) expect(part.length).toBeLessThanOrEqual(1000)
  expect(parts.flatMap((part) => decodeMessage(part).overruled)).toEqual(overruled)
  // An empty message must still be sent. Without an acknowledgement, the change would stay unacknowledged forever.
  expect(splitChange(encodeMessage({ overruled: overruled.slice(0, 1) }), 100)).toHaveLength(1)
})
