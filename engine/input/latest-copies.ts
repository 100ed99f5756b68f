import { groupByParent } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box } from '../layer.ts'
import type { Write } from '../steps/write.ts'

/** Ids of the copies that the user made last, and of their originals. */
interface LatestCopies {
  copies: string[]
  sources: string[]
  /**
   * The box of the first copy, if the copy was automatically placed next to its original. While the copy still has this
   * box, the user hasn't moved it.
   */
  put?: Box
}

/**
 * The copies that the user made last, with a command or by dragging. If the user copies again, the new copies are
 * placed at the same distance from these.
 */
export const latestCopies = new WeakMap<EngineInstance, LatestCopies>()

/**
 * Copies layers. Within each parent, all copies are placed together in front of the originals. Copies and originals
 * therefore don't alternate, which would be visible in auto layout.
 */
export function copyInFrontOfOriginals(write: Write, nodes: readonly DocNode[]): DocNode[] {
  const copies = new Map<DocNode, DocNode>()
  for (const [parent, set] of groupByParent(nodes)) {
    const chosen = new Set(set)
    const own = parent.nodes.filter((node) => chosen.has(node))
    const made = write.copy(own, parent, parent.nodes.indexOf(own.at(-1)!) + 1)
    for (const [i, node] of own.entries()) copies.set(node, made[i]!)
  }
  return nodes.map((node) => copies.get(node)!)
}

/**
 * Whether a layer's name is independent of its content. Instances are named after their component, variants after their
 * property values, and texts after their characters until a user renames them.
 */
export const hasOwnName = ({ type, parent, rec }: DocNode) =>
  type !== 'INSTANCE' && !(type === 'SYMBOL' && parent?.rec.isStateGroup) && !rec.autoRename

/** Returns the name for a copy: "Card" becomes "Card copy", and "Card copy" becomes "Card copy 2". */
export function nameOfCopy(name = ''): string {
  const [, original, number] = /^(.*) copy(?: (\d+))?$/.exec(name) ?? []
  return original === undefined ? `${name} copy` : `${original} copy ${Number(number ?? 1) + 1}`
}
