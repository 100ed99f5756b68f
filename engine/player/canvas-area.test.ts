/*
 * Checks how large a prototype appears on the canvas and where, with and without a simulated
 * device, and where overlays land in their window. Each case changes a few fields of one shared
 * input, so the expected numbers follow from a canvas of 1000 × 800 and a screen of 500 × 1600
 * unless a case overrides them.
 */
import { describe, expect, test } from 'vitest'
import { type AreaInput, computeCanvasArea, overlayPositionIn } from './canvas-area.ts'

const input = (more: Partial<AreaInput>): AreaInput => ({
  canvas: { x: 1000, y: 800 },
  screen: { x: 500, y: 1600 },
  device: null,
  scale: 'ACTUAL',
  responsive: false,
  ignoreDevice: false,
  bars: { top: 0, bottom: 0, under: false },
  around: [0, 0, 0, 0],
  pushed: { x: 0, y: 0 },
  ...more,
})

// The canvas is 1000 / 500 = 2 times as wide as the default screen and 800 / 1600 = 0.5 times as
// high. FIT takes the smaller ratio but never enlarges, and FIT_WIDTH exceeds 1 only when the
// device is ignored.
test.each([
  ['ACTUAL', {}, 1],
  ['FIT', {}, 0.5],
  ['FIT_WIDTH', {}, 1],
  ['FIT_WIDTH', { ignoreDevice: true }, 2],
  ['FILL', { screen: { x: 100, y: 100 } }, 8],
  ['FIT', { screen: { x: 100, y: 100 } }, 1],
] as const)('%s shows a screen at the size that people expect', (scale, more, units) => {
  expect(computeCanvasArea(input({ scale, ...more })).scale).toBe(units)
})

describe('a device', () => {
  const device = { x: 400, y: 1000 }

  test('fits into the canvas with its frame, and the screen is scaled to it', () => {
    // The margins leave 900 × 500, so the height limits the device to 500 / 1000 = 0.5. Its width
    // of 200 is centred at 50 + 700 / 2 = 400, and the screen's scale is 200 / 500 = 0.4.
    const area = computeCanvasArea(input({ device, scale: 'FIT', around: [50, 100, 50, 200] }))
    expect(area.device).toEqual({ x: 400, y: 100, width: 200, height: 500, scale: 0.5 })
    expect(area.scale).toBe(0.4)
  })

  test('reduces the screen by its bars, unless the screen continues below them', () => {
    const bars = { top: 50, bottom: 100, under: false }
    expect(computeCanvasArea(input({ device, bars })).box).toMatchObject({ y: 50, height: 850 })
    const under = computeCanvasArea(input({ device, bars: { ...bars, under: true } }))
    // The screen's scale is 400 / 500 = 0.8, so a bar of 100 pixels covers 100 / 0.8 = 125 units
    // of the design.
    expect([under.box.height, under.covered]).toEqual([1000, 125])
  })

  test('that adapts fills the canvas, and so does its screen', () => {
    expect(computeCanvasArea(input({ device, responsive: true }))).toMatchObject({
      scale: 1,
      fit: { x: 1000, y: 800 },
    })
  })

  test('larger than the canvas shows its upper left corner, or the part scrolled to', () => {
    expect(computeCanvasArea(input({ device })).box.y).toBe(0)
    // The device is 200 pixels higher than the canvas, so scrolling by 500 stops at 200.
    expect(computeCanvasArea(input({ device, pushed: { x: 0, y: 500 } })).box.y).toBe(-200)
  })
})

test('overlays are at their edge of the window, and inside it', () => {
  const [room, size] = [
    { x: 100, y: 200 },
    { x: 40, y: 20 },
  ]
  const at = (
    type: Parameters<typeof overlayPositionIn>[0]['type'],
    x = 0,
    y = 0,
    edge: 'AUTO' | 'CLIP' = 'AUTO',
  ) => overlayPositionIn({ type, edge, at: { x, y } }, room, size)
  expect([at('CENTER'), at('TOP_RIGHT'), at('BOTTOM_CENTER')]).toEqual([
    { x: 30, y: 90 },
    { x: 60, y: 0 },
    { x: 30, y: 180 },
  ])
  expect([at('MANUAL', 90, -5), at('MANUAL', 90, -5, 'CLIP')]).toEqual([
    { x: 60, y: 0 },
    { x: 90, y: -5 },
  ])
})
