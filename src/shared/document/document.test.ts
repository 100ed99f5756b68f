import { describe, expect, it } from 'vitest'
import { generateDocument } from '../../../scripts/generate-document.ts'
import {
  decodeMessage,
  encodeMessage,
  guidKey,
  type Message,
  type NodeChange,
  parseGuid,
} from '../schema/index.ts'
import { BlobPool } from './blobs.ts'
import {
  applyMessageToTree,
  collectPlacedAndRemoved,
  createDocumentNodes,
  createRestoreMessage,
  diffTables,
  findSnapshotLosses,
  findTreeRepairs,
  isEquivalentToAbsent,
  type LayerTree,
  NodeTable,
  newDocumentMessage,
  type RepairInput,
  withoutLocalPublishingData,
} from './index.ts'

const node = (key: string, parent?: string, position = '!', more: NodeChange = {}): NodeChange => ({
  guid: parseGuid(key),
  phase: 'CREATED',
  type: 'FRAME',
  ...(parent && { parentIndex: { guid: parseGuid(parent), position } }),
  ...more,
})
const table = (...nodeChanges: NodeChange[]) => NodeTable.fromMessage({ nodeChanges })
const change = (...nodeChanges: NodeChange[]): Message => ({ nodeChanges })
const blob = (...bytes: number[]) => ({ bytes: new Uint8Array(bytes) })
const vector = (vectorNetworkBlob: number): NodeChange => ({
  type: 'VECTOR',
  vectorData: { vectorNetworkBlob },
})

/** Expects two documents to be equal, except for the order of a record's fields and the numbering of blobs. */
const expectEqual = (a: NodeTable, b: NodeTable) => {
  expect(diffTables(a, b).nodeChanges).toEqual([])
  expect(a.keysInTreeOrder()).toEqual(b.keysInTreeOrder())
}

describe('document table', () => {
  it('lists the tree first, then detached parts and cycles, each node once', () => {
    const loose = table(
      node('1:5', '1:6'),
      node('1:6', '1:5'),
      node('1:4', '9:9'),
      node('1:2', '0:0', '"'),
      node('1:3', '0:0', '!'),
      node('1:1', '0:0', '"'),
      node('0:0'),
    )
    expect(loose.keysInTreeOrder()).toEqual(['0:0', '1:3', '1:1', '1:2', '1:4', '1:5', '1:6'])
  })

  it('counts the invalid parts of a message and applies the rest', () => {
    const document = table(node('0:0'), node('1:1', '0:0', '!', { name: 'old', locked: true }))
    const report = document.apply(
      change(
        {},
        { guid: parseGuid('1:9'), phase: 'REMOVED' },
        { guid: parseGuid('1:8'), name: 'nobody' },
        { guid: parseGuid('1:1'), name: 'new', clearedFields: [128, 3, 5000] },
      ),
    )
    expect(report).toMatchObject({
      invalid: 1,
      ignoredRemoves: 1,
      missing: ['1:8'],
      invalidClears: 2,
      updated: 1,
    })
    expect(document.get('1:1')).toEqual({ ...node('1:1', '0:0'), phase: undefined, name: 'new' })
  })

  it("keeps a node's geometry when a change refers to a blob that it does not contain", () => {
    const document = NodeTable.fromMessage({
      nodeChanges: [node('1:1', undefined, '', vector(0))],
      blobs: [blob(1, 2)],
    })
    for (const blobs of [undefined, [], [blob(7)]]) {
      const report = document.apply({
        nodeChanges: [{ guid: parseGuid('1:1'), name: 'x', ...vector(4) }],
        blobs,
      })
      expect(report.badBlobRefs).toBe(1)
      expect(document.blob(document.get('1:1')!.vectorData!.vectorNetworkBlob!)).toEqual(blob(1, 2).bytes)
      expect(document.get('1:1')!.name).toBe('x')
    }
  })

  it('numbers the blobs of a snapshot by first use, equal ones once', () => {
    const document = NodeTable.fromMessage({
      nodeChanges: [node('1:1', '0:0', '"', vector(0)), node('1:2', '0:0', '!', vector(2)), node('0:0')],
      blobs: [blob(1), blob(9), blob(2)],
    })
    expect(document.toMessage().blobs).toEqual([blob(2), blob(1)])
    document.apply({ nodeChanges: [node('1:3', '0:0', '#', vector(0))], blobs: [blob(2)] })
    expect(document.toMessage().blobs).toEqual([blob(2), blob(1)])
  })

  it('accepts more blobs than a function call accepts arguments', () => {
    const items = Array.from({ length: 300_000 }, (_, i) => new Uint8Array([i]))
    expect(BlobPool.fromItems(items).clone().size).toBe(items.length)
  })

  it('drops computed fields when the node changes or their version is unknown', () => {
    const derivedTextData = { glyphs: [] }
    expect(table(node('1:1', undefined, '', { derivedTextData })).get('1:1')).not.toHaveProperty(
      'derivedTextData',
    )
    const document = NodeTable.fromMessage({
      derivedDataVersion: 3,
      nodeChanges: [node('1:1', undefined, '', { derivedTextData })],
    })
    expect(document.toMessage({ keepDerived: true })).toMatchObject({ derivedDataVersion: 3 })
    expect(document.toMessage().nodeChanges![0]).not.toHaveProperty('derivedTextData')
    document.apply(change({ guid: parseGuid('1:1'), name: 'edited' }))
    expect(document.get('1:1')).not.toHaveProperty('derivedTextData')
  })
})

describe('differences', () => {
  it('turns any state of a long session into any other', () => {
    const start = NodeTable.fromMessage(decodeMessage(encodeMessage(generateDocument({ layers: 300 }))))
    const edits = new Edits(5)
    const states = [start]
    for (let i = 0; i < 6; i++) {
      const next = states.at(-1)!.clone()
      for (let n = 0; n < 80; n++) next.apply(edits.next(next))
      states.push(next)
    }
    for (const from of states) {
      for (const to of states) {
        const copy = from.clone()
        // encoded and decoded, as in a journal
        copy.apply(decodeMessage(encodeMessage(diffTables(from, to))))
        expectEqual(copy, to)
      }
    }
  })

  it('replaces nodes whose type cannot change in place', () => {
    const as = (type: NodeChange['type']) => table(node('1:1', undefined, '', { type }))
    expect(diffTables(as('RECTANGLE'), as('VECTOR')).nodeChanges).toMatchObject([{ type: 'VECTOR' }])
    expect(diffTables(as('TEXT'), as('FRAME')).nodeChanges).toMatchObject([
      { phase: 'REMOVED' },
      { phase: 'CREATED' },
    ])
  })

  it('restores a version but keeps what publishing the file as a library has added', () => {
    const at = (more: NodeChange) => table(node('0:0'), node('1:1', '0:0', '!', { type: 'SYMBOL', ...more }))
    const then = at({ name: 'then', cornerRadius: 3 })
    const now = at({ name: 'now', key: 'k', publishedVersion: '5', opacity: 0.5, locked: true })
    expect(createRestoreMessage(now, then).nodeChanges).toEqual([
      { guid: parseGuid('1:1'), name: 'then', cornerRadius: 3, opacity: 1, clearedFields: [128] },
    ])
  })
})

describe('structure repair', () => {
  it('repairs a tree that two sessions changed, so that both copies agree', () => {
    for (let seed = 1; seed <= 20; seed++) {
      const start = NodeTable.fromMessage(generateDocument({ layers: 60, seed }))
      const [a, b] = [start.clone(), start.clone()]
      const [editsA, editsB] = [new Edits(seed), new Edits(seed + 1000)]
      const [fromA, fromB]: Message[][] = [[], []]
      // 50 edits by each of two sessions, with 20 seeds: 2,000 in total
      for (let i = 0; i < 50; i++) {
        for (const [copy, edits, sent] of [
          [a, editsA, fromA],
          [b, editsB, fromB],
        ] as const) {
          const edit = edits.next(copy)
          copy.apply(edit)
          sent.push(edit)
        }
      }
      // The room received B's edits first. A then applies both, repairs the tree, and sends its repairs.
      const room = start.clone()
      for (const edit of [...fromB, ...fromA]) room.apply(edit)
      const before = structureOf(start)
      const input: RepairInput = {
        local: structureOf(room),
        room: fromB.reduce(applyMessageToTree, structureOf(start)),
        ancestry: before,
        ...collectPlacedAndRemoved(fromA),
      }
      const { corrections, reasserts } = findTreeRepairs(input)
      const mend: Message = { nodeChanges: [...corrections, ...reasserts] }
      for (const copy of [a, b]) copy.apply(diffTables(copy, room))
      for (const copy of [a, b]) copy.apply(mend)
      expectEqual(a, b)
      for (const [key, record] of a.nodes) {
        const isMine =
          input.placed.has(key) || (record.parentIndex && input.removed.has(guidKey(record.parentIndex.guid)))
        if (isMine) expect(pathToRoot(a, key), `seed ${seed}, node ${key}`).toBe('0:0')
      }
    }
  })

  it('reverts the local half of a cycle and confirms the other half', () => {
    const structure = (...entries: [string, string][]): LayerTree =>
      new Map<string, never>([['0:0', null] as never, ...entries.map(([k, p]) => [k, place(p)] as never)])
    const place = (parent: string) => ({ guid: parseGuid(parent), position: '!' })
    const repair = findTreeRepairs({
      local: structure(['1:1', '1:2'], ['1:2', '1:1']),
      room: structure(['1:1', '0:0'], ['1:2', '1:1']),
      ancestry: structure(['1:1', '0:0'], ['1:2', '0:0']),
      placed: new Set(['1:1']),
      removed: new Set(),
    })
    expect(repair).toEqual({
      corrections: [{ guid: parseGuid('1:1'), parentIndex: place('0:0') }],
      reasserts: [{ guid: parseGuid('1:2'), parentIndex: place('1:1') }],
    })
  })
})

describe('snapshots and new files', () => {
  it('reports what a snapshot lacks, and accepts a complete one', () => {
    const head = NodeTable.fromMessage(generateDocument({ layers: 100 }))
    expect(findSnapshotLosses(head, NodeTable.fromMessage(head.toMessage())).total).toBe(0)
    const poor = head.clone()
    const texts = [...head.nodes].filter(([, { type }]) => type === 'TEXT').slice(0, 10)
    for (const [key] of texts) poor.nodes.delete(key)
    const { missingNodes, total, examples } = findSnapshotLosses(head, poor)
    expect([missingNodes, total, examples.length]).toEqual([10, 10, 8])
    expect(examples[0]).toBe(`${texts[0][0]} (TEXT) missing`)
  })

  it('builds new documents', () => {
    expect(createDocumentNodes()).toHaveLength(3)
    const withThumbnail = NodeTable.fromMessage(newDocumentMessage({ thumbnail: -1, pageName: 'Ideas' }))
    expect(withThumbnail.keysInTreeOrder()).toEqual(['0:0', '0:1', '0:3', '0:4', '0:2'])
    expect(createDocumentNodes({ thumbnail: 10 })[4].fillPaints).toEqual(
      createDocumentNodes({ thumbnail: 1 })[4].fillPaints,
    )
  })

  it("gives the assets of a duplicated file a new identity, but not copies of other files' assets", () => {
    const preferred = { preferredValues: { instanceSwapValues: [{ key: 'K' }, { key: 'other' }] } }
    const copy = node('1:2', undefined, '', { key: 'L', sourceLibraryKey: 'lib' })
    const hidden = node('0:2', undefined, '', { type: 'CANVAS', internalOnly: true })
    const pasted = node('1:3', '0:2', '!', { key: 'M', layerKey: { sessionID: 5, localID: 1 } })
    const { nodeChanges } = withoutLocalPublishingData(
      change(node('1:1', undefined, '', { key: 'K', componentPropDefs: [preferred] }), copy, hidden, pasted),
    )
    expect(nodeChanges![0]).not.toHaveProperty('key')
    expect(nodeChanges![0].componentPropDefs![0].preferredValues!.instanceSwapValues).toEqual([
      { key: '1:1' },
      { key: 'other' },
    ])
    expect(nodeChanges!.slice(1)).toEqual([copy, hidden, pasted])
  })

  it('recognises values that mean the same as an absent field', () => {
    for (const [name, value, isAbsent] of [
      ['visible', true, true],
      ['visible', false, false],
      ['opacity', 1, true],
      ['description', '', true],
      ['blendMode', 'PASS_THROUGH', true],
      ['strokeWeight', 0, false],
      ['exportSettings', [], true],
      ['fillPaints', [], false],
      ['nonsense', '', false],
    ] as const) {
      expect([name, isEquivalentToAbsent(name, value)]).toEqual([name, isAbsent])
    }
  })
})

const structureOf = (document: NodeTable): LayerTree => applyMessageToTree(new Map(), document.toMessage())

function pathToRoot(document: NodeTable, key: string): string {
  const seen = new Set<string>()
  let at = key
  while (!seen.has(at)) {
    seen.add(at)
    const parent = document.get(at)?.parentIndex?.guid
    if (!document.get(at)) return 'missing'
    if (!parent) return at
    at = guidKey(parent)
  }
  return 'cycle'
}

/** Generates random moves, deletions, creations and changes of a document's layers. */
class Edits {
  private state: number
  private local = 0

  constructor(private readonly seed: number) {
    this.state = seed * 7919
  }

  private random(below: number): number {
    this.state = (Math.imul(this.state, 1664525) + 1013904223) >>> 0
    return Math.floor((this.state / 4294967296) * below)
  }

  next(document: NodeTable): Message {
    const keys = [...document.nodes.keys()].filter((key) => !key.startsWith('0:'))
    const guid = parseGuid(keys[this.random(keys.length)])
    const parent = parseGuid([...keys, '0:1'][this.random(keys.length + 1)])
    const parentIndex = { guid: parent, position: String.fromCharCode(33 + this.random(90)) }
    const isBelow = isInside(document, guidKey(parent), guidKey(guid))
    switch (this.random(6)) {
      case 0:
      case 1:
        return isBelow ? change() : change({ guid, parentIndex })
      case 2: {
        const below = keys.filter((key) => isInside(document, key, guidKey(guid)))
        return change(...below.map((key): NodeChange => ({ guid: parseGuid(key), phase: 'REMOVED' })))
      }
      case 3:
        return {
          nodeChanges: [{ ...node(`${this.seed}:${++this.local}`), parentIndex, ...vector(0) }],
          blobs: [blob(this.random(5))],
        }
      case 4:
        return change({ guid, type: this.random(2) ? 'VECTOR' : 'TEXT', clearedFields: [12, 14] })
      default:
        return change({ guid, name: `name ${this.random(100)}`, opacity: this.random(4) / 4 })
    }
  }
}

function isInside(document: NodeTable, key: string, ancestor: string): boolean {
  for (let at: string | undefined = key; at !== undefined; ) {
    if (at === ancestor) return true
    const parent: NodeChange['parentIndex'] = document.get(at)?.parentIndex
    at = parent && guidKey(parent.guid)
  }
  return false
}
