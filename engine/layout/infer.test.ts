/*
 * Checks that the layout search handles a very long row.
 */
import { expect, test } from 'vitest'
import { findLayout } from './infer.ts'

test('a row of any number of layers is one', () => {
  const items = Array.from({ length: 150_000 }, (_, i) => ({
    box: { x: i * 20, y: 0, width: 10, height: 10 },
    isText: false,
    hugs: { x: false, y: false },
  }))
  // Starts lie 20 apart and widths are 10, so the median gap is 10.
  expect(findLayout({ x: 3_000_000, y: 10 }, items, false).container).toMatchObject({
    stackMode: 'HORIZONTAL',
    stackSpacing: 10,
  })
})
