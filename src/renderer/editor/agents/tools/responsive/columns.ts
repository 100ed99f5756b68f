/*
 * Tests a layer tree against a smaller width from the top down, changing nothing: each level works
 * out what width its children would get, and the check descends only into children that would
 * shrink.
 */
import type { LayerTree } from '../reading/trees.ts'
import { fillsWidth, hasLayout, isElastic, isFree, isShown, paddingOf, shareOf } from './plan.ts'

/** Whether what lies in a layout reads well when that becomes narrower, with nothing in it changed. */
export function narrowsTo(tree: LayerTree, width: number): boolean {
  const { node, children } = tree
  const { left, right } = paddingOf(node)
  const room = width - left - right
  const items = children.filter((each) => isShown(each) && !isFree(each))
  const isRow = node.stackMode === 'HORIZONTAL' && node.stackWrap !== 'WRAP'
  if (isRow && !isElastic(tree, items, node, room)) {
    // A row that isn't elastic still passes if its present widths fit: 100 and 120 with spacing 10
    // take 230, so a room of 240 is enough.
    const gaps = (node.stackSpacing ?? 0) * (items.length - 1)
    if (items.reduce((sum, each) => sum + widthOf(each), gaps) > room) return false
  }
  const share = isRow ? shareOf(tree, node, room) : room
  return items.every((each) => {
    const given = fillsWidth(each, node) ? share : widthOf(each)
    if (given > room) return false
    // A narrower child with children of its own must be a row or column that passes too; a
    // childless one is accepted at any width within the room.
    return (
      given >= widthOf(each) || each.children.length === 0 || (hasLayout(each.node) && narrowsTo(each, given))
    )
  })
}

const widthOf = ({ node }: LayerTree) => node.size?.x ?? 0
