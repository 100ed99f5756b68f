/** Generates the short sounds of user interfaces: clicks, taps, pops, ticks and typing. */
import { attackDecayEnvelope, createCurve, createSweep } from '../envelopes.ts'
import { applyFilter, saturate } from '../filters.ts'
import { generateNoise, generateWave } from '../oscillators.ts'
import { MAX_DURATION, pitchToFrequency, RecipeError } from '../recipe.ts'
import {
  type ChannelSamples,
  clamp,
  clamp01,
  createStereoPcm,
  isNumber,
  lerp,
  mixInPanned,
  multiplySamples,
  sampleCount,
} from '../samples.ts'
import { addWithEnvelope, toPannedStereo, type VoiceContext, type VoiceOutput } from './voice.ts'

/**
 * Turns a mono voice into stereo. A missing pan means the centre, and values beyond -1 and 1 are
 * limited.
 */
export const toOutput = (voice: ChannelSamples, { r }: VoiceContext) =>
  toPannedStereo(voice, clamp(isNumber(r.pan) ? r.pan : 0, -1, 1))
/**
 * Only a missing pitch gives `fallback`. A pitch of 0 is still passed on.
 */
export const frequencyOf = ({ r }: VoiceContext, fallback: number) =>
  r.pitch == null ? fallback : pitchToFrequency(r.pitch)

/**
 * Layers a high sine, a snap of noise and a low sine. Their decays are fractions of `d`, so a
 * longer click stretches as a whole.
 */
export function generateClick(context: VoiceContext): VoiceOutput {
  const { rng, d, b, i } = context
  const n = sampleCount(d + 0.01)
  const f0 = frequencyOf(context, lerp(1600, 3600, b))
  const sum = new Float32Array(n)
  addWithEnvelope(sum, generateWave('sine', f0, n), attackDecayEnvelope(n, 0.0005, 0.7 * d), 0.5)
  const snap = applyFilter(generateNoise(n, rng), 'bandpass', lerp(2500, 8000, b), 1.2)
  addWithEnvelope(sum, snap, attackDecayEnvelope(n, 0.0002, 0.35 * d), 0.4 + 0.6 * i)
  // Two octaves below the main tone: 650 Hz for 2600 Hz. It gives strong clicks some weight and is
  // silent when `i` is 0.
  addWithEnvelope(sum, generateWave('sine', f0 / 4, n), attackDecayEnvelope(n, 0.001, 0.5 * d), 0.25 * i)
  return { pcm: toOutput(sum, context), sync: 0 }
}

/**
 * Mixes a tone that drops from 1.6 times its pitch with noise tuned an octave above it. Both scale
 * with `d`.
 */
export function generateTap(context: VoiceContext): VoiceOutput {
  const { rng, d, b, i } = context
  const n = sampleCount(d + 0.02)
  const f0 = frequencyOf(context, lerp(380, 900, b))
  const sum = new Float32Array(n)
  addWithEnvelope(
    sum,
    generateWave('sine', createSweep(n, 1.6 * f0, f0, 0.3), n),
    attackDecayEnvelope(n, 0.001, d),
    0.7,
  )
  const body = applyFilter(generateNoise(n, rng), 'bandpass', 2 * f0, 4 + 6 * i)
  addWithEnvelope(sum, body, attackDecayEnvelope(n, 0.0005, 0.6 * d), 0.5 * i)
  // The contact noise lasts 12 ms whatever the duration is, so long taps still start crisply.
  addWithEnvelope(
    sum,
    applyFilter(generateNoise(n, rng), 'lowpass', lerp(1500, 6000, b)),
    attackDecayEnvelope(n, 0.0003, 0.012),
    0.35,
  )
  return { pcm: toOutput(saturate(sum, 0.3 * i), context), sync: 0 }
}

export function generatePop(context: VoiceContext): VoiceOutput {
  const { rng, d, b, i } = context
  const n = sampleCount(d + 0.02)
  const f0 = frequencyOf(context, lerp(260, 640, b))
  // The rising pitch is what makes this a pop. With `f0` at 450 Hz, it goes from 247.5 to 675 Hz
  // in the first 35% of `d`, and then slowly to 720 Hz.
  const rising = createCurve(n, [
    [0, 0.55 * f0],
    [0.35 * d, 1.5 * f0, 0.6],
    [d, 1.6 * f0],
  ])
  const sum = new Float32Array(n)
  // The sine and the triangle follow the same curve, so they blend into one tone. The triangle
  // fades sooner and grows with `b`.
  addWithEnvelope(sum, generateWave('sine', rising, n), attackDecayEnvelope(n, 0.002, 0.9 * d), 0.8)
  addWithEnvelope(sum, generateWave('triangle', rising, n), attackDecayEnvelope(n, 0.002, 0.4 * d), 0.25 * b)
  addWithEnvelope(
    sum,
    applyFilter(generateNoise(n, rng), 'highpass', 3000),
    attackDecayEnvelope(n, 0.0002, 0.006),
    0.2 + 0.2 * i,
  )
  // The sync point is at 2 ms, where the attack of both tones ends.
  return { pcm: toOutput(sum, context), sync: 0.002 }
}

/**
 * Generates a tick or the sound of one key. `variation` is a number from 0 to 1 that makes each one sound a little
 * different.
 */
function generateKeyStroke(context: VoiceContext, variation: number, gain: number): ChannelSamples {
  const { r, rng, b, i } = context
  // For typing, `context.d` is the length of the whole text, so a single key has a fixed length.
  const d = r.type === 'tick' ? context.d : 0.03
  const n = sampleCount(d + 0.01)
  // The variation scales the pitch by 0.85 to 1.15. It also applies to a pitch given in the
  // recipe.
  const f = frequencyOf(context, lerp(2500, 6000, b)) * (0.85 + 0.3 * variation)
  const sum = new Float32Array(n)
  addWithEnvelope(
    sum,
    applyFilter(generateNoise(n, rng), 'bandpass', f, 2 + 3 * i),
    attackDecayEnvelope(n, 0.0002, 0.5 * d),
  )
  addWithEnvelope(sum, generateWave('square', f / 2, n), attackDecayEnvelope(n, 0.0002, 0.15 * d), 0.15)
  addWithEnvelope(
    sum,
    generateWave('sine', 180 + 120 * variation, n),
    attackDecayEnvelope(n, 0.0005, 0.02),
    0.5 * i,
  )
  return multiplySamples(sum, gain)
}

export const generateTick = (context: VoiceContext): VoiceOutput => ({
  pcm: toOutput(generateKeyStroke(context, 1, 1), context),
  sync: 0,
})

/**
 * Limits the work for both given and calculated times.
 */
const MOST_KEYS = 2000

/**
 * Returns the start of each key in seconds. Times from the recipe win over its interval and count.
 */
function keyStrokeTimes({ r, rng, d }: VoiceContext): number[] {
  // `filter` returns a new array, so sorting doesn't change the recipe. Because the times are
  // sorted before the cut, the earliest ones are kept.
  if (Array.isArray(r.times))
    return r.times
      .filter((time) => isNumber(time) && time >= 0)
      .sort((a, b) => a - b)
      .slice(0, MOST_KEYS)
  // Intervals of 5 ms or less are replaced by the default of 0.075 s, not raised to the limit.
  const interval = isNumber(r.interval) && r.interval > 0.005 ? r.interval : 0.075
  // Without a count, the keys fill the duration: 1.5 / 0.075 = 20. There is at least one key, even
  // for a count of 0.
  const count = clamp(Math.round(isNumber(r.count) ? r.count : d / interval), 1, MOST_KEYS)
  return Array.from({ length: count }, (_, key) =>
    // Vary the intervals slightly, because real typing is never perfectly regular.
    key === 0 ? 0 : Math.max(0, key * interval + rng.nextSigned() * interval * 0.18),
  )
}

/**
 * Generates each key anew with its own variation, level and pan, so that no two need to sound the
 * same.
 */
export function generateTyping(context: VoiceContext): VoiceOutput {
  const { r, rng } = context
  const times = keyStrokeTimes(context)
  const end = times.reduce((latest, time) => Math.max(latest, time), 0)
  // Checked before the buffer is created, since a single late key would make it very long.
  if (end > MAX_DURATION)
    throw new RecipeError(
      `${Array.isArray(r.times) ? 'times' : 'interval'}: keys within ${MAX_DURATION} seconds`,
    )
  // A key takes 0.04 s, so the last one fits into the added 0.06 s. An empty list of times gives
  // just this short silence.
  const pcm = createStereoPcm(sampleCount(end + 0.06))
  const width = clamp01(r.width, 0.25)
  for (const [key, time] of times.entries()) {
    // Each seventh key is heavy, and a few others are by chance. Heavy keys have full level, the
    // others 0.55 to 0.9.
    const heavy = key % 7 === 6 || rng.next() < 0.08
    const vary = rng.next()
    const level = heavy ? 1 : 0.55 + 0.35 * rng.next()
    const voice = generateKeyStroke(context, vary, level)
    mixInPanned(pcm, voice, (isNumber(r.pan) ? r.pan : 0) + rng.nextSigned() * width * 0.5, sampleCount(time))
  }
  // Syncs to the first key, which can be later than 0 if the recipe gives times: [0.4, 0.5] gives
  // 0.4.
  return { pcm, sync: times[0] ?? 0 }
}
