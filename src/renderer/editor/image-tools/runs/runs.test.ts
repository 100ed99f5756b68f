import { expect, test } from 'vitest'
import { blankImage, type PixelImage } from '../pixels/pixel-image.ts'
import { inputSizeForBoost, overlappingTilesOf, upscaleImage } from './boost.ts'
import { cutOutSubject, removeBackground } from './cut-out.ts'
import { inpaintMasked, inpaintRegion } from './erase.ts'
import type { RunModel } from './tensors.ts'

/**
 * Red holds x and green holds y, so a result can be compared with its own coordinates. This works
 * up to 255, the largest value of a byte.
 */
const ramp = (width: number, height: number, alpha = (_x: number, _y: number) => 255): PixelImage => {
  const image = blankImage(width, height)
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) image.data.set([x, y, 90, alpha(x, y)], (y * width + x) * 4)
  return image
}

/** Simulates the upscaling model. Repeats each pixel four times in both directions. */
const enlarge: RunModel = async (_, [input]) => {
  const [, , h, w] = input!.dims as [number, number, number, number]
  const data = new Float32Array(3 * 16 * w * h)
  for (let i = 0; i < data.length; i++) {
    // The tensor holds one colour plane after the other, so the index splits into column, row and
    // plane. For a 128 × 128 input the output is 512 wide: index 2053 is x 5, y 4 in plane 0,
    // which reads input pixel (1, 1) at index 129.
    const [x, y, c] = [i % (4 * w), Math.floor(i / (4 * w)) % (4 * h), Math.floor(i / (16 * w * h))]
    data[i] = Number(input!.data[c * w * h + (y >> 2) * w + (x >> 2)])
  }
  return [{ data, dims: [1, 3, 4 * h, 4 * w] }]
}

test('joins tiles without a seam, and keeps transparent parts transparent', async () => {
  const image = ramp(200, 150, (x) => (x < 50 ? 0 : 255))
  // The transparent pixels contain blue, which must not show in the visible ones.
  for (let i = 0; i < image.data.length; i += 4) if (!image.data[i + 3]) image.data[i + 2] = 255
  const told: number[] = []
  const options = { model: 'upscaler', run: enlarge, signal: new AbortController().signal }
  const out = await upscaleImage(image, { ...options, onTile: (done, total) => told.push(done / total) })
  expect([out.width, out.height, told]).toEqual([800, 600, [0.25, 0.5, 0.75, 1]])
  let worst = 0
  for (let y = 0; y < 600; y++) {
    // The transparent part ends at x = 50, which is 200 after enlarging. Starting at 210 leaves
    // out the edge itself, where alpha may be soft.
    for (let x = 210; x < 800; x++) {
      const at = (y * 800 + x) * 4
      worst = Math.max(worst, Math.abs(out.data[at]! - (x >> 2)), Math.abs(out.data[at + 1]! - (y >> 2)))
    }
  }
  expect(worst).toBe(0)
  const alpha = (x: number) => out.data[(300 * 800 + x) * 4 + 3]
  expect([alpha(100), alpha(190), alpha(210), alpha(700)]).toEqual([0, 0, 255, 255])
  // Column 199 is the last one on the transparent side. The visible pixels have blue 90, so a
  // value near 255 would mean that the hidden blue had survived beside the edge.
  expect(out.data[(300 * 800 + 199) * 4 + 2]).toBeLessThan(100)
})

test('reduces a boosted photo to its final size tile by tile, without visible steps', async () => {
  const options = { model: 'upscaler', run: enlarge, signal: new AbortController().signal, onTile() {} }
  const out = await upscaleImage(ramp(200, 150), options, { width: 500, height: 375 })
  expect([out.width, out.height]).toEqual([500, 375])
  let worst = 0
  for (let y = 0; y < 375; y++)
    for (let x = 0; x < 500; x++) {
      const at = (y * 500 + x) * 4
      // Pixel centres are compared, hence the halves. The final size is 2.5 times the input, so
      // column 250 should show 250.5 / 2.5 - 0.5 = 99.7.
      worst = Math.max(worst, Math.abs(out.data[at]! - ((x + 0.5) / 2.5 - 0.5)), out.data[at + 3]! - 255)
      worst = Math.max(worst, Math.abs(out.data[at + 1]! - ((y + 0.5) / 2.5 - 0.5)))
    }
  // The result may differ from a smooth gradient by less than one step, because pixels are repeated.
  expect(worst).toBeLessThan(1)
})

test('doesn’t run the model for plain tiles', async () => {
  // A coloured shape on a white background. The right part of the image is transparent.
  const image = ramp(500, 20, (x) => (x < 300 ? 255 : 0))
  for (let i = 0; i < image.data.length; i += 4)
    if (Math.abs(((i >> 2) % 500) - 60) > 20) image.data.fill(255, i, i + 3)
  let runs = 0
  const run: RunModel = (...given) => {
    runs++
    return enlarge(...given)
  }
  const options = { model: 'upscaler', run, signal: new AbortController().signal, onTile() {} }
  const { data } = await upscaleImage(image, options)
  // The model runs once for the shape. For the tile with the transparent edge it runs twice: for the colours and for
  // alpha.
  expect(runs).toBe(3)
  const [white, clear] = [0xffffffff, 0x00ffffff]
  // Views output row 40, which comes from input row 10, as one number per pixel. On little-endian
  // machines alpha is the highest byte, so `clear` is white with alpha 0. Columns 1199 and 1200
  // lie on either side of the edge at input column 300.
  const pixels = new Uint32Array(data.buffer, 40 * 2000 * 4, 2000)
  expect([480, 900, 1199, 1200, 1900].map((x) => pixels[x])).toEqual([white, white, white, clear, clear])
})

test('stops after the current tile when the user cancels a boost', async () => {
  const stop = new AbortController()
  let runs = 0
  const run: RunModel = (...given) => {
    runs++
    // Aborts while the first tile is still being processed. An image 300 px wide needs three
    // tiles, so a single run proves that the others were skipped.
    stop.abort(new Error('Cancelled.'))
    return enlarge(...given)
  }
  const options = { model: 'upscaler', run, signal: stop.signal, onTile() {} }
  await expect(upscaleImage(ramp(300, 20), options)).rejects.toThrow('Cancelled.')
  expect(runs).toBe(1)
})

test('calculates the sizes of tiles, passes and erased regions', () => {
  // The last tile moves back to end at the border, 300 - 128 = 172, instead of becoming narrower.
  expect(overlappingTilesOf(300, 128).map(({ x }) => x)).toEqual([0, 112, 172])
  expect(overlappingTilesOf(129, 5).map(({ x, width, height }) => [x, width, height])).toEqual([
    [0, 128, 5],
    [1, 128, 5],
  ])
  expect(inputSizeForBoost(1000, 500)).toEqual({ width: 1000, height: 500 })
  expect(inputSizeForBoost(2000, 1000)).toEqual({ width: 1024, height: 512 })
  // Twice the erased size would be 10, so the minimum of 64 applies. The width is then limited to
  // the image's 40, and the corner is clamped to 0.
  expect(inpaintRegion({ x: 0, y: 0, width: 5, height: 5 }, 40, 400)).toEqual({
    x: 0,
    y: 0,
    width: 40,
    height: 64,
  })
})

test('erases nothing further than 8 px from the lasso, whatever range of colour values the model returns', async () => {
  const image = ramp(200, 200)
  const mask = new Uint8Array(200 * 200)
  for (let y = 90; y < 110; y++) mask.fill(255, y * 200 + 90, y * 200 + 110)
  for (const full of [1, 255]) {
    const out = await inpaintMasked(image, mask, async () => [
      { data: new Float32Array(3 * 512 * 512).fill(full), dims: [1, 3, 512, 512] },
    ])
    for (let y = 0; y < 200; y++)
      for (let x = 0; x < 200; x++)
        if (Math.max(90 - x, x - 109, 90 - y, y - 109) > 8)
          if (out.data[(y * 200 + x) * 4] !== x) throw new Error(`changed at ${x}, ${y}`)
    expect([...out.data.subarray((100 * 200 + 100) * 4, (100 * 200 + 100) * 4 + 4)]).toEqual([
      255, 255, 255, 255,
    ])
  }
  const empty = new Uint8Array(200 * 200)
  // `toBe` requires the very same image object, not an equal copy.
  expect(await inpaintMasked(image, empty, enlarge)).toBe(image)
  expect(await cutOutSubject(image, empty, enlarge)).toBeNull()
})

test('if the model finds no subject, cuts out the whole lasso, and removes no background', async () => {
  const image = ramp(100, 100)
  const lasso = new Uint8Array(100 * 100)
  for (let y = 30; y < 70; y++) lasso.fill(255, y * 100 + 30, y * 100 + 70)
  const sure = (share: number): RunModel => {
    // Marks the first rows as subject. A share of 0.5 fills the upper half, and 0.001 fills 1048
    // values, little more than one row and below the 1% that counts as a subject.
    const data = new Float32Array(1024 * 1024).fill(1, 0, 1024 * 1024 * share)
    return async () => [{ data, dims: [1, 1, 1024, 1024] }]
  }
  const alphas = async (share: number) => {
    const { image: cut, rect } = (await cutOutSubject(image, lasso, sure(share)))!
    // The cut-out starts at `rect`, so image coordinates must be shifted before they are looked
    // up.
    const alpha = (x: number, y: number) => cut.data[((y - rect.y) * rect.width + x - rect.x) * 4 + 3]
    return [alpha(50, 35), alpha(50, 65)]
  }
  // Both points are inside the lasso, but only y = 35 is in the upper half that the model marked.
  expect(await alphas(0.5)).toEqual([255, 0])
  expect(await alphas(0.001)).toEqual([255, 255])
  expect(await removeBackground(image, sure(0.001))).toBeNull()
  expect((await removeBackground(image, sure(0.5)))?.data[3]).toBe(255)
})
