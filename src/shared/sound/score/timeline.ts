/** The data of a timeline that is needed to suggest sounds. The motion engine provides it. */
import type { Easing } from '../../motion/easing.ts'

/** A keyframe's value: a number, a vector or a colour with channels from 0 to 1. */
export type MotionValue = number | { x: number; y: number } | { r: number; g: number; b: number; a?: number }

export interface ResolvedKeyframe {
  timeUs: number
  value: MotionValue
  /** Easing of the change from the previous keyframe to this one. */
  easing?: Easing
}

export interface ResolvedProperty {
  /** Name of the property, such as `TRANSLATION_XY`, or its position in a list, such as `fills[0]`. */
  field: string
  keyframes: readonly ResolvedKeyframe[]
  /** Set for texts whose parts, such as their words, change one after another. */
  stagger?: { elements: number; delayMs: number; grouping: string }
}

export interface ResolvedLayer {
  node: string
  name: string
  properties: readonly ResolvedProperty[]
}

export interface ResolvedMotion {
  durationUs: number
  playback: string
  layers: readonly ResolvedLayer[]
}

/** Position and size of a layer at one point in time. */
export interface MotionSample {
  t: number
  matrix: readonly [a: number, b: number, c: number, d: number, e: number, f: number]
  w: number
  h: number
}

export interface MotionSamples {
  timesUs: readonly number[]
  /**
   * The samples by layer id, with one entry for each time. An entry is null if the layer doesn't exist at that time.
   */
  layers: ReadonlyMap<string, readonly (MotionSample | null)[]>
}

/** Returns the times to sample, in microseconds. There are about 30 per second, and fewer on long timelines. */
export function sampleTimesUs(durationUs: number, fps: unknown = 30): number[] {
  const seconds = durationUs / 1_000_000
  const asked = typeof fps === 'number' && Number.isFinite(fps) ? fps : 30
  const rate = Math.max(5, Math.min(asked, 1200 / Math.max(0.1, seconds)))
  const count = Math.max(2, Math.floor(seconds * rate + 1e-9) + 1)
  return Array.from({ length: count }, (_, k) => Math.round((k * durationUs) / (count - 1)))
}
