/** Generates sounds for movements: whooshes, risers and impacts. */
import { attackDecayEnvelope, type CurvePoint, createCurve, createSweep } from '../envelopes.ts'
import { sinOfTurns } from '../exact-math.ts'
import { applyFilter, saturate } from '../filters.ts'
import { generateNoise, generateWave } from '../oscillators.ts'
import {
  addSamples,
  clamp,
  isNumber,
  lerp,
  lerpExp,
  multiplySamples,
  SAMPLE_RATE,
  type SoundParameter,
  sampleCount,
} from '../samples.ts'
import { frequencyOf } from './interface-sounds.ts'
import { addWithEnvelope, toPannedStereo, type VoiceContext, type VoiceOutput } from './voice.ts'

/**
 * Returns the stereo position over time. If the recipe only has `pan` and this type of sound moves by default, `pan`
 * replaces the start and the sound still moves to its default end.
 */
function createPanCurve(
  { r, d }: VoiceContext,
  length: number,
  defaultStart: number,
  defaultEnd: number,
): SoundParameter {
  // A start taken from the recipe is limited to -1 (left) to 1 (right). The defaults are used as
  // they are.
  const start = isNumber(r.pan) ? clamp(r.pan, -1, 1) : defaultStart
  // An explicit `panTo` wins. Otherwise a recipe with only `pan` stays put if the defaults don't
  // move: a riser (0 to 0) with pan 0.3 remains at 0.3, while a whoosh (-0.5 to 0.5) with pan -0.8
  // travels from -0.8 to 0.5.
  const end = isNumber(r.panTo)
    ? clamp(r.panTo, -1, 1)
    : isNumber(r.pan) && defaultStart === defaultEnd
      ? start
      : defaultEnd
  // A plain number is enough for a sound that stays in place, so no curve with one value per
  // sample is built.
  if (start === end) return start
  return createCurve(length, [
    [0, start],
    [d, end],
  ])
}

/**
 * Generates the sound of an object that passes by. `peakFraction` is the fraction of the duration at which it is
 * closest.
 */
export function generateWhoosh(context: VoiceContext, peakFraction: number, isFast: boolean): VoiceOutput {
  const { rng, d, b, i } = context
  const n = sampleCount(d)
  const passes = d * peakFraction
  const low = lerp(220, 600, b)
  const high = lerpExp(1800, isFast ? 11_000 : 8000, b)
  // Both filter curves and the loudness reach their peak at `passes`. That shared moment makes the
  // listener hear a single object at its closest point, so a change to one peak time has to be
  // made in the others too.
  const passing = (before: number, at: number, after: number): CurvePoint[] => [
    [0, before],
    [passes, at, 1.6],
    [d, after, 0.7],
  ]
  const loudness = createCurve(n, [
    [0, 0],
    [passes, 1, 2.2],
    [d, 0, 0.55],
  ])
  const sum = new Float32Array(n)
  const body = generateNoise(n, rng, 'pink')
  addWithEnvelope(
    sum,
    applyFilter(body, 'bandpass', createCurve(n, passing(low, high, 1.4 * low)), 0.8 + 1.5 * i),
    loudness,
  )
  // The limit of 16 kHz matters for bright, fast whooshes: with `high` at 11,000 the product would
  // be 19,800.
  const air = createCurve(n, passing(3 * low, Math.min(16_000, 1.8 * high), 3 * low))
  addWithEnvelope(sum, applyFilter(generateNoise(n, rng), 'bandpass', air, 1.5), loudness, 0.25 + 0.3 * b)
  // The gain is 2 * (i - 0.75), so the rumble starts from silence at the threshold and grows to
  // 0.5 at i = 1, without a jump at 0.75.
  if (i > 0.75) {
    const rumble = createCurve(n, [
      [0, 60],
      [passes, 90],
      [d, 50],
    ])
    addWithEnvelope(sum, generateWave('sine', rumble, n), loudness, 2 * (i - 0.75))
  }
  // `sync` is the moment of the peak rather than the start, so that the loudest point can be
  // aligned with an event.
  return { pcm: toPannedStereo(sum, createPanCurve(context, n, -0.5, 0.5)), sync: passes }
}

export function generateRiser(context: VoiceContext): VoiceOutput {
  const { rng, d, b, i } = context
  const n = sampleCount(d)
  const f0 = frequencyOf(context, 110)
  // The peak lies 15 ms before the end, and the short fall to 0 avoids a click. The points are in
  // order of time only if `d` is greater than 0.015.
  const loudness = createCurve(n, [
    [0, 0],
    [d - 0.015, 1, 2.2],
    [d, 0],
  ])
  const hiss = applyFilter(
    generateNoise(n, rng),
    'bandpass',
    createSweep(n, 300, lerpExp(4000, 12_000, b), 1.5),
    0.9,
  )
  // The tone climbs two octaves, for example from 110 to 440 Hz. Each saw below gets its own copy
  // of this sweep through `slice`, so that one detuning doesn't build on another.
  const glide = createSweep(n, f0, 4 * f0, 1.6)
  const saws = new Float32Array(n)
  // Slightly different frequencies interfere with each other, which makes the tone livelier.
  for (const detune of [1 - 0.012, 1, 1 + 0.011])
    addSamples(saws, generateWave('saw', multiplySamples(glide.slice(), detune), n, rng.next()), 0, 0.33)
  const tone = applyFilter(saws, 'lowpass', createSweep(n, 400, lerpExp(3000, 10_000, b), 1.4), 1.2)

  // Speed of the tremolo in Hz, which rises from 4 to 18 to build tension.
  const rate = createSweep(n, 4, 18, 1.2)
  let phase = 0
  // The phase is summed sample by sample because the rate changes. Multiplying the current rate by
  // the time instead would distort the speed. The factor stays between 1 - 0.45 * i and 1, so at i
  // = 1 the tone dips to 0.55 and at i = 0 there is no tremolo.
  for (let k = 0; k < n; k++) {
    tone[k]! *= 1 - 0.45 * i * (0.5 + 0.5 * sinOfTurns(phase))
    phase += rate[k]! / SAMPLE_RATE
  }
  const sum = new Float32Array(n)
  addWithEnvelope(sum, hiss, loudness, 0.8)
  addWithEnvelope(sum, tone, loudness, 0.45 + 0.35 * i)
  return { pcm: toPannedStereo(saturate(sum, 0.4 * i), createPanCurve(context, n, 0, 0)), sync: d }
}

export function generateDownlifter(context: VoiceContext): VoiceOutput {
  const { rng, d, b, i } = context
  const n = sampleCount(d)
  const f0 = frequencyOf(context, 110)
  const falling = attackDecayEnvelope(n, 0.004, d)
  const sum = new Float32Array(n)
  const hiss = createSweep(n, lerpExp(4000, 12_000, b), 200, 0.7)
  addWithEnvelope(sum, applyFilter(generateNoise(n, rng), 'bandpass', hiss, 0.9), falling, 0.7)
  // The tone falls from 4 to 0.75 times `f0`, for example from 440 to 82.5 Hz.
  const tone = generateWave('saw', createSweep(n, 4 * f0, 0.75 * f0, 0.6), n)
  addWithEnvelope(sum, applyFilter(tone, 'lowpass', createSweep(n, 6000, 300, 0.6)), falling, 0.4)
  addWithEnvelope(
    sum,
    generateWave('sine', createSweep(n, 90, 35, 0.8), n),
    attackDecayEnvelope(n, 0.003, 0.6 * d),
    0.6 * i,
  )
  return { pcm: toPannedStereo(sum, createPanCurve(context, n, 0, 0)), sync: 0 }
}

/**
 * `hz` is the fallback for the base pitch. `big` lengthens the pitch drop and the decays, and
 * makes the noise louder.
 */
const HITS = {
  impact: { big: 0.6, hz: 45 },
  thud: { big: 0.2, hz: 52 },
  boom: { big: 1, hz: 38 },
} as const

export function generateImpact(context: VoiceContext, kind: keyof typeof HITS): VoiceOutput {
  const { rng, d, b, i } = context
  const n = sampleCount(d)
  const { big, hz } = HITS[kind]
  const f0 = frequencyOf(context, hz)
  const thud = kind === 'thud'
  const sum = new Float32Array(n)
  // The fast drop in pitch gives the hit its punch. With `f0` at 45, an impact falls from 144 to
  // 45 Hz within 0.03 + 0.12 * 0.6 = 0.102 seconds, then sinks slowly to 40.5 Hz.
  const drop = createCurve(n, [
    [0, 3.2 * f0],
    [0.03 + 0.12 * big, f0, 0.4],
    [d, 0.9 * f0],
  ])
  addWithEnvelope(sum, generateWave('sine', drop, n), attackDecayEnvelope(n, 0.001, d * (0.5 + 0.3 * big)))
  // Only a boom gets darker while it sounds. The other kinds keep a fixed cutoff.
  const cutoff = kind === 'boom' ? createSweep(n, lerpExp(1200, 4000, b), 150, 0.5) : lerpExp(500, 3500, b)
  const body = applyFilter(generateNoise(n, rng, 'pink'), 'lowpass', cutoff, 0.9)
  // The noise decays in 0.08 seconds for a thud, 0.79 for an impact and 1.15 for a boom.
  addWithEnvelope(sum, body, attackDecayEnvelope(n, 0.0005, thud ? 0.08 : 0.25 + 0.9 * big), 0.55 + 0.3 * big)
  const crack = applyFilter(generateNoise(n, rng), 'highpass', lerpExp(1500, 6000, b))
  addWithEnvelope(
    sum,
    crack,
    attackDecayEnvelope(n, 0.0001, 0.008 + 0.02 * i),
    (thud ? 0.15 : 0.4) * (0.5 + i),
  )
  return { pcm: toPannedStereo(saturate(sum, 0.6 * i), createPanCurve(context, n, 0, 0)), sync: 0.001 }
}
