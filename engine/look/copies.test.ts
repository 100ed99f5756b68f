/*
 * Checks how copies of pictures in memory are made, reused, shrunk and freed. A stubbed
 * OffscreenCanvas supplies the same pixels for every picture, so sizes, object identity and
 * counters show what happened. The copies and their byte total are shared by the whole module, so
 * each test clears them with dropCopies before it ends.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import { keepLess } from '../room.ts'
import {
  carryCopies,
  copyCount,
  copyShortages,
  dropCopies,
  expectCopies,
  imageFor,
  recoloured,
} from './copies.ts'
import { startLookInNode } from './fixture.ts'
import type { Picture } from './pictures.ts'

const SIDE = 5000

beforeAll(async () => {
  await startLookInNode()
  // all images get the same pixels, as these tests only check which copies exist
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

const photo = (side = SIDE): Picture => ({
  width: side,
  height: side,
  held: side,
  source: {} as ImageBitmap,
  image: null,
  flags: 0,
})

test('many large photos drawn at the same time get copies of at least half their size, which are then kept', () => {
  const all = Array.from({ length: 220 }, (_, i) => photo(i < 200 ? 64 : SIDE))
  const sides = () => all.map((each) => imageFor(each, true, each.held, false)!.width() / each.width)
  // This pass only settles the sizes: early photos get full copies, which later ones push out to
  // get their share of the room.
  sides()
  // Twenty full copies of 100 MB each would exceed the 768 MiB of MOST_AT_ONCE, while at half the
  // side each takes 25 MB and all fit.
  expect(Math.min(...sides())).toBe(0.5)
  const before = copyShortages()
  expect(sides()).toEqual(sides())
  expect(copyShortages()).toBe(before)
  dropCopies()
})

test('large photos drawn at the same time keep their copies, while copies of older ones are freed', () => {
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0)
  const before = copyShortages()
  const photos = [photo(), photo(), photo()]
  const draw = (each: Picture, exact = false) => imageFor(each, true, SIDE, exact)!
  const drawn = photos.map((each) => draw(each))
  // compares the objects themselves, as all copies have equal pixels
  expect(photos.every((each, i) => draw(each) === drawn[i])).toBe(true)
  expect(copyShortages()).toBe(before)
  clock.mockReturnValue(3_600_000)
  // One call of makeRoom frees all three older copies, so the number of shortages rises by one,
  // not three.
  draw(photo())
  expect(copyShortages()).toBe(before + 1)
  expect(draw(photos[0]!) === drawn[0]).toBe(false)

  // if memory is scarce, the canvas uses smaller copies of photos, but an export doesn't
  keepLess()
  draw(photos[1]!)
  expect(draw(photos[2]!).width()).toBeLessThan(SIDE)
  // With `exact`, makeRoom answers true even beyond the limit, so the size isn't halved.
  expect(draw(photos[2]!, true).width()).toBe(SIDE)
  dropCopies()
  clock.mockRestore()
})

test('a copy created in a worker is transferred in steps, and drawn with the same pixels', () => {
  const each = photo(2000)
  const pixels = new Uint8ClampedArray(1000 * 1000 * 4).map((_, i) => (i % 4 === 3 ? 255 : i % 251))
  let time = 0
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => time++)
  // Passes a slice, as carryCopies detaches the buffer afterwards and the comparison below still
  // needs the pixels.
  expectCopies(each, [{ width: 1000, height: 1000, pixels: pixels.slice() }])
  // Each reading advances the clock by 1, so at most two of the four steps of 1 MiB are done
  // before it reaches 2.
  expect(carryCopies(each, 2)).toBe(false)
  expect(carryCopies(each, Number.POSITIVE_INFINITY)).toBe(true)
  clock.mockRestore()
  const image = imageFor(each, true, 900, false)!
  const drawn = image.readPixels(0, 0, { ...image.getImageInfo(), colorSpace: image.getColorSpace() })!
  expect(Buffer.compare(drawn as Uint8Array, new Uint8Array(pixels.buffer))).toBe(0)
  dropCopies()
})

test('dragging a slider for a photo’s colours doesn’t keep a copy for each step', () => {
  const each = photo(2000)
  const copy = imageFor(each, true, 2000, false)!
  const recolour = vi.fn()
  const [layer, other] = [{}, {}]
  recoloured(other, each, copy, 'its own', recolour)
  for (let step = 0; step < 9; step++) recoloured(layer, each, copy, `step ${step}`, recolour)
  expect(copyCount()).toBe(3)
  expect(recoloured(other, each, copy, 'its own', recolour)).not.toBeNull()
  expect(recoloured(layer, each, copy, 'step 8', recolour)).not.toBeNull()
  expect(recolour).toHaveBeenCalledTimes(10)
  // the total for all layers is limited too
  for (let i = 0; i < 9; i++) recoloured({}, each, copy, `layer ${i}`, recolour)
  // A recoloured copy takes 16,000,000 bytes, so two fit into the 32 MiB of MOST_RECOLOURED beside
  // the original, and a third pushes out the oldest.
  expect(copyCount()).toBe(3)
  dropCopies()
  expect(copyCount()).toBe(0)
})
