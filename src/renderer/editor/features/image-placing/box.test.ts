/*
 * Checks the box's size and position with an image twice as wide as high.
 */
import { expect, test } from 'vitest'
import { boxWithAspectRatio } from './box.ts'

test('keeps the proportions of an image if its box is drawn in any direction', () => {
  const wide = { width: 400, height: 200 }
  expect(boxWithAspectRatio({ x: 10, y: 10 }, { x: 110, y: 30 }, wide)).toEqual({
    x: 10,
    y: 10,
    width: 100,
    height: 50,
  })
  // Moving up 100 px outweighs 10 px sideways: the width is 100 * 2 = 200, so x is 200 - 200 = 0.
  expect(boxWithAspectRatio({ x: 200, y: 200 }, { x: 190, y: 100 }, wide)).toEqual({
    x: 0,
    y: 100,
    width: 200,
    height: 100,
  })
})
