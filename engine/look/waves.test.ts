/*
 * Judges the waved path by its length and bounds, not by its exact curves. Without waves both must
 * match the original, and low waves may move each side of the bounds by less than 3.
 */
import { expect, test } from 'vitest'
import { PLAIN_DYNAMIC_STROKE } from '../../src/shared/look/option-ranges.ts'
import { PathBuilder, type PathData, pathBounds } from '../../src/shared/look/path-data.ts'
import { contoursOf, curveLength } from '../geom/contour.ts'
import { ellipsePath } from '../geom/shapes.ts'
import { wigglePath } from './waves.ts'

const lengthOf = (path: PathData) =>
  contoursOf(path)
    .flatMap(({ curves }) => curves)
    .reduce((sum, curve) => sum + curveLength(curve), 0)

/**
 * Two straight lines that meet at a sharp angle, left open so that there is no seam between the
 * end and the start.
 */
const corner = new PathBuilder().moveTo(0, 0).lineTo(130, 10).lineTo(20, 90).path()

test.each([
  ['an ellipse', ellipsePath(200, 90)],
  ['an open path with a corner', corner],
])('%s is unchanged without waves, and low waves stay close to it', (_, path) => {
  const still = wigglePath(path, PLAIN_DYNAMIC_STROKE)
  expect(lengthOf(still)).toBeCloseTo(lengthOf(path), 1)
  const [a, b, waved] = [path, still, wigglePath(path, { wiggle: 2 })].map((each) => pathBounds(each)!)
  for (const side of ['x0', 'y0', 'x1', 'y1'] as const) {
    expect(b![side]).toBeCloseTo(a![side], 2)
    expect(Math.abs(waved![side] - a![side])).toBeLessThan(3)
  }
})
