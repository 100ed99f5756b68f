/*
 * Runs addPlaceholders against small in-memory documents and reads the stored layer records back.
 * The image paints name pictures by hash, and the previews passed in carry matching hashes, so a
 * paint gains a thumbHash and a small copy only where the two meet. Besides the values written,
 * the tests check what must stay untouched: undo state, unrelated records, viewed files and
 * instance overrides.
 */
import { expect, test } from 'vitest'
import { guidKey, type Paint } from '../../src/shared/schema/index.ts'
import { createTestCards, requireLayerByName } from '../components/fixture.ts'
import { E_BUSY, E_READONLY, OK } from '../engine.ts'
import { documentOf, layer, page, testEngine } from '../fixture.ts'

/**
 * Repeats one byte as two hex digits, so the first byte of the decoded hash gives the number back:
 * hash(99) is "63" twenty times, and 0x63 is 99.
 */
const hash = (byte: number) => byte.toString(16).padStart(2, '0').repeat(20)
const photo = (byte: number, more: Partial<Paint> = {}) => ({
  type: 'IMAGE',
  image: { hash: hash(byte) },
  ...more,
})
const blur = Uint8Array.of(1, 2, 3)
const known = (byte: number) => ({ hash: hash(byte), thumbHash: blur, thumbnail: hash(99) })

test('missing placeholders are added to image paints without an undo step', () => {
  const own = { imageThumbnail: { hash: hash(7) } }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { fillPaints: [photo(1), photo(2)], strokePaints: [photo(1, own as never)] }),
      layer('1:2', '0:1', '"', { fillPaints: [photo(2)] }),
    ),
  )
  // Looks the record up on each call, so reads after addPlaceholders see the fields it wrote.
  const rec = (ref: string) => engine.it.doc.node(ref)!.rec
  const other = rec('1:2')
  expect(engine.addPlaceholders([known(1)])).toEqual({ status: OK, more: false })
  const [first, second] = rec('1:1').fillPaints!
  expect([...first!.thumbHash!]).toEqual([1, 2, 3])
  expect(first!.imageThumbnail!.hash![0]).toBe(99)
  expect(second).not.toHaveProperty('thumbHash')
  // an existing small copy isn't replaced
  expect(rec('1:1').strokePaints![0]!.imageThumbnail!.hash![0]).toBe(7)
  // Identity matters here, not just equality: no preview matches photo(2), so the layer is skipped
  // and its record isn't replaced.
  expect(rec('1:2')).toBe(other)
  expect(engine.undoState().canUndo).toBe(false)
  // The array must match in length too, so both completed paints of the layer share one event.
  // Reading the events here also keeps this one out of the check after the second call.
  expect(engine.events().filter(({ type }) => type === 'DOCUMENT_CHANGED')).toMatchObject([
    { kind: 'SYSTEM' },
  ])

  // the second call finds nothing to add
  engine.addPlaceholders([known(1)])
  expect(engine.events().some(({ type }) => type === 'DOCUMENT_CHANGED')).toBe(false)
})

test('placeholders are added to layers that weren’t read yet, and to new ones', () => {
  const first = testEngine(
    documentOf(
      { ...page('0:9', 'Far', '"') },
      layer('1:1', '0:9', '!', { type: 'FRAME' }),
      layer('1:2', '1:1', '!', { fillPaints: [photo(1)] }),
      layer('1:3', '1:1', '"', { fillPaints: [] }),
    ),
  )
  const engine = testEngine()
  engine.loadKiwi(first.encodeDocumentKiwi())
  engine.applyChanges(
    { nodeChanges: [layer('5:1', '0:1', '!', { fillPaints: [photo(1)] })] } as never,
    'user',
  )
  engine.addPlaceholders([known(1)])
  for (const ref of ['1:2', '5:1'])
    expect(engine.it.doc.node(ref)!.rec.fillPaints![0], ref).toHaveProperty('thumbHash')
})

test('placeholders aren’t added while a write is open, or in files that are only viewed', () => {
  const engine = testEngine(documentOf(layer('1:1', '0:1', '!', { fillPaints: [photo(1)] })))
  engine.txnBegin('Fill')
  // An open write is temporary, so `more` stays true and tells the caller to try again.
  expect(engine.addPlaceholders([known(1)])).toEqual({ status: E_BUSY, more: true })
  engine.txnCancel()
  engine.setViewerMode(true)
  expect(engine.addPlaceholders([known(1)]).status).toBe(E_READONLY)
  expect(engine.it.doc.node('1:1')!.rec.fillPaints![0]).not.toHaveProperty('thumbHash')
})

test('many layers are completed in several steps, and instances get no overrides', () => {
  // Padding the index to three digits makes the position strings sort in numeric order. The step
  // limit counts layers, not paints, so five paints each don't add steps.
  const many = Array.from({ length: 450 }, (_, i) =>
    layer(`1:${i + 1}`, '0:1', `!${String(i).padStart(3, '0')}`, {
      fillPaints: Array.from({ length: 5 }, () => photo(1)),
    }),
  )
  const engine = testEngine(documentOf(...many))
  const { card, cards } = createTestCards(engine)
  engine.setProps([card], { fillPaints: [photo(1) as never] })
  let turns = 1
  while (engine.addPlaceholders([known(1)]).more) turns++
  // With at most 200 layers per call, the 450 layers and the card take 200, 200 and the rest.
  // Counting starts at 1 because the last call ends the loop without raising it.
  expect(turns).toBe(3)
  for (const { rec } of engine.it.doc.all())
    for (const paint of rec.fillPaints ?? [])
      if (paint.image) expect(paint.thumbHash, guidKey(rec.guid!)).toBeTruthy()
  // The instance shows the placeholder through its main component, so nothing is stored on the
  // instance itself.
  expect(engine.it.doc.node(cards[0]!)!.rec.symbolData?.symbolOverrides ?? []).toEqual([])
  expect(requireLayerByName(engine, cards[0]!, 'Card').fillPaints?.[0]).toHaveProperty('thumbHash')
})
