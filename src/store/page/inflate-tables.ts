// Lookup tables for the variable-length codes of deflate compression. Each table entry is a number that contains, from
// the lowest bit: the length of the code (4 bits), the number of extra bits after the code (4 bits), the kind of symbol
// (4 bits), and the symbol's value, to which the extra bits are added.
export const EXTRA_SHIFT = 4
export const LITERAL = 1 << 8
export const END_OF_BLOCK = 1 << 9
/**
 * Marks a code that is longer than `LOOKUP_BITS`. The entry's value is the start of another table for the remaining
 * bits.
 */
export const LONG_CODE = 1 << 10
export const INVALID = 1 << 11
export const VALUE_SHIFT = 12

/** Number of input bits that are looked up at once. */
export const LOOKUP_BITS = 10
export const LONGEST_MATCH = 258
const MOST_BITS = 15
const FIRST = 1 << LOOKUP_BITS
const SECOND = 1 << (MOST_BITS - LOOKUP_BITS)

/**
 * Returns table entries for symbols that each stand for a range of numbers. The first range starts at `firstValue`.
 * After every `symbolsPerWidth` symbols, the ranges become twice as long.
 */
function createRangeEntries(count: number, firstValue: number, symbolsPerWidth: number): number[] {
  let next = firstValue
  return Array.from({ length: count }, (_, symbol) => {
    const extra = Math.max(0, Math.floor(symbol / symbolsPerWidth) - 1)
    const entry = (next << VALUE_SHIFT) | (extra << EXTRA_SHIFT)
    next += 1 << extra
    return entry
  })
}

/** The meaning of each symbol in the main code: a byte, the end of the block, or the length of a repeated sequence. */
export const LITERAL_AND_LENGTH_SYMBOLS = [
  ...Array.from({ length: 256 }, (_, byte) => (byte << VALUE_SHIFT) | LITERAL),
  END_OF_BLOCK,
  ...createRangeEntries(28, 3, 4),
  LONGEST_MATCH << VALUE_SHIFT,
  INVALID,
  INVALID,
]
export const DISTANCE_SYMBOLS = [...createRangeEntries(30, 1, 2), INVALID, INVALID]

export class CodeTable {
  /** The table, which is indexed by the next bits of the input. */
  readonly entries: Int32Array

  constructor(private readonly meanings: readonly number[]) {
    this.entries = new Int32Array(FIRST + meanings.length * SECOND)
  }

  /** Builds the table from the code length of each symbol. Returns false if there is no code with these lengths. */
  build(codeLengths: Uint8Array): boolean {
    const { entries, meanings } = this
    const next = new Int32Array(MOST_BITS + 2)
    for (let symbol = 0; symbol < codeLengths.length; symbol++)
      if (codeLengths[symbol]) next[codeLengths[symbol] + 1]++
    for (let length = 2; length < next.length; length++) next[length] = (next[length] + next[length - 1]) << 1
    if (next[MOST_BITS + 1] > 2 << MOST_BITS) return false

    entries.fill(INVALID, 0, FIRST)
    let free = FIRST
    for (let symbol = 0; symbol < codeLengths.length; symbol++) {
      const length = codeLengths[symbol]
      if (!length) continue
      const code = reverseBits(next[length]++, length)
      const entry = meanings[symbol] | length
      if (length <= LOOKUP_BITS) {
        for (let at = code; at < FIRST; at += 1 << length) entries[at] = entry
        continue
      }
      const first = code & (FIRST - 1)
      if (!(entries[first] & LONG_CODE)) {
        entries[first] = LONG_CODE | (free << VALUE_SHIFT)
        entries.fill(INVALID, free, free + SECOND)
        free += SECOND
      }
      const start = entries[first] >> VALUE_SHIFT
      for (let at = code >> LOOKUP_BITS; at < SECOND; at += 1 << (length - LOOKUP_BITS))
        entries[start + at] = entry
    }
    return true
  }
}

/**
 * Reverses the bits of a code. Deflate stores codes with the highest bit first, but everything else with the lowest bit
 * first.
 */
function reverseBits(code: number, length: number): number {
  let turned = 0
  for (let bit = 0; bit < length; bit++) turned = (turned << 1) | ((code >> bit) & 1)
  return turned
}
