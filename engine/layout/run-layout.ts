import { IDENTITY_MATRIX } from '../../src/shared/geometry/matrix.ts'
import type { Doc } from '../doc/doc.ts'
import { borrowMarks, type MarkedNodes, type NodesWithBits, returnMarksToPool } from '../doc/marked-nodes.ts'
import type { DocNode } from '../doc/node.ts'
import { FieldGroup } from '../engine.ts'
import type { Layer, Vector } from '../layer.ts'
import { workCounts } from '../work-counts.ts'
import { hugsContent } from './child-sizing.ts'
import { instanceLayout, LayoutCell, layoutKindOf } from './layout-cell.ts'
import { layoutFieldsOf } from './layout-fields.ts'
import { type LayoutEnvironment, LayoutSolver } from './layout-solver.ts'
import { isTextPositionedByWrite, measureText } from './measure-text.ts'
import { constraintReferenceSize, isFarApart } from './store-layout.ts'

/**
 * Groups of fields that can change a layer's position or size. Changes of other fields, such as paints, don't cause
 * layout.
 */
const LAYOUT_GROUPS =
  FieldGroup.GEOMETRY | FieldGroup.DETAILS | FieldGroup.LAYOUT | FieldGroup.COMPONENT | FieldGroup.TEXT

/** Groups of fields that decide whether a layer takes part in its parent's auto layout. */
const FLOW_MEMBERSHIP_GROUPS = FieldGroup.DETAILS | FieldGroup.LAYOUT

/** A layer inside an instance. It has no stored record, and receives its computed position and size directly. */
export interface DerivedLayer extends Layer {
  setComputedBox(laid: Layer['laid']): void
  /** The size that this layer had when the positions of its children were stored. */
  readonly referenceSize: Vector
}

function createLayoutEnvironment(doc: Doc): LayoutEnvironment {
  return {
    space: (container) => constraintReferenceSize(doc, container),
    text: measureText,
    isTextPositioned: isTextPositionedByWrite,
    place(layer, size, transform) {
      workCounts.laidLayers++
      if (layer.containingInstance) return (layer as DerivedLayer).setComputedBox({ size, transform })
      const node = layer as DocNode
      if (doc.draggedLayoutPositions?.has(node))
        transform = doc.toVisibleTransform(node.get('transform'), node)
      if (node.animationState) transform = node.animationState.applyMotion(transform, size)
      if (size !== node.laid.size || transform !== node.laid.transform)
        doc.applyLayoutResult(node, { size, transform })
      if (node.nodes.length && node.type === 'INSTANCE') instanceLayout.placed(node)
    },
    storeGroupOffset(group, x, y) {
      const { groupOffsets, groupOffsetsBefore } = doc
      if (group.containingInstance) return
      const node = group as DocNode
      const was = groupOffsets.get(node)
      if ((was?.x ?? 0) === x && (was?.y ?? 0) === y) return
      if (doc.trace && !groupOffsetsBefore.has(node)) groupOffsetsBefore.set(node, was)
      if (x || y) groupOffsets.set(node, { x, y })
      else groupOffsets.delete(node)
    },
  }
}

/** Measures layers as the real layout does, but changes nothing in the document. */
export const measuringEnvironment: LayoutEnvironment = {
  space: (layer) => layer.get('size'),
  text: measureText,
  isTextPositioned: isTextPositionedByWrite,
  place() {},
  storeGroupOffset() {},
}

/** Lays out everything in `root`, the outermost layer of an instance's content, which already has its size. */
export const layOutInstanceContent = (doc: Doc, root: Layer) => solverOf(doc).layOutContent(root)

const solvers = new WeakMap<Doc, LayoutSolver>()

function solverOf(doc: Doc): LayoutSolver {
  let solver = solvers.get(doc)
  if (!solver) solvers.set(doc, (solver = new LayoutSolver(createLayoutEnvironment(doc))))
  return solver
}

/**
 * How much has to be laid out for a node. INSIDE: only its descendants. ALONE: also the node itself, because no auto
 * layout positions it.
 */
const [INSIDE, ALONE] = [1, 2]

export function layOutMarked(doc: Doc, marked: NodesWithBits) {
  const solver = solverOf(doc)
  const tasks = borrowMarks()
  for (let i = 0; i < marked.nodes.length; i++) {
    const node = marked.nodes[i]
    const groups = marked.bits[i]
    if (!(groups & LAYOUT_GROUPS)) continue
    if (node.type === 'CANVAS') {
      if (groups === 255)
        for (const child of node.nodes) if (!isAlreadyLaidOut(child)) tasks.add(child, ALONE)
    } else if (node.page && !(groups === FieldGroup.GEOMETRY && wasOnlyMoved(doc, node)))
      addLayoutTask(node, groups, tasks)
  }
  const all = tasks.size
  tasks.forEach((task, node) => {
    if (all > 1 && isInsideOtherTask(node, tasks)) return
    workCounts.layouts++
    if (task & ALONE) solver.layOutFreeLayer(node, node.parent?.type === 'CANVAS' ? null : node.parent)
    else solver.layOutContent(node)
    const recorded = layoutFieldsOf(node).size ?? node.get('size')
    const laid = node.size
    if (node.lastLayoutSizes) {
      node.lastLayoutSizes.recorded = recorded
      node.lastLayoutSizes.laid = laid
    } else node.lastLayoutSizes = { recorded, laid }
  })
  returnMarksToPool(tasks)
}

/**
 * Whether layout would leave a layer exactly where its record says. This quick check recognises plain shapes, which are
 * most of the layers on a large page.
 */
function isAlreadyLaidOut(node: DocNode): boolean {
  return (
    !node.nodes.length &&
    node.type !== 'TEXT' &&
    node.type !== 'INSTANCE' &&
    node.get('size') === node.laid.size &&
    (node.get('transform') ?? IDENTITY_MATRIX) === node.laid.transform &&
    !node.get('minSize') &&
    !node.get('maxSize')
  )
}

/** Whether a layer was only moved, as during a drag. Its children then need no new layout. */
function wasOnlyMoved(doc: Doc, node: DocNode): boolean {
  const last = node.lastLayoutSizes
  const { size } = node.laid
  // undo restores the stored size, which may differ from the last size that layout computed
  if (last?.recorded !== node.get('size') || last.laid.x !== size.x || last.laid.y !== size.y) return false
  // layout also moves an aligned text whose characters need another box than the stored one
  if (node.type === 'TEXT' && (isFarApart(last.recorded.x, size.x) || isFarApart(last.recorded.y, size.y)))
    return false
  // a variable may rotate the layer, so its computed position can differ from the stored one
  if ((node.get('transform') ?? IDENTITY_MATRIX) !== node.laid.transform) return false
  if (layoutKindOf(node) === 'GROUP') return false
  const { parent } = node
  if (!parent || parent.type === 'CANVAS') return true
  if (layoutKindOf(parent) !== 'BOX') return false
  const space = constraintReferenceSize(doc, parent)
  return space.x === parent.laid.size.x && space.y === parent.laid.size.y
}

/**
 * Adds what must be laid out after a change of a node to `tasks`. Starts at the nearest ancestor whose own size doesn't
 * depend on the change.
 */
function addLayoutTask(changedNode: DocNode, changedGroups: number, tasks: MarkedNodes) {
  // a layer that was added to a slot is positioned by the instance, so start from the outermost instance
  let node = changedNode
  for (let up = changedNode.parent; up; up = up.parent) if (up.type === 'INSTANCE') node = up
  let joins = (changedGroups & FLOW_MEMBERSHIP_GROUPS) !== 0
  for (;;) {
    const parent = node.parent
    if (!parent || parent.type === 'CANVAS') {
      tasks.add(node, ALONE)
      return
    }
    const kind = layoutKindOf(parent)
    if (kind !== 'GROUP' && (kind === 'BOX' || (!joins && !isInFlow(node)))) {
      tasks.add(node, ALONE)
      return
    }
    if (!hugsContent(new LayoutCell(parent))) {
      tasks.add(parent, INSIDE)
      return
    }
    node = parent
    joins = false
  }
}

const isInFlow = (node: DocNode) => node.get('visible') && node.get('stackPositioning') !== 'ABSOLUTE'

function isInsideOtherTask(node: DocNode, tasks: MarkedNodes): boolean {
  for (let up = node.parent; up; up = up.parent) if (tasks.has(up)) return true
  return false
}
