/**
 * Generates sounds from recipes. A recipe gives the same samples on every system. Long sounds should be generated in a
 * worker.
 */
export {
  FAMILY,
  FAMILY_DB,
  type Family,
  MOODS,
  MOTIFS,
  type Mood,
  SOUND_TYPES,
  type SoundType,
} from './kinds.ts'
export { analyzeMix, type MixClip, type MixReport } from './mix.ts'
export type { Pcm } from './pcm.ts'
export {
  type AudioRow,
  bedFor,
  type ClipPlan,
  cueSounds,
  freeRow,
  newRowName,
  type Placement,
  planClip,
  repeated,
} from './place.ts'
export { SOUND_PRESETS } from './presets.ts'
export { RecipeError, resolveRecipe, type SoundRecipe } from './recipe.ts'
export { type RenderedSound, renderSound } from './render.ts'
export type { Cue } from './score/cues.ts'
export { type MotionScore, scoreMotion } from './score/index.ts'
export * from './score/timeline.ts'
export { decodeWav, encodeWav } from './wav.ts'
