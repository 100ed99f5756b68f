// Runs in an open editor. Adds sounds for its animations through the editor's own functions.
import { placeSounds } from '../src/renderer/editor/timeline/audio/made.ts'
import { scoreTimeline } from '../src/renderer/editor/timeline/audio/score.ts'
import {
  type Cue,
  cueSounds,
  encodeWav,
  type Placement,
  planClip,
  renderSound,
  repeated,
  type SoundRecipe,
} from '../src/shared/sound/index.ts'

const prepareSound = (recipe: SoundRecipe, placement: Placement, times = 1) => {
  const sound = renderSound(recipe)
  const { pcm } = sound
  return { pcm, wav: encodeWav(pcm), clips: repeated(planClip(sound, placement), times) }
}

const soundEditor = {
  score: (root: string) => scoreTimeline(window.__quorixEditor!, root)!,
  placeCues: (root: string, cues: readonly Cue[]) =>
    placeSounds(
      window.__quorixEditor!,
      root,
      cues.flatMap(cueSounds).map(({ recipe, at }) => prepareSound(recipe, { at })),
    ),
  placeLoop: (root: string, recipe: SoundRecipe, times: number) =>
    placeSounds(window.__quorixEditor!, root, [
      prepareSound({ ...recipe, loop: true }, { align: 'start', volumeDb: 0 }, times),
    ]),
}
export type SoundEditor = typeof soundEditor
Object.assign(window, { soundEditor })
