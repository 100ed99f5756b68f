import { exp2, tanh, tanOfTurns } from './exact-math.ts'
import { type ChannelSamples, clamp, parameterAt, SAMPLE_RATE, type SoundParameter } from './samples.ts'

/**
 * Applies a state-variable filter with a cutoff frequency that can change over time. The cutoff is only updated every
 * eighth sample. The difference is inaudible, and it saves computing a tangent for each sample.
 */
export function applyFilter(
  input: ChannelSamples,
  mode: 'lowpass' | 'bandpass' | 'highpass' | 'notch',
  cutoff: SoundParameter,
  resonance = 0.707,
): ChannelSamples {
  const out = new Float32Array(input.length)
  const k = 1 / Math.max(0.05, resonance)
  let [a1, a2, a3, ic1, ic2] = [0, 0, 0, 0, 0]
  for (let i = 0; i < input.length; i++) {
    if (i % 8 === 0) {
      const g = tanOfTurns(clamp(parameterAt(cutoff, i), 10, 0.45 * SAMPLE_RATE) / SAMPLE_RATE / 2)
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

/** Adds saturation, which makes quiet parts louder and keeps the maximum volume. */
export function saturate(signal: ChannelSamples, amount: number): ChannelSamples {
  if (!(amount > 0)) return signal
  const gain = 1 + 6 * amount
  const full = tanh(gain)
  for (let i = 0; i < signal.length; i++) signal[i] = tanh(gain * signal[i]!) / full
  return signal
}

/**
 * Lowers the quality, so that a signal sounds like an old sampler: reduces the resolution to `bits` and the sample rate
 * by `downsampleFactor`.
 */
export function bitcrush(signal: ChannelSamples, bits: number, downsampleFactor: number): ChannelSamples {
  const steps = exp2(Math.max(1, bits) - 1)
  const each = Math.max(1, Math.round(downsampleFactor))
  let held = 0
  for (let i = 0; i < signal.length; i++) {
    if (i % each === 0) held = Math.round(signal[i]! * steps) / steps
    signal[i] = held
  }
  return signal
}
