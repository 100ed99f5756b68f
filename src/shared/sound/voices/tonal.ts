/** What effects and music both play: the notes of a key, and bells. */
import { hitEnv } from '../envelopes.ts'
import type { MusicalKey } from '../notes.ts'
import { fm } from '../oscillators.ts'
import { type Mono, mul, samples } from '../pcm.ts'

/** The MIDI note of a step of the key, counted from 0; steps from 7 on lie in higher octaves. */
export function degreeMidi({ root, scale }: MusicalKey, degree: number, octave: number): number {
  const above = Math.floor(degree / 7)
  return root + 12 * (octave + 1 + above) + scale[degree - 7 * above]!
}

/** So many notes of the key, each a third above the one before. */
export const chordMidi = (key: MusicalKey, degree: number, octave: number, count: number): number[] =>
  Array.from({ length: count }, (_, index) => degreeMidi(key, degree + 2 * index, octave))

/** A struck bell: its overtones fade before it does. */
export function bell(frequency: number, decay: number, ratio: number, index: number): Mono {
  // a little longer than the 60 dB of its decay, so that its end isn't heard as a tick
  const length = samples(decay * 1.15)
  const overtones = mul(hitEnv(length, 0, decay * 1.5), index)
  return mul(fm(frequency, ratio, overtones, length), hitEnv(length, 0.0015, decay))
}
