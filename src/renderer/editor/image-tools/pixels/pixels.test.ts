/*
 * Checks the pixel functions on tiny synthetic images whose results can be worked out by hand. The
 * helpers build an image from a formula or a mask from text rows, then turn results back into
 * plain arrays or text for comparison. Each test makes its own input, so the tests share no
 * changing state. Some expected values are exact, while those for blurring and seams are partly
 * limits on the difference between pixels.
 */
import { describe, expect, test } from 'vitest'
import { blurAndPixelateMasked, gaussianBlur, pixelate } from './blur.ts'
import { expandCanvas, marginsForAspect, pasteOriginalOverGenerated } from './expand.ts'
import { drawAtImageResolution, drawImageInLayer, rasterizeAreaInImage } from './image-in-layer.ts'
import { blendMasked, blurMask, growMask, maskBounds, rasterizePolygon } from './mask.ts'
import { blankImage, cropImage, growRectWithinImage, type PixelImage, pasteImage } from './pixel-image.ts'
import { resizeImage, resizeMask } from './resize.ts'

type Pixel = [number, number, number, number]
function picture(width: number, height: number, at: (x: number, y: number) => Pixel): PixelImage {
  const image = blankImage(width, height)
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) image.data.set(at(x, y), (y * width + x) * 4)
  return image
}
const pixel = ({ data, width }: PixelImage, x: number, y: number) => [
  ...data.subarray((y * width + x) * 4, (y * width + x) * 4 + 4),
]
/**
 * The products are taken modulo 256 because the image bytes clamp: at x = 7, 37 * 7 = 259 would
 * otherwise stay at 255, and wide images would become flat there.
 */
const photo = (width: number, height: number) =>
  picture(width, height, (x, y) => [(x * 37) % 256, (y * 53) % 256, (x * y * 11) % 256, 255])
const maskOf = (rows: string[]) => Uint8Array.from([...rows.join('')], (c) => (c === '#' ? 255 : 0))
/**
 * Any value other than 0 becomes "#", so this shows the shape of a mask but not its strength.
 */
const shown = (mask: ArrayLike<number>, width: number) =>
  Array.from({ length: mask.length / width }, (_, y) =>
    Array.from({ length: width }, (_, x) => (mask[y * width + x] ? '#' : '.')).join(''),
  )

describe('resizing', () => {
  test('keeps a red pixel pure red among transparent ones', () => {
    const image = picture(2, 2, (x, y) => (x + y === 0 ? [255, 0, 0, 255] : [0, 0, 0, 0]))
    // Alpha is the average of one opaque and three transparent pixels: 255 / 4 = 63.75, rounded to
    // 64. The red stays at 255 only if colours are weighted by alpha.
    expect(pixel(resizeImage(image, 1, 1), 0, 0)).toEqual([255, 0, 0, 64])
    expect(pixel(resizeImage(image, 3, 3), 1, 1).slice(0, 3)).toEqual([255, 0, 0])
  })
  test('copies an image of the same size, and never returns less than one pixel', () => {
    const image = photo(5, 4)
    const same = resizeImage(image, 5, 4)
    expect(same).toEqual(image)
    expect(same.data).not.toBe(image.data)
    const least = resizeImage(image, 0.4, 0)
    expect([least.width, least.height]).toEqual([1, 1])
    // The two middle values lie a quarter and three quarters of the way from 0 to 255: 63.75 and
    // 191.25 before rounding.
    expect([...resizeMask(Uint8Array.of(0, 255), 2, 1, 4, 1)]).toEqual([0, 64, 191, 255])
  })
})

describe('masks', () => {
  test('select the pixels whose centres are inside the lasso', () => {
    const corner = [
      { x: 0.5, y: 0 },
      { x: 3.5, y: 0 },
      { x: 3.5, y: 2 },
      { x: 0.5, y: 2 },
    ]
    // The edges at 0.5 and 3.5 run exactly through pixel centres, and both count as inside:
    // columns 0 to 3 are filled.
    expect(shown(rasterizePolygon(corner, 5, 3), 5)).toEqual(['####.', '####.', '.....'])
    // Two points don't enclose an area, so the mask stays empty and has no bounds.
    expect(maskBounds(rasterizePolygon(corner.slice(0, 2), 5, 3), 5, 3)).toBeNull()
    const away = corner.map(({ x, y }) => ({ x: x + 9, y }))
    expect(maskBounds(rasterizePolygon(away, 5, 3), 5, 3)).toBeNull()
  })
  test('grow into corners, and fade twice as far when softened', () => {
    const dot = maskOf(['.....', '.....', '..#..', '.....', '.....'])
    expect(shown(growMask(dot, 5, 5, 1), 5)).toEqual(['.....', '.###.', '.###.', '.###.', '.....'])
    // Two averaging passes of radius 1 reach 2 pixels, just enough to get from the centre to the
    // corners. A corner receives 255 / 81, which rounds to 3.
    expect(blurMask(dot, 5, 5, 1).every((value) => value > 0)).toBe(true)
    // Lines are continued with their outermost value, so a full mask doesn't fade at the image's
    // border.
    expect(blurMask(new Uint8Array(25).fill(255), 5, 5, 2).every((value) => value === 255)).toBe(true)
    for (const change of [growMask, blurMask]) {
      expect(change(dot, 5, 5, 0)).toEqual(dot)
      expect(change(dot, 5, 5, 0)).not.toBe(dot)
    }
    expect(maskBounds(dot, 5, 5)).toEqual({ x: 2, y: 2, width: 1, height: 1 })
  })
  test('limit which pixels are blended in', () => {
    const base = photo(4, 4)
    const over = picture(2, 2, () => [1, 2, 3, 4])
    // At x = 3 only the left column of the overlay fits into the base, so the right one is cut
    // off.
    const out = blendMasked(base, over, Uint8Array.of(255, 0, 255, 0), 3, 2)
    expect(pixel(out, 3, 2)).toEqual([1, 2, 3, 4])
    expect(pixel(out, 2, 2)).toEqual(pixel(base, 2, 2))
    expect(pixel(blendMasked(base, over, new Uint8Array(4).fill(255), -1, -1), 0, 0)).toEqual([1, 2, 3, 4])
  })
})

describe('blurring', () => {
  test('leaves areas of one colour and transparent areas unchanged', () => {
    const plain = picture(9, 9, () => [10, 20, 30, 255])
    expect(gaussianBlur(plain, 2)).toEqual(plain)
    // Colours under zero alpha are lost when multiplied by alpha, so the result is a blank image
    // and not [9, 9, 9, 0].
    expect(
      gaussianBlur(
        picture(4, 4, () => [9, 9, 9, 0]),
        1,
      ),
    ).toEqual(blankImage(4, 4))
    // The block is cut to the image's 2 pixels. Premultiplied red averages 100 and alpha 127.5, so
    // red returns to 100 * 255 / 127.5 = 200.
    expect(
      pixel(
        pixelate(
          picture(2, 1, (x) => [200, 0, 0, x * 255]),
          4,
        ),
        0,
        0,
      ),
    ).toEqual([200, 0, 0, 128])
  })
  test('makes text unreadable', () => {
    // Vertical strokes of 3 px, half as high as the label, stand in for text.
    const label = picture(200, 60, (x, y) =>
      x % 8 < 3 && y > 15 && y < 45 ? [0, 0, 0, 255] : [255, 255, 255, 255],
    )
    const corners = [
      { x: 20, y: 10 },
      { x: 180, y: 10 },
      { x: 180, y: 50 },
      { x: 20, y: 50 },
    ]
    // The area is 160 × 40 px, which gives a standard deviation of 0.12 * 40 = 4.8. That is below
    // the limit for blurring at full size.
    const out = blurAndPixelateMasked(label, rasterizePolygon(corners, 200, 60))
    const row = Array.from({ length: 100 }, (_, i) => pixel(out, 50 + i, 30)[0]!)
    expect(Math.max(...row) - Math.min(...row)).toBeLessThan(12)
  })
  test('changes nothing outside the lasso', () => {
    const image = photo(60, 40)
    const mask = rasterizePolygon(
      [
        { x: 10, y: 10 },
        { x: 50, y: 12 },
        { x: 30, y: 35 },
      ],
      60,
      40,
    )
    const out = blurAndPixelateMasked(image, mask)
    const changed = mask.map((_, i) =>
      Number(image.data.subarray(i * 4, i * 4 + 4).some((v, k) => v !== out.data[i * 4 + k])),
    )
    expect(changed.every((value, i) => !value || mask[i])).toBe(true)
    // The triangle covers about 480 pixels. Without this lower limit, the check above would also
    // pass if nothing were blurred.
    expect(changed.reduce((a, b) => a + b, 0)).toBeGreaterThan(400)
    expect(blurAndPixelateMasked(image, new Uint8Array(2400))).toEqual(image)
  })
})

describe('expanding', () => {
  test.each([
    [100, 100, 2, [50, 0, 50, 0]],
    [100, 50, 1, [0, 25, 0, 25]],
    [101, 100, 1, [0, 0, 0, 1]],
    [100, 100, 0, [0, 0, 0, 0]],
    [100, 100, Number.NaN, [0, 0, 0, 0]],
  ])('%i × %i to %d', (width, height, aspect, expected) => {
    // For 101 × 100 to 1, one row is missing. Half of it is rounded down at the top and up at the
    // bottom, giving 0 and 1.
    const { left, top, right, bottom } = marginsForAspect(width, height, aspect)
    expect([left, top, right, bottom]).toEqual(expected)
  })
  test('keeps the original pixels exactly, and hides the seam around them', () => {
    const source = picture(40, 30, (x, y) => [100 + x, 100 + y, 100, 255])
    const { canvas, mask, at } = expandCanvas(source, { left: 40, top: 0, right: 5, bottom: 3 })
    expect([canvas.width, canvas.height, at]).toEqual([85, 33, { x: 40, y: 0 }])
    expect([pixel(mask, 39, 0)[3], pixel(mask, 40, 0)[3]]).toEqual([0, 255])
    // The answer has twice the size of the canvas, so it must be scaled down before the original
    // is inserted.
    const answer = picture(170, 66, () => [60, 60, 60, 255])
    const out = pasteOriginalOverGenerated(answer, source, 85, 33, at)
    expect(cropImage(out, { ...at, width: 40, height: 30 })).toEqual(source)
    // Red is 60 outside and 100 inside. One pixel from the border, 23/24 of the difference of 40
    // is added, which gives 98.
    expect(Math.abs(pixel(out, 39, 15)[0]! - pixel(out, 40, 15)[0]!)).toBeLessThan(5)
    // This pixel is 38 px from the original, beyond the 24 px band, so it keeps its generated
    // colour.
    expect(pixel(out, 2, 15)).toEqual([60, 60, 60, 255])
  })
  test('clips rectangles and pasted images at the edges', () => {
    expect(growRectWithinImage({ x: 1, y: 5, width: 3, height: 3 }, 4, 10, 10)).toEqual({
      x: 0,
      y: 1,
      width: 8,
      height: 9,
    })
    const target = blankImage(2, 2)
    // Only the source's top row fits, without its first pixel, so source pixel (1, 0) lands at (0,
    // 1).
    pasteImage(target, photo(3, 3), -1, 1)
    expect([pixel(target, 0, 1), pixel(target, 0, 0)]).toEqual([pixel(photo(3, 3), 1, 0), [0, 0, 0, 0]])
  })
})

describe('an image in its layer', () => {
  // Red encodes the column and green the row, so a drawn pixel reveals where it came from.
  const arrow = picture(4, 2, (x, y) => [x * 50, y * 200, 0, 255])
  test('is rotated as on the canvas', () => {
    const paint = { imageScaleMode: 'FILL', rotation: 90 }
    const { image, k } = drawAtImageResolution(arrow, { paint, size: { width: 20, height: 40 } })
    expect([image.width, image.height, k]).toEqual([2, 4, 0.1])
    // The left side of the image is now at the top.
    expect([pixel(image, 0, 0)[0], pixel(image, 0, 3)[0]]).toEqual([0, 150])
  })
  test('has transparent bars with "Fit", and is repeated as tiles', () => {
    const fit = drawImageInLayer(
      arrow,
      { paint: { imageScaleMode: 'FIT' }, size: { width: 4, height: 4 } },
      4,
      4,
    )
    expect([0, 1, 2, 3].map((y) => pixel(fit, 0, y)[3])).toEqual([0, 255, 255, 0])
    const tiles = drawImageInLayer(
      arrow,
      { paint: { imageScaleMode: 'TILE' }, size: { width: 8, height: 4 } },
      8,
      4,
    )
    // The 4 × 2 image repeats, so (5, 2) falls on pixel (5 - 4, 2 - 2) of the second tile.
    expect(pixel(tiles, 5, 2)).toEqual(pixel(arrow, 1, 0))
  })
  test('can be changed within an area of its cropped layer', () => {
    // The layer shows only the right half of the image.
    const transform = { m00: 0.5, m01: 0, m02: 0.5, m10: 0, m11: 1, m12: 0 }
    const placement = { paint: { imageScaleMode: 'STRETCH', transform }, size: { width: 100, height: 100 } }
    // The corners must follow the outline. The second side therefore runs from 100 back to 0;
    // otherwise the polygon would cross itself.
    const all = [0, 100].flatMap((x) => (x ? [100, 0] : [0, 100]).map((y) => ({ x, y })))
    expect(shown(rasterizeAreaInImage(all, placement, { width: 4, height: 2 }), 4)).toEqual(['..##', '..##'])
  })
})
