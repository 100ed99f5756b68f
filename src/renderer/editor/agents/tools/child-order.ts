import type { Engine, NodeRecord } from '../../../../../engine/index.ts'
import { isAutoLayoutMode } from '../../../../shared/document/layer-kinds.ts'
import { boxOf } from './responsive/reading-order.ts'

/** Changes the order of a container's layers, with as few moves as possible. Both lists go from back to front. */
export function reorderChildren(
  engine: Pick<Engine, 'moveNodes'>,
  parentId: string,
  currentOrder: readonly string[],
  newOrder: readonly string[],
): void {
  const now = [...currentOrder]
  for (const [i, id] of newOrder.entries()) {
    if (now[i] === id) continue
    engine.moveNodes([id], parentId, i, { keepLocal: true })
    now.splice(now.indexOf(id), 1)
    now.splice(i, 0, id)
  }
}

/**
 * Sorts a frame's layers by position before the frame becomes a row or column, so that they stay where they are. If
 * layers overlap, their order determines which one is in front, so it stays the same.
 */
export function sortChildrenForAutoLayout(
  engine: Pick<Engine, 'moveNodes' | 'readNode' | 'readNodes'>,
  { guid, stackMode: old }: NodeRecord,
  newStackMode: NodeRecord['stackMode'],
): void {
  if (isAutoLayoutMode(old) || (newStackMode !== 'HORIZONTAL' && newStackMode !== 'VERTICAL')) return
  const { childIds = [] } = engine.readNode(guid, { fields: [], childIds: true }) ?? {}
  const placed = engine.readNodes(childIds, { fields: ['transform', 'size'] }).map((node) => {
    const { x, y, width, height } = boxOf(node)
    return {
      id: node.guid,
      ...(newStackMode === 'VERTICAL' ? { from: y, to: y + height } : { from: x, to: x + width }),
    }
  })
  const sorted = placed.toSorted((a, b) => a.from - b.from)
  if (sorted.some(({ from }, i) => i > 0 && from < sorted[i - 1]!.to)) return
  reorderChildren(
    engine,
    guid,
    childIds,
    sorted.map(({ id }) => id),
  )
}
