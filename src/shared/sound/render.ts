import { addEcho, addReverb } from './echo-reverb.ts'
import { parseMusicalKey } from './notes.ts'
import { RandomGenerator } from './random.ts'
import {
  MAX_DURATION,
  RecipeError,
  type ResolvedRecipe,
  resolveRecipe,
  type SoundLayer,
  type SoundRecipe,
  soundLabelOf,
} from './recipe.ts'
import {
  addSilence,
  clamp01,
  createStereoPcm,
  dbToGain,
  fadeInAndOut,
  isNumber,
  lengthInSamples,
  mixInPcm,
  normalizePeak,
  type Pcm,
  removeSubsonicFrequencies,
  SAMPLE_RATE,
  sampleCount,
  shortenPcm,
  trimTrailingSilence,
} from './samples.ts'
import {
  FAMILY_OF_SOUND,
  type Family,
  type Mood,
  SOUND_TYPE_DEFAULTS,
  SOUND_TYPES,
  type SoundType,
} from './sound-types.ts'
import { parseDelaySeconds } from './tempo.ts'
import { generateChime, generateShimmer } from './voices/bells.ts'
import { generateBeat } from './voices/drums.ts'
import { generateGlitch } from './voices/glitch.ts'
import {
  generateClick,
  generatePop,
  generateTap,
  generateTick,
  generateTyping,
} from './voices/interface-sounds.ts'
import { MOOD_STYLE } from './voices/moods.ts'
import { generateDownlifter, generateImpact, generateRiser, generateWhoosh } from './voices/movements.ts'
import { generateMusic } from './voices/music.ts'
import { generateDrone, generatePad } from './voices/sustained.ts'
import type { VoiceContext, VoiceOutput } from './voices/voice.ts'

export interface RenderedSound {
  pcm: Pcm
  /** Seconds from the start to the sync point, such as the impact of a hit. */
  sync: number
  type: SoundType
  family: Family
  label: string
  /** Duration in seconds, not including echo and reverb. */
  duration: number
}

const VOICES: Readonly<Record<SoundType, (context: VoiceContext) => VoiceOutput>> = {
  click: generateClick,
  tap: generateTap,
  pop: generatePop,
  tick: generateTick,
  typing: generateTyping,
  whoosh: (context) => generateWhoosh(context, 0.55, false),
  swoosh: (context) => generateWhoosh(context, 0.4, true),
  riser: generateRiser,
  downlifter: generateDownlifter,
  impact: (context) => generateImpact(context, 'impact'),
  thud: (context) => generateImpact(context, 'thud'),
  boom: (context) => generateImpact(context, 'boom'),
  shimmer: (context) => generateShimmer(context, false),
  sparkle: (context) => generateShimmer(context, true),
  chime: (context) => generateChime(context, context.r.motif ?? 'up'),
  notification: (context) => generateChime(context, context.r.motif ?? 'message'),
  glitch: generateGlitch,
  pad: (context) => generatePad(context, 'pad'),
  swell: (context) => generatePad(context, 'swell'),
  drone: generateDrone,
  beat: generateBeat,
  music: (context) => generateMusic(context, context.r.mood ?? 'uplifting'),
  stack: renderLayers,
}

const MINOR: readonly Mood[] = ['tense', 'dark', 'epic', 'lofi']

/** Generates a sound. The same recipe gives the same samples on every system. */
export function renderSound(recipe: SoundRecipe): RenderedSound {
  const r = resolveRecipe(recipe)
  const context = createVoiceContext(r)
  const voice = VOICES[r.type](context)
  let { pcm } = voice
  if (r.type !== 'stack' && !voice.exact) pcm = addEchoAndReverb(pcm, context)
  pcm = normalizePeak(fitToDuration(removeSubsonicFrequencies(pcm), context, voice))
  const sync =
    isNumber(r.syncAt) && r.syncAt >= 0 ? Math.min(r.syncAt, lengthInSamples(pcm) / SAMPLE_RATE) : voice.sync
  return {
    pcm,
    sync,
    type: r.type,
    family: FAMILY_OF_SOUND[r.type],
    label: soundLabelOf(recipe, r.type),
    duration: context.d,
  }
}

function createVoiceContext(recipe: ResolvedRecipe): VoiceContext {
  const seed = isNumber(recipe.seed) ? Math.floor(recipe.seed) : 1
  const mood = recipe.mood ?? 'uplifting'
  const d = recipe.duration ?? SOUND_TYPE_DEFAULTS[recipe.type].duration
  const bpm = isNumber(recipe.bpm) && recipe.bpm >= 40 && recipe.bpm <= 220 ? recipe.bpm : null
  // A loop has to end at the end of a chord, so its tempo is adjusted to its duration. Beats without a duration need no
  // adjustment, because they consist of whole bars.
  const closes = recipe.loop && (recipe.type === 'music' || recipe.duration != null)
  return {
    r: recipe,
    rng: new RandomGenerator(seed * 2654435761 + SOUND_TYPES.indexOf(recipe.type) * 97),
    d,
    b: clamp01(recipe.brightness, 0.5),
    i: clamp01(recipe.intensity, 0.6),
    key: parseMusicalKey(recipe.key, MINOR.includes(mood) ? 'minor' : 'major'),
    bpm: bpm ?? (closes ? tempoForLoop(MOOD_STYLE[mood].bpm, d) : MOOD_STYLE[mood].bpm),
  }
}

/** Returns the tempo closest to `preferredBpm` at which a loop of this length ends exactly at the end of a chord. */
function tempoForLoop(preferredBpm: number, loopSeconds: number): number {
  const beats = loopSeconds < 6 ? 2 : 4
  const chords = Math.max(1, Math.round((loopSeconds * preferredBpm) / 60 / beats))
  const closing = (chords * beats * 60) / loopSeconds
  return closing >= 40 && closing <= 220 ? closing : preferredBpm
}

function addEchoAndReverb(pcm: Pcm, { r, bpm }: VoiceContext): Pcm {
  const echo = clamp01(r.delay, SOUND_TYPE_DEFAULTS[r.type].delay)
  const room = clamp01(r.reverb, SOUND_TYPE_DEFAULTS[r.type].reverb)
  if (echo === 0 && room === 0) return pcm
  const tail = room * 3 + echo * 1.5
  const longer = addSilence(pcm, tail)
  addEcho(longer, parseDelaySeconds(r.delayTime, bpm, 0.16), 0.35 + 0.3 * echo, 0.6 * echo)
  addReverb(longer, 0.5 * room, r.type === 'boom' || r.type === 'impact' ? 0.9 : 0.7, 0.4)
  // With little reverb, the silence added above is shorter than the reverb. Fading out avoids a click at the end.
  return fadeInAndOut(longer, 0, tail / 2)
}

function fitToDuration(pcm: Pcm, { r, d }: VoiceContext, { exact, sync }: VoiceOutput): Pcm {
  if (!exact) return trimTrailingSilence(pcm, sync + 0.01)
  const length = sampleCount(d)
  if (r.loop) return wrapTailIntoLoop(pcm, length)
  if (r.type === 'music') return fadeInAndOut(shortenPcm(pcm, length), 0, 0.005)
  return fadeInAndOut(
    shortenPcm(pcm, length),
    isNumber(r.fadeIn) ? r.fadeIn : 0,
    isNumber(r.fadeOut) ? r.fadeOut : 0.02,
  )
}

/**
 * Converts a sound to a loop. Notes that still ring at the end continue at the beginning, as they would when the loop
 * repeats.
 */
function wrapTailIntoLoop(pcm: Pcm, length: number): Pcm {
  fadeInAndOut(pcm, 0, 0.05)
  const loop = shortenPcm(pcm, length)
  for (let start = length; start < lengthInSamples(pcm); start += length) mixInPcm(loop, pcm, -start)
  return loop
}

const MOST_LAYERS = 12
/** Maximum length of the echo and reverb after a sound, in seconds. */
const LONGEST_TAIL = 4.5

function renderLayers({ r }: VoiceContext): VoiceOutput {
  const layers = Array.isArray(r.layers) ? r.layers.slice(0, MOST_LAYERS) : []
  if (layers.length === 0)
    throw new RecipeError('stack: layers — sounds to layer, each {type | preset, …, at (s), gainDb}')
  const seed = isNumber(r.seed) ? r.seed : 1
  let pcm = createStereoPcm(0)
  let sync = 0
  for (const [index, given] of layers.entries()) {
    const layer: SoundLayer = given ?? {}
    if (resolveRecipe(layer).type === 'stack') throw new RecipeError("stack: layers can't be stacks")
    const start = isNumber(layer.at) && layer.at >= 0 ? layer.at : 0
    if (start > MAX_DURATION) throw new RecipeError(`at: seconds, at most ${MAX_DURATION}`)
    const sound = renderSound({ ...layer, seed: layer.seed ?? seed * 31 + index })
    const offset = sampleCount(start)
    const more = offset + lengthInSamples(sound.pcm) - lengthInSamples(pcm)
    if (offset + lengthInSamples(sound.pcm) > sampleCount(MAX_DURATION + LONGEST_TAIL))
      throw new RecipeError(`at: layers within ${MAX_DURATION} seconds`)
    if (more > 0) pcm = addSilence(pcm, more / SAMPLE_RATE)
    mixInPcm(pcm, sound.pcm, offset, isNumber(layer.gainDb) ? dbToGain(Math.min(0, layer.gainDb)) : 1)
    if (index === 0) sync = start + sound.sync
  }
  return { pcm, sync }
}
