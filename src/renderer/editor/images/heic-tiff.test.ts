/*
 * Converts a HEIC photo, a tiny TIFF and unreadable input to PNG, then checks size and corner
 * colours by unpacking the PNG by hand. This works because the converter writes 8-bit RGBA rows,
 * each after a zero filter byte, into a single IDAT chunk.
 */
import { readFileSync } from 'node:fs'
import { unzlibSync } from 'fflate'
import { encodeImage } from 'utif2'
import { expect, test } from 'vitest'
import { convertHeicOrTiffToPng } from './heic-tiff.ts'

/** Returns the size of a PNG, and the colours of its first and last pixel. */
function seen(png: Uint8Array) {
  const view = new DataView(png.buffer, png.byteOffset)
  const [width, height] = [view.getUint32(16), view.getUint32(20)]
  const at = Buffer.from(png).indexOf('IDAT')
  // A chunk's length stands in the four bytes before its name, and its data follows the name.
  const rows = unzlibSync(png.subarray(at + 4, at + 4 + view.getUint32(at - 4)))
  return { width, height, first: [...rows.subarray(1, 4)], last: [...rows.subarray(-4, -1)] }
}
const isNear = (color: number[], wanted: number[]) =>
  color.every((part, i) => Math.abs(part - wanted[i]!) < 30)

test('reads a HEIC photo', async () => {
  const photo = await convertHeicOrTiffToPng(readFileSync(new URL('half.heic', import.meta.url)))
  const { width, height, first, last } = seen(photo!.png)
  expect([width, height]).toEqual([64, 32])
  expect([isNear(first, [255, 0, 0]), isNear(last, [0, 0, 255])]).toEqual([true, true])
})

test('rotates a TIFF scan upright', async () => {
  const [red, blue] = [
    [255, 0, 0, 255],
    [0, 0, 255, 255],
  ]
  // Orientation 6 turns this 3 × 1 row into a 1 × 3 column: output row y reads source column y, so
  // red stays first.
  const scan = new Uint8Array(
    encodeImage(Uint8Array.from([...red!, ...red!, ...blue!]), 3, 1, { t274: [6] } as never),
  )
  expect(seen((await convertHeicOrTiffToPng(scan))!.png)).toEqual({
    width: 1,
    height: 3,
    first: [255, 0, 0],
    last: [0, 0, 255],
  })
})

test('returns null for broken files and other formats', async () => {
  const photo = readFileSync(new URL('half.heic', import.meta.url))
  // The second input passes the TIFF signature check but has no usable content; the third matches
  // no signature.
  for (const bytes of [photo.subarray(0, 300), Buffer.from('II*\0 and nothing'), Buffer.from('Dear all')])
    expect(await convertHeicOrTiffToPng(new Uint8Array(bytes))).toBeNull()
})
