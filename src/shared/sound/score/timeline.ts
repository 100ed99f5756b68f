/** What scoring needs of a timeline: the motion engine fills these in. */
import type { Easing } from '../../motion/easing.ts'

/** A keyframe's value: a number, a vector or a colour with channels from 0 to 1. */
export type MotionValue = number | { x: number; y: number } | { r: number; g: number; b: number; a?: number }

export interface ResolvedKeyframe {
  timeUs: number
  value: MotionValue
  /** Of the way from the keyframe before to this one. */
  easing?: Easing
}

export interface ResolvedProperty {
  /** The field's name, such as `TRANSLATION_XY`, or its place in a list, such as `fills[0]`. */
  field: string
  keyframes: readonly ResolvedKeyframe[]
  /** Text that changes piece by piece. */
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

/** Where a layer is at one moment. */
export interface MotionSample {
  t: number
  matrix: readonly [a: number, b: number, c: number, d: number, e: number, f: number]
  w: number
  h: number
}

export interface MotionSamples {
  timesUs: readonly number[]
  /** By node: one for each time, or null where the layer isn't there. */
  layers: ReadonlyMap<string, readonly (MotionSample | null)[]>
}

/** The moments to sample: some 30 a second, fewer on long timelines. */
export function sampleTimes(durationUs: number, fps: unknown = 30): number[] {
  const seconds = durationUs / 1_000_000
  const asked = typeof fps === 'number' && Number.isFinite(fps) ? fps : 30
  const rate = Math.max(5, Math.min(asked, 1200 / Math.max(0.1, seconds)))
  const count = Math.max(2, Math.floor(seconds * rate + 1e-9) + 1)
  return Array.from({ length: count }, (_, k) => Math.round((k * durationUs) / (count - 1)))
}
