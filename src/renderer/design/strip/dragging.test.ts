/*
 * Checks that a dragged tab changes places with a neighbour only after moving more than half a
 * tab's width.
 */
import { expect, test } from 'vitest'
import { tabDropIndex } from './use-tab-drag.ts'

const places = [0, 100, 200, 300].map((left, index) => ({ id: String(index), left, width: 100 }))

test.each([
  [1, 0, 1],
  [1, 49, 1],
  [1, 51, 2],
  [1, 200, 3],
  [1, -49, 1],
  [1, -51, 0],
  [3, -300, 0],
])('tab %i dragged by %i px is dropped at index %i', (from, by, to) => {
  expect(tabDropIndex(places, from, by)).toBe(to)
})
