/*
 * Gathers the motion tools into one table, keyed by the names that agents call them by. The
 * functions come from the neighbouring modules, and nothing runs here apart from building the
 * table.
 */
import type { AgentToolFunctions } from '../../../agents/calls/tool-env.ts'
import { animateTool } from './animate.ts'
import {
  addAnimationTool,
  applyAnimationStyleTool,
  detachAnimationStyleTool,
  editAnimationTool,
  removeAnimationsTool,
} from './animations.ts'
import { getMotionFramesTool } from './frames.ts'
import { getMotionTool, removeKeyframesTool, setKeyframesTool, setTimelineTool } from './keyframes.ts'
import { addAudioTool, editAudioTool, exportAnimationTool } from './media.ts'
import { saveAnimationStyleTool } from './own-styles.ts'
import { analyzeTimelineForSoundTool, generateSoundTool, getSoundMixTool } from './sound.ts'

/**
 * Keys and function names can differ: `score_motion` runs analyzeTimelineForSoundTool. Some names
 * are also written out in the tools' messages, such as `get_motion_frames` in its errors, so a
 * renamed key needs the same change there.
 */
export const tools: AgentToolFunctions = {
  animate: animateTool,
  get_motion: getMotionTool,
  get_motion_frames: getMotionFramesTool,
  set_keyframes: setKeyframesTool,
  remove_keyframes: removeKeyframesTool,
  set_timeline: setTimelineTool,
  add_animation: addAnimationTool,
  edit_animation: editAnimationTool,
  remove_animations: removeAnimationsTool,
  apply_animation_style: applyAnimationStyleTool,
  save_animation_style: saveAnimationStyleTool,
  detach_animation_style: detachAnimationStyleTool,
  add_audio: addAudioTool,
  edit_audio: editAudioTool,
  score_motion: analyzeTimelineForSoundTool,
  generate_sound: generateSoundTool,
  get_sound_mix: getSoundMixTool,
  export_animation: exportAnimationTool,
}
