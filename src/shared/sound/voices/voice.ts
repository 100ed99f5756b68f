import type { MusicalKey } from '../notes.ts'
import type { RandomGenerator } from '../random.ts'
import type { ResolvedRecipe } from '../recipe.ts'
import {
  addSamples,
  type ChannelSamples,
  createStereoPcm,
  mixInPanned,
  multiplySamples,
  type Pcm,
  type SoundParameter,
} from '../samples.ts'

/** What the generator of each type of sound gets: the recipe and the values derived from it. */
export interface VoiceContext {
  r: ResolvedRecipe
  rng: RandomGenerator
  /** Duration in seconds. */
  d: number
  /** Brightness from 0 to 1. */
  b: number
  /** Intensity from 0 to 1. */
  i: number
  key: MusicalKey
  bpm: number
}

export interface VoiceOutput {
  pcm: Pcm
  /** Seconds from the start to the sync point: the impact of a hit, the peak of a whoosh or the end of a riser. */
  sync: number
  /** Whether the sound must keep its exact duration. Otherwise, silence at its end is removed. */
  exact?: boolean
}

/** Adds a source to a sound, with a volume that changes over time. This changes the samples of `source` too. */
export const addWithEnvelope = (
  target: ChannelSamples,
  source: ChannelSamples,
  envelope: SoundParameter,
  gain = 1,
): ChannelSamples => addSamples(target, multiplySamples(source, envelope), 0, gain)

export const toPannedStereo = (voice: ChannelSamples, pan: SoundParameter): Pcm =>
  mixInPanned(createStereoPcm(voice.length), voice, pan)
