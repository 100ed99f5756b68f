/*
 * Tests how `DocumentReader` bundles changes, using fake timers and a fake editor whose engine and
 * store share one map of listeners.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DocumentReader } from './viewer-doc.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('updates once after several quick changes, and never for selecting or hovering', () => {
  const listeners = new Map<string, () => void>()
  const hear = (topic: string, listener: () => void) => {
    listeners.set(topic, listener)
    return () => void listeners.delete(topic)
  }
  const ed = { engine: { destroyed: false, on: hear }, store: { subscribe: hear } }
  const reader = new DocumentReader(ed as unknown as ConstructorParameters<typeof DocumentReader>[0])
  const told = vi.fn()
  // A subscriber is needed here: without one, a change drops the document at once and starts no
  // timer.
  reader.subscribe(told)
  const first = reader.get()
  expect([...listeners.keys()].filter((topic) => /selection|hover|camera/.test(topic))).toEqual([])
  // The first change starts the 120 ms timer and the later ones don't restart it. After 10 steps
  // of 10 ms it is still pending, and the next 20 ms complete it.
  for (let i = 0; i < 10; i++) {
    listeners.get('NODES_CHANGED')!()
    vi.advanceTimersByTime(10)
  }
  expect(reader.get()).toBe(first)
  vi.advanceTimersByTime(20)
  expect(told).toHaveBeenCalledTimes(1)
  expect(reader.get()).not.toBe(first)
  vi.advanceTimersByTime(1000)
  expect(told).toHaveBeenCalledTimes(1)
  reader.dispose()
  expect(listeners.size).toBe(0)
})
