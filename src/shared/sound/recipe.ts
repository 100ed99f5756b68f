import { midiNumberOf, midiToFrequency } from './notes.ts'
import { SOUND_PRESETS } from './presets.ts'
import { isNumber } from './samples.ts'
import { MOODS, MOTIFS, type Mood, type Motif, SOUND_TYPES, type SoundType } from './sound-types.ts'

/** Maximum duration of a sound in seconds, not including its echo. */
export const MAX_DURATION = 120
/** Minimum duration in seconds. A shorter sound might not have a single sample. */
const MIN_DURATION = 0.001

/** Describes a sound to generate. Fields that its type doesn't use are ignored. Amounts range from 0 to 1. */
export interface SoundRecipe {
  preset?: string
  type?: SoundType
  /** Duration in seconds. */
  duration?: number
  seed?: number
  brightness?: number
  intensity?: number
  /** Frequency in Hz, or a note such as "C5". */
  pitch?: number | string
  key?: string
  mood?: Mood
  bpm?: number
  motif?: Motif
  notes?: readonly (number | string)[]
  /** Seconds between two key strokes or notes. */
  interval?: number
  count?: number
  /** Times of the key strokes in seconds, for typing sounds. */
  times?: readonly number[]
  /** Stereo position from -1 (left) to 1 (right). */
  pan?: number
  /** Stereo position at the end of the sound. If it is given, the sound moves there from `pan`. */
  panTo?: number
  width?: number
  delay?: number
  /** Time between echoes, in seconds or as a note's length such as "1/8" or "3/16". */
  delayTime?: number | string
  reverb?: number
  fadeIn?: number
  fadeOut?: number
  loop?: boolean
  syncAt?: number
  /** Chords as degrees of the key: numbers from 1 to 7 or Roman numerals. */
  progression?: readonly (number | string)[]
  attack?: number
  release?: number
  pattern?: string
  bars?: number
  swing?: number
  parts?: Partial<Record<'pad' | 'bass' | 'arp' | 'drums', boolean>>
  layers?: readonly SoundLayer[]
}

export interface SoundLayer extends SoundRecipe {
  /** Start of the layer in seconds, relative to the whole sound. */
  at?: number
  gainDb?: number
}

export type ResolvedRecipe = SoundRecipe & { type: SoundType }

/** Thrown for an invalid recipe. The message names the field and its valid values. */
export class RecipeError extends Error {
  override name = 'RecipeError'
}

/**
 * Returns a recipe whose missing fields are taken from its preset. Throws for an invalid field if no sensible value can
 * replace it.
 */
export function resolveRecipe(recipe: SoundRecipe): ResolvedRecipe {
  const name = recipe.preset == null ? null : String(recipe.preset)
  if (name !== null && !Object.hasOwn(SOUND_PRESETS, name))
    throw new RecipeError(`preset: one of ${Object.keys(SOUND_PRESETS).join(', ')}`)
  const preset = name === null ? {} : SOUND_PRESETS[name]!
  const type = recipe.type ?? preset.type
  if (!type || !SOUND_TYPES.includes(type))
    throw new RecipeError(`type: one of ${SOUND_TYPES.join(', ')} (or a preset)`)

  const resolved = { ...preset, ...removeEmptyFields(recipe), type }
  const { duration, mood, motif, pitch } = resolved
  if (duration != null && !(isNumber(duration) && duration >= MIN_DURATION && duration <= MAX_DURATION))
    throw new RecipeError(`duration: seconds, ${MIN_DURATION} to ${MAX_DURATION}`)
  if (mood != null && !MOODS.includes(mood)) throw new RecipeError(`mood: one of ${MOODS.join(', ')}`)
  if (motif != null && !MOTIFS.includes(motif)) throw new RecipeError(`motif: one of ${MOTIFS.join(', ')}`)
  if (pitch != null && !Number.isFinite(pitchToFrequency(pitch)))
    throw new RecipeError('pitch: Hz or a note ("C5")')
  return resolved
}

/** Removes empty fields, so that they don't override the preset's values. */
const removeEmptyFields = (recipe: SoundRecipe): SoundRecipe =>
  Object.fromEntries(Object.entries(recipe).filter(([, value]) => value != null))

export const pitchToFrequency = (pitch: number | string): number =>
  typeof pitch === 'number' ? pitch : midiToFrequency(midiNumberOf(pitch))

/** Returns a short name for users, such as "Whoosh long" or "Music calm". */
export function soundLabelOf(recipe: SoundRecipe, type: SoundType): string {
  const words = (recipe.preset ?? (type === 'music' && recipe.mood ? `music ${recipe.mood}` : type)).replace(
    /[.-]/g,
    ' ',
  )
  return words.charAt(0).toUpperCase() + words.slice(1)
}
