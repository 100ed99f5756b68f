/** Generates the short sounds of user interfaces: clicks, taps, pops, ticks and typing. */
import { curve, hitEnv, sweep } from '../envelopes.ts'
import { drive, svf } from '../filters.ts'
import { noise, osc } from '../oscillators.ts'
import { clamp, clamp01, isNumber, lerp, type Mono, mul, panInto, samples, stereo } from '../pcm.ts'
import { LONGEST, pitchHz, RecipeError } from '../recipe.ts'
import { layer, placed, type VoiceContext, type VoiceOutput } from './voice.ts'

/**
 * Places a finished mono sound at a fixed position. `typing` doesn't use it, because it pans each
 * key separately.
 */
export const one = (voice: Mono, { r }: VoiceContext) =>
  placed(voice, clamp(isNumber(r.pan) ? r.pan : 0, -1, 1))
/**
 * The loose comparison treats null and undefined alike. Any other pitch, including 0, goes to
 * `pitchHz`.
 */
export const pitchOf = ({ r }: VoiceContext, fallback: number) =>
  r.pitch == null ? fallback : pitchHz(r.pitch)

export function click(context: VoiceContext): VoiceOutput {
  const { rng, d, b, i } = context
  const n = samples(d + 0.01)
  const f0 = pitchOf(context, lerp(1600, 3600, b))
  const sum = new Float32Array(n)
  layer(sum, osc('sine', f0, n), hitEnv(n, 0.0005, 0.7 * d), 0.5)
  const snap = svf(noise(n, rng), 'bandpass', lerp(2500, 8000, b), 1.2)
  layer(sum, snap, hitEnv(n, 0.0002, 0.35 * d), 0.4 + 0.6 * i)
  // A sine two octaves below the main one adds weight, but only as `i` rises.
  layer(sum, osc('sine', f0 / 4, n), hitEnv(n, 0.001, 0.5 * d), 0.25 * i)
  return { pcm: one(sum, context), sync: 0 }
}

export function tap(context: VoiceContext): VoiceOutput {
  const { rng, d, b, i } = context
  const n = samples(d + 0.02)
  const f0 = pitchOf(context, lerp(380, 900, b))
  const sum = new Float32Array(n)
  // The pitch drops from 1.6 times `f0` to `f0`, for example from 800 to 500 Hz, which sounds like
  // something being struck.
  layer(sum, osc('sine', sweep(n, 1.6 * f0, f0, 0.3), n), hitEnv(n, 0.001, d), 0.7)
  // The filter follows the pitch an octave higher. Its sharpness goes from 4 to 10 with `i`, so
  // that the noise takes on more of a tone.
  const body = svf(noise(n, rng), 'bandpass', 2 * f0, 4 + 6 * i)
  layer(sum, body, hitEnv(n, 0.0005, 0.6 * d), 0.5 * i)
  // The contact noise lasts 12 ms regardless of `d`, so longer taps keep the same sharp start.
  layer(sum, svf(noise(n, rng), 'lowpass', lerp(1500, 6000, b)), hitEnv(n, 0.0003, 0.012), 0.35)
  return { pcm: one(drive(sum, 0.3 * i), context), sync: 0 }
}

export function popSound(context: VoiceContext): VoiceOutput {
  const { rng, d, b, i } = context
  const n = samples(d + 0.02)
  const f0 = pitchOf(context, lerp(260, 640, b))
  // A rising pitch makes the pop. With `f0` at 400 it goes from 220 to 600 Hz in the first 35% of
  // the duration and then creeps up to 640.
  const rising = curve(n, [
    [0, 0.55 * f0],
    [0.35 * d, 1.5 * f0, 0.6],
    [d, 1.6 * f0],
  ])
  const sum = new Float32Array(n)
  layer(sum, osc('sine', rising, n), hitEnv(n, 0.002, 0.9 * d), 0.8)
  layer(sum, osc('triangle', rising, n), hitEnv(n, 0.002, 0.4 * d), 0.25 * b)
  layer(sum, svf(noise(n, rng), 'highpass', 3000), hitEnv(n, 0.0002, 0.006), 0.2 + 0.2 * i)
  return { pcm: one(sum, context), sync: 0.002 }
}

/**
 * Generates a tick or the sound of one key. `vary` is a number from 0 to 1 that makes each one sound a little
 * different.
 */
function generateKeyStroke(context: VoiceContext, vary: number, level: number): Mono {
  const { r, rng, b, i } = context
  // For typing, `context.d` is the duration of the whole sequence, so a single key gets a fixed
  // 0.03 seconds.
  const d = r.type === 'tick' ? context.d : 0.03
  const n = samples(d + 0.01)
  // `vary` shifts the pitch between 0.85 and 1.15 times its value, also when the recipe sets the
  // pitch.
  const f = pitchOf(context, lerp(2500, 6000, b)) * (0.85 + 0.3 * vary)
  const sum = new Float32Array(n)
  layer(sum, svf(noise(n, rng), 'bandpass', f, 2 + 3 * i), hitEnv(n, 0.0002, 0.5 * d))
  layer(sum, osc('square', f / 2, n), hitEnv(n, 0.0002, 0.15 * d), 0.15)
  layer(sum, osc('sine', 180 + 120 * vary, n), hitEnv(n, 0.0005, 0.02), 0.5 * i)
  return mul(sum, level)
}

export const tick = (context: VoiceContext): VoiceOutput => ({
  pcm: one(generateKeyStroke(context, 1, 1), context),
  sync: 0,
})

const MOST_KEYS = 2000

function keyStrokeTimes({ r, rng, d }: VoiceContext): number[] {
  // `filter` returns a new array, so sorting leaves the recipe untouched. Sorting comes before the
  // cut, so that the earliest keys are the ones kept.
  if (Array.isArray(r.times))
    return r.times
      .filter((time) => isNumber(time) && time >= 0)
      .sort((a, b) => a - b)
      .slice(0, MOST_KEYS)
  // Intervals of 5 ms or less are replaced by the default, which also keeps the division below
  // from producing huge counts.
  const interval = isNumber(r.interval) && r.interval > 0.005 ? r.interval : 0.075
  // Without a count the keys fill the duration: 1.5 seconds at 0.075 give 20. There is always at
  // least one key.
  const count = clamp(Math.round(isNumber(r.count) ? r.count : d / interval), 1, MOST_KEYS)
  return Array.from({ length: count }, (_, key) =>
    // Nobody types with a perfectly regular rhythm.
    key === 0 ? 0 : Math.max(0, key * interval + rng.bi() * interval * 0.18),
  )
}

export function typing(context: VoiceContext): VoiceOutput {
  const { r, rng } = context
  const times = keyStrokeTimes(context)
  // The initial 0 covers an empty list of times, which gives a short silent sound.
  const end = times.reduce((latest, time) => Math.max(latest, time), 0)
  // The check comes before the buffer is allocated, so that a far-off time can't request a huge
  // one.
  if (end > LONGEST)
    throw new RecipeError(`${Array.isArray(r.times) ? 'times' : 'interval'}: keys within ${LONGEST} seconds`)
  // The extra 0.06 seconds leave room for the last key, which takes 0.04.
  const pcm = stereo(samples(end + 0.06))
  const width = clamp01(r.width, 0.25)
  for (const [key, time] of times.entries()) {
    // Every seventh key is heavy, and the others are with a chance of 8%. `rng.next()` is called
    // only for those others, so changing this condition shifts the random numbers of all later
    // keys.
    const heavy = key % 7 === 6 || rng.next() < 0.08
    const vary = rng.next()
    const level = heavy ? 1 : 0.55 + 0.35 * rng.next()
    const voice = generateKeyStroke(context, vary, level)
    panInto(pcm, voice, (isNumber(r.pan) ? r.pan : 0) + rng.bi() * width * 0.5, samples(time))
  }
  // `sync` points to the first key, which may come later than 0 if the recipe gives the times.
  return { pcm, sync: times[0] ?? 0 }
}
