/** Where made sounds lie on a timeline: their moment on the asked time, on rows by name. */
import { FAMILY_DB, type Family } from './kinds.ts'
import { clamp, dbToGain, isNumber, lengthOf } from './pcm.ts'
import { LONGEST, resolveRecipe, type SoundRecipe } from './recipe.ts'
import type { RenderedSound } from './render.ts'
import type { Cue } from './score/cues.ts'

export interface Placement {
  /** Seconds on the timeline. */
  at?: number
  /** What lies on `at`: the sound's own moment, or its first sample. */
  align?: 'sync' | 'start'
  /** Level in dBFS; the family's when absent. */
  volumeDb?: number
  name?: string
}

/** A clip to be made. Seconds, but for the linear `volume` from 0 to 1. */
export interface ClipPlan {
  offset: number
  length: number
  /** The audio row's name. */
  row: string
  name: string
  volume: number
  /** Cut from the sound's start. */
  trim: number
}

const ROWS: Partial<Record<Family, string>> = { music: 'Music', beat: 'Music', ambience: 'Ambience' }

export function planClip(sound: RenderedSound, { at, align, volumeDb, name }: Placement): ClipPlan {
  const start = (isNumber(at) ? at : 0) - (align === 'start' ? 0 : sound.sync)
  const trim = Math.max(0, -start)
  return {
    offset: Math.max(0, start),
    length: Math.max(0, lengthOf(sound.pcm) / sound.pcm.sampleRate - trim),
    row: ROWS[sound.family] ?? 'Effects',
    name: name || sound.label,
    volume: clamp(dbToGain(isNumber(volumeDb) ? volumeDb : FAMILY_DB[sound.family]), 0, 1),
    trim,
  }
}

/** What a proposed cue sounds like, and where it belongs: a text is one sound of many keys, layers in turn tick each. */
export function cueSounds({ t, sound, times }: Cue): { recipe: SoundRecipe; at: number }[] {
  if (!times) return [{ recipe: { type: sound }, at: t }]
  if (sound === 'typing') return [{ recipe: { type: sound, times: times.map((time) => time - t) }, at: t }]
  return times.map((at, index) => ({ recipe: { type: sound, seed: index + 1 }, at }))
}

/**
 * A bed that names no duration lasts as long as its timeline. What is longer than a sound may be is made as a loop
 * that lies there `times` times, one after the other.
 */
export function bedFor(
  recipe: SoundRecipe,
  timelineSeconds: number,
  playback: string,
): { recipe: SoundRecipe; times: number } {
  const { type, duration, loop } = resolveRecipe(recipe)
  if (type !== 'music' || duration != null || !(timelineSeconds > 0)) return { recipe, times: 1 }
  const times = Math.ceil(timelineSeconds / LONGEST)
  return {
    recipe: {
      ...recipe,
      duration: timelineSeconds / times,
      loop: loop ?? (playback === 'LOOP' || times > 1),
    },
    times,
  }
}

/** The same clip again and again, each where the one before ends. */
export const repeated = (plan: ClipPlan, times: number): ClipPlan[] =>
  Array.from({ length: times }, (_, index) => ({ ...plan, offset: plan.offset + index * plan.length }))

export interface AudioRow {
  id: string
  name: string
  /** Seconds from start to end of each of its clips. */
  spans: (readonly [start: number, end: number])[]
}

const TOUCH = 1e-6

/** The first row of the plan's name with room for it; clips may touch. */
export function freeRow(rows: readonly AudioRow[], { row, offset, length }: ClipPlan): AudioRow | null {
  const free = ([start, end]: readonly [number, number]) =>
    start >= offset + length - TOUCH || end <= offset + TOUCH
  return rows.find(({ name, spans }) => baseName(name) === row && spans.every(free)) ?? null
}

/** "Effects", then "Effects 2", "Effects 3". */
export function newRowName(rows: readonly { name: string }[], name: string): string {
  const taken = new Set(rows.map((row) => row.name))
  for (let count = 1; ; count++) {
    const next = count === 1 ? name : `${name} ${count}`
    if (!taken.has(next)) return next
  }
}

const baseName = (name: string) => name.replace(/ \d+$/, '')
