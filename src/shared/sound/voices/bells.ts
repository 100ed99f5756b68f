/** Generates bell sounds: shimmers, chimes and notifications. */
import { adsrEnvelope, attackDecayEnvelope } from '../envelopes.ts'
import { pow } from '../exact-math.ts'
import { applyFilter } from '../filters.ts'
import { midiNumberOf, midiToFrequency } from '../notes.ts'
import { generateWave } from '../oscillators.ts'
import { MAX_DURATION, RecipeError } from '../recipe.ts'
import {
  addSamples,
  type ChannelSamples,
  clamp,
  clamp01,
  createStereoPcm,
  isNumber,
  lerpExp,
  mixInPanned,
  multiplySamples,
  sampleCount,
} from '../samples.ts'
import type { Motif } from '../sound-types.ts'
import { generateBell, midiOfDegree } from './tonal.ts'
import { addWithEnvelope, type VoiceContext, type VoiceOutput } from './voice.ts'

/**
 * Scatters many short bells over the first part of the duration. The position `x` of each bell
 * sets its start, its pitch and part of its volume, so later bells tend to be higher and softer.
 * The bells share one random generator, so adding or moving a draw changes the numbers that all
 * later draws get.
 */
export function generateShimmer(context: VoiceContext, isSparkle: boolean): VoiceOutput {
  const { r, rng, d, b, i, key } = context
  // The extra 1.2 s leave room for bells that still ring after `d`.
  const pcm = createStereoPcm(sampleCount(d + 1.2))
  // With `i` at 0.5, a sparkle has 29 bells and a shimmer 23.
  const count = Math.round(isSparkle ? 14 + i * 30 : 10 + i * 26)
  const span = d * (isSparkle ? 0.5 : 0.7)
  const width = clamp01(r.width, 0.8)
  const octave = isSparkle ? 6 + Math.round(b) : 5 + Math.round(1.5 * b)
  for (let grain = 0; grain < count; grain++) {
    // The exponent above 1 moves values between 0 and 1 towards 0, so more bells start early. For
    // a sparkle, 0.5 becomes about 0.38.
    const x = pow(rng.next(), isSparkle ? 1.4 : 1.1)
    // The second draw keeps the rise from being a plain scale: an `x` of 0.5 can give any degree
    // from 4 to 8.
    const degree = Math.floor(9 * x + 4 * rng.next())
    const frequency = midiToFrequency(midiOfDegree(key, degree, octave))
    const decay = isSparkle ? 0.25 + 0.35 * rng.next() : 0.6 + 0.8 * rng.next()
    const voice = generateBell(frequency, decay, isSparkle ? 3.5 : 1.41, isSparkle ? 1.6 : 2.2)
    const pan = (isNumber(r.pan) ? r.pan : 0) + rng.nextSigned() * width
    mixInPanned(pcm, voice, pan, sampleCount(x * span), (0.3 + 0.7 * rng.next()) * (1 - 0.3 * x))
  }
  return { pcm, sync: 0 }
}

/** The notes of each motif in semitones above the tonic, the seconds between them, and the instrument. */
const MOTIF: Readonly<
  Record<Motif, { notes: readonly number[]; gap: number; voice: 'square' | 'soft' | 'bell' }>
> = {
  up: { notes: [0, 4, 7], gap: 0.11, voice: 'bell' },
  down: { notes: [7, 4, 0], gap: 0.11, voice: 'bell' },
  success: { notes: [0, 4, 7, 12], gap: 0.09, voice: 'bell' },
  error: { notes: [6, 0], gap: 0.15, voice: 'square' },
  alert: { notes: [7, 3, 7, 3], gap: 0.13, voice: 'soft' },
  coin: { notes: [9, 14], gap: 0.07, voice: 'square' },
  message: { notes: [0, 7], gap: 0.1, voice: 'soft' },
}

/**
 * Limits the notes a recipe can list. Further notes are dropped without an error.
 */
const MOST_NOTES = 256
/** Whether a note is audible. Notes far outside this range don't even have a valid frequency. */
const isNote = (midi: number) => midi >= 0 && midi <= 136
/** Maximum length of all notes together in seconds. Generating hundreds of long notes would take minutes. */
const MOST_RINGING = 480

/**
 * Plays the notes of a motif, or the recipe's own notes, at equal intervals. The motif still
 * chooses the instrument when the recipe has its own notes.
 */
export function generateChime(context: VoiceContext, motif: Motif): VoiceOutput {
  const { r, d, b, key } = context
  const { notes: steps, gap: ownGap } = MOTIF[motif]
  // `b` moves the tonic by whole octaves: one down below 0.25, one up from 0.75, and none in
  // between.
  const tonic = 72 + key.root + 12 * Math.round((b - 0.5) * 2)
  const own = Array.isArray(r.notes) && r.notes.length > 0
  // The list is cut before the notes are converted, so the limit also covers the work of
  // converting them. The filter removes NaN too, because both of its comparisons are then false.
  // If no note is left, the loop below adds nothing.
  const notes = own
    ? r.notes!.slice(0, MOST_NOTES).map(midiNumberOf).filter(isNote)
    : steps.map((step) => tonic + step)
  const gap = isNumber(r.interval) && r.interval > 0 ? r.interval : ownGap
  // This must come before the buffer is created, because its length grows with the interval.
  if (gap * notes.length > MAX_DURATION)
    throw new RecipeError(`interval: notes within ${MAX_DURATION} seconds`)
  // The last note may ring until `d`: three notes 0.11 s apart in 1.2 s leave 0.98 s. With 256
  // notes, the limit is 480 / 256 = 1.875 s each.
  const ringing = Math.min(d - gap * (notes.length - 1), MOST_RINGING / notes.length)
  // `ringing` is negative if the last note starts after `d`, so each note gets at least 0.15 s.
  const decay = Math.max(0.15, ringing)
  const pcm = createStereoPcm(sampleCount(gap * notes.length + decay + 0.1))
  const width = clamp01(r.width, 1)
  for (const [index, note] of notes.entries()) {
    const voice = generateChimeNote(motif, midiToFrequency(note), { first: index === 0, gap, decay, b })
    // Spreads the notes evenly around the centre. Three notes at full width are at -0.12, 0 and
    // 0.12. A `pan` in the recipe replaces this and puts all notes in one place.
    const fanned = (index - (notes.length - 1) / 2) * 0.12 * width
    mixInPanned(pcm, voice, isNumber(r.pan) ? clamp(r.pan, -1, 1) : fanned, sampleCount(index * gap), 0.8)
  }
  return { pcm, sync: 0 }
}

function generateChimeNote(
  motif: Motif,
  frequency: number,
  { first, gap, decay, b }: { first: boolean; gap: number; decay: number; b: number },
): ChannelSamples {
  const { voice } = MOTIF[motif]
  if (voice === 'square') {
    // Other square notes stop after 90% of the gap, which separates them. The first note of a coin
    // fills its gap and leads straight into the next, which rings on for 60% of the decay.
    const n = sampleCount(motif !== 'coin' ? 0.9 * gap : first ? gap : 0.6 * decay)
    const tone = generateWave('square', motif === 'error' ? frequency / 2 : frequency, n)
    return multiplySamples(
      applyFilter(tone, 'lowpass', lerpExp(1500, 6000, b)),
      adsrEnvelope(n, 0.003, 0.05, 0.6, 0.03),
    )
  }
  if (voice === 'soft') {
    const n = sampleCount(decay)
    const tone = multiplySamples(
      generateWave('sine', frequency, n),
      attackDecayEnvelope(n, 0.004, 0.8 * decay),
    )
    // The octave above fades faster than the note itself, so it colours mainly the start. It
    // disappears when `b` is 0.
    return addWithEnvelope(
      tone,
      generateWave('sine', 2 * frequency, n),
      attackDecayEnvelope(n, 0.002, 0.3 * decay),
      0.2 * b,
    )
  }
  // The plain sine strengthens the pitch of the bell. It takes its length from the bell, so both
  // have the same number of samples.
  const tone = generateBell(frequency, decay, 2, 0.6 + b)
  return addSamples(
    tone,
    multiplySamples(
      generateWave('sine', frequency, tone.length),
      attackDecayEnvelope(tone.length, 0.003, decay),
    ),
    0,
    0.6,
  )
}
