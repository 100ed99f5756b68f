import { createRequire } from 'node:module'
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, expect, test } from 'vitest'
import { resizeAndEncodeImage } from './process-image.ts'
import { readTiff } from './tiff.ts'

/**
 * A TIFF image of 6 × 2 pixels in the form that clipboards contain: compressed with LZW, stored as differences between
 * pixels, and with colours multiplied by their alpha.
 */
const TIFF = Buffer.from(
  'SUkqACgAAACAMgUAB/gCDQeDEKDvt2ABAwiBFqCwiDwqDQxpw+DwEBEAAAEDAAEAAAAGAAAAAQEDAAEAAAACAAAAAgEDAAQAAAD6AAAAAwEDAAEAAAAFAAAABgEDAAEAAAACAAAACgEDAAEAAAABAAAAEQEEAAEAAAAIAAAAEgEDAAEAAAABAAAAFQEDAAEAAAAEAAAAFgEDAAEAAAACAAAAFwEEAAEAAAAgAAAAHAEDAAEAAAABAAAAKQEDAAIAAAAAAAEAPQEDAAEAAAACAAAAPgEFAAIAAAAyAQAAPwEFAAYAAAACAQAAUgEDAAEAAAABAAAAAAAAAAgACAAIAAgAhetRAAAAgADD9agAAAAAAs3MTAAAAAABzcxMAAAAgADNzEwAAAAAAo/C9QAAAAAQNxqgAAAAAAIrhwoAAAAgAA==',
  'base64',
)

let kit: CanvasKit
beforeAll(async () => {
  kit = await createRequire(import.meta.url)('canvaskit-wasm/bin/full/canvaskit.js')()
})

test('reads TIFF images from the clipboard', () => {
  const { width, height, pixels } = readTiff(TIFF)!
  expect([width, height]).toEqual([6, 2])
  const at = (x: number, y: number) => [...pixels.subarray((y * 6 + x) * 4, (y * 6 + x) * 4 + 4)]
  expect([at(0, 0), at(3, 1), at(5, 1)]).toEqual([
    [200, 40, 0, 255],
    [10, 40, 90, 255],
    [10, 40, 90, 128],
  ])
  expect(readTiff(TIFF.subarray(0, 40))).toBeNull()
  expect(readTiff(Buffer.from('II, a text'))).toBeNull()
})

test('resizes, crops and encodes images', () => {
  const png = resizeAndEncodeImage(kit, { bytes: TIFF })!
  expect(png).toMatchObject({ width: 6, height: 2 })
  const sizes = (work: object) => {
    const made = resizeAndEncodeImage(kit, { bytes: png.bytes, ...work })!
    const image = kit.MakeImageFromEncoded(made.bytes)!
    expect([image.width(), image.height()]).toEqual([made.width, made.height])
    return [made.width, made.height]
  }
  expect(sizes({ side: 3 })).toEqual([3, 1])
  expect(sizes({ side: 112 })).toEqual([6, 2])
  expect(sizes({ side: 112, enlarge: true })).toEqual([112, 37])
  expect(sizes({ cut: { x: 1, y: 0, width: 2, height: 2 }, format: 'jpeg' })).toEqual([2, 2])
  expect(resizeAndEncodeImage(kit, { bytes: Buffer.from('no picture at all') })).toBeNull()
})
