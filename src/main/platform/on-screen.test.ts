/*
 * Checks with worked rectangles where a window is placed on a screen and whether its size leaves
 * room for a frame.
 */
import { expect, test } from 'vitest'
import { leavesRoom, onScreen, within } from './on-screen.ts'

/**
 * Right edge 1280, bottom edge 720, so a window of 1000 by 600 is moved to x 280 at most.
 */
const laptop = { x: 0, y: 24, width: 1280, height: 696 }
const one = { placed: true, others: false }
const two = { placed: true, others: true }

test.each([
  [
    'first one is no larger than the screen',
    [10, 34, 1440, 900],
    { placed: false, others: false },
    [0, 24, 1280, 696],
  ],
  [
    'first one that fits lies inside whole',
    [600, 24, 1000, 600],
    { placed: false, others: true },
    [280, 24, 1000, 600],
  ],
  ['one from a larger screen shrinks', [100, 100, 1440, 900], one, [0, 24, 1280, 696]],
  ['one from a lost screen comes back', [3000, 100, 1000, 600], two, [280, 100, 1000, 600]],
  ['one over two screens stays', [700, 24, 2400, 690], two, [700, 24, 2400, 690]],
  ['one partly out stays', [-300, 50, 1000, 600], one, [-300, 50, 1000, 600]],
] as const)('a window: %s', (_, [x, y, width, height], how, expected) => {
  // Compares by position, so onScreen must return its keys in the order x, y, width, height.
  expect(Object.values(onScreen({ x, y, width, height }, laptop, how))).toEqual(expected)
})

test('a first window as large as the screen fills it, since its title bar would lie outside', () => {
  const screen = { x: 0, y: 0, width: 1440, height: 900 }
  expect(leavesRoom(screen, screen)).toBe(false)
  // 40 px less on each side gives 1360 by 820, which needs 1400 by 860 with the frame.
  expect(leavesRoom(within(screen), screen)).toBe(true)
  expect(leavesRoom(screen, { ...screen, width: 1920, height: 1080 })).toBe(true)
})
