/*
 * Checks the preview's size arithmetic with exact numbers: scaling between limits, the size at
 * opening, and dragging the box. Sizes given as `x` and `y` are those of the viewer alone, while
 * the box heights in the last test include the 40 px header.
 */
import { expect, test } from 'vitest'
import { growToMinimum, initialViewerSize, resizePreviewBox, shrinkToFit } from './sizing.ts'

test('scales sizes to a range, and gives the minimum priority', () => {
  const [max, min] = [
    { x: 300, y: 600 },
    { x: 320, y: 100 },
  ]
  // The height asks for a factor of 0.6, which would make the width 240. The minimum of 320 wins,
  // so the height becomes 800.
  expect(shrinkToFit({ x: 400, y: 1000 }, max, min)).toEqual({ x: 320, y: 800 })
  expect(shrinkToFit({ x: 200, y: 400 }, max, min)).toEqual({ x: 200, y: 400 })
  expect(growToMinimum({ x: 100, y: 50 }, { x: 1000, y: 300 }, { x: 200, y: 200 })).toEqual({
    x: 400,
    y: 200,
  })
})

test.each([
  ['a phone', { x: 375, y: 812 }, { x: 323, y: 699 }],
  ['a button', { x: 60, y: 30 }, { x: 320, y: 160 }],
  ['a banner', { x: 728, y: 90 }, { x: 480, y: 160 }],
  ['a narrow column', { x: 30, y: 300 }, { x: 200, y: 700 }],
])('opens with a usable size that fits into the editor: %s', (_, screen, size) => {
  expect(initialViewerSize(screen, { x: 480, y: 700 })).toEqual(size)
})

test('dragging an edge or corner leaves the opposite one in place', () => {
  const start = { x: 100, y: 100, w: 300, h: 640 }
  expect(resizePreviewBox(start, 'top-left', -30, 20, false)).toEqual({ x: 70, y: 120, w: 330, h: 620 })
  // keeping the proportions, the width decides, because the pointer moved further horizontally
  expect(resizePreviewBox(start, 'top-left', -30, 20, true)).toEqual({ x: 70, y: 40, w: 330, h: 700 })
  // The width stops at 200. The ratio 600 / 300 then gives a viewer height of 400, plus 40 for the
  // header.
  expect(resizePreviewBox(start, 'right', -1000, 0, true)).toEqual({ x: 100, y: 100, w: 200, h: 440 })
})
