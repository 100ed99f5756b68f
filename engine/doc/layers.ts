import {
  holdsDesigns,
  holdsLayers,
  isDesign,
  isSizedByContent,
  isUnpainted,
  type Kind,
} from '../../src/shared/document/kinds.ts'
import { type Box, boundsOf, invert, type Matrix, multiply } from '../../src/shared/geometry/matrix.ts'
import { hooks } from '../hooks.ts'
import type { Layer } from '../layer.ts'
import { byPosition, type DocNode, MAX_DEPTH } from './node.ts'

/** What a layer is by its place in the tree; `src/shared/document/kinds.ts` says what it is by itself. */

/** A layer and what it lies in, from the inside out. */
export function chain<L extends Layer>(layer: L | null): L[] {
  const found: L[] = []
  for (let up = layer; up && found.length < MAX_DEPTH; up = up.parent as L | null) found.push(up)
  return found
}

/** As the list of layers has them, back to front: a row may be painted the other way round. */
export function byTree(a: DocNode, b: DocNode): number {
  if (a.parent === b.parent) return byPosition(a, b)
  const [ups, others] = [chain(a).reverse(), chain(b).reverse()]
  const fork = ups.findIndex((up, i) => up !== others[i])
  const [up, other] = [ups[fork], others[fork]]
  return up && other ? byPosition(up, other) : ups.length - others.length
}

/** Without layers that lie in another one of the list: what takes that one along takes them along. */
export function outermost<L extends Layer>(layers: readonly L[]): L[] {
  const listed = new Set<Layer>(layers)
  return layers.filter((layer) => !chain(layer.parent).some((up) => listed.has(up)))
}

/** Layers by what they lie in. */
export function byParent(nodes: readonly DocNode[]): Map<DocNode, DocNode[]> {
  const sets = new Map<DocNode, DocNode[]>()
  for (const node of nodes) {
    const set = sets.get(node.parent!)
    if (set) set.push(node)
    else sets.set(node.parent!, [node])
  }
  return sets
}

/**
 * Which of its parent's children each one is. Thousands that come in the order in which they lie there take no longer
 * than the last of them.
 */
export function placesOf(nodes: readonly DocNode[]): number[] {
  const passed = new Map<DocNode, number>()
  return nodes.map((node) => {
    const parent = node.parent!
    const ahead = parent.nodes.indexOf(node, passed.get(parent))
    const place = ahead < 0 ? parent.nodes.indexOf(node) : ahead
    passed.set(parent, place + 1)
    return place
  })
}

/** A group whose last layer left has nothing to hold, nor has one that held it alone. */
export function endEmptied(parents: Iterable<DocNode>, end: (group: DocNode) => void) {
  for (let group of parents)
    while (group.parent && isSizedByContent(group) && !group.nodes.length) {
      const up: DocNode = group.parent
      end(group)
      group = up
    }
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

/** What `kinds.ts` asks, of a layer as it is shown. */
export const shownKind = (layer: Layer): Kind =>
  layer.whole ?? {
    type: layer.get('type'),
    resizeToFit: layer.get('resizeToFit'),
    isStateGroup: layer.get('isStateGroup'),
  }

/** False for groups and repeats: they show their layers, whatever fills and strokes are stored with them. */
export const paintsItself = (layer: Layer): boolean => !isUnpainted(shownKind(layer))

/** Its layers are painted; those of joined shapes only make up its outline. */
export const paintsChildren = (layer: Layer): boolean =>
  layer.children.length > 0 && layer.get('type') !== 'BOOLEAN_OPERATION'

/** Frames cut off what sticks out of them unless told otherwise; groups never do. */
export const clipsChildren = (layer: Layer): boolean =>
  isDesign(shownKind(layer)) && !layer.get('frameMaskDisabled')

/** A design that shows its name on the canvas: it lies on a page or in a section. */
export const isTopDesign = (node: DocNode): boolean => holdsDesigns(node.parent?.type) && isDesign(node)

/** A place on the page as one in the space of a layer there, for what is put into that. */
export const placeUnder = (parent: Layer, onPage: Matrix): Matrix =>
  parent.node.type === 'CANVAS' ? onPage : multiply(invert(parent.node.doc.pageMatrix(parent)), onPage)

/** What was removed stays so: brought back, it is another node. */
export function isGone({ node, holder }: Layer): boolean {
  return !node.page || (!!holder && isGone(holder))
}

/**
 * Whether a layer is gone from a page, if only to another one: what instances need of a deleted component is kept where
 * nobody sees it.
 */
export const hasLeft = (page: DocNode | null, layer: Layer): boolean =>
  isGone(layer) || pageOf(layer) !== page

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

/** Pages, and components: those stand on a page. */
const NOT_IN_SLOTS = new Set(['CANVAS', 'SYMBOL'])

/** Whether a layer may go into a slot of an instance. */
export function canFill(node: DocNode, slot: Layer): boolean {
  const way = chain(slot)
  const instance = way.find((up) => !up.holder) as DocNode
  return !NOT_IN_SLOTS.has(node.type) && !way.includes(node) && !hooks.barredFrom([node], instance)
}

export function canMove(node: DocNode, parent: DocNode): boolean {
  const { root } = node.doc
  if (node === root || isLibraryCopy(node) || isLibraryCopy(parent)) return false
  if (node.type === 'CANVAS') return parent === root
  if (!holdsLayers(parent.type)) return false
  return !chain(parent).includes(node) && !hooks.barredFrom([node], parent)
}

/** What stands for the layers that fill a slot, in the instance that shows them. */
const slots = new WeakMap<DocNode, Layer>()
export const standsIn = (filling: DocNode, slot: Layer) => slots.set(filling, slot)

/**
 * Where a layer lies among the children that it shows with. What fills a slot counts its own place from the instance that
 * keeps it, which may be further out.
 */
export function placeWithin(layer: Layer): Matrix {
  const { node } = layer
  const slot = node === layer && node.rec.isSlotContent ? slots.get(node) : null
  return (slot ?? layer).laid.transform
}
