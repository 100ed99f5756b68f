/*
 * Checks parsing and formatting as one chain, including alpha so close to 1 that its digits are
 * dropped, and 0.9 as a 32-bit float, which must still give E6. Malformed values must parse to
 * null.
 */
import { expect, test } from 'vitest'
import { colorToHex, parseColorValue } from './tool-colors.ts'

test('accepts colours in several notations and returns them in one', () => {
  for (const [given, hex] of [
    ['#abc', '#AABBCC'],
    ['ff000080', '#FF000080'],
    ['rgba(255, 0, 0, 0.5)', '#FF000080'],
    ['RGB(0,128,255)', '#0080FF'],
    [{ r: 1, g: 0, b: 0, a: 0.9985 }, '#FF0000'],
    ['rgba(255, 0, 0, 0.9)', '#FF0000E6'],
    [{ r: 1, g: 0, b: 0, a: Math.fround(0.9) }, '#FF0000E6'],
  ] as const)
    expect(colorToHex(parseColorValue(given))).toBe(hex)
  for (const wrong of ['red', '#12345', 'rgb(1, 2)', 'rgb(1.2.3, 0, 0)', { r: 1 }, null, 7])
    expect(parseColorValue(wrong)).toBeNull()
})
