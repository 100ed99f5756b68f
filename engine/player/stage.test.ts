/*
 * Checks the result of starting a player, which is negative when the page has no frame, and where
 * a small screen is painted.
 */
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, expect, test } from 'vitest'
import { solidPaint, startPaintingInNode } from '../look/fixture.ts'
import { startTestPlayer } from './fixture.ts'

let kit: CanvasKit
beforeAll(async () => {
  kit = await startPaintingInNode()
})

const red = solidPaint(1, 0, 0)
const blue = solidPaint(0, 0, 1)
const frame = { type: 'FRAME' as const, fillPaints: [solidPaint(1, 1, 1)] }

test('a screen smaller than the canvas is centred on the page’s background colour', () => {
  const { player, frame: draw } = startTestPlayer(kit, [
    { ...frame, x: 5000, w: 100, h: 100, children: [{ x: 10, y: 10, w: 20, h: 20, fillPaints: [red] }] },
  ])
  expect(player.start({})).toBe(0)
  // The screen covers 50 to 150 of the 200 wide canvas, wherever it lies in the document, so 52 is
  // just inside and 151 just outside. Its red child begins at 50 + 10 = 60.
  expect(draw([10, 10], [52, 52], [62, 62], [151, 100])).toEqual(['#1e1e1e', '#ffffff', '#ff0000', '#1e1e1e'])
})

test('a page without frames has nothing to present', () => {
  expect(startTestPlayer(kit, [{ fillPaints: [blue] }]).player.start({})).toBe(-2)
})
