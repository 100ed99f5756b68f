/*
 * Builds the table of named recipes that `resolveRecipe` uses to fill in fields missing from a
 * request. A preset holds just the fields that differ from the defaults, which are applied later
 * when the sound is rendered. Spreading small generated objects between the handwritten entries
 * keeps related names together, and a later entry with the same name would replace an earlier one.
 * The import from recipe.ts has to stay a type import, since recipe.ts itself imports this table
 * at run time.
 */
import type { SoundRecipe } from './recipe.ts'
import { MOODS, type Mood, type SoundType } from './sound-types.ts'

/**
 * Makes presets named after their type: `plain('tick', 'typing')` gives `{ tick: { type: 'tick' },
 * typing: { type: 'typing' } }`. With nothing but a type, they follow the defaults in render.ts,
 * such as 0.5 for brightness and 0.6 for intensity.
 */
const plain = (...types: SoundType[]) => Object.fromEntries(types.map((type) => [type, { type }]))
/**
 * A mood added to `MOODS` gets its preset here without further changes. No duration is set, which
 * lets `fitMusicToTimeline` choose one; a preset with a duration would be left as it is.
 */
const moods = Object.fromEntries(
  MOODS.map((mood: Mood) => [`music.${mood}`, { type: 'music' as const, mood }]),
)

/** Predefined recipes by name. Error messages list them in this order. */
export const SOUND_PRESETS: Readonly<Record<string, Readonly<SoundRecipe>>> = {
  ...plain('click'),
  'click.soft': { type: 'click', brightness: 0.25, intensity: 0.3, duration: 0.04 },
  'click.mechanical': { type: 'click', brightness: 0.8, intensity: 0.8, duration: 0.025 },
  ...plain('tap'),
  'tap.wood': { type: 'tap', pitch: 900, brightness: 0.6, intensity: 0.7 },
  ...plain('pop'),
  'pop.bubble': { type: 'pop', pitch: 520, duration: 0.09, brightness: 0.6 },
  'pop.deep': { type: 'pop', pitch: 220, duration: 0.16, brightness: 0.3 },
  toggle: { type: 'click', pitch: 1400, duration: 0.05, brightness: 0.5 },
  ...plain('tick', 'typing'),
  'typing.fast': { type: 'typing', interval: 0.045, brightness: 0.6 },
  ...plain('whoosh'),
  'whoosh.fast': { type: 'whoosh', duration: 0.45, brightness: 0.65 },
  'whoosh.long': { type: 'whoosh', duration: 1.4, brightness: 0.45, reverb: 0.2 },
  'whoosh.heavy': { type: 'whoosh', duration: 0.9, brightness: 0.3, intensity: 0.9 },
  ...plain('swoosh'),
  'swish.air': { type: 'swoosh', duration: 0.25, brightness: 0.85, intensity: 0.4 },
  'pass-by': { type: 'whoosh', duration: 1.1, pan: -0.9, panTo: 0.9, brightness: 0.55 },
  ...plain('riser'),
  'riser.tension': { type: 'riser', duration: 3, brightness: 0.4, intensity: 0.8 },
  'riser.short': { type: 'riser', duration: 1, brightness: 0.7 },
  ...plain('downlifter'),
  'reverse-swell': { type: 'swell', duration: 1.5, brightness: 0.6 },
  ...plain('swell', 'impact'),
  'impact.cinematic': { type: 'impact', duration: 2.5, intensity: 0.9, reverb: 0.5, brightness: 0.35 },
  'hit.punch': { type: 'impact', duration: 0.6, intensity: 0.8, reverb: 0.12, brightness: 0.6 },
  'logo-hit': {
    type: 'stack',
    layers: [
      { type: 'impact', duration: 1.8, reverb: 0.4 },
      { type: 'shimmer', duration: 1.6, at: 0.02, gainDb: -8 },
    ],
  },
  ...plain('thud', 'boom', 'shimmer', 'sparkle'),
  glint: { type: 'sparkle', duration: 0.35, intensity: 0.3, brightness: 0.9 },
  magic: { type: 'shimmer', duration: 2, intensity: 0.8, reverb: 0.6 },
  ...plain('chime'),
  'chime.success': { type: 'chime', motif: 'success' },
  ...plain('notification'),
  message: { type: 'notification', motif: 'message' },
  error: { type: 'notification', motif: 'error' },
  alert: { type: 'notification', motif: 'alert' },
  coin: { type: 'notification', motif: 'coin' },
  ...plain('glitch'),
  'glitch.digital': { type: 'glitch', duration: 0.8, intensity: 0.9, brightness: 0.8 },
  ...plain('pad', 'drone'),
  'beat.four-on-floor': { type: 'beat', pattern: 'four-on-floor', bpm: 120 },
  'beat.hiphop': { type: 'beat', pattern: 'hiphop', bpm: 90, swing: 0.2 },
  'beat.halftime': { type: 'beat', pattern: 'halftime', bpm: 140 },
  'beat.breakbeat': { type: 'beat', pattern: 'breakbeat', bpm: 130 },
  'beat.minimal': { type: 'beat', pattern: 'minimal', bpm: 118 },
  ...moods,
}
