/*
 * Checks the arithmetic behind keyframe animation against small inputs worked out by hand. Most
 * track cases build keyframes with `key`, sample them through `number` and compare plain numbers.
 * The rest call the curve, matrix and stagger functions directly. The tests share only constants
 * and helpers, so their order doesn't matter.
 */
import { expect, test } from 'vitest'
import { transformPoint } from '../geometry/matrix.ts'
import {
  decomposeToLottieTransform,
  NO_TRANSFORM_CHANGE,
  transformChangeToMatrix,
} from './animated-transform.ts'
import { seededShufflePositions, staggerSteps } from './stagger-order.ts'
import { pointAlongCurve, type TrackKeyframe, trackValueAt } from './track-value.ts'

const LINEAR = { type: 'LINEAR' } as const
/**
 * `more` is spread last, so even an explicit `easing: undefined` replaces LINEAR.
 */
const key = (timeUs: number, value: number, more?: Partial<TrackKeyframe>): TrackKeyframe => ({
  timeUs,
  value: { type: 'FLOAT', value },
  easing: LINEAR,
  ...more,
})
/**
 * Rounding to six decimals keeps floating-point noise from failing exact comparisons.
 */
const number = (...args: Parameters<typeof trackValueAt>) =>
  Math.round((trackValueAt(...args)?.value as number) * 1e6) / 1e6

test('keeps the end values outside a track, and uses the easing of the next keyframe', () => {
  const keys = [key(100, 0), key(200, 10), key(300, 20, { easing: { type: 'HOLD' } })]
  expect([0, 100, 150, 200, 299, 300, 900].map((at) => number(keys, at))).toEqual([0, 0, 5, 10, 10, 20, 20])
  expect(trackValueAt([], 5)).toBeNull()
  // Without its own easing the keyframe gets the default one, which is still below 0.2 at a
  // quarter of the time, where LINEAR would give 0.25.
  expect(number([key(0, 0), key(1000, 1, { easing: undefined })], 250)).toBeLessThan(0.2)
})

test('repeats a track after its last keyframe', () => {
  const keys = [key(100, 0), key(200, 10)]
  // The end time itself isn't wrapped, so 200 gives 10 and not 0. 310 is 210 after the start, and
  // 210 % 100 leaves 10, so the value is 1.
  expect([200, 250, 310].map((at) => number(keys, at, 'LOOP'))).toEqual([10, 5, 1])
  // A full cycle lasts 200. 230 is 130 into it, so it mirrors to 70 and gives 7.
  expect([200, 230, 300, 330].map((at) => number(keys, at, 'PING_PONG'))).toEqual([10, 7, 0, 3])
  // A single keyframe has a span of 0, which must skip the modulo or the time would become NaN.
  expect(number([key(100, 4)], 300, 'LOOP')).toBe(4)
})

test('moves along a curve by distance', () => {
  // The number 0 counts as the point (0, 0), so it can be mixed with the vector in `to`.
  const from = { ...key(0, 0), pathHandles: { out: [100, 0] as const } }
  const to: TrackKeyframe = {
    timeUs: 100,
    value: { type: 'VECTOR', value: { x: 100, y: 0 } },
    easing: LINEAR,
  }
  // on a straight line, half the distance takes half the time, wherever the control points are
  expect(pointAlongCurve([0, 0], [90, 0], [0, 0], [100, 0], 0.5)[0]).toBeCloseTo(50, 1)
  expect(trackValueAt([from, to], 50)?.value).toMatchObject({ y: 0 })
  expect(pointAlongCurve([3, 4], undefined, undefined, [3, 4], 0.5)).toEqual([3, 4])
  // Handles are relative to their own ends, so the control points are (0, 60) and (100, 60). By
  // symmetry, half the length is t = 0.5, where y = 2 × 0.375 × 60 = 45.
  const [x, y] = pointAlongCurve([0, 0], [0, 60], [0, 60], [100, 0], 0.5)
  expect([x, y]).toEqual([expect.closeTo(50, 5), expect.closeTo(45, 5)])
})

test('rotates anticlockwise around the origin, and splits a matrix into its parts', () => {
  const turned = transformChangeToMatrix({ ...NO_TRANSFORM_CHANGE, rotation: 90, x: 5 }, { x: 10, y: 10 })
  // The point lies 10 to the right of the origin. With y pointing down, the turn takes it to (10,
  // 0), then x adds 5.
  expect(transformPoint(turned, 20, 10)).toEqual({ x: expect.closeTo(15), y: expect.closeTo(0) })
  const m = transformChangeToMatrix(
    { x: 7, y: 8, rotation: -30, skew: 20, scaleX: 2, scaleY: 0.5 },
    { x: 0, y: 0 },
  )
  const parts = decomposeToLottieTransform([m.m00, m.m10, m.m01, m.m11, m.m02, m.m12])
  // Rotation and skew change sign, and scales become percentages.
  expect([...parts.p, parts.r, parts.sk, ...parts.s].map((n) => Math.round(n * 1e6) / 1e6)).toEqual([
    7, 8, 30, -20, 200, 50,
  ])
  expect(decomposeToLottieTransform([1, 0, 0, 1, 0, 0])).toEqual({ p: [0, 0], r: 0, sk: 0, s: [100, 100] })
})

test('calculates the order in which elements start', () => {
  expect(seededShufflePositions(5)).toEqual([2, 1, 3, 0, 4])
  // Each number is the step at which that element starts, so the two middle ones share step 0.
  expect(staggerSteps(4, 'CENTER_OUT')).toEqual([1, 0, 0, 1])
  expect(staggerSteps(5, 'EDGES_IN')).toEqual([0, 1, 2, 1, 0])
  expect(staggerSteps(3, 'RIGHT_LEFT')).toEqual([2, 1, 0])
  expect(staggerSteps(0, 'CENTER_OUT')).toEqual([])
})
