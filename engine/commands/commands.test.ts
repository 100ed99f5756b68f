/*
 * Drives a headless engine built from small hand-written documents and checks what its commands
 * and pointer gestures leave behind. Most tests build a document with `layer` and `documentOf`,
 * pass it to `testEngine`, run a command or drag, and compare page boxes, child order, selection
 * or camera with worked-out numbers. Gestures such as `MoveLayers` are constructed directly, so a
 * test has to commit or cancel the step itself before it looks at undo or starts the next drag.
 * State carries over within a test, so the order of its calls matters.
 */
import { expect, test } from 'vitest'
import { diffTables, NodeTable } from '../../src/shared/document/index.ts'
import { rotation } from '../../src/shared/geometry/matrix.ts'
import { decodeMessage, encodeMessage } from '../../src/shared/schema/index.ts'
import type { PointerInput } from '../core-interfaces.ts'
import { type CommandName, E_INVALID, E_READONLY, OK } from '../engine.ts'
import { documentOf, layer, page, random, type TestEngine, testEngine } from '../fixture.ts'
import { CameraAnimation, endViewResize } from '../input/camera.ts'
import { DrawLayer } from '../input/gestures/draw.ts'
import { MoveLayers } from '../input/gestures/move.ts'
import { ResizeLayers } from '../input/gestures/resize.ts'
import { layerForClick, pickTopmostLayer } from '../input/pick-layers.ts'
import { type ResizeHandle, selectionBox } from '../input/selection-box.ts'

/**
 * Returns the placement as a field to spread into a layer. `x` and `y` are relative to the parent,
 * not to the page, and `angle` is in radians; without it the matrix is a pure translation.
 */
const at = (x: number, y: number, angle = 0) => {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  return { transform: { m00: cos, m01: -sin, m02: x, m10: sin, m11: cos, m12: y } }
}

/**
 * The expected numbers of many tests follow from these positions. Offsets add up through the
 * parents: 1:2 sits at (10, 20) inside 1:1 at (100, 100), so its page box starts at (110, 120).
 * Layers without a size are 100 by 100. The third argument is the order key among siblings, where
 * '!' sorts before '"' and '#'. The rotation of 1:6 gives it a page box with fractional edges.
 */
const scene = () =>
  documentOf(
    page('0:9', 'Page 2', '"'),
    layer('1:1', '0:1', '!', { type: 'FRAME', size: { x: 400, y: 300 }, ...at(100, 100) }),
    layer('1:2', '1:1', '!', at(10, 20)),
    layer('1:3', '1:1', '"', at(150, 30)),
    layer('1:4', '1:1', '#', { size: { x: 50, y: 50 }, ...at(320, 90) }),
    layer('1:5', '0:1', '"', at(600, 120)),
    layer('1:6', '0:1', '#', { size: { x: 60, y: 40 }, ...at(760, 400, 0.5) }),
    layer('1:7', '0:1', '$', { type: 'SECTION', size: { x: 300, y: 300 }, ...at(0, 800) }),
    layer('1:8', '1:7', '!', at(20, 20)),
  )

/**
 * Boxes are in page coordinates, so they can be compared across a change of parent. Rounding to
 * two decimals hides the floating-point noise that converting a rotated layer between parents
 * leaves behind. A ref without a box makes the destructuring throw instead of being skipped.
 */
const boxes = (engine: TestEngine, refs: readonly string[]) =>
  refs.map((ref) => {
    const { x, y, width, height } = engine.pageBox([ref])!
    return [x, y, width, height].map((value) => Math.round(value * 100) / 100)
  })

/**
 * Sends the document through encoding and decoding instead of reading the engine's live table, so
 * comparisons also cover whether a change reaches the saved form.
 */
const table = (engine: TestEngine) => NodeTable.fromMessage(decodeMessage(encodeMessage(engine.it.encode())))

test('wrapping and unwrapping layers keeps their positions and order', () => {
  const engine = testEngine(scene())
  // The layers come from two parents: 1:2 and 1:4 are inside the frame 1:1, while 1:6 lies on the
  // page and is rotated. Keeping their boxes therefore requires new local transforms, not just a
  // new parent.
  const refs = ['1:2', '1:4', '1:6']
  const before = boxes(engine, refs)
  engine.setSelection(refs)
  expect(engine.command('GROUP')).toBe(OK)
  const [group] = engine.getSelection().refs
  // A group is stored as a frame with `resizeToFit`, so that flag is what tells it apart from an
  // ordinary frame here.
  expect(engine.readNode(group!, { childIds: true })).toMatchObject({ resizeToFit: true, childIds: refs })
  expect(boxes(engine, refs)).toEqual(before)
  engine.command('UNGROUP')
  expect(engine.getSelection().refs).toEqual(refs)
  expect(boxes(engine, refs)).toEqual(before)
  // Both commands run on the same engine without an undo between them, so the section is wrapped
  // around layers that already sit in the new frame. `before` still applies, because wrapping must
  // not move anything on the page.
  for (const name of ['FRAME_SELECTION', 'WRAP_IN_SECTION'] as const) {
    engine.setSelection(['1:5', '1:6'])
    engine.command(name)
    expect(boxes(engine, refs), name).toEqual(before)
  }
})

test('layers keep their order when they are moved into another parent', () => {
  const engine = testEngine(scene())
  const before = boxes(engine, ['1:2', '1:6'])
  // The refs are passed back to front, yet the result follows their order in the document: 1:2,
  // 1:4, 1:6. Index 1 places them after the section's existing child 1:8, and the return value
  // counts the moved layers.
  expect(engine.moveNodes(['1:6', '1:4', '1:2'], '1:7', 1)).toBe(3)
  expect(engine.readNode('1:7', { childIds: true })?.childIds).toEqual(['1:8', '1:2', '1:4', '1:6'])
  expect(boxes(engine, ['1:2', '1:6'])).toEqual(before)
})

test('several layers can be moved forward together, even if siblings have equal order keys', () => {
  const orderOf = (keys: string) => {
    // One character of `keys` is one sibling, with ids starting at 1:2. '!!!!!' gives five
    // siblings the same key, so there is no room between neighbours unless the command assigns new
    // keys.
    const row = [...keys].map((key, i) => layer(`1:${i + 2}`, '1:1', key))
    const engine = testEngine(documentOf(layer('1:1', '0:1', '!', { type: 'FRAME' }), ...row))
    const order = () =>
      engine
        .readNode('1:1', { childIds: true })
        ?.childIds?.map((id) => id.slice(2))
        .join('')
    // Layers 2, 3 and 5 of 23456 are selected. Forward, the pair 2 and 3 passes 4 together and 5
    // passes 6, which gives 42365. Backward then has to restore 23456 exactly, including where the
    // keys were equal at first.
    engine.setSelection(['1:2', '1:3', '1:5'])
    engine.command('BRING_FORWARD')
    const forward = order()
    engine.command('SEND_BACKWARD')
    return [forward, order()]
  }
  for (const keys of ['!"#$%', '!!!!!', '!""#$']) expect(orderOf(keys), keys).toEqual(['42365', '23456'])
})

test('neighbouring layers stay next to each other, in order, when they are reordered', () => {
  const row = {
    type: 'FRAME',
    stackMode: 'HORIZONTAL',
    stackPrimarySizing: 'FIXED',
    size: { x: 500, y: 100 },
  }
  const named = ['a', 'b', 'c', 'd'].map((name, i) => layer(`1:${i + 2}`, '1:1', '#$%&'[i]!, { name }))
  // The refs name b before a, the reverse of their order in the row. Every expected order has a
  // directly before b, or leaves the row as it was, so the order of the argument must not leak
  // into the result.
  const refs = ['1:3', '1:2']
  // Holds just the fields this gesture needs, hence the cast. Screen and page positions get the
  // same numbers, so distances in the drag can be read directly as page units.
  const point = (x: number) => ({ x, y: 50, page: { x, y: 50 }, alt: false }) as PointerInput
  const drag = (engine: TestEngine) => {
    const moving = new MoveLayers(engine.it, point(50), refs)
    moving.move(point(480))
    moving.finish()
    engine.it.steps.commit()
  }
  // Index 1 in the 'list' case counts among the siblings that stay: c and d remain, so a and b
  // land between them as cabd. In a row, a nudge changes the order instead of the position: one
  // step right passes c, and a step left from the front changes nothing.
  const cases: [way: string, order: string, put: (engine: TestEngine) => unknown][] = [
    ['list', 'cabd', (engine) => engine.moveNodes(refs, '1:1', 1)],
    ['to front', 'cdab', (engine) => engine.command('BRING_TO_FRONT', { refs })],
    ['drag', 'cdab', drag],
    ['key', 'cabd', (engine) => engine.command('NUDGE', { refs, dx: 1, dy: 0 })],
    ['key at the end', 'abcd', (engine) => engine.command('NUDGE', { refs, dx: -1, dy: 0 })],
  ]
  for (const [way, order, put] of cases) {
    const engine = testEngine(documentOf(layer('1:1', '0:1', '!', row), ...named))
    put(engine)
    const { childIds } = engine.readNode('1:1', { childIds: true })!
    expect(childIds!.map((id) => engine.readNode(id)!.name).join(''), way).toBe(order)
  }
})

test('dragging a layer within its row keeps it there, and a row keeps its position when its last layer is dragged out', () => {
  const row = layer('1:1', '0:1', '!', { type: 'FRAME', stackMode: 'HORIZONTAL', size: { x: 200, y: 100 } })
  // The stored positions already match the layout, with the two layers side by side at 0 and 100
  // in a row 200 wide. Otherwise the first layout would count as a change and hide what the drag
  // did.
  const engine = testEngine(documentOf(row, layer('1:2', '1:1', '!'), layer('1:3', '1:1', '"', at(100, 0))))
  const point = (x: number, y = 50) => ({ x, y, page: { x, y }, alt: false }) as PointerInput
  // Collects the row's box during the drag and then three boxes after the commit, which is why
  // `still` starts with the same box twice.
  const drag = (ref: string, ...way: PointerInput[]) => {
    const moving = new MoveLayers(engine.it, point(150), [ref])
    for (const p of way) moving.move(p)
    // the row keeps its size and position while its layer is being dragged
    const during = boxes(engine, ['1:1'])
    moving.finish()
    engine.it.steps.commit()
    return [...during, ...boxes(engine, ['1:1', '1:2', '1:3'])]
  }
  const still = [
    [0, 0, 200, 100],
    [0, 0, 200, 100],
    [0, 0, 100, 100],
    [100, 0, 100, 100],
  ]
  expect(drag('1:3', point(170))).toEqual(still)
  // A drag that ends where the layout puts the layer anyway must not leave an undo step, even
  // though the gesture was finished and committed.
  expect(engine.undoState().canUndo).toBe(false)
  // The pointer goes far below the row and comes back before release. The layer has to return to
  // its old place, so leaving the row during a drag can't be final.
  expect(drag('1:3', point(150, 900), point(190))).toEqual(still)
  // Both layers leave the row one after the other. The row ends up 100 wide, the width of a single
  // layer: it shrinks after the first one leaves and then keeps that box when it is empty, instead
  // of collapsing or following the dragged layer.
  drag('1:2', point(150, 400))
  drag('1:3', point(150, 400))
  expect(boxes(engine, ['1:1'])).toEqual([[0, 0, 100, 100]])
})

test('Tidy up keeps bars aligned at their common baseline', () => {
  const heights = [40, 90, 60]
  // Tops are at 200 minus the height, so 40, 90 and 60 give 160, 110 and 140, and the bottoms all
  // meet at 200. The horizontal gaps are already equal at 13, which leaves vertical alignment as
  // the thing that could go wrong.
  const bars = heights.map((y, i) =>
    layer(`1:${i}`, '0:1', '!"#'[i]!, { size: { x: 20, y }, ...at(i * 33, 200 - y) }),
  )
  const engine = testEngine(documentOf(...bars))
  const refs = heights.map((_, i) => `1:${i}`)
  engine.runCommand('TIDY_UP', { refs })
  expect(boxes(engine, refs).map(([, y, , height]) => y! + height!)).toEqual([200, 200, 200])
})

test('a copy dragged out of a row keeps the visible width of a card that fills the row', () => {
  const size = { x: 400, y: 100 }
  const row = { type: 'FRAME', stackMode: 'HORIZONTAL', stackPrimarySizing: 'FIXED', size }
  const card = { type: 'FRAME', stackChildPrimaryGrow: 1, size }
  const engine = testEngine(documentOf(layer('1:1', '0:1', '!', row), layer('1:2', '1:1', '!', card)))
  const point = (y: number) => ({ x: 60, y, page: { x: 60, y }, alt: true }) as PointerInput
  const moving = new MoveLayers(engine.it, point(50), ['1:2'])
  // The first position is still inside the row, which ends at y 100, and the second is far
  // outside. The copy therefore passes through the row's layout before it leaves. It moves by 500
  // − 50 = 450, while the original keeps filling the row.
  for (const y of [60, 500]) moving.move(point(y))
  moving.finish()
  engine.it.steps.commit()
  const [copy] = engine.getSelection().refs
  expect(boxes(engine, [copy!, '1:2'])).toEqual([
    [0, 450, 400, 100],
    [0, 0, 400, 100],
  ])
})

test('dragging a card over its neighbour swaps them, and puts it inside only while Mod is held', () => {
  const row = { type: 'FRAME', stackMode: 'HORIZONTAL', size: { x: 300, y: 100 } }
  const card = (id: string, position: string, x: number) =>
    layer(id, '1:1', position, { type: 'FRAME', ...at(x, 0) })
  // `pressed` is the state of the key when the drag starts and `held` its state while moving. The
  // result lists the children of the row and those of the neighbour 1:3, which shows whether the
  // card was placed beside it or inside it.
  const drag = (held: boolean, pressed = false) => {
    const cards = [card('1:2', '!', 0), card('1:3', '"', 100), card('1:4', '#', 200)]
    const engine = testEngine(documentOf(layer('1:1', '0:1', '!', row), ...cards))
    const point = (x: number, primary: boolean) =>
      ({ x, y: 50, page: { x, y: 50 }, alt: false, primary }) as PointerInput
    const moving = new MoveLayers(engine.it, point(50, pressed), ['1:2'])
    // The pointer stops at 170, over 1:3, which spans 100 to 200, and beyond its middle at 150.
    // That makes it a swap without the key, and a drop into 1:3 with it.
    moving.move(point(170, held))
    moving.finish()
    engine.it.steps.commit()
    return ['1:1', '1:3'].map((ref) => engine.readNode(ref, { childIds: true })!.childIds)
  }
  const swapped = [['1:3', '1:2', '1:4'], []]
  expect(drag(false)).toEqual(swapped)
  expect(drag(true)).toEqual([['1:3', '1:4'], ['1:2']])
  // if Mod is held from the start, it selects the layer to drag and doesn't change the target
  expect(drag(true, true)).toEqual(swapped)
})

test('a group or boolean operation grows while a layer is dragged over its edge, until the pointer leaves it', () => {
  // Both kinds of parent take their bounds from their children, so they share the same
  // expectations.
  for (const group of [{ type: 'FRAME', resizeToFit: true }, { type: 'BOOLEAN_OPERATION' }]) {
    const both = { ...group, size: { x: 300, y: 100 } }
    const kids = [layer('1:2', '1:1', '!'), layer('1:3', '1:1', '"', at(200, 0))]
    const engine = testEngine(documentOf(layer('1:1', '0:1', '!', both), ...kids))
    const point = (x: number, y: number) => ({ x, y, page: { x, y }, alt: false }) as PointerInput
    const drag = (to: PointerInput) => {
      const moving = new MoveLayers(engine.it, point(50, 50), ['1:2'])
      moving.move(to)
      moving.finish()
      engine.it.steps.commit()
      return engine.readNode('1:2')!.parentIndex!.guid
    }
    // The pointer moves by (240, 40) and stays inside the parent's original 300 by 100 box. The
    // layer then covers 240 to 340 across and 40 to 140 down. Together with 1:3, at 200 to 300 and
    // 0 to 100, this gives the box [200, 0, 140, 140].
    expect(drag(point(290, 90))).toBe('1:1')
    expect(boxes(engine, ['1:1'])).toEqual([[200, 0, 140, 140]])
    // This drag starts from the result of the previous one. Its end point is well below the grown
    // parent, so the layer is handed over to the page.
    expect(drag(point(50, 450))).toBe('0:1')
  }
})

test('while a layer inside a card is selected, one click selects the next card and not the row around both', () => {
  // The order key is derived from `x`. Two frames may share an `x`, as 1:2 and 1:3 do, because
  // they have different parents and keys are compared among siblings.
  const frame = (id: string, parent: string, x: number, width: number) =>
    layer(id, parent, `#${x}`, { type: 'FRAME', size: { x: width, y: 100 }, ...at(x, 0) })
  const cards = [frame('1:3', '1:2', 0, 100), frame('1:4', '1:2', 100, 100)]
  const engine = testEngine(
    documentOf(
      frame('1:1', '0:1', 0, 400),
      frame('1:2', '1:1', 0, 300),
      ...cards,
      layer('1:5', '1:3', '!'),
      layer('1:6', '1:4', '!'),
    ),
  )
  // The point is over 1:6, the deepest layer of the second card, 1:4. Picking finds the topmost
  // layer there, and `layerForClick` turns that hit into the ancestor a click should select,
  // depending on the current selection.
  const click = () => layerForClick(engine.it, pickTopmostLayer(engine.it, { x: 150, y: 50 })!)?.id
  expect(click()).toBe('1:2')
  // 1:5 is inside the first card, so the selection has already gone down to the level of the
  // cards. A click on the neighbour should stay at that level and return 1:4 instead of climbing
  // back to 1:2.
  engine.setSelection(['1:5'])
  expect(click()).toBe('1:4')
})

test('a layer at the corner of its group moves exactly as far as requested, in every step', () => {
  // 1:2 sits exactly at the group's top left corner. Moving it left moves the group's own origin
  // too, so local positions inside the group have to be recalculated after each step, or the next
  // step would start from a wrong place.
  const group = { type: 'FRAME', resizeToFit: true, size: { x: 300, y: 300 }, ...at(100, 100) }
  const ways: [way: string, go: (engine: TestEngine) => unknown][] = [
    ['arrow keys', (engine) => engine.command('NUDGE', { refs: ['1:2'], dx: -10, dy: 0 })],
    [
      'the panel',
      (engine) => {
        // The transform is read again for every step, because refitting the group can change the
        // local position while the page position is right. Reusing the first transform would apply
        // an outdated offset.
        const { transform } = engine.readNode('1:2')!
        engine.setProps(['1:2'], { transform: { ...transform!, m02: transform!.m02 - 10 } })
      },
    ],
  ]
  for (const [way, go] of ways) {
    const engine = testEngine(
      documentOf(
        layer('1:1', '0:1', '!', group),
        layer('1:2', '1:1', '!'),
        layer('1:3', '1:1', '"', at(200, 200)),
      ),
    )
    // The transaction joins four steps of 10 into one undo step: 1:2 goes from 100 to 60, while
    // 1:3 must stay at 300 although its parent's origin moves.
    engine.txnBegin('Move')
    for (let i = 0; i < 4; i++) go(engine)
    engine.txnCommit()
    expect(boxes(engine, ['1:2', '1:3']), way).toEqual([
      [60, 100, 100, 100],
      [300, 300, 100, 100],
    ])
    // A fifth step outside the transaction becomes an undo step of its own. That is why two undos
    // are needed below: one from 50 back to 60, and one from 60 to 100.
    go(engine)
    expect(boxes(engine, ['1:2']), way).toEqual([[50, 100, 100, 100]])
    engine.undo()
    engine.undo()
    expect(boxes(engine, ['1:2', '1:3']), way).toEqual([
      [100, 100, 100, 100],
      [300, 300, 100, 100],
    ])
  }
})

test('undo restores a deleted layer that determined its group’s corner', () => {
  const group = { type: 'FRAME', resizeToFit: true, size: { x: 300, y: 300 }, ...at(100, 100) }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', group),
      layer('1:2', '1:1', '!'),
      layer('1:3', '1:1', '"', at(200, 200)),
    ),
  )
  const before = boxes(engine, ['1:1', '1:2', '1:3'])
  engine.command('DELETE', { refs: ['1:2'] })
  // Without 1:2 the group shrinks to 1:3, whose page position is 100 + 200 = 300. Undo therefore
  // has to restore the group's origin and the local position of 1:3 along with the deleted layer.
  expect(boxes(engine, ['1:1'])).toEqual([[300, 300, 100, 100]])
  engine.undo()
  expect(boxes(engine, ['1:1', '1:2', '1:3'])).toEqual(before)
  engine.redo()
  expect(boxes(engine, ['1:1', '1:3'])).toEqual([
    [300, 300, 100, 100],
    [300, 300, 100, 100],
  ])
})

test('a layer hidden by its component can be shown in an instance, and Delete removes only the selected guide', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SYMBOL' }),
      layer('1:2', '1:1', '!', { visible: false }),
      layer('1:3', '0:1', '"', { type: 'INSTANCE', symbolData: { symbolID: '1:1' } }),
    ),
  )
  // The layer inside the instance has an id of its own, which is read from the instance's
  // children. Toggling that id instead of 1:2 leaves the component itself alone.
  const [inside] = engine.readNode('1:3', { childIds: true })!.childIds!
  engine.command('TOGGLE_VISIBLE', { refs: [inside] })
  expect(engine.readNode(inside!)?.visible).toBe(true)
  const guides = ['5:7', '6:7'].map((guid) => ({ axis: 'X' as const, offset: 10, guid }))
  engine.setProps(['0:1'], { guides })
  engine.setSelection([])
  // A selected guide is kept outside the layer selection, which is emptied first so that Delete
  // has nothing else to act on. The two numbers are the parts of the guid '5:7'; the guide '6:7'
  // has the same axis and offset, so guides must be told apart by guid.
  engine.it.guide = { sessionID: 5, localID: 7 }
  engine.command('DELETE')
  expect(engine.readNode('0:1')?.guides).toEqual([guides[1]])
})

test('commands ignore layers whose parent was deleted by another user', () => {
  const engine = testEngine(scene(), 2)
  // The change removes 1:1 but doesn't mention its children, so 1:2 and 1:3 stay behind with a
  // parent that no longer exists.
  const gone = { guid: '1:1', phase: 'REMOVED' } as const
  engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 1, nodeChanges: [gone] }, 'peer')
  for (const name of ['ALIGN_TOP', 'DUPLICATE', 'COMBINE_AS_VARIANTS'] as const)
    expect(engine.command(name, { refs: ['1:2', '1:3'] }), name).toBe(E_INVALID)
  // With one orphaned and one valid ref the command still succeeds, but it leaves the orphan out.
  // Calls that name nothing but orphans are rejected as invalid.
  expect(engine.command('GROUP', { refs: ['1:2', '1:5'] })).toBe(OK)
  const [group] = engine.getSelection().refs
  expect(engine.readNode(group!, { childIds: true })?.childIds).toEqual(['1:5'])
})

test('a zoom step starts from the target of the last one, even if the view is still moving there', () => {
  const engine = testEngine(scene())
  // The animation has been started towards zoom 2 but hasn't advanced. One step doubles the
  // target, so the result is 4; a step based on the zoom currently shown would end elsewhere.
  engine.it.glide = new CameraAnimation(engine.it, { x: 0, y: 0, zoom: 2 })
  engine.command('ZOOM_IN')
  expect(engine.getCamera().zoom).toBe(4)
})

test('align, distribute and flip work with visible boxes', () => {
  // Boxes start at x 110 for 1:2, 250 for 1:3 and 420 for 1:4. A layer aligned alone uses its
  // parent: 500 − 50 = 450. Distributing spans 110 to 470, which minus 250 of widths leaves two
  // gaps of 55, so 1:3 goes to 110 + 100 + 55 = 265. Flipping mirrors within the same span, so 1:2
  // ends at 470 − 100 = 370 and 1:4 at 110.
  const cases: [CommandName, string[], Record<string, unknown>, number[][]][] = [
    [
      'ALIGN_LEFT',
      ['1:2', '1:3'],
      {},
      [
        [110, 120, 100, 100],
        [110, 130, 100, 100],
      ],
    ],
    ['ALIGN_RIGHT', ['1:4'], {}, [[450, 190, 50, 50]]],
    [
      'ALIGN_VERTICAL_CENTER',
      ['1:2', '1:4'],
      { toParent: true },
      [
        [110, 200, 100, 100],
        [420, 225, 50, 50],
      ],
    ],
    [
      'DISTRIBUTE_HORIZONTAL',
      ['1:2', '1:3', '1:4'],
      {},
      [
        [110, 120, 100, 100],
        [265, 130, 100, 100],
        [420, 190, 50, 50],
      ],
    ],
    [
      'PACK_HORIZONTAL',
      ['1:2', '1:3'],
      {},
      [
        [110, 120, 100, 100],
        [210, 130, 100, 100],
      ],
    ],
    ['NUDGE', ['1:3'], { dx: -7, dy: 3 }, [[243, 133, 100, 100]]],
    [
      'FLIP_HORIZONTAL',
      ['1:2', '1:4'],
      {},
      [
        [370, 120, 100, 100],
        [110, 190, 50, 50],
      ],
    ],
  ]
  for (const [name, refs, args, expected] of cases) {
    // Each case gets a fresh document, because the expected boxes are calculated from the original
    // scene.
    const engine = testEngine(scene())
    expect(engine.command(name, { refs, ...args }), name).toBe(OK)
    expect(boxes(engine, refs), name).toEqual(expected)
  }
  const engine = testEngine(scene())
  // 1:5 lies directly on the page, so there is neither a second layer nor a frame to align it to.
  // The command has to say so and must not leave an empty undo step.
  expect(engine.runCommand('ALIGN_LEFT', { refs: ['1:5'] })).toMatchObject({
    status: E_INVALID,
    error: { code: 'nothing-to-apply' },
  })
  expect(engine.undoState().canUndo).toBe(false)
})

test('pages can be created, duplicated and deleted, except for the last one', () => {
  const engine = testEngine(scene())
  const { created } = engine.runCommand('DUPLICATE_PAGE', { page: '0:1' })
  expect(engine.pages().map(({ name }) => name)).toEqual(['Page 1', 'Page 1 copy', 'Page 2'])
  // The subtree counts the new page itself and copies of the eight layers on the first page.
  expect(engine.readNodes(created, { subtree: true })).toHaveLength(9)
  engine.command('CREATE_PAGE')
  expect(engine.pages().at(-1)?.name).toBe('Page 3')
  expect(engine.getSelection().pageId).toBe(engine.pages().at(-1)?.guid)
  // Four pages exist by now, so three deletions succeed and the fourth is refused. The command
  // gets no page and uses the current one, so another page must become current after each
  // deletion.
  for (let left = 3; left > 0; left--) expect(engine.command('DELETE_PAGE')).toBe(OK)
  expect(engine.runCommand('DELETE_PAGE').error?.code).toBe('last-page')
  // page 0:2 is hidden and contains the file's variables and styles, so it can't be deleted
  expect(engine.runCommand('DELETE_PAGE', { page: '0:2' }).error?.code).toBe('not-found')
})

/**
 * Commands that can run on whatever happens to be selected; `NUDGE` is the one that gets
 * arguments. The seeded generator picks by index, so adding, removing or reordering a name changes
 * the sequence that every seed produces.
 */
const ANY: CommandName[] = [
  'GROUP',
  'UNGROUP',
  'FRAME_SELECTION',
  'WRAP_IN_SECTION',
  'REMOVE_KEEP_CONTENTS',
  'CONVERT_TO_SECTION',
  'CONVERT_TO_FRAME',
  'DUPLICATE',
  'DELETE',
  'FLIP_HORIZONTAL',
  'FLIP_VERTICAL',
  'ALIGN_LEFT',
  'ALIGN_BOTTOM',
  'DISTRIBUTE_VERTICAL',
  'TIDY_UP',
  'PACK_VERTICAL',
  'ROUND_TO_PIXEL',
  'BRING_TO_FRONT',
  'SEND_BACKWARD',
  'TOGGLE_LOCK',
  'TOGGLE_VISIBLE',
  'NUDGE',
  'SELECT_PARENT',
  'SELECT_CHILDREN',
  'SELECT_ALL',
  'DUPLICATE_PAGE',
]

test('undoing all random commands restores the first document, and redoing them the last', () => {
  for (let seed = 1; seed <= 15; seed++) {
    const next = random(seed)
    const engine = testEngine(scene())
    const first = table(engine)
    const ran: string[] = []
    for (let step = 0; step < 40; step++) {
      // The page is the first entry of its own subtree and is dropped, so that layers alone can be
      // selected. The list is read again at each step because commands create and delete layers,
      // and `DUPLICATE_PAGE` adds whole pages.
      const nodes = engine.readNodes([engine.getSelection().pageId], { subtree: true, fields: [] }).slice(1)
      // In about 70% of the steps one to three layers are picked, and the same layer may be picked
      // twice. In the others the selection left by the previous command is used, which tests
      // whether commands leave a usable selection.
      if (next() < 0.7 && nodes.length)
        engine.setSelection(
          Array.from(
            { length: 1 + Math.floor(next() * 3) },
            () => nodes[Math.floor(next() * nodes.length)]!.guid,
          ),
        )
      const name = ANY[Math.floor(next() * ANY.length)]!
      ran.push(name)
      // The status is ignored on purpose of the check: a command may refuse a random selection,
      // but it must still leave the document consistent.
      engine.command(name, name === 'NUDGE' ? { dx: 3, dy: -2 } : undefined)
      engine.events()
      // Compares the live table with its encoded form after every step, so a difference is
      // reported at the command that caused it. The message lists the seed and all commands so
      // far, which is enough to replay the failure.
      expect(diffTables(engine.table, table(engine)).nodeChanges, `seed ${seed}: ${ran.join(' ')}`).toEqual(
        [],
      )
    }
    const last = table(engine)
    // `undo` and `redo` return a falsy value when nothing is left, which ends these empty loops.
    // The number of steps isn't known, since commands that did nothing leave none.
    while (engine.undo());
    expect(diffTables(table(engine), first).nodeChanges, `undo, seed ${seed}: ${ran.join(' ')}`).toEqual([])
    while (engine.redo());
    expect(diffTables(table(engine), last).nodeChanges, `redo, seed ${seed}: ${ran.join(' ')}`).toEqual([])
  }
})

test('deleting many layers at once has the same result as one by one, and undo restores them', () => {
  const numbers = Array.from({ length: 130 }, (_, i) => i + 10)
  // Gives all 130 layers different keys. Numbers up to 89 give 'a' plus one character; from 90 the
  // character starts over and a '!' is put in front, so 90 becomes '!a!'. Numbers 90 to 139 thus
  // sort before 10 to 89, and sibling order differs from numeric order.
  const keyOf = (i: number) => `a${String.fromCharCode(33 + (i % 90))}`.padStart(2 + Math.floor(i / 90), '!')
  // Every third layer goes into the group 1:2 and the others into the frame around it. Deleting
  // from the group also changes its bounds, so the bulk path has to refit it just as single
  // deletions do.
  const start = documentOf(
    layer('1:1', '0:1', '!', { type: 'FRAME', size: { x: 900, y: 900 } }),
    layer('1:2', '1:1', '!', { type: 'FRAME', resizeToFit: true }),
    layer('1:3', '0:1', '"', { type: 'SYMBOL', ...at(0, 2000) }),
    layer('1:4', '1:3', '!'),
    layer('1:5', '0:1', '#', { type: 'INSTANCE', symbolData: { symbolID: '1:3' }, ...at(0, 3000) }),
    ...numbers.map((i) => layer(`2:${i}`, i % 3 ? '1:1' : '1:2', keyOf(i), at(i * 3, i))),
  )
  // ignore when layers were last edited, as those times can differ by a second
  const changes = (...tables: [NodeTable, NodeTable]) =>
    diffTables(...tables).nodeChanges!.filter(
      ({ guid, editInfo, ...more }) => !editInfo || Object.keys(more).length > 0,
    )
  // Skips multiples of 5, which leaves 104 of the 130 layers to delete and some survivors in both
  // parents. 2:12 is among them, so the second list below names it twice as well as before its
  // parent.
  const layers = numbers.filter((i) => i % 5).map((i) => `2:${i}`)
  // delete layers together with their parent, listed before or after it; then with a component that an instance still
  // shows
  for (const refs of [layers, ['2:12', '1:2', ...layers], [...layers, '1:3', '1:4'], ['1:1']]) {
    // One engine deletes everything in a single command and the other layer by layer, from the
    // same start.
    const [engine, other] = [testEngine(start), testEngine(start)]
    const before = table(engine)
    engine.command('DELETE', { refs })
    // A ref may already be gone because its parent was deleted earlier in the loop, so it is
    // looked up first.
    for (const ref of refs) if (other.readNode(ref)) other.command('DELETE', { refs: [ref] })
    const after = table(engine)
    expect(changes(after, table(other))).toEqual([])
    // The live table must agree with its encoded form too, since bulk deletion could update one
    // and not the other.
    expect(changes(after, engine.table)).toEqual([])
    engine.undo()
    expect(changes(before, table(engine))).toEqual([])
    engine.redo()
    expect(changes(after, table(engine))).toEqual([])
    engine.undo()

    // Reads the child list as the engine reports it, in order, which is checked separately from
    // the stored fields.
    const order = () => engine.readNode('1:1', { childIds: true })!.childIds!
    const listed = order()
    // The frame is selected together with layers inside it, so the copied data has to cope with
    // nested and repeated refs. Undoing the paste must remove all copies and leave the original
    // siblings in their old order.
    engine.setSelection(['1:1', ...refs])
    expect(engine.pasteKiwi(engine.encodeSelectionKiwi()!)).toBeGreaterThan(0)
    engine.undo()
    expect(order()).toEqual(listed)
    expect(changes(before, table(engine))).toEqual([])
  }
})

test('measurements are stored on their page, and can be added in Dev Mode without the right to edit', () => {
  const engine = testEngine(scene())
  const add = { from: '1:2', to: '1:3', side: 'RIGHT' }
  engine.setViewerMode(true)
  // Viewer mode alone refuses the command; `devEdits` is what allows it in the next call.
  expect(engine.runCommand('MEASUREMENT_ADD', add).status).toBe(E_READONLY)
  engine.setViewerMode(true, { devEdits: true })
  const [id] = engine.runCommand('MEASUREMENT_ADD', { ...add, inner: 0.5 }).created
  const stored = () => engine.readNode('0:1')!.annotationMeasurements
  // A measurement has one offset, either relative inside or fixed outside. Setting `outer`
  // therefore has to replace the `inner` value of 0.5 it was created with, instead of being stored
  // next to it.
  expect(engine.command('MEASUREMENT_UPDATE', { id, outer: 12, freeText: 'gap' })).toBe(OK)
  expect(stored()).toMatchObject([
    { id, fromNode: '1:2', toNode: '1:3', outerOffsetFixed: 12, freeText: 'gap' },
  ])
  expect(stored()![0]).not.toHaveProperty('innerOffsetRelative', 0.5)
  // plugins pass both values, and 0 for the unused one
  expect(engine.command('MEASUREMENT_UPDATE', { id, inner: 0, outer: 9 })).toBe(OK)
  expect(stored()).toMatchObject([{ outerOffsetFixed: 9, freeText: 'gap' }])
  const [a, b] = [engine.pageBox(['1:2'])!, engine.pageBox(['1:3'])!]
  // 1:2 ends at x 210 and 1:3 starts at 250, so the measured distance is 40. It is calculated from
  // the layers' boxes and isn't affected by the offset of the line.
  const value = Math.abs(b.x - (a.x + a.width))
  expect(engine.devInfo().measurements).toEqual([{ id, value, text: 'gap' }])
  expect(engine.command('MEASUREMENT_UPDATE', { id: '9:9', freeText: 'x' })).toBe(E_INVALID)
  // The target is a page, which has no box to measure to.
  expect(engine.runCommand('MEASUREMENT_ADD', { ...add, to: '0:9' }).status).toBe(E_INVALID)
  expect(engine.command('MEASUREMENT_DELETE', { id })).toBe(OK)
  // Deleting the last measurement removes the field itself instead of leaving an empty list.
  expect(stored()).toBeUndefined()
})

test('measurements move to another page with their layers, and copied pages have their own', () => {
  const engine = testEngine(scene())
  const measured = (ref: string) => engine.readNode(ref)!.annotationMeasurements ?? []
  const add = (args: object) => engine.runCommand('MEASUREMENT_ADD', { side: 'RIGHT', ...args }).created[0]!
  const [first, second, alone] = engine.readNode('0:1', { childIds: true })!.childIds!
  const id = add({ from: first, to: second })
  // This second measurement leads to a layer that stays behind. It belongs to the page as long as
  // one of its ends does, which the move below relies on.
  add({ from: first, to: alone })
  const [copy] = engine.runCommand('DUPLICATE_PAGE', { page: '0:1' }).created
  const [theirs] = measured(copy!)
  expect(measured(copy!)).toHaveLength(2)
  // The measurement updated next is on the copied page while the first page is current, so it has
  // to be found by its id across pages. The two checks after it show that the copy has an id of
  // its own.
  engine.setCurrentPage('0:1')
  engine.runCommand('MEASUREMENT_UPDATE', { id: theirs!.id, freeText: 'theirs' })
  expect([measured('0:1')[0]!.freeText, measured(copy!)[0]!.freeText]).toEqual([undefined, 'theirs'])

  engine.moveNodes([first!, second!], '0:9', 0)
  // Both ends of the first measurement move, so it goes along and keeps its id. The one that ends
  // at `alone` stays on the first page.
  expect([measured('0:1').length, measured('0:9')]).toMatchObject([1, [{ id, fromNode: first }]])
  engine.undo()
  expect([measured('0:1').length, measured('0:9').length]).toEqual([2, 0])

  engine.setSelection([first!, second!])
  // The selection has to be encoded before it is deleted, as there would be nothing left to read
  // afterwards. After pasting, the measurement must refer to the new layers and not to the deleted
  // ids.
  const cut = engine.encodeSelectionKiwi({ cut: true })!
  engine.runCommand('DELETE')
  engine.setCurrentPage('0:9')
  engine.pasteKiwi(cut)
  const pasted = engine.getSelection().refs
  expect(measured('0:9')).toMatchObject([{ fromNode: pasted[0], toNode: pasted[1] }])
})

test('duplicating again repeats the offset of the last copy and increases the number in its name', () => {
  const engine = testEngine(scene())
  engine.setViewOptions({ renameDuplicatedLayers: true })
  const [ref] = engine.readNode('0:1', { childIds: true })!.childIds!
  const box = () => engine.pageBox(engine.getSelection().refs)!
  const name = () => engine.readNode(engine.getSelection().refs[0]!)!.name
  engine.setSelection([ref!])
  const [start, original] = [box(), name()]
  engine.command('DUPLICATE')
  const { transform } = engine.readNode(engine.getSelection().refs[0]!)!
  // Adding `start.x - box().x` cancels whatever offset the first copy was given, so the copy ends
  // exactly 7 to the right of the original. The following copies then land at 14 and 21.
  const moved = { ...transform!, m02: transform!.m02 + start.x - box().x + 7 }
  engine.setProps(engine.getSelection().refs, { transform: moved })
  engine.command('DUPLICATE')
  expect([box().x, name()]).toEqual([start.x + 14, `${original} copy 2`])
  engine.command('DUPLICATE')
  expect([box().x, name()]).toEqual([start.x + 21, `${original} copy 3`])
})

test('duplicating again repeats a rotation around the same centre', () => {
  const engine = testEngine(documentOf(layer('1:1', '0:1', '!', { ...at(0, 0), size: { x: 100, y: 40 } })))
  // The original has an identity transform, so a rotation by 60° around (50, 120) is both the
  // copy's transform and the change to repeat. Applying it again must give 120° and 180° around
  // the same point; repeating just the position offset would drift away from that circle.
  const turned = (degrees: number) => rotation((degrees * Math.PI) / 180, 50, 120)
  engine.setSelection(['1:1'])
  engine.command('DUPLICATE')
  engine.setProps(engine.getSelection().refs, { transform: turned(60) })
  for (const degrees of [120, 180]) {
    engine.command('DUPLICATE')
    const { transform } = engine.readNode(engine.getSelection().refs[0]!)!
    // Compares the matrix part by part with a tolerance, since repeated rotations gather rounding
    // errors.
    for (const [part, value] of Object.entries(turned(degrees)))
      expect(transform![part as keyof typeof transform]).toBeCloseTo(value, 3)
  }
})

test('distributing a grid moves whole columns', () => {
  const places = {
    '1:1': [0, 0],
    '1:2': [110, 0],
    '1:3': [400, 0],
    '1:4': [0, 150],
    '1:5': [110, 150],
  } as const
  const engine = testEngine(
    documentOf(...Object.entries(places).map(([id, [x, y]]) => layer(id, '0:1', id.at(-1)!, at(x, y)))),
  )
  // The columns span 0 to 500 and are 100 wide, which leaves 200 for two gaps. The middle column
  // therefore moves from 110 to 200, in both rows, although the last column has no layer in the
  // second row.
  engine.runCommand('DISTRIBUTE_HORIZONTAL', { refs: Object.keys(places) })
  expect(boxes(engine, Object.keys(places)).map(([x]) => x)).toEqual([0, 200, 400, 0, 200])
})

test('distributing scattered layers moves each separately, even if one is below another', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { ...at(0, 0), size: { x: 200, y: 50 } }),
      layer('1:2', '0:1', '"', { ...at(20, 150), size: { x: 50, y: 50 } }),
      layer('1:3', '0:1', '#', { ...at(400, 300), size: { x: 50, y: 50 } }),
    ),
  )
  const refs = ['1:1', '1:2', '1:3']
  // 1:2 lies below 1:1 and within its width, but the two don't form a column. The span of 450
  // minus widths of 200, 50 and 50 leaves gaps of 75, so 1:2 goes to 200 + 75 = 275.
  engine.runCommand('DISTRIBUTE_HORIZONTAL', { refs })
  expect(boxes(engine, refs).map(([x]) => x)).toEqual([0, 275, 400])
})

test('copies of a text are named after its content, unless the text was renamed', () => {
  const engine = testEngine(
    documentOf(layer('1:1', '0:1', '!', { type: 'TEXT', name: 'Go', autoRename: true })),
  )
  engine.setViewOptions({ renameDuplicatedLayers: true })
  const nameOfCopy = () =>
    engine.readNode(engine.runCommand('DUPLICATE', { refs: ['1:1'] }).created[0]!)!.name
  expect(nameOfCopy()).toBe('Go')
  // Setting a name by hand ends the link between name and content, so from here on the copy gets
  // the usual suffix.
  engine.setProps(['1:1'], { name: 'Label' })
  expect(nameOfCopy()).toBe('Label copy')
})

test('copies of several layers are placed together in front of the originals', () => {
  const engine = testEngine(scene())
  // The refs are given in reverse order. The copies still keep the order of their originals, start
  // after the frontmost of them and stay behind 1:4.
  const { created } = engine.runCommand('DUPLICATE', { refs: ['1:3', '1:2'] })
  const order = ['1:2', '1:3', created[1], created[0], '1:4']
  expect(engine.readNode('1:1', { childIds: true })?.childIds).toEqual(order)
})

test('shapes that snap to a rotated layer while being drawn still have whole pixel sizes', () => {
  const engine = testEngine(scene())
  engine.setViewport(1400, 900, 1, 1400, 900)
  const box = engine.pageBox(['1:6'])!
  const [right, bottom] = [box.x + box.width, box.y + box.height]
  const point = (px: number, py: number) => ({ x: px, y: py, page: { x: px, y: py } }) as PointerInput
  const drawing = new DrawLayer(engine.it, point(700, 300), 'RECTANGLE')
  // The pointer is 2 away from both edges, close enough to snap. The right edge is at about 812.65
  // and the bottom at 463.87, so the drawn size has to be 813 − 700 = 113 by 464 − 300 = 164.
  drawing.move(point(right + 2, bottom - 2))
  engine.it.steps.commit()
  // Makes sure that the edges really are fractional; with whole ones the size check would pass
  // without any rounding.
  expect(right % 1 && bottom % 1).toBeTruthy()
  expect(engine.readNode(engine.getSelection().refs[0]!)?.size).toEqual({
    x: Math.round(right) - 700,
    y: Math.round(bottom) - 300,
  })
})

test('when resizing proportionally, both sides end on whole pixels', () => {
  const engine = testEngine(documentOf(layer('1:1', '0:1', '!', { size: { x: 110, y: 100 }, ...at(20, 60) })))
  engine.setSelection(['1:1'])
  const point = (x: number, y: number) => ({ x, y, page: { x, y }, shift: true }) as PointerInput
  const drag = (handle: ResizeHandle, to: PointerInput) => {
    // Both drags start at (130, 160), even for the top left handle, because the distance moved is
    // what counts. Moving right by 20 gives a width of 130 and a height of 100 × 130 / 110 =
    // 118.18, rounded to 118. Moving left by 17 gives 127 by 115, and the opposite corner stays at
    // (130, 160).
    new ResizeLayers(engine.it, point(130, 160), selectionBox(engine.it)!, handle).move(to)
    const now = boxes(engine, ['1:1'])[0]
    // Cancelling restores the original size, so the second drag doesn't build on the first.
    engine.it.steps.cancel()
    return now
  }
  expect(drag({ x: 1, y: 1 }, point(150, 163))).toEqual([20, 60, 130, 118])
  expect(drag({ x: -1, y: -1 }, point(113, 158))).toEqual([3, 45, 127, 115])
})

test('resizing a section, or a frame while Mod is held, doesn’t move the layers inside', () => {
  const resize = (type: string, crop: boolean) => {
    const frame = layer('1:1', '0:1', '!', { type, size: { x: 300, y: 100 }, ...at(100, 100) })
    const engine = testEngine(documentOf(frame, layer('1:2', '1:1', '!', at(150, 0))))
    engine.setSelection(['1:1'])
    const point = (x: number, primary: boolean) =>
      ({ x, y: 150, page: { x, y: 150 }, primary }) as PointerInput
    // The left edge is dragged from 100 to 60, which makes the frame 340 wide. If the contents
    // stay in place, the layer remains at 250; if it keeps its distance to the left edge, it moves
    // along to 60 + 150 = 210.
    const dragged = new ResizeLayers(engine.it, point(100, false), selectionBox(engine.it)!, { x: -1, y: 0 })
    // the result only depends on whether the key is held at the end
    for (const [x, key] of [
      [80, !crop],
      [60, crop],
    ] as const)
      dragged.move(point(x, key))
    engine.it.steps.commit()
    return boxes(engine, ['1:1', '1:2'])
  }
  expect(resize('FRAME', true)).toEqual([
    [60, 100, 340, 100],
    [250, 100, 100, 100],
  ])
  expect(resize('SECTION', false)).toEqual([
    [60, 100, 340, 100],
    [250, 100, 100, 100],
  ])
  expect(resize('FRAME', false)).toEqual([
    [60, 100, 340, 100],
    [210, 100, 100, 100],
  ])
})

test('new shapes look like the one whose properties were set as default', () => {
  const engine = testEngine(scene())
  const draw = (tool: 'ELLIPSE' | 'FRAME') => {
    const press = { x: 900, y: 900, page: { x: 900, y: 900 } } as PointerInput
    new DrawLayer(engine.it, press, tool).drawAtDefaultSize()
    engine.it.steps.commit()
    return engine.readNode(engine.getSelection().refs[0]!)!
  }
  engine.setProps(['1:5'], { opacity: 0.5, strokeWeight: 7 })
  // Editing a layer doesn't change the defaults by itself; that takes the command below. `?? 1`
  // covers layers that don't store an opacity.
  expect(draw('ELLIPSE').opacity ?? 1).toBe(1)
  // A frame can't provide the defaults, and in turn the defaults taken from 1:5 aren't applied to
  // new frames.
  expect(engine.command('SET_DEFAULT_PROPERTIES', { refs: ['1:1'] })).toBe(E_INVALID)
  expect(engine.command('SET_DEFAULT_PROPERTIES', { refs: ['1:5'] })).toBe(OK)
  expect(draw('ELLIPSE')).toMatchObject({ opacity: 0.5, strokeWeight: 7 })
  expect(draw('FRAME').opacity ?? 1).toBe(1)
})

test.each([0, 2500])(
  'new layers continue after the highest number in a name, with %i other layers',
  (others) => {
    // The many other layers check that the numbering gives the same result on a large page. The
    // trailing 1 keeps their order keys different from each other.
    const front = Array.from({ length: others }, (_, i) => layer(`2:${i}`, '0:1', `#${i}1`))
    const engine = testEngine(
      documentOf(layer('1:1', '0:1', '$', { name: 'Group 4' }), layer('1:2', '0:1', '"'), ...front),
    )
    const group = () => {
      engine.setSelection(['1:2'])
      engine.command('GROUP')
      return engine.readNode(engine.getSelection().refs[0]!)?.name
    }
    expect([group(), group()]).toEqual(['Group 5', 'Group 6'])
    // Removes 'Group 6', so its number is free again and the next group gets it.
    engine.undo()
    expect(group()).toBe('Group 6')
    engine.setProps(['1:1'], { name: 'Group 20' })
    expect(group()).toBe('Group 21')
    // The two undos take back 'Group 21' and then the new name of 1:1. The highest number left is
    // 6, so counting has to go down again instead of continuing after 21.
    engine.undo()
    engine.undo()
    expect(group()).toBe('Group 7')
  },
)

test('a layer that is listed twice, or together with its parent, is grouped only once', () => {
  const frames = [layer('1:1', '0:1', '!', { type: 'FRAME' }), layer('1:2', '1:1', '!', { type: 'FRAME' })]
  for (const name of ['GROUP', 'FRAME_SELECTION'] as const)
    for (const refs of [
      ['1:1', '1:2'],
      ['1:2', '1:1', '1:2'],
    ]) {
      const engine = testEngine(documentOf(...frames))
      const [holder] = engine.runCommand(name, { refs }).created
      // The subtree lists a layer once for each place it has, so wrapping a layer twice would show
      // up as an extra entry.
      expect(engine.readNodes(['0:1'], { subtree: true }).map(({ guid }) => guid)).toEqual([
        ...['0:1', holder, '1:1', '1:2'],
      ])
      expect(engine.runCommand('UNGROUP', { refs: [holder, holder] }).status).toBe(0)
    }
})

test('a frame drawn from another frame’s edge is put inside it only if it overlaps it', () => {
  const frame = layer('1:1', '0:1', '!', { type: 'FRAME', size: { x: 300, y: 300 }, ...at(100, 100) })
  const engine = testEngine(documentOf(frame))
  engine.setViewport(800, 800, 1, 800, 800)
  const point = (x: number, y: number) => ({ x, y, page: { x, y } }) as PointerInput
  const draw = (from: [number, number], to: [number, number]) => {
    const drawing = new DrawLayer(engine.it, point(...from), 'FRAME')
    drawing.move(point(...to))
    drawing.finish()
    engine.it.steps.commit()
    const [ref] = engine.getSelection().refs
    return [engine.readNode(ref!)!.parentIndex!.guid, ...boxes(engine, [ref!])[0]!]
  }
  // The first frame starts 3 left of the edge at 100 and snaps to it, so its width is 180 − 100 =
  // 80 and it lies inside 1:1. The second starts 2 right of the edge and snaps as well, but
  // extends left to 40. It merely touches 1:1 and therefore goes to the page.
  expect(draw([97, 150], [180, 260])).toEqual(['1:1', 100, 150, 80, 110])
  expect(draw([102, 150], [40, 260])).toEqual(['0:1', 40, 150, 60, 110])
})

test('a copy dragged with Alt snaps to the original', () => {
  const engine = testEngine(documentOf(layer('1:1', '0:1', '!', at(100, 100))))
  engine.setViewport(800, 800, 1, 800, 800)
  const point = (x: number, y: number, alt: boolean) => ({ x, y, page: { x, y }, alt }) as PointerInput
  const drag = new MoveLayers(engine.it, point(150, 150, false), ['1:1'])
  drag.move(point(300, 153, false))
  // Without Alt the layer itself is moved by (150, 3), and there is nothing else to snap to, so y
  // stays at 103.
  expect(boxes(engine, ['1:1'])).toEqual([[250, 103, 100, 100]])
  // Pressing Alt halfway puts the original back and drags a copy, which becomes the selection. The
  // original is now a snap target: y goes from 103 to 100, and in the next move x goes from 203 to
  // the original's right edge at 200.
  drag.move(point(300, 153, true))
  expect(boxes(engine, engine.getSelection().refs)).toEqual([[250, 100, 100, 100]])
  drag.move(point(253, 154, true))
  expect(boxes(engine, engine.getSelection().refs)).toEqual([[200, 100, 100, 100]])
})

test('the centre of the view stays the same when the window is resized and its panels change', () => {
  const engine = testEngine(documentOf(layer('1:1', '0:1', '!', at(0, 0))))
  engine.setViewport(1440, 900, 1, 1440, 900)
  engine.setViewportInsets(280, 0, 240, 0)
  engine.setCamera({ x: 100, y: 50, zoom: 2 })
  const middle = engine.viewCenter()
  // Allows less than one page unit of difference, because the camera may be rounded at each
  // change.
  const near = () => {
    const { x, y } = engine.viewCenter()
    return Math.hypot(x - middle.x, y - middle.y) < 1
  }
  // the window is split: half the width, and no panels
  engine.setViewport(719, 900, 1, 719, 900)
  engine.setViewportInsets(0, 0, 0, 0)
  engine.setRightCard(252)
  expect(near()).toBe(true)
  // Widens the window one pixel at a time, as dragging its edge does. Rounding in each of these
  // hundreds of steps must not add up to a visible shift.
  for (let width = 719; width < 1439; width++) engine.setViewport(width, 900, 1, width, 900)
  expect(near()).toBe(true)
  // a panel that the first click opens doesn't move the view either
  const { x: left } = engine.getCamera()
  // Marks the end of the resize. Until then, panel changes count as part of it and move the camera
  // to keep the centre; afterwards they leave the camera alone.
  endViewResize(engine.it)
  engine.setRightCard(0)
  expect(engine.getCamera().x).toBe(left)
  engine.setRightCard(252)
  // opening panels without resizing the window doesn't move the view
  engine.setCamera({ x: 0, y: 0, zoom: 1 })
  engine.setViewportInsets(280, 0, 240, 0)
  expect(engine.getCamera()).toEqual({ x: 0, y: 0, zoom: 1 })
  engine.command('ZOOM_TO_FIT')
  const { x, zoom } = engine.getCamera()
  // The layer's centre is at x 50. It has to appear in the middle of the free area, between the
  // left panel at 280 and the right card, which starts at 1438 − 252 = 1186. That is 733.
  expect(x + 50 * zoom).toBe((280 + 1438 - 252) / 2)
})

test('zoom to fit leaves room for the card above a board, even if the card appears later', () => {
  const engine = testEngine(documentOf(layer('1:1', '0:1', '!', { ...at(0, 0), size: { x: 400, y: 4000 } })))
  engine.setViewport(800, 800, 1, 800, 800)
  const top = () => engine.getCamera().y
  engine.command('ZOOM_TO_FIT')
  // The board starts at page y 0, so the camera's y is the distance between the top of the view
  // and the board. It is 48 without a card and 126 with one of height 110, which leaves 16 below
  // the card.
  expect(top()).toBe(48)
  engine.setBoardCard(110)
  expect(top()).toBe(126)
  // if the user has moved the view, it stays
  engine.setBoardCard(0)
  // Moving the camera directly ends the fitted state, so a card that appears later no longer
  // adjusts the view.
  engine.setCamera({ x: 0, y: 5, zoom: 1 })
  engine.setBoardCard(110)
  expect(top()).toBe(5)
  // a design that is shown alone has a bar above it, and zooming leaves room for that bar
  engine.setFocus('1:1')
  engine.setSelection(['1:1'])
  engine.command('ZOOM_TO_SELECTION')
  expect(top()).toBe(126)
})

test('with all layers selected, the next sibling is the first layer', () => {
  const engine = testEngine(scene())
  const selected = () => engine.getSelection().refs
  engine.command('SELECT_ALL')
  const all = selected()
  // The search continues after the last selected layer. Here that is the last sibling, so it wraps
  // around to the first.
  engine.command('SELECT_NEXT_SIBLING')
  expect(selected()).toEqual([all[0]])
  engine.command('SELECT_NEXT_SIBLING')
  expect(selected()).toEqual([all[1]])
})

test('matching layers are found in other screens of a section and in other variants', () => {
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'SECTION', name: 'Flow' }),
      layer('1:2', '1:1', '!', { type: 'FRAME', name: 'Home' }),
      layer('1:3', '1:2', '!', { type: 'TEXT', name: 'Title' }),
      layer('1:4', '1:1', '"', { type: 'FRAME', name: 'Detail' }),
      layer('1:5', '1:4', '!', { type: 'TEXT', name: 'Title' }),
      layer('2:1', '0:1', '"', { type: 'FRAME', name: 'Button', isStateGroup: true }),
      layer('2:2', '2:1', '!', { type: 'SYMBOL', name: 'State=Default' }),
      layer('2:3', '2:2', '!', { type: 'TEXT', name: 'Title' }),
      layer('2:4', '2:1', '"', { type: 'SYMBOL', name: 'State=Pressed' }),
      layer('2:5', '2:4', '!', { type: 'TEXT', name: 'Title' }),
    ),
  )
  // Titles are matched by their place inside the screen or variant, whose own names differ: Home
  // and Detail, or the two states. The selected layer itself stays in the selection.
  const matching = (id: string) => {
    engine.setSelection([id])
    engine.command('SELECT_MATCHING')
    return engine.getSelection().refs
  }
  expect([matching('1:3'), matching('2:3')]).toEqual([
    ['1:3', '1:5'],
    ['2:3', '2:5'],
  ])
})

test('undo scrolls to the change only if the view would otherwise be empty', () => {
  const box = (x: number, width: number) => ({
    type: 'FRAME',
    transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: 0 },
    size: { x: width, y: 100 },
  })
  // 1:1 covers 0 to 700 and the narrow 1:2 starts at 2000. That leaves wide empty areas for the
  // camera to start from.
  const engine = testEngine(
    documentOf(layer('1:1', '0:1', '!', box(0, 700)), layer('1:2', '0:1', '"', box(2000, 9))),
  )
  engine.setViewport(800, 600, 1, 800, 600)
  // Moves the camera to `x` after the change, so that undo happens away from the changed layer.
  // For `x` 0 the camera stays wherever the change itself has put it. Beyond 9000 it also pastes
  // there, which makes the paste the step that gets undone.
  const undoneFrom = (x: number, change: () => void) => {
    engine.setCamera({ x: 0, y: 0, zoom: 1 })
    engine.setSelection(['1:1'])
    const copy = engine.encodeSelectionKiwi()!
    change()
    if (x) engine.setCamera({ x: -x, y: 0, zoom: 1 })
    if (x > 9000) engine.pasteKiwi(copy)
    engine.undo()
    return engine.getCamera().x
  }
  // The random value makes each call a real change; setting the same opacity again might leave no
  // step to undo.
  const fade = () => void engine.setProps(['1:1'], { opacity: Math.random() })
  // From 1900 the view still shows 1:2, so it stays, although the changed layer is out of sight.
  // From 5000 it would show nothing, so it scrolls back to 1:1.
  expect([1900, 5000].map((x) => undoneFrom(x, fade))).toEqual([-1900, 48])
  // the view had scrolled to a duplicate, which undo has removed
  expect(undoneFrom(0, () => void engine.command('DUPLICATE'))).toBe(48)
  // after undoing a layer that was pasted in an empty area, the view stays there; the next undo scrolls to the layer
  // that it changes
  expect(undoneFrom(9500, fade)).toBe(-9500)
  engine.undo()
  expect(engine.getCamera().x).toBe(48)
})
