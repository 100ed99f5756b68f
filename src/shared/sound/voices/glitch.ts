/*
 * Fills the duration with short random chunks of sound, one directly after another.
 * `generateGlitch` hands each finished chunk to the next call of `generateGlitchChunk`, which may
 * repeat it like a stuck player. The chunks are panned at random into one stereo buffer, which is
 * bitcrushed as a whole at the end.
 */
import { adsrEnvelope, createSweep } from '../envelopes.ts'
import { applyFilter, bitcrush } from '../filters.ts'
import { generateNoise, generateWave } from '../oscillators.ts'
import {
  type ChannelSamples,
  clamp01,
  createStereoPcm,
  lerpExp,
  mixInPanned,
  multiplySamples,
  sampleCount,
} from '../samples.ts'
import type { VoiceContext, VoiceOutput } from './voice.ts'

export function generateGlitch(context: VoiceContext): VoiceOutput {
  const { r, rng, d, i } = context
  const pcm = createStereoPcm(sampleCount(d))
  const width = clamp01(r.width, 0.7)
  let previous: ChannelSamples | null = null
  for (let t = 0; t < d; ) {
    // The last chunk is cut to the time that is left, so nothing goes past `d`.
    const seconds = Math.min(rng.nextBetween(0.012, 0.07), d - t)
    const n = sampleCount(seconds)
    // The short fades at both ends of a chunk prevent clicks where two chunks meet.
    const chunk = multiplySamples(
      generateGlitchChunk(context, n, previous),
      adsrEnvelope(n, 0.001, 0.005, 0.9, 0.002),
    )
    mixInPanned(pcm, chunk, rng.nextSigned() * width, sampleCount(t))
    previous = chunk
    t += seconds
  }
  for (const channel of pcm.channels) bitcrush(channel, 8 + Math.round(4 * (1 - i)), 1)
  return { pcm, sync: 0 }
}

function generateGlitchChunk(
  { rng, b, i }: VoiceContext,
  length: number,
  previous: ChannelSamples | null,
): ChannelSamples {
  // One draw chooses the kind of chunk. For example, 0.3 repeats the previous chunk, but the first
  // chunk has none and becomes a square wave instead.
  const kind = rng.next()
  if (kind < 0.18) return new Float32Array(length)
  if (kind < 0.36 && previous) {
    // A new array is needed because the previous chunk can be shorter. The rest then stays silent.
    const again = new Float32Array(length)
    again.set(previous.subarray(0, length))
    return again
  }
  if (kind < 0.6)
    return multiplySamples(
      generateWave('square', rng.nextBetween(150, 600) * (1 + 6 * b * rng.next()), length),
      0.6,
    )
  if (kind < 0.8) {
    const hiss = applyFilter(generateNoise(length, rng), 'highpass', lerpExp(500, 5000, b))
    return bitcrush(hiss, 4 + Math.round(4 * (1 - i)), 2 + 12 * rng.next())
  }
  const from = rng.nextBetween(2000, 6000)
  return multiplySamples(
    generateWave('sine', createSweep(length, from, rng.nextBetween(100, 400)), length),
    0.8,
  )
}
