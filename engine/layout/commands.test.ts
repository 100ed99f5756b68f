/*
 * Builds small documents in memory, runs layout commands and edits on them, and compares where the
 * layers end up. Each test makes engines of its own, describes its layers with type, position and
 * size, and reads the result back through the public calls. Tests of dropping, resizing and
 * painting go below those calls to the internal nodes, some after bringing the derived state up to
 * date themselves. Sizes stored in a document may differ from what layout computes, so expected
 * values are those after layout.
 */
import { beforeAll, expect, test } from 'vitest'
import {
  createGridLayoutFields,
  setTrackCount,
  setTrackSizing,
} from '../../src/shared/geometry/grid-tracks.ts'
import { rotation } from '../../src/shared/geometry/matrix.ts'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import type { PointerInput } from '../core-interfaces.ts'
import { E_INVALID, PointerType } from '../engine.ts'
import { documentOf, layer, type TestEngine, testEngine } from '../fixture.ts'
import { DrawLayer } from '../input/gestures/draw.ts'
import { startTextInNode } from '../text/fixture.ts'
import { workCounts } from '../work-counts.ts'
import { fieldsForResize, findDropSlot } from './edit-in-layout.ts'
import { trackLabelBoxes, trackLabels } from './grid-track-labels.ts'
import { childrenInPaintOrder } from './paint-order.ts'

// Some tests depend on the measured size of characters, so text has to be ready before the first
// of them runs.
beforeAll(startTextInNode)

type Fields = Partial<EngineNodeChange>
/**
 * The position is relative to the parent and goes into the last column of the matrix, m02 and m12.
 * The other entries are those of an unrotated, unscaled layer.
 */
const box = (x: number, y: number, width: number, height: number): Fields => ({
  size: { x: width, y: height },
  transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y },
})
/**
 * Gives one string "x y width height" per layer, so that a failing comparison is easy to read.
 * Values are rounded, which hides differences below half a pixel, and a missing field reads as 0,
 * just like a real 0.
 */
const places = (engine: TestEngine, ...refs: string[]) =>
  engine
    .readNodes(refs)
    .map(({ transform: t, size: s }) => [t?.m02, t?.m12, s?.x, s?.y].map((n) => Math.round(n ?? 0)).join(' '))

// The layer 1:2 covers the whole frame, and 1:3 comes before 1:4 among the children although it is
// further down. The command therefore has to recognize a background and go by positions instead of
// the order of the children.
test('adding auto layout to layers that are arranged as a column moves none of them', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', ...box(0, 0, 200, 130) }),
      layer('1:2', '1:1', '!', box(0, 0, 200, 130)),
      layer('1:3', '1:1', '"', box(20, 70, 160, 40)),
      layer('1:4', '1:1', '#', box(20, 20, 160, 40)),
    ),
  )
  const all = ['1:1', '1:2', '1:3', '1:4']
  const before = places(engine, ...all)
  expect(engine.runCommand('ADD_AUTO_LAYOUT', { refs: ['1:1'] })).toMatchObject({
    status: 0,
    created: ['1:1'],
  })
  expect(places(engine, ...all)).toEqual(before)
  // The numbers follow from the two smaller layers: the gap is 70 - (20 + 40) = 10, the left
  // padding is 20, and below the lower layer 130 - (70 + 40) = 20 remain.
  expect(engine.readNode('1:1')).toMatchObject({
    stackMode: 'VERTICAL',
    stackSpacing: 10,
    stackHorizontalPadding: 20,
    stackPaddingBottom: 20,
  })
  // As a member of the column, the background would push the other layers down. It leaves the flow
  // instead, and its constraint ties its width to that of the frame.
  expect(engine.readNode('1:2')).toMatchObject({
    stackPositioning: 'ABSOLUTE',
    horizontalConstraint: 'STRETCH',
  })
  // With 100 more width, the background grows to 300, and the stretched layer to 300 - 2 * 20 =
  // 260. Both keep their left edge.
  engine.setProps(['1:1'], { size: { x: 300, y: 130 } })
  expect(places(engine, '1:2', '1:4')).toEqual(['0 0 300 130', '20 20 260 40'])
})

test('auto layout for loose layers adds a frame around them, and can be removed without moving them', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', box(100, 50, 40, 40)),
      layer('1:2', '0:1', '"', box(150, 60, 60, 20)),
    ),
  )
  const { created } = engine.runCommand('ADD_AUTO_LAYOUT', { refs: ['1:1', '1:2'] })
  // The layers span 100 to 210 horizontally and 50 to 90 vertically, which is 110 × 40. Padding of
  // 10 on each side makes this 130 × 60 at 90, 40. The positions of the layers are now relative to
  // the new frame.
  expect(places(engine, created[0], '1:1', '1:2')).toEqual(['90 40 130 60', '10 10 40 40', '60 20 60 20'])
  // Both layers have their vertical middle at 70, hence the centered alignment. The gap is 150 -
  // (100 + 40) = 10.
  expect(engine.readNode(created[0])).toMatchObject({ stackCounterAlignItems: 'CENTER', stackSpacing: 10 })
  engine.runCommand('REMOVE_AUTO_LAYOUT', { refs: created })
  expect(engine.readNode(created[0])?.stackMode).toBeUndefined()
  // The frame itself stays when its auto layout is removed, so the positions are still relative to
  // it.
  expect(places(engine, '1:1', '1:2')).toEqual(['10 10 40 40', '60 20 60 20'])
})

// The first layer ends at x = 140. A second one at 130 gives the gap 130 - 140 = -10, which keeps
// the overlap. At 100 it hides the first one completely, and a gap of -40 would keep it that way,
// so the layers get a gap of 10 instead.
test.each([
  ['are moved next to each other if one covers the other completely', 100, 10],
  ['still overlap if they did so partly', 130, -10],
])('with auto layout, overlapping layers %s', (_what, x, stackSpacing) => {
  const engine = testEngine(
    documentOf(layer('1:1', '0:1', '!', box(100, 50, 40, 40)), layer('1:2', '0:1', '"', box(x, 50, 40, 40))),
  )
  const [frame] = engine.runCommand('ADD_AUTO_LAYOUT', { refs: ['1:1', '1:2'] }).created
  expect(engine.readNode(frame!)).toMatchObject({ stackMode: 'HORIZONTAL', stackSpacing })
})

test('layers on a card’s background keep their positions, and the background grows with the card', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', box(100, 50, 300, 80)),
      layer('1:2', '0:1', '"', box(115, 70, 40, 40)),
      layer('1:3', '0:1', '#', box(170, 80, 100, 20)),
    ),
  )
  const [card] = engine.runCommand('ADD_AUTO_LAYOUT', { refs: ['1:1', '1:2', '1:3'] }).created
  const look = () => places(engine, card!, '1:1', '1:2', '1:3')
  // The largest layer contains the other two, so the frame takes over its bounds exactly, without
  // adding padding around it. The other layers are offset by that layer's position, as in 115 -
  // 100 = 15.
  expect(look()).toEqual(['100 50 300 80', '0 0 300 80', '15 20 40 40', '70 30 100 20'])
  engine.setProps([card!], { size: { x: 400, y: 80 } })
  expect(look().slice(1)).toEqual(['0 0 400 80', '15 20 40 40', '70 30 100 20'])
})

test('rows with thin separator lines between them get no gap', () => {
  // One separator has a height of 0, so it and the row after it both start at y = 81. Every layer
  // begins exactly where the one before it ends: 0 + 40 = 40, 40 + 1 = 41, 41 + 40 = 81 and 81 + 0
  // = 81.
  const heights = [40, 1, 40, 0, 40]
  const engine = testEngine(
    documentOf(
      ...heights.map((height, i) =>
        layer(`1:${i + 1}`, '0:1', '!"#$%'[i]!, box(0, [0, 40, 41, 81, 81][i]!, 200, height)),
      ),
    ),
  )
  const [frame] = engine.runCommand('ADD_AUTO_LAYOUT', { refs: heights.map((_, i) => `1:${i + 1}`) }).created
  expect(engine.readNode(frame!)).toMatchObject({ stackMode: 'VERTICAL', stackSpacing: 0 })
})

test('auto layout turns a label into a button with padding, but moves no rows that already are in a column', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', {
        type: 'FRAME',
        stackMode: 'VERTICAL',
        stackSpacing: 8,
        ...box(0, 0, 100, 200),
      }),
      layer('1:2', '1:1', '!', box(0, 0, 100, 20)),
      layer('1:3', '1:1', '"', box(0, 28, 100, 20)),
      layer('1:4', '1:1', '#', box(0, 56, 100, 20)),
      layer('1:5', '0:1', '"', box(300, 50, 80, 20)),
    ),
  )
  const [button] = engine.runCommand('ADD_AUTO_LAYOUT', { refs: ['1:5'] }).created
  // The label gets 10 of padding on each side, so the button is 20 wider and higher, and the text
  // stays where it was on the page.
  expect(places(engine, button, '1:5')).toEqual(['290 40 100 40', '10 10 80 20'])
  // A single child has no gap to derive the spacing from, yet a value is set, which takes effect
  // once there is a second child.
  expect(engine.readNode(button)?.stackSpacing).toBe(10)
  // These rows already are in a column, so the frame around them gets no padding. Its height is 20
  // + 8 + 20 = 48, and with the outer gap of 8 the third row stays at 56. Padding would have moved
  // it.
  const [rows] = engine.runCommand('ADD_AUTO_LAYOUT', { refs: ['1:2', '1:3'] }).created
  expect(places(engine, rows, '1:3', '1:4')).toEqual(['0 0 100 48', '0 28 100 20', '0 56 100 20'])
})

test('a screen keeps its size with auto layout, and its texts still fit their characters', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', ...box(0, 0, 400, 600) }),
      layer('1:2', '1:1', '!', box(20, 20, 170, 80)),
      layer('1:3', '1:1', '"', box(210, 20, 170, 80)),
      layer('1:4', '1:1', '#', box(20, 120, 170, 80)),
      layer('1:5', '0:1', '"', { type: 'FRAME', ...box(500, 0, 400, 600) }),
      ...['!', '"'].map((position, i) =>
        layer(`1:${6 + i}`, '1:5', position, {
          ...box(20, 20 + i * 30, 300, 20),
          type: 'TEXT',
          textData: { characters: 'Total' },
          textAutoResize: i ? 'HEIGHT' : 'WIDTH_AND_HEIGHT',
        }),
      ),
    ),
  )
  // The given direction overrides the arrangement of the layers, two of which are side by side.
  // The second one moves below the first, to 20 + 80 + 20 = 120.
  engine.runCommand('ADD_AUTO_LAYOUT', { refs: ['1:1'], direction: 'VERTICAL' })
  expect(places(engine, '1:1', '1:3')).toEqual(['0 0 400 600', '20 120 170 80'])
  engine.runCommand('ADD_AUTO_LAYOUT', { refs: ['1:5'] })
  expect(engine.readNode('1:5')!.size).toEqual({ x: 400, y: 600 })
  expect(engine.readNode('1:6')).toMatchObject({ textAutoResize: 'WIDTH_AND_HEIGHT' })
  // The first text gets its width from its characters, and stretching would replace that width.
  // The second one has a width of its own and only adapts its height, so it can be stretched.
  expect(['1:6', '1:7'].map((ref) => engine.readNode(ref)!.stackChildAlignSelf)).toEqual([
    undefined,
    'STRETCH',
  ])
})

test('a phone screen with auto layout keeps its width when a headline gets longer, but a button grows with its label', () => {
  // The fields of the text come after the given ones and so win over them. With this resizing
  // mode, both sides of the text follow its characters, and the given size is only the one before
  // the edit.
  const text = (characters: string, fields: Fields): Fields => ({
    ...fields,
    type: 'TEXT',
    fontSize: 16,
    textData: { characters },
    textAutoResize: 'WIDTH_AND_HEIGHT',
  })
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', ...box(0, 0, 393, 852) }),
      layer('1:2', '1:1', '!', box(16, 60, 361, 200)),
      layer('1:3', '1:1', '"', text('Coffee', box(16, 280, 60, 20))),
      layer('1:4', '0:1', '"', { type: 'FRAME', ...box(500, 0, 92, 40) }),
      layer('1:5', '1:4', '!', text('Coffee', box(16, 10, 60, 20))),
    ),
  )
  const headline = 'Coffee that somebody roasted this very morning, just round the corner from you'
  // The two frames differ in how they relate to their content. The screen has much free space
  // below its layers, while the button surrounds its label with 16 at the sides and 10 above and
  // below.
  for (const frame of ['1:1', '1:4']) engine.runCommand('ADD_AUTO_LAYOUT', { refs: [frame] })
  engine.setProps(['1:3', '1:5'], { textData: { characters: headline } })
  expect(engine.readNode('1:1')!.size).toEqual({ x: 393, y: 852 })
  // the free space at the end of the screen didn't become padding, so layers can be aligned in it
  engine.setProps(['1:1'], { stackPrimaryAlignItems: 'MAX' })
  // The layer moves down from 60 to 552. The 300 from there to the end of the screen hold its own
  // height of 200, the gap, the headline and the bottom padding.
  expect(places(engine, '1:2')).toEqual(['16 552 361 200'])
  // The button was 16 + 60 + 16 = 92 wide, so a width above 200 shows that it follows its label.
  expect(engine.readNode('1:4')!.size!.x).toBeGreaterThan(200)
})

test.each([
  ['one wide list', [[70, 740, 1268, 202]]],
  ['three cards', [0, 1, 2].map((i) => [70 + i * 430, 740, 400, 300])],
])('a page of sections becomes a column although some contain layers side by side: %s', (_, last) => {
  // The first four layers form two bands with two layers each: one from 24 to 64, the other from
  // 187 to 672. The last section starts at 740. Layers whose vertical ranges overlap are next to
  // each other, but the bands as a whole are stacked.
  const things = [[80, 30, 69, 26], [890, 24, 349, 40], [60, 200, 726, 49], [858, 187, 485, 485], ...last]
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', ...box(0, 0, 1440, 1500) }),
      ...things.map(([x, y, width, height], i) =>
        layer(`1:${2 + i}`, '1:1', String.fromCharCode(33 + i), box(x!, y!, width!, height!)),
      ),
    ),
  )
  engine.runCommand('ADD_AUTO_LAYOUT', { refs: ['1:1'] })
  const page = engine.readNode('1:1')!
  expect(page).toMatchObject({
    stackMode: 'VERTICAL',
    stackCounterAlignItems: 'MIN',
    size: { x: 1440, y: 1500 },
  })
  // The bands are 123 and 68 apart, so no single gap matches both. The test only requires that
  // there is one.
  expect(page.stackSpacing).toBeGreaterThan(0)
})

// The gaps are 120 - 93 = 27 and 170 - 146 = 24, but auto layout has just one value for both. The
// layers are 24 + 26 + 40 = 90 high together, so gaps and vertical padding must still add up to
// 220 for the card to remain 310 high.
test('a card with slightly different gaps keeps its height, and still fits its content', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', ...box(0, 0, 400, 310) }),
      layer('1:2', '1:1', '!', box(58, 69, 24, 24)),
      layer('1:3', '1:1', '"', box(30, 120, 133, 26)),
      layer('1:4', '1:1', '#', box(30, 170, 340, 40)),
    ),
  )
  engine.runCommand('ADD_AUTO_LAYOUT', { refs: ['1:1'] })
  expect(places(engine, '1:1')).toEqual(['0 0 400 310'])
  expect(engine.readNode('1:1')?.stackPrimarySizing).toBe('RESIZE_TO_FIT_WITH_IMPLICIT_SIZE')
})

test('suggesting auto layout finds the rows of a list in a frame', () => {
  // Each row is an icon and a label, 64 - (16 + 40) = 8 apart. The character codes grow with the
  // number of the layer, which keeps the siblings in ascending order.
  const row = (id: number, y: number) => [
    layer(`1:${id}`, '1:1', String.fromCharCode(33 + id), box(16, y, 40, 40)),
    layer(`1:${id + 1}`, '1:1', String.fromCharCode(34 + id), box(64, y + 10, 100, 20)),
  ]
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', ...box(0, 0, 180, 172) }),
      ...row(2, 16),
      ...row(4, 66),
      ...row(6, 116),
    ),
  )
  engine.runCommand('SUGGEST_AUTO_LAYOUT', { refs: ['1:1'] })
  const frame = engine.readNode('1:1', { childIds: true })
  expect(frame).toMatchObject({ stackMode: 'VERTICAL', stackSpacing: 10 })
  // The six loose layers are now in three row frames. These are 40 high and start 50 apart, hence
  // the gap of 10 in the column.
  expect(frame?.childIds).toHaveLength(3)
  expect(engine.readNode(frame?.childIds?.[0] ?? '')).toMatchObject({
    stackMode: 'HORIZONTAL',
    stackSpacing: 8,
  })
})

test('a layer dropped between two children is inserted between them', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', {
        type: 'FRAME',
        stackMode: 'VERTICAL',
        stackSpacing: 10,
        ...box(0, 0, 100, 100),
      }),
      layer('1:2', '1:1', '!', box(0, 0, 100, 20)),
      layer('1:3', '1:1', '"', box(0, 0, 100, 20)),
      layer('1:4', '1:1', '#', box(0, 0, 100, 20)),
    ),
  )
  const node = (ref: string) => engine.it.doc.node(ref)!
  // The document stores all children at y = 0. Only after this update are they at 0, 30 and 60,
  // where the drop slots are searched.
  engine.it.updateDerivedState()
  // The point is in the upper half of the second child, which reaches from 30 to 50, so the slot
  // is before that child. The line is drawn in the middle of the gap from 20 to 30.
  expect(findDropSlot(node('1:1'), { x: 50, y: 35 }, [])).toEqual({
    index: 1,
    line: { x1: 0, y1: 25, x2: 100, y2: 25 },
  })
  // The index counts only the children that aren't being moved. Two remain without 1:2, so the end
  // of the column is 2 and not 3.
  expect(findDropSlot(node('1:1'), { x: 50, y: 95 }, [node('1:2')])?.index).toBe(2)
  // The page has no auto layout, so there is no slot in it.
  expect(findDropSlot(node('0:1'), { x: 0, y: 0 }, [])).toBeNull()
  // Only the height was changed by the user, so just the sizing along the column becomes fixed.
  // Otherwise the column would return to the height of its content.
  expect(fieldsForResize(node('1:1'), { x: 50, y: 300 }, { x: false, y: true })).toEqual({
    size: { x: 50, y: 300 },
    stackPrimarySizing: 'FIXED',
  })
})

test('in a row with one line, only the horizontal position determines where a layer is dropped', () => {
  const row = { type: 'FRAME', stackMode: 'HORIZONTAL', stackSpacing: 10, ...box(0, 0, 200, 100) }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...row, stackCounterAlignItems: 'CENTER' }),
      layer('1:2', '1:1', '!', box(0, 0, 40, 20)),
      layer('1:3', '1:1', '"', box(0, 0, 40, 80)),
    ),
  )
  engine.it.updateDerivedState()
  const at = (x: number, y: number) => findDropSlot(engine.it.doc.node('1:1')!, { x, y }, [])!.index
  // The children reach from 0 to 40 and from 50 to 90. The point at 45, 95 is below both of them,
  // but its x is in the gap, so the index is 1. The points at 150 give the end of the row at
  // either height.
  expect([at(150, 5), at(150, 95), at(45, 95), at(5, 5)]).toEqual([2, 2, 1, 0])
})

test('a double click on one of several selected grid columns edits the size of all of them', () => {
  const tracks = setTrackCount({}, 'columns', 3, 1).frame as EngineNodeChange
  const rows = setTrackCount(tracks, 'rows', 1, 1).frame
  const grid = { type: 'FRAME', stackMode: 'GRID', ...tracks, ...rows, ...box(100, 100, 300, 100) }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...grid, stackPrimarySizing: 'FIXED', stackCounterSizing: 'FIXED' }),
    ),
  )
  engine.setSelection(['1:1'])
  // Simulates a press on the label of a column and the release that follows. The press starts a
  // mode, which receives the release, so the order matters. The last track event tells what is
  // selected afterwards.
  const click = (column: number, more: Partial<PointerInput> = {}) => {
    const pill = trackLabelBoxes(engine.it, engine.it.doc.node('1:1')!, 'COLUMNS')[column]!
    const at = { x: pill.x + 20, y: pill.y + 5, clicks: 1, ...more }
    trackLabels.press!(at as PointerInput, engine.it)
    engine.it.mode!.handlePointer!({ ...at, type: PointerType.UP } as PointerInput)
    return engine.events().findLast(({ type }) => type === 'GRID_TRACKS')
  }
  for (const column of [0, 1, 2]) click(column, { shift: true })
  // A plain click on a column that is already selected reduces the selection to that column.
  expect(click(1)).toMatchObject({ tracks: [1] })
  // The first click of a double click has already reduced the selection to one column. The second
  // must therefore bring back the three that were selected before.
  expect(click(1, { clicks: 2 })).toMatchObject({ tracks: [0, 1, 2], edit: true })
})

test('cards fill a grid row by row, and a card dropped on another one takes its cell', () => {
  // The cards are up to 4 off an exact grid, so sorting by y alone would be wrong in general:
  // cards with slightly different y still belong to the same row.
  const cards = [box(120, 4, 100, 100), box(0, 120, 100, 100), box(2, 0, 100, 100), box(122, 122, 100, 100)]
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', ...box(0, 0, 222, 222) }),
      ...cards.map((place, i) => layer(`1:${i + 2}`, '1:1', '!"#$'[i]!, place)),
    ),
  )
  const order = () => engine.readNode('1:1', { childIds: true })?.childIds
  engine.runCommand('ADD_AUTO_LAYOUT', { refs: ['1:1'], direction: 'VERTICAL' })
  expect(order()).toEqual(['1:4', '1:2', '1:3', '1:5'])
  // The first row ends at 4 + 100 = 104, where its lowest card ends, and the second starts at 120,
  // which leaves 16.
  expect(engine.readNode('1:1')?.stackSpacing).toBe(16)
  engine.setProps(['1:1'], createGridLayoutFields(engine.readNode('1:1')!, 1))
  const node = (ref: string) => engine.it.doc.node(ref)!
  const at = (x: number, y: number, ...moving: string[]) =>
    findDropSlot(node('1:1'), { x, y }, moving.map(node))?.index
  // the positions are over the dragged card's own cell, the next cell and the last one; a new layer is inserted before
  // the card in that cell
  expect([at(50, 50, '1:4'), at(160, 50, '1:4'), at(160, 160, '1:4'), at(160, 160)]).toEqual([0, 1, 3, 3])
  // The index is again one without the moving card. Dropped on the third cell, the last card gets
  // index 2 and pushes 1:3 to the end, whereas a card that moves forward ends up after the one it
  // was dropped on.
  expect([at(50, 50, '1:5'), at(50, 160, '1:5')]).toEqual([0, 2])
})

test('a layer that is drawn or pasted over a row is inserted at that position', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', stackMode: 'HORIZONTAL', stackSpacing: 50 }),
      ...['1:2', '1:3', '1:4'].map((guid, i) => layer(guid, '1:1', '!"#'[i]!)),
    ),
  )
  const order = () => engine.readNode('1:1', { childIds: true })!.childIds!
  const point = (x: number, y: number) => ({ x, y, page: { x, y } }) as PointerInput
  // Runs the drawing gesture directly instead of sending pointer events. The step has to be
  // committed here, so that the undo below takes back the whole drawing.
  const draw = (tool: 'RECTANGLE' | 'FRAME', from: PointerInput, to: PointerInput) => {
    const drawing = new DrawLayer(engine.it, from, tool)
    drawing.move(to)
    drawing.finish()
    engine.it.steps.commit()
    return engine.getSelection().refs[0]!
  }
  // The children are 100 wide with gaps of 50, so this rectangle lies entirely in the first gap,
  // from 100 to 150.
  const drawn = draw('RECTANGLE', point(105, 10), point(145, 50))
  expect(order()).toEqual(['1:2', drawn, '1:3', '1:4'])
  engine.undo()
  engine.setSelection(['1:3'])
  const copied = engine.encodeSelectionKiwi()!
  engine.setSelection(['1:1'])
  engine.pasteKiwi(copied, { inPlace: true })
  expect(order().indexOf(engine.getSelection().refs[0]!)).toBeGreaterThan(0)
  expect(order().at(-1)).toBe('1:4')
  engine.undo()
  // drawing a frame around the second layer moves that layer into the frame
  const frame = draw('FRAME', point(149, 0), point(251, 101))
  // The frame was drawn 1 outside the second layer, which spans 150 to 250. It takes that layer's
  // place in the row, and the layer is no longer a direct child.
  expect(order()).toEqual(['1:2', frame, '1:4'])
})

test('pasting in place inserts the copy right after its original in a row, even if that is rotated', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', stackMode: 'HORIZONTAL' }),
      ...['1:2', '1:3', '1:4'].map((guid, i) => layer(guid, '1:1', '!"#'[i]!, { size: { x: 40, y: 10 } })),
    ),
  )
  for (let degrees = 0; degrees < 90; degrees += 10) {
    engine.setProps(['1:3'], { transform: rotation((degrees * Math.PI) / 180) })
    engine.setSelection(['1:3'])
    engine.pasteKiwi(engine.encodeSelectionKiwi()!, { inPlace: true })
    const [copy] = engine.getSelection().refs
    expect(engine.readNode('1:1', { childIds: true })!.childIds).toEqual(['1:2', '1:3', copy, '1:4'])
    // Removes the copy again, as the next angle expects only the three original children. The
    // angle is set as a whole in each pass and doesn't add up.
    engine.undo()
  }
})

test('resizing a grid child that fills its cells changes how many cells it covers', () => {
  const columns = setTrackCount({}, 'columns', 3, 1).frame as EngineNodeChange
  const flexible = setTrackSizing(columns, 'columns', [0, 1, 2], { type: 'FLEX', value: 1 })
  const grid = { ...flexible, ...setTrackCount(columns, 'rows', 1, 1).frame, gridReflowEnabled: true }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', {
        type: 'FRAME',
        stackMode: 'GRID',
        stackPrimarySizing: 'FIXED',
        ...grid,
        ...box(0, 0, 300, 50),
      }),
      layer('1:2', '1:1', '!', { stackChildPrimaryGrow: 1, ...box(0, 0, 10, 50) }),
    ),
  )
  // Three flexible columns share the width of 300, so the child fills 100, whatever width is
  // stored for it.
  expect(places(engine, '1:2')).toEqual(['0 0 100 50'])
  const child = engine.it.doc.node('1:2')!
  // A width of 190 is closest to two columns of 100 each, so the resize becomes a span rather than
  // a fixed width.
  expect(fieldsForResize(child, { x: 190, y: 50 }, { x: true, y: false })).toMatchObject({
    gridColumnSpan: 2,
  })
  engine.setProps(['1:2'], { gridColumnSpan: 2 })
  expect(places(engine, '1:2')).toEqual(['0 0 200 50'])
})

test('arrow keys swap a grid child with the one in the next cell', () => {
  const columns = setTrackCount({}, 'columns', 2, 1).frame as EngineNodeChange
  const grid = { ...columns, ...setTrackCount(columns, 'rows', 2, 1).frame }
  const [left, right] = grid.gridColumns!.entries!.map(({ id }) => id)
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', stackMode: 'GRID', ...grid }),
      layer('1:2', '1:1', '!', { gridColumnAnchor: left }),
      layer('1:3', '1:1', '"', { gridColumnAnchor: right }),
    ),
  )
  const step = (dx: number, dy: number) => engine.command('NUDGE', { refs: ['1:2'], dx, dy })
  step(10, 0)
  expect(places(engine, '1:2', '1:3')).toEqual(['100 0 100 100', '0 0 100 100'])
  // The child is already in the last column, so this step has no effect. The next one moves it
  // down into an empty cell, and the other child stays.
  step(10, 0)
  step(0, 10)
  expect(places(engine, '1:2', '1:3')).toEqual(['100 100 100 100', '0 0 100 100'])
})

test('auto layout can paint its first child on top, which doesn’t affect absolutely positioned children', () => {
  const overlap = {
    type: 'FRAME',
    stackMode: 'HORIZONTAL',
    stackSpacing: -50,
    stackPrimarySizing: 'FIXED',
  } as const
  const fillPaints = [{ type: 'SOLID' as const, color: { r: 0, g: 0, b: 0, a: 1 } }]
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...overlap, ...box(0, 0, 200, 100) }),
      layer('1:2', '1:1', '!', { fillPaints, ...box(0, 0, 100, 100) }),
      layer('1:3', '1:1', '"', { fillPaints, ...box(0, 0, 100, 100) }),
      layer('1:4', '1:1', '#', { fillPaints, stackPositioning: 'ABSOLUTE', ...box(140, 0, 60, 100) }),
    ),
  )
  // The second child starts at 100 - 50 = 50, so the point at 75 hits both. The topmost layer
  // comes first in the result.
  expect(engine.hitTest(75, 50)).toEqual(['1:3', '1:2', '1:1'])
  engine.setProps(['1:1'], { stackReverseZIndex: true })
  expect(engine.hitTest(75, 50)).toEqual(['1:2', '1:3', '1:1'])
  // Here the second child, which ends at 150, overlaps the absolute one, which starts at 140. The
  // absolute one is still on top although the order of the others is reversed.
  expect(engine.hitTest(145, 50)).toEqual(['1:4', '1:3', '1:1'])
  expect(places(engine, '1:2', '1:3')).toEqual(['0 0 100 100', '50 0 100 100'])
})

test('a list item that fills its list keeps its width when the list loses its auto layout or is ungrouped', () => {
  const list = {
    type: 'FRAME',
    stackMode: 'VERTICAL',
    stackPrimarySizing: 'FIXED',
    ...box(0, 0, 300, 90),
  } as const
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', list),
      layer('1:2', '1:1', '!', { type: 'FRAME', stackChildAlignSelf: 'STRETCH', ...box(0, 0, 300, 60) }),
      layer('1:3', '1:2', '!', box(10, 10, 180, 40)),
      layer('1:4', '1:2', '"', box(200, 10, 90, 40)),
    ),
  )
  engine.runCommand('ADD_AUTO_LAYOUT', { refs: ['1:2'] })
  // The item is now 400 wide because its list stretches it, not because of a width it was given.
  // Once the list no longer does so, that width has to be kept in the item itself.
  engine.setProps(['1:1'], { size: { x: 400, y: 90 } })
  for (const name of ['REMOVE_AUTO_LAYOUT', 'UNGROUP'] as const) {
    engine.runCommand(name, { refs: ['1:1'] })
    expect(places(engine, '1:2'), name).toEqual(['0 0 400 60'])
    engine.undo()
  }
})

const avatars = [0, 30, 60].map((x, i) => layer(`1:${i + 2}`, '1:1', '!"#'[i]!, box(x, 0, 40, 40)))
/** Returns the children of a layer in paint order, back to front, with their x positions. */
const painted = ({ it }: TestEngine, ref: string) =>
  childrenInPaintOrder(it.doc.node(ref)!, it.doc.node(ref)!.nodes).map(
    (node) => `${node.key} ${node.laid.transform.m02}`,
  )

test('overlapping avatars keep their paint order when auto layout is removed and added', () => {
  const row = { type: 'FRAME', stackMode: 'HORIZONTAL', stackSpacing: -10, stackReverseZIndex: true } as const
  const engine = testEngine(documentOf(layer('1:1', '0:1', '!', row), ...avatars))
  const before = ['1:4 60', '1:3 30', '1:2 0']
  expect(painted(engine, '1:1')).toEqual(before)
  // There is no undo between the two commands, so the second starts from the result of the first.
  // Without auto layout, nothing reverses the painting, so the children themselves have to be in
  // the reverse order. Adding auto layout must then find the negative gap and the reversed
  // painting again.
  for (const name of ['REMOVE_AUTO_LAYOUT', 'ADD_AUTO_LAYOUT'] as const) {
    engine.runCommand(name, { refs: ['1:1'] })
    expect(painted(engine, '1:1'), name).toEqual(before)
  }
  expect(engine.readNode('1:1')).toMatchObject({ stackSpacing: -10, stackReverseZIndex: true })
  engine.runCommand('CONVERT_TO_SECTION', { refs: ['1:1'] })
  expect(painted(engine, '1:1')).toEqual(before)
  engine.undo()
  engine.runCommand('UNGROUP', { refs: ['1:1'] })
  // The former children are now painted as children of the page, still with the first avatar on
  // top.
  expect(painted(engine, '0:1')).toEqual(before)
})

test('a masked group gets a frame with auto layout around it, and an instance keeps the auto layout of its component', () => {
  const group = { type: 'FRAME', resizeToFit: true, ...box(0, 0, 100, 100) }
  const row = { type: 'SYMBOL', stackMode: 'HORIZONTAL' }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', group),
      layer('1:2', '1:1', '!', { mask: true, ...box(20, 20, 40, 40) }),
      layer('1:3', '1:1', '"', box(0, 0, 100, 100)),
      layer('1:4', '0:1', '"', row),
      layer('1:5', '0:1', '#', { type: 'INSTANCE', symbolData: { symbolID: '1:4' } }),
    ),
  )
  const masked = engine.readNodes(['1:1'], { subtree: true })
  const [frame] = engine.runCommand('ADD_AUTO_LAYOUT', { refs: ['1:1'] }).created
  expect(engine.readNode(frame!, { childIds: true })).toMatchObject({
    stackMode: 'HORIZONTAL',
    childIds: ['1:1'],
  })
  // The group itself is left out of the comparison, as it has a new parent. The mask and the
  // masked layer must be exactly as before, which they wouldn't be if the group had been turned
  // into a row.
  expect(engine.readNodes(['1:2', '1:3'])).toEqual(masked.slice(1))
  engine.setSelection(['1:5'])
  // The instance has its auto layout only through its component, so the command isn't available
  // for it, and running it anyway is refused.
  expect(engine.commandState('REMOVE_AUTO_LAYOUT')).toBe(0)
  expect(engine.command('REMOVE_AUTO_LAYOUT', { refs: ['1:5'] })).toBe(E_INVALID)
})

test('cards from a wrapping row keep their lines and their order in an auto layout of their own', () => {
  // Two lines of three cards, which exactly fill a row of 3 * 100 + 2 * 10 = 320.
  const cards = (parent: string) =>
    Array.from({ length: 6 }, (_, i) =>
      layer(`1:${i + 2}`, parent, '!"#$%&'[i]!, box((i % 3) * 110, i < 3 ? 0 : 110, 100, 100)),
    )
  const refs = cards('').map(({ guid }) => String(guid))
  const row = {
    type: 'FRAME',
    stackMode: 'HORIZONTAL',
    stackWrap: 'WRAP',
    stackSpacing: 10,
    ...box(0, 0, 320, 210),
  }
  const wrapping = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...row, stackPrimarySizing: 'FIXED', stackCounterSpacing: 10 }),
      ...cards('1:1'),
    ),
  )
  const before = places(wrapping, ...refs)
  const [inner] = wrapping.runCommand('ADD_AUTO_LAYOUT', { refs }).created
  expect(wrapping.readNode(inner!, { childIds: true })!.childIds).toEqual(refs)
  // Positions are relative to the parent, and that is now the inner frame. They can only be equal
  // if this frame breaks its lines after the third card too.
  expect(places(wrapping, ...refs)).toEqual(before)
  const free = testEngine(documentOf(...cards('0:1')))
  const [frame] = free.runCommand('ADD_AUTO_LAYOUT', { refs }).created
  expect(free.readNode(frame!, { childIds: true })!.childIds).toEqual(refs)
})

test('a row whose strokes take up space is laid out again when a stroke is added or removed', () => {
  const row = { type: 'FRAME', stackMode: 'HORIZONTAL', bordersTakeSpace: true } as const
  const black = { type: 'SOLID', color: { r: 0, g: 0, b: 0, a: 1 } } as const
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', row),
      layer('1:2', '1:1', '!', { strokeWeight: 10, strokeAlign: 'OUTSIDE' }),
      layer('1:3', '0:1', '"', { styleType: 'FILL', fillPaints: [black] }),
    ),
  )
  // Changes any layer, be it a child or a style, and returns the width of the row that results
  // from it.
  const wide = (ref: string, fields: Fields) => {
    engine.setProps([ref], fields)
    return engine.readNode('1:1')!.size!.x
  }
  // An outside stroke of 10 adds 10 at both ends, so 100 becomes 120. The weight alone takes up no
  // space as long as there is no paint.
  expect([wide('1:2', { strokePaints: [black] }), wide('1:2', { strokePaints: [] })]).toEqual([120, 100])
  // a stroke from a style takes up space too
  const style = { guid: '1:3' }
  expect(wide('1:2', { styleIdForStrokeFill: style })).toBe(120)
  // This edit touches only the style and neither the row nor its child, but the row must be laid
  // out again. An invisible paint counts as no stroke.
  expect(wide('1:3', { fillPaints: [{ ...black, visible: false }] })).toBe(100)
})

test('deleting a layer from each of many rows lays out each row only a few times', () => {
  const rows = Array.from({ length: 60 }, (_, i) => i + 10)
  const engine = testEngine(
    documentOf(
      ...rows.flatMap((i) => [
        // the stored size differs from the size that layout computes
        layer(`1:${i}`, '0:1', String.fromCharCode(i + 33), {
          type: 'FRAME',
          stackMode: 'HORIZONTAL',
          ...box(0, i * 20, 5, 5),
        }),
        layer(`2:${i}`, `1:${i}`, '!', box(0, 0, 10, 10)),
        layer(`3:${i}`, `1:${i}`, '"', box(0, 0, 10, 10)),
      ]),
    ),
  )
  engine.it.updateDerivedState()
  // The count starts after the first update, so the layouts needed for loading aren't included.
  const before = workCounts.layouts
  engine.runCommand('DELETE', { refs: rows.map((i) => `3:${i}`) })
  // The limit grows with the number of rows: 5 * 60 = 300. Laying out all rows again after each
  // deletion would take 60 * 60 = 3600.
  expect(workCounts.layouts - before).toBeLessThan(5 * rows.length)
  // The row now fits the one remaining child with a width of 10, while its height is still the
  // stored 5.
  expect(places(engine, '1:10')).toEqual(['0 200 10 5'])
})
