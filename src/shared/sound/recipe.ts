import { MOODS, MOTIFS, type Mood, type Motif, SOUND_TYPES, type SoundType } from './kinds.ts'
import { hzOf, midiOf } from './notes.ts'
import { isNumber } from './pcm.ts'
import { SOUND_PRESETS } from './presets.ts'

/** Longest sound in seconds, without the echo behind it. */
export const LONGEST = 120
/** In seconds: of less no sample is left. */
const SHORTEST = 0.001

/** A sound in words and numbers. What a type doesn't use is passed over; amounts lie between 0 and 1. */
export interface SoundRecipe {
  preset?: string
  type?: SoundType
  /** Seconds. */
  duration?: number
  seed?: number
  brightness?: number
  intensity?: number
  /** Hz, or a note such as "C5". */
  pitch?: number | string
  key?: string
  mood?: Mood
  bpm?: number
  motif?: Motif
  notes?: readonly (number | string)[]
  /** Seconds between keys or notes. */
  interval?: number
  count?: number
  /** Seconds at which a key is struck. */
  times?: readonly number[]
  /** From -1 (left) to 1 (right). */
  pan?: number
  panTo?: number
  width?: number
  delay?: number
  /** Seconds, or a note's length such as "1/8" or "3/16". */
  delayTime?: number | string
  reverb?: number
  fadeIn?: number
  fadeOut?: number
  loop?: boolean
  syncAt?: number
  /** Steps of the key: 1 to 7, or roman numerals. */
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
  /** Seconds from the start of the stack. */
  at?: number
  gainDb?: number
}

export type ResolvedRecipe = SoundRecipe & { type: SoundType }

/** A recipe that can't be made; says which field and what it takes. */
export class RecipeError extends Error {
  override name = 'RecipeError'
}

/** The preset's settings under the recipe's own, checked where no sensible value could stand in. */
export function resolveRecipe(recipe: SoundRecipe): ResolvedRecipe {
  const name = recipe.preset == null ? null : String(recipe.preset)
  if (name !== null && !Object.hasOwn(SOUND_PRESETS, name))
    throw new RecipeError(`preset: one of ${Object.keys(SOUND_PRESETS).join(', ')}`)
  const preset = name === null ? {} : SOUND_PRESETS[name]!
  const type = recipe.type ?? preset.type
  if (!type || !SOUND_TYPES.includes(type))
    throw new RecipeError(`type: one of ${SOUND_TYPES.join(', ')} (or a preset)`)

  const resolved = { ...preset, ...given(recipe), type }
  const { duration, mood, motif, pitch } = resolved
  if (duration != null && !(isNumber(duration) && duration >= SHORTEST && duration <= LONGEST))
    throw new RecipeError(`duration: seconds, ${SHORTEST} to ${LONGEST}`)
  if (mood != null && !MOODS.includes(mood)) throw new RecipeError(`mood: one of ${MOODS.join(', ')}`)
  if (motif != null && !MOTIFS.includes(motif)) throw new RecipeError(`motif: one of ${MOTIFS.join(', ')}`)
  if (pitch != null && !Number.isFinite(pitchHz(pitch))) throw new RecipeError('pitch: Hz or a note ("C5")')
  return resolved
}

/** A field that is there but empty leaves the preset's in place. */
const given = (recipe: SoundRecipe): SoundRecipe =>
  Object.fromEntries(Object.entries(recipe).filter(([, value]) => value != null))

export const pitchHz = (pitch: number | string): number =>
  typeof pitch === 'number' ? pitch : hzOf(midiOf(pitch))

/** A short name for people: "Whoosh long", "Music calm". */
export function labelOf(recipe: SoundRecipe, type: SoundType): string {
  const words = (recipe.preset ?? (type === 'music' && recipe.mood ? `music ${recipe.mood}` : type)).replace(
    /[.-]/g,
    ' ',
  )
  return words.charAt(0).toUpperCase() + words.slice(1)
}
