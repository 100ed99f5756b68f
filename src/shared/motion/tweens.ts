import type { TextElementDelayOrder, TextElementGrouping } from '../schema/index.ts'
import type { Easing } from './easing.ts'
import type { KeyframeField, KeyframeValue } from './fields.ts'

/** Tracks as presets build them: values that stand for the layer's own, add to it, or multiply it. */

export type TrackOperation = 'SET' | 'OFFSET' | 'SCALE'

export interface MotionKeyframe {
  /** Microseconds from the animation's start. */
  timeUs: number
  value: KeyframeValue
  easing?: Easing
}
export interface MotionTrack {
  field: KeyframeField
  operation: TrackOperation
  keyframes: MotionKeyframe[]
  /** Only when all that made the track is switched off. */
  enabled?: false
}

export interface TextStagger {
  grouping: TextElementGrouping
  order: TextElementDelayOrder
  /** Percent of its length that an element shares with the one before. */
  overlap: number
  clipContent: boolean
}
export interface PresetOutput {
  tracks: MotionTrack[]
  textStagger?: TextStagger
}

export type Amount = number | { x: number; y: number }

export interface Tween {
  operation: TrackOperation
  enabled: boolean
  keyframes: MotionKeyframe[]
}

export function tween(given: {
  mode: TrackOperation
  /** Seconds. */
  timelinePosition?: number
  duration: number
  from: Amount
  to: Amount
  easing?: Easing
  enabled?: boolean
}): Tween {
  const { mode, timelinePosition = 0, duration, from, to, easing, enabled = true } = given
  if (!(duration >= 0)) throw new Error('tween: duration must not be negative')
  const start = Math.round(timelinePosition * 1_000_000)
  const key = (timeUs: number, value: Amount): MotionKeyframe => ({
    timeUs,
    value: typeof value === 'number' ? { type: 'FLOAT', value } : { type: 'VECTOR', value },
    ...(easing && { easing }),
  })
  return {
    operation: mode,
    enabled,
    keyframes: [key(start, from), key(start + Math.round(duration * 1_000_000), to)],
  }
}

export function animate(field: string | KeyframeField, ...tweens: Tween[]): MotionTrack {
  // where two meet, the first one's end stays: its easing leads there
  const keyframes = new Map<number, MotionKeyframe>()
  for (const one of tweens.flatMap((each) => each.keyframes))
    if (!keyframes.has(one.timeUs)) keyframes.set(one.timeUs, one)
  return {
    field: typeof field === 'string' ? { type: 'PROPERTY', name: field } : field,
    operation: tweens[0]?.operation ?? 'SET',
    keyframes: [...keyframes.values()],
    ...(tweens.length > 0 && tweens.every(({ enabled }) => !enabled) && { enabled: false }),
  }
}
