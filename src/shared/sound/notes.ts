import { exp2 } from './exact-math.ts'

/** Number of semitones above C for each letter of a note. */
const NOTE_INDEX: Readonly<Record<string, number>> = { C: 0, D: 2, E: 4, F: 5, G: 7, A: 9, B: 11 }

/** Number of semitones above the root for the seven notes of each scale. */
const MODES = {
  major: [0, 2, 4, 5, 7, 9, 11],
  minor: [0, 2, 3, 5, 7, 8, 10],
  dorian: [0, 2, 3, 5, 7, 9, 10],
  mixolydian: [0, 2, 4, 5, 7, 9, 10],
  lydian: [0, 2, 4, 6, 7, 9, 11],
  phrygian: [0, 1, 3, 5, 7, 8, 10],
  harmonicminor: [0, 2, 3, 5, 7, 8, 11],
} as const satisfies Record<string, readonly number[]>

export type ModeName = keyof typeof MODES

export interface MusicalKey {
  /** Number of semitones above C. */
  root: number
  mode: ModeName
  scale: readonly number[]
}

const NOTE = /^([A-Ga-g])([#♯b♭]?)(-?\d)?$/
const KEY =
  /^([a-g])([#♯b♭]?)\s*(maj(?:or)?|min(?:or)?|m(?![a-z])|dorian|mixolydian|lydian|phrygian|harmonic\s*minor)?$/i

const semitones = (accidental: string) => (accidental === '' ? 0 : /[#♯]/.test(accidental) ? 1 : -1)
const pitchClass = (letter: string) => NOTE_INDEX[letter.toUpperCase()] ?? 0

/** Returns the MIDI number of a note such as "Eb" or "C#5". Returns NaN for any other text. */
export function midiNumberOf(note: unknown): number {
  if (typeof note === 'number') return note
  const found = typeof note === 'string' && NOTE.exec(note.trim())
  if (!found) return Number.NaN
  const [, letter = '', accidental = '', octave = '4'] = found
  return pitchClass(letter) + semitones(accidental) + 12 * (Number(octave) + 1)
}

export const midiToFrequency = (midi: number): number => 440 * exp2((midi - 69) / 12)

/** Parses a musical key such as "F# minor", "am" or "C dorian". Any other text gives C in the fallback mode. */
export function parseMusicalKey(text: unknown, fallbackMode: ModeName = 'major'): MusicalKey {
  const found = typeof text === 'string' && KEY.exec(text.trim())
  if (!found) return { root: 0, mode: fallbackMode, scale: MODES[fallbackMode] }
  const [, letter = '', accidental = '', word = ''] = found
  const mode = parseMode(word.toLowerCase().replace(/\s/g, '')) ?? fallbackMode
  return { root: (pitchClass(letter) + semitones(accidental) + 12) % 12, mode, scale: MODES[mode] }
}

function parseMode(word: string): ModeName | undefined {
  if (word === 'm' || word.startsWith('min')) return 'minor'
  if (word.startsWith('maj')) return 'major'
  return Object.hasOwn(MODES, word) ? (word as ModeName) : undefined
}
