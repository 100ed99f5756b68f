import { expect, test } from 'vitest'
import { documentOf, layer, testEngine } from '../fixture.ts'
import type { PointerInput } from '../kernel.ts'
import { type Handle, selectionBox } from './box.ts'
import { Resizing } from './gestures/resize.ts'

/** The bounds of a group with an upright and a turned layer before and after a drag of one of its sides. */
function pull(handle: Handle, by: number) {
  const half = Math.SQRT1_2
  const turned = { m00: half, m01: -half, m02: 150, m10: half, m11: half, m12: 20 }
  const engine = testEngine(
    documentOf(
      layer('1:1', '0:1', '!', { type: 'FRAME', resizeToFit: true }),
      layer('1:2', '1:1', '!'),
      layer('1:3', '1:1', '"', { size: { x: 40, y: 20 }, transform: turned }),
    ),
  )
  engine.setSelection(['1:1'])
  const before = engine.pageBox(['1:1'])!
  const at = (d: number) =>
    ({ page: { x: handle.x && d, y: handle.y && d }, x: 0, y: 0, ctrl: true }) as unknown as PointerInput
  const gesture = new Resizing(engine.it, at(0), selectionBox(engine.it)!, handle)
  gesture.move(at(by))
  engine.it.steps.commit()
  return { before, after: engine.pageBox(['1:1'])! }
}

test.each([
  ['right', { x: 1, y: 0 }, 60, { x: 60 }],
  ['left', { x: -1, y: 0 }, -60, { x: 60 }],
  ['bottom', { x: 0, y: 1 }, 60, { y: 60 }],
] as const)('the %s side of a group with a turned layer is pulled alone', (_, handle, by, grown) => {
  const { before, after } = pull(handle, by)
  const [x, y] = ['x' in grown ? grown.x : 0, 'y' in grown ? grown.y : 0]
  expect(after.x).toBeCloseTo(before.x + Math.min(0, by && handle.x * x), 3)
  expect(after.y).toBeCloseTo(before.y, 3)
  expect(after.width).toBeCloseTo(before.width + x, 3)
  expect(after.height).toBeCloseTo(before.height + y, 3)
})

test('a side that is pushed into a turned layer stops, and the other one stays', () => {
  const right = pull({ x: 1, y: 0 }, -160)
  expect(right.after.x).toBeCloseTo(right.before.x, 3)
  const left = pull({ x: -1, y: 0 }, 160)
  expect(left.after.x + left.after.width).toBeCloseTo(left.before.x + left.before.width, 3)
  expect(left.after.width).toBeLessThan(left.before.width)
})
