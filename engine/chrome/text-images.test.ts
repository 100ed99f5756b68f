/*
 * Draws ranges of numbered names through one `TextImages` with a stubbed pen and counts the text
 * drawings per frame. Each stands for one image rendered, since a cached image is drawn without
 * `drawText`.
 */
import { expect, test, vi } from 'vitest'
import type { Surfaces } from '../paint/surfaces.ts'
import type { CanvasPen } from './pen.ts'
import { TextImages } from './text-images.ts'

test('each name is rendered into an image only once, even if there are thousands', () => {
  const canvas = { clear() {}, scale() {}, save() {}, restore() {}, drawPaint() {} }
  const surface = { getCanvas: () => canvas, width: () => 9, height: () => 99 }
  const surfaces = { createSurface: () => surface, release() {}, pixels: () => new Int32Array(9) }
  const room = { renew: () => new Int32Array(9), width: 3, left: 0, top: 0, right: 3, bottom: 3 }
  const text = vi.fn()
  const pen = {
    canvas,
    ratio: 1,
    room,
    instance: { theme: 'DARK' },
    kit: {},
    begin() {},
    measure: () => 9,
    fillPaint() {},
    drawText: text,
  }
  const stamps = new TextImages(surfaces as unknown as Surfaces)
  let refused = 0
  const frame = (from: number, to: number) => {
    text.mockClear()
    stamps.freeUnusedIfFull()
    refused = 0
    for (let i = from; i < to; i++)
      if (!stamps.draw(pen as unknown as CanvasPen, { text: `${i}`, x: 0, y: 0 }, '', 11)) refused++
    return text.mock.calls.length
  }
  expect(frame(0, 8500)).toBe(8000)
  expect(frame(0, 8500)).toBe(0)
  expect(refused).toBe(500)
  // names in another part of the page replace the cached ones that are out of view
  frame(7900, 8500)
  // The frame before showed only 7900 to 7999 and refused the rest, because all 8000 images had
  // been shown before it. This time the 7900 unshown ones are freed, and the 100 that stay leave
  // room for the 500 new names.
  expect(frame(7900, 8500)).toBe(500)
})
