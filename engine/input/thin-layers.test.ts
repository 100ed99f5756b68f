/*
 * Checks how pointer drags act on selected layers that are too thin, or too covered, to grab
 * easily. A fresh engine holds the selected layer 1:1 at (100, 100), a simulated drag runs on it,
 * and its two opposite corners are read back in its parent's coordinates.
 */
import { expect, test } from 'vitest'
import { transformPoint } from '../../src/shared/geometry/matrix.ts'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import type { PointerInput } from '../core-interfaces.ts'
import { layer, type TestEngine } from '../fixture.ts'
import { createEngineWithInput, simulateDrag as dragAlong, type Place } from './fixture.ts'

const on = (fields: EngineNodeChange, ...others: EngineNodeChange[]) => {
  const place = { transform: { m00: 1, m01: 0, m02: 100, m10: 0, m11: 1, m12: 100 } }
  const engine = createEngineWithInput(layer('1:1', '0:1', '!', { ...place, ...fields }), ...others)
  engine.setSelection(['1:1'])
  return engine
}
function drag(engine: TestEngine, from: Place, to: Place, keys?: Partial<PointerInput>) {
  dragAlong(engine, [from, to], keys)
  const { transform, size } = engine.readNode('1:1')!
  // Mapping the layer's own corners through its transform keeps start and end apart even when a
  // line is turned; rounding absorbs the fractions this leaves.
  const ends = [transformPoint(transform!, 0, 0), transformPoint(transform!, size!.x!, size!.y!)]
  return ends.flatMap(({ x, y }) => [Math.round(x), Math.round(y)])
}

test('dragging an end of a line keeps its other end, and dragging its middle moves the line', () => {
  const line = { type: 'LINE', size: { x: 100, y: 0 } } as const
  expect(drag(on(line), [200, 100], [230, 260])).toEqual([100, 100, 230, 260])
  expect(drag(on(line), [100, 100], [60, 30])).toEqual([60, 30, 200, 100])
  // Shift snaps the direction: the pull of (90, 110) from the fixed end becomes the diagonal (100,
  // 100).
  expect(drag(on(line), [200, 100], [190, 210], { shift: true })).toEqual([100, 100, 200, 200])
  // Alt keeps the centre (150, 100), so the other end mirrors to (150, 40).
  expect(drag(on(line), [200, 100], [150, 160], { alt: true })).toEqual([150, 40, 150, 160])
  expect(drag(on(line), [150, 101], [170, 141])).toEqual([120, 140, 220, 140])
})

test('a thin bar is moved by its middle and resized at its corners', () => {
  const bar = { type: 'ROUNDED_RECTANGLE', size: { x: 100, y: 4 } } as const
  expect(drag(on(bar), [150, 103], [170, 143])).toEqual([120, 140, 220, 144])
  // The press is exactly on the bottom right corner, as the bar spans y 100 to 104.
  expect(drag(on(bar), [200, 104], [220, 114])).toEqual([100, 100, 220, 114])
})

test('where a frame’s name covers the selection, a drag moves the selection and a click selects the frame', () => {
  const transform = { m00: 1, m01: 0, m02: 120, m10: 0, m11: 1, m12: 190 }
  const named = layer('1:2', '0:1', '"', { type: 'FRAME', transform })
  const fillPaints = [{ type: 'SOLID', color: { r: 0, g: 0, b: 0, a: 1 } } as const]
  const engine = on({ type: 'ROUNDED_RECTANGLE', size: { x: 100, y: 100 }, fillPaints }, named)
  // without a real canvas, the test has to say how wide frame names are
  Object.assign(engine.it, { canvas: { pen: { measure: () => 60 }, documentChanged() {} } })
  expect(drag(engine, [130, 180], [170, 180])).toEqual([140, 100, 240, 200])
  expect(engine.readNode('1:2')!.transform).toEqual(transform)
  // Equal start and end make this a click. The rectangle now spans x 140 to 240, so x 150 still
  // lies over both it and the name.
  drag(engine, [150, 180], [150, 180])
  expect(engine.it.selection).toEqual(['1:2'])
})
