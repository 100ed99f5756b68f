/*
 * Checks window placement with plain rectangles, so no real window or screen is needed. The table
 * covers when a window is moved, shrunk or left alone, and the last test covers the space for the
 * window frame.
 */
import { expect, test } from 'vitest'
import { fitsWithFrame, fitToScreen, insetByWindowFrame } from './window-placement.ts'

/**
 * The usable area ends at x 1280 and y 720, so a window 1000 px wide that has to move in from the
 * right lands at x 280.
 */
const laptop = { x: 0, y: 24, width: 1280, height: 696 }
const one = { placed: true, others: false }
const two = { placed: true, others: true }

test.each([
  [
    'a new one is reduced to the screen’s size',
    [10, 34, 1440, 900],
    { placed: false, others: false },
    [0, 24, 1280, 696],
  ],
  [
    'a new one that fits is moved completely onto the screen',
    [600, 24, 1000, 600],
    { placed: false, others: true },
    [280, 24, 1000, 600],
  ],
  ['one from a larger screen shrinks', [100, 100, 1440, 900], one, [0, 24, 1280, 696]],
  ['one from a disconnected screen is moved back', [3000, 100, 1000, 600], two, [280, 100, 1000, 600]],
  ['one that covers two screens stays', [700, 24, 2400, 690], two, [700, 24, 2400, 690]],
  ['one partly outside the screen stays', [-300, 50, 1000, 600], one, [-300, 50, 1000, 600]],
] as const)('a window: %s', (_, [x, y, width, height], how, expected) => {
  expect(Object.values(fitToScreen({ x, y, width, height }, laptop, how))).toEqual(expected)
})

test('a window as large as the screen leaves no space for its title bar', () => {
  const screen = { x: 0, y: 0, width: 1440, height: 900 }
  expect(fitsWithFrame(screen, screen)).toBe(false)
  // The inset window measures 1360 × 820, and 40 px more in each direction still fits in 1440 ×
  // 900.
  expect(fitsWithFrame(insetByWindowFrame(screen), screen)).toBe(true)
  expect(fitsWithFrame(screen, { ...screen, width: 1920, height: 1080 })).toBe(true)
})
