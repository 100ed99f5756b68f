import { exp2, tanh, tanTurn } from './exact.ts'
import { at, clamp, type Mono, type Param, SR } from './pcm.ts'

/** A filter whose cutoff may move; its tangent is taken every eighth sample, which no ear tells apart. */
export function svf(
  input: Mono,
  mode: 'lowpass' | 'bandpass' | 'highpass' | 'notch',
  cutoff: Param,
  q = 0.707,
): Mono {
  const out = new Float32Array(input.length)
  const k = 1 / Math.max(0.05, q)
  let [a1, a2, a3, ic1, ic2] = [0, 0, 0, 0, 0]
  for (let i = 0; i < input.length; i++) {
    if (i % 8 === 0) {
      const g = tanTurn(clamp(at(cutoff, i), 10, 0.45 * SR) / SR / 2)
      a1 = 1 / (1 + g * (g + k))
      a2 = g * a1
      a3 = g * a2
    }
    const x = input[i]!
    const d = x - ic2
    const band = a1 * ic1 + a2 * d
    const low = ic2 + a2 * ic1 + a3 * d
    ic1 = 2 * band - ic1
    ic2 = 2 * low - ic2
    out[i] =
      mode === 'lowpass'
        ? low
        : mode === 'bandpass'
          ? band
          : mode === 'highpass'
            ? x - k * band - low
            : x - k * band
  }
  return out
}

/** Saturation: full scale stays full scale, what lies below grows. */
export function drive(signal: Mono, amount: number): Mono {
  if (!(amount > 0)) return signal
  const gain = 1 + 6 * amount
  const full = tanh(gain)
  for (let i = 0; i < signal.length; i++) signal[i] = tanh(gain * signal[i]!) / full
  return signal
}

/** Fewer bits, and each sample held for `hold` of them. */
export function crush(signal: Mono, bits: number, hold: number): Mono {
  const steps = exp2(Math.max(1, bits) - 1)
  const each = Math.max(1, Math.round(hold))
  let held = 0
  for (let i = 0; i < signal.length; i++) {
    if (i % each === 0) held = Math.round(signal[i]! * steps) / steps
    signal[i] = held
  }
  return signal
}
