import { beforeAll, expect, test, vi } from 'vitest'
import { copyShortages, dropCopies, imageFor } from './copies.ts'
import { startLookInNode } from './fixture.ts'
import type { Picture } from './pictures.ts'

const SIDE = 5000

beforeAll(async () => {
  await startLookInNode()
  // one bitmap after another has the same pixels: only where they are kept counts
  const data = new Uint8ClampedArray(SIDE * SIDE * 4)
  const context = {
    drawImage: () => {},
    getImageData: (_x: number, _y: number, w: number, h: number) => ({ data: data.subarray(0, w * h * 4) }),
  }
  vi.stubGlobal(
    'OffscreenCanvas',
    class {
      getContext = () => context
    },
  )
}, 60_000)

test('large photos that are drawn together keep their copies, and older ones make room', () => {
  const photo = (): Picture => ({
    width: SIDE,
    height: SIDE,
    held: SIDE,
    source: {} as ImageBitmap,
    image: null,
    flags: 0,
  })
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0)
  const [first, ...others] = [photo(), photo(), photo()]
  const drawn = [first!, ...others].map((each) => imageFor(each, true, SIDE, false))
  expect([first!, ...others].map((each) => imageFor(each, true, SIDE, false))).toEqual(drawn)
  expect(copyShortages()).toBe(0)
  clock.mockReturnValue(3_600_000)
  imageFor(photo(), true, SIDE, false)
  expect(copyShortages()).toBe(1)
  expect(imageFor(first!, true, SIDE, false)).not.toBe(drawn[0])
  dropCopies()
  clock.mockRestore()
})
