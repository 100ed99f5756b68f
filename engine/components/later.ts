import { sameValue } from '../../src/shared/document/index.ts'
import { isFlow } from '../../src/shared/document/kinds.ts'
import { boundsOf, overlaps } from '../../src/shared/geometry/matrix.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import { FieldGroup } from '../engine.ts'
import type { GestureView } from '../hooks.ts'
import { mainAround } from './mains.ts'

/** A drag in a component changes all its instances with every move: those out of view wait for its end. */
const waiting = new WeakMap<Doc, { view: GestureView; instances: Map<DocNode, number> }>()

/** Shadows and layers that stick out show so far beyond an instance's box. */
const MARGIN = 200

/** Says that an instance looks different, now or once somebody can see it. */
export function touchInstance(node: DocNode, groups: number, view: GestureView | null) {
  const { doc } = node
  if (view && !mayShow(node, view)) {
    let own = waiting.get(doc)
    if (!own) waiting.set(doc, (own = { view, instances: new Map() }))
    own.instances.set(node, (own.instances.get(node) ?? 0) | groups)
    // who reads it meanwhile gets the new look, in the old box
    node.over = undefined
    node.seen++
    return
  }
  doc.touch(node, groups)
  if (groups & FieldGroup.COMPONENT && node.page) doc.changes.parents.add(node)
  touchFillings(node, groups)
}

/** What fills an instance's slots looks like those. */
export function touchFillings(instance: DocNode, groups: number) {
  for (const child of instance.nodes) if (child.rec.isSlotContent) instance.doc.touch(child, groups)
}

export function catchUp(doc: Doc, view: GestureView | null) {
  const own = waiting.get(doc)
  if (!own || (view && view.page === own.view.page && sameValue(view.boxes, own.view.boxes))) return
  waiting.delete(doc)
  for (const [node, groups] of own.instances) if (node.page) touchInstance(node, groups, view)
}

function mayShow(node: DocNode, { page, boxes }: GestureView): boolean {
  // one inside a component may be shown anywhere, and a step stores what it laid out there
  if (mainAround(node)) return true
  if (node.page !== page) return false
  // a new size moves whatever flows with it
  let top = node
  while (
    top.parent &&
    top.parent !== page &&
    (isFlow(top.parent.get('stackMode')) || top.parent.type === 'INSTANCE')
  )
    top = top.parent
  const { x, y } = top.size
  const own = boundsOf(node.doc.pageMatrix(top), -MARGIN, -MARGIN, x + 2 * MARGIN, y + 2 * MARGIN)
  return boxes.some((box) => overlaps(box, own))
}
