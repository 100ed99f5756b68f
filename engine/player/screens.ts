import { isComponentSet, isFrame } from '../../src/shared/document/kinds.ts'
import { readingOrder } from '../../src/shared/export/reading-order.ts'
import { isScreen } from '../../src/shared/prototype/screens.ts'
import { mainAround, mainOf } from '../components/mains.ts'
import { chain, layerBox } from '../doc/layers.ts'
import type { DocNode } from '../doc/node.ts'

/** No person's session: a change from elsewhere never meets what a run made. */
export const GUEST_SESSION = 4294967294

const isDrawn = ({ rec, guid }: DocNode) => rec.visible !== false && guid.sessionID !== GUEST_SESSION

/** A page's screens in the order in which people laid them out: that is "first", "next" and "previous". */
export function screensOf(page: DocNode): DocNode[] {
  const found: DocNode[] = []
  const visit = (parent: DocNode) => {
    for (const node of parent.nodes) {
      if (node.type === 'SECTION') visit(node)
      else if (isFrame(node) && isScreen(node, parent.type) && isDrawn(node)) found.push(node)
    }
  }
  visit(page)
  const placed = found.map((node) => {
    const { x, y, width: w, height: h } = layerBox(node)
    return { node, x, y, w, h }
  })
  return readingOrder(placed).map(({ node }) => node)
}

/** The design that holds a layer: of a set, the variant that does, or the one that stands for it. */
export function designAround(node: DocNode): DocNode | null {
  const way = chain(node).reverse()
  const top = way.find(({ type }) => type !== 'DOCUMENT' && type !== 'CANVAS' && type !== 'SECTION')
  if (!top) {
    const section = way.at(-1)!
    return section.type === 'SECTION' ? (screensOf(section)[0] ?? null) : null
  }
  if (!isComponentSet(top)) return top
  return mainAround(node) ?? mainOf(node.doc, top.key)
}

/** Where a page's prototype begins: its first flow, else its first screen. */
export function firstOf(page: DocNode): DocNode | null {
  const screens = screensOf(page)
  let first: DocNode | null = null
  let place = ''
  // in the order of the layers, so that of two flows at one place the first stored counts
  for (const node of chainless(page)) {
    const flow = node.rec.prototypeStartingPoint
    if (!flow || (first && (flow.position ?? '') >= place)) continue
    first = node
    place = flow.position ?? ''
  }
  return first ?? screens[0] ?? null
}

function* chainless(parent: DocNode): Generator<DocNode> {
  for (const node of parent.nodes) {
    if (node.type === 'SECTION') yield* chainless(node)
    else if (isDrawn(node)) yield node
  }
}
