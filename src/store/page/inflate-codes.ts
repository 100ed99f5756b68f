// Deflate's prefix codes as tables. An entry holds, from its lowest bit up: the code's length (4 bits), how many
// extra bits follow it (4), its kind (4), and its value, to which the extra bits are added.
export const EXTRA_SHIFT = 4
export const LITERAL = 1 << 8
export const END = 1 << 9
/** The code is longer than the table is wide: the value is where the table of its other bits begins. */
export const LONGER = 1 << 10
export const INVALID = 1 << 11
export const VALUE_SHIFT = 12

/** Bits that one look answers. */
export const WIDTH = 10
export const LONGEST_MATCH = 258
const MOST_BITS = 15
const FIRST = 1 << WIDTH
const SECOND = 1 << (MOST_BITS - WIDTH)

/** Symbols for ever wider ranges from `base` on, `each` of them equally wide. */
function ranges(count: number, base: number, each: number): number[] {
  let next = base
  return Array.from({ length: count }, (_, symbol) => {
    const extra = Math.max(0, Math.floor(symbol / each) - 1)
    const entry = (next << VALUE_SHIFT) | (extra << EXTRA_SHIFT)
    next += 1 << extra
    return entry
  })
}

/** What the symbols mean: bytes, the block's end, and the lengths of repeats. */
export const LETTERS = [
  ...Array.from({ length: 256 }, (_, byte) => (byte << VALUE_SHIFT) | LITERAL),
  END,
  ...ranges(28, 3, 4),
  LONGEST_MATCH << VALUE_SHIFT,
  INVALID,
  INVALID,
]
export const DISTANCES = [...ranges(30, 1, 2), INVALID, INVALID]

export class CodeTable {
  /** By the next bits of the input. */
  readonly entries: Int32Array

  constructor(private readonly meanings: readonly number[]) {
    this.entries = new Int32Array(FIRST + meanings.length * SECOND)
  }

  /** Takes the code whose symbols have these lengths; false when there is no such code. */
  take(lengths: Uint8Array): boolean {
    const { entries, meanings } = this
    const next = new Int32Array(MOST_BITS + 2)
    for (let symbol = 0; symbol < lengths.length; symbol++) if (lengths[symbol]) next[lengths[symbol] + 1]++
    for (let length = 2; length < next.length; length++) next[length] = (next[length] + next[length - 1]) << 1
    if (next[MOST_BITS + 1] > 2 << MOST_BITS) return false

    entries.fill(INVALID, 0, FIRST)
    let free = FIRST
    for (let symbol = 0; symbol < lengths.length; symbol++) {
      const length = lengths[symbol]
      if (!length) continue
      const code = reversed(next[length]++, length)
      const entry = meanings[symbol] | length
      if (length <= WIDTH) {
        for (let at = code; at < FIRST; at += 1 << length) entries[at] = entry
        continue
      }
      const first = code & (FIRST - 1)
      if (!(entries[first] & LONGER)) {
        entries[first] = LONGER | (free << VALUE_SHIFT)
        entries.fill(INVALID, free, free + SECOND)
        free += SECOND
      }
      const start = entries[first] >> VALUE_SHIFT
      for (let at = code >> WIDTH; at < SECOND; at += 1 << (length - WIDTH)) entries[start + at] = entry
    }
    return true
  }
}

/** Codes are sent with their highest bit first, all else with the lowest. */
function reversed(code: number, length: number): number {
  let turned = 0
  for (let bit = 0; bit < length; bit++) turned = (turned << 1) | ((code >> bit) & 1)
  return turned
}
