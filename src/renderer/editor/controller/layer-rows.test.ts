/*
 * Passes one `lent` set through successive selections, as it carries over which rows were opened
 * for them.
 */
import { expect, test } from 'vitest'
import { syncExpandedWithSelection } from './layer-rows.ts'

test('closes rows that were opened for the last selection, but not those that the user opened', () => {
  const lent = new Set<string>()
  const byHand = new Set(['a'])
  const first = syncExpandedWithSelection(new Set(['a', 'b']), byHand, lent)
  expect([...first]).toEqual(['a', 'b'])
  // no row has to be opened or closed, so the same set is returned
  expect(syncExpandedWithSelection(new Set(['a', 'b']), first, lent)).toBe(first)
  // `b` was open only for the last selection and goes, `c` is added, and `a` and `d` stay as
  // opened by hand.
  const second = syncExpandedWithSelection(new Set(['c']), new Set([...first, 'd']), lent)
  expect([...second]).toEqual(['a', 'd', 'c'])
  expect([...syncExpandedWithSelection(new Set(), second, lent)]).toEqual(['a', 'd'])
  expect(lent.size).toBe(0)
})
