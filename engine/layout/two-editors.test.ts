/*
 * Simulates two editors of one document, of which one lacks a font, and checks that they don't
 * answer each other's changes. Random frames, texts and shapes come from a seed, then random edits
 * in either editor are passed to the other as bytes. At intervals, each editor is compared with a
 * fresh one that opens its file on the same device. At the end the font is installed on the second
 * device, after which both editors must show equal boxes.
 */
import { expect, test } from 'vitest'
import { decodeMessage, type EngineNodeChange, encodeMessage } from '../../src/shared/schema/index.ts'
import { documentOf, layer, random, type TestEngine } from '../fixture.ts'
import { createSimulatedDevice } from '../text/simulated-device.ts'

const rich = await createSimulatedDevice()
const bare = await createSimulatedDevice()

const HUG = 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE'

/** Creates nested frames, some of them with auto layout, that contain texts and shapes. */
function grow(next: () => number, family: string): EngineNodeChange[] {
  const layers: EngineNodeChange[] = []
  const modes = ['NONE', 'HORIZONTAL', 'VERTICAL'] as const
  for (let i = 1; i <= 24; i++) {
    // The first three layers are on the page. Later ones go into a frame with a lower number, so
    // that the parent exists and no cycle arises: for i = 20 and a random 0.75, floor(7.5) gives
    // 1:7.
    const parent = i < 4 ? '0:1' : `1:${Math.max(1, Math.floor(next() * Math.min(i, 10)))}`
    // Layers 1 to 9 are frames, as parents are chosen from them. Layer 10 is a text for every
    // seed, because the end of the test types into it.
    const more: Partial<EngineNodeChange> =
      i < 10
        ? {
            type: 'FRAME',
            stackMode: modes[Math.floor(next() * 3)],
            stackPrimarySizing: next() < 0.5 ? HUG : 'FIXED',
            stackCounterSizing: next() < 0.5 ? HUG : 'FIXED',
            resizeToFit: next() < 0.2,
          }
        : i === 10 || next() < 0.6
          ? {
              type: 'TEXT',
              fontName: { family: i % 5 === 1 ? 'Inter' : family, style: 'Regular', postscript: '' },
              textAutoResize: i % 2 ? 'HEIGHT' : 'WIDTH_AND_HEIGHT',
              textData: { characters: `Text ${i} of some words` },
            }
          : { horizontalConstraint: 'STRETCH', verticalConstraint: 'MAX' }
    const place = {
      m00: 1,
      m01: 0,
      m02: Math.floor(next() * 200),
      m10: 0,
      m11: 1,
      m12: Math.floor(next() * 200),
    }
    // The positions ascend from ')' to '@', so siblings have distinct ones in the order of
    // creation.
    layers.push(layer(`1:${i}`, parent, String.fromCharCode(40 + i), { ...more, transform: place }))
  }
  return layers
}

function boxes(engine: TestEngine) {
  // Rounds to steps of 0.05, so that small differences in calculation don't count: 10.03 becomes
  // 10.05. A missing value counts as 0.
  const round = (n?: number) => Math.round((n ?? 0) * 20) / 20
  return engine
    .readNodes(['0:1'], { subtree: true })
    .map(
      ({ guid, size, transform: t }) =>
        `${guid} ${round(t?.m02)},${round(t?.m12)} ${round(size?.x)}×${round(size?.y)}`,
    )
    .sort()
}

/**
 * `exchange` relies on getting just the events since the previous call, as it counts the changes
 * of a single edit.
 */
const changesOf = (engine: TestEngine) => engine.events().filter((event) => event.type === 'DOCUMENT_CHANGED')

/** Returns the file as the store has it: the first snapshot with all changes applied. */
const fileOf = (engine: TestEngine) => encodeMessage(engine.table.toMessage({ keepDerived: true }))

test.each([1, 2, 3, 4, 5, 41])('two editors, one without a font, don’t correct each other (%i)', (seed) => {
  const next = random(seed)
  // Both devices are shared by all cases, and each case ends by installing its family on `bare`.
  // The seed in the name makes the font missing again in the next case.
  const family = `Rare ${seed}`
  rich.install(family)
  bare.fonts.setMissing(family, 'Regular')
  // Odd seeds encode the first file with derived data, even seeds without it.
  const first = rich.start(documentOf(...grow(next, family))).encodeDocumentKiwi({ derived: seed % 2 === 1 })
  const editors = [rich.open(first, 2), bare.open(first, 3)]
  const [withFont, without] = editors
  // Layers are picked regardless of their type, so a setting can hit a layer to which it doesn't
  // apply, and a move can name the same layer as its own parent.
  const pick = () => `1:${1 + Math.floor(next() * 24)}`
  // The order of these actions and their calls of `next` determine what a seed does. Adding or
  // reordering one changes every sequence.
  const actions: ((engine: TestEngine) => void)[] = [
    (e) =>
      e.setProps([pick()], { size: { x: 20 + Math.floor(next() * 200), y: 20 + Math.floor(next() * 200) } }),
    (e) => e.setProps([pick()], { textData: { characters: 'xy '.repeat(1 + Math.floor(next() * 8)) } }),
    (e) => e.setProps([pick()], { fontSize: 10 + Math.floor(next() * 20) }),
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
  const exchange = (own: TestEngine) => {
    const other = own === withFont ? without : withFont
    const sent = changesOf(own)
    for (const { bytes } of sent) other.applyChangesKiwi(bytes, 'peer')
    // Receiving a change must not cause another one, or the two editors would correct each other forever
    boxes(other)
    // The boxes are read first, so that a change caused by reading them would be found here too.
    expect(changesOf(other)).toEqual([])
    return sent
  }
  for (let i = 1; i <= 300; i++) {
    const own = editors[Math.floor(next() * 2)]
    actions[Math.floor(next() * actions.length)](own)
    // An edit may send nothing, for example an undo without any steps, but never more than one
    // change.
    expect(exchange(own).length).toBeLessThan(2)
    if (i % 20) continue
    // Each editor is compared with one on its own device, since texts in the missing font can have
    // other sizes on the other device.
    for (const [place, editor] of [
      [rich, withFont],
      [bare, without],
    ] as const) {
      const file = fileOf(editor)
      const fresh = place.open(file, 4)
      expect(boxes(editor), `after ${i} edits`).toEqual(boxes(fresh))
      // Opening a file doesn't change it
      expect(changesOf(fresh)).toEqual([])
      // The encoded documents have to match as well, so that the result doesn't depend on the
      // edits that led to it.
      expect(decodeMessage(fresh.encodeDocumentKiwi())).toEqual(decodeMessage(editor.encodeDocumentKiwi()))
    }
  }

  // A missing font loads in the editor in which a text was just typed without it
  without.moveNodes(['1:10'], '0:1', 0)
  without.setProps(['1:10'], {
    textData: { characters: 'Typed last' },
    textAutoResize: 'WIDTH_AND_HEIGHT',
    minSize: null,
  })
  exchange(without)
  const steps = without.it.steps.history().length
  // Has the same file open on the same device but typed nothing, so it must stay silent when the
  // font arrives.
  const onlooker = bare.open(fileOf(without), 5)
  boxes(onlooker)
  bare.install(family)
  // the new text box becomes part of the last undo step; boxes of older texts are corrected outside the undo history
  expect(
    exchange(without)
      .map(({ kind }) => kind)
      .join(),
  ).toMatch(/^USER(,SYSTEM)?$/)
  expect(without.it.steps.history()).toHaveLength(steps)
  expect(changesOf(onlooker)).toEqual([])
  expect(boxes(without)).toEqual(boxes(withFont))
  // Compares the stored size with the one read in the other editor, so that a box corrected just
  // for display wouldn't pass.
  expect(without.table.get('1:10')?.size).toEqual(withFont.readNode('1:10')?.size)
})
