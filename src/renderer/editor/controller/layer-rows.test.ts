import { expect, test } from 'vitest'
import { openedFor } from './layer-rows.ts'

test('what a selection opened closes with it; what a hand opened stays', () => {
  const lent = new Set<string>()
  const byHand = new Set(['a'])
  const first = openedFor(new Set(['a', 'b']), byHand, lent)
  expect([...first]).toEqual(['a', 'b'])
  // nothing to open or close: nobody hears of it
  expect(openedFor(new Set(['a', 'b']), first, lent)).toBe(first)
  const second = openedFor(new Set(['c']), new Set([...first, 'd']), lent)
  expect([...second]).toEqual(['a', 'd', 'c'])
  expect([...openedFor(new Set(), second, lent)]).toEqual(['a', 'd'])
  expect(lent.size).toBe(0)
})
