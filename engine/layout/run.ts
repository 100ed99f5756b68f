import { counts } from '../counts.ts'
import { IDENTITY } from '../doc/matrix.ts'
import { FieldGroup } from '../engine.ts'
import type { Doc } from '../kernel.ts'
import type { Layer, Node, Vector } from '../layer.ts'
import { Cell, instances, kindOf } from './cell.ts'
import { hugsContent } from './sides.ts'
import { type Environment, Solver } from './solve.ts'
import { spaceOf } from './store.ts'
import { measureText } from './texts.ts'

/** A paint, an opacity or a note changes no box. */
const MATTERS =
  FieldGroup.GEOMETRY |
  FieldGroup.SHAPE |
  FieldGroup.DETAILS |
  FieldGroup.LAYOUT |
  FieldGroup.COMPONENT |
  FieldGroup.TEXT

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
    place(layer, size, transform) {
      counts.laidLayers++
      if (layer.holder) return (layer as DerivedLayer).takeLaid({ size, transform })
      const node = layer as Node
      if (size !== node.laid.size || transform !== node.laid.transform) doc.place(node, { size, transform })
      if (node.nodes.length && node.type === 'INSTANCE') instances.placed(node)
    },
  }
}

/** Counts as layout does, but moves nothing. */
export const dryRun: Environment = { space: (layer) => layer.get('size'), text: measureText, place() {} }

/** Lays out what an instance shows, in the box it has. */
export const layOutInside = (doc: Doc, root: Layer) => new Solver(environmentOf(doc)).inside(root)

/** Work to do: a container's inside, or one layer that no flow places. */
type Task = 'INSIDE' | 'ALONE'

export function layOutMarked(doc: Doc, marked: ReadonlyMap<Node, number>) {
  const solver = new Solver(environmentOf(doc))
  const tasks = new Map<Node, Task>()
  for (const [node, groups] of marked) {
    if (!(groups & MATTERS)) continue
    if (node.type === 'CANVAS') {
      if (groups === 255) for (const child of node.nodes) if (!isStill(child)) tasks.set(child, 'ALONE')
    } else if (node.page && !(groups === FieldGroup.GEOMETRY && onlyMoved(doc, node)))
      climb(node, groups, tasks)
  }
  for (const [node, task] of tasks) {
    if (isCovered(node, tasks)) continue
    counts.layouts++
    if (task === 'INSIDE') solver.inside(node)
    else solver.alone(node, node.parent?.type === 'CANVAS' ? null : node.parent)
    const last = sizes.get(node)
    if (last) {
      last.recorded = node.get('size')
      last.laid = node.laid.size
    } else sizes.set(node, { recorded: node.get('size'), laid: node.laid.size })
  }
}

/** A shape on its own lies where its record says; most layers of a large page are that. */
function isStill(node: Node): boolean {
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

/** Sizes at which what lies inside was laid out last. */
const sizes = new WeakMap<Node, { recorded: Vector; laid: Vector }>()

/** A layer that a drag carries about takes its inside along as it is. */
function onlyMoved(doc: Doc, node: Node): boolean {
  const last = sizes.get(node)
  const { size } = node.laid
  // an undone change gives a layer its recorded size back, whatever layout had made of that
  if (last?.recorded !== node.get('size') || last.laid.x !== size.x || last.laid.y !== size.y) return false
  if (kindOf(node) === 'GROUP') return false
  const { parent } = node
  if (!parent || parent.type === 'CANVAS') return true
  if (kindOf(parent) !== 'BOX') return false
  const space = spaceOf(doc, parent)
  return space.x === parent.laid.size.x && space.y === parent.laid.size.y
}

/** Finds the nearest ancestor whose own sides don't depend on what changed. */
function climb(from: Node, groups: number, tasks: Map<Node, Task>) {
  // what fills a slot stands where the instance around puts it
  let node = from
  for (let up = from.parent; up; up = up.parent) if (up.type === 'INSTANCE') node = up
  let joins = (groups & JOINS) !== 0
  for (;;) {
    const parent = node.parent
    if (!parent || parent.type === 'CANVAS') {
      tasks.set(node, 'ALONE')
      return
    }
    const kind = kindOf(parent)
    if (kind !== 'GROUP' && (kind === 'BOX' || (!joins && !isInFlow(node)))) {
      tasks.set(node, 'ALONE')
      return
    }
    if (!hugsContent(new Cell(parent))) {
      tasks.set(parent, 'INSIDE')
      return
    }
    node = parent
    joins = false
  }
}

const isInFlow = (node: Node) => node.get('visible') && node.get('stackPositioning') !== 'ABSOLUTE'

function isCovered(node: Node, tasks: ReadonlyMap<Node, Task>): boolean {
  for (let up = node.parent; up; up = up.parent) if (tasks.has(up)) return true
  return false
}
