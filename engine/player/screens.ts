import { isComponentSet, isFrame } from '../../src/shared/document/layer-kinds.ts'
import { sortGroupsByReadingOrder } from '../../src/shared/export/reading-order.ts'
import { isScreen } from '../../src/shared/prototype/screens.ts'
import { closestComponent, findComponentOrDefaultVariant } from '../components/main-components.ts'
import { boundingBoxOnPage, withAncestors } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'

/**
 * Session number in the ids of layers that a prototype run creates. No user has this number, so changes by other users
 * never refer to such a layer.
 */
export const PROTOTYPE_SESSION = 4294967294

const isVisibleDesign = ({ rec, guid }: DocNode) =>
  rec.visible !== false && guid.sessionID !== PROTOTYPE_SESSION

/**
 * Returns a page's screens in reading order, with the screens of a section together. "First", "next" and "previous" use
 * this order. The screen `currentScreen` is included even if it is hidden.
 */
export function screensOf(page: DocNode, currentScreen?: DocNode | null): DocNode[] {
  const way = new Set(currentScreen ? withAncestors(currentScreen) : [])
  const visit = (
    parent: DocNode,
    isSeen: boolean,
  ): { node: DocNode; x: number; y: number; w: number; h: number }[] =>
    sortGroupsByReadingOrder(
      parent.nodes.map((node) => {
        const isShown = isSeen && isVisibleDesign(node)
        if (!isShown && !way.has(node)) return []
        if (node.type === 'SECTION') return visit(node, isShown)
        if (!isFrame(node) || !isScreen(node, parent.type)) return []
        const { x, y, width: w, height: h } = boundingBoxOnPage(node)
        return [{ node, x, y, w, h }]
      }),
    )
  return visit(page, true).map(({ node }) => node)
}

/**
 * Returns the screen that contains a layer:
 * - usually, the top-level frame around the layer
 * - in a component set, the variant that contains the layer, or else the default variant
 * - for a section, the screen where its prototype starts
 */
export function screenContaining(node: DocNode): DocNode | null {
  const way = withAncestors(node).reverse()
  const top = way.find(({ type }) => type !== 'DOCUMENT' && type !== 'CANVAS' && type !== 'SECTION')
  if (!top) {
    const section = way.at(-1)!
    return section.type === 'SECTION' ? startingScreenOf(section) : null
  }
  if (!isComponentSet(top)) return top
  return closestComponent(node) ?? findComponentOrDefaultVariant(node.doc, top.key)
}

/**
 * Returns the screen where the prototype of a page or section starts: that of the first flow, or else the first screen.
 */
export function startingScreenOf(page: DocNode): DocNode | null {
  let first: DocNode | null = null
  let place = ''
  // if two flows have the same position, the first in layer order counts
  for (const node of topLevelLayersOf(page)) {
    const flow = node.rec.prototypeStartingPoint
    if (!flow || (first && (flow.position ?? '') >= place)) continue
    first = node
    place = flow.position ?? ''
  }
  return first ?? screensOf(page)[0] ?? null
}

function* topLevelLayersOf(parent: DocNode): Generator<DocNode> {
  for (const node of parent.nodes) {
    if (!isVisibleDesign(node)) continue
    if (node.type === 'SECTION') yield* topLevelLayersOf(node)
    else yield node
  }
}
