/**
 * Mathematical functions that give exactly the same result on every system, because they only use additions,
 * multiplications and divisions. `Math.sin` and similar functions may differ in the last bit. Sounds are stored under a
 * hash of their bytes, so they must be identical.
 */

const TURN = 6.283185307179586
const LN2 = 0.6931471805599453

/** Returns the sine of an angle in turns. 1 is a full turn. */
export function sinOfTurns(turns: number): number {
  let x = turns - Math.floor(turns + 0.5)
  if (x > 0.25) x = 0.5 - x
  else if (x < -0.25) x = -0.5 - x
  x *= TURN
  const z = x * x
  // The Taylor series up to the 15th power. The error is less than 1e-11 within a quarter turn.
  let sum = 1 / 6227020800 - z * (1 / 1307674368000)
  sum = 1 / 362880 - z * (1 / 39916800 - z * sum)
  return x * (1 - z * (1 / 6 - z * (1 / 120 - z * (1 / 5040 - z * sum))))
}

export const tanOfTurns = (turns: number): number => sinOfTurns(turns) / sinOfTurns(turns + 0.25)

/** All powers of 2 that a number can represent. The first one is 2^-1074. */
const POWERS = new Float64Array(2098)
POWERS[1074] = 1
for (let power = 1; power <= 1023; power++) POWERS[1074 + power] = POWERS[1073 + power]! * 2
for (let power = 1; power <= 1074; power++) POWERS[1074 - power] = POWERS[1075 - power]! / 2

export function exp2(x: number): number {
  const whole = Math.floor(x + 0.5)
  if (!(whole >= -1074)) return whole < 0 ? 0 : Number.NaN
  if (whole > 1023) return Number.POSITIVE_INFINITY
  const y = (x - whole) * LN2
  let sum = 1 / 40320 + y * (1 / 362880 + y * (1 / 3628800 + y * (1 / 39916800 + y * (1 / 479001600))))
  sum = 1 / 24 + y * (1 / 120 + y * (1 / 720 + y * (1 / 5040 + y * sum)))
  return (1 + y * (1 + y * (1 / 2 + y * (1 / 6 + y * sum)))) * POWERS[whole + 1074]!
}

export const exp = (x: number): number => exp2(x / LN2)

export function log2(x: number): number {
  if (x === 0) return Number.NEGATIVE_INFINITY
  if (!(x > 0 && x < Number.POSITIVE_INFINITY)) return x > 0 ? x : Number.NaN
  let mantissa = x
  let power = 0
  for (; mantissa > 1.4142135623730951; power++) mantissa /= 2
  for (; mantissa < 0.7071067811865476; power--) mantissa *= 2
  const t = (mantissa - 1) / (mantissa + 1)
  const z = t * t
  let sum = 1 / 13 + z * (1 / 15 + z * (1 / 17 + z * (1 / 19 + z * (1 / 21))))
  sum = 1 / 5 + z * (1 / 7 + z * (1 / 9 + z * (1 / 11 + z * sum)))
  return power + (2 * t * (1 + z * (1 / 3 + z * sum))) / LN2
}

/** Returns `base` to the power of `exponent`. The base must not be negative. */
export function pow(base: number, exponent: number): number {
  if (exponent === 1) return base
  if (exponent === 0) return 1
  return exp2(exponent * log2(base))
}

export function tanh(x: number): number {
  if (x > 20) return 1
  if (x < -20) return -1
  const e = exp(2 * x)
  return (e - 1) / (e + 1)
}
