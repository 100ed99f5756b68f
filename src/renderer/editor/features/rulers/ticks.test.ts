/*
 * Checks the arithmetic behind the rulers' ticks and labels, without a canvas.
 */
import { expect, test } from 'vitest'
import { labelOpacity, labelStep, pxToValue, rulerTickValues, valueToPx } from './ticks.ts'

test('ticks are round numbers with enough space for their labels, at every zoom level', () => {
  for (const zoom of [0.01, 0.1, 0.5, 1, 3, 16, 256]) {
    const step = labelStep(zoom)
    expect(step * zoom).toBeGreaterThanOrEqual(50)
    const axis = { offset: 137, zoom, origin: 40 }
    const ticks = rulerTickValues(axis, 1000)
    expect(ticks.every((value) => Math.abs(value / step - Math.round(value / step)) < 1e-6)).toBe(true)
    expect(valueToPx(axis, ticks[0]!)).toBeLessThanOrEqual(0)
    expect(valueToPx(axis, ticks.at(-1)!)).toBeGreaterThanOrEqual(1000 - step * zoom)
    expect(pxToValue(axis, valueToPx(axis, 12))).toBeCloseTo(12)
  }
  // A step of 1 over 1e9 px would give about a billion ticks, so the cap of 2000 applies.
  expect(rulerTickValues({ offset: 0, zoom: 1, origin: 0 }, 1e9, 1)).toHaveLength(2000)
})

test('labels fade out near those of the selection’s edges', () => {
  // An edge 10 px away hides the label. With edges at 300 and 134 the nearer one counts: (34 - 26)
  // / (42 - 26) = 0.5.
  expect([labelOpacity(100, []), labelOpacity(100, [110]), labelOpacity(100, [300, 134])]).toEqual([
    1, 0, 0.5,
  ])
})
