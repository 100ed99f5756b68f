import { visiblePaints } from '../../../../../shared/dev/paints.ts'
import { isFlow, isText } from '../../../../../shared/document/kinds.ts'
import type { LayerTree } from '../reading/trees.ts'
import { boxOf } from './reading-order.ts'

/** In px: icons, badges, faces with initials, small charts. */
const SMALL = 240
/** Narrower boxes are bars and marks rather than things to be put one below the other, in px. */
const BAR = 64

const isShown = ({ node }: LayerTree) => node.visible !== false
export const isBox = ({ node: { type } }: LayerTree) => type === 'RECTANGLE' || type === 'ROUNDED_RECTANGLE'

function* leavesOf(tree: LayerTree): Generator<LayerTree> {
  if (tree.children.length === 0) yield tree
  else for (const each of tree.children) if (isShown(each)) yield* leavesOf(each)
}

/** Whether layers lie on or beside each other, rather than one below the other. */
function isArranged(children: readonly LayerTree[]): boolean {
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

/** What was drawn by hand and shows something only as a whole: an icon, a ring with a figure in it, the bars of a chart. */
export function isDrawing({ node, children }: LayerTree): boolean {
  const { type, stackMode } = node
  if (type !== 'FRAME' || isFlow(stackMode) || !children.some(isShown)) return false
  const { width, height } = boxOf(node)
  if (width <= SMALL && height <= SMALL && isArranged(children)) return true
  const isRound = children.some(
    (each) => isShown(each) && isShape(each) && !isBox(each) && boxOf(each.node).width >= width * 0.9,
  )
  if (isRound) return true
  const leaves = children.filter(isShown).flatMap((each) => [...leavesOf(each)])
  return leaves.every(isShape) && leaves.some((leaf) => !isBox(leaf) || boxOf(leaf.node).width <= BAR)
}
