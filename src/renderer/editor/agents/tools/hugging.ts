import type { NodeRecord, WrittenFields } from '../../../../../engine/index.ts'
import { isInstance } from '../../../../shared/document/layer-kinds.ts'
import {
  type Axis,
  hugsContent,
  type SizingNode,
  sizingChanges,
  sizingOf,
} from '../../../../shared/geometry/sizing.ts'
import type { ToolEnv } from '../calls/tool-env.ts'

type Engine = Pick<ToolEnv['ed']['engine'], 'readNode' | 'readNodes'>
type Write = { refs: string[]; fields: WrittenFields }

/**
 * Returns changes for the children of a frame whose size is changed to "hug content". Children that filled the frame
 * must hug their own content, too. Otherwise the frame would keep its old size and could cut them off.
 */
export function fillToHugWrites(engine: Engine, node: NodeRecord, written: WrittenFields): Write[] {
  const now = { ...node, ...written } as NodeRecord
  const begins = (axis: Axis) =>
    hugsContent(now as SizingNode, axis) && !hugsContent(node as SizingNode, axis)
  return (['x', 'y'] as const).filter(begins).flatMap((axis) => fillToHugWritesOnAxis(engine, now, axis))
}

function fillToHugWritesOnAxis(engine: Engine, parent: NodeRecord, axis: Axis): Write[] {
  if (isInstance(parent)) return []
  const { childIds = [] } = engine.readNode(parent.guid, { fields: [], childIds: true }) ?? {}
  return engine.readNodes(childIds).flatMap((child) => {
    const own = child as SizingNode
    if (isInstance(child) || hugsContent(own, axis) || sizingOf(own, parent as SizingNode, axis) !== 'FILL')
      return []
    const fields = sizingChanges(own, null, axis, 'HUG').node as WrittenFields
    if (Object.keys(fields).length === 0) return []
    return [
      { refs: [child.guid], fields },
      ...fillToHugWritesOnAxis(engine, { ...child, ...fields } as NodeRecord, axis),
    ]
  })
}
