import type { CommandName } from '../../../../../engine/index.ts'
import type { KeyframeField } from '../../../../shared/motion/keyframe-fields.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { FieldStates, Keyframe, KeyframeState } from './keyframe-states.ts'

/** State of the playback controls while no timeline is open. */
export const MOTION_UI_DEFAULT = { timeUs: 0, autoKeyframe: false, playing: false }

/**
 * Returns which fields of the layers have keyframes. The result is empty if the engine is busy or doesn't support
 * motion.
 */
export function readKeyframeStates(ed: EditorController, layerIds: readonly string[]): FieldStates {
  try {
    return (ed.engine.motionFieldStates([...layerIds]) ?? {}) as FieldStates
  } catch {
    return {}
  }
}

const runEngineMotionCommand = (ed: EditorController, name: CommandName, args: Record<string, unknown>) =>
  ed.engine.runMotionCommand(name, args)

/** Adds a keyframe at the playhead, or deletes `keyframes` if every layer already has one. */
export function toggleKeyframe(
  ed: EditorController,
  layerIds: readonly string[],
  field: KeyframeField,
  state: KeyframeState,
  keyframes: readonly Keyframe[],
  timeUs: number,
): void {
  if (state === 'keyframe')
    runEngineMotionCommand(ed, 'MOTION_DELETE_KEYFRAMES', { ids: keyframes.map(({ id }) => id) })
  else runEngineMotionCommand(ed, 'MOTION_ADD_KEYFRAME', { nodes: [...layerIds], field, timeUs })
}
