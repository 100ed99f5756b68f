import { exp, pow } from './exact-math.ts'
import { type ChannelSamples, SAMPLE_RATE } from './samples.ts'

/**
 * A point on a curve: its time in seconds, its value, and the shape of the curve from the previous point. A shape below
 * 1 makes the value change quickly at first, a shape above 1 slowly at first.
 */
export type CurvePoint = readonly [time: number, value: number, shape?: number]

/** Returns the values of a curve through these points, one for each sample. */
export function createCurve(length: number, points: readonly CurvePoint[]): ChannelSamples {
  const out = new Float32Array(length)
  let [from, to] = points
  if (!from) return out
  const start = from[0]
  for (let i = 0, next = 1; i < length; i++) {
    const t = i / SAMPLE_RATE
    while (to && t > to[0]) {
      from = to
      to = points[++next]
    }
    if (!to || t <= start) out[i] = from[1]
    else out[i] = from[1] + (to[1] - from[1]) * pow((t - from[0]) / (to[0] - from[0]), to[2] ?? 1)
  }
  return out
}

/**
 * Returns values that change from `from` to `to` over the whole length. An `exponent` above 1 makes them change slowly
 * at first.
 */
export function createSweep(length: number, from: number, to: number, exponent = 1): ChannelSamples {
  const out = new Float32Array(length)
  for (let i = 0; i < length; i++)
    out[i] = from + (to - from) * pow(length > 1 ? i / (length - 1) : 0, exponent)
  return out
}

/** The natural logarithm of 1000, because 60 dB is a factor of 1000. */
const LN1000 = 6.907755278982137

/**
 * Returns the volume of a hit over time. It rises within `attack` seconds, then falls by 60 dB within `decay` seconds.
 */
export function attackDecayEnvelope(length: number, attack: number, decay: number): ChannelSamples {
  const out = new Float32Array(length)
  const rise = Math.max(1, Math.round(attack * SAMPLE_RATE))
  const fall = exp(-LN1000 / Math.max(0.0001, decay) / SAMPLE_RATE)
  let level = 1
  for (let i = 0; i < length; i++) {
    if (i < rise) out[i] = i / rise
    else {
      out[i] = level
      level *= fall
    }
  }
  return out
}

export function adsrEnvelope(
  length: number,
  attack: number,
  decay: number,
  sustain: number,
  release: number,
): ChannelSamples {
  const end = length / SAMPLE_RATE
  const held = end - Math.min(release, 0.9 * end)
  return createCurve(length, [
    [0, 0],
    [Math.min(attack, held), 1],
    [Math.min(attack + decay, held), sustain],
    [held, sustain],
    [end, 0],
  ])
}
