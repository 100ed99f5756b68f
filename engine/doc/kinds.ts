import type { NodeType } from '../layer.ts'

function isMotion(type: NodeType | undefined) {
  return type === 'KEYFRAME' || type === 'KEYFRAME_TRACK' || type === 'ANIMATION_PRESET_INSTANCE'
}

/** Motion's nodes, and what has no type yet, stand in no child list. */
export const isListed = (type: NodeType | undefined) => !!type && type !== 'NONE' && !isMotion(type)
