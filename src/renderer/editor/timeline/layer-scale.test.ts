/*
 * Checks `scaleInProportion` alone, including the start at 0 on both axes, where no proportion
 * exists and both become equal.
 */
import { expect, test } from 'vitest'
import { scaleInProportion } from './layer-scale.ts'

test.each([
  ['keeps proportions', { x: 1, y: 2 }, 0.5, { x: 0.5, y: 1 }],
  ['comes back from nothing on both sides', { x: 0, y: 0 }, 0.5, { x: 0.5, y: 0.5 }],
  ['goes through 0 by what it was at the press', { x: 1, y: 2 }, 0, { x: 0, y: 0 }],
])('a locked scale %s', (_, from, wanted, to) => expect(scaleInProportion(from, 'x', wanted)).toEqual(to))
