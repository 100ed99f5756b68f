/** Plans where generated sounds go on a timeline: their time, row and volume. */

import { MAX_DURATION, resolveRecipe, type SoundRecipe } from './recipe.ts'
import type { RenderedSound } from './render.ts'
import { clamp, dbToGain, isNumber, lengthInSamples } from './samples.ts'
import type { SoundCue } from './score/cues.ts'
import { DEFAULT_FAMILY_VOLUME_DB, type Family } from './sound-types.ts'

export interface Placement {
  /** Time on the timeline in seconds. */
  at?: number
  /** Which moment of the sound plays at the time `at`: its sync point, such as the impact of a hit, or its start. */
  align?: 'sync' | 'start'
  /** Volume in dBFS. The default depends on the family of the sound. */
  volumeDb?: number
  name?: string
}

/** A clip to create on the timeline. Times are in seconds, and `volume` is a factor from 0 to 1. */
export interface ClipPlan {
  offset: number
  length: number
  /** Name of the timeline's audio row. */
  row: string
  name: string
  volume: number
  /** Seconds to cut from the beginning of the sound. */
  trim: number
}

const ROWS: Partial<Record<Family, string>> = { music: 'Music', beat: 'Music', ambience: 'Ambience' }

export function planClip(sound: RenderedSound, { at, align, volumeDb, name }: Placement): ClipPlan {
  const start = (isNumber(at) ? at : 0) - (align === 'start' ? 0 : sound.sync)
  const trim = Math.max(0, -start)
  return {
    offset: Math.max(0, start),
    length: Math.max(0, lengthInSamples(sound.pcm) / sound.pcm.sampleRate - trim),
    row: ROWS[sound.family] ?? 'Effects',
    name: name || sound.label,
    volume: clamp(dbToGain(isNumber(volumeDb) ? volumeDb : DEFAULT_FAMILY_VOLUME_DB[sound.family]), 0, 1),
    trim,
  }
}

/**
 * Returns the sounds for a suggested cue, with their times. For a text that is typed, this is a single sound with many
 * key strokes. For layers that appear one after another, it is one sound per layer.
 */
export function recipesForCue({ t, sound, times }: SoundCue): { recipe: SoundRecipe; at: number }[] {
  if (!times) return [{ recipe: { type: sound }, at: t }]
  if (sound === 'typing') return [{ recipe: { type: sound, times: times.map((time) => time - t) }, at: t }]
  return times.map((at, index) => ({ recipe: { type: sound, seed: index + 1 }, at }))
}

/**
 * Returns the recipe for background music that fills the timeline. If the timeline is longer than a sound may be, the
 * result is a shorter loop to play `times` times. A recipe that already contains a duration isn't changed.
 */
export function fitMusicToTimeline(
  recipe: SoundRecipe,
  timelineSeconds: number,
  playbackMode: string,
): { recipe: SoundRecipe; times: number } {
  const { type, duration, loop } = resolveRecipe(recipe)
  if (type !== 'music' || duration != null || !(timelineSeconds > 0)) return { recipe, times: 1 }
  const times = Math.ceil(timelineSeconds / MAX_DURATION)
  return {
    recipe: {
      ...recipe,
      duration: timelineSeconds / times,
      loop: loop ?? (playbackMode === 'LOOP' || times > 1),
    },
    times,
  }
}

/** Returns several clips with the same sound, each starting where the previous one ends. */
export const repeatClip = (plan: ClipPlan, times: number): ClipPlan[] =>
  Array.from({ length: times }, (_, index) => ({ ...plan, offset: plan.offset + index * plan.length }))

export interface AudioRow {
  id: string
  name: string
  /** Start and end of each clip in the row, in seconds. */
  spans: (readonly [start: number, end: number])[]
}

const TOUCH = 1e-6

/**
 * Returns the first row that is free during the clip. A clip for the row "Effects" can also go to "Effects 2", "Effects
 * 3" and so on. Clips may touch each other.
 */
export function findFreeRow(rows: readonly AudioRow[], { row, offset, length }: ClipPlan): AudioRow | null {
  const free = ([start, end]: readonly [number, number]) =>
    start >= offset + length - TOUCH || end <= offset + TOUCH
  return rows.find(({ name, spans }) => baseName(name) === row && spans.every(free)) ?? null
}

/** Returns the first unused name in the series "Effects", "Effects 2", "Effects 3". */
export function unusedRowName(rows: readonly { name: string }[], name: string): string {
  const taken = new Set(rows.map((row) => row.name))
  for (let count = 1; ; count++) {
    const next = count === 1 ? name : `${name} ${count}`
    if (!taken.has(next)) return next
  }
}

const baseName = (name: string) => name.replace(/ \d+$/, '')
