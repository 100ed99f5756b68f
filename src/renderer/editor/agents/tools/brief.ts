import type { NodeRecord } from '../../../../../engine/index.ts'
import { apiType } from '../../plugins/host/nodes.ts'

/** A layer in a line: enough for an agent to name it and to know where it lies. */
export const brief = (node: NodeRecord) => ({
  id: node.guid,
  name: node.name ?? '',
  type: toolType(node),
  x: Math.round(node.transform?.m02 ?? 0),
  y: Math.round(node.transform?.m12 ?? 0),
  width: Math.round(node.size?.x ?? 0),
  height: Math.round(node.size?.y ?? 0),
})

export const toolType = (node: NodeRecord): string => (node.type === 'CANVAS' ? 'CANVAS' : apiType(node))
