// Runs in an open editor. Uses the editor's own functions to add sounds that match the animations in the file.
import { addGeneratedSounds } from '../src/renderer/editor/timeline/audio/generated-sounds.ts'
import { analyzeTimelineForSound } from '../src/renderer/editor/timeline/audio/score-timeline.ts'
import {
  encodeWav,
  type Placement,
  planClip,
  recipesForCue,
  renderSound,
  repeatClip,
  type SoundCue,
  type SoundRecipe,
} from '../src/shared/sound/index.ts'

const prepareSound = (recipe: SoundRecipe, placement: Placement, times = 1) => {
  const sound = renderSound(recipe)
  const { pcm } = sound
  return { pcm, wav: encodeWav(pcm), clips: repeatClip(planClip(sound, placement), times) }
}

const soundEditor = {
  score: (root: string) => analyzeTimelineForSound(window.__quorixEditor!, root)!,
  placeCues: (root: string, cues: readonly SoundCue[]) =>
    addGeneratedSounds(
      window.__quorixEditor!,
      root,
      cues.flatMap(recipesForCue).map(({ recipe, at }) => prepareSound(recipe, { at })),
    ),
  placeLoop: (root: string, recipe: SoundRecipe, times: number) =>
    addGeneratedSounds(window.__quorixEditor!, root, [
      prepareSound({ ...recipe, loop: true }, { align: 'start', volumeDb: 0 }, times),
    ]),
}
export type SoundEditor = typeof soundEditor
Object.assign(window, { soundEditor })
