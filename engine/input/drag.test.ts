/*
 * Drags layers through a real engine and checks where they end up: in which parent, in which
 * order, at which size, and what is then selected. A test builds a small document from `layer`
 * records, plays a path of pointer places with `simulateDrag`, and reads the result back from the
 * engine. Two tests send the pointer events one by one instead, because something has to happen
 * between press and release. Pointer places and page positions use the same numbers here, so a
 * path that is 20 longer in x moves a layer by 20. Layers in a parent are placed relative to it,
 * so their offsets must be added up to find where to press.
 */
import { expect, test } from 'vitest'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import { type EngineToolName, PointerType } from '../engine.ts'
import { layer } from '../fixture.ts'
import { createEngineWithInput, type Place, simulateDrag } from './fixture.ts'

/**
 * The position goes into the last column of the matrix and counts from the parent's corner. A box
 * at (10, 10) in a parent at (100, 100) therefore lies at (110, 110) on the page.
 */
const box = (x: number, y: number, width: number, height: number): EngineNodeChange => ({
  size: { x: width, y: height },
  transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y },
})

const fillPaints = [{ type: 'SOLID', color: { r: 0, g: 0, b: 0, a: 1 } } as const]

test('in wrapped rows, a card is dropped into the line under the pointer, however high the other lines are', () => {
  // These cards become 1:2 to 1:6. In a row 210 wide they wrap as 100 + 100, then 200, then 100 +
  // 100, so the lines are 100, 40 and 100 high.
  const sizes = [
    [100, 100],
    [100, 20],
    [200, 40],
    [100, 100],
    [100, 20],
  ] as const
  // Lines and gaps take 100 + 20 + 40 + 20 + 100 = 280, and the bottom padding of 120 fills the
  // height of 400 exactly. Centring puts the low card 1:6 at y = 220 to 240, inside a line that
  // spans 180 to 280.
  const wrapped = {
    type: 'FRAME',
    stackMode: 'HORIZONTAL',
    stackWrap: 'WRAP',
    stackPrimarySizing: 'FIXED',
    stackCounterSizing: 'FIXED',
    stackCounterAlignItems: 'CENTER',
    stackCounterSpacing: 20,
    stackPaddingBottom: 120,
    ...box(0, 0, 210, 400),
  }
  /** Returns the order of the cards after a drag. The lines begin at y = 0, 120 and 180. */
  const after = (from: Place, to: Place) => {
    // Built anew for each drag, since a drop changes the order that the next case would start
    // from.
    const engine = createEngineWithInput(
      layer('1:1', '0:1', '!', wrapped),
      ...sizes.map(([x, y], i) =>
        layer(`1:${i + 2}`, '1:1', '!"#$%'[i]!, { ...box(0, 0, x, y), fillPaints }),
      ),
      layer('1:7', '0:1', '"', { ...box(400, 0, 50, 50), fillPaints }),
    )
    simulateDrag(engine, [from, to])
    // Cutting off "1:" leaves one digit per card, so an order reads as a string such as "234567".
    return engine
      .readNode('1:1', { childIds: true })!
      .childIds!.map((id) => id.slice(2))
      .join('')
  }
  // A point on card 1:7, which begins outside the row.
  const outside = [410, 10] as const
  // The first drop, at (120, 190), is above card 1:6 itself but within its line, and left of its
  // middle at x = 150, so 7 lands between 5 and 6. The drop at y = 165 is in the gap between 160
  // and 180 and counts for the line above it: 7 goes before 4. At y = 345, below all lines, 7
  // comes last although x is only 10. The last two drags move a card of the row itself, so no 7
  // appears.
  expect([
    after(outside, [120, 190]),
    after(outside, [190, 270]),
    after(outside, [10, 50]),
    // into the gap below the second line, and into the free space below the last one
    after(outside, [10, 165]),
    after(outside, [10, 345]),
    // a card that is hardly moved stays, even if its line would be much lower or disappear without it
    after([50, 90], [52, 96]),
    after([100, 140], [150, 145]),
  ]).toEqual(['234576', '234567', '723456', '237456', '234567', '23456', '23456'])
})

test('a layer too large for an icon or button is dropped onto the card, but a photo into the icon, which crops it', () => {
  const photo = { fillPaints: [{ type: 'IMAGE' } as const] }
  // The middle of the icon: 100 + 10 + 10 = 120 is its edge, plus half of 24.
  const icon: Place = [132, 132]
  // The middle of the button, which covers x from 120 to 240 and y from 200 to 240.
  const button: Place = [180, 220]
  /** Returns the name of the layer into which the dragged layer was dropped. */
  const home = (to: Place, fields: EngineNodeChange) => {
    const engine = createEngineWithInput(
      layer('1:1', '0:1', '!', { type: 'FRAME', name: 'screen', fillPaints, ...box(100, 100, 400, 600) }),
      layer('1:2', '1:1', '!', { type: 'FRAME', name: 'card', fillPaints, ...box(10, 10, 300, 200) }),
      layer('1:3', '1:2', '!', { type: 'FRAME', name: 'icon', fillPaints, ...box(10, 10, 24, 24) }),
      layer('1:4', '1:2', '"', { type: 'FRAME', name: 'button', fillPaints, ...box(10, 90, 120, 40) }),
      layer('1:5', '1:1', '"', {
        type: 'FRAME',
        name: 'column',
        stackMode: 'VERTICAL',
        stackPrimarySizing: 'FIXED',
        fillPaints,
        ...box(10, 300, 200, 30),
      }),
      layer('1:9', '0:1', '"', { fillPaints, ...fields }),
    )
    const { x, y } = fields.size!
    // The drag starts at the layer's middle, which requires that the fields passed in place it at
    // (600, 50). For the line, whose height is 0, this point is exactly on its stroke.
    simulateDrag(engine, [[600 + x! / 2, 50 + y! / 2], to])
    return engine.readNode(engine.readNode('1:9')!.parentIndex!.guid)!.name
  }
  // Low enough for the button, with 39 against 40, but too wide, with 190 against 120. This shows
  // that one side that doesn't fit is enough.
  const headline = { type: 'TEXT', textAutoResize: 'NONE', ...box(600, 50, 190, 39) } as const
  // The square of 100 fails by its height and the line by its length of 180, while the text of 60
  // × 17 fits the button. The last case shows that the size limit doesn't keep layers out of the
  // column: it is only 30 high, yet takes a layer 100 high.
  expect([
    home(icon, headline),
    home(button, headline),
    home(button, box(600, 50, 100, 100)),
    home(button, { type: 'LINE', ...box(600, 50, 180, 0), strokePaints: fillPaints, strokeWeight: 9 }),
    home(button, { ...headline, ...box(600, 50, 60, 17) }),
    home(icon, box(600, 50, 16, 16)),
    home(icon, { ...box(600, 50, 100, 100), ...photo }),
    home([200, 420], box(600, 50, 180, 100)),
  ]).toEqual(['card', 'card', 'card', 'card', 'button', 'icon', 'icon', 'column'])
})

test('several texts that were far apart can be dropped into a row if it has room for each of them', () => {
  const word = { type: 'TEXT', textAutoResize: 'NONE', fillPaints } as const
  // The row is 120 wide and already full. The two texts are 70 wide each, but together they span
  // 570 from the first to the last, so measuring their common box would wrongly keep them out.
  const engine = createEngineWithInput(
    layer('1:1', '0:1', '!', { type: 'FRAME', fillPaints, ...box(0, 300, 400, 400) }),
    layer('1:2', '1:1', '!', { type: 'FRAME', stackMode: 'HORIZONTAL', fillPaints, ...box(10, 10, 120, 20) }),
    layer('1:3', '1:2', '!', { ...word, ...box(0, 0, 120, 20) }),
    layer('1:4', '0:1', '"', { ...word, ...box(0, 0, 70, 20) }),
    layer('1:5', '0:1', '#', { ...word, ...box(500, 200, 70, 20) }),
  )
  engine.setSelection(['1:4', '1:5'])
  simulateDrag(engine, [
    [35, 10],
    [60, 320],
  ])
  // Sorted, because the test is about the parent and not about the order in the row.
  expect(engine.readNode('1:2', { childIds: true })!.childIds!.toSorted()).toEqual(['1:3', '1:4', '1:5'])
})

test('an empty row that hugs its content accepts dropped and drawn layers, and keeps its size while layers pass over it', () => {
  const after = (way: readonly Place[], fields: EngineNodeChange, tool: EngineToolName = 'MOVE') => {
    const engine = createEngineWithInput(
      layer('1:1', '0:1', '!', { type: 'FRAME', fillPaints, ...box(0, 300, 400, 400) }),
      layer('1:2', '1:1', '!', { type: 'FRAME', fillPaints, ...box(50, 50, 200, 100), ...fields }),
      layer('1:3', '0:1', '"', { fillPaints, ...box(0, 0, 40, 40) }),
    )
    engine.setTool(tool)
    // With the move tool, the way has to begin on layer 1:3, whose middle is (20, 20). A drawing
    // tool starts at the first place of the way itself.
    simulateDrag(engine, tool === 'MOVE' ? [[20, 20], ...way] : way)
    // The dragged or newly drawn layer is the selected one afterwards, so the same lookup serves
    // both.
    return [engine.readNode(engine.it.selection[0]!)!.parentIndex!.guid, engine.readNode('1:2')!.size!.x]
  }
  // Both points are in the row, which covers x from 50 to 250 and y from 350 to 450 on the page.
  // Drawn from one to the other, a shape is 20 wide.
  const inside: readonly Place[] = [
    [100, 400],
    [120, 410],
  ]
  const row = { stackMode: 'HORIZONTAL', stackHorizontalPadding: 10 } as const
  const grid = { stackMode: 'GRID', stackCounterSizing: 'RESIZE_TO_FIT' } as const
  // The row now hugs the layer: 40 plus a padding of 10 on both sides is 60.
  expect(after(inside, row)).toEqual(['1:2', 60])
  expect(after(inside, grid)[0]).toBe('1:2')
  // The way leaves the row at its end but stays in the frame around it. The row must still have
  // its 200, not the width it would have hugged on the way.
  expect(after([...inside, [350, 650]], row)).toEqual(['1:1', 200])
  // The drawn rectangle of 20 plus twice the padding of 10.
  expect(after(inside, row, 'RECTANGLE')).toEqual(['1:2', 40])
  expect(after(inside, grid, 'FRAME')[0]).toBe('1:2')
})

test('a shape that is moved within its group stays in the group, even over an empty row that hugs its content', () => {
  // The group 1:2 isn't a child of the row, but lies in front of it. So the pointer is over both
  // at once.
  const engine = createEngineWithInput(
    layer('1:1', '0:1', '!', { type: 'FRAME', stackMode: 'HORIZONTAL', fillPaints, ...box(0, 0, 400, 300) }),
    layer('1:2', '0:1', '"', { type: 'FRAME', resizeToFit: true, ...box(50, 50, 200, 200) }),
    layer('1:3', '1:2', '!', { fillPaints, ...box(0, 0, 50, 50) }),
    layer('1:4', '1:2', '"', { fillPaints, ...box(150, 150, 50, 50) }),
    layer('1:5', '0:1', '#', { fillPaints, ...box(500, 0, 50, 50) }),
  )
  engine.setSelection(['1:3'])
  simulateDrag(engine, [
    [75, 75],
    [95, 95],
  ])
  expect(engine.readNode('1:3')!.parentIndex!.guid).toBe('1:2')
  // Had the row taken the shape even for a moment and hugged it, it would no longer be 400 wide.
  expect(engine.readNode('1:1')!.size!.x).toBe(400)
  // the same when another layer is dragged along that only passes over the row
  engine.setSelection(['1:3', '1:5'])
  // The first drag moved the shape by 20, so its middle is now at (95, 95). The way ends at y =
  // 500, below the row's bottom edge at 300.
  simulateDrag(engine, [
    [95, 95],
    [150, 150],
    [95, 500],
  ])
  expect(engine.readNode('1:1')!.size!.x).toBe(400)
})

test('cards that share a row keep their widths when they are dragged out together', () => {
  const row = { type: 'FRAME', stackMode: 'HORIZONTAL', stackPrimarySizing: 'FIXED', fillPaints } as const
  // Both cards grow, which divides the width of 400 into 200 each. The way out crosses a second
  // row of 600, where the same sharing would make them 300 wide.
  const engine = createEngineWithInput(
    layer('1:1', '0:1', '!', { ...row, ...box(0, 0, 400, 50) }),
    layer('1:2', '1:1', '!', { fillPaints, stackChildPrimaryGrow: 1, ...box(0, 0, 200, 50) }),
    layer('1:3', '1:1', '"', { fillPaints, stackChildPrimaryGrow: 1, ...box(200, 0, 200, 50) }),
    layer('1:4', '0:1', '"', { ...row, ...box(0, 200, 600, 100) }),
  )
  engine.setSelection(['1:2', '1:3'])
  simulateDrag(engine, [
    [100, 25],
    [110, 225],
    [110, 500],
  ])
  expect(['1:2', '1:3'].map((ref) => engine.readNode(ref)!.size!.x)).toEqual([200, 200])
})

test('a card that filled its row keeps its width in a wrapped row', () => {
  const row = { type: 'FRAME', stackMode: 'HORIZONTAL', stackPrimarySizing: 'FIXED' }
  const engine = createEngineWithInput(
    layer('1:1', '0:1', '!', { ...row, ...box(0, 0, 250, 50) }),
    layer('1:2', '1:1', '!', { fillPaints, stackChildPrimaryGrow: 1, ...box(0, 0, 250, 50) }),
    layer('1:3', '0:1', '"', { ...row, fillPaints, stackWrap: 'WRAP', ...box(0, 100, 300, 200) }),
    layer('1:4', '1:3', '!', { fillPaints, ...box(0, 0, 290, 50) }),
  )
  // The drop point is over the right end of the card that is already there, so the new one comes
  // second. As 290 + 250 exceeds 300, it wraps to a second line at x = 0, y = 50. Its width must
  // stay 250 rather than fill the line.
  simulateDrag(engine, [
    [100, 25],
    [280, 130],
  ])
  expect(engine.readNode('1:2')).toMatchObject({
    parentIndex: { guid: '1:3' },
    size: { x: 250 },
    transform: { m02: 0, m12: 50 },
  })
})

test('with Mod, a drag on a frame’s empty background selects nested layers, and a click the visible one', () => {
  // On the page, the group 1:3 covers 150 to 350 in both directions, with small shapes in two
  // opposite corners. Shape 1:2, from 200 to 260, is behind it and shows through the empty middle.
  const engine = createEngineWithInput(
    layer('1:1', '0:1', '!', { type: 'FRAME', fillPaints, ...box(100, 100, 500, 500) }),
    layer('1:2', '1:1', '!', { fillPaints, ...box(100, 100, 60, 60) }),
    layer('1:3', '1:1', '"', { type: 'GROUP', ...box(50, 50, 200, 200) }),
    layer('1:4', '1:3', '!', { fillPaints, ...box(0, 0, 20, 20) }),
    layer('1:5', '1:3', '"', { fillPaints, ...box(180, 180, 20, 20) }),
  )
  const selected = (way: readonly Place[], primary = true) => {
    engine.setSelection([])
    simulateDrag(engine, way, { primary })
    return engine.getSelection().refs
  }
  // Starts on the frame's background, outside the group, and encloses the group's first shape,
  // which covers 150 to 170.
  const around = [
    [120, 120],
    [180, 180],
  ] as const
  expect([selected(around), selected(around, false)]).toEqual([['1:4'], ['1:3']])
  // Neither drag may have moved the frame, although both began on it.
  expect(engine.undoState().canUndo).toBe(false)
  // through the gap in the group, then next to its shape, then next to the group
  const clicks: Place[] = [
    [220, 220],
    [280, 220],
    [500, 500],
  ]
  expect(clicks.map((at) => selected([at]))).toEqual([['1:2'], ['1:3'], ['1:1']])
  // Without Mod, the click at the same place goes to the group in front, even where it is empty.
  expect(selected([[220, 220]], false)).toEqual(['1:3'])
})

test('a selected mask can be dragged although its photo hides it, until something else is clicked', () => {
  const engine = createEngineWithInput(
    layer('1:1', '0:1', '!', { type: 'GROUP', ...box(100, 100, 200, 200) }),
    layer('1:2', '1:1', '!', { fillPaints, mask: true, ...box(50, 50, 100, 100) }),
    layer('1:3', '1:1', '"', { fillPaints, ...box(0, 0, 200, 200) }),
  )
  const way = [
    [200, 200],
    [220, 210],
  ] as const
  // Drags along the same way each time and returns where the mask and the photo then are. The undo
  // puts them back, so that the next call starts from 150 and 100 again.
  const moved = () => {
    simulateDrag(engine, way)
    const at = ['1:2', '1:3'].map((ref) => engine.pageBox([ref])!.x)
    engine.undo()
    return at
  }
  engine.setSelection(['1:2'])
  // The selected mask has moved by 20, and the photo in front of it has stayed.
  expect(moved()).toEqual([170, 100])
  // A way with a single place is a click. It selects the photo, so the next drag moves that one
  // and leaves the mask at 150.
  simulateDrag(engine, [[200, 200]])
  expect(engine.getSelection().refs).toEqual(['1:3'])
  expect(moved()).toEqual([150, 120])
})

test('a selected layer can be dragged although its copy covers it, even with a rounding error between them', () => {
  // The copy's left edge is a billionth to the right of the original's, so an exact comparison of
  // the two boxes would find that it doesn't cover the original completely.
  const engine = createEngineWithInput(
    layer('1:1', '0:1', '!', { fillPaints, ...box(100, 100, 200, 200) }),
    layer('1:2', '0:1', '"', { fillPaints, ...box(100 + 1e-9, 100, 200, 200) }),
  )
  engine.setSelection(['1:1'])
  simulateDrag(engine, [
    [200, 200],
    [220, 210],
  ])
  expect(engine.getSelection().refs).toEqual(['1:1'])
})

test('a layer with constraints to both sides keeps its size when it is dragged out of a column that then shrinks', () => {
  const engine = createEngineWithInput(
    layer('1:1', '0:1', '!', {
      type: 'FRAME',
      stackMode: 'VERTICAL',
      stackCounterSizing: 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE',
      fillPaints,
      ...box(0, 0, 300, 400),
    }),
    layer('1:2', '1:1', '!', { type: 'FRAME', resizeToFit: true, ...box(0, 0, 300, 200) }),
    layer('1:3', '1:2', '!', { fillPaints, ...box(0, 0, 300, 100) }),
    layer('1:4', '1:2', '"', { fillPaints, horizontalConstraint: 'STRETCH', ...box(50, 150, 200, 50) }),
    layer('1:5', '1:2', '#', { fillPaints, ...box(0, 110, 20, 20) }),
  )
  // Both layers leave the group, and the small square 1:5 remains as its only content.
  engine.setSelection(['1:3', '1:4'])
  simulateDrag(engine, [
    [150, 50],
    [250, 50],
    // the column has grown with the dragged layer, which is still over it on the way out
    [330, 50],
    [700, 50],
  ])
  // Group and column have shrunk to the 20 of the remaining square. A layer stretched between both
  // sides would have shrunk with them, had its size not been kept.
  expect(engine.readNode('1:1')!.size!.x).toBe(20)
  expect(engine.readNode('1:4')!.size).toEqual({ x: 200, y: 50 })
})

// The layer's corner is at (200, 200). A press right there takes the resize handle. The point
// (209, 209) is about 12.7 away from it, beyond the handle's reach of 6 but within the turning
// ring, which ends at 16.
test.each<[string, Place]>([
  ['resizing', [200, 200]],
  ['rotating', [209, 209]],
])('%s doesn’t begin if a colleague deletes the layer between the press and the drag', (_, [x, y]) => {
  const engine = createEngineWithInput(layer('1:1', '0:1', '!', box(100, 100, 100, 100)))
  engine.setSelection(['1:1'])
  const pointer = (type: PointerType, dx: number) => engine.pointer(type, x + dx, y, 0, 1, 1, 0, 1, 0, 0)
  pointer(PointerType.DOWN, 0)
  // The selection's box was there at the press, but its layer is gone before the first move.
  engine.applyChanges({ nodeChanges: [{ guid: '1:1', phase: 'REMOVED' }] } as never, 'remote')
  pointer(PointerType.MOVE, 20)
  pointer(PointerType.UP, 20)
  // No editing step may have been opened for a layer that no longer exists.
  expect(engine.it.steps.open).toBe(null)
})

test('an error during a drag reverts the drag, and the file can be edited again', () => {
  const engine = createEngineWithInput(layer('1:1', '0:1', '!', { ...box(100, 100, 100, 100), fillPaints }))
  engine.setSelection(['1:1'])
  // The checks below need every move to take effect within its own call: the position is read
  // right after one, and the error has to come out of the next.
  engine.setCoalesceMoves(false)
  const pointer = (type: PointerType, x: number) => engine.pointer(type, x, 150, 0, 1, 0, 0, 1, 0, 0)
  pointer(PointerType.DOWN, 150)
  pointer(PointerType.MOVE, 170)
  expect(engine.pageBox(['1:1'])).toMatchObject({ x: 120 })
  // Replaces a method of the write that the drag has open, so that the next move fails in the
  // middle of its work.
  engine.it.steps.write!.setVisibleFields = () => {
    throw new Error('an unexpected layer')
  }
  expect(() => pointer(PointerType.MOVE, 190)).toThrow('an unexpected layer')
  // The release still arrives after the error and must not bring the drag back.
  pointer(PointerType.UP, 190)
  // Back at the start, not at the 120 that the first move had already reached.
  expect(engine.pageBox(['1:1'])).toMatchObject({ x: 100 })
  engine.setProps(['1:1'], { opacity: 0.5 })
  expect(engine.readNode('1:1')).toMatchObject({ opacity: 0.5 })
})

test('a group is removed when its last layer is dragged out, and undo restores both', () => {
  const engine = createEngineWithInput(
    layer('1:1', '0:1', '!', { type: 'FRAME', resizeToFit: true, ...box(50, 50, 100, 100) }),
    layer('1:2', '1:1', '!', { fillPaints, ...box(0, 0, 100, 100) }),
  )
  const parent = () => engine.readNode('1:2')!.parentIndex!.guid
  engine.setSelection(['1:2'])
  simulateDrag(engine, [
    [75, 75],
    [95, 95],
    [500, 500],
  ])
  // The frame with `resizeToFit` acts as a group here: once empty, it is gone, and its former
  // layer belongs to the page.
  expect([parent(), engine.readNode('1:1')]).toEqual(['0:1', null])
  // A single undo has to bring back the group as well as the layer's place in it, since both
  // changed in one drag.
  engine.undo()
  expect([parent(), engine.pageBox(['1:2'])]).toMatchObject(['1:1', { x: 50, y: 50 }])
})
