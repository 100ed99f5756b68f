/*
 * Checks which lines measure the space between two boxes that are equal, nested, apart,
 * overlapping or touching. Lines are compared as texts in the order they are returned.
 */
import { expect, test } from 'vitest'
import { distanceLines } from './distance-lines.ts'

const box = (x: number, y: number, width: number, height: number) => ({ x, y, width, height })
/**
 * A guide's value is 0, so the word sets it apart from a real distance of 0, as between touching
 * boxes.
 */
const lines = (...boxes: Parameters<typeof distanceLines>) =>
  distanceLines(...boxes).map(({ x1, y1, x2, y2, value, guide }) =>
    [x1, y1, x2, y2, guide ? 'guide' : value].join(' '),
  )

// For "below and right", no height is shared, so the gap from 100 to 150 is measured at the
// selection's middle, 25, and a guide leads down to 100.
test.each([
  ['the same box', box(0, 0, 9, 9), box(0, 0, 9, 9), []],
  [
    'inside another',
    box(10, 10, 20, 20),
    box(0, 0, 100, 100),
    ['20 0 20 10 10', '20 30 20 100 70', '0 20 10 20 10', '30 20 100 20 70'],
  ],
  ['on an edge of the outer one', box(0, 0, 20, 100), box(0, 0, 100, 100), ['20 50 100 50 80']],
  ['beside it', box(0, 0, 100, 50), box(120, 20, 40, 60), ['100 35 120 35 20']],
  [
    'below and right',
    box(0, 0, 100, 50),
    box(150, 100, 40, 40),
    ['100 25 150 25 50', '150 25 150 100 guide', '50 50 50 100 50', '50 100 150 100 guide'],
  ],
  [
    'overlapping',
    box(0, 0, 100, 100),
    box(50, 50, 100, 100),
    ['75 0 75 50 50', '75 100 75 150 50', '0 75 50 75 50', '100 75 150 75 50'],
  ],
  ['touching', box(0, 0, 10, 10), box(10, 0, 10, 10), ['10 5 10 5 0']],
])('distances of a selection %s', (_, selection, hovered, expected) => {
  expect(lines(selection, hovered)).toEqual(expected)
})
