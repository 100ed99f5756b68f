import { visiblePaints } from '../../../../../shared/dev/paints.ts'
import { isAutoLayoutMode, isText } from '../../../../../shared/document/layer-kinds.ts'
import type { LayerTree } from '../reading/trees.ts'
import { boxOf } from './reading-order.ts'

/** Largest size of a small drawing, such as an icon, a badge or a small chart, in px. */
const MAX_SMALL_DRAWING = 240
/** A rectangle up to this width, in px, counts as part of a drawing, such as a bar in a chart. */
const MAX_BAR_WIDTH = 64

const isShown = ({ node }: LayerTree) => node.visible !== false
export const isBox = ({ node: { type } }: LayerTree) => type === 'RECTANGLE' || type === 'ROUNDED_RECTANGLE'

function* leafLayersOf(tree: LayerTree): Generator<LayerTree> {
  if (tree.children.length === 0) yield tree
  else for (const each of tree.children) if (isShown(each)) yield* leafLayersOf(each)
}

/** Whether some of the layers overlap or are next to each other, instead of all being below one another. */
function hasLayersSideBySide(children: readonly LayerTree[]): boolean {
  const boxes = children
    .filter(isShown)
    .map(({ node }) => boxOf(node))
    .sort((a, b) => a.y - b.y)
  return boxes.some((box, i) => i > 0 && box.y < boxes[i - 1]!.y + boxes[i - 1]!.height - 1)
}

const isShape = ({ node: { type, fillPaints }, children }: LayerTree) =>
  children.length === 0 &&
  !isText(type) &&
  !['FRAME', 'INSTANCE', 'SYMBOL'].includes(type ?? '') &&
  !visiblePaints(fillPaints).some((paint) => paint.type === 'IMAGE')

/**
 * Whether a frame contains a drawing that makes sense only as a whole: an icon, a chart, or a ring with a number in it.
 */
export function isIndivisibleGraphic({ node, children }: LayerTree): boolean {
  const { type, stackMode } = node
  if (type !== 'FRAME' || isAutoLayoutMode(stackMode) || !children.some(isShown)) return false
  const { width, height } = boxOf(node)
  if (width <= MAX_SMALL_DRAWING && height <= MAX_SMALL_DRAWING && hasLayersSideBySide(children)) return true
  const isRound = children.some(
    (each) => isShown(each) && isShape(each) && !isBox(each) && boxOf(each.node).width >= width * 0.9,
  )
  if (isRound) return true
  const leaves = children.filter(isShown).flatMap((each) => [...leafLayersOf(each)])
  return (
    leaves.every(isShape) && leaves.some((leaf) => !isBox(leaf) || boxOf(leaf.node).width <= MAX_BAR_WIDTH)
  )
}
