/*
 * Checks that a document loaded as bytes, whose nodes are decoded when first read, behaves like
 * one loaded from the decoded message. `documentBytes` builds the input, `opened` loads either
 * form into a new engine, and `whole` reduces an engine to hashes that two engines can be compared
 * by. The comparisons cover plain loading, a missing root record and seeded random edits. The last
 * two tests work on bytes alone: one counts decoded nodes, the other loads damaged bytes over an
 * open document.
 */
import { createHash } from 'node:crypto'
import { expect, test, vi } from 'vitest'
import { generateDocument } from '../../scripts/generate-document.ts'
import { NodeTable } from '../../src/shared/document/index.ts'
import {
  decodeMessage,
  EncodedNodes,
  encodeMessage,
  guidKey,
  type NodeChange,
} from '../../src/shared/schema/index.ts'
import { loadPageFrom } from '../calls/writes.ts'
import { type DocumentState, E_INVALID, OK } from '../engine.ts'
import { random, type TestEngine, testEngine } from '../fixture.ts'
import { pageSceneOf } from '../scene/page-scenes.ts'
import { assetRegistryOf } from '../variables/asset-registry.ts'

const LAYERS = 4500
const id = (localID: number) => ({ sessionID: 9, localID })
/**
 * Parent 0 stands for the node `0:1`. The width is ten times the id, so a node can be recognised
 * by it: `9:5` is 50 wide.
 */
const under = (localID: number, parent: number, position: string, more: NodeChange = {}): NodeChange => ({
  guid: id(localID),
  type: 'FRAME',
  parentIndex: { guid: parent ? id(parent) : { sessionID: 0, localID: 1 }, position },
  size: { x: 10 * localID, y: 10 },
  ...more,
})

/**
 * Encodes a generated document with two pages and some unusual nodes: one has no type, one has a missing parent, and
 * two are each other's parent.
 */
function documentBytes(listed = (nodes: NodeChange[]) => nodes): Uint8Array {
  const message = generateDocument({ layers: LAYERS, pages: 2 })
  // 2 to 5 precede their parent 1, so the tree index makes them roots. 4 and 5 share a position
  // key, which leaves their order to the id. The keys of 2 and 3 sort differently by encoding: as
  // JavaScript strings the emoji comes first, since its surrogate 0xD83D is below 0xFF5A, but as
  // UTF-8 bytes it comes last. 8 follows its parent 7 and lies in its range, although 7 also names
  // 8 as parent.
  message.nodeChanges!.push(
    under(2, 1, 'ｚ'),
    under(3, 1, '😀', { mask: true }),
    under(5, 1, 'a'),
    under(4, 1, 'a', { fillGeometry: [{ commandsBlob: 0 }] }),
    under(1, 0, '~~', { stackMode: 'VERTICAL', stackReverseZIndex: true }),
    under(6, 77, '!'),
    under(7, 8, '!'),
    under(8, 7, '!'),
    under(9, 1, 'b', { type: undefined }),
  )
  // `listed` gets the complete list, so it can also reorder or drop generated nodes.
  return encodeMessage({ ...message, nodeChanges: listed(message.nodeChanges!) })
}

function opened(document: Parameters<TestEngine['loadKiwi']>[0]): TestEngine {
  const engine = testEngine()
  expect(engine.loadKiwi(document)).toBe(OK)
  return engine
}

const EVERYWHERE = { x: -1e6, y: -1e6, width: 2e6, height: 2e6 }

/** Returns hashes of a document's size, paint orders, references and bytes, to compare two engines. */
function whole(engine: TestEngine) {
  const { doc } = engine.it
  const main = doc.pages[0]!.nodes[0]!
  const pages = doc.pages.map((page) => {
    engine.it.layOutPage(page)
    const scene = pageSceneOf(engine.it, page)
    // Sorted below, because only the set of backdrops has to agree. `order` stays unsorted, as the
    // paint order itself is compared.
    const backdrops = scene.repaintAreas.backdropLayersNear(EVERYWHERE).map((each) => JSON.stringify(each))
    const order: unknown[] = []
    scene.visitLayersIn(EVERYWHERE, (i) => {
      order.push([scene.layers[i]!.key, scene.pageBoxAt(i), scene.pageMatrixAt(i)])
      return 'into'
    })
    return { backdrops: backdrops.sort(), order }
  })
  const users = [...assetRegistryOf(doc).nodesUsing(main.key)].map((node) => node.key).sort()
  const bytes = Buffer.from(engine.encodeDocumentKiwi()).toString('base64')
  // Hashing each part separately keeps a failure short and still shows which of the four parts
  // differs.
  return [doc.size, pages, users, bytes].map((part) =>
    createHash('sha1').update(JSON.stringify(part)).digest('hex'),
  )
}

// Reversing the list turns nearly all nodes into roots of the tree index. With the duplicate id,
// `indexTree` returns null, so no such index exists.
test.each([
  ['the usual order of nodes', (nodes: NodeChange[]) => nodes],
  ['children before their parents', (nodes: NodeChange[]) => nodes.reverse()],
  ['a duplicate id', (nodes: NodeChange[]) => [...nodes, under(5, 1, '!', { name: 'Again' })]],
])('opens a document from bytes with the same result as from the decoded message: %s', (_, listed) => {
  const bytes = documentBytes(listed)
  expect(whole(opened(bytes))).toEqual(whole(opened(decodeMessage(bytes))))
})

test('shows the pages of a document without a root record, and stores a new one', () => {
  const bytes = documentBytes((nodes) => nodes.filter(({ type }) => type !== 'DOCUMENT'))
  const engine = opened(bytes)
  expect(engine.pages()).toHaveLength(2)
  expect(whole(opened(engine.encodeDocumentKiwi()))).toEqual(whole(engine))
  // `bytes` still lacks the root record, so here the table has to supply it while reading the
  // message.
  expect(NodeTable.fromMessage(decodeMessage(bytes)).get('0:0')?.type).toBe('DOCUMENT')
})

test.each([1, 2, 8])('edits of undecoded nodes have the same result as of decoded ones (%i)', (seed) => {
  // `Date` stands still, so a time that an edit might store can't make the two engines differ.
  vi.useFakeTimers({ toFake: ['Date'] })
  const bytes = documentBytes()
  const message = decodeMessage(bytes)
  const ids = (nodes: NodeChange[]) => nodes.map((node) => guidKey(node.guid!))
  const layers = ids(message.nodeChanges!.filter(({ type }) => type !== 'CANVAS' && type !== 'DOCUMENT'))
  const frames = ids(
    message.nodeChanges!.filter(
      ({ type, internalOnly }) => type === 'FRAME' || (type === 'CANVAS' && !internalOnly),
    ),
  )
  const [unread, decoded] = [opened(bytes), opened(message)].map((engine, i) => {
    // Both engines draw the same random sequence. This holds only while they make equally many
    // draws, so no draw may depend on `i`.
    const next = random(seed)
    const one = <T>(of: T[]) => of[Math.floor(next() * of.length)]!
    const peer = (change: object) =>
      engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 7, nodeChanges: [change as never] }, 'peer')
    // These are functions so that only the chosen edit draws its arguments. The ids were collected
    // before any edit and may name nodes that are deleted by now.
    const changes = [
      () => engine.moveNodes([one(layers)], one(frames), 0),
      () => engine.moveNodes([one(frames)], one([...engine.pages()]).guid, 1),
      () => engine.setProps([one(frames)], { frameMaskDisabled: next() < 0.7 }),
      () => engine.setProps([one(layers)], { size: { x: 40, y: 40 } }),
      () =>
        engine.runCommand('DUPLICATE', {
          refs: [one(frames)].filter((ref) => engine.it.doc.node(ref)?.page),
        }),
      () => engine.runCommand('DELETE', { refs: [one(layers)] }),
      () => peer({ guid: one(frames), phase: 'REMOVED' }),
      () => peer({ guid: one(frames), parentIndex: { guid: one(frames), position: 'b' } }),
      () => engine.undo(),
    ]
    const hits: string[][] = []
    let then: DocumentState | Uint8Array | null = null
    for (let round = 0; round < 60; round++) {
      one(changes)()
      // Round 30 is the 31st edit. The 29 later ones must not show up in `former`.
      if (round === 30) then = i ? engine.encodeDocumentKiwi() : engine.takeMoment()
      // Skipping about three in ten reads lets several edits pile up before a scene is requested
      // again.
      if (next() < 0.3) continue
      const scene = pageSceneOf(engine.it, one([...engine.it.doc.pages]))
      hits.push(scene.layersAtPoint(next() * 20_000, next() * 1800, 0).map((layer) => layer.id))
    }
    // an engine that takes over the document decodes the remaining nodes itself
    const shown = i ? opened(engine.encodeDocumentKiwi()) : testEngine()
    if (!i) expect(loadPageFrom(shown.it, engine.it, engine.it.pageKey!)).toBe(OK)
    // so does an engine that loads an earlier state of the document
    const former = then instanceof Uint8Array ? opened(then) : testEngine()
    if (!i) expect(former.loadMoment(then as DocumentState)).toBe(OK)
    // `whole(engine)` comes after both copies were made, because it lays out and reads every page.
    return [hits, whole(engine), whole(shown), whole(former)]
  })
  vi.useRealTimers()
  expect(unread).toEqual(decoded)
})

test('decodes little more than the top-level layers when a document is opened, shown and first edited', () => {
  // Spying starts before the document is opened, so decoding during loading counts too.
  const decode = vi.spyOn(EncodedNodes.prototype, 'decode')
  const engine = opened(encodeMessage(generateDocument({ layers: LAYERS })))
  const scene = pageSceneOf(engine.it, engine.it.shownPage!)
  expect(scene.repaintAreas.backdropLayersNear({ x: 0, y: 0, width: 400, height: 900 })).not.toEqual([])
  // Reading `nodes` creates the children of this one layer, not those of its siblings.
  const [header] = engine.it.shownPage!.nodes.at(-2)!.nodes
  engine.setProps([header!.key], { opacity: 0.5 })
  expect(engine.layerRows('0:1', [header!.key]).nodes[0]?.childIds).toHaveLength(3)
  // Without this lower bound, the upper one would also hold if nodes were decoded by some other
  // method. 4500 / 8 is 562.5, so 562 calls still pass.
  expect(decode.mock.calls.length).toBeGreaterThan(0)
  expect(decode.mock.calls.length).toBeLessThan(LAYERS / 8)
  decode.mockRestore()
})

test('refuses a document with one damaged layer at once, and keeps the open document', () => {
  const bytes = documentBytes()
  const engine = opened(bytes)
  const broken = bytes.slice()
  const name = Buffer.from(bytes).lastIndexOf('Avatar\0')
  // The name and its terminator take 7 bytes, so the 7 bytes right after them are overwritten.
  // `slice` made a copy, which leaves the bytes of the open document intact.
  broken.fill(255, name + 7, name + 14)
  expect(engine.loadKiwi(broken)).toBe(E_INVALID)
  expect(engine.loadKiwi(bytes.subarray(0, bytes.length - 1))).toBe(E_INVALID)
  expect(engine.readNode('9:5')?.size?.x).toBe(50)
})
