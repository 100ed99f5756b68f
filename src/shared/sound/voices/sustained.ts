/** Generates sustained sounds: chords, swells and drones. */
import { adsrEnvelope, attackDecayEnvelope, createCurve } from '../envelopes.ts'
import { sinOfTurns } from '../exact-math.ts'
import { applyFilter } from '../filters.ts'
import { midiToFrequency } from '../notes.ts'
import { generateNoise, generateWave } from '../oscillators.ts'
import {
  addSamples,
  type ChannelSamples,
  clamp01,
  createStereoPcm,
  isNumber,
  lerpExp,
  mixInPanned,
  multiplySamples,
  SAMPLE_RATE,
  type SoundParameter,
  sampleCount,
} from '../samples.ts'
import { midiNotesOfChord, midiOfDegree } from './tonal.ts'
import type { VoiceContext, VoiceOutput } from './voice.ts'

/**
 * Lower case only, which is why names are converted before the lookup. 'IV' and 'iv' therefore
 * select the same degree, and the key decides whether the chord is major or minor.
 */
const ROMANS = ['i', 'ii', 'iii', 'iv', 'v', 'vi', 'vii']

/**
 * Converts a chord progression to degrees of the key, counted from 0. The chords are given as numbers from 1 to 7 or
 * Roman numerals.
 */
export function parseChordProgression(progression: unknown, fallback: readonly number[]): readonly number[] {
  // Anything but an array, including a missing value, selects the fallback. `generateMusic` passes
  // the chords of the mood and `generatePad` a single chord on degree 0.
  if (!Array.isArray(progression)) return fallback
  const degrees: number[] = []
  for (const item of progression) {
    // Numbers count from 1 and degrees from 0, so 5 becomes 4. In a string only the letters i and
    // v are kept: 'vi7' is looked up as 'vi' and gives 5, while text without these letters gives
    // -1.
    const degree =
      typeof item === 'number'
        ? item - 1
        : ROMANS.indexOf(
            String(item)
              .replace(/[^ivIV]/g, '')
              .toLowerCase(),
          )
    // Fractions, 0 and numbers above 7 fail this test and are skipped, so the chords after them
    // move up.
    if (Number.isInteger(degree) && degree >= 0 && degree <= 6) degrees.push(degree)
    // The limit counts accepted chords, not entries. It bounds the number of chords that
    // `generatePad` has to generate.
    if (degrees.length === 32) break
  }
  // The result is empty only if the fallback is. Callers divide by its length or take a remainder
  // with it.
  return degrees.length > 0 ? degrees : fallback
}

/** Generates a sustained note from two slightly detuned sawtooth waves and a low-pass filter. */
export function generateSustainedNote(
  { rng }: VoiceContext,
  midiNote: number,
  length: number,
  cutoff: SoundParameter,
): ChannelSamples {
  // Both waves take a number from `rng`, in this order, so repeated notes of the same pitch differ
  // slightly. Halving the sum makes up for adding two waves.
  const frequency = midiToFrequency(midiNote)
  const sum = generateWave('saw', frequency * 0.9975, length, rng.next())
  addSamples(sum, generateWave('saw', frequency * 1.0025, length, rng.next()))
  return multiplySamples(applyFilter(sum, 'lowpass', cutoff), 0.5)
}

/** Generates the note of a plucked string, which fades as soon as it has started. */
export function generatePluckedNote(
  { rng }: VoiceContext,
  frequency: number,
  length: number,
  cutoff: SoundParameter,
): ChannelSamples {
  const sum = generateWave('saw', frequency, length, rng.next())
  addSamples(sum, generateWave('triangle', frequency, length))
  // The envelope decays over exactly the requested length. `addArpeggio` therefore controls the
  // fading through the number of samples it asks for.
  const seconds = length / SAMPLE_RATE
  return multiplySamples(
    multiplySamples(applyFilter(sum, 'lowpass', cutoff, 0.9), attackDecayEnvelope(length, 0.002, seconds)),
    1.8,
  )
}

/**
 * Mixes the chords into one stereo buffer of `d` seconds, each starting at its own slot. The
 * filter and loudness curves are created per chord and shared by its four notes.
 */
export function generatePad(context: VoiceContext, kind: 'pad' | 'swell'): VoiceOutput {
  const { r, d, b, key } = context
  const degrees = parseChordProgression(r.progression, [0])
  const segment = d / degrees.length
  const width = clamp01(r.width, 0.6)
  const base = lerpExp(500, 3500, b)
  const pcm = createStereoPcm(sampleCount(d))
  for (const [index, degree] of degrees.entries()) {
    // The overlap of 0.3 seconds hides the change of chords. The last chord has no successor and
    // would otherwise run past the buffer.
    const seconds = segment + (index < degrees.length - 1 ? 0.3 : 0)
    const n = sampleCount(seconds)
    const start = sampleCount(index * segment)
    const swell = kind === 'swell'
    // Both curves are relative to `base`. With `base` at 1000, a swell opens from 300 to 2000 Hz,
    // while a pad moves from 700 to 1100 and back to 800.
    const cutoff = swell
      ? createCurve(n, [
          [0, 0.3 * base],
          [seconds, 2 * base, 2],
        ])
      : createCurve(n, [
          [0, 0.7 * base],
          [seconds / 2, 1.1 * base],
          [seconds, 0.8 * base],
        ])
    // A swell ignores the recipe's `attack`, because its whole length before the release is the
    // rise.
    const loudness = swell
      ? swellEnvelope(n, seconds, r.release)
      : padEnvelope(n, segment, r.attack, r.release)
    for (const [note, midi] of midiNotesOfChord(key, degree, 3, 4).entries()) {
      const voice = multiplySamples(generateSustainedNote(context, midi, n, cutoff), loudness)
      // The offset 1.5 is the middle of the indexes 0 to 3, so the chord is spread evenly around
      // the center.
      mixInPanned(pcm, voice, (note - 1.5) * 0.35 * width, start, 0.28)
    }
    mixInPanned(
      pcm,
      multiplySamples(generateWave('sine', midiToFrequency(midiOfDegree(key, degree, 2)), n), loudness),
      0,
      start,
      0.3,
    )
  }
  return { pcm, sync: kind === 'swell' ? d : 0 }
}

const secondsOr = (value: unknown, fallback: number) => (isNumber(value) && value >= 0 ? value : fallback)

/**
 * The defaults stop growing for long chords: the attack from 4 seconds on and the release from
 * about 4.3. Together they take at most 65% of the slot, which leaves time for the held part.
 */
function padEnvelope(
  length: number,
  segmentSeconds: number,
  attack: unknown,
  release: unknown,
): ChannelSamples {
  return adsrEnvelope(
    length,
    secondsOr(attack, Math.min(1.2, 0.3 * segmentSeconds)),
    0.2,
    0.85,
    secondsOr(release, Math.min(1.5, 0.35 * segmentSeconds)),
  )
}

/**
 * By default the sound rises almost to the end and falls within 0.03 seconds. The lower limit of
 * 0.01 keeps the points in order when the release exceeds the duration.
 */
function swellEnvelope(length: number, seconds: number, release: unknown): ChannelSamples {
  return createCurve(length, [
    [0, 0],
    [Math.max(0.01, seconds - secondsOr(release, 0.03)), 1, 2.4],
    [seconds, 0],
  ])
}

export function generateDrone(context: VoiceContext): VoiceOutput {
  const { rng, d, b, i, key } = context
  const n = sampleCount(d)
  const root = midiOfDegree(key, 0, 1 + Math.round(b))
  // Fade-in and fade-out each take a quarter of the duration, at most 2 seconds. A drone of 4
  // seconds has edges of 1 second and 2 seconds at full level.
  const edge = Math.min(2, 0.25 * d)
  const loudness = adsrEnvelope(n, edge, 0.1, 1, edge)
  const cutoff = new Float32Array(n)
  const middle = lerpExp(200, 1100, b)
  // 0.11 turns per second make one slow cycle in about 9 seconds. The sine changes the cutoff by
  // up to 40% in both directions.
  for (let k = 0; k < n; k++) cutoff[k] = middle * (1 + 0.4 * sinOfTurns((0.11 * k) / SAMPLE_RATE))
  const pcm = createStereoPcm(n)
  // The notes are the root, 7 semitones above it and 12 above it. The outer two are placed left
  // and right, and the fifth stays in the middle.
  for (const [above, pan, gain] of [
    [0, -0.4, 0.5],
    [7, 0, 0.5],
    [12, 0.4, 0.25],
  ] as const)
    mixInPanned(
      pcm,
      multiplySamples(generateSustainedNote(context, root + above, n, cutoff), loudness),
      pan,
      0,
      gain,
    )
  // Pink noise around 900 Hz adds a quiet breath that grows with `i` and disappears at 0.
  mixInPanned(
    pcm,
    multiplySamples(applyFilter(generateNoise(n, rng, 'pink'), 'bandpass', 900, 0.6), loudness),
    0,
    0,
    0.08 * i,
  )
  return { pcm, sync: 0 }
}
