import { expect, it } from 'vitest'
import { sideBySide } from './placing.ts'

it('lays a few files in one row, and many in several', () => {
  const icons = (count: number) => Array.from({ length: count }, (_, i) => ({ x: 10, y: i === 1 ? 30 : 10 }))
  expect(sideBySide(icons(3))).toEqual({
    corners: [0, 30, 60].map((x) => ({ x, y: 0 })),
    size: { x: 70, y: 30 },
  })
  const { corners, size } = sideBySide(icons(13))
  expect([corners[3], corners[4], corners[8], size]).toEqual([
    { x: 90, y: 0 },
    { x: 0, y: 50 },
    { x: 0, y: 80 },
    { x: 100, y: 120 },
  ])
})
