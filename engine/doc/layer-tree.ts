import {
  canContainDesigns,
  canContainLayers,
  hasNoOwnPaint,
  isDesign,
  isSizedByContent,
  type LayerKind,
} from '../../src/shared/document/layer-kinds.ts'
import {
  type Box,
  invert,
  type Matrix,
  multiply,
  transformedBounds,
} from '../../src/shared/geometry/matrix.ts'
import { hooks } from '../hooks.ts'
import type { Layer } from '../layer.ts'
import { compareSiblings, type DocNode, MAX_ANCESTORS } from './node.ts'

/**
 * Functions that classify layers by their position in the layer tree. Functions that only need a layer's type and flags
 * are in `src/shared/document/layer-kinds.ts`.
 */

/** Returns a layer and all its ancestors, from the inside out. */
export function withAncestors<L extends Layer>(layer: L | null): L[] {
  const found: L[] = []
  for (let up = layer; up && found.length < MAX_ANCESTORS; up = up.parent as L | null) found.push(up)
  return found
}

/**
 * Compares two nodes by their order in the tree, back to front, parents before their children. This isn't always the
 * paint order: an auto layout can paint its first child on top.
 */
export function compareTreeOrder(a: DocNode, b: DocNode): number {
  if (a.parent === b.parent) return compareSiblings(a, b)
  const [ups, others] = [withAncestors(a).reverse(), withAncestors(b).reverse()]
  const fork = ups.findIndex((up, i) => up !== others[i])
  const [up, other] = [ups[fork], others[fork]]
  return up && other ? compareSiblings(up, other) : ups.length - others.length
}

/** Returns the layers that aren't inside another layer of the list. */
export function withoutDescendants<L extends Layer>(layers: readonly L[]): L[] {
  const listed = new Set<Layer>(layers)
  return layers.filter((layer) => !withAncestors(layer.parent).some((up) => listed.has(up)))
}

export function groupByParent(nodes: readonly DocNode[]): Map<DocNode, DocNode[]> {
  const sets = new Map<DocNode, DocNode[]>()
  for (const node of nodes) {
    const set = sets.get(node.parent!)
    if (set) set.push(node)
    else sets.set(node.parent!, [node])
  }
  return sets
}

/**
 * Returns the index of each node among its parent's children. This is fast even for thousands of nodes if they are in
 * the same order as in their parents.
 */
export function indexesInParents(nodes: readonly DocNode[]): number[] {
  const passed = new Map<DocNode, number>()
  return nodes.map((node) => {
    const parent = node.parent!
    const ahead = parent.nodes.indexOf(node, passed.get(parent))
    const place = ahead < 0 ? parent.nodes.indexOf(node) : ahead
    passed.set(parent, place + 1)
    return place
  })
}

/**
 * Removes each of these groups if it is empty, and then the groups around it that have become empty, too. `removeGroup`
 * must remove the group that it receives.
 */
export function removeEmptyParentGroups(parents: Iterable<DocNode>, removeGroup: (group: DocNode) => void) {
  for (let group of parents)
    while (group.parent && isSizedByContent(group) && !group.nodes.length) {
      const up: DocNode = group.parent
      removeGroup(group)
      group = up
    }
}

/**
 * Returns the layer itself if it is stored in the document. For a layer inside an instance, returns the outermost
 * instance that contains it.
 */
export const storedNodeOf = (layer: Layer): DocNode =>
  layer.containingInstance ? storedNodeOf(layer.containingInstance) : (layer as DocNode)

export const pageOf = (layer: Layer): DocNode | null => storedNodeOf(layer).page

/** Returns the bounding box of a layer on its page, without strokes and effects. */
export function boundingBoxOnPage(layer: Layer): Box {
  const { x, y } = layer.laid.size
  return transformedBounds(layer.node.doc.pageMatrix(layer), 0, 0, x, y)
}

/** Returns a layer's type and flags as the user sees them, for the functions in `layer-kinds.ts`. */
export const visibleKindOf = (layer: Layer): LayerKind =>
  layer.visibleRecord ?? {
    type: layer.get('type'),
    resizeToFit: layer.get('resizeToFit'),
    isStateGroup: layer.get('isStateGroup'),
  }

/**
 * Whether a layer paints its own fills and strokes. Groups and repeats only show their children, even if fills are
 * stored with them.
 */
export const hasOwnPaints = (layer: Layer): boolean => !hasNoOwnPaint(visibleKindOf(layer))

/** Whether a layer's children are painted. Those of a boolean group only determine its outline. */
export const paintsChildren = (layer: Layer): boolean =>
  layer.children.length > 0 && layer.get('type') !== 'BOOLEAN_OPERATION'

/** Whether a layer clips its children to its box. Frames do, unless the user has switched it off; groups never do. */
export const clipsChildren = (layer: Layer): boolean =>
  isDesign(visibleKindOf(layer)) && !layer.get('frameMaskDisabled')

/**
 * Whether a node is a frame, component, instance or section that is directly on a page or in a section. The canvas
 * shows the names of these.
 */
export const isTopDesign = (node: DocNode): boolean => canContainDesigns(node.parent?.type) && isDesign(node)

/** Converts a transform on the page into one relative to `parent`, for a layer that is put into that parent. */
export const transformInParent = (parent: Layer, onPage: Matrix): Matrix =>
  parent.node.type === 'CANVAS' ? onPage : multiply(invert(parent.node.doc.pageMatrix(parent)), onPage)

/**
 * Whether a layer was removed from the document. This stays true if undo restores the layer, as that creates a new node
 * object.
 */
export function isRemoved({ node, containingInstance }: Layer): boolean {
  return !node.page || (!!containingInstance && isRemoved(containingInstance))
}

/**
 * Whether a layer isn't on this page any more. Deleted components that instances still need aren't removed, but moved
 * to a hidden page.
 */
export const hasLeftPage = (page: DocNode | null, layer: Layer): boolean =>
  isRemoved(layer) || pageOf(layer) !== page

/**
 * Whether a component determines the position of a layer, so that the user can't move it. This applies to layers inside
 * instances, and to the layer that contains the content of a slot.
 */
export const isPositionedByComponent = (layer: Layer): boolean =>
  !!layer.containingInstance || (!!layer.node.rec.isSlotContent && layer.node.parent?.type === 'INSTANCE')

/** Whether a node is a component or an instance, or is inside one. */
export function isInComponentOrInstance(node: DocNode): boolean {
  let up: DocNode | null = node
  for (let depth = 0; up && depth < MAX_ANCESTORS; depth++, up = up.parent)
    if (up.type === 'SYMBOL' || up.type === 'INSTANCE') return true
  return false
}

/** Whether a layer belongs to a local copy of a library asset. Only updates from the library change such copies. */
export function isLibraryCopy(layer: Layer): boolean {
  let up: Layer | null = layer
  for (let depth = 0; up && depth < MAX_ANCESTORS; depth++, up = up.parent)
    if (up.node.rec.sourceLibraryKey) return true
  return false
}

/** Types of nodes that can't be put into a slot of an instance. */
const NOT_IN_SLOTS = new Set(['CANVAS', 'SYMBOL'])

/** Whether a node can be put into a slot of an instance. */
export function canMoveIntoSlot(node: DocNode, slot: Layer): boolean {
  const way = withAncestors(slot)
  const instance = way.find((up) => !up.containingInstance) as DocNode
  return !NOT_IN_SLOTS.has(node.type) && !way.includes(node) && !hooks.nestingProblem([node], instance)
}

export function canMoveInto(node: DocNode, parent: DocNode): boolean {
  const { root } = node.doc
  if (node === root || isLibraryCopy(node) || isLibraryCopy(parent)) return false
  if (node.type === 'CANVAS') return parent === root
  if (!canContainLayers(parent.type)) return false
  return !withAncestors(parent).includes(node) && !hooks.nestingProblem([node], parent)
}

/** Maps the frame with an instance's own slot content to the slot that it replaces in the instance. */
const replacedSlotLayers = new WeakMap<DocNode, Layer>()
export const setReplacedSlotLayer = (content: DocNode, slot: Layer) => replacedSlotLayers.set(content, slot)

/**
 * Returns the transform of a layer relative to the parent in which the user sees it. For the content of a slot, this
 * isn't the stored transform, which is relative to an instance that may be further out.
 */
export function visibleTransformInParent(layer: Layer): Matrix {
  const { node } = layer
  const slot = node === layer && node.rec.isSlotContent ? replacedSlotLayers.get(node) : null
  return (slot ?? layer).laid.transform
}
