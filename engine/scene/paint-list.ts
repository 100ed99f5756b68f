import { allocateLargeArray } from '../../src/shared/memory-reserve.ts'
import type { DocNode } from '../doc/node.ts'
import { Trait } from '../doc/traits.ts'
import { childrenInPaintOrder } from '../layout/paint-order.ts'

/**
 * The layers of a page in paint order, back to front, with parents before their children. A layer's index in `layers`
 * is also its index in the other arrays, which store facts about it.
 */
export abstract class PaintList {
  /**
   * The layers in paint order. If the contents of a container aren't decoded yet, indexes are reserved for them, and
   * their values are undefined until then.
   */
  layers: (DocNode | undefined)[] = []
  /** For each layer, the index after its last descendant. */
  end = new Int32Array(0)
  /** For each layer, the index of its parent. −1 if the layer is directly on the page. */
  parent = new Int32Array(0)
  /** For each layer, the transform from the layer's coordinates to page coordinates, as six numbers. */
  matrices = new Float64Array(0)
  /**
   * For each layer, the bounding box on the page of everything that it paints: left, top, right, bottom. Children are
   * included unless the layer clips them.
   */
  boxes = new Float64Array(0)

  /**
   * Replaces the section of the list from `start` to `stop` by these top-level layers and everything in them. Returns
   * the index at which the new section ends.
   */
  protected list(
    topLayers: readonly DocNode[],
    start: number,
    stop: number,
    onIndexed?: (node: DocNode, at: number) => void,
  ): number {
    const stretch = indexSubtrees(topLayers, start, -1, onIndexed)
    if (stretch.end !== stop) this.shift(stop, stretch.end - stop)
    this.layers.fill(undefined, start, stretch.end)
    this.enter(stretch)
    return stretch.end
  }

  protected enter({ nodes, parents, ends, packed }: ListSection) {
    for (let k = 0; k < nodes.length; k++) {
      const node = nodes[k]!
      this.layers[node.paintIndex] = node
      this.parent[node.paintIndex] = parents[k]!
      this.end[node.paintIndex] = ends[k]!
    }
    // determining the paint order of an auto layout may have decoded some of these containers in the meantime, so add
    // their children now
    for (const node of packed) if (!node.isUnopened) this.addDecodedChildren(node)
  }

  /** Adds the children of a container that was just decoded, at the indexes that were reserved for them. */
  addDecodedChildren(node: DocNode) {
    const { paintIndex } = node
    if (
      this.layers[paintIndex] !== node ||
      this.end[paintIndex] === paintIndex + 1 ||
      this.layers[paintIndex + 1]
    )
      return
    this.enter(indexSubtrees(node.nodes, paintIndex + 1, paintIndex))
    this.registerContents(paintIndex)
  }

  /**
   * Moves all layers from index `from` on by `offset` indexes. The arrays have spare room, so that adding a layer
   * rarely means copying them.
   */
  protected shift(from: number, offset: number) {
    const { layers } = this
    const [count, next] = [layers.length, layers.length + offset]
    if (next > this.end.length) {
      const room = next + (next >> 3) + 64
      this.end = copyInto(this.end, allocateLargeArray(Int32Array, room))
      this.parent = copyInto(this.parent, allocateLargeArray(Int32Array, room))
      this.matrices = copyInto(this.matrices, allocateLargeArray(Float64Array, room * 6))
      this.boxes = copyInto(this.boxes, allocateLargeArray(Float64Array, room * 4))
    }
    const { end, parent } = this
    end.copyWithin(from + offset, from, count)
    parent.copyWithin(from + offset, from, count)
    this.matrices.copyWithin((from + offset) * 6, from * 6, count * 6)
    this.boxes.copyWithin((from + offset) * 4, from * 4, count * 4)
    const moved = layers.slice(from)
    layers.length = next
    for (let i = from + offset; i < next; i++) {
      const node = moved[i - from - offset]
      layers[i] = node
      if (!node) continue
      node.paintIndex = i
      end[i]! += offset
      if (parent[i]! >= 0) parent[i]! += offset
    }
  }

  /**
   * Registers masks and background blurs inside the layer at `index`, because `RepaintAreas` has to treat them
   * separately.
   */
  protected abstract registerContents(index: number): void
}

/**
 * A section of the paint order, before it is entered into the arrays of `PaintList`. `parents` and `ends` contain, for
 * each node, its parent's index and the index after its last descendant.
 */
interface ListSection {
  nodes: DocNode[]
  parents: number[]
  ends: number[]
  /** Nodes of this section whose contents aren't decoded yet, and only have reserved indexes. */
  packed: DocNode[]
  /** The index after the section's last layer. */
  end: number
}

/**
 * Gives siblings and all their descendants consecutive indexes in paint order, beginning with `start`. Before a node
 * gets its new index, `onIndexed` is called with the node and that index.
 */
function indexSubtrees(
  siblings: readonly DocNode[],
  start: number,
  parent: number,
  onIndexed?: (node: DocNode, at: number) => void,
): ListSection {
  const stretch: ListSection = { nodes: [], parents: [], ends: [], packed: [], end: start }
  const walk = (nodes: readonly DocNode[], up: number) => {
    for (const node of nodes) {
      onIndexed?.(node, stretch.end)
      node.paintIndex = stretch.end++
      const k = stretch.nodes.push(node) - 1
      stretch.parents.push(up)
      stretch.ends.push(0)
      // the content of a slot is painted in the order that the slot determines, which can be reversed
      const turned =
        node.mayHaveTraits(Trait.TURNED) && (node.rec.stackReverseZIndex || node.rec.isSlotContent)
      // If the paint order is reversed, the container is decoded now instead of later. Reversing requires the visible
      // properties of the layers inside, and these can't be determined at every moment at which the container might be
      // decoded.
      if (node.isUnopened && !turned && !node.mayHideTraits(Trait.TURNED)) {
        stretch.end += node.openedFile!.countLayersIn(node.index)
        stretch.packed.push(node)
      } else if (node.nodes.length)
        walk(turned ? childrenInPaintOrder(node, node.nodes) : node.nodes, node.paintIndex)
      stretch.ends[k] = stretch.end
    }
  }
  walk(siblings, parent)
  return stretch
}

function copyInto<T extends Int32Array | Float64Array>(array: T, target: T): T {
  target.set(array)
  return target
}

/** Returns the index of the top-level layer that contains the layer at index `index`. */
export function topLevelIndexOf(parentIndexes: Int32Array, index: number): number {
  let top = index
  while (parentIndexes[top]! >= 0) top = parentIndexes[top]!
  return top
}
