/**
 * Decompresses raw deflate data directly into one buffer. The browser's own decompression spends most of its time
 * allocating memory: for each chunk, and again for the whole result.
 */
import { allocateLargeArray } from '../../shared/memory-reserve.ts'
import {
  CodeTable,
  DISTANCE_SYMBOLS,
  END_OF_BLOCK,
  EXTRA_SHIFT,
  INVALID,
  LITERAL,
  LITERAL_AND_LENGTH_SYMBOLS,
  LONG_CODE,
  LONGEST_MATCH,
  LOOKUP_BITS,
  VALUE_SHIFT,
} from './inflate-tables.ts'

/**
 * Size of the output buffer relative to the input. Documents compress to about a fifth, so the buffer is usually large
 * enough. Its unused part costs nothing.
 */
const OUTPUT_RATIO = 8
/**
 * Free space that one step needs in the output buffer. Repeated sequences are copied 16 bytes at a time, which can
 * write beyond their end.
 */
const STEP_SPACE = LONGEST_MATCH + 16
/**
 * Number of input bytes that are decoded at a time. They are copied to a buffer with space at its end, so that 4 bytes
 * can always be read at once. The number is small, because the JavaScript engine optimises the inner loop better after
 * it has ended once.
 */
const WINDOW = 2048
/**
 * Additional space after the input window, in bytes. The header of a block and a single symbol are both shorter, so
 * reading them never exceeds it.
 */
const MARGIN = 1024

const LENGTH_ORDER = [16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15]

/** Decompresses raw deflate data. The result may be a part of a larger buffer. */
export async function inflateRaw(bytes: Uint8Array): Promise<Uint8Array> {
  return new Inflater(bytes, allocateLargeArray(Uint8Array, bytes.length * OUTPUT_RATIO)).inflate()
}

const damagedDataError = () => new Error('The packed bytes are damaged')

class Inflater {
  /** The input from the start of the window. */
  #rest: Uint8Array
  readonly #window = new Uint8Array(WINDOW + MARGIN)
  readonly #input = new DataView(this.#window.buffer)
  /** Position of the next bit in the window. */
  #bit = 0
  #output: Uint8Array
  #length = 0
  readonly #letters = new CodeTable(LITERAL_AND_LENGTH_SYMBOLS)
  readonly #distances = new CodeTable(DISTANCE_SYMBOLS)

  constructor(bytes: Uint8Array, room: Uint8Array) {
    this.#rest = bytes
    this.#output = room
  }

  inflate(): Uint8Array {
    for (let last = 0; !last; ) {
      this.#moveWindow()
      last = this.#readBits(1)
      const kind = this.#readBits(2)
      if (kind === 0) this.#copyStored()
      else {
        if (kind === 1) this.#setFixedCodes()
        else if (kind === 2) this.#readCodes()
        else throw damagedDataError()
        do {
          this.#moveWindow()
          this.#ensureOutputSpace(STEP_SPACE)
        } while (!this.#readSymbols())
      }
    }
    this.#moveWindow()
    return this.#output.subarray(0, this.#length)
  }

  /** Moves the window to the current position in the input. Throws if more was read than the input contains. */
  #moveWindow() {
    if (this.#bit > this.#rest.length * 8) throw new Error('The packed bytes are cut off')
    this.#rest = this.#rest.subarray(this.#bit >> 3)
    this.#bit &= 7
    this.#window.set(this.#rest.subarray(0, WINDOW + MARGIN))
  }

  #ensureOutputSpace(more: number) {
    if (this.#length + more <= this.#output.length) return
    const larger = new Uint8Array((this.#length + more) * 2)
    larger.set(this.#output.subarray(0, this.#length))
    this.#output = larger
  }

  #readBits(count: number): number {
    const word = this.#input.getInt32(this.#bit >> 3, true) >> (this.#bit & 7)
    this.#bit += count
    return word & ((1 << count) - 1)
  }

  #copyStored() {
    this.#bit = (this.#bit + 7) & ~7
    const length = this.#readBits(16)
    if ((length ^ this.#readBits(16)) !== 0xffff) throw damagedDataError()
    this.#ensureOutputSpace(length)
    const start = this.#bit >> 3
    this.#output.set(this.#rest.subarray(start, start + length), this.#length)
    this.#length += length
    this.#bit += length * 8
  }

  #setFixedCodes() {
    this.#letters.build(new Uint8Array(288).fill(8).fill(9, 144, 256).fill(7, 256, 280))
    this.#distances.build(new Uint8Array(32).fill(5))
  }

  /** Reads the codes of a block. Their lengths are compressed too, with a separate code. */
  #readCodes() {
    const letters = this.#readBits(5) + 257
    const lengths = new Uint8Array(letters + this.#readBits(5) + 1)
    const own = new Uint8Array(LENGTH_ORDER.length)
    for (let i = 0, count = this.#readBits(4) + 4; i < count; i++) own[LENGTH_ORDER[i]] = this.#readBits(3)
    if (!this.#letters.build(own)) throw damagedDataError()
    for (let at = 0; at < lengths.length; ) {
      const entry = this.#letters.entries[this.#readBits(LOOKUP_BITS)]
      if (entry & INVALID) throw damagedDataError()
      this.#bit -= LOOKUP_BITS - (entry & 15)
      const symbol = entry >> VALUE_SHIFT
      if (symbol < 16) {
        lengths[at++] = symbol
        continue
      }
      const again = symbol === 16
      const end =
        at + (again ? 3 + this.#readBits(2) : symbol === 17 ? 3 + this.#readBits(3) : 11 + this.#readBits(7))
      if (end > lengths.length || (again && at === 0)) throw damagedDataError()
      lengths.fill(again ? lengths[at - 1] : 0, at, end)
      at = end
    }
    if (!this.#letters.build(lengths.subarray(0, letters))) throw damagedDataError()
    if (!this.#distances.build(lengths.subarray(letters))) throw damagedDataError()
  }

  /**
   * Decodes symbols up to the end of the block, the window or the output buffer. Returns true at the end of the block.
   * Nearly all of the time is spent here, so the loop only calls built-in functions.
   */
  #readSymbols(): boolean {
    const input = this.#input
    const output = new DataView(this.#output.buffer, this.#output.byteOffset, this.#output.length)
    const letters = this.#letters.entries
    const distances = this.#distances.entries
    const lastBit = Math.min(WINDOW, this.#rest.length) * 8
    const full = this.#output.length - STEP_SPACE
    let bit = this.#bit
    let at = this.#length
    let entry = 0
    while (bit <= lastBit && at <= full) {
      let word = input.getInt32(bit >> 3, true) >> (bit & 7)
      entry = letters[word & ((1 << LOOKUP_BITS) - 1)]
      if (entry & LONG_CODE) entry = letters[(entry >> VALUE_SHIFT) + ((word & 0x7fff) >> LOOKUP_BITS)]
      bit += entry & 15
      if (entry & LITERAL) {
        output.setUint8(at++, entry >> VALUE_SHIFT)
        continue
      }
      if (entry & (END_OF_BLOCK | INVALID)) break
      let extra = (entry >> EXTRA_SHIFT) & 15
      const end = at + (entry >> VALUE_SHIFT) + ((word >> (entry & 15)) & ((1 << extra) - 1))
      bit += extra

      word = input.getInt32(bit >> 3, true) >> (bit & 7)
      entry = distances[word & ((1 << LOOKUP_BITS) - 1)]
      if (entry & LONG_CODE) entry = distances[(entry >> VALUE_SHIFT) + ((word & 0x7fff) >> LOOKUP_BITS)]
      bit += entry & 15
      extra = (entry >> EXTRA_SHIFT) & 15
      word = input.getInt32(bit >> 3, true) >> (bit & 7)
      const distance = (entry >> VALUE_SHIFT) + (word & ((1 << extra) - 1))
      bit += extra
      if (entry & INVALID || distance > at) throw damagedDataError()

      if (distance < 4) for (; at < end; at++) output.setUint8(at, output.getUint8(at - distance))
      for (; at < end; at += 16) {
        output.setInt32(at, output.getInt32(at - distance, true), true)
        output.setInt32(at + 4, output.getInt32(at + 4 - distance, true), true)
        output.setInt32(at + 8, output.getInt32(at + 8 - distance, true), true)
        output.setInt32(at + 12, output.getInt32(at + 12 - distance, true), true)
      }
      at = end
    }
    if (entry & INVALID) throw damagedDataError()
    this.#bit = bit
    this.#length = at
    return (entry & END_OF_BLOCK) !== 0
  }
}
