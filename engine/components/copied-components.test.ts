/*
 * Tests what a component turns into when it is duplicated, pasted, dragged as a copy, or cut and
 * restored. In general a copy becomes an instance of the original, but it stays a component if the
 * original is gone, if it lands in another file, or if it is a variant placed in a set. Most tests
 * share the document built before each test and use `copy` and `paste`, which change the
 * selection, and `shown`, which describes the selected layer by default. The last two tests build
 * their own cards.
 */
import { beforeEach, expect, test } from 'vitest'
import type { PointerInput } from '../core-interfaces.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../fixture.ts'
import { MoveLayers } from '../input/gestures/move.ts'
import { createTestCards, requireLayerByName, runCommandOrThrow } from './fixture.ts'

/**
 * A transform that just moves a layer to x and y in its parent, without rotation or scaling.
 */
const at = (x: number, y: number) => ({ transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y } })
const main = { type: 'SYMBOL', size: { x: 100, y: 40 } }

let engine: TestEngine

/**
 * Creates a component on the page, a frame with another component and its instance, and a component set with two
 * variants.
 */
beforeEach(() => {
  // The frame "Board" starts at y 500 and the set at x 1000, so positions in a parent and on the
  // page differ. "Star" at (5, 6) in the board is at (5, 506) on the page, and the variant at (20,
  // 20) in the set is at (1020, 20).
  engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...main, name: 'Button', cornerRadius: 7, ...at(10, 20) }),
      layer('1:2', '1:1', '!', { name: 'Back' }),
      layer('1:10', '0:1', '"', { type: 'FRAME', name: 'Board', size: { x: 300, y: 300 }, ...at(0, 500) }),
      layer('1:11', '1:10', '!', { ...main, name: 'Star', ...at(5, 6) }),
      layer('1:12', '1:11', '!', { name: 'Ray' }),
      layer('1:13', '1:10', '"', {
        type: 'INSTANCE',
        name: 'Star',
        symbolData: { symbolID: '1:11', symbolOverrides: [] },
        ...at(5, 100),
      }),
      layer('1:20', '0:1', '#', {
        type: 'FRAME',
        name: 'Set',
        isStateGroup: true,
        size: { x: 300, y: 200 },
        ...at(1000, 0),
      }),
      layer('1:21', '1:20', '!', { ...main, name: 'State=On', ...at(20, 20) }),
      layer('1:22', '1:20', '"', { ...main, name: 'State=Off', ...at(20, 100) }),
    ),
  )
  // The key tells the engine that pasted bytes come from this same file. A later test changes it
  // to make the same document act as another file.
  engine.setFileKey('own')
})

const selected = () => engine.getSelection().refs
/**
 * `of` is filled in for instances alone, so a component and an instance can't be confused in the
 * comparisons. Positions are relative to the parent given in `in`.
 */
const shown = (ref = selected()[0]!) => {
  const { type, transform, parentIndex, size, cornerRadius } = engine.readNode(ref)!
  const info = engine.componentInfo(ref)
  return {
    type,
    of: type === 'INSTANCE' ? info?.main?.ref : undefined,
    at: [transform!.m02, transform!.m12],
    in: parentIndex!.guid,
    size,
    cornerRadius,
  }
}
/**
 * Lists the keys of all components, variants included, so that tests can notice a component added
 * by mistake.
 */
const mains = () => [...engine.it.doc.all()].filter(({ rec }) => rec.type === 'SYMBOL').map(({ key }) => key)
const copy = (...refs: string[]) => {
  engine.setSelection(refs)
  return engine.encodeSelectionKiwi()!
}
/**
 * The selection at the time of pasting decides where the layers go. Without `into` it is emptied,
 * and the copy lands on the page.
 */
const paste = (bytes: Uint8Array, ...into: string[]) => {
  engine.setSelection(into)
  return engine.pasteKiwi(bytes, { inPlace: true })
}

test('duplicating or pasting a component creates an instance', () => {
  const before = mains()
  const look = { type: 'INSTANCE', of: '1:1', in: '0:1', size: { x: 100, y: 40 }, cornerRadius: 7 }
  engine.runCommand('DUPLICATE', { refs: ['1:1'] })
  expect(shown()).toMatchObject({ ...look, at: [210, 20] })
  expect(engine.undoState().undoLabel).toBe('Duplicate')
  // Without refs the command takes the selection, which is the instance just created. Its copy is
  // an instance of 1:1 too, not of the instance, and moves on by the same 200 as before: 10, 210,
  // 410.
  engine.runCommand('DUPLICATE')
  expect(shown()).toMatchObject({ ...look, at: [410, 20] })
  // paste while the copied component is still selected
  expect(paste(copy('1:1'), '1:1')).toBe(1)
  expect(shown()).toMatchObject({ ...look, at: [10, 20] })
  expect(mains()).toEqual(before)
})

test('components in copied frames and pages become instances, and other instances still work', () => {
  const before = mains()
  // Both children of a copied board must be instances of 1:11: the first was the component itself,
  // the second already an instance. Their positions in the board don't change.
  const check = (board: string) => {
    const { childIds } = engine.readNode(board, { childIds: true })!
    expect(childIds!.map((ref) => shown(ref))).toMatchObject([
      { type: 'INSTANCE', of: '1:11', at: [5, 6] },
      { type: 'INSTANCE', of: '1:11', at: [5, 100] },
    ])
  }
  engine.runCommand('DUPLICATE', { refs: ['1:10'] })
  check(selected()[0]!)
  paste(copy('1:10'))
  check(selected()[0]!)
  expect(mains()).toEqual(before)
  // Of the four components on the page, "Button" and "Star" become instances in the new page,
  // while the set keeps its two variants as components. That makes six.
  const [page] = engine.runCommand('DUPLICATE_PAGE').created
  const { childIds } = engine.readNode(page!, { childIds: true })!
  check(childIds!.find((ref) => engine.readNode(ref)!.name === 'Board')!)
  // a component set is copied with its variants
  expect(mains()).toHaveLength(before.length + 2)
})

test('a copied variant is a variant in its set and an instance elsewhere, and a copied set stays a set', () => {
  // The duplicate stays next to its original in the set, so it is a variant.
  engine.runCommand('DUPLICATE', { refs: ['1:21'] })
  expect(shown()).toMatchObject({ type: 'SYMBOL', in: '1:20' })
  // With a variant selected, the paste goes into the set that contains it.
  paste(copy('1:21'), '1:21')
  expect(shown()).toMatchObject({ type: 'SYMBOL', in: '1:20' })
  paste(copy('1:21'))
  expect(shown()).toMatchObject({ type: 'INSTANCE', of: '1:21', in: '0:1', at: [1020, 20] })
  // The set has four variants by now: the first two, the duplicate and the pasted one. Its copy
  // goes to the page and not into the selected set, and keeps all four.
  paste(copy('1:20'), '1:20')
  const { childIds } = engine.readNode(selected()[0]!, { childIds: true })!
  expect(shown()).toMatchObject({ type: 'FRAME', in: '0:1' })
  expect(childIds!.map((ref) => shown(ref).type)).toEqual(['SYMBOL', 'SYMBOL', 'SYMBOL', 'SYMBOL'])
})

test('a component pasted into another file is added there, and can’t be pasted into itself', () => {
  const bytes = copy('1:1')
  const before = mains().length
  engine.events()
  // As a frame, 1:2 could take in children, so the paste is refused for the circle it would make
  // and not for the layer's type.
  engine.setProps(['1:2'], { type: 'FRAME' })
  expect(paste(bytes, '1:2')).toBe(0)
  expect(engine.events()).toContainEqual({ type: 'REFUSED', code: 'circular', name: 'Back' })
  // With the original deleted, the same bytes bring back a component instead of an instance, and
  // the number of components is the same as before.
  engine.runCommand('DELETE', { refs: ['1:1'] })
  paste(bytes)
  expect(shown()).toMatchObject({ type: 'SYMBOL', at: [10, 20] })
  expect(mains()).toHaveLength(before)
  const star = copy('1:11')
  // In another file the copy can't refer to 1:11, so "Star" is added as a component. Its position
  // is now the one on the page, 500 + 6 = 506.
  engine.setFileKey('another')
  paste(star)
  expect(shown()).toMatchObject({ type: 'SYMBOL', at: [5, 506] })
})

test('a variant copied by dragging is a variant over its set and an instance elsewhere', () => {
  // The cast is needed because the object has just the fields that the drag uses here. Holding alt
  // makes the drag copy instead of move.
  const pointer = (x: number, y: number, alt = true) =>
    ({ page: { x, y }, x, y, alt, shift: false, ctrl: true, primary: false }) as unknown as PointerInput
  const before = mains()
  engine.setSelection(['1:21'])
  const drag = new MoveLayers(engine.it, pointer(1030, 30), ['1:21'])
  // The pointer moves 100 to the right, so the copy is at 20 + 100 = 120 in the set and remains a
  // variant.
  drag.move(pointer(1130, 30))
  expect(shown()).toMatchObject({ type: 'SYMBOL', in: '1:20', at: [120, 20] })
  // Measured from the start, the pointer is now 300 lower, which is below the set with its height
  // of 200. The copy switches to an instance on the page, at 20 + 300 = 320.
  drag.move(pointer(1030, 330))
  expect(shown()).toMatchObject({ type: 'INSTANCE', of: '1:21', in: '0:1', at: [1020, 320] })
  // Releasing alt in the middle of the drag ends the copying, and the original is selected again.
  // Pressing it once more, below, must bring the instance back.
  drag.move(pointer(1030, 330, false))
  expect(selected()).toEqual(['1:21'])
  drag.move(pointer(1030, 330))
  drag.finish()
  engine.it.steps.commit()
  expect(shown()).toMatchObject({ type: 'INSTANCE', of: '1:21', in: '0:1' })
  // The copy was a variant for part of the drag, and no extra component may remain from that.
  expect(mains()).toEqual(before)
  expect(engine.undoState().undoLabel).toBe('Duplicate')
  engine.undo()
  expect(shown('1:21')).toMatchObject({ type: 'SYMBOL', in: '1:20', at: [20, 20] })
})

test('a component that was cut while instances use it is restored by pasting, only once', () => {
  const cards = testEngine()
  cards.setFileKey('own')
  const { set, variants, card, cards: instances } = createTestCards(cards)
  const [first] = instances as [string]
  // These overrides are set before anything is cut. The checks at the end show whether they still
  // find their layers in the restored component.
  cards.setProps([requireLayerByName(cards, first, 'Badge').guid], { opacity: 0.5 })
  cards.setProps([requireLayerByName(cards, first, 'Label').guid], { textData: { characters: 'Mine' } })
  const [page] = runCommandOrThrow(cards, 'CREATE_PAGE')
  // Copies a layer as cut, deletes it, and returns a function that pastes those bytes. The bytes
  // are made before the deletion, and the function can be called more than once.
  const cut = (ref: string) => {
    cards.setCurrentPage(cards.it.doc.node(ref)!.page!.key)
    cards.setSelection([ref])
    const bytes = cards.encodeSelectionKiwi({ cut: true })!
    runCommandOrThrow(cards, 'DELETE')
    return (onPage: string, ...into: string[]) => {
      cards.setCurrentPage(onPage)
      cards.setSelection(into)
      cards.pasteKiwi(bytes)
      return cards.readNode(cards.getSelection().refs[0]!)!
    }
  }
  // Taken after the new page was created, so every later cut and paste must bring the document
  // back to exactly this size.
  const count = cards.it.doc.size
  const blue = variants['Small Blue']
  // if a layer is cut from a component and pasted back, existing overrides still apply to it
  cut(requireLayerByName(cards, blue, 'Badge').guid)('0:1', blue)
  expect(cut(set)(page!)).toMatchObject({ guid: set, parentIndex: { guid: page } })
  // Pasted outside its set, the variant keeps its id and gets a name made from the set's name and
  // its values.
  expect(cut(blue)(page!)).toMatchObject({ guid: blue, name: 'Button/Small/Blue' })
  const pasteCard = cut(card)
  expect(pasteCard(page!)).toMatchObject({ guid: card, parentIndex: { guid: page } })
  expect(cards.it.doc.size).toBe(count)
  expect(cards.localAssets().some(({ softDeleted }) => softDeleted)).toBe(false)
  // A change of the restored card reaches the old instance, so the two are still connected.
  cards.setProps([card], { cornerRadius: 3 })
  expect(cards.readNode(first)!.cornerRadius).toBe(3)
  expect([
    requireLayerByName(cards, first, 'Badge').opacity,
    requireLayerByName(cards, first, 'Label').textData!.characters,
  ]).toEqual([0.5, 'Mine'])
  // The card exists again after the first paste, so the same bytes now create an instance of it.
  expect(pasteCard(page!)).toMatchObject({ type: 'INSTANCE', symbolData: { symbolID: card } })
})

test('a layer copied from inside an instance keeps its look and the content of its slots', () => {
  const cards = testEngine()
  cards.setFileKey('own')
  const [first] = createTestCards(cards).cards as [string]
  cards.setProps([requireLayerByName(cards, first, 'Label').guid], { textData: { characters: 'Mine' } })
  cards.setProps([requireLayerByName(cards, first, 'Badge').guid], { opacity: 0.5 })
  const [dot] = cards.localAssets().filter(({ name }) => name === 'Dot')
  runCommandOrThrow(cards, 'INSERT_INSTANCE', {
    main: dot!.id,
    parent: requireLayerByName(cards, first, 'More').guid,
  })
  // A missing opacity is read as 1, so that layers with and without the stored value compare as
  // equal.
  const looks = (engine: TestEngine, ref: string) =>
    engine
      .readNodes([ref], { subtree: true })
      .map(({ name, size, opacity = 1, textData }) => [name, size, opacity, textData?.characters])
  const before = cards.encodeDocumentKiwi()
  for (const name of ['Badge', 'Label', 'More', 'Button']) {
    const { guid } = requireLayerByName(cards, first, name)
    cards.setSelection([guid])
    const bytes = cards.encodeSelectionKiwi()!
    // with the slot selected, the copy would be pasted into it
    if (name === 'More') cards.setSelection([])
    // Pastes first into the same file, then into an empty engine that has none of the components.
    // The copy has to carry everything its look depends on.
    for (const engine of [cards, testEngine()]) {
      expect(engine.pasteKiwi(bytes, { inPlace: true }), name).toBe(1)
      const [pasted] = engine.getSelection().refs as [string]
      expect(looks(engine, pasted)).toEqual(looks(cards, guid))
      expect(engine.pageBox([pasted])).toEqual(cards.pageBox([guid]))
    }
    // Takes back the paste, so that the next name starts from the same document. The other engine
    // is a new one in each round.
    cards.undo()
    expect(cards.encodeDocumentKiwi()).toEqual(before)
  }
})
