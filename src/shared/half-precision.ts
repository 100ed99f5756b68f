/**
 * Converts numbers to and from half precision (IEEE 754 binary16), stored as 16-bit patterns. AI models and the search
 * index use this format.
 */

/**
 * How to round a number that is exactly halfway between two representable ones. `up` is used for AI models. `even` is
 * used for the search index, and chooses the number whose last bit is 0.
 */
type TieRounding = 'up' | 'even'

const number = new Float32Array(1)
const bits = new Uint32Array(number.buffer)

/** Removes the lowest `count` bits and rounds the remaining number. */
function roundOffLowestBits(bits: number, count: number, tieRounding: TieRounding): number {
  const kept = bits >> count
  const rest = bits & (2 ** count - 1)
  const half = 2 ** (count - 1)
  return kept + Number(rest > half || (rest === half && (tieRounding === 'up' || (kept & 1) === 1)))
}

export function encodeHalfFloat(value: number, tieRounding: TieRounding = 'up'): number {
  number[0] = value
  const x = bits[0]!
  const sign = (x >>> 16) & 0x8000
  const stored = (x >>> 23) & 0xff
  const mantissa = x & 0x7fffff
  const exponent = stored - 127 + 15
  if (exponent >= 31) return sign | 0x7c00 | (stored === 255 && mantissa ? 0x200 : 0)
  if (exponent <= 0) {
    if (exponent < -10) return sign
    const whole = mantissa | 0x800000
    return sign | roundOffLowestBits(whole, 14 - exponent, tieRounding)
  }
  // if rounding up overflows the mantissa, the addition carries into the exponent, which is the right result
  return (sign | (exponent << 10)) + roundOffLowestBits(mantissa, 13, tieRounding)
}

export function decodeHalfFloat(halfBits: number): number {
  const sign = halfBits & 0x8000 ? -1 : 1
  const exponent = (halfBits >> 10) & 31
  const mantissa = halfBits & 0x3ff
  if (exponent === 0) return (sign * 2 ** -14 * mantissa) / 1024
  if (exponent === 31) return mantissa ? Number.NaN : sign * Number.POSITIVE_INFINITY
  return sign * 2 ** (exponent - 15) * (1 + mantissa / 1024)
}

export function encodeHalfFloats(values: ArrayLike<number>): Uint16Array<ArrayBuffer> {
  const halves = new Uint16Array(values.length)
  for (let i = 0; i < values.length; i++) halves[i] = encodeHalfFloat(values[i]!)
  return halves
}

/** Values of all 65,536 bit patterns, computed once because a model's output has millions of numbers. */
let valuesByPattern: Float32Array | null = null

export function decodeHalfFloats(halves: ArrayLike<number>): Float32Array<ArrayBuffer> {
  valuesByPattern ??= Float32Array.from({ length: 65536 }, (_, half) => decodeHalfFloat(half))
  const values = new Float32Array(halves.length)
  for (let i = 0; i < values.length; i++) values[i] = valuesByPattern[halves[i]!]!
  return values
}
