/*
 * Builds small documents in memory, writes fields to them and compares the boxes that the engine
 * reads back with numbers that can be worked out by hand. The helpers at the top make partial
 * layer fields that are spread together, so a later spread overrides an earlier one, and `frameOf`
 * and `boxes` turn them into a document and back into strings. Each test has its own engine; only
 * the field constants and text setup are shared. Many tests encode the document and open it in a
 * second engine, because stored boxes must lead to the same layout as the live ones. Others write
 * an unrelated field such as `opacity` or `name` and expect boxes that fit the layout rules.
 */
import { beforeAll, expect, test } from 'vitest'
import { setTrackCount, setTrackSizing } from '../../src/shared/geometry/grid-tracks.ts'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import type { PointerInput } from '../core-interfaces.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../fixture.ts'
import { MoveLayers } from '../input/gestures/move.ts'
import { startTextInNode } from '../text/fixture.ts'

// Has to finish before the first test, since text layers here get their widths and heights from
// measured characters.
beforeAll(startTextInNode)

/**
 * Partial, so that a helper sets just its own fields and a test can combine several by spreading
 * them.
 */
type Fields = Partial<EngineNodeChange>
const size = (x: number, y: number): Fields => ({ size: { x, y } })
/**
 * The matrix has no rotation, so spreading this over a rotated layer's fields also removes its
 * rotation.
 */
const at = (x: number, y: number): Fields => ({
  transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y },
})
/**
 * Sets the two leading paddings only. The opposite sides take the same value in the layout, so
 * `pad(10)` on a frame 200 wide leaves 180 for its children.
 */
const pad = (all: number): Fields => ({ stackHorizontalPadding: all, stackVerticalPadding: all })
/**
 * `more` comes last and can replace any default, also the direction: several tests pass
 * `stackMode: 'VERTICAL'` or spread it over the result to get a column with a fixed height. The
 * counter axis is left unset, which keeps the frame's own size there.
 */
const row = (more: Fields = {}): Fields => ({
  type: 'FRAME',
  stackMode: 'HORIZONTAL',
  stackPrimarySizing: 'FIXED',
  ...more,
})
/**
 * Makes a frame fit its content on both axes. Tests that need one axis fixed spread this first and
 * override `stackPrimarySizing` after it.
 */
const hug: Fields = {
  stackPrimarySizing: 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE',
  stackCounterSizing: 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE',
}
/**
 * Fits the content on the counter axis alone. For a column with a fixed height this means that the
 * width follows the children, which makes the width depend on a photo whose own width depends on
 * the height left for it.
 */
const across: Fields = { stackCounterSizing: hug.stackCounterSizing }
/**
 * A `y` of 0 puts no limit on the height: in the table below, a child with `maxSize: limit(40)`
 * still comes out 100 high.
 */
const limit = (x: number, y = 0) => ({ value: { x, y } })

/** Creates a document with the frame 1:1 and these children in it: 1:2, 1:3 and so on. */
const frameOf = (frame: Fields, ...children: Fields[]) =>
  testEngine(
    documentOf(
      layer('1:1', '0:1', '!', frame),
      ...children.map((child, i) => layer(`1:${i + 2}`, '1:1', String.fromCharCode(33 + i), child)),
    ),
  )

/** Returns "x,y width×height" for every layer below `root`, in document order. */
function boxes(engine: TestEngine, root = '0:1'): string[] {
  // The slice drops `root` itself. With the default root the first string is therefore the
  // outermost frame, and with '1:1' it is that frame's first child. Positions are relative to each
  // layer's parent, not to the page.
  return engine.readNodes([root], { subtree: true }).slice(1).map(boxOf)
}
/**
 * Shows the origin and the unrotated size; the rotation isn't visible in the string. A 40×10 layer
 * turned by 90° still reads 40×10.
 */
const boxOf = ({ transform: t, size: s }: EngineNodeChange) =>
  `${n(t?.m02)},${n(t?.m12)} ${n(s?.x)}×${n(s?.y)}`
/**
 * Treats a missing number as 0 and rounds to two decimals, so that floating point errors don't
 * break the string comparisons.
 */
const n = (value = 0) => Math.round(value * 100) / 100

// Each case has a title, the frame's fields, its children's fields and the expected boxes, with
// the frame first. In the first case 320 − 2·16 − 64 − 12 leaves 212 for the child that fills.
// With limits, equal shares of 100 become 40 and 160, and the third child gets the remaining 100.
// When wrapping, 60 + 10 + 40 exceeds 100, so the second child starts a new line, which is 30 high
// and ends at 200, hence y 170. The strokes add up to 3 + 2 + 10 + 2 + 3 = 20.
test.each<[string, Fields, Fields[], string[]]>([
  [
    'a child that fills gets the space left by fixed ones; absolutely positioned ones don’t count',
    row({ ...size(320, 120), ...pad(16), stackSpacing: 12, stackCounterSizing: hug.stackCounterSizing }),
    [
      size(64, 64),
      { ...size(1, 64), stackChildPrimaryGrow: 1 },
      { ...size(24, 24), ...at(284, 8), stackPositioning: 'ABSOLUTE', horizontalConstraint: 'MAX' },
    ],
    ['0,0 320×96', '16,16 64×64', '92,16 212×64', '284,8 24×24'],
  ],
  [
    'a child with locked proportions gets its width from the height of the row',
    row({ ...size(300, 100), ...pad(10) }),
    [
      { ...size(40, 20), stackChildAlignSelf: 'STRETCH', proportionsConstrained: true },
      { ...size(1, 20), stackChildPrimaryGrow: 1 },
    ],
    ['0,0 300×100', '10,10 160×80', '170,10 120×20'],
  ],
  [
    'children at their minimum or maximum leave the rest to the others',
    row(size(300, 50)),
    [
      { stackChildPrimaryGrow: 1, maxSize: limit(40) },
      { stackChildPrimaryGrow: 1 },
      { stackChildPrimaryGrow: 1, minSize: limit(160) },
    ],
    ['0,0 300×50', '0,0 40×100', '40,0 100×100', '140,0 160×100'],
  ],
  [
    'without sizing fields a row fits its width and keeps its height; a missing right padding equals the left one',
    { type: 'FRAME', stackMode: 'HORIZONTAL', ...size(5, 50), stackHorizontalPadding: 10, stackSpacing: 5 },
    [size(20, 20), { ...size(20, 20), visible: false }, size(30, 20)],
    ['0,0 75×50', '10,0 20×20', '0,0 20×20', '35,0 30×20'],
  ],
  [
    'wrapped lines are as high as their highest child, and are distributed over the height',
    row({
      ...size(100, 200),
      stackWrap: 'WRAP',
      stackSpacing: 10,
      stackCounterSpacing: 4,
      stackCounterAlignContent: 'SPACE_BETWEEN',
    }),
    [size(60, 20), size(40, 30), { ...size(40, 1), stackChildAlignSelf: 'STRETCH' }],
    ['0,0 100×200', '0,0 60×20', '0,170 40×30', '50,170 40×30'],
  ],
  [
    'evenly distributed children ignore the gap',
    row({ ...size(100, 20), stackSpacing: 50, stackPrimaryAlignItems: 'SPACE_EVENLY_CSS' }),
    [size(20, 20), size(20, 20)],
    ['0,0 100×20', '20,0 20×20', '60,0 20×20'],
  ],
  [
    'a child that fills a column that fits its content gets the width of the others',
    { type: 'FRAME', stackMode: 'VERTICAL', ...size(9, 9), ...hug, stackSpacing: 2 },
    [
      size(80, 10),
      { ...size(30, 10), stackChildAlignSelf: 'STRETCH' },
      { ...size(20, 10), stackChildAlignSelf: 'MAX' },
    ],
    ['0,0 80×34', '0,0 80×10', '0,12 80×10', '60,24 20×10'],
  ],
  [
    'a rotated child counts with its bounding box',
    row({ ...size(9, 9), ...hug }),
    [{ ...size(40, 10), transform: { m00: 0, m01: -1, m02: 0, m10: 1, m11: 0, m12: 0 } }, size(5, 5)],
    ['0,0 15×40', '10,0 40×10', '10,0 5×5'],
  ],
  [
    'strokes take up space if the container says so',
    row({
      ...size(9, 9),
      ...hug,
      bordersTakeSpace: true,
      strokeWeight: 3,
      strokePaints: [{ type: 'SOLID' }],
    }),
    [{ ...size(10, 10), strokeWeight: 2, strokeAlign: 'OUTSIDE', strokePaints: [{ type: 'SOLID' }] }],
    ['0,0 20×20', '5,5 10×10'],
  ],
])('%s', (_, frame, children, expected) => {
  // Nothing is written first, so these boxes come from opening the document and reading it.
  expect(boxes(frameOf(frame, ...children))).toEqual(expected)
})

// The width is 290 − 2·10 padding − 2·10 gaps = 250. The fixed column takes 100, and the other 150
// are split 1:2 into 50 and 100.
test('a grid divides free space by fractions, and adds rows as needed', () => {
  const tracks = setTrackCount({}, 'columns', 3, 1).frame as EngineNodeChange
  const sized = [
    { type: 'FIXED', value: 100 },
    { type: 'FLEX', value: 1 },
    { type: 'FLEX', value: 2 },
  ] as const
  // Every step passes the grid with the sizings set so far to `setTrackSizing` and merges the
  // result into it, so the three columns end up in one set of fields.
  const columns = sized.reduce<EngineNodeChange>(
    (grid, sizing, i) => ({ ...grid, ...setTrackSizing(grid, 'columns', [i], sizing) }),
    tracks,
  )
  // The width of 1 is a placeholder that must not show up in the result: a child that grows gets
  // the width of its cells.
  const fill: Fields = { stackChildPrimaryGrow: 1, ...size(1, 20) }
  // Only one row is stored. The rows are derived from `columns`, so that both track lists describe
  // the same grid, and the height of 10 has to be replaced by the height of the content.
  const grid: Fields = {
    type: 'FRAME',
    stackMode: 'GRID',
    ...columns,
    ...setTrackCount(columns, 'rows', 1, 1).frame,
    ...size(290, 10),
    ...pad(10),
    gridColumnGap: 10,
    gridRowGap: 5,
    gridReflowEnabled: true,
    gridAutoTracks: 'ROWS',
    stackPrimarySizing: 'FIXED',
    stackCounterSizing: hug.stackCounterSizing,
  }
  // The first three children occupy the stored row. The fourth spans two columns and goes to an
  // added row, with a width of 100 + 10 + 50 = 160. The height is 10 + 20 + 5 + 20 + 10 = 65.
  expect(boxes(frameOf(grid, fill, fill, fill, { ...fill, gridColumnSpan: 2 }))).toEqual([
    '0,0 290×65',
    '10,10 100×20',
    '120,10 50×20',
    '180,10 100×20',
    '10,35 160×20',
  ])
})

// The first child is stored with a width of 300 and spans both columns. If that width counted as
// content, the first column could no longer shrink to the label.
test('a child that fills its cells doesn’t widen them: one column follows its label, and the flexible one gets the rest', () => {
  const tracks = setTrackCount({}, 'columns', 2, 1).frame as EngineNodeChange
  // Only the column with index 1 becomes flexible; the first one keeps the sizing that
  // `setTrackCount` gave it.
  const columns = { ...tracks, ...setTrackSizing(tracks, 'columns', [1], { type: 'FLEX', value: 1 }) }
  const rows = setTrackCount(columns, 'rows', 2, 1).frame
  const fill: Fields = { stackChildPrimaryGrow: 1 }
  const engine = frameOf(
    {
      type: 'FRAME',
      stackMode: 'GRID',
      ...columns,
      ...rows,
      ...size(300, 10),
      gridReflowEnabled: true,
      ...hug,
      stackPrimarySizing: 'FIXED',
    },
    { ...fill, ...size(300, 30), gridColumnSpan: 2 },
    size(100, 20),
    { ...fill, ...size(10, 20) },
  )
  // Takes the number between the space and the ×, in the order frame, spanning child, label,
  // field. It matches whole numbers only: a width such as 99.5 gives no match and makes the test
  // throw.
  const widths = () => boxes(engine).map((box) => Number(/ (\d+)×/.exec(box)![1]))
  expect(widths()).toEqual([300, 300, 100, 200])
  for (const [label, field] of [
    [60, 240],
    [80, 220],
    [40, 260],
  ]) {
    // The label both grows and shrinks, as a column that only ever widened would pass with 60 and
    // 80 but fail at 40. The field always gets 300 minus the label.
    engine.setProps(['1:3'], size(label, 20))
    expect(widths()).toEqual([300, 300, label, field])
  }
  // if all children of the grid fill their cells, the columns keep their widths
  engine.setProps(['1:3'], fill)
  // The label was 40 wide before it was set to fill, so 40 and 260 have to remain although no
  // child defines the first column's width any more.
  expect(widths()).toEqual([300, 300, 40, 260])
})

// Two children fill the only row of a grid with two columns, so the duplicate is the third and
// needs a second row.
test('a grid row that a new child needs is stored in the same undo step', () => {
  const columns = setTrackCount({}, 'columns', 2, 1).frame as EngineNodeChange
  const rows = setTrackCount(columns, 'rows', 1, 1).frame
  const grid: Fields = { type: 'FRAME', stackMode: 'GRID', ...columns, ...rows, gridReflowEnabled: true }
  const engine = frameOf({ ...grid, gridAutoTracks: 'ROWS' }, size(10, 10), size(10, 10))
  // Reads the stored row entries rather than a box, since the question is whether the added row
  // became part of the document.
  const count = () => engine.readNode('1:1')?.gridRows?.entries?.length
  engine.runCommand('DUPLICATE', { refs: ['1:2'] })
  expect(count()).toBe(2)
  // A single undo has to remove the duplicate and its row together. If the row were stored in a
  // step of its own, one of the two would be left behind.
  engine.undo()
  expect(count()).toBe(1)
})

test.each([
  ['rows that are added as needed', 'ROWS' as const],
  ['one stored row', undefined],
])(
  'children stay in their cells when the grid no longer places them by their order, with %s',
  (_, gridAutoTracks) => {
    // The child that spans both columns forces the children onto several rows although one is
    // stored, so the cells can't be told from the stored rows alone.
    const columns = setTrackCount({}, 'columns', 2, 1).frame as EngineNodeChange
    const rows = setTrackCount(columns, 'rows', 1, 1).frame
    const grid: Fields = { type: 'FRAME', stackMode: 'GRID', ...columns, ...rows, gridReflowEnabled: true }
    const wide = { ...size(30, 10), gridColumnSpan: 2 }
    const engine = frameOf(
      { ...grid, gridAutoTracks, ...hug },
      size(10, 10),
      wide,
      size(10, 10),
      size(10, 10),
    )
    const before = boxes(engine)
    // All five boxes, the frame and four children, must differ. Otherwise a layout that puts every
    // child in the same cell could pass the comparisons below.
    expect(new Set(before).size).toBe(5)
    // With the reflow off, the order of the children no longer decides their cells, so the cells
    // they have at this moment must be kept.
    engine.setProps(['1:1'], { gridReflowEnabled: false })
    expect(boxes(engine)).toEqual(before)
    engine.undo()
    expect(boxes(engine)).toEqual(before)
    // Undoing the switch must also remove the cell that was stored for the child. A leftover
    // anchor would be a change that the undo missed.
    expect(engine.readNode('1:3')).not.toHaveProperty('gridRowAnchor')
  },
)

// The children cover an edge that is kept (MAX), two edges (STRETCH), the middle (CENTER) and a
// proportional box (SCALE).
test('constraints are applied to the children’s positions at the start of the drag', () => {
  const engine = frameOf(
    { type: 'FRAME', ...size(200, 100) },
    { ...size(50, 20), ...at(140, 10), horizontalConstraint: 'MAX' },
    { ...size(100, 20), ...at(50, 70), horizontalConstraint: 'STRETCH', verticalConstraint: 'MAX' },
    { ...size(20, 20), ...at(90, 40), horizontalConstraint: 'CENTER', verticalConstraint: 'SCALE' },
  )
  const start = boxes(engine)
  engine.txnBegin('Resize')
  // The narrow widths can't hold the margins: at 10 wide, the stretched child has no room between
  // margins of 50 each. If each resize started from the previous result, that information would be
  // lost and the last width of 300 couldn't bring it back.
  for (const x of [150, 10, 0.01, 300]) engine.setProps(['1:1'], { size: { x, y: 200 } })
  // Computed from the start at 200×100: the first child keeps 10 to its right, so x is 300 − 10 −
  // 50 = 240. The second keeps 50 on both sides and gets 200 wide. The third has its centre at
  // 150, and its y and height double from 40 and 20 to 80 and 40.
  expect(boxes(engine)).toEqual(['0,0 300×200', '240,10 50×20', '50,170 200×20', '140,80 20×40'])
  // Writing a child during the drag stores the present positions, and the next resize starts from these
  engine.setProps(['1:2'], at(10, 10))
  // From 300 to 310 the right edge moves by 10, and so does the child that was just put at x 10.
  engine.setProps(['1:1'], size(310, 200))
  expect(boxes(engine)[1]).toBe('20,10 50×20')
  engine.txnCommit()
  // The encoded document has to contain the results of the drag while the step can still be
  // undone.
  expect(boxes(testEngine(engine.it.encode() as never))).toEqual(boxes(engine))
  // The resizes and the write in between are one transaction, so one undo leads back to the very
  // first boxes.
  engine.it.steps.undo()
  expect(boxes(engine)).toEqual(start)
})

// A group's box is the union of its children, so its origin can move, and then the children's
// relative positions have to be shifted the other way.
test('a group fits its children, and moving one of them moves no other', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', resizeToFit: true, ...at(100, 100), ...size(60, 30) }),
      layer('1:2', '1:1', '!', size(20, 20)),
      layer('1:3', '1:1', '"', { ...at(40, 10), ...size(20, 20) }),
    ),
  )
  // The union now runs from −10 to 60 and from 5 to 30, so the group moves to 90,105 and is 70×25.
  // The second child goes from 40,10 to 50,5, which is the same place on the page: 90 + 50 = 140
  // and 105 + 5 = 110.
  engine.setProps(['1:2'], at(-10, 5))
  expect(boxes(engine)).toEqual(['90,105 70×25', '0,0 20×20', '50,5 20×20'])
  engine.it.steps.undo()
  expect(boxes(engine)).toEqual(['100,100 60×30', '0,0 20×20', '40,10 20×20'])
})

// Each container adds its padding to the text inside: 95×20 becomes 103×28 with 4 on each side,
// and 119×44 with another 8.
test('typing widens a text, its button and their list in one step; the editors of other users store nothing', () => {
  const text: Fields = {
    type: 'TEXT',
    fontSize: 16,
    textAutoResize: 'WIDTH_AND_HEIGHT',
    textData: { characters: 'OK' },
  }
  const document = documentOf(
    layer('1:1', '0:1', '!', { type: 'FRAME', stackMode: 'VERTICAL', ...hug, ...pad(8) }),
    layer('1:2', '1:1', '!', { type: 'FRAME', stackMode: 'HORIZONTAL', ...hug, ...pad(4) }),
    layer('1:3', '1:2', '!', text),
  )
  const mine = testEngine(document)
  const theirs = testEngine(document, 2)
  // Opening the document must not report a change, as a file would otherwise be modified by merely
  // looking at it.
  expect(mine.events()).toEqual([])
  mine.setProps(['1:3'], { textData: { characters: 'Much longer' } })
  const change = mine.events().find((event) => event.type === 'DOCUMENT_CHANGED')
  expect(boxes(mine)).toEqual(['0,0 119×44', '8,8 103×28', '4,4 95×20'])
  // The other engine receives the bytes of the one change event and must arrive at the same boxes,
  // without reporting a change of its own for them.
  theirs.applyChangesKiwi((change as { bytes: Uint8Array }).bytes, 'peer')
  expect(boxes(theirs)).toEqual(boxes(mine))
  expect(theirs.events().filter((event) => event.type === 'DOCUMENT_CHANGED')).toEqual([])
  mine.it.steps.undo()
  expect(boxes(mine)[0]).not.toBe('0,0 119×44')
})

// Both groups have the layer as their only content, so each one's box equals the layer's, and
// moving the layer moves both.
test('nested groups follow their only layer, and are deleted when it leaves them', () => {
  const group: Fields = { type: 'FRAME', resizeToFit: true, ...size(10, 10) }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', group),
      layer('1:2', '1:1', '!', group),
      layer('1:3', '1:2', '!', size(10, 10)),
    ),
  )
  engine.setProps(['1:3'], at(40, 30))
  // Compares the position on the page after reopening. A group that was stored with its old origin
  // would shift the layer, even if its relative position looked right.
  const reopened = testEngine(documentOf())
  reopened.loadKiwi(engine.encodeDocumentKiwi())
  expect(reopened.pageBox(['1:3'])).toMatchObject({ x: 40, y: 30 })

  // Leaving empties the inner group, and deleting that one empties the outer group. The page must
  // contain nothing but the layer, and one undo has to bring back both groups with the layer
  // inside.
  engine.moveNodes(['1:3'], '0:1', 0)
  expect(engine.readNode('0:1', { childIds: true })?.childIds).toEqual(['1:3'])
  engine.undo()
  expect(engine.readNode('1:3')?.parentIndex?.guid).toBe('1:2')
})

// The row decides where its groups are, while a group on the page is free. The same nudge can
// therefore be absorbed, be reversed or move the layer normally.
test('a move without a visible effect is no undo step, such as nudging the only layer of a group in a row', () => {
  const group: Fields = { type: 'FRAME', resizeToFit: true, ...size(30, 10) }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', row({ ...size(200, 80), ...pad(10) })),
      layer('1:2', '1:1', '!', { ...group, ...at(10, 10) }),
      layer('1:3', '1:2', '!', size(30, 10)),
      layer('1:4', '1:1', '"', { ...group, ...at(40, 10) }),
      layer('1:5', '1:4', '!', size(30, 10)),
      layer('1:6', '1:4', '"', { ...at(10, 0), ...size(10, 10) }),
      layer('1:7', '0:1', '"', group),
      layer('1:8', '1:7', '!', size(30, 10)),
    ),
  )
  // Uses boxes on the page, since a position relative to the group could change while nothing
  // moves on screen. It replaces the outer `boxes` within this test.
  const boxes = () => ['1:3', '1:5', '1:6', '1:8'].map((ref) => engine.pageBox([ref]))
  const nudged = (...refs: string[]) => {
    const before = boxes()
    engine.command('NUDGE', { refs, dx: 3, dy: 0 })
    // Keeps only the differences of the layers that moved, so an empty list means that nothing
    // visible happened.
    const moved = boxes().flatMap((box, i) => (box!.x === before[i]!.x ? [] : box!.x - before[i]!.x))
    const told = engine.events().some((event) => event.type === 'DOCUMENT_CHANGED')
    const isStep = engine.undoState().canUndo
    engine.undo()
    expect(boxes()).toEqual(before)
    // Takes out the events that the undo caused, so that the next call looks only at those of its
    // own nudge.
    engine.events()
    return [moved, told, isStep]
  }
  expect(nudged('1:3')).toEqual([[], false, false])
  // Nudging both children moves the whole content of the group, which the row then puts back in
  // its place.
  expect(nudged('1:5', '1:6')).toEqual([[], false, false])
  // the group keeps its position in the row, so moving its rearmost layer to the right moves the other one to the left
  expect(nudged('1:5')).toEqual([[-3], true, true])
  // This group is on the page and not in a row, so its only layer really moves by 3.
  expect(nudged('1:8')).toEqual([[3], true, true])
})

// The row has 180×60 inside its padding and the group is 60×30, so its content is scaled by 3
// across and by 2 down. The second child goes from 30,0 30×15 to 90,0 90×30.
test('a group that fills its row scales its children, also after the file was reopened', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', row({ ...size(200, 80), ...pad(10) })),
      layer('1:2', '1:1', '!', { type: 'FRAME', resizeToFit: true, ...size(60, 30) }),
      layer('1:3', '1:2', '!', size(20, 30)),
      layer('1:4', '1:2', '"', { ...at(30, 0), ...size(30, 15) }),
    ),
  )
  engine.setProps(['1:2'], { stackChildPrimaryGrow: 1, stackChildAlignSelf: 'STRETCH' })
  const filled = ['0,0 200×80', '10,10 180×60', '0,0 60×60', '90,0 90×30']
  expect(boxes(engine)).toEqual(filled)
  // An unrelated write runs through the row again. The scale must be applied to the original
  // content, not once more to the scaled children.
  engine.setProps(['1:1'], { name: 'Again' })
  const copy = testEngine(documentOf())
  copy.loadKiwi(engine.encodeDocumentKiwi())
  expect(boxes(copy)).toEqual(filled)
  // the children keep their proportions even if there was no space for the group in between
  for (const width of [5, 5.5, 200]) engine.setProps(['1:1'], size(width, 80))
  expect(boxes(engine)).toEqual(filled)
})

// The fixed sibling takes 100 of the 200, which leaves 100 for the photo. In the column, a photo
// of 100×200 becomes 50×100; in the row, one of 200×100 becomes 100×50.
test.each([
  ['column', { stackMode: 'VERTICAL' }, size(100, 200), size(200, 50), '0,0 50×100'],
  ['row', { stackMode: 'HORIZONTAL' }, size(200, 100), size(50, 200), '0,0 100×50'],
] as const)(
  'a photo in a %s has its proportions again after there was no space for it',
  (_, flow, own, small, shown) => {
    const engine = frameOf(
      { ...row(size(200, 200)), ...flow },
      { proportionsConstrained: true, stackChildPrimaryGrow: 1, ...own },
      size(100, 100),
    )
    // The small size leaves less than the sibling needs, so the photo shrinks to nothing, and a
    // ratio read from that box would be useless afterwards.
    for (const each of [small, size(200, 200)]) engine.setProps(['1:1'], each)
    expect(boxes(engine)[1]).toBe(shown)
  },
)

// The sibling is 100 high in a column of 50, so there is no free height, while the minimum width
// of 74 still has to hold.
test('a photo with a minimum width and too little space keeps its height when its file is reopened', () => {
  const engine = frameOf(
    { ...row(size(125, 50)), stackMode: 'VERTICAL' },
    { proportionsConstrained: true, stackChildPrimaryGrow: 1, minSize: limit(74), ...size(16, 118) },
    size(100, 100),
  )
  engine.setProps(['1:1'], { opacity: 0.9 })
  // Reads the laid out size directly and without rounding. The test requires agreement between the
  // two engines and leaves the height itself open.
  const height = ({ it }: typeof engine) => it.doc.layer('1:2')!.laid.size.y
  const reopened = testEngine()
  reopened.loadKiwi(engine.encodeDocumentKiwi())
  expect(height(reopened)).toBeCloseTo(height(engine))
})

// The minimum works in both directions: it widens the group to 150, and as the column fits its
// content, the column follows. The layer in the group is scaled along with it.
test('a column is as wide as the minimum width of a group that fills it, also when its file is reopened', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', stackMode: 'VERTICAL', ...hug, ...size(20, 30) }),
      layer('1:2', '1:1', '!', {
        type: 'FRAME',
        resizeToFit: true,
        stackChildAlignSelf: 'STRETCH',
        ...size(20, 30),
      }),
      layer('1:3', '1:2', '!', size(20, 30)),
    ),
  )
  engine.setProps(['1:2'], { minSize: limit(150) })
  const reopened = testEngine()
  reopened.loadKiwi(engine.encodeDocumentKiwi())
  for (const each of [engine, reopened])
    expect(boxes(each)).toEqual(['0,0 150×30', '0,0 150×30', '0,0 150×30'])
})

// The bar at the bottom takes 40, so the photo's height goes from 560 to 840. At a ratio of
// 200:560 its width becomes 300, and the container has to follow although it fills the screen in
// the other direction.
test.each<[string, Fields, Fields]>([
  ['row', { stackMode: 'HORIZONTAL', stackCounterSizing: 'FIXED' }, { stackChildAlignSelf: 'STRETCH' }],
  ['column', { stackMode: 'VERTICAL', stackPrimarySizing: 'FIXED', ...across }, { stackChildPrimaryGrow: 1 }],
])(
  'a photo in a %s that fills a screen keeps its proportions when the screen gets higher',
  (_, inner, fills) => {
    const engine = testEngine(
      documentOf(
        layer('1:1', '0:1', '!', { ...row(size(400, 600)), stackMode: 'VERTICAL' }),
        layer('1:2', '1:1', '!', { type: 'FRAME', ...inner, stackChildPrimaryGrow: 1, ...size(200, 560) }),
        layer('1:3', '1:2', '!', { ...fills, proportionsConstrained: true, ...size(200, 560) }),
        layer('1:4', '1:1', '"', size(400, 40)),
      ),
    )
    engine.setProps(['1:1'], size(400, 880))
    expect(boxes(engine)).toEqual(['0,0 400×880', '0,0 300×840', '0,0 300×840', '0,840 400×40'])
  },
)

// The inner column has no primary sizing, which would make it fit its content. As it also grows,
// it gets the height of 300 from its parent, and that height gives the photo its width of 300. The
// column around it has no counter sizing and stays 100 wide.
test('a photo keeps its proportions in a column that fills its parent, although it is set to fit its content', () => {
  const column: Fields = { type: 'FRAME', stackMode: 'VERTICAL', stackChildPrimaryGrow: 1, ...size(100, 100) }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...row(size(400, 100)), stackMode: 'VERTICAL' }),
      layer('1:2', '1:1', '!', column),
      layer('1:3', '1:2', '!', { ...column, ...across }),
      layer('1:4', '1:3', '!', { ...size(100, 100), proportionsConstrained: true, stackChildPrimaryGrow: 1 }),
    ),
  )
  engine.setProps(['1:1'], size(400, 300))
  expect(boxes(engine)).toEqual(['0,0 400×300', '0,0 100×300', '0,0 300×300', '0,0 300×300'])
})

// The width passes through three levels: 250 − 50 leaves 200 for the row, the photo becomes
// 200×200, the outer column follows, and only then can the stretched layer get its 200.
test('a photo in a row keeps its proportions in a column that also contains a stretched layer', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...row(across), stackMode: 'VERTICAL', ...size(100, 150) }),
      layer('1:2', '1:1', '!', { ...row(hug), stackChildPrimaryGrow: 1, ...size(100, 100) }),
      layer('1:3', '1:2', '!', {
        ...size(100, 100),
        proportionsConstrained: true,
        stackChildAlignSelf: 'STRETCH',
      }),
      layer('1:4', '1:1', '"', { ...size(100, 50), stackChildAlignSelf: 'STRETCH' }),
    ),
  )
  engine.setProps(['1:1'], size(100, 250))
  const reopened = testEngine()
  reopened.loadKiwi(engine.encodeDocumentKiwi())
  for (const each of [engine, reopened])
    expect(boxes(each)).toEqual(['0,0 200×250', '0,0 200×200', '0,0 200×200', '0,200 200×50'])
})

/** Creates a column with a photo, a wrapping text and a hidden label. The photo can be wrapped in a row. */
function photoAboveText(isInRow: boolean, photoHeight: number, column: Fields = {}): TestEngine {
  const photo: Fields = { ...size(200, photoHeight), proportionsConstrained: true }
  // Long enough to wrap at the widths used here, so that its height changes with the column's
  // width.
  const text: Fields = {
    type: 'TEXT',
    textAutoResize: 'HEIGHT',
    fontSize: 16,
    textData: { characters: 'some words '.repeat(20) },
    stackChildAlignSelf: 'STRETCH',
  }
  return testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...row(across), stackMode: 'VERTICAL', ...size(200, 300), ...column }),
      ...(isInRow
        ? [
            layer('1:2', '1:1', '!', { ...row(hug), stackChildPrimaryGrow: 1, ...size(200, photoHeight) }),
            layer('1:3', '1:2', '!', { ...photo, stackChildAlignSelf: 'STRETCH' }),
          ]
        : [layer('1:3', '1:1', '!', { ...photo, stackChildPrimaryGrow: 1 })]),
      layer('1:4', '1:1', '"', { ...text, ...size(200, 50) }),
      layer('1:5', '1:1', '#', { ...size(100, 20), visible: false }),
    ),
  )
}

// The row around the photo fits its content and adds no space, so it must not influence the
// result.
test('a column with a wrapping text gets the same width for a photo in a row as for the photo alone', () => {
  const [alone, inRow] = [photoAboveText(false, 200), photoAboveText(true, 200)]
  const sizes = (engine: TestEngine) => ['1:1', '1:3', '1:4'].map((ref) => engine.readNode(ref)!.size)
  // Goes up, down and then far up, so that each layout starts from the result of another height.
  for (const height of [300, 310, 280, 600]) {
    for (const engine of [alone, inRow]) engine.setProps(['1:1'], size(200, height))
    expect(sizes(inRow)).toEqual(sizes(alone))
    const { x, y } = inRow.readNode('1:3')!.size!
    expect(x).toBeCloseTo(y, 2)
    // A photo that shrank to nothing would also be square, so the size needs a lower bound as
    // well.
    expect(x).toBeGreaterThan(100)
  }
})

test.each([false, true])('a photo above a long text doesn’t disappear for good (in a row: %s)', (isInRow) => {
  const engine = photoAboveText(isInRow, 150, { ...pad(12), stackSpacing: 8 })
  const before = boxes(engine)
  expect(engine.readNode('1:3')!.size!.x).toBeGreaterThan(100)
  // At 30 high, the padding of 24 leaves 6 for the text, the gap and the photo. The photo has no
  // space, and its ratio of 200:150 can't be read from its box any more.
  engine.setProps(['1:1'], size(200, 30))
  engine.setProps(['1:1'], size(200, 300))
  expect(boxes(engine)).toEqual(before)
  // the label gives the column a width at which the text leaves no height for the photo
  engine.setProps(['1:1'], size(200, 30))
  // The label is 100 wide and becomes visible while the photo has no size. The column then has a
  // width other than 0, and the photo must still come back once there is height again.
  engine.setProps(['1:5'], { visible: true })
  engine.setProps(['1:1'], size(200, 400))
  expect(engine.readNode('1:3')!.size!.x).toBeGreaterThan(100)
})

const list: Fields = { type: 'FRAME', stackMode: 'VERTICAL', ...hug }
// Each case names what is next to the photo, the container around it (null for none), the fields
// of the layer inside and the write that makes it 200 high. The text case gets there by wrapping
// at a width of 50.
test.each<[string, Fields | null, Fields, Fields]>([
  ['a shape', null, {}, size(50, 200)],
  ['a list', list, {}, size(50, 200)],
  ['a group', { type: 'FRAME', resizeToFit: true }, {}, size(50, 200)],
  [
    'a text in a list',
    list,
    { type: 'TEXT', textAutoResize: 'HEIGHT', fontSize: 16, textData: { characters: 'one' } },
    { textData: { characters: 'one two three four five six seven eight nine ten' } },
  ],
])('a photo keeps its proportions in a card when %s next to it gets higher', (_, around, inside, change) => {
  // The column with the photo is stretched by the card, so its height comes from there, and it
  // must not matter whether its own primary sizing is fixed or fits the content.
  for (const stackPrimarySizing of ['FIXED', hug.stackPrimarySizing] as const) {
    const engine = testEngine(
      documentOf(
        layer('1:1', '0:1', '!', { type: 'FRAME', stackMode: 'HORIZONTAL', ...hug, ...size(150, 100) }),
        ...(around ? [layer('1:2', '1:1', '!', { ...around, ...size(50, 100) })] : []),
        layer('1:3', around ? '1:2' : '1:1', '!', { ...inside, ...size(50, 100) }),
        layer('1:4', '1:1', '"', {
          type: 'FRAME',
          stackMode: 'VERTICAL',
          stackPrimarySizing,
          ...across,
          ...size(100, 100),
          stackChildAlignSelf: 'STRETCH',
        }),
        layer('1:5', '1:4', '!', {
          ...size(100, 100),
          proportionsConstrained: true,
          stackChildPrimaryGrow: 1,
        }),
      ),
    )
    engine.setProps(['1:3'], change)
    const reopened = testEngine()
    reopened.loadKiwi(engine.encodeDocumentKiwi())
    // The neighbour makes the card 200 high, the card stretches the column to 200, and the photo
    // becomes 200×200. The column follows its width, so the card is 50 + 200 = 250 wide.
    for (const each of [engine, reopened])
      expect(each.readNodes(['1:1', '1:4', '1:5']).map(boxOf)).toEqual([
        '0,0 250×200',
        '50,0 200×200',
        '0,0 200×200',
      ])
  }
})

// A longer text makes the row higher, and a photo that followed that height would get wider, take
// width from the text and cause yet more lines. The expected widths cut this circle: 300, 200 and
// 100, whatever the height.
test.each<[string, Fields, Fields]>([
  ['fills a row', { stackPrimarySizing: 'FIXED' }, { stackChildPrimaryGrow: 1 }],
  ['fills a row with a max width', { maxSize: limit(300) }, { stackChildPrimaryGrow: 1 }],
  ['is next to an instance', { stackPrimarySizing: 'FIXED' }, {}],
])('text that %s keeps its width next to a photo, however long it gets', (_, row, text) => {
  const photo: Fields = { ...size(100, 100), proportionsConstrained: true }
  // The case without a growing text is the one that turns the photo into an instance of the symbol
  // 2:1.
  const isInstance = !text.stackChildPrimaryGrow
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', stackMode: 'HORIZONTAL', ...hug, ...row, ...size(300, 100) }),
      layer('1:2', '1:1', '!', {
        type: 'TEXT',
        textAutoResize: 'HEIGHT',
        fontSize: 16,
        ...text,
        ...size(200, 20),
      }),
      layer('1:3', '1:1', '"', {
        ...photo,
        stackChildAlignSelf: 'STRETCH',
        ...(isInstance && { type: 'INSTANCE', symbolData: { symbolID: '2:1' } }),
      }),
      layer('2:1', '0:1', '"', { type: 'SYMBOL', ...photo }),
    ),
  )
  // First many words and then few, so that a width that changed with the long text would also show
  // up after the row got lower again.
  for (const words of [40, 3]) {
    engine.setProps(['1:2'], { textData: { characters: 'words '.repeat(words).trim() } })
    expect(engine.readNodes(['1:1', '1:2', '1:3']).map(({ size }) => size!.x)).toEqual([300, 200, 100])
  }
})

// 23 words make the text 120 high at a width of 200. The photo ends at 100×120 and is no longer
// square: the widths in the row take precedence over its locked proportions here.
test('text that fills a row keeps its width next to a column with a photo, however often the row is laid out', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', row({ ...across, ...size(300, 100) })),
      layer('1:2', '1:1', '!', {
        type: 'TEXT',
        textAutoResize: 'HEIGHT',
        fontSize: 16,
        stackChildPrimaryGrow: 1,
        ...size(200, 20),
      }),
      layer('1:3', '1:1', '"', { ...list, stackChildAlignSelf: 'STRETCH', ...size(100, 100) }),
      layer('1:4', '1:3', '!', { proportionsConstrained: true, stackChildPrimaryGrow: 1, ...size(100, 100) }),
    ),
  )
  engine.setProps(['1:2'], { textData: { characters: 'words '.repeat(23).trim() } })
  // Each name is an unrelated write that can lay out the row again. If a layout started from the
  // photo's new height, the widths would creep a little further every time.
  for (const name of ['a', 'b', 'c']) engine.setProps(['1:2'], { name })
  expect(boxes(engine)).toEqual(['0,0 300×120', '0,0 200×120', '200,0 100×120', '0,0 100×120'])
})

// The group takes its box from its content, so its locked proportions must not pull it back to a
// square when the layer becomes 50×100.
test('a column follows the width of a group with locked proportions when a layer in the group gets narrower', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', {
        ...list,
        stackPrimarySizing: 'FIXED',
        ...size(100, 100),
      }),
      layer('1:2', '1:1', '!', {
        type: 'FRAME',
        resizeToFit: true,
        proportionsConstrained: true,
        stackChildPrimaryGrow: 1,
        ...size(100, 100),
      }),
      layer('1:3', '1:2', '!', size(100, 100)),
    ),
  )
  engine.setProps(['1:3'], size(50, 100))
  expect(boxes(engine)).toEqual(['0,0 50×100', '0,0 50×100', '0,0 50×100'])
})

// No time is measured; the test only has to finish. If every level laid out the column inside it
// twice, 40 levels would need 2^40 layouts.
test('deeply nested columns that are as wide as their photos are laid out quickly', () => {
  const column = { type: 'FRAME', stackMode: 'VERTICAL', stackPrimarySizing: 'FIXED', ...across } as const
  const photo = { stackChildPrimaryGrow: 1, proportionsConstrained: true, ...size(10, 10) }
  const depth = 40
  // Level `i` is 10·(40 − i) high and holds a photo of 10×10 followed by the next column, so every
  // level is exactly filled before the resize.
  const levels = Array.from({ length: depth }, (_, i) => [
    layer(`1:${i + 1}`, i ? `1:${i}` : '0:1', '"', { ...column, ...size(10, 10 * (depth - i)) }),
    layer(`2:${i + 1}`, `1:${i + 1}`, '!', photo),
  ])
  const engine = testEngine(documentOf(...levels.flat()))
  // The outer column gets 420, of which the nested one keeps 390. Its photo gets the other 30 and
  // becomes 30×30, which also widens the column to 30.
  engine.setProps(['1:1'], size(10, 10 * depth + 20))
  expect(boxes(engine).slice(0, 3)).toEqual(['0,0 30×420', '0,0 30×30', '0,30 10×390'])
})

// At 600 high, the locked inner column is 600×600, wider than its screen. Its first photo has a
// ratio of 2:1 and becomes 600×300, and the second gets the remaining 300 and is square.
test('a photo in a column with locked proportions keeps its own too, however often the screen is resized', () => {
  const column = { type: 'FRAME', stackMode: 'VERTICAL', stackPrimarySizing: 'FIXED' } as const
  const locked = { proportionsConstrained: true }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...column, ...size(400, 600) }),
      layer('1:2', '1:1', '!', {
        ...column,
        ...across,
        ...locked,
        stackChildPrimaryGrow: 1,
        ...size(200, 200),
      }),
      layer('1:3', '1:2', '!', { ...locked, stackChildAlignSelf: 'STRETCH', ...size(200, 100) }),
      layer('1:4', '1:2', '"', { ...locked, stackChildPrimaryGrow: 1, ...size(100, 100) }),
    ),
  )
  // Goes to another height and back, so that a deviation from one resize would be carried into the
  // next.
  for (const height of [800, 600]) engine.setProps(['1:1'], size(400, height))
  expect(boxes(engine)).toEqual(['0,0 400×600', '0,0 600×600', '0,0 600×300', '0,300 300×300'])
})

// Frame `i` has the id 2:(200·i + 1) and its 150 children follow it, so 2:3, 2:203, 2:403 and
// 2:5803 are each the second child of a frame. Laid out, such a child is at 100 + 5 = 105; stored,
// it is at 0.
test('a large page opens with its stored boxes, and layers are laid out when they are read or written', () => {
  const list: EngineNodeChange[] = []
  for (let i = 0; i < 30; i++) {
    const frame = `2:${i * 200 + 1}`
    const key = String.fromCharCode(40 + i)
    list.push(layer(frame, '0:1', key, { ...row({ stackSpacing: 5 }), size: { x: 900, y: 100 } }))
    // The two characters after the frame's key count in steps of 16, which keeps the keys in
    // ascending order for all 150 children, so the order of the ids is also the order in the row.
    for (let k = 0; k < 150; k++)
      list.push(
        layer(
          `2:${i * 200 + 2 + k}`,
          frame,
          `${key}${String.fromCharCode(33 + (k >> 4), 40 + (k & 15))}`,
          {},
        ),
      )
  }
  const engine = testEngine(documentOf(...list))
  const { it } = engine
  // Looks into the document without asking for a layout. `readNode` would lay out the frame and
  // thereby change what is being tested.
  const placeOf = (ref: string) => it.doc.node(ref)?.transform.m02
  expect(it.hasPendingLayout).toBe(true)
  // listing all layers of the page with `rough` doesn't run the pending layout either
  expect(engine.readNodes(['0:1'], { fields: [], subtree: true, rough: true }).length).toBeGreaterThan(4000)
  expect(placeOf('2:3')).toBe(0)
  // The same layer was at 0 a moment ago; reading it properly lays out its frame first.
  expect(engine.readNode('2:3')?.transform?.m02).toBe(105)
  // frames that weren't read still wait for their layout
  expect(placeOf('2:203')).toBe(0)
  // Ends with frames still waiting, so a single call with the present time doesn't finish the
  // page.
  it.continuePendingLayout(performance.now())
  expect(it.hasPendingLayout).toBe(true)
  // a write lays out only the frames that it changes
  engine.moveNodes(['2:403'], '0:1', 0)
  // The moved layer keeps the 105 that it had in its row, so the row was laid out before the move.
  // The next layer takes its place, and the last frame still has its stored positions.
  expect([placeOf('2:403'), placeOf('2:404'), placeOf('2:5803')]).toEqual([105, 105, 0])
  engine.undo()
  expect([placeOf('2:403'), placeOf('2:404')]).toEqual([105, 210])
  // The loop has no body: each call does a part of the pending layout, and its result tells
  // whether to go on.
  while (engine.deriveNext(1000));
  expect(it.hasPendingLayout).toBe(false)
  expect(placeOf('2:5803')).toBe(105)
})

// Constraints of a layer in a group refer to the frame around the group. The stretched layer has 0
// to its left and 200 to its right, so at 350 it has to be 150 wide.
test('layers in a group follow the edges of the frame around it when other layers are written in the same step', () => {
  // Replaces the outer helper in this test, with a height that is always 100.
  const size = (x: number) => ({ size: { x, y: 100 } })
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', ...size(300) }),
      layer('1:2', '1:1', '!', { type: 'FRAME', resizeToFit: true, ...size(300) }),
      layer('1:3', '1:2', '!', size(300)),
      layer('1:4', '1:2', '#', { horizontalConstraint: 'STRETCH', ...size(100) }),
      layer('1:5', '1:1', '#'),
    ),
  )
  engine.txnBegin('Script')
  engine.setProps(['1:1'], size(350))
  // A second write in the same transaction, to a layer outside the group. It must neither drop nor
  // repeat the adjustment that the first write caused.
  engine.setProps(['1:5'], size(20))
  engine.txnCommit()
  // Compares the layer that is read and the entry in the table, which must not differ after the
  // commit.
  expect([engine.readNode('1:4')?.size?.x, engine.table.get('1:4')?.size?.x]).toEqual([150, 150])
})

// The layers without a size are 100 high, so the last one shows the effect of the others on its
// position.
test('layers that are resized just before auto layout is removed don’t overlap', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', stackMode: 'VERTICAL', stackSpacing: 10 }),
      ...['1:2', '1:3', '1:4'].map((ref, i) => layer(ref, '1:1', '!"#'[i]!)),
    ),
  )
  engine.txnBegin('Plugin')
  engine.setProps(['1:1'], { stackSpacing: 20 })
  engine.setProps(['1:2'], { size: { x: 100, y: 150 } })
  engine.setProps(['1:3'], { size: { x: 120, y: 30 } })
  // The new gap and sizes must be applied before the mode goes, since nothing moves the layers
  // afterwards. The positions are 0, 150 + 20 = 170 and 170 + 30 + 20 = 220, and the frame ends at
  // 320. Its width stays 100, although one layer is 120 wide, because it doesn't fit its content
  // across.
  engine.setProps(['1:1'], { stackMode: 'NONE' })
  engine.txnCommit()
  const boxes = engine
    .readNodes(['1:2', '1:3', '1:4'])
    .map(({ transform, size }) => [transform!.m12, size!.y])
  expect(boxes).toEqual([
    [0, 150],
    [170, 30],
    [220, 100],
  ])
  expect(engine.readNode('1:1')!.size).toEqual({ x: 100, y: 320 })
})

/** Creates a card with a title below a photo that keeps its proportions. */
const photoCard = () =>
  frameOf(
    { ...hug, type: 'FRAME', stackMode: 'VERTICAL', stackPrimarySizing: 'FIXED', ...size(200, 220) },
    { stackChildPrimaryGrow: 1, proportionsConstrained: true, ...size(200, 200) },
    {
      type: 'TEXT',
      textAutoResize: 'HEIGHT',
      stackChildAlignSelf: 'STRETCH',
      fontSize: 16,
      ...size(200, 20),
    },
  )

// Two lines take 40 of the 220, so the photo becomes 180×180 and the card and title follow it. One
// line takes 20 and leads back to 200.
test('a card remains as wide as its photo when its title gets another line, also when its file is reopened', () => {
  const engine = photoCard()
  const widths = (each: TestEngine) => ['1:1', '1:2', '1:3'].map((ref) => each.readNode(ref)!.size!.x)
  for (const [characters, width] of [
    ['A title that needs two lines on its card', 180],
    ['Title', 200],
  ] as const) {
    engine.setProps(['1:3'], { textData: { characters } })
    const reopened = testEngine()
    reopened.loadKiwi(engine.encodeDocumentKiwi()!)
    for (const each of [engine, reopened]) expect(widths(each)).toEqual([width, width, width])
  }
})

// Both photos depend on the same width w: the first is w high and the second w/2. With 1.5·w = 600
// the width is 400, and with 900 it is 600.
test('a column finds the width at which a photo across it and one that fills the rest of its height both fit', () => {
  const engine = frameOf(
    { ...hug, type: 'FRAME', stackMode: 'VERTICAL', stackPrimarySizing: 'FIXED', ...size(400, 600) },
    { stackChildAlignSelf: 'STRETCH', proportionsConstrained: true, ...size(100, 100) },
    { stackChildPrimaryGrow: 1, proportionsConstrained: true, ...size(200, 100) },
  )
  const reopened = testEngine()
  // Writes a field that has no influence on the boxes, so that the encoded document comes from an
  // engine that has handled a write.
  engine.setProps(['1:2'], { opacity: 0.5 })
  reopened.loadKiwi(engine.encodeDocumentKiwi()!)
  for (const each of [engine, reopened])
    expect(boxes(each)).toEqual(['0,0 400×600', '0,0 400×400', '0,400 400×200'])
  engine.setProps(['1:1'], { size: { x: 400, y: 900 } })
  expect(boxes(engine)).toEqual(['0,0 600×900', '0,0 600×600', '0,600 600×300'])
})

// Alone in the card, the photo would be 220×220. At that width the title needs 80, so the photo
// gets the remaining 140 and stays square, narrower than its card.
test('with a long title, a card is as wide as its photo would be alone, and the photo gets the remaining height', () => {
  const engine = photoCard()
  const write = (characters: string) => {
    engine.setProps(['1:3'], { textData: { characters } })
    return boxes(engine)
  }
  const long = ['0,0 220×220', '0,0 140×140', '0,140 220×80']
  expect(write('Free delivery from fifty euros '.repeat(4))).toEqual(long)
  // Another write must not start from the photo's 140 and make the card narrower.
  engine.setProps(['1:3'], { opacity: 0.5 })
  expect(boxes(engine)).toEqual(long)
  expect(write('Title')).toEqual(['0,0 200×220', '0,0 200×200', '0,200 200×20'])
})

// The group ends up at 160, not at the column's 400: the frame bound to the variable is 120 wide,
// and the other layer ends at 130 + 30.
test('a group that fills its column keeps the width of a frame in it that follows a variable, however often the file is reopened', () => {
  let engine = frameOf(
    { type: 'FRAME', stackMode: 'VERTICAL', stackPrimarySizing: 'FIXED', ...size(400, 600) },
    { type: 'FRAME', resizeToFit: true, ...size(160, 50) },
  )
  const inside = [
    layer('2:1', '1:2', '!', { type: 'FRAME', ...size(100, 50) }),
    layer('2:2', '1:2', '#', { ...size(30, 50), ...at(130, 0) }),
  ]
  // `frameOf` creates only one level of children, so layers inside the group are added to the open
  // document.
  engine.applyChanges({ nodeChanges: inside } as never, 'user')
  bindWidth(engine, '2:1', 120)
  engine.setProps(['1:2'], { stackChildAlignSelf: 'STRETCH' })
  // The first pass checks the engine that was edited and the second the one that was opened from
  // its file.
  for (let opened = 0; opened < 2; opened++) {
    expect(boxes(engine)).toEqual(['0,0 400×600', '0,0 160×50', '0,0 120×50', '130,0 30×50'])
    const again = testEngine()
    again.loadKiwi(engine.encodeDocumentKiwi()!)
    engine = again
  }
})

// Equal shares of 188 would be 94 each, but the list needs 130 for its content, so the other child
// gets 58.
test('a list in a row with a minimum width isn’t narrower than its content, also when the file is reopened', () => {
  const engine = frameOf(
    row({ ...hug, minSize: limit(188), ...size(188, 50) }),
    row({ ...hug, stackChildPrimaryGrow: 1, ...size(130, 50) }),
    { stackChildPrimaryGrow: 1, ...size(20, 50) },
  )
  engine.applyChanges({ nodeChanges: [layer('2:1', '1:2', '!', size(130, 50))] } as never, 'user')
  const reopened = testEngine()
  reopened.loadKiwi(engine.encodeDocumentKiwi()!)
  for (const each of [engine, reopened])
    expect(boxes(each)).toEqual(['0,0 188×50', '0,0 130×50', '0,0 130×50', '130,0 58×50'])
})

// The layer's centre is at 50 in a card of 100. It has to follow each width of the card: x is 190
// at 400 in the column, and 90 at the variable's 200.
test('a centred layer stays centred when its card, which filled a column, is pasted with the width of a variable', () => {
  const engine = frameOf(
    { type: 'FRAME', stackMode: 'VERTICAL', stackPrimarySizing: 'FIXED', ...size(400, 600) },
    { type: 'FRAME', ...size(100, 50) },
  )
  const middle = { ...size(20, 20), ...at(40, 0), horizontalConstraint: 'CENTER' } as const
  engine.applyChanges({ nodeChanges: [layer('2:1', '1:2', '!', middle)] } as never, 'user')
  bindWidth(engine, '1:2', 200)
  engine.setProps(['1:2'], { stackChildAlignSelf: 'STRETCH' })
  expect(boxes(engine).at(-1)).toBe('190,0 20×20')
  engine.setSelection(['1:2'])
  const copied = engine.encodeSelectionKiwi()!
  // Without a selection the copy isn't pasted relative to the card in the column, where it would
  // be stretched again.
  engine.setSelection([])
  engine.pasteKiwi(copied)
  // Reads below the pasted card, which is selected after the paste, so the centred layer is the
  // only box.
  expect(boxes(engine, engine.getSelection().refs[0])).toEqual(['90,0 20×20'])
})

// At 55 wide the layer's centre is at 20 + 7.5 = 27.5, the middle of the card. At 235 the middle
// is 117.5, so x has to be 110.
test('a centred layer in a card whose width follows a variable stays centred when the file is reopened', () => {
  const engine = frameOf(
    { type: 'FRAME', stackMode: 'VERTICAL', ...hug, ...size(55, 100) },
    { type: 'FRAME', ...size(55, 50) },
    { type: 'FRAME', ...size(55, 50) },
  )
  const middle = { ...size(15, 20), ...at(20, 0), horizontalConstraint: 'CENTER' } as const
  engine.applyChanges({ nodeChanges: [layer('2:1', '1:2', '!', middle)] } as never, 'user')
  bindWidth(engine, '1:2', 235)
  engine.setProps(['1:2'], { stackChildAlignSelf: 'STRETCH' })
  // The second card gets a variable too, so the column is 235 wide because of it, while the first
  // card is stretched to that width.
  bindWidth(engine, '1:3', 235)
  engine.setProps(['1:2'], { opacity: 0.5 })
  const reopened = testEngine()
  reopened.loadKiwi(engine.encodeDocumentKiwi()!)
  for (const each of [engine, reopened]) expect(boxes(each)[2]).toBe('110,0 15×20')
})

// The row is turned by 40°, so a position on the page differs from one in the row, and the copy
// has to leave without disturbing the two cards.
test('cards still fill a rotated row after a copy of one was dragged out of it', () => {
  const [cos, sin] = [Math.cos((40 * Math.PI) / 180), Math.sin((40 * Math.PI) / 180)]
  const turn = { m00: cos, m01: -sin, m02: 0, m10: sin, m11: cos, m12: 0 }
  const card: Fields = { type: 'FRAME', stackChildPrimaryGrow: 1, ...size(100, 50) }
  const engine = frameOf(row({ ...size(200, 50), transform: turn }), card, card)
  const point = (x: number) => ({ x, y: 0, page: { x, y: 0 }, alt: true, ctrl: true }) as PointerInput
  const moving = new MoveLayers(engine.it, point(0), ['1:2'])
  // A short move starts the drag, and a far one takes the copy out of the row.
  for (const x of [5, 4000]) moving.move(point(x))
  moving.finish()
  engine.it.steps.commit()
  engine.setProps(['1:1'], size(300, 50))
  // Exactly two children must be left below the row, each with half of the new width.
  expect(boxes(engine, '1:1')).toEqual(['0,0 150×50', '150,0 150×50'])
})

// The card's width is bound to 100, yet the group has to reach the 300 that were asked for instead
// of being pulled back by the variable.
test('a group gets the typed width although the width of a card in it follows a variable', () => {
  const engine = frameOf({ type: 'FRAME', resizeToFit: true, ...size(200, 50) }, size(100, 50), {
    type: 'FRAME',
    ...at(100, 0),
    ...size(100, 50),
  })
  bindWidth(engine, '1:3', 100)
  engine.runCommand('RESIZE_GROUPS', { refs: ['1:1'], width: 300 })
  expect(boxes(engine)[0]).toBe('0,0 300×50')
})

// At 150 the typed width equals the one that the card has from its column, so the write changes no
// number and must still win over the variable's 200. At 100 it is the width from before the
// binding.
test.each([150, 100])(
  'a card that filled its column gets the typed width %i, not that of its variable',
  (x) => {
    const engine = frameOf(
      { ...row({ stackMode: 'VERTICAL' }), ...size(150, 50) },
      { type: 'FRAME', ...size(100, 50) },
    )
    bindWidth(engine, '1:2', 200)
    engine.setProps(['1:2'], { stackChildAlignSelf: 'STRETCH' })
    expect(boxes(engine)[1]).toBe('0,0 150×50')
    // Both fields are in one write: as soon as the card stops filling its column, the width of the
    // variable would apply if the typed one weren't there.
    engine.setProps(['1:2'], { stackChildAlignSelf: 'AUTO', ...size(x, 50) })
    expect(boxes(engine)[1]).toBe(`0,0 ${x}×50`)
  },
)

/**
 * Every call creates a collection and a variable of its own, so two layers bound with the same
 * value still follow different variables. The layer must already exist in the engine.
 */
function bindWidth(engine: TestEngine, ref: string, value: number) {
  const [collection] = engine.runCommand('CREATE_VARIABLE_COLLECTION', { name: 'Sizes' }).created
  const made = engine.runCommand('CREATE_VARIABLE', { collection, type: 'FLOAT', name: 'Width', value })
  engine.command('BIND_VARIABLE', { refs: [ref], target: 'WIDTH', variable: made.created[0] })
}
