/*
 * Runs `Stamps` on mocked surfaces, frame by frame, and compares how often each mock was called
 * per frame, as well as how many draws returned false.
 */
import { expect, test, vi } from 'vitest'
import type { Surfaces } from '../paint/surfaces.ts'
import type { CanvasPen } from './pen.ts'
import { Stamps } from './stamps.ts'

test('names are made into pictures once, however many there are', () => {
  const canvas = { clear() {}, scale() {} }
  const surfaces = { sheet: vi.fn(() => ({ getCanvas: () => canvas })), lay: vi.fn(), release: vi.fn() }
  const pen = { canvas, ratio: 1, instance: {}, kit: {}, begin() {}, measure: () => 9, text() {} }
  const stamps = new Stamps(surfaces as unknown as Surfaces)
  let refused = 0
  const frame = (from: number, to: number) => {
    // The mocks are cleared but `stamps` is kept, so the counts are those of a single frame while
    // the cache carries over.
    for (const mock of [surfaces.sheet, surfaces.lay, surfaces.release]) mock.mockClear()
    stamps.sweep()
    // Declared outside the helper so that the test can read the last frame's count.
    refused = 0
    for (let i = from; i < to; i++)
      if (!stamps.draw(pen as unknown as CanvasPen, { text: `${i}`, x: 0, y: 0 }, '', 11)) refused++
    return [surfaces.sheet, surfaces.lay, surfaces.release].map(({ mock }) => mock.calls.length)
  }
  expect(frame(0, 1500)).toEqual([1000, 1000, 0])
  expect(frame(0, 1500)).toEqual([0, 1000, 0])
  expect(refused).toBe(500)
  // those of another part of the page take the room of the ones that went out of view
  frame(900, 1500)
  expect(frame(900, 1500)).toEqual([500, 600, 900])
})
