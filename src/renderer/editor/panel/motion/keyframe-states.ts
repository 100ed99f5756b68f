import type { KeyframeValue } from '../../../../shared/motion/keyframe-fields.ts'

/**
 * Whether a field isn't animated (`none`), is animated (`track`), or has a keyframe exactly at the playhead
 * (`keyframe`).
 */
export type KeyframeState = 'none' | 'track' | 'keyframe'
export interface Keyframe {
  id: string
  value: KeyframeValue
}

export interface FieldState {
  state: KeyframeState
  /** The keyframe at the playhead. */
  keyframe?: Keyframe
}
/** The states of animated fields, by layer id and field key. */
export type FieldStates = Readonly<Record<string, Readonly<Record<string, FieldState>>>>

export interface CombinedState {
  state: KeyframeState
  keyframes: Keyframe[]
}

export function combineKeyframeStates(
  states: FieldStates,
  layerIds: readonly string[],
  fieldKey: string,
): CombinedState {
  const each = layerIds.map((ref) => states[ref]?.[fieldKey])
  const state = (one: FieldState | undefined) => one?.state ?? 'none'
  const whole = each.length > 0 && each.every((one) => state(one) === 'keyframe')
  return {
    state: whole ? 'keyframe' : each.some((one) => state(one) !== 'none') ? 'track' : 'none',
    keyframes: each.flatMap((one) => one?.keyframe ?? []),
  }
}
