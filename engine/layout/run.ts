import { IDENTITY } from '../../src/shared/geometry/matrix.ts'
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

/** A paint, a corner radius or a note changes no box. */
const MATTERS =
  FieldGroup.GEOMETRY | FieldGroup.DETAILS | FieldGroup.LAYOUT | FieldGroup.COMPONENT | FieldGroup.TEXT

/** What may take a child out of a flow, or put it in. */
const JOINS = FieldGroup.DETAILS | FieldGroup.LAYOUT

/** Layers of instances take their laid box themselves. */
export interface DerivedLayer extends Layer {
  takeLaid(laid: Layer['laid']): void
  /** The size that the boxes of its children were recorded in. */
  readonly space: Vector
}

function environmentOf(doc: Doc): Environment {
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

/** Counts as layout does, but moves nothing. */
export const dryRun: Environment = {
  space: (layer) => layer.get('size'),
  text: measureText,
  isPut,
  place() {},
  fit() {},
}

/** Lays out what an instance shows, in the box it has. */
export const layOutInside = (doc: Doc, root: Layer) => solverOf(doc).inside(root)

const solvers = new WeakMap<Doc, Solver>()

function solverOf(doc: Doc): Solver {
  let solver = solvers.get(doc)
  if (!solver) solvers.set(doc, (solver = new Solver(environmentOf(doc))))
  return solver
}

/** Work to do: a container's inside, or one layer that no flow places, with all that lies in it. */
const [INSIDE, ALONE] = [1, 2]

export function layOutMarked(doc: Doc, marked: Marked) {
  const solver = solverOf(doc)
  const tasks = borrowMarks()
  for (let i = 0; i < marked.nodes.length; i++) {
    const node = marked.nodes[i]
    const groups = marked.bits[i]
    if (!(groups & MATTERS)) continue
    if (node.type === 'CANVAS') {
      if (groups === 255) for (const child of node.nodes) if (!isStill(child)) tasks.add(child, ALONE)
    } else if (node.page && !(groups === FieldGroup.GEOMETRY && onlyMoved(doc, node)))
      climb(node, groups, tasks)
  }
  const all = tasks.size
  tasks.forEach((task, node) => {
    if (all > 1 && isCovered(node, tasks)) return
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

/** A shape on its own lies where its record says; most layers of a large page are that. */
function isStill(node: DocNode): boolean {
  return (
    !node.nodes.length &&
    node.type !== 'TEXT' &&
    node.type !== 'INSTANCE' &&
    node.get('size') === node.laid.size &&
    (node.get('transform') ?? IDENTITY) === node.laid.transform &&
    !node.get('minSize') &&
    !node.get('maxSize')
  )
}

/** A layer that a drag carries about takes its inside along as it is. */
function onlyMoved(doc: Doc, node: DocNode): boolean {
  const last = node.laidIn
  const { size } = node.laid
  // an undone change gives a layer its recorded size back, whatever layout had made of that
  if (last?.recorded !== node.get('size') || last.laid.x !== size.x || last.laid.y !== size.y) return false
  // a variable may turn it: its record says another place than it has
  if ((node.get('transform') ?? IDENTITY) !== node.laid.transform) return false
  if (kindOf(node) === 'GROUP') return false
  const { parent } = node
  if (!parent || parent.type === 'CANVAS') return true
  if (kindOf(parent) !== 'BOX') return false
  const space = spaceOf(doc, parent)
  return space.x === parent.laid.size.x && space.y === parent.laid.size.y
}

/** Finds the nearest ancestor whose own sides don't depend on what changed. */
function climb(from: DocNode, groups: number, tasks: Marks) {
  // what fills a slot stands where the instance around puts it
  let node = from
  for (let up = from.parent; up; up = up.parent) if (up.type === 'INSTANCE') node = up
  let joins = (groups & JOINS) !== 0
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

function isCovered(node: DocNode, tasks: Marks): boolean {
  for (let up = node.parent; up; up = up.parent) if (tasks.has(up)) return true
  return false
}
