import { isComponentSet, isFrame } from '../../src/shared/document/kinds.ts'
import { groupsInOrder } from '../../src/shared/export/reading-order.ts'
import { isScreen } from '../../src/shared/prototype/screens.ts'
import { mainAround, mainOf } from '../components/mains.ts'
import { chain, layerBox } from '../doc/layers.ts'
import type { DocNode } from '../doc/node.ts'

/** No person's session: a change from elsewhere never meets what a run made. */
export const GUEST_SESSION = 4294967294

const isDrawn = ({ rec, guid }: DocNode) => rec.visible !== false && guid.sessionID !== GUEST_SESSION

/**
 * A page's screens in the order in which people laid them out, a section's together: that is "first", "next" and
 * "previous". The one `onShow` has its place among them also while it is hidden.
 */
export function screensOf(page: DocNode, onShow?: DocNode | null): DocNode[] {
  const way = new Set(onShow ? chain(onShow) : [])
  const visit = (
    parent: DocNode,
    isSeen: boolean,
  ): { node: DocNode; x: number; y: number; w: number; h: number }[] =>
    groupsInOrder(
      parent.nodes.map((node) => {
        const isShown = isSeen && isDrawn(node)
        if (!isShown && !way.has(node)) return []
        if (node.type === 'SECTION') return visit(node, isShown)
        if (!isFrame(node) || !isScreen(node, parent.type)) return []
        const { x, y, width: w, height: h } = layerBox(node)
        return [{ node, x, y, w, h }]
      }),
    )
  return visit(page, true).map(({ node }) => node)
}

/** The design that holds a layer: of a set, the variant that does, or the one that stands for it. */
export function designAround(node: DocNode): DocNode | null {
  const way = chain(node).reverse()
  const top = way.find(({ type }) => type !== 'DOCUMENT' && type !== 'CANVAS' && type !== 'SECTION')
  if (!top) {
    const section = way.at(-1)!
    return section.type === 'SECTION' ? firstOf(section) : null
  }
  if (!isComponentSet(top)) return top
  return mainAround(node) ?? mainOf(node.doc, top.key)
}

/** Where a page's or a section's prototype begins: its first flow, else its first screen. */
export function firstOf(page: DocNode): DocNode | null {
  let first: DocNode | null = null
  let place = ''
  // in the order of the layers, so that of two flows at one place the first stored counts
  for (const node of chainless(page)) {
    const flow = node.rec.prototypeStartingPoint
    if (!flow || (first && (flow.position ?? '') >= place)) continue
    first = node
    place = flow.position ?? ''
  }
  return first ?? screensOf(page)[0] ?? null
}

function* chainless(parent: DocNode): Generator<DocNode> {
  for (const node of parent.nodes) {
    if (!isDrawn(node)) continue
    if (node.type === 'SECTION') yield* chainless(node)
    else yield node
  }
}
