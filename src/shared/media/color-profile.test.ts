/*
 * Builds tiny image files and colour profiles byte by byte and checks which profile is detected
 * and which bytes are left for decoding. Tags from `colorants` or `named` go through `icc` to
 * become a profile, which is then classified directly or embedded in a PNG, JPEG or WebP. The
 * files hold only what the parsers read, so they aren't decodable images.
 */
import { deflateSync } from 'node:zlib'
import { describe, expect, test } from 'vitest'
import {
  classifyIccProfile,
  isAnimatedGif,
  prepareImageForDecoding,
  removeSrgbColorChunks,
} from './color-profile.ts'

const ascii = (text: string) => [...text].map((c) => c.charCodeAt(0))
/**
 * Big-endian, as in PNG and ICC data. The unsigned shifts also turn negative numbers into two's
 * complement, which the Z value of red in `P3` needs.
 */
const u32 = (n: number) => [(n >>> 24) & 255, (n >>> 16) & 255, (n >>> 8) & 255, n & 255]
const P3 = [0.515102, 0.241196, -0.00105, 0.291965, 0.692245, 0.041881, 0.157153, 0.066561, 0.784073]
const ADOBE = [0.60974, 0.31111, 0.01947, 0.20528, 0.62567, 0.06087, 0.14919, 0.06322, 0.74457]

/**
 * Lays out a 128-byte header, the tag count, 12 bytes per table entry and then the data. Offsets
 * count from the start of the profile: with three tags, the first data begins at 132 + 36 = 168.
 */
function icc(tags: Record<string, number[]>): Uint8Array {
  const entries = Object.entries(tags)
  let at = 132 + entries.length * 12
  const table = entries.flatMap(([name, data]) => {
    const entry = [...ascii(name), ...u32(at), ...u32(data.length)]
    at += data.length
    return entry
  })
  const head = new Array(128).fill(0)
  // Without this signature at byte 36, no tags are read and the profile counts as unreadable.
  head.splice(36, 4, ...ascii('acsp'))
  return Uint8Array.from([...head, ...u32(entries.length), ...table, ...entries.flatMap(([, data]) => data)])
}
/**
 * Each tag has 20 bytes: the type, four zero bytes and three fixed-point numbers. For example,
 * 0.515102 is stored as 33758, which is the value times 65536.
 */
const colorants = (values: number[]) =>
  Object.fromEntries(
    ['rXYZ', 'gXYZ', 'bXYZ'].map((name, i) => [
      name,
      [
        ...ascii('XYZ '),
        0,
        0,
        0,
        0,
        ...values.slice(i * 3, i * 3 + 3).flatMap((v) => u32(Math.round(v * 65536))),
      ],
    ]),
  )
const named = (name: string) => ({
  desc: [...ascii('desc'), 0, 0, 0, 0, ...u32(name.length + 1), ...ascii(name), 0],
})

/**
 * The length covers only the data. The last four bytes take the place of the checksum, which the
 * parser skips without verifying.
 */
const chunk = (type: string, data: number[] | Uint8Array = []) => [
  ...u32(data.length),
  ...ascii(type),
  ...data,
  0,
  0,
  0,
  0,
]
const png = (...chunks: number[][]) => Uint8Array.from([137, 80, 78, 71, 13, 10, 26, 10, ...chunks.flat()])
const END = chunk('IEND')
/**
 * The compressed data follows a name, its zero terminator and a byte for the compression method.
 */
const iccp = (profile: Uint8Array) => chunk('iCCP', [...ascii('p'), 0, 0, ...deflateSync(profile)])

// The second case moves one value by 0.005, just beyond the tolerance of 0.004. The last has
// readable tags but neither colorants nor a known name, so it can't pass as sRGB.
test.each([
  ['Display P3', colorants(P3), 'DISPLAY_P3'],
  ['nearly Display P3', colorants(P3.map((v, i) => (i === 4 ? v + 0.005 : v))), 'OTHER'],
  ['a wide printing space', colorants(ADOBE), 'OTHER'],
  ['a name alone', named('Display  P3'), 'DISPLAY_P3'],
  ['the standard’s name', named('sRGB IEC61966-2.1'), 'SRGB'],
  ['ink', { ...named('Coated paper'), A2B0: [0] }, 'OTHER'],
])('a profile of %s', (_, tags, expected) => {
  expect(classifyIccProfile(icc(tags as Record<string, number[]>))).toBe(expected)
})

describe('PNG', () => {
  const types = (bytes: Uint8Array) =>
    String.fromCharCode(...bytes).match(/IHDR|sRGB|gAMA|cHRM|iCCP|IDAT|IEND/g)

  test('loses its colour chunks, unless the browser needs them to convert the colours', async () => {
    const plain = png(chunk('IHDR'), chunk('IDAT'), END)
    // `toBe` checks identity: without colour chunks, the same array is returned rather than a
    // copy.
    expect((await prepareImageForDecoding(plain)).bytes).toBe(plain)
    // The second gAMA chunk comes after the pixel data, where colour chunks are kept, so it has to
    // survive.
    const tagged = png(
      chunk('IHDR'),
      chunk('sRGB', [0]),
      chunk('gAMA', u32(45455)),
      chunk('IDAT'),
      chunk('gAMA', u32(1)),
      END,
    )
    const prepared = await prepareImageForDecoding(tagged)
    expect(types(prepared.bytes)).toEqual(['IHDR', 'IDAT', 'gAMA', 'IEND'])
    const wide = await prepareImageForDecoding(
      png(chunk('IHDR'), iccp(icc(colorants(P3))), chunk('IDAT'), END),
    )
    expect([wide.profile, types(wide.bytes)]).toEqual(['DISPLAY_P3', ['IHDR', 'IDAT', 'IEND']])
    const linear = png(chunk('IHDR'), chunk('gAMA', u32(100000)), chunk('IDAT'), END)
    expect(await prepareImageForDecoding(linear)).toMatchObject({ profile: 'OTHER', bytes: linear })
    // files for the browser's own decoder lose colour chunks only if these specify the usual colours
    expect(await removeSrgbColorChunks(linear)).toBe(linear)
    expect(types(await removeSrgbColorChunks(tagged))).toEqual(['IHDR', 'IDAT', 'gAMA', 'IEND'])
    // a compressed profile that becomes too large is ignored
    const huge = new Uint8Array(17 * 2 ** 20)
    // The data starts with a valid Display P3 profile, so the result SRGB shows that the 16 MiB
    // limit took effect.
    huge.set(icc(colorants(P3)))
    const bomb = await prepareImageForDecoding(png(chunk('IHDR'), iccp(huge), chunk('IDAT'), END))
    expect([bomb.profile, types(bomb.bytes)]).toEqual(['SRGB', ['IHDR', 'IDAT', 'IEND']])
    // The last chunk claims 0x0909 = 2313 bytes but only five follow, so the file is returned
    // whole, including its sRGB chunk.
    const cut = png(chunk('IHDR'), chunk('sRGB', [0]), [0, 0, 9, 9, ...ascii('IDAT'), 1, 2, 3, 4, 5])
    expect((await prepareImageForDecoding(cut)).bytes).toBe(cut)
  })
})

test('joins the parts of a JPEG’s profile by their numbers', async () => {
  const profile = [...icc(colorants(P3))]
  const half = profile.length >> 1
  const piece = (n: number, data: number[]) => {
    // The 16 extra bytes are the length field itself (2), the zero-terminated identifier (12), the
    // part's number and the number of parts.
    const length = data.length + 16
    return [0xff, 0xe2, length >> 8, length & 255, ...ascii('ICC_PROFILE'), 0, n, 2, ...data]
  }
  const jpeg = [
    0xff,
    0xd8,
    ...piece(2, profile.slice(half)),
    ...piece(1, profile.slice(0, half)),
    0xff,
    0xda,
    0,
    2,
  ]
  expect((await prepareImageForDecoding(Uint8Array.from(jpeg))).profile).toBe('DISPLAY_P3')
})

test('finds a WebP’s profile after a chunk of odd length', async () => {
  const profile = icc(colorants(P3))
  const little = (n: number) => u32(n).reverse()
  // The chunk has three bytes of data and one of padding that its size doesn't count. A reader
  // that ignored the padding would look for the next chunk one byte too early.
  const webp = [...ascii('RIFF'), 0, 0, 0, 0, ...ascii('WEBP'), ...ascii('VP8X'), ...little(3), 1, 2, 3, 0]
  expect(
    (
      await prepareImageForDecoding(
        Uint8Array.from([...webp, ...ascii('ICCP'), ...little(profile.length), ...profile]),
      )
    ).profile,
  ).toBe('DISPLAY_P3')
})

test('a GIF with two images is animated', () => {
  // 0x80 announces a colour table of two entries, whose six bytes end the header.
  const head = [...ascii('GIF89a'), 1, 0, 1, 0, 0x80, 0, 0, 0, 0, 0, 0, 0, 0]
  const extension = [33, 0xf9, 2, 1, 1, 0]
  const frame = [44, 0, 0, 0, 0, 1, 0, 1, 0, 0, 2, 1, 0, 0]
  // Extensions before and after the frame don't count as images.
  expect(isAnimatedGif(Uint8Array.from([...head, ...extension, ...frame, ...extension, 59]))).toBe(false)
  expect(isAnimatedGif(Uint8Array.from([...head, ...extension, ...frame, ...frame, 59]))).toBe(true)
})
