/*
 * Checks three parts of the easing graph's helpers: parsing typed curves, converting between
 * easing types, and mapping between values and pixels.
 */
import { expect, test } from 'vitest'
import { convertEasing, parseBezierText, valueToY, yToValue } from './curve.ts'

test('limits typed curves to the range that the graph can show', () => {
  expect(parseBezierText('0.25, 0.1 0.25,1')).toEqual([0.25, 0.1, 0.25, 1])
  // An x is limited to 0 to 1 and a y to -2 to 3, so 2 becomes 1 and 5 becomes 3.
  expect(parseBezierText('0 0 2 5')).toEqual([0, 0, 1, 3])
  for (const text of ['1 2 3', '1 2 3 four', '', '1 2 3 4 5']) expect(parseBezierText(text)).toBeNull()
})

test('a new custom easing starts with the curve of the previous one', () => {
  expect(convertEasing('CUSTOM_CUBIC_BEZIER', { type: 'EASE_OUT' }).easingFunctionCubicBezier).toEqual({
    x1: 0,
    y1: 0,
    x2: 0.58,
    y2: 1,
  })
  expect(convertEasing('CUSTOM_SPRING', { type: 'LINEAR' }).easingFunctionSpring).toEqual({ bounce: 0.3 })
  const bouncy = convertEasing('CUSTOM_SPRING', { type: 'BOUNCY' }).easingFunctionSpring!.bounce
  const slow = convertEasing('CUSTOM_SPRING', { type: 'SLOW' }).easingFunctionSpring!.bounce
  expect(bouncy).toBeGreaterThan(slow)
})

test('a handle that is dragged out of the graph stops at its edge', () => {
  expect(yToValue(valueToY(0.25))).toBe(0.25)
  // Pixels count downwards, so -900 is far above the graph: (150 + 900) / 100 = 10.5, which is cut
  // to 1.5.
  expect(yToValue(-900)).toBe(1.5)
  expect(yToValue(900)).toBe(-0.5)
})
