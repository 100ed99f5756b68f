/*
 * Checks how layers resize when one side of their selection box is dragged, above all when some of
 * them are rotated and can't simply be stretched along the page axes. Each case builds a small
 * document, selects layers, presses at distance 0, moves once and commits, and then compares page
 * bounds with those from before or with each other. Groups go through a shared helper, while the
 * boolean operation and the loose multiple selection set up their own engine. Every case has an
 * engine of its own, so no state passes between them.
 */
import { expect, test } from 'vitest'
import {
  IDENTITY_MATRIX,
  rotation,
  transformPoint,
  translateMatrix,
} from '../../src/shared/geometry/matrix.ts'
import type { PointerInput } from '../core-interfaces.ts'
import { documentOf, layer, testEngine } from '../fixture.ts'
import { ResizeLayers } from './gestures/resize.ts'
import { type ResizeHandle, selectionBox } from './selection-box.ts'

const half = Math.SQRT1_2
const aslant = (x: number, y: number, side = 1) => translateMatrix(rotation((side * Math.PI) / 4), x, y)
/**
 * At 45° this 40 by 20 layer has square page bounds, with sides of (40 + 20) * `half`, about 42.4.
 */
const turned = { size: { x: 40, y: 20 }, transform: aslant(150, 20) }
const layers = {
  mixed: [{}, turned],
  turned: [turned, { ...turned, transform: aslant(220, 60) }],
  one: [turned],
  // an arrowhead made of two lines
  lines: [
    { type: 'LINE', size: { x: 40, y: 0 }, transform: aslant(0, 0) },
    { type: 'LINE', size: { x: 40, y: 0 }, transform: aslant(0, 80 * half, -1) },
  ],
  // the rotated layer is in a nested group
  nested: [{}, turned],
  // the rotated layers are in a nested group that is rotated by 90°
  onSide: [{}, turned, { ...turned, transform: aslant(210, 20) }],
} satisfies Record<string, Parameters<typeof layer>[3][]>

/** Drags one side of a group by a distance, and returns the group's bounds before and after. */
function pull(handle: ResizeHandle, by: number, inside: keyof typeof layers = 'mixed') {
  const group = { type: 'FRAME', resizeToFit: true }
  const isNested = inside === 'nested' || inside === 'onSide'
  // The first layer has index 0, which is falsy, so it stays directly in the outer group even in
  // the nested cases. The outer group therefore holds both a plain layer and the inner group.
  const home = (i: number) => (i && isNested ? '1:9' : '1:1')
  const transform =
    inside === 'onSide' ? { m00: 0, m01: 1, m02: 200, m10: -1, m11: 0, m12: 300 } : IDENTITY_MATRIX
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', group),
      ...(isNested ? [layer('1:9', '1:1', '#', { ...group, transform })] : []),
      ...layers[inside].map((fields, i) => layer(`1:${i + 2}`, home(i), '!"#'[i]!, fields)),
    ),
  )
  engine.setSelection(['1:1'])
  const before = engine.pageBox(['1:1'])!
  // The pointer moves only along the axis of the handle. The distance keeps its sign as a page
  // coordinate: for the left side, -60 pulls outwards and 160 pushes inwards.
  const at = (d: number) =>
    ({ page: { x: handle.x && d, y: handle.y && d }, x: 0, y: 0, ctrl: true }) as unknown as PointerInput
  // The selection box is derived from the selection, so the layers must be selected before the
  // gesture is created.
  const gesture = new ResizeLayers(engine.it, at(0), selectionBox(engine.it)!, handle)
  gesture.move(at(by))
  engine.it.steps.commit()
  return { before, after: engine.pageBox(['1:1'])! }
}

// The last column holds only the change in size. For the top side of `lines`, a drag by 20 goes
// inwards, so the height changes by -20 while the top edge moves down by 20.
test.each([
  ['right', 'mixed', { x: 1, y: 0 }, 60, { x: 60 }],
  ['left', 'mixed', { x: -1, y: 0 }, -60, { x: 60 }],
  ['bottom', 'mixed', { x: 0, y: 1 }, 60, { y: 60 }],
  ['left', 'turned', { x: -1, y: 0 }, -60, { x: 60 }],
  ['right', 'lines', { x: 1, y: 0 }, 60, { x: 60 }],
  ['top', 'lines', { x: 0, y: -1 }, 20, { y: -20 }],
  ['right', 'nested', { x: 1, y: 0 }, 60, { x: 60 }],
  ['top', 'nested', { x: 0, y: -1 }, -60, { y: 60 }],
  ['right', 'onSide', { x: 1, y: 0 }, 60, { x: 60 }],
  ['left', 'onSide', { x: -1, y: 0 }, -60, { x: 60 }],
] as const)('dragging the %s side of a group moves only this side (%s)', (_, inside, handle, by, grown) => {
  const { before, after } = pull(handle, by, inside)
  const [x, y] = ['x' in grown ? grown.x : 0, 'y' in grown ? grown.y : 0]
  // The origin moves only if the left or top side is dragged. With the left side at -60, x falls
  // by 60 and the width grows by 60, so the right edge stays in place.
  expect(after.x).toBeCloseTo(before.x + (handle.x < 0 ? by : 0), 3)
  expect(after.y).toBeCloseTo(before.y + (handle.y < 0 ? by : 0), 3)
  expect(after.width).toBeCloseTo(before.width + x, 3)
  expect(after.height).toBeCloseTo(before.height + y, 3)
})

test('a group with a single rotated layer grows evenly from the opposite side', () => {
  // The bounds are 60 * `half` wide, so this drag doubles the width exactly. The height has to
  // double too, spreading equally up and down from the middle.
  const { before, after } = pull({ x: -1, y: 0 }, -60 * half, 'one')
  expect(after.x + after.width).toBeCloseTo(before.x + before.width, 3)
  expect(after.width).toBeCloseTo(before.width * 2, 3)
  expect(after.height).toBeCloseTo(before.height * 2, 3)
  expect(after.y + after.height / 2).toBeCloseTo(before.y + before.height / 2, 3)
})

test('a side stops when it is pushed into a rotated layer, and the opposite side stays', () => {
  const right = pull({ x: 1, y: 0 }, -160)
  expect(right.after.x).toBeCloseTo(right.before.x, 3)
  const left = pull({ x: -1, y: 0 }, 160)
  expect(left.after.x + left.after.width).toBeCloseTo(left.before.x + left.before.width, 3)
  expect(left.after.width).toBeLessThan(left.before.width)
})

test.each<[ResizeHandle]>([[{ x: 1, y: 0 }], [{ x: -1, y: 0 }], [{ x: 0, y: 1 }]])(
  'a hole stays in the middle of crossed bars, even if these can’t become as short as the drag demands (%o)',
  (handle) => {
    // Places a bar so that its centre is at (100, 100) for each angle. At 0° the corner is (-100,
    // -20), so the bar starts at (0, 80) and ends at (200, 120). The hole has the same centre, as
    // it spans 70 to 130 on both axes.
    const bar = (angle: number) => {
      const m = rotation((angle * Math.PI) / 180)
      const corner = transformPoint(m, -100, -20)
      return { size: { x: 200, y: 40 }, transform: translateMatrix(m, 100 + corner.x, 100 + corner.y) }
    }
    const engine = testEngine(
      documentOf(
        layer('1:1', '0:1', '!', { type: 'BOOLEAN_OPERATION', booleanOperation: 'SUBTRACT' }),
        layer('1:2', '1:1', '!', { type: 'BOOLEAN_OPERATION', booleanOperation: 'UNION' }),
        ...[0, 45, 90, 135].map((angle, i) => layer(`1:${i + 4}`, '1:2', '!"#$'[i]!, bar(angle))),
        layer('1:3', '1:1', '"', {
          size: { x: 60, y: 60 },
          transform: translateMatrix(IDENTITY_MATRIX, 70, 70),
        }),
      ),
    )
    engine.setSelection(['1:1'])
    // Unlike in `pull`, the distance is multiplied by the handle's direction, so -100 pushes
    // inwards for each of the three sides.
    const at = (d: number) =>
      ({ page: { x: handle.x * d, y: handle.y * d }, x: 0, y: 0, ctrl: true }) as unknown as PointerInput
    new ResizeLayers(engine.it, at(0), selectionBox(engine.it)!, handle).move(at(-100))
    engine.it.steps.commit()
    const [gear, hole] = ['1:2', '1:3'].map((ref) => engine.pageBox([ref])!)
    // The bars together start 200 wide and high. The limit of 190 only proves that they shrank
    // noticeably, since they can't follow the whole drag of 100.
    expect(handle.x ? gear!.width : gear!.height).toBeLessThan(190)
    expect(hole!.x + hole!.width / 2).toBeCloseTo(gear!.x + gear!.width / 2, 3)
    expect(hole!.y + hole!.height / 2).toBeCloseTo(gear!.y + gear!.height / 2, 3)
  },
)

// The numbers are the expected changes of x, y, width and height, in the order in which the loop
// at the end reads them.
test.each<[ResizeHandle, number, number[]]>([
  [{ x: 1, y: 0 }, 60, [0, 0, 60, 0]],
  [{ x: -1, y: 0 }, -60, [-60, 0, 60, 0]],
  [{ x: 0, y: -1 }, -30, [0, -30, 0, 30]],
  [{ x: 0, y: 1 }, 30, [0, 0, 0, 30]],
])('a side of several layers is dragged alone, even if some are rotated (%o)', (handle, by, grown) => {
  const refs = ['1:1', '1:2', '1:3']
  // These layers lie directly on the page without a group, so the box being dragged comes from the
  // selection alone.
  const all = [{}, turned, { ...turned, transform: aslant(220, 60) }]
  const engine = testEngine(documentOf(...all.map((fields, i) => layer(refs[i]!, '0:1', '!"#'[i]!, fields))))
  engine.setSelection(refs)
  const before = engine.pageBox(refs)!
  const at = (d: number) =>
    ({ page: { x: handle.x && d, y: handle.y && d }, x: 0, y: 0, ctrl: true }) as unknown as PointerInput
  new ResizeLayers(engine.it, at(0), selectionBox(engine.it)!, handle).move(at(by))
  engine.it.steps.commit()
  const after = engine.pageBox(refs)!
  for (const [i, side] of (['x', 'y', 'width', 'height'] as const).entries())
    expect(after[side]).toBeCloseTo(before[side] + grown[i]!, 3)
})
