/*
 * Checks that two editors end up with equal boxes if each receives every change of the other. Both
 * open the same random document and take turns with random edits, whose change events are applied
 * to the other editor as bytes. The receiver must not send a change in return. After the last
 * edit, the boxes are compared between the editors and with a third engine that opens the encoded
 * document.
 */
import { beforeAll, expect, test } from 'vitest'
import {
  decodeMessage,
  type EngineNodeChange,
  encodeMessage,
  messageToEngine,
} from '../../src/shared/schema/index.ts'
import { documentOf, layer, random, type TestEngine, testEngine } from '../fixture.ts'
import { startTextInNode } from '../text/fixture.ts'

beforeAll(startTextInNode)

const HUG = 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE'

/** Frames in frames, some with a layout, with texts and shapes in them. */
function grow(next: () => number): EngineNodeChange[] {
  const layers: EngineNodeChange[] = []
  const modes = ['NONE', 'HORIZONTAL', 'VERTICAL'] as const
  for (let i = 1; i <= 24; i++) {
    // Parents are frames with lower numbers: for i = 4 and a random 0.9, floor(3.6) gives 1:3. A
    // result of 0 is raised to 1, as there is no layer 1:0.
    const parent = i < 4 ? '0:1' : `1:${Math.max(1, Math.floor(next() * Math.min(i, 10)))}`
    // Only the first nine layers can be parents, so these are the frames. The others are texts or
    // shapes with constraints, which react to a change of their parent's size.
    const more: Partial<EngineNodeChange> =
      i < 10
        ? {
            type: 'FRAME',
            stackMode: modes[Math.floor(next() * 3)],
            stackPrimarySizing: next() < 0.5 ? HUG : 'FIXED',
            stackCounterSizing: next() < 0.5 ? HUG : 'FIXED',
            resizeToFit: next() < 0.2,
          }
        : next() < 0.4
          ? { type: 'TEXT', textAutoResize: 'WIDTH_AND_HEIGHT', textData: { characters: `Text ${i}` } }
          : { horizontalConstraint: 'STRETCH', verticalConstraint: 'MAX' }
    const place = {
      m00: 1,
      m01: 0,
      m02: Math.floor(next() * 200),
      m10: 0,
      m11: 1,
      m12: Math.floor(next() * 200),
    }
    layers.push(layer(`1:${i}`, parent, String.fromCharCode(40 + i), { ...more, transform: place }))
  }
  return layers
}

function boxes(engine: TestEngine) {
  // Compares in steps of 0.05, which hides rounding noise but not a visible shift.
  const round = (n?: number) => Math.round((n ?? 0) * 20) / 20
  // Sorted by text, so the comparison covers positions and sizes by id, but not the order in which
  // the layers are read.
  return engine
    .readNodes(['0:1'], { subtree: true })
    .map(
      ({ guid, size, transform: t }) =>
        `${guid} ${round(t?.m02)},${round(t?.m12)} ${round(size?.x)}×${round(size?.y)}`,
    )
    .sort()
}

test.each([1, 2, 3, 4])('two editors that exchange every change see the same boxes (%i)', (seed) => {
  // A single generator supplies both the document and the edits, so a failing seed can be repeated
  // exactly.
  const next = random(seed)
  const document = documentOf(...grow(next))
  const editors = [testEngine(document, 1), testEngine(document, 2)]
  const pick = () => `1:${1 + Math.floor(next() * 24)}`
  // The index of an action is drawn at random, so a change to this list alters the sequence for
  // each seed.
  const actions: ((engine: TestEngine) => void)[] = [
    (e) =>
      e.setProps([pick()], { size: { x: 20 + Math.floor(next() * 200), y: 20 + Math.floor(next() * 200) } }),
    (e) => e.setProps([pick()], { textData: { characters: 'x'.repeat(1 + Math.floor(next() * 20)) } }),
    (e) => e.setProps([pick()], { stackSpacing: Math.floor(next() * 30) }),
    (e) => e.setProps([pick()], { visible: next() < 0.7 }),
    (e) => e.setProps([pick()], { stackChildPrimaryGrow: next() < 0.5 ? 1 : 0 }),
    (e) => e.moveNodes([pick()], pick(), Math.floor(next() * 4)),
    (e) => e.setProps([pick()], { stackChildAlignSelf: next() < 0.5 ? 'STRETCH' : 'AUTO' }),
    (e) => e.setProps([pick()], { minSize: { value: { x: Math.floor(next() * 150), y: 0 } } }),
    (e) => e.setProps([pick()], { stackMode: 'HORIZONTAL', stackWrap: 'WRAP' }),
    (e) => e.setProps([pick()], { stackPositioning: next() < 0.5 ? 'ABSOLUTE' : 'AUTO' }),
    (e) => e.setProps([pick()], { proportionsConstrained: next() < 0.6 }),
    (e) => e.undo(),
    (e) => e.redo(),
  ]
  for (let i = 0; i < 100; i++) {
    // The first editor acts in even rounds and the second in odd ones. Each change arrives before
    // the other editor acts, so the edits never overlap.
    const own = editors[i % 2]
    const other = editors[(i + 1) % 2]
    actions[Math.floor(next() * actions.length)](own)
    for (const event of own.events())
      if (event.type === 'DOCUMENT_CHANGED') other.applyChangesKiwi(event.bytes, 'peer')
    // Nobody answers a change, or the two would go on correcting each other
    expect(other.events().filter((event) => event.type === 'DOCUMENT_CHANGED')).toEqual([])
  }
  expect(boxes(editors[1])).toEqual(boxes(editors[0]))
  // Goes through the bytes instead of passing the encoded message on directly, so that a value
  // lost in the file format would show up as a different box.
  const stored = messageToEngine(decodeMessage(encodeMessage(editors[0].it.encode())))
  expect(boxes(testEngine(stored, 3))).toEqual(boxes(editors[0]))
})
