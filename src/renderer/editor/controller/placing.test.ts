/*
 * Checks that three files 10 wide start 30 apart, with no gap after the last: 70.
 */
import { expect, it } from 'vitest'
import { sideBySide } from './placing.ts'

it('lays files side by side, as wide as all of them and as high as the highest', () => {
  const sizes = [10, 30, 10].map((y) => ({ x: 10, y }))
  expect(sideBySide(sizes)).toEqual({
    corners: [0, 30, 60].map((x) => ({ x, y: 0 })),
    size: { x: 70, y: 30 },
  })
})
