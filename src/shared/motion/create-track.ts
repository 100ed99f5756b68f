import type { TextElementDelayOrder, TextElementGrouping } from '../schema/index.ts'
import type { Easing } from './easing.ts'
import type { KeyframeField, KeyframeValue } from './keyframe-fields.ts'

/**
 * Functions that presets use to create their tracks. The values of a track replace the layer's own values, are added to
 * them, or are multiplied with them.
 */

export type TrackOperation = 'SET' | 'OFFSET' | 'SCALE'

export interface MotionKeyframe {
  /** Microseconds from the start of the animation. */
  timeUs: number
  value: KeyframeValue
  easing?: Easing
}
export interface MotionTrack {
  field: KeyframeField
  operation: TrackOperation
  keyframes: MotionKeyframe[]
  /** Set if all tweens of the track are disabled. */
  enabled?: false
}

export interface TextStagger {
  grouping: TextElementGrouping
  order: TextElementDelayOrder
  /** How much of an element's animation overlaps with that of the previous element, in percent. */
  overlap: number
  clipContent: boolean
}
export interface PresetOutput {
  tracks: MotionTrack[]
  textStagger?: TextStagger
}

export type TweenValue = number | { x: number; y: number }

export interface Tween {
  operation: TrackOperation
  enabled: boolean
  keyframes: MotionKeyframe[]
}

/** Creates the keyframes for a change between two values. Times are in seconds. */
export function createTween(options: {
  mode: TrackOperation
  /** Start in seconds. */
  timelinePosition?: number
  duration: number
  from: TweenValue
  to: TweenValue
  easing?: Easing
  enabled?: boolean
}): Tween {
  const { mode, timelinePosition = 0, duration, from, to, easing, enabled = true } = options
  if (!(duration >= 0)) throw new Error('tween: duration must not be negative')
  const start = Math.round(timelinePosition * 1_000_000)
  const key = (timeUs: number, value: TweenValue): MotionKeyframe => ({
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

/** Combines tweens to a track for one field. */
export function createTrack(field: string | KeyframeField, ...tweens: Tween[]): MotionTrack {
  // if two tweens meet, keep the end of the first one, because its easing leads to that keyframe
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
