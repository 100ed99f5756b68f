import type { TextElementGrouping } from '../schema/index.ts'
import type { Easing } from './easing.ts'
import type { KeyframeField, KeyframeValue, Playback } from './fields.ts'

/** What moves in a design, with times from its start: animations as the keyframes that they come to. */
export interface ResolvedMotion {
  root: string
  durationUs: number
  playback: Playback
  layers: ResolvedLayer[]
}
export interface ResolvedLayer {
  node: string
  name: string
  /** Percent of its size. */
  anchor: { x: number; y: number }
  properties: ResolvedProperty[]
}
export interface ResolvedProperty {
  field: KeyframeField
  keyframes: { timeUs: number; value: KeyframeValue; easing: Easing }[]
  /** Its letters, words or lines begin one after the other, so long apart. */
  stagger?: { elements: number; delayMs: number; grouping: TextElementGrouping }
}
