/*
 * Gives agents a loop for scoring an animation: read the timeline's cues, generate sounds onto it,
 * then measure the resulting mix. The two reading tools may fall back to the selected layer, while
 * generating needs the layer to be named because it writes. Gains are kept linear for calculation
 * and turned into decibels only in replies.
 */
import { createTextResult, type ToolResult } from '../../../../../shared/agents/tool-call.ts'
import { isObject } from '../../../../../shared/json.ts'
import type { AudioClip } from '../../../../../shared/motion/timeline-model.ts'
import { gainToRoundedDb } from '../../../../../shared/sound/analyze-mix.ts'
import {
  analyzeMix,
  fitMusicToTimeline,
  type MixClip,
  type Placement,
  planClip,
  RecipeError,
  repeatClip,
  resolveRecipe,
  type SoundRecipe,
} from '../../../../../shared/sound/index.ts'
import { generateSound } from '../../../../sound/generate-sound.ts'
import { rejectCall, type ToolEnv } from '../../../agents/calls/tool-env.ts'
import { addGeneratedSounds, type GeneratedSound } from '../../../timeline/audio/generated-sounds.ts'
import { analyzeTimelineForSound } from '../../../timeline/audio/score-timeline.ts'
import { timelineOf } from '../../../timeline/layer-motion.ts'
import { audioLibraryOf } from '../../../timeline/motion-host.ts'
import { type Args, requestedOrSelectedTimeline, requestedTimeline, toSeconds } from './timeline-args.ts'

const MAX_SOUNDS = 64
const roundToMilliseconds = (seconds: number) => Math.round(seconds * 1000) / 1000
const describeSound = ({ id, name, offsetUs, durationUs, volume }: AudioClip) => ({
  id,
  name,
  offset: roundToMilliseconds(toSeconds(offsetUs)),
  duration: roundToMilliseconds(toSeconds(durationUs)),
  volumeDb: gainToRoundedDb(volume),
})

export function analyzeTimelineForSoundTool(env: ToolEnv, args: Args): ToolResult {
  const { root, rootName, audio } = requestedOrSelectedTimeline(env, args, 'score_motion')
  // A missing, zero or negative rate becomes undefined and is left to `analyzeTimelineForSound`; a
  // rate of 240 is lowered to 120.
  const fps = typeof args.fps === 'number' && args.fps > 0 ? Math.min(120, args.fps) : undefined
  const score = analyzeTimelineForSound(env.ed, root, fps)
  return createTextResult({
    frame: rootName,
    ...(score ?? rejectCall("score_motion: this timeline couldn't be read.")),
    audio: audio.map((clip) => ({ ...describeSound(clip), mute: clip.mute })),
  })
}

type RequestedSound = { recipe: SoundRecipe; placement: Placement; times: number }

/**
 * Checks the whole list before `generateSoundTool` makes its first sound, so one bad recipe stops
 * the call before any work is done. Errors carry the zero-based index of the sound.
 */
function parseSounds(sounds: unknown, timelineSeconds: number, playback: string): RequestedSound[] {
  if (!Array.isArray(sounds) || sounds.length === 0 || sounds.length > MAX_SOUNDS)
    return rejectCall(`sounds: a list of 1 to ${MAX_SOUNDS} sounds {type, at …}`)
  return sounds.map((sound: unknown, i) => {
    if (!isObject(sound)) return rejectCall(`sounds[${i}]: {type, at …}`)
    // Placement fields are split off first, so the recipe resolver sees only what describes the
    // sound itself.
    const { at, align, volumeDb, name, ...recipe } = sound
    try {
      resolveRecipe(recipe)
      return {
        ...fitMusicToTimeline(recipe, timelineSeconds, playback),
        placement: { at, align, volumeDb, name } as Placement,
      }
    } catch (error) {
      // Only recipe mistakes are turned into refusals the agent can correct; other errors pass
      // through unchanged.
      if (error instanceof RecipeError) return rejectCall(`sounds[${i}]: ${error.message}`)
      throw error
    }
  })
}

export async function generateSoundTool(env: ToolEnv, args: Args): Promise<ToolResult> {
  const { root, durationUs, playback } = requestedTimeline(env, args, 'generate_sound')
  const ready: GeneratedSound[] = []
  // Sounds are generated one after another and collected. Nothing is placed on the timeline until
  // all of them are ready, so a failure midway adds no clips.
  for (const { recipe, placement, times } of parseSounds(args.sounds, toSeconds(durationUs), playback)) {
    const made = await generateSound(recipe)
    ready.push({ pcm: made.pcm, wav: made.wav, clips: repeatClip(planClip(made, placement), times) })
  }
  // `addGeneratedSounds` receives `env.write` as a callback, so it decides when the placing step
  // runs inside the write.
  const ids = await addGeneratedSounds(env.ed, root, ready, (place) => env.write('Generate sound', place))
  const clips = (timelineOf(env, root)?.audio ?? []).filter(({ id }) => ids.includes(id))
  return createTextResult({
    made: clips.map(describeSound),
    next: 'Check it with get_sound_mix.',
  })
}

export async function getSoundMixTool(env: ToolEnv, args: Args): Promise<ToolResult> {
  const model = requestedOrSelectedTimeline(env, args, 'get_sound_mix')
  const library = audioLibraryOf(env.ed)
  // `samplesOf` below returns its value without waiting, so the audio has to be loaded first. An
  // empty timeline skips this.
  if (model.audio.length > 0) await library.loadAll(model)
  const rows = new Map(model.audioTracks.map((track) => [track.id, track]))
  // A clip's gain is its volume times its track's gain: 0.5 on a track at 0.5 gives 0.25. Muting
  // either one gives 0, and a clip whose track isn't found keeps its own volume.
  const clips = model.audio.map((clip): MixClip => {
    const row = rows.get(clip.trackId)
    return {
      id: clip.id,
      name: clip.name,
      offset: toSeconds(clip.offsetUs),
      trimStart: toSeconds(clip.startUs),
      duration: toSeconds(clip.durationUs),
      gain: clip.mute || row?.mute ? 0 : clip.volume * (row?.gain ?? 1),
      pcm: library.samplesOf(clip.mediaHash),
    }
  })
  // Times are rounded to milliseconds only in the reply; `analyzeMix` works on the unrounded
  // clips.
  return createTextResult({
    frame: model.rootName,
    clips: clips.map(({ id, name, offset, duration, gain }) => ({
      id,
      name,
      offset: roundToMilliseconds(offset),
      duration: roundToMilliseconds(duration),
      volumeDb: gainToRoundedDb(gain),
    })),
    ...analyzeMix(clips, toSeconds(model.durationUs)),
  })
}
