/*
 * Checks the functions that write straight into pixel memory. Each test hands them a small array
 * through `renew`, with the rectangle that may be written, then reads the same array to see which
 * pixels changed.
 */
import { expect, test } from 'vitest'
import { fillBox, fillPixels, hatchBox } from './memory-drawing.ts'

test('boxes written into memory have smooth edges and stay inside the writable part', () => {
  const words = new Int32Array(4 * 4).fill(-1)
  const room = { renew: () => words, width: 4, left: 0, top: 1, right: 3, bottom: 4 }
  fillBox(room, 0.5, -2, 9, 2.25, { r: 1, g: 0, b: 0, a: 1 })
  const green = (x: number, y: number) => (words[y * 4 + x]! >> 8) & 255
  expect([0, 1, 2, 3].map((x) => green(x, 0))).toEqual([255, 255, 255, 255])
  // Column 0 is half covered, so weight 128 of 256 takes green from 255 to 128; column 3 lies
  // beyond `right`.
  expect([0, 1, 2, 3].map((x) => green(x, 1))).toEqual([128, 0, 0, 255])
  expect(green(1, 2)).toBe(191)
  expect(green(1, 3)).toBe(255)
  expect(words[1 * 4 + 1]).toBe(0xff0000ff | 0)
})

test('hatching draws evenly spaced diagonal lines inside a box only', () => {
  const words = new Int32Array(12 * 8).fill(-1)
  const room = { renew: () => words, width: 12, left: 0, top: 0, right: 12, bottom: 8 }
  // the lines go through the centres of pixels
  hatchBox(room, { left: 2, top: 1, right: 11, bottom: 7 }, 1, 5, 0.5, Float32Array.of(0, 0, 0, 1))
  const dark = (x: number, y: number) => words[y * 12 + x] === (0xff000000 | 0)
  // A pixel's centre adds 0.5 to both x and y, so start 1 darkens indices that sum to 0, 5, 10 and
  // so on.
  for (let y = 0; y < 8; y++)
    for (let x = 0; x < 12; x++)
      expect(dark(x, y)).toBe(x >= 2 && x < 11 && y >= 1 && y < 7 && (x + y) % 5 === 0)
})

test('filling a part changes nothing outside it, and an empty part changes nothing', () => {
  const words = new Int32Array(5 * 4)
  const fill = (left: number, top: number, right: number, bottom: number) =>
    fillPixels({ renew: () => words, width: 5, left, top, right, bottom }, -1)
  fill(1, 2, 3, 2)
  fill(3, 1, 3, 3)
  expect(words.some(Boolean)).toBe(false)
  fill(1, 1, 4, 3)
  // Every five digits are one row.
  expect([...words].map(Math.abs).join('')).toBe('00000011100111000000')
})
