/*
 * Checks that a document still looks the same after its unsupported artwork was replaced and it
 * went through a local copy. Each test builds a document with a plugin, draws it, and loads its
 * encoded form into a second engine, where the artwork is replaced. The result is written as a
 * local copy, imported into a third engine and drawn again for comparison.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, expect, test } from 'vitest'
import { testEngine } from '../../../../engine/fixture.ts'
import { startPaintingInNode } from '../../../../engine/look/fixture.ts'
import {
  createLocalFigCopy,
  hasUnexportableArtwork,
  prepareFigImport,
} from '../../../shared/interchange/index.ts'
import { decodeMessage } from '../../../shared/schema/index.ts'
import { emptyDocument, runPluginAndGetLog } from '../plugins/host/fixture.ts'
import { replaceUnsupportedArtwork } from './compatible-document.ts'
import { INSTANCES, POSTER } from './fixture.ts'

let kit: CanvasKit
beforeAll(async () => {
  kit = await startPaintingInNode()
})

type Engine = ReturnType<typeof testEngine>
/**
 * Throws if there are no pixels, so that a failed export can't pass as an image without
 * differences.
 */
function drawn(engine: Engine, id: string): Uint8ClampedArray {
  const answer = engine.exportNodes([id], { imageType: 'PNG' }, { allowPending: true })
  if (answer.status !== 'ok' || !('pixels' in answer)) throw new Error('not drawn')
  return answer.pixels.pixels
}
/** Returns the share of pixels that clearly differ between two images. */
function difference(a: Uint8ClampedArray, b: Uint8ClampedArray): number {
  // Images of different length get a share of at least 4, which is above any limit in the tests.
  let others = a.length === b.length ? 0 : a.length
  // Compares only the first channel of each pixel, and small deviations from smoothed edges don't
  // count. 2 differing pixels of 1,000 give 0.002.
  for (let i = 0; i < a.length; i += 4) if (Math.abs(a[i]! - b[i]!) > 100) others++
  return others / (a.length / 4)
}
const sha1 = async (bytes: Uint8Array) =>
  Buffer.from(await crypto.subtle.digest('SHA-1', bytes as Uint8Array<ArrayBuffer>)).toString('hex')

/**
 * Writes the message as a local copy and reads it back through the import, so that the tests see
 * what is left after both conversions.
 */
async function copied(message: Uint8Array): Promise<Engine> {
  const none = { thumbnail: null, blobRefs: [], blob: async () => null, now: 0 }
  const { bytes } = await createLocalFigCopy({ ...none, message, meta: { name: 'Poster', thumbnail: null } })
  const prepared = await prepareFigImport(bytes, { name: 'Poster', sessionID: 2 ** 21 + 1 }, sha1)
  const engine = testEngine(undefined, 2, kit)
  engine.loadKiwi(prepared.message)
  return engine
}
const posterIn = (engine: Engine) =>
  engine
    .readNodes([engine.getSelection().pageId], { fields: ['name'], subtree: true })
    .find(({ name }) => name === 'Poster')!.guid

test('a local copy looks like the file, also after a layer in it was moved', async () => {
  const engine = emptyDocument(kit)
  const logged = await runPluginAndGetLog(engine, POSTER)
  const before = drawn(engine, String(logged[0]))
  // The replacement edits the document it is given, so it works on a separate engine.
  const plain = testEngine(undefined, 1, kit)
  plain.loadKiwi(engine.encodeDocumentKiwi())
  expect(await replaceUnsupportedArtwork(plain as never)).toEqual({ brushes: 1, paths: 1, grids: 1 })
  // `derived` keeps the glyphs of the texts in the message, so they don't depend on installed
  // fonts.
  const copy = await copied(plain.encodeDocumentKiwi({ derived: true }))
  const poster = posterIn(copy)
  expect(difference(before, drawn(copy, poster))).toBeLessThan(0.002)
  // moving one layer doesn't move the others
  const grid = copy.readNode(poster, { childIds: true })!.childIds!.at(-1)!
  const [first, second] = copy.readNode(grid, { childIds: true })!.childIds!
  // `m02` is the horizontal offset within the parent. The grid now has fixed positions, so the
  // second layer has to stay at 60 when the first one moves.
  const place = () => copy.readNode(second!, { fields: ['transform'] })!.transform!.m02
  expect(place()).toBe(60)
  copy.command('NUDGE', { refs: [first], dy: 10 })
  expect(place()).toBe(60)
})

test('instances whose artwork differs from their component keep it in a local copy', async () => {
  const engine = emptyDocument(kit)
  const logged = await runPluginAndGetLog(engine, INSTANCES)
  const before = drawn(engine, String(logged[0]))
  const message = engine.encodeDocumentKiwi()
  // Makes sure that the document contains artwork to replace; otherwise the comparison below would
  // prove nothing.
  expect(hasUnexportableArtwork(decodeMessage(message))).toBe(true)
  const plain = testEngine(undefined, 1, kit)
  plain.loadKiwi(message)
  await replaceUnsupportedArtwork(plain as never)
  const copy = await copied(plain.encodeDocumentKiwi({ derived: true }))
  const poster = posterIn(copy)
  expect(difference(before, drawn(copy, poster))).toBeLessThan(0.0005)
  // the unchanged instance still follows its component
  const left = copy.readNodes([poster], { subtree: true }).filter(({ type }) => type === 'INSTANCE')
  // Instances that differ from their component were detached and no longer have the type INSTANCE,
  // so only the matching one is left.
  expect(left.map(({ name }) => name)).toEqual(['As it is'])
})
