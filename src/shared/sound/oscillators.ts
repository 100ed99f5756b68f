import { sinOfTurns } from './exact-math.ts'
import type { RandomGenerator } from './random.ts'
import { type ChannelSamples, parameterAt, SAMPLE_RATE, type SoundParameter } from './samples.ts'

export type Wave = 'sine' | 'saw' | 'square' | 'triangle'

/**
 * Returns a correction that smooths the jumps in a waveform. Without it, each jump would add audible tones at wrong
 * frequencies.
 */
function polyBlep(phase: number, phaseStep: number): number {
  if (phase < phaseStep) {
    const x = phase / phaseStep
    return 2 * x - x * x - 1
  }
  if (phase > 1 - phaseStep) {
    const x = (phase - 1) / phaseStep
    return x * x + 2 * x + 1
  }
  return 0
}

function squareAt(phase: number, step: number): number {
  const opposite = phase < 0.5 ? phase + 0.5 : phase - 0.5
  return (phase < 0.5 ? 1 : -1) + polyBlep(phase, step) - polyBlep(opposite, step)
}

/** Generates a periodic waveform. `phase` is the starting point as a fraction of a cycle. */
export function generateWave(
  wave: Wave,
  frequency: SoundParameter,
  length: number,
  phase = 0,
): ChannelSamples {
  const out = new Float32Array(length)
  let p = phase - Math.floor(phase)
  let triangle = 0
  for (let i = 0; i < length; i++) {
    const step = Math.min(0.5, Math.max(0, parameterAt(frequency, i)) / SAMPLE_RATE)
    if (wave === 'sine') out[i] = sinOfTurns(p)
    else if (wave === 'saw') out[i] = 2 * p - 1 - polyBlep(p, step)
    else if (wave === 'square') out[i] = squareAt(p, step)
    else {
      triangle = 4 * step * squareAt(p, step) + (1 - 0.5 * step) * triangle
      out[i] = triangle
    }
    p += step
    if (p >= 1) p--
  }
  return out
}

/**
 * Generates a tone by frequency modulation, for bells and metallic sounds. `modulatorRatio` is the modulating frequency
 * relative to the tone's frequency, and `modulationIndex` the strength of the modulation in radians.
 */
export function generateFmTone(
  frequency: SoundParameter,
  modulatorRatio: number,
  modulationIndex: SoundParameter,
  length: number,
): ChannelSamples {
  const out = new Float32Array(length)
  const radian = 1 / (2 * Math.PI)
  let carrier = 0
  let modulator = 0
  for (let i = 0; i < length; i++) {
    out[i] = sinOfTurns(carrier + sinOfTurns(modulator) * parameterAt(modulationIndex, i) * radian)
    const step = parameterAt(frequency, i) / SAMPLE_RATE
    carrier += step
    carrier -= Math.floor(carrier)
    modulator += step * modulatorRatio
    modulator -= Math.floor(modulator)
  }
  return out
}

export function generateNoise(
  length: number,
  rng: RandomGenerator,
  color: 'white' | 'pink' | 'brown' = 'white',
): ChannelSamples {
  const out = new Float32Array(length)
  if (color === 'white') for (let i = 0; i < length; i++) out[i] = rng.nextSigned()
  else if (color === 'pink') fillPinkNoise(out, rng)
  else {
    let s = 0
    for (let i = 0; i < length; i++) {
      s = (s + 0.02 * rng.nextSigned()) / 1.02
      out[i] = 3.5 * s
    }
  }
  return out
}

function fillPinkNoise(out: ChannelSamples, rng: RandomGenerator) {
  let [b0, b1, b2, b3, b4, b5, b6] = [0, 0, 0, 0, 0, 0, 0]
  for (let i = 0; i < out.length; i++) {
    const w = rng.nextSigned()
    b0 = 0.99886 * b0 + 0.0555179 * w
    b1 = 0.99332 * b1 + 0.0750759 * w
    b2 = 0.969 * b2 + 0.153852 * w
    b3 = 0.8665 * b3 + 0.3104856 * w
    b4 = 0.55 * b4 + 0.5329522 * w
    b5 = -0.7616 * b5 - 0.016898 * w
    out[i] = 0.11 * (b0 + b1 + b2 + b3 + b4 + b5 + b6 + 0.5362 * w)
    b6 = 0.115926 * w
  }
}
