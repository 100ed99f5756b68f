import type { CommandName } from '../../../../../engine/index.ts'
import type { KeyframeField } from '../../../../shared/motion/fields.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { FieldStates, Keyframe, KeyframeState } from './states.ts'

/** Where the playhead stands when no timeline is open. */
export const MOTION_UI_DEFAULT = { timeUs: 0, autoKeyframe: false, playing: false }

/** An engine without motion, or one that is busy, has no states. */
export function readFieldStates(ed: EditorController, refs: readonly string[]): FieldStates {
  try {
    return (ed.engine.motionFieldStates([...refs]) ?? {}) as FieldStates
  } catch {
    return {}
  }
}

const run = (ed: EditorController, name: CommandName, args: Record<string, unknown>) =>
  ed.engine.runMotionCommand(name, args)

/** Adds a keyframe at the playhead, or takes those that are there away. */
export function toggleKeyframe(
  ed: EditorController,
  refs: readonly string[],
  field: KeyframeField,
  state: KeyframeState,
  keyframes: readonly Keyframe[],
  timeUs: number,
): void {
  if (state === 'keyframe') run(ed, 'MOTION_DELETE_KEYFRAMES', { ids: keyframes.map(({ id }) => id) })
  else run(ed, 'MOTION_ADD_KEYFRAME', { nodes: [...refs], field, timeUs })
}
