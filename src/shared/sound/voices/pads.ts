/** Generates sustained sounds: chords, swells and drones. */
import { adsr, curve, hitEnv } from '../envelopes.ts'
import { sinTurn } from '../exact.ts'
import { svf } from '../filters.ts'
import { hzOf } from '../notes.ts'
import { noise, osc } from '../oscillators.ts'
import {
  add,
  clamp01,
  isNumber,
  lerpExp,
  type Mono,
  mul,
  type Param,
  panInto,
  SR,
  samples,
  stereo,
} from '../pcm.ts'
import { chordMidi, degreeMidi } from './tonal.ts'
import type { VoiceContext, VoiceOutput } from './voice.ts'

/**
 * The position in this list is the degree, so 'i' is 0 and 'vii' is 6.
 */
const ROMANS = ['i', 'ii', 'iii', 'iv', 'v', 'vi', 'vii']

/**
 * Converts a chord progression to degrees of the key, counted from 0. The chords are given as numbers from 1 to 7 or
 * Roman numerals.
 */
export function degreesOf(progression: unknown, fallback: readonly number[]): readonly number[] {
  if (!Array.isArray(progression)) return fallback
  const degrees: number[] = []
  for (const item of progression) {
    // Other characters are removed and case is ignored: 'V7' becomes 'v' and then 4. A digit given
    // as a string, such as '5', leaves nothing to look up and yields -1.
    const degree =
      typeof item === 'number'
        ? item - 1
        : ROMANS.indexOf(
            String(item)
              .replace(/[^ivIV]/g, '')
              .toLowerCase(),
          )
    // Unusable entries are dropped without an error and leave no gap: [1, 9, 5] becomes [0, 4].
    if (Number.isInteger(degree) && degree >= 0 && degree <= 6) degrees.push(degree)
    if (degrees.length === 32) break
  }
  // An array without a single usable chord counts as no progression. `padSound` relies on this,
  // since it divides by the number of degrees.
  return degrees.length > 0 ? degrees : fallback
}

/** Generates a sustained note from two slightly detuned sawtooth waves and a low-pass filter. */
export function padVoice({ rng }: VoiceContext, midi: number, length: number, cutoff: Param): Mono {
  // The two waves lie 0.25% below and above the note. At 440 Hz they differ by 2.2 Hz, which is
  // heard as a slow beating.
  const frequency = hzOf(midi)
  const sum = osc('saw', frequency * 0.9975, length, rng.next())
  add(sum, osc('saw', frequency * 1.0025, length, rng.next()))
  return mul(svf(sum, 'lowpass', cutoff), 0.5)
}

/** Generates the note of a plucked string, which fades as soon as it has started. */
export function pluck({ rng }: VoiceContext, frequency: number, length: number, cutoff: Param): Mono {
  const sum = osc('saw', frequency, length, rng.next())
  add(sum, osc('triangle', frequency, length))
  // The decay covers the full length of the note, so a longer note also fades more slowly.
  const seconds = length / SR
  return mul(mul(svf(sum, 'lowpass', cutoff, 0.9), hitEnv(length, 0.002, seconds)), 1.8)
}

/**
 * Divides the duration evenly among the chords. A pad holds each chord, while a swell grows louder
 * and brighter towards the end of each chord.
 */
export function padSound(context: VoiceContext, kind: 'pad' | 'swell'): VoiceOutput {
  const { r, d, b, key } = context
  const degrees = degreesOf(r.progression, [0])
  const segment = d / degrees.length
  const width = clamp01(r.width, 0.6)
  const base = lerpExp(500, 3500, b)
  const pcm = stereo(samples(d))
  for (const [index, degree] of degrees.entries()) {
    // All chords but the last run 0.3 seconds into the next one. With 4 chords in 8 seconds, three
    // last 2.3 seconds and the last one 2, so that it ends with the buffer.
    const seconds = segment + (index < degrees.length - 1 ? 0.3 : 0)
    const n = samples(seconds)
    const start = samples(index * segment)
    const swell = kind === 'swell'
    const cutoff = swell
      ? curve(n, [
          [0, 0.3 * base],
          [seconds, 2 * base, 2],
        ])
      : curve(n, [
          [0, 0.7 * base],
          [seconds / 2, 1.1 * base],
          [seconds, 0.8 * base],
        ])
    const loudness = swell
      ? swellEnvelope(n, seconds, r.release)
      : padEnvelope(n, segment, r.attack, r.release)
    // With the default width the four notes are placed at about -0.32, -0.11, 0.11 and 0.32. Width
    // 0 puts them all in the middle.
    for (const [note, midi] of chordMidi(key, degree, 3, 4).entries()) {
      const voice = mul(padVoice(context, midi, n, cutoff), loudness)
      panInto(pcm, voice, (note - 1.5) * 0.35 * width, start, 0.28)
    }
    // A sine on the root, an octave below the chord and in the middle, gives it a foundation.
    panInto(pcm, mul(osc('sine', hzOf(degreeMidi(key, degree, 2)), n), loudness), 0, start, 0.3)
  }
  // A swell is aligned by its end, where it peaks, and a pad by its start.
  return { pcm, sync: kind === 'swell' ? d : 0 }
}

/**
 * Zero is a valid time, so only negative values and values that aren't numbers are replaced.
 */
const secondsOr = (value: unknown, fallback: number) => (isNumber(value) && value >= 0 ? value : fallback)

/**
 * The defaults depend on the time slot of the chord, not on the longer voice. A slot of 2 seconds
 * gives an attack of 0.6 and a release of 0.7 seconds.
 */
function padEnvelope(length: number, segment: number, attack: unknown, release: unknown): Mono {
  return adsr(
    length,
    secondsOr(attack, Math.min(1.2, 0.3 * segment)),
    0.2,
    0.85,
    secondsOr(release, Math.min(1.5, 0.35 * segment)),
  )
}

/**
 * The release is the fall after the peak. If it is longer than the chord, the peak moves to 0.01
 * seconds, so that it still comes after the first point.
 */
function swellEnvelope(length: number, seconds: number, release: unknown): Mono {
  return curve(length, [
    [0, 0],
    [Math.max(0.01, seconds - secondsOr(release, 0.03)), 1, 2.4],
    [seconds, 0],
  ])
}

export function drone(context: VoiceContext): VoiceOutput {
  const { rng, d, b, i, key } = context
  const n = samples(d)
  // The octave is 1 for `b` below 0.5 and 2 from there on.
  const root = degreeMidi(key, 0, 1 + Math.round(b))
  const edge = Math.min(2, 0.25 * d)
  const loudness = adsr(n, edge, 0.1, 1, edge)
  const cutoff = new Float32Array(n)
  const middle = lerpExp(200, 1100, b)
  // The cutoff drifts between 0.6 and 1.4 times its middle value, once in about 9 seconds, so that
  // the held sound doesn't seem static.
  for (let k = 0; k < n; k++) cutoff[k] = middle * (1 + 0.4 * sinTurn((0.11 * k) / SR))
  const pcm = stereo(n)
  // Semitones above the root, position and gain: root, fifth and a quieter octave.
  for (const [above, pan, gain] of [
    [0, -0.4, 0.5],
    [7, 0, 0.5],
    [12, 0.4, 0.25],
  ] as const)
    panInto(pcm, mul(padVoice(context, root + above, n, cutoff), loudness), pan, 0, gain)
  panInto(pcm, mul(svf(noise(n, rng, 'pink'), 'bandpass', 900, 0.6), loudness), 0, 0, 0.08 * i)
  return { pcm, sync: 0 }
}
