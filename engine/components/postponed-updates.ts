import { deepEqual } from '../../src/shared/document/index.ts'
import { isAutoLayoutMode } from '../../src/shared/document/layer-kinds.ts'
import { boxesOverlap, transformedBounds } from '../../src/shared/geometry/matrix.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import { FieldGroup } from '../engine.ts'
import type { VisibleArea } from '../hooks.ts'
import { closestComponent } from './main-components.ts'

/**
 * Instances outside the view that still have to be updated. While the user drags something in a component, every
 * pointer move changes all instances, so only the visible ones are updated immediately.
 */
const postponedByDocument = new WeakMap<Doc, { view: VisibleArea; instances: Map<DocNode, number> }>()

/** How far shadows and protruding layers may extend beyond an instance's box, in page units. */
const OVERHANG_MARGIN = 200

/**
 * Reports that an instance looks different. During a drag (`view` is set), instances outside the view are only reported
 * later.
 */
export function markChangedOrPostpone(node: DocNode, fieldGroups: number, view: VisibleArea | null) {
  const { doc } = node
  if (view && !mayBeInView(node, view)) {
    let own = postponedByDocument.get(doc)
    if (!own) postponedByDocument.set(doc, (own = { view, instances: new Map() }))
    own.instances.set(node, (own.instances.get(node) ?? 0) | fieldGroups)
    // code that reads the instance before it is reported gets its new content, but its old size
    node.differingFields = undefined
    node.valueVersion++
    return
  }
  doc.markChanged(node, fieldGroups)
  if (fieldGroups & FieldGroup.COMPONENT && node.page) doc.changes.parents.add(node)
  reportSlotContentChanges(node, fieldGroups)
}

/**
 * Reports changes of the frames with an instance's own slot content, because they take their appearance from the slots.
 */
export function reportSlotContentChanges(instance: DocNode, fieldGroups: number) {
  for (const child of instance.nodes)
    if (child.rec.isSlotContent) instance.doc.markChanged(child, fieldGroups)
}

/** Reports the postponed instances when the view has moved, or when the drag has ended (`view` is null). */
export function processPostponedInstances(doc: Doc, view: VisibleArea | null) {
  const own = postponedByDocument.get(doc)
  if (!own || (view && view.page === own.view.page && deepEqual(view.boxes, own.view.boxes))) return
  postponedByDocument.delete(doc)
  for (const [node, groups] of own.instances) if (node.page) markChangedOrPostpone(node, groups, view)
}

function mayBeInView(node: DocNode, { page, boxes }: VisibleArea): boolean {
  // an instance inside a component can be visible in other places, and the undo step has to save its new layout
  if (closestComponent(node)) return true
  if (node.page !== page) return false
  // in auto layout, a new size also moves the neighbours, so check the outermost container
  let top = node
  while (
    top.parent &&
    top.parent !== page &&
    (isAutoLayoutMode(top.parent.get('stackMode')) || top.parent.type === 'INSTANCE')
  )
    top = top.parent
  const { x, y } = top.size
  const own = transformedBounds(
    node.doc.pageMatrix(top),
    -OVERHANG_MARGIN,
    -OVERHANG_MARGIN,
    x + 2 * OVERHANG_MARGIN,
    y + 2 * OVERHANG_MARGIN,
  )
  return boxes.some((box) => boxesOverlap(box, own))
}
