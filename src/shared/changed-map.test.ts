/*
 * Applies the same pseudo-random edits to a `ChangedMap` and a plain `Map`, and compares size,
 * lookups and listing order after each step.
 */
import { expect, test } from 'vitest'
import { ChangedMap } from './changed-map.ts'

test('holds and lists the same as a map with the same changes', () => {
  let state = 1
  const random = (below: number) => {
    // The fixed seed makes each run repeat the same edits, so a failure can be reproduced.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0
    return Math.floor((state / 4294967296) * below)
  }
  const original = new Map([1, 2, 3, 4, 5].map((key) => [key, String(key)] as [number, string | undefined]))
  const expected = new Map(original)
  let changed = new ChangedMap(original)
  for (let i = 0; i < 400; i++) {
    // a changed one can be the original of the next
    if (i % 60 === 59) changed = new ChangedMap(changed)
    // Keys run from 0 to 8 while the original has 1 to 5, so some are new. About a quarter of the
    // values are undefined, which `has` must still report as present.
    const [key, value] = [random(9), random(4) ? String(i) : undefined]
    if (random(2)) {
      changed.set(key, value)
      expected.set(key, value)
    } else expect(changed.delete(key)).toBe(expected.delete(key))
    expect([changed.size, changed.has(key), changed.get(key)]).toEqual([
      expected.size,
      expected.has(key),
      expected.get(key),
    ])
    expect([...changed]).toEqual([...expected])
  }
  expect([...original.keys()]).toEqual([1, 2, 3, 4, 5])
})
