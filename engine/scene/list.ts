import { largeArray } from '../../src/shared/reserve.ts'
import type { DocNode } from '../doc/node.ts'
import { Trait } from '../doc/traits.ts'
import { paintOrder } from '../layout/order.ts'

/** Layers in paint order, each at a place of its own, with numbers about it in arrays. */
export abstract class PaintList {
  /** The places of what lies in packed layers are kept empty; those are closed, and looking inside fills them. */
  layers: (DocNode | undefined)[] = []
  /** The place after the last layer of the subtree that begins here. */
  end = new Int32Array(0)
  /** Place of the parent, −1 for the page. */
  parent = new Int32Array(0)
  /** From layer to page space, six numbers each. */
  matrices = new Float64Array(0)
  /** Ink on the page as left, top, right, bottom: own and, where it isn't clipped, that of what lies inside. */
  boxes = new Float64Array(0)

  /** Lists top layers, with all in them, in place of a stretch of the list. Answers where they end. */
  protected list(
    tops: readonly DocNode[],
    start: number,
    stop: number,
    seen?: (node: DocNode, at: number) => void,
  ): number {
    const stretch = listLayers(tops, start, -1, seen)
    if (stretch.end !== stop) this.shift(stop, stretch.end - stop)
    this.layers.fill(undefined, start, stretch.end)
    this.enter(stretch)
    return stretch.end
  }

  protected enter({ nodes, parents, ends, packed }: Stretch) {
    for (let k = 0; k < nodes.length; k++) {
      const node = nodes[k]!
      this.layers[node.at] = node
      this.parent[node.at] = parents[k]!
      this.end[node.at] = ends[k]!
    }
    // putting a flow in order may have looked into them
    for (const node of packed) if (!node.packed) this.unpacked(node)
  }

  /** A layer's children were made: they take the places that were kept for them. */
  unpacked(node: DocNode) {
    const { at } = node
    if (this.layers[at] !== node || this.end[at] === at + 1 || this.layers[at + 1]) return
    this.enter(listLayers(node.nodes, at + 1, at))
    this.noteInside(at)
  }

  /** Moves the list's end from a place on. The arrays keep room, so that a new layer doesn't cost new ones. */
  protected shift(from: number, by: number) {
    const { layers } = this
    const [count, next] = [layers.length, layers.length + by]
    if (next > this.end.length) {
      const room = next + (next >> 3) + 64
      this.end = lengthened(this.end, largeArray(Int32Array, room))
      this.parent = lengthened(this.parent, largeArray(Int32Array, room))
      this.matrices = lengthened(this.matrices, largeArray(Float64Array, room * 6))
      this.boxes = lengthened(this.boxes, largeArray(Float64Array, room * 4))
    }
    const { end, parent } = this
    end.copyWithin(from + by, from, count)
    parent.copyWithin(from + by, from, count)
    this.matrices.copyWithin((from + by) * 6, from * 6, count * 6)
    this.boxes.copyWithin((from + by) * 4, from * 4, count * 4)
    const moved = layers.slice(from)
    layers.length = next
    for (let i = from + by; i < next; i++) {
      const node = moved[i - from - by]
      layers[i] = node
      if (!node) continue
      node.at = i
      end[i]! += by
      if (parent[i]! >= 0) parent[i]! += by
    }
  }

  /** Takes note of what lies in the layer at a place. */
  protected abstract noteInside(i: number): void
}

/** Layers in paint order, each with its parent's place and the place after what lies in it. */
interface Stretch {
  nodes: DocNode[]
  parents: number[]
  ends: number[]
  /** For what lies in these, places were only kept. */
  packed: DocNode[]
  /** The place after the last. */
  end: number
}

/** Gives siblings and all in them their places from `start` on. `seen` hears of each while it has its old one. */
function listLayers(
  siblings: readonly DocNode[],
  start: number,
  parent: number,
  seen?: (node: DocNode, at: number) => void,
): Stretch {
  const stretch: Stretch = { nodes: [], parents: [], ends: [], packed: [], end: start }
  const walk = (nodes: readonly DocNode[], up: number) => {
    for (const node of nodes) {
      seen?.(node, stretch.end)
      node.at = stretch.end++
      const k = stretch.nodes.push(node) - 1
      stretch.parents.push(up)
      stretch.ends.push(0)
      // a slot's content is turned over as the slot says
      const turned = node.mayHave(Trait.TURNED) && (node.rec.stackReverseZIndex || node.rec.isSlotContent)
      // turning asks for the layers' views, which can't be done at whatever moment they are unpacked
      if (node.packed && !turned && !node.hides(Trait.TURNED)) {
        stretch.end += node.unread!.layersIn(node.index)
        stretch.packed.push(node)
      } else if (node.nodes.length) walk(turned ? paintOrder(node, node.nodes) : node.nodes, node.at)
      stretch.ends[k] = stretch.end
    }
  }
  walk(siblings, parent)
  return stretch
}

function lengthened<T extends Int32Array | Float64Array>(array: T, longer: T): T {
  longer.set(array)
  return longer
}

/** The place of the top layer around another place. */
export function topOf(parent: Int32Array, i: number): number {
  let top = i
  while (parent[top]! >= 0) top = parent[top]!
  return top
}
