/*
 * Checks how far a caption is shifted to stay in view, and when it gets no shift at all.
 */
import { expect, test } from 'vitest'
import { keepCaptionInView } from './caption.ts'

test('keeps a caption in view without moving it out of its box', () => {
  const view = { left: 100, top: 0, right: 900, bottom: 600 }
  const moved = (x: number, y: number, { turned = false, seen = true } = {}) => {
    // The old transform shows that an empty result was really written.
    const caption = { offsetLeft: 8, offsetTop: 272, offsetWidth: 84, style: { transform: 'old' } }
    const at = { m00: 1, m01: turned ? 0.1 : 0, m02: x, m10: 0, m11: 1, m12: y }
    const element = { firstElementChild: caption } as unknown as HTMLElement
    keepCaptionInView(element, at, 400, 300, 2, { x: 0, y: 0 }, seen ? view : null)
    return caption.style.transform
  }
  expect(moved(100, 100)).toBe('')
  expect(moved(0, 100)).toBe('translate(100px, 0px)')
  // The shift ends at 300: 8 + 300 + 84 leaves 8 of the box's width of 400.
  expect(moved(-400, 100)).toBe('translate(300px, 0px)')
  expect(moved(100, 200)).toBe('translate(0px, -100px)')
  // Upwards it ends at 264, which leaves the caption 8 below the top of its box.
  expect(moved(100, 290)).toBe('translate(0px, -264px)')
  expect(moved(0, 200, { turned: true })).toBe('')
  expect(moved(0, 200, { seen: false })).toBe('')
})
