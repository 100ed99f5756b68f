/*
 * Tests the steps of a merge separately: finding differences, writing them as a message, grouping
 * them into chunks for display, and validating the merged tree. The cases share one base document,
 * so they make changes in clones or in a `MergedDocument` on top of it. Expected values are mostly
 * node ids, whose order matters wherever the result is a list.
 */
import { describe, expect, it } from 'vitest'
import { NodeTable } from '../document/index.ts'
import { MODEL, type NodeChange } from '../schema/index.ts'
import {
  ChunkCollector,
  compareDocuments,
  createKeyedFields,
  createMergeMessage,
  displayNodeKeyOf,
  ITEM_ORDER_KEY,
  MAX_CHUNK_DETAILS,
  MergedDocument,
  MergeInvalidError,
  MISSING_VALUE,
  mergeDocuments,
  validateMergedDocument,
} from './index.ts'
import { cloneWithChanges, createTestDocument, createTestNode, id } from './test-documents.ts'

const base = createTestDocument()
/**
 * The number is an index into the document's blobs and not the data itself, so it has a meaning
 * only together with a blob list.
 */
const vector = (vectorNetworkBlob: number): NodeChange => ({
  type: 'VECTOR',
  vectorData: { vectorNetworkBlob },
})
const blobs = (...bytes: number[]) => bytes.map((byte) => ({ bytes: new Uint8Array([byte]) }))
const interaction = (localID: number) => ({ id: { sessionID: 9, localID } })
/**
 * `clearedFields` contains the schema's field numbers, so they are looked up by name here.
 */
const fieldId = (name: string) => MODEL.definition('NodeChange').byName.get(name)!.value

describe('differences', () => {
  // Both documents receive the same node 9:1 and differ only in `more`. An undefined result means
  // that no difference was found.
  const compare = (a: NodeChange, b: NodeChange) => {
    const [old, now] = [a, b].map((more) => cloneWithChanges(base, createTestNode('9:1', '0:1', '~', more)))
    return compareDocuments(old, now).deltas.get('9:1')
  }

  it.each<[string, NodeChange, NodeChange]>([
    ['missing and empty list', {}, { prototypeInteractions: [] }],
    ['missing and default', {}, { opacity: 1, visible: true }],
    [
      'nothing among items',
      { prototypeInteractions: [interaction(1)] },
      { prototypeInteractions: [null!, interaction(1)] },
    ],
  ])('finds none: %s', (_, a, b) => expect(compare(a, b)).toBeUndefined())

  // Turning a rectangle into a vector counts as an update, but turning a text into a frame counts
  // as a new node. When the same two items only swap places, the single change is reported under
  // the key for the order.
  it('distinguishes a changed type from a new node, and the order of items from the items themselves', () => {
    expect(compare({ type: 'RECTANGLE' }, { type: 'VECTOR' })!.phase).toBe('updated')
    expect(compare({ type: 'TEXT' }, { type: 'FRAME' })!.phase).toBe('created')
    const lists = [
      [1, 2],
      [2, 1],
    ].map((list) => ({ prototypeInteractions: list.map(interaction) }))
    expect(compare(lists[0], lists[1])!.items.map(({ itemKey }) => itemKey)).toEqual([ITEM_ORDER_KEY])
  })

  it('compares blobs by their bytes', () => {
    // Index 0 in the first list and index 1 in the second both lead to the byte 7, so the nodes
    // are equal although their indices differ.
    const tables = [blobs(7, 8), blobs(8, 7)].map((list, i) =>
      NodeTable.fromMessage({ nodeChanges: [createTestNode('9:1', '0:1', '!', vector(i))], blobs: list }),
    )
    expect(compareDocuments(tables[0], tables[1]).deltas.size).toBe(0)
  })

  it('splits an instance into items and rebuilds it', () => {
    const named = createKeyedFields().get('symbolData')!
    const symbolData: NodeChange['symbolData'] = {
      symbolID: id('1:1'),
      symbolOverrides: [
        { guidPath: { guids: [id('1:2'), id('1:9')] }, overrideLevel: 2, opacity: 0.5, name: 'A' },
        { guidPath: { guids: [] }, visible: false },
      ],
    }
    const items = named.items(symbolData)
    // The path and the override level aren't among the four values, yet the rebuilt value below
    // has to contain them again.
    expect([...items.values()]).toEqual([id('1:1'), 0.5, 'A', false])
    expect(named.rebuild(items, items.keys())).toEqual(symbolData)
    // Without items, the result is the marker for a missing value and not an empty object.
    expect(named.rebuild(new Map(), [])).toBe(MISSING_VALUE)
  })
})

describe('batch', () => {
  const head = cloneWithChanges(
    base,
    createTestNode('9:1', '0:1', '~', { opacity: 0.5, description: 'x', exportSettings: [] }),
  )

  it('clears fields, writes defaults and replaces nodes with another type', () => {
    const merged = new MergedDocument(head)
    // This record lacks the opacity, description and export settings that 9:1 has in `head`. The
    // message resets the opacity to its default of 1 and clears the description, but doesn't
    // mention the export settings, because an empty list equals a missing one.
    merged.set('9:1', {
      guid: id('9:1'),
      type: 'FRAME',
      name: '9:1',
      parentIndex: head.get('9:1')!.parentIndex,
    })
    // A change to this type can't be sent as an update, so the node is removed and created again.
    // The change of 1:12 below stays an update with just the new type.
    merged.set('1:14', { ...head.get('1:14'), type: 'FRAME' })
    merged.set('1:12', { ...head.get('1:12'), type: 'VECTOR' })
    const { nodeChanges } = createMergeMessage(head, merged)
    const of = (key: string) =>
      nodeChanges!.filter(({ guid }) => `${guid!.sessionID}:${guid!.localID}` === key)
    expect(of('9:1')).toEqual([{ guid: id('9:1'), opacity: 1, clearedFields: [fieldId('description')] }])
    expect(of('1:14').map(({ phase }) => phase)).toEqual(['REMOVED', 'CREATED'])
    expect(of('1:12')).toEqual([{ guid: id('1:12'), type: 'VECTOR' }])
  })

  it('removes children first, creates parents first and sends each blob once', () => {
    const merged = new MergedDocument(head)
    // The parent 1:10 is deleted first and 8:3 is added before its ancestors, so the expected
    // order can't come from the order of these calls.
    for (const key of ['1:10', '1:11', '1:12', '1:13', '1:14', '1:15'] as const) merged.delete(key)
    const blob = merged.addBlob(new Uint8Array([5]))
    merged.set('8:3', createTestNode('8:3', '8:2', '!', vector(blob)))
    merged.set('8:2', createTestNode('8:2', '8:1', '!', vector(blob)))
    merged.set('8:1', createTestNode('8:1', '0:1', '!'))
    const batch = createMergeMessage(head, merged)
    // Writes each id as one number: 1:12 becomes 112 and 8:3 becomes 803.
    const order = batch.nodeChanges!.map(({ guid }) => guid!.sessionID * 100 + guid!.localID)
    expect(order).toEqual([112, 113, 111, 114, 115, 110, 801, 802, 803])
    expect(batch.blobs).toEqual(blobs(5))
  })
})

describe('chunks', () => {
  it('lists a deleted component that instances still use at its former position', () => {
    // Soft deletion leaves the node in the document but moves it to 0:2. The chunk must still name
    // its former page 0:1.
    const gone = { parentIndex: { guid: id('0:2'), position: '~' }, isSoftDeleted: true }
    const branch = cloneWithChanges(base, { guid: id('1:1'), ...gone })
    const { chunks, stats } = mergeDocuments({ base, main: base, branch, direction: 'merge' }).result
    expect(stats).toMatchObject({ removed: 1, updated: 0 })
    expect(chunks).toMatchObject([
      { displayNode: '1:1', phase: 'removed', canvasId: '0:1', details: [{ phase: 'removed', fields: [] }] },
    ])
    // With the roles swapped, the component is deleted in the base and present in the branch, so
    // the same difference counts as a creation.
    const back = mergeDocuments({ base: branch, main: branch, branch: base, direction: 'merge' }).result
    expect(back.chunks[0].phase).toBe('created')
  })

  it('shows a change under its frame, collection or library component', () => {
    // 9:3 has a library key of its own but is shown under the outer component 9:1. 9:5 and 9:6 are
    // each other's parents, which checks that the search upwards ends.
    const copies = cloneWithChanges(
      base,
      createTestNode('9:1', '0:2', '!', { type: 'SYMBOL', sourceLibraryKey: 'a' }),
      createTestNode('9:2', '9:1', '!'),
      createTestNode('9:3', '9:2', '!', { sourceLibraryKey: 'b' }),
      createTestNode('9:5', '9:6', '!'),
      createTestNode('9:6', '9:5', '!'),
    )
    const shown = (['1:12', '1:31', '9:3', '0:1', '7:7', '9:5'] as const).map((key) =>
      displayNodeKeyOf(copies, key),
    )
    expect(shown).toEqual(['1:10', '1:30', '9:1', '0:1', '7:7', '9:6'])
  })

  it('sorts by pages and layers, and adds later chunks at the end', () => {
    const set = new ChunkCollector([base], () => null)
    for (const key of ['1:20', '1:30', '1:10', '0:1', '0:0', '7:7'] as const) set.getOrCreateChunk(key)
    expect(set.finalizeChunks().map(({ displayNode }) => displayNode)).toEqual([
      '0:0',
      '7:7',
      '0:1',
      '1:10',
      '1:20',
      '1:30',
    ])
    // The six sorted chunks have the indices 0 to 5, so a chunk requested after sorting gets 6 and
    // doesn't shift the others.
    expect(set.getOrCreateChunk('1:1').index).toBe(6)
    expect(set.get('1:30')!.canvasIsInternal).toBe(true)
  })

  it('lists a text that was changed in an instance, but not the instance’s component', () => {
    const card = { type: 'INSTANCE', symbolData: { symbolID: id('1:1') } } as const
    const before = cloneWithChanges(base, createTestNode('3:1', '0:1', '~', card))
    // The override's path leads to the text 1:2 inside the component, but the change is stored in
    // the instance. The detail therefore names 3:1, and `textData` instead of `symbolData`.
    const symbolOverrides = [{ guidPath: { guids: [id('1:2')] }, textData: { characters: 'Tea' } }]
    const branch = cloneWithChanges(before, {
      guid: id('3:1'),
      symbolData: { symbolID: id('1:1'), symbolOverrides },
    })
    const { chunks } = mergeDocuments({ base: before, main: before, branch, direction: 'merge' }).result
    expect(chunks[0]!.details).toMatchObject([{ guid: '3:1', fields: [{ field: 'textData' }] }])
  })

  it('limits the number of listed details', () => {
    // 20 more nodes than a chunk may list: the details are cut off at the limit, while the
    // statistics still count them all.
    const many = Array.from({ length: MAX_CHUNK_DETAILS + 20 }, (_, i) =>
      createTestNode(`3:${i + 1}`, '1:10', '~'),
    )
    const branch = cloneWithChanges(base, ...many)
    const { chunks, stats } = mergeDocuments({ base, main: base, branch, direction: 'merge' }).result
    expect(chunks.map(({ details }) => details!.length)).toEqual([MAX_CHUNK_DETAILS])
    expect(stats.created).toBe(many.length)
  })
})

// Deleting 1:1 leaves 1:2 without a parent, 1:10 and 1:11 form a loop, the page 0:2 lies in a
// frame, and the parent of 8:1 doesn't exist. The loop is reported by 1:10 alone, and the ids are
// in text order, with 1:10 before 1:2.
it('rejects a document with missing parents, pages inside frames or loops', () => {
  const merged = new MergedDocument(base)
  merged.delete('1:1')
  merged.set('1:10', createTestNode('1:10', '1:11', '!'))
  merged.set('0:2', createTestNode('0:2', '1:20', '!', { type: 'CANVAS' }))
  merged.set('8:1', createTestNode('8:1', '8:8', '!'))
  // Stays undefined if nothing is thrown, which makes the first expectation fail.
  let refusal: unknown
  try {
    validateMergedDocument(merged, base)
  } catch (error) {
    refusal = error
  }
  expect(refusal).toBeInstanceOf(MergeInvalidError)
  expect((refusal as MergeInvalidError).guids).toEqual(['0:2', '1:10', '1:2', '8:1'])
})

it('restores a deleted node without any other change', () => {
  const merged = new MergedDocument(base)
  const record = merged.get('1:2')!
  merged.delete('1:2')
  // This call also builds the index of children, so the following `set` has to work with an
  // existing index.
  expect([...merged.childrenOf('1:1')]).toEqual([])
  merged.set('1:2', record)
  // The base and the overlay both contain 1:2 now, but it may be listed only once.
  expect([[...merged.keys()].filter((key) => key === '1:2').length, merged.get('1:2')]).toEqual([1, record])
  expect(compareDocuments(merged.toTable(), base).deltas.size).toBe(0)
})
