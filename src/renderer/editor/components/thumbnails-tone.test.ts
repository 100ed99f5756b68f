/*
 * Checks the tone of tiny pictures made of one or two RGBA pixels.
 */
import { expect, test } from 'vitest'
import { imageTone } from './thumbnails.ts'

const [white, black, grey, clear] = [
  [255, 255, 255, 255],
  [0, 0, 0, 255],
  [128, 128, 128, 255],
  [0, 0, 0, 0],
]

// Clear pixels are skipped. Grey has a lightness of 128, between the limits 70 and 210.
test.each([
  ['light', [clear, white]],
  ['dark', [clear, black]],
  ['mixed', [white, black]],
  ['mixed', [grey]],
  ['mixed', [clear]],
] as const)('a picture is %s', (tone, pixels) => {
  expect(imageTone({ pixels: new Uint8ClampedArray(pixels.flat() as number[]) as never })).toBe(tone)
})
