/**
 * Generates sounds from recipes. A recipe gives the same samples on every system. Long sounds should be generated in a
 * worker.
 */

export { analyzeMix, type MixClip, type MixReport } from './analyze-mix.ts'
export {
  type AudioRow,
  type ClipPlan,
  findFreeRow,
  fitMusicToTimeline,
  type Placement,
  planClip,
  recipesForCue,
  repeatClip,
  unusedRowName,
} from './plan-clips.ts'
export { SOUND_PRESETS } from './presets.ts'
export { RecipeError, resolveRecipe, type SoundRecipe } from './recipe.ts'
export { type RenderedSound, renderSound } from './render.ts'
export type { Pcm } from './samples.ts'
export type { SoundCue } from './score/cues.ts'
export { analyzeMotionForSound, type MotionScore } from './score/index.ts'
export * from './score/timeline.ts'
export {
  DEFAULT_FAMILY_VOLUME_DB,
  FAMILY_OF_SOUND,
  type Family,
  MOODS,
  MOTIFS,
  type Mood,
  SOUND_TYPES,
  type SoundType,
} from './sound-types.ts'
export { decodeWav, encodeWav } from './wav.ts'
