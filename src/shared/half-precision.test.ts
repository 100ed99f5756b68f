/*
 * Checks half-precision encoding against known bit patterns, under both ways of rounding ties, and
 * decoding by a round trip through all 65,536 patterns.
 */
import { expect, test } from 'vitest'
import { decodeHalfFloat, decodeHalfFloats, encodeHalfFloat } from './half-precision.ts'

test.each([
  [1, 0x3c00],
  [-0, 0x8000],
  [65504, 0x7bff],
  [65520, 0x7c00],
  [1 + 2 ** -11, 0x3c01],
  [2 ** -24, 1],
  [2 ** -25, 1],
  [2 ** -26, 0],
  [Number.NaN, 0x7e00],
  [-1e9, 0xfc00],
])('%s is %i in half precision', (value, half) => {
  expect(encodeHalfFloat(value)).toBe(half)
})

test('converts every bit pattern to a number and back', () => {
  const all = Uint16Array.from({ length: 65536 }, (_, i) => i)
  // The index is the pattern itself. NaN is left out because many patterns decode to it, but
  // encoding gives just one.
  const lost = [...decodeHalfFloats(all)].filter(
    (value, half) => !Number.isNaN(value) && encodeHalfFloat(value) !== half,
  )
  expect(lost).toEqual([])
  expect(decodeHalfFloat(1)).toBe(2 ** -24)
})

// 1 + 2 ** -11 lies halfway between 0x3c00 and 0x3c01, so the even 0x3c00 wins.
test.each([
  [1 + 2 ** -11, 0x3c00],
  [1 + 3 * 2 ** -11, 0x3c02],
  [65519, 0x7bff],
  [65520, 0x7c00],
  [2 ** -25, 0],
  [2 ** -25 * 1.001, 1],
])('%s is %i when halfway values are rounded to even', (value, half) => {
  expect(encodeHalfFloat(value, 'even')).toBe(half)
})
