import { IDENTITY_MATRIX } from '../../src/shared/geometry/matrix.ts'
import { counts } from '../counts.ts'
import type { Doc } from '../doc/doc.ts'
import { borrowMarks, type Marked, type Marks, returnMarks } from '../doc/marks.ts'
import type { DocNode } from '../doc/node.ts'
import { FieldGroup } from '../engine.ts'
import type { Layer, Vector } from '../layer.ts'
import { Cell, instances, kindOf } from './cell.ts'
import { inputsOf } from './inputs.ts'
import { hugsContent } from './sides.ts'
import { type Environment, Solver } from './solve.ts'
import { spaceOf } from './store.ts'
import { isPut, measureText } from './texts.ts'

/**
 * Groups of fields that can change a layer's position or size. Changes of other fields, such as paints, don't cause
 * layout.
 */
const LAYOUT_GROUPS =
  FieldGroup.GEOMETRY | FieldGroup.DETAILS | FieldGroup.LAYOUT | FieldGroup.COMPONENT | FieldGroup.TEXT

/** Groups of fields that can add a layer to its parent's auto layout or exclude it from that. */
const FLOW_MEMBERSHIP_GROUPS = FieldGroup.DETAILS | FieldGroup.LAYOUT

/** A layer inside an instance. It has no stored record, and receives its computed position and size directly. */
export interface DerivedLayer extends Layer {
  takeLaid(laid: Layer['laid']): void
  /** The size of this layer for which the positions of its children are stored. */
  readonly space: Vector
}

function createLayoutEnvironment(doc: Doc): Environment {
  return {
    space: (container) => spaceOf(doc, container),
    text: measureText,
    isPut,
    place(layer, size, transform) {
      counts.laidLayers++
      if (layer.holder) return (layer as DerivedLayer).takeLaid({ size, transform })
      const node = layer as DocNode
      if (doc.held?.has(node)) transform = doc.seen(node.get('transform'), node)
      if (node.posed) transform = node.posed.placed(transform, size)
      if (size !== node.laid.size || transform !== node.laid.transform) doc.place(node, { size, transform })
      if (node.nodes.length && node.type === 'INSTANCE') instances.placed(node)
    },
    fit(group, x, y) {
      const { fits, fitsBefore } = doc
      if (group.holder) return
      const node = group as DocNode
      const was = fits.get(node)
      if ((was?.x ?? 0) === x && (was?.y ?? 0) === y) return
      if (doc.trace && !fitsBefore.has(node)) fitsBefore.set(node, was)
      if (x || y) fits.set(node, { x, y })
      else fits.delete(node)
    },
  }
}

/** Measures layers as the real layout does, but changes nothing in the document. */
export const dryRun: Environment = {
  space: (layer) => layer.get('size'),
  text: measureText,
  isPut,
  place() {},
  fit() {},
}

/** Lays out everything in `root`, the outermost layer of an instance's content, which already has its size. */
export const layOutInside = (doc: Doc, root: Layer) => solverOf(doc).inside(root)

const solvers = new WeakMap<Doc, Solver>()

function solverOf(doc: Doc): Solver {
  let solver = solvers.get(doc)
  if (!solver) solvers.set(doc, (solver = new Solver(createLayoutEnvironment(doc))))
  return solver
}

/**
 * What has to be laid out for a node. INSIDE: only its descendants. ALONE: the node too, as no auto layout positions
 * it.
 */
const [INSIDE, ALONE] = [1, 2]

export function layOutMarked(doc: Doc, marked: Marked) {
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
    counts.layouts++
    if (task & ALONE) solver.alone(node, node.parent?.type === 'CANVAS' ? null : node.parent)
    else solver.inside(node)
    const recorded = inputsOf(node).size ?? node.get('size')
    const laid = node.size
    if (node.laidIn) {
      node.laidIn.recorded = recorded
      node.laidIn.laid = laid
    } else node.laidIn = { recorded, laid }
  })
  returnMarks(tasks)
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
  const last = node.laidIn
  const { size } = node.laid
  // undo restores the stored size, which may differ from the size that layout had computed
  if (last?.recorded !== node.get('size') || last.laid.x !== size.x || last.laid.y !== size.y) return false
  // a variable may rotate the layer, so its computed position can differ from the stored one
  if ((node.get('transform') ?? IDENTITY_MATRIX) !== node.laid.transform) return false
  if (kindOf(node) === 'GROUP') return false
  const { parent } = node
  if (!parent || parent.type === 'CANVAS') return true
  if (kindOf(parent) !== 'BOX') return false
  const space = spaceOf(doc, parent)
  return space.x === parent.laid.size.x && space.y === parent.laid.size.y
}

/**
 * Adds what must be laid out after a change of a node to `tasks`. Starts at the nearest ancestor whose own size doesn't
 * depend on the change.
 */
function addLayoutTask(from: DocNode, changedGroups: number, tasks: Marks) {
  // a layer that was added to a slot is positioned by the instance, so start from the outermost instance
  let node = from
  for (let up = from.parent; up; up = up.parent) if (up.type === 'INSTANCE') node = up
  let joins = (changedGroups & FLOW_MEMBERSHIP_GROUPS) !== 0
  for (;;) {
    const parent = node.parent
    if (!parent || parent.type === 'CANVAS') {
      tasks.add(node, ALONE)
      return
    }
    const kind = kindOf(parent)
    if (kind !== 'GROUP' && (kind === 'BOX' || (!joins && !isInFlow(node)))) {
      tasks.add(node, ALONE)
      return
    }
    if (!hugsContent(new Cell(parent))) {
      tasks.add(parent, INSIDE)
      return
    }
    node = parent
    joins = false
  }
}

const isInFlow = (node: DocNode) => node.get('visible') && node.get('stackPositioning') !== 'ABSOLUTE'

function isInsideOtherTask(node: DocNode, tasks: Marks): boolean {
  for (let up = node.parent; up; up = up.parent) if (tasks.has(up)) return true
  return false
}
