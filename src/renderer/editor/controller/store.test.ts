/*
 * Tests when `Store` notifies a listener and when it keeps its current object.
 */
import { expect, test, vi } from 'vitest'
import { Store } from './store.ts'

test('listeners aren’t called if no value changes; an equal but new object counts as a change', () => {
  const store = new Store<{ n: number; open: ReadonlySet<string>; note?: string }>({
    n: Number.NaN,
    open: new Set(),
  })
  const heard = vi.fn()
  const off = store.subscribe(heard)
  const before = store.get()
  // `Object.is` treats NaN as equal to itself; with `===` this patch would notify.
  store.set({ n: Number.NaN })
  expect(heard).not.toHaveBeenCalled()
  expect(store.get()).toBe(before)
  store.set({ open: new Set() })
  // `n` is still NaN here, so the function yields 1, the second change heard.
  store.set((now) => ({ n: Number.isNaN(now.n) ? 1 : 2 }))
  expect(heard).toHaveBeenCalledTimes(2)
  expect(store.get().n).toBe(1)
  off()
  off()
  store.set({ n: 5 })
  expect(heard).toHaveBeenCalledTimes(2)
})
