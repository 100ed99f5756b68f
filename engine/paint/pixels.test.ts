/*
 * Checks `fillBox` by hand-computed pixels on a white 4 × 4 picture of which only part may be
 * written.
 */
import { expect, test } from 'vitest'
import { fillBox } from './pixels.ts'

test('boxes written into memory are smoothed at their edges and stay inside the changed part', () => {
  const words = new Uint32Array(4 * 4).fill(0xffffffff)
  const room = { renew: () => words, width: 4, left: 0, top: 1, right: 3, bottom: 4 }
  fillBox(room, 0.5, -2, 9, 2.25, { r: 1, g: 0, b: 0, a: 1 })
  const green = (x: number, y: number) => (words[y * 4 + x]! >> 8) & 255
  expect([0, 1, 2, 3].map((x) => green(x, 0))).toEqual([255, 255, 255, 255])
  // Left edge 0.5 covers half of pixel 0: 255 − 127 = 128; column 3 lies outside the room.
  expect([0, 1, 2, 3].map((x) => green(x, 1))).toEqual([128, 0, 0, 255])
  expect(green(1, 2)).toBe(191)
  expect(green(1, 3)).toBe(255)
  expect(words[1 * 4 + 1]).toBe(0xff0000ff)
})
