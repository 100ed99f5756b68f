import { expect, test, vi } from 'vitest'
import { generateDocument } from '../../scripts/generate-document.ts'
import { decodeMessage, EncodedNodes, encodeMessage, type NodeChange } from '../../src/shared/schema/index.ts'
import { E_INVALID, OK } from '../engine.ts'
import { type TestEngine, testEngine } from '../fixture.ts'
import { shelfOf } from '../variables/shelf.ts'

const LAYERS = 4500
const id = (localID: number) => ({ sessionID: 9, localID })
const under = (localID: number, parent: number, position: string, more: NodeChange = {}): NodeChange => ({
  guid: id(localID),
  type: 'FRAME',
  parentIndex: { guid: parent ? id(parent) : { sessionID: 0, localID: 1 }, position },
  size: { x: 10 * localID, y: 10 },
  ...more,
})

/** A design, and beside it what no tidy file holds. */
function documentBytes(): Uint8Array {
  const message = generateDocument({ layers: LAYERS })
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
    under(5, 1, '!', { name: 'Again' }),
  )
  return encodeMessage(message)
}

function opened(document: Parameters<TestEngine['loadKiwi']>[0]): TestEngine {
  const engine = testEngine()
  expect(engine.loadKiwi(document)).toBe(OK)
  return engine
}

test('a document opened from bytes is the one opened from its decoded message', () => {
  const bytes = documentBytes()
  const [unread, decoded] = [opened(bytes), opened(decodeMessage(bytes))].map((engine) => {
    const { doc } = engine.it
    const scene = engine.it.scene(engine.it.shownPage!)
    const main = doc.pages[0]!.nodes[0]!
    return JSON.stringify({
      backdrops: scene.backdropsAt({ x: 0, y: 0, width: 2000, height: 2000 }),
      users: [...shelfOf(doc).users(main.key)].map((node) => node.key),
      order: scene.layers.map((node, i) => [node.key, scene.boxOf(i), scene.matrixOf(i)]),
      bytes: Buffer.from(engine.encodeDocumentKiwi()).toString('base64'),
    })
  })
  expect(unread === decoded).toBe(true)
})

test('opening, showing and a first edit read little more than the top layers', () => {
  const decode = vi.spyOn(EncodedNodes.prototype, 'decode')
  const engine = opened(encodeMessage(generateDocument({ layers: LAYERS })))
  const scene = engine.it.scene(engine.it.shownPage!)
  expect(scene.backdropsAt({ x: 0, y: 0, width: 400, height: 900 })).not.toEqual([])
  const [header] = engine.it.shownPage!.nodes.at(-2)!.nodes
  engine.setProps([header!.key], { opacity: 0.5 })
  expect(engine.layerRows('0:1', [header!.key]).nodes[0]?.childIds).toHaveLength(3)
  expect(decode.mock.calls.length).toBeGreaterThan(0)
  expect(decode.mock.calls.length).toBeLessThan(LAYERS / 8)
  decode.mockRestore()
})

test('damage in a layer that nobody would read is refused at once, and the open document stays', () => {
  const bytes = documentBytes()
  const engine = opened(bytes)
  const broken = bytes.slice()
  const name = Buffer.from(bytes).lastIndexOf('Avatar\0')
  broken.fill(255, name + 7, name + 14)
  expect(engine.loadKiwi(broken)).toBe(E_INVALID)
  expect(engine.loadKiwi(bytes.subarray(0, bytes.length - 1))).toBe(E_INVALID)
  expect(engine.readNode('9:5')?.name).toBe('Again')
})
