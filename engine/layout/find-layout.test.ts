/*
 * Runs detectAutoLayout on plain boxes, once with a huge number of items and once with content
 * wider than its container.
 */
import { expect, test } from 'vitest'
import { detectAutoLayout } from './find-layout.ts'

test('finds a row of 150,000 layers', () => {
  // Starts are 20 apart and widths are 10, which leaves gaps of 10.
  const items = Array.from({ length: 150_000 }, (_, i) => ({
    box: { x: i * 20, y: 0, width: 10, height: 10 },
    isText: false,
    hugs: { x: false, y: false },
  }))
  expect(detectAutoLayout({ x: 3_000_000, y: 10 }, items, false).container).toMatchObject({
    stackMode: 'HORIZONTAL',
    stackSpacing: 10,
  })
})

test('a card whose long text is cut off gets the same padding on both sides', () => {
  const item = (y: number, width: number, height: number, isText = false) => ({
    box: { x: 10, y, width, height },
    isText,
    hugs: { x: isText, y: isText },
  })
  // The last text ends at 10 + 334 = 344, beyond the width of 200, so the right inset clamps to 0
  // and the left one, 10, replaces it.
  const card = [item(10, 180, 115), item(140, 90, 20, true), item(170, 334, 20, true)]
  expect(detectAutoLayout({ x: 200, y: 250 }, card, true).container).toMatchObject({
    stackMode: 'VERTICAL',
    stackHorizontalPadding: 10,
    stackPaddingRight: 10,
  })
})
