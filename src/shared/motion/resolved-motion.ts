import type { TextElementGrouping } from '../schema/index.ts'
import type { Easing } from './easing.ts'
import type { KeyframeField, KeyframeValue, Playback } from './keyframe-fields.ts'

/**
 * The animations of a design after its animation clips were converted to keyframes. Times are relative to the start of
 * the design's timeline.
 */
export interface ResolvedMotion {
  root: string
  durationUs: number
  playback: Playback
  layers: ResolvedLayer[]
}
export interface ResolvedLayer {
  node: string
  name: string
  /** Point around which the layer rotates and scales, in percent of its size. */
  anchor: { x: number; y: number }
  properties: ResolvedProperty[]
}
export interface ResolvedProperty {
  field: KeyframeField
  keyframes: { timeUs: number; value: KeyframeValue; easing: Easing }[]
  /** For texts whose letters, words or lines start one after another: their number and the delay between them. */
  stagger?: { elements: number; delayMs: number; grouping: TextElementGrouping }
}
