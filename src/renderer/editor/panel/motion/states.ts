import type { KeyframeValue } from '../../../../shared/motion/fields.ts'

/** Whether layers animate a field, and have a keyframe of it at the playhead. */

export type KeyframeState = 'none' | 'track' | 'keyframe'
export interface Keyframe {
  id: string
  value: KeyframeValue
}

export interface FieldState {
  state: KeyframeState
  /** The one at the playhead. */
  keyframe?: Keyframe
}
/** By layer, then by field key. */
export type FieldStates = Readonly<Record<string, Readonly<Record<string, FieldState>>>>

export interface CombinedState {
  state: KeyframeState
  keyframes: Keyframe[]
}

export function combinedState(states: FieldStates, refs: readonly string[], key: string): CombinedState {
  const each = refs.map((ref) => states[ref]?.[key])
  const state = (one: FieldState | undefined) => one?.state ?? 'none'
  const whole = each.length > 0 && each.every((one) => state(one) === 'keyframe')
  return {
    state: whole ? 'keyframe' : each.some((one) => state(one) !== 'none') ? 'track' : 'none',
    keyframes: each.flatMap((one) => one?.keyframe ?? []),
  }
}

export type PanelAxis = 'x' | 'y' | 'rotation'

/** The field that an edit of the panel moves: both axes together where they are animated so, or not at all yet. */
export function motionFieldOf(axis: PanelAxis, states: FieldStates[string] | undefined): string {
  if (axis === 'rotation') return 'ROTATION'
  const own = axis === 'x' ? 'TRANSLATION_X' : 'TRANSLATION_Y'
  const animated = (field: string) => (states?.[field]?.state ?? 'none') !== 'none'
  return animated(own) ||
    (!animated('TRANSLATION_XY') && animated(axis === 'x' ? 'TRANSLATION_Y' : 'TRANSLATION_X'))
    ? own
    : 'TRANSLATION_XY'
}

/** A change along one number takes the first part of the delta. */
export function movedValue(value: KeyframeValue, delta: { x: number; y: number }): KeyframeValue {
  if (value.type === 'FLOAT') return { type: 'FLOAT', value: value.value + delta.x }
  if (value.type !== 'VECTOR') return value
  return { type: 'VECTOR', value: { x: value.value.x + delta.x, y: value.value.y + delta.y } }
}
