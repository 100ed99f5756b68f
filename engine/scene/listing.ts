import type { DocNode } from '../doc/node.ts'
import { Trait } from '../doc/traits.ts'
import { paintOrder } from '../layout/order.ts'

/** Layers in paint order, each with its parent's place and the place after what lies in it. */
export interface Stretch {
  nodes: DocNode[]
  parents: number[]
  ends: number[]
  /** For what lies in these, places were only kept. */
  packed: DocNode[]
  /** The place after the last. */
  end: number
}

/** Gives siblings and all in them their places from `start` on. `seen` hears of each while it has its old one. */
export function listLayers(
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
