/** Notes, chords and bells for both sound effects and music. */
import { attackDecayEnvelope } from '../envelopes.ts'
import type { MusicalKey } from '../notes.ts'
import { generateFmTone } from '../oscillators.ts'
import { type ChannelSamples, multiplySamples, sampleCount } from '../samples.ts'

/**
 * Returns the MIDI number of a note that is given as a degree of the key. Degrees are counted from 0. Those from 7 on
 * are in higher octaves.
 */
export function midiOfDegree({ root, scale }: MusicalKey, degree: number, octave: number): number {
  const above = Math.floor(degree / 7)
  return root + 12 * (octave + 1 + above) + scale[degree - 7 * above]!
}

/** Returns the MIDI numbers of a chord with `count` notes, built from thirds of the key. */
export const midiNotesOfChord = (key: MusicalKey, degree: number, octave: number, count: number): number[] =>
  Array.from({ length: count }, (_, index) => midiOfDegree(key, degree + 2 * index, octave))

/** Generates the sound of a bell, whose overtones fade faster than its main tone. */
export function generateBell(
  frequency: number,
  decaySeconds: number,
  modulatorRatio: number,
  modulationIndex: number,
): ChannelSamples {
  // The bell lasts a little longer than its decay by 60 dB, so that its end isn't heard as a click.
  const length = sampleCount(decaySeconds * 1.15)
  const overtones = multiplySamples(attackDecayEnvelope(length, 0, decaySeconds * 1.5), modulationIndex)
  return multiplySamples(
    generateFmTone(frequency, modulatorRatio, overtones, length),
    attackDecayEnvelope(length, 0.0015, decaySeconds),
  )
}
