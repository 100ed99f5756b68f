/*
 * Tests which copies of images stay in memory as photos are drawn, recoloured or received from a
 * worker. A stubbed canvas supplies the pixels and, where age matters, a mocked clock supplies the
 * time. The cache is shared by the whole module, so each test frees its copies at the end to leave
 * the next one an empty start.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import { shrinkCaches } from '../cache-limits.ts'
import { startPaintingInNode } from './fixture.ts'
import {
  colorAdjustedCopy,
  countImageCopies,
  countMemoryShortages,
  freeUnusedCopies,
  nativeImageFor,
  registerWorkerCopies,
  transferCopiesToWasm,
} from './image-copies.ts'
import type { DecodedImage } from './images.ts'

/**
 * A full copy takes 5000 × 5000 × 4 = 100,000,000 bytes. One fits the normal limit of 128 MiB, but
 * two don't.
 */
const SIDE = 5000

beforeAll(async () => {
  await startPaintingInNode()
  // all images get the same pixels, as these tests only check which copies exist
  const data = new Uint8ClampedArray(SIDE * SIDE * 4)
  const context = {
    drawImage: () => {},
    // A view of the shared array avoids allocating up to 100 MB for each call.
    getImageData: (_x: number, _y: number, w: number, h: number) => ({ data: data.subarray(0, w * h * 4) }),
  }
  vi.stubGlobal(
    'OffscreenCanvas',
    class {
      getContext = () => context
    },
  )
}, 60_000)

/**
 * Copies are looked up by object identity, so each call stands for a new image. `source` must be
 * set, or `nativeImageFor` would return `image`, which is null.
 */
const photo = (side = SIDE): DecodedImage => ({
  width: side,
  height: side,
  held: side,
  source: {} as ImageBitmap,
  image: null,
  flags: 0,
})

test('many large photos drawn at the same time get copies of at least half their size, which are then kept', () => {
  const all = Array.from({ length: 220 }, (_, i) => photo(i < 200 ? 64 : SIDE))
  const sides = () => all.map((each) => nativeImageFor(each, true, each.held, false)!.width() / each.width)
  // The first round makes all photos count as drawn now. Within 768 MiB, the fair share of the 20
  // large ones is then about 40 MB each: too little for 100 MB, enough for 25 MB at half size.
  sides()
  expect(Math.min(...sides())).toBe(0.5)
  const before = countMemoryShortages()
  expect(sides()).toEqual(sides())
  expect(countMemoryShortages()).toBe(before)
  freeUnusedCopies()
})

test('large photos drawn at the same time keep their copies, while copies of older ones are freed', () => {
  const clock = vi.spyOn(performance, 'now').mockReturnValue(0)
  const before = countMemoryShortages()
  const photos = [photo(), photo(), photo()]
  const draw = (each: DecodedImage, exact = false) => nativeImageFor(each, true, SIDE, exact)!
  const drawn = photos.map((each) => draw(each))
  // compares the objects themselves, as all copies have equal pixels
  expect(photos.every((each, i) => draw(each) === drawn[i])).toBe(true)
  expect(countMemoryShortages()).toBe(before)
  // An hour is far beyond the 30 seconds that count as the same time, so the next photo may push
  // out the first three. It needs 100 MB and the target is 96 MiB, so all three have to go, in a
  // single shortage.
  clock.mockReturnValue(3_600_000)
  draw(photo())
  expect(countMemoryShortages()).toBe(before + 1)
  expect(draw(photos[0]!) === drawn[0]).toBe(false)

  // if memory is scarce, the canvas uses smaller copies of photos, but an export doesn't
  shrinkCaches()
  draw(photos[1]!)
  expect(draw(photos[2]!).width()).toBeLessThan(SIDE)
  expect(draw(photos[2]!, true).width()).toBe(SIDE)
  freeUnusedCopies()
  clock.mockRestore()
})

test('a copy created in a worker is transferred in steps, and drawn with the same pixels', () => {
  const each = photo(2000)
  const pixels = new Uint8ClampedArray(1000 * 1000 * 4).map((_, i) => (i % 4 === 3 ? 255 : i % 251))
  // Each reading advances the clock by one, so the deadline of 2 stops the transfer after at most
  // two of its four steps.
  let time = 0
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => time++)
  // The transfer can detach the buffer it is given, so it gets a slice and `pixels` stays usable
  // for the comparison.
  registerWorkerCopies(each, [{ width: 1000, height: 1000, pixels: pixels.slice() }])
  expect(transferCopiesToWasm(each, 2)).toBe(false)
  expect(transferCopiesToWasm(each, Number.POSITIVE_INFINITY)).toBe(true)
  clock.mockRestore()
  const image = nativeImageFor(each, true, 900, false)!
  const drawn = image.readPixels(0, 0, { ...image.getImageInfo(), colorSpace: image.getColorSpace() })!
  // The stubbed canvas yields only zeros, so equal bytes also prove that the worker's copy was
  // used.
  expect(Buffer.compare(drawn as Uint8Array, new Uint8Array(pixels.buffer))).toBe(0)
  freeUnusedCopies()
})

test('dragging a slider for a photo’s colours doesn’t keep a copy for each step', () => {
  const each = photo(2000)
  const copy = nativeImageFor(each, true, 2000, false)!
  const recolour = vi.fn()
  const [layer, other] = [{}, {}]
  colorAdjustedCopy(other, each, copy, 'its own', recolour)
  for (let step = 0; step < 9; step++) colorAdjustedCopy(layer, each, copy, `step ${step}`, recolour)
  // These are the plain copy, the other layer's copy and the last step's.
  expect(countImageCopies()).toBe(3)
  expect(colorAdjustedCopy(other, each, copy, 'its own', recolour)).not.toBeNull()
  expect(colorAdjustedCopy(layer, each, copy, 'step 8', recolour)).not.toBeNull()
  expect(recolour).toHaveBeenCalledTimes(10)
  // the total for all layers is limited too
  for (let i = 0; i < 9; i++) colorAdjustedCopy({}, each, copy, `layer ${i}`, recolour)
  // Different layers don't replace each other's copies. Here the limit of 32 MiB per image
  // applies, which holds two adjusted copies of 16,000,000 bytes beside the plain one.
  expect(countImageCopies()).toBe(3)
  freeUnusedCopies()
  expect(countImageCopies()).toBe(0)
})
