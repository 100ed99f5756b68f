import type { MusicalKey } from '../notes.ts'
import { add, type Mono, mul, type Param, type Pcm, panInto, stereo } from '../pcm.ts'
import type { ResolvedRecipe } from '../recipe.ts'
import type { Rng } from '../rng.ts'

/** What every voice is told. */
export interface VoiceContext {
  r: ResolvedRecipe
  rng: Rng
  /** Seconds. */
  d: number
  /** Brightness and intensity, 0 to 1. */
  b: number
  i: number
  key: MusicalKey
  bpm: number
}

export interface VoiceOutput {
  pcm: Pcm
  /** Seconds to the sound's own moment: a stroke, a whoosh's peak, a riser's end. */
  sync: number
  /** Its length is its duration, not what can be heard of it. */
  exact?: boolean
}

/** Adds a source in its envelope to what sounds already. Changes the source. */
export const layer = (sum: Mono, source: Mono, envelope: Param, gain = 1): Mono =>
  add(sum, mul(source, envelope), 0, gain)

export const placed = (voice: Mono, pan: Param): Pcm => panInto(stereo(voice.length), voice, pan)
