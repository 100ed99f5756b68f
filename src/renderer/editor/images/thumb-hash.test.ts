/*
 * Checks thumb hashes in both directions: encoding generated pixels and decoding them again, then
 * the input that the helpers reject, turn into null or leave out.
 */
import { expect, test } from 'vitest'
import { bytesToBase64 } from '../../../shared/schema/index.ts'
import {
  placeholderFields,
  rgbaToThumbHash,
  thumbHashToPremultipliedRGBA,
  thumbHashToRGBA,
  toThumbHashBytes,
} from './thumb-hash.ts'

/**
 * Red and green are constant while blue rises from 0 towards 255 over the rows, so there is a
 * gradient to encode.
 */
const picture = (w: number, h: number, alpha = 255) => {
  const rgba = new Uint8Array(w * h * 4)
  for (let i = 0; i < rgba.length; i += 4) rgba.set([200, 100, (i / rgba.length) * 255, alpha], i)
  return rgba
}

test.each([
  [60, 60, 255, 24, 32, 32],
  [60, 60, 128, 25, 32, 32],
  [80, 40, 255, 19, 32, 18],
  [40, 80, 255, 19, 18, 32],
])('%i × %i with alpha %i takes %i bytes and comes back as %i × %i', (w, h, alpha, bytes, width, height) => {
  const hash = rgbaToThumbHash(w, h, picture(w, h, alpha))
  expect(hash).toHaveLength(bytes)
  const { w: backWidth, h: backHeight, rgba } = thumbHashToPremultipliedRGBA(hash)
  expect([backWidth, backHeight]).toEqual([width, height])
  // The colours are multiplied by alpha, so none can be larger than alpha.
  for (let i = 0; i < rgba.length; i += 4) expect(rgba[i]).toBeLessThanOrEqual(rgba[i + 3] as number)
})

test('rejects or ignores invalid input', () => {
  // The wrapper checks only the lower bound and the buffer's length, so this message comes from
  // the library's encoder.
  expect(() => rgbaToThumbHash(101, 10, picture(101, 10))).toThrow("101x10 doesn't fit in 100x100")
  expect(() => rgbaToThumbHash(0, 10, picture(1, 1))).toThrow('bad input')
  // `picture(1, 1)` has 4 bytes, but 10 × 10 pixels need 400.
  expect(() => rgbaToThumbHash(10, 10, picture(1, 1))).toThrow('bad input')
  expect(() => thumbHashToRGBA(new Uint8Array(4))).toThrow('not a ThumbHash')
  // Five bytes are enough to pass the length check, and the width is still 32 although the rest of
  // the hash is cut off.
  expect(thumbHashToRGBA(rgbaToThumbHash(60, 60, picture(60, 60)).slice(0, 5)).w).toBe(32)
  for (const value of [[], ['a'], '', '!!', null, 7]) expect(toThumbHashBytes(value)).toBeNull()
  expect(toThumbHashBytes(bytesToBase64(new Uint8Array([1, 2, 3])))).toEqual(new Uint8Array([1, 2, 3]))
  // An empty hash and a thumbnail id of 39 digits instead of 40 each leave their field out.
  expect(placeholderFields({ thumbHash: new Uint8Array(), thumbnail: { hash: 'a'.repeat(39) } })).toEqual({})
  expect(placeholderFields({ thumbnail: { hash: 'AB'.repeat(20) } }).imageThumbnail?.hash).toEqual(
    new Array(20).fill(0xab),
  )
})
