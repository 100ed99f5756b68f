import { type Box, boundsOf } from '../../src/shared/geometry/matrix.ts'
import { hooks } from '../hooks.ts'
import type { Layer } from '../layer.ts'
import { type DocNode, MAX_DEPTH } from './node.ts'

/** What a layer is by its place in the tree; `src/shared/document/kinds.ts` says what it is by itself. */

/** A layer and what it lies in, from the inside out. */
export function chain<L extends Layer>(layer: L | null): L[] {
  const found: L[] = []
  for (let up = layer; up && found.length < MAX_DEPTH; up = up.parent as L | null) found.push(up)
  return found
}

/** Without layers that lie in another one of the list: what takes that one along takes them along. */
export function outermost<L extends Layer>(layers: readonly L[]): L[] {
  const listed = new Set<Layer>(layers)
  return layers.filter((layer) => !chain(layer.parent).some((up) => listed.has(up)))
}

/** The layer itself, or the instance on the page that shows it. */
export const storedAround = (layer: Layer): DocNode =>
  layer.holder ? storedAround(layer.holder) : (layer as DocNode)

export const pageOf = (layer: Layer): DocNode | null => storedAround(layer).page

/** The upright box of a layer on its page, strokes and effects left out. */
export function layerBox(layer: Layer): Box {
  const { x, y } = layer.laid.size
  return boundsOf(layer.node.doc.pageMatrix(layer), 0, 0, x, y)
}

/** What was removed stays so: brought back, it is another node. */
export function isGone({ node, holder }: Layer): boolean {
  return !node.page || (!!holder && isGone(holder))
}

/** Whether a layer stands where a component puts it: those inside instances, and the holder of a slot's content. */
export const isPinned = (layer: Layer): boolean =>
  !!layer.holder || (!!layer.node.rec.isSlotContent && layer.node.parent?.type === 'INSTANCE')

/** Whether a layer lies in a component or an instance, or is one. */
export function inComponent(node: DocNode): boolean {
  let up: DocNode | null = node
  for (let depth = 0; up && depth < MAX_DEPTH; depth++, up = up.parent)
    if (up.type === 'SYMBOL' || up.type === 'INSTANCE') return true
  return false
}

/** Copies of library assets are changed by updates alone. */
export function isLibraryCopy(layer: Layer): boolean {
  let up: Layer | null = layer
  for (let depth = 0; up && depth < MAX_DEPTH; depth++, up = up.parent)
    if (up.node.rec.sourceLibraryKey) return true
  return false
}

const PARENTS = new Set(['CANVAS', 'FRAME', 'GROUP', 'SYMBOL', 'SECTION', 'BOOLEAN_OPERATION', 'TRANSFORM'])

/** Whether layers may lie in a node: slots of instances are frames, instances themselves are closed. */
export function holdsLayers(node: DocNode): boolean {
  return PARENTS.has(node.type)
}

/** Pages, and components: those stand on a page. */
const NOT_IN_SLOTS = new Set(['CANVAS', 'SYMBOL'])

/** Whether a layer may go into a slot of an instance. */
export function canFill(node: DocNode, slot: Layer): boolean {
  const way = chain(slot)
  const instance = way.find((up) => !up.holder) as DocNode
  return !NOT_IN_SLOTS.has(node.type) && !way.includes(node) && !hooks.closesCircle([node], instance)
}

export function canMove(node: DocNode, parent: DocNode): boolean {
  const { root } = node.doc
  if (node === root || isLibraryCopy(node) || isLibraryCopy(parent)) return false
  if (node.type === 'CANVAS') return parent === root
  if (!holdsLayers(parent)) return false
  return !chain(parent).includes(node) && !hooks.closesCircle([node], parent)
}
