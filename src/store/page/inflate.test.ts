/*
 * Packs bytes with Node's zlib, unpacks them with `inflateRaw` and compares the two. Further tests
 * check results that share reserved memory, input that ends early and input with flipped bits,
 * where zlib's own unpacking sets the expected outcome.
 */
import { constants, deflateRawSync, inflateRawSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { generateDocument } from '../../../scripts/generate-document.ts'
import { allocateLargeArray, allocateMemoryReserve } from '../../shared/memory-reserve.ts'
import { encodeMessage } from '../../shared/schema/index.ts'
import { inflateRaw } from './inflate.ts'

/**
 * The seed never becomes 0, because the modulus is prime. So `random` stays strictly between 0 and
 * 1, and its logarithm is finite.
 */
let seed = 1
const random = () => (seed = (seed * 48271) % 0x7fffffff) / 0x7fffffff
const made = (length: number, byte: (at: number) => number) =>
  Buffer.from(Array.from({ length }, (_, at) => byte(at)))
const document = (layers: number) => Buffer.from(encodeMessage(generateDocument({ layers })))

/**
 * Level 0 yields stored blocks and `Z_FIXED` the fixed codes, which take separate paths in the
 * decoder.
 */
const PACKINGS = [
  { level: 0 },
  { level: 1 },
  { level: 9 },
  { strategy: constants.Z_FIXED },
  { strategy: constants.Z_HUFFMAN_ONLY },
]

// The repeated pattern outgrows the initial buffer of eight times the input. The periods run from
// 1 to 20 bytes, on both sides of the limit of 4 below which repeats are copied bytewise. With
// `-Math.log2`, each byte value is half as frequent as the one before, which pushes codes past the
// 10 bits of the first table.
test.each([
  ['nothing', Buffer.alloc(0)],
  ['a document', document(2000)],
  ['what hardly shrinks', made(100_000, () => random() * 256)],
  ['what shrinks far more than documents do', Buffer.alloc(300_000, 'pattern')],
  ['what repeats within a word', made(50_000, (at) => at % (1 + ((at >> 8) % 20)))],
  ['what has very rare bytes, and so long codes', made(200_000, () => -Math.log2(random()))],
])('%s comes back whole', async (_, bytes) => {
  for (const packing of PACKINGS)
    expect(bytes.equals(await inflateRaw(deflateRawSync(bytes, packing)))).toBe(true)
})

test('documents and indexes in the reserved memory don’t overwrite each other', async () => {
  allocateMemoryReserve()
  const documents = [document(20_000), made(1_800_000, () => random() * 256), document(20_000)]
  const unpacked: Uint8Array[] = []
  for (const bytes of documents) {
    unpacked.push(await inflateRaw(deflateRawSync(bytes, { level: 1 })))
    // The zeros show that unpacking wrote nothing here. The ones would show up in the final
    // comparison if this array overlapped a result.
    const index = allocateLargeArray(Float64Array, 100_001)
    expect(index.every((number) => number === 0)).toBe(true)
    index.fill(1)
  }
  expect(unpacked.map(({ buffer }) => buffer === unpacked[0].buffer)).toEqual([true, true, false])
  for (const [i, bytes] of documents.entries()) expect(bytes.equals(unpacked[i])).toBe(true)
})

test('rejects data that is cut off at any point', async () => {
  for (const packing of PACKINGS) {
    const packed = deflateRawSync(document(3), packing)
    // Either message is right: with length 0, the zeroed window reads as a stored block whose
    // length check fails, so the data counts as damaged.
    for (let length = 0; length < packed.length; length++)
      await expect(inflateRaw(packed.subarray(0, length))).rejects.toThrow(/cut off|damaged/)
  }
})

test('rejects damaged data, or returns the same result as the system', async () => {
  const packed = deflateRawSync(document(40))
  // As 7 and 8 share no factor, the steps reach every bit position within a byte: bit 7 of byte 0,
  // then bit 6 of byte 1.
  for (let bit = 0; bit < packed.length * 8; bit += 7) {
    const bytes = Buffer.from(packed)
    bytes[bit >> 3] ^= 1 << (bit & 7)
    const ours = await inflateRaw(bytes).catch(() => null)
    // The async wrapper turns a synchronous throw into a rejection, so both failures become null
    // and compare as equal.
    const theirs = await (async () => inflateRawSync(bytes))().catch(() => null)
    expect(ours && theirs ? theirs.equals(ours) : ours === theirs, `bit ${bit}`).toBe(true)
  }
})
