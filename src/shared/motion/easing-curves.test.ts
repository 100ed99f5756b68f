/*
 * Checks the easing maths against known values, limits and round trips. Bézier curves are tried
 * with control points that make solving for x hard, and springs with damping at and around the
 * special cases of the formulas. The last tests take a bounce to its handle's height and back, and
 * compare easings with their CSS text.
 */
import { expect, test } from 'vitest'
import {
  bounceFromHandleHeight,
  evaluateCubicBezier,
  evaluateEasing,
  formatCssEasing,
  SPRING_PRESETS,
  springHandlePosition,
  springPositionAt,
  springPositionAtProgress,
  springSettlingTime,
} from './easing-curves.ts'

test('curves start at 0, end at 1 and pass through their points', () => {
  expect(evaluateEasing({ type: 'EASE_IN_AND_OUT' }, 0.5)).toBeCloseTo(0.5, 6)
  expect(evaluateEasing({ type: 'EASE_OUT' }, 0.5)).toBeCloseTo(0.685, 3)
  expect(evaluateEasing({ type: 'EASE_IN_BACK' }, 0.3)).toBeLessThan(0)
  expect([evaluateEasing({ type: 'HOLD' }, 0.999), evaluateEasing({ type: 'HOLD' }, 1)]).toEqual([0, 1])
  for (const points of [
    [1, 0, 0, 1],
    [0, 0, 0, 0],
    [1, 1, 1, 1],
    [0, 5, 1, -5],
  ] as const) {
    expect([
      evaluateCubicBezier(points, -1),
      evaluateCubicBezier(points, 0),
      evaluateCubicBezier(points, 1),
    ]).toEqual([0, 0, 1])
    // These curves have places where x hardly changes with t, such as t = 0.5 for x1 = 1 and x2 =
    // 0, where the slope that Newton's method divides by is 0.
    for (let x = 0.01; x < 1; x += 0.01) {
      // if the control points are on the diagonal, so is the whole curve
      const diagonal = evaluateCubicBezier([points[0], points[0], points[2], points[2]], x)
      expect(diagonal).toBeCloseTo(x, 3)
    }
  }
})

test('springs settle within the calculated time, even undamped and slow ones', () => {
  const settles = Object.entries(SPRING_PRESETS).map(([type, spring]) => [
    type,
    Number(springSettlingTime(spring).toFixed(3)),
  ])
  expect(Object.fromEntries(settles)).toEqual({ GENTLE: 1.022, QUICK: 0.744, BOUNCY: 0.958, SLOW: 1.25 })
  const undamped = { mass: 1, stiffness: 100, damping: 0 }
  // Damping 0 counts as the minimum ratio 0.03, so at frequency 10 this is about (6.91 + 0.03) /
  // 0.3 = 23.1 seconds.
  expect(springSettlingTime(undamped)).toBeCloseTo(23.1, 1)
  expect(springPositionAtProgress(undamped, 1)).toBe(1)
  expect(springPositionAtProgress(SPRING_PRESETS.GENTLE!, 0.5)).toBeCloseTo(1.027, 3)

  // Damping 20 gives the ratio 20 / (2 · √100) = 1, which has its own formula. The neighbours on
  // both sides use the other two, and all three must meet without a jump.
  const critical = { mass: 1, stiffness: 100, damping: 20 }
  for (const damping of [19.999, 20.001])
    expect(springPositionAt({ ...critical, damping }, 0.1)).toBeCloseTo(springPositionAt(critical, 0.1), 3)
})

test('converts a spring’s bounce to its handle’s position and back', () => {
  // Exact equality works because the way back rounds to hundredths.
  for (const bounce of [0, 0.25, 0.5, 0.99, 1])
    expect(bounceFromHandleHeight(springHandlePosition(bounce).y)).toBe(bounce)
  expect([bounceFromHandleHeight(-3), bounceFromHandleHeight(9)]).toEqual([0, 1])
})

test('formats easings for CSS', () => {
  expect(formatCssEasing({ type: 'EASE_IN_BACK' })).toBe('cubic-bezier(0.3, -0.05, 0.7, -0.5)')
  expect(formatCssEasing({ type: 'HOLD' })).toBe('steps(1, jump-end)')
  // Two intervals need three samples, and the middle one must still be below 1.
  expect(formatCssEasing({ type: 'SLOW' }, 2)).toMatch(/^linear\(0, 0\.\d+, 1\)$/)
})
