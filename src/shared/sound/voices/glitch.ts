import { adsr, sweep } from '../envelopes.ts'
import { crush, svf } from '../filters.ts'
import { noise, osc } from '../oscillators.ts'
import { clamp01, lerpExp, type Mono, mul, panInto, samples, stereo } from '../pcm.ts'
import type { VoiceContext, VoiceOutput } from './voice.ts'

export function glitch(context: VoiceContext): VoiceOutput {
  const { r, rng, d, i } = context
  const pcm = stereo(samples(d))
  const width = clamp01(r.width, 0.7)
  let previous: Mono | null = null
  for (let t = 0; t < d; ) {
    const seconds = Math.min(rng.range(0.012, 0.07), d - t)
    const n = samples(seconds)
    const chunk = mul(generateGlitchChunk(context, n, previous), adsr(n, 0.001, 0.005, 0.9, 0.002))
    panInto(pcm, chunk, rng.bi() * width, samples(t))
    previous = chunk
    t += seconds
  }
  for (const channel of pcm.channels) crush(channel, 8 + Math.round(4 * (1 - i)), 1)
  return { pcm, sync: 0 }
}

function generateGlitchChunk({ rng, b, i }: VoiceContext, n: number, previous: Mono | null): Mono {
  const kind = rng.next()
  if (kind < 0.18) return new Float32Array(n)
  if (kind < 0.36 && previous) {
    const again = new Float32Array(n)
    again.set(previous.subarray(0, n))
    return again
  }
  if (kind < 0.6) return mul(osc('square', rng.range(150, 600) * (1 + 6 * b * rng.next()), n), 0.6)
  if (kind < 0.8) {
    const hiss = svf(noise(n, rng), 'highpass', lerpExp(500, 5000, b))
    return crush(hiss, 4 + Math.round(4 * (1 - i)), 2 + 12 * rng.next())
  }
  const from = rng.range(2000, 6000)
  return mul(osc('sine', sweep(n, from, rng.range(100, 400)), n), 0.8)
}
