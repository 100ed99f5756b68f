import type { NodeChange, NodeType } from '../layer.ts'

function isMotion(type: NodeType | undefined) {
  return type === 'KEYFRAME' || type === 'KEYFRAME_TRACK' || type === 'ANIMATION_PRESET_INSTANCE'
}

/** Motion's nodes, and what has no type yet, stand in no child list. */
export const isListed = (type: NodeType | undefined) => !!type && type !== 'NONE' && !isMotion(type)

/** Groups and rectangles are stored in one way, whatever those who make them call them. */
export function inStoredKind(rec: NodeChange): NodeChange {
  if (rec.type === 'RECTANGLE') return { ...rec, type: 'ROUNDED_RECTANGLE' }
  if (rec.type === 'GROUP') return { ...rec, type: 'FRAME', resizeToFit: true, frameMaskDisabled: true }
  return rec
}
