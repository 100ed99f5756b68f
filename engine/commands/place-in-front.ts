import {
  canContainLayers,
  isAutoLayoutMode,
  isComponentSet,
  isGroup,
  isSizedByContent,
} from '../../src/shared/document/layer-kinds.ts'
import { invert, multiply, transformedBounds } from '../../src/shared/geometry/matrix.ts'
import { clipsChildren, withAncestors } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'
import type { NodeChange } from '../layer.ts'
import { positionFieldsForReplacement, positionFieldsInFrontOf } from '../layout/position-fields.ts'

/**
 * The position at which to insert a new layer that replaces or wraps others. `standing` contains the fields that
 * position the layer within its parent, such as its constraints.
 */
interface InsertPosition {
  parent: DocNode
  index: number
  standing: Partial<NodeChange>
}

/**
 * Tolerance in page units for content outside a frame, as strokes and characters can extend slightly beyond their
 * boxes.
 */
const OVERHANG_TOLERANCE = 0.5

/**
 * Returns where to insert a layer that was created from other layers: in front of the topmost one. If that layer's
 * parent would clip or hide the others, the new layer is inserted in front of the parent instead. `nodes` must be in
 * paint order.
 */
export function insertPositionInFront(engine: EngineInstance, nodes: readonly DocNode[]): InsertPosition {
  if (nodes.some(({ parent }) => isComponentSet(parent))) engine.refuse({ code: 'only-variants' })
  const front = nodes.at(-1)!
  const before = nodes.every(({ parent }) => parent === front.parent)
    ? front
    : ancestorToInsertInFrontOf(front, nodes)
  const parent = before.parent!
  const standing = before === front ? positionFieldsForReplacement(nodes) : positionFieldsInFrontOf(before)
  return { parent, index: parent.nodes.indexOf(before) + 1, standing }
}

function ancestorToInsertInFrontOf(front: DocNode, nodes: readonly DocNode[]): DocNode {
  let before = front
  for (const up of withAncestors(front.parent)) {
    const others = nodes.filter((node) => !withAncestors(node).includes(up))
    if (!others.length) break
    if (others.some((node) => wouldInsertionAlterLook(up, node))) before = up
  }
  // an instance can only contain the content of its slots, and a component set only variants
  while (!canContainLayers(before.parent!.type) || isComponentSet(before.parent)) before = before.parent!
  return before
}

/**
 * Whether a layer would be clipped, moved or merged into a shape if it were put into another layer at its current
 * position.
 */
function wouldInsertionAlterLook(container: DocNode, node: DocNode): boolean {
  const joins = isSizedByContent(container) && !isGroup(container)
  if (joins || container.nodes.some((each) => each.get('mask'))) return true
  if (!clipsChildren(container) && !isAutoLayoutMode(container.get('stackMode'))) return false
  const { doc } = container
  const within = multiply(invert(doc.pageMatrix(container)), doc.pageMatrix(node))
  const { x, y, width, height } = transformedBounds(within, 0, 0, node.laid.size.x, node.laid.size.y)
  const { size } = container.laid
  return (
    x < -OVERHANG_TOLERANCE ||
    y < -OVERHANG_TOLERANCE ||
    x + width > size.x + OVERHANG_TOLERANCE ||
    y + height > size.y + OVERHANG_TOLERANCE
  )
}
