import type { LayerTree } from '../reading/trees.ts'
import { canStayRow, fillsWidth, hasLayout, isAbsolute, isShown, paddingOf, widthPerFiller } from './plan.ts'

/**
 * Checks whether a layout still works at a smaller width if only some texts change. Returns the texts that must then
 * fill the width of their container. Returns null if other changes are needed as well.
 */
export function findTextsToFillWidth(tree: LayerTree, newWidth: number): LayerTree[] | null {
  const { node, children } = tree
  const { left, right } = paddingOf(node)
  const room = newWidth - left - right
  const items = children.filter((each) => isShown(each) && !isAbsolute(each))
  const isRow = node.stackMode === 'HORIZONTAL' && node.stackWrap !== 'WRAP'
  if (isRow && !canStayRow(tree, items, node, room)) {
    const gaps = (node.stackSpacing ?? 0) * (items.length - 1)
    if (items.reduce((sum, each) => sum + widthOf(each), gaps) > room) return null
  }
  const share = isRow ? widthPerFiller(tree, node, room) : room
  const texts: LayerTree[] = []
  for (const each of items) {
    const given = fillsWidth(each, node) ? share : widthOf(each)
    if (given > room) {
      // Only a text in a column can become narrower, by breaking into more lines.
      if (node.stackMode !== 'VERTICAL' || each.node.type !== 'TEXT') return null
      texts.push(each)
    } else if (given < widthOf(each) && each.children.length > 0) {
      const inside = hasLayout(each.node) ? findTextsToFillWidth(each, given) : null
      if (!inside) return null
      texts.push(...inside)
    }
  }
  return texts
}

const widthOf = ({ node }: LayerTree) => node.size?.x ?? 0
