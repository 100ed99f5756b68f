import { byParent } from '../doc/layers.ts'
import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box } from '../layer.ts'
import type { Write } from '../steps/write.ts'

/** Copies and what they were made from. */
interface Copies {
  copies: string[]
  sources: string[]
  /** Where the first one was laid beside its original: while it is there, nobody has moved the copies. */
  put?: Box
}

/** The copies made last, by command or by dragging: the next ones go as far again. */
export const lastCopies = new WeakMap<EngineInstance, Copies>()

/** Copies of layers, together in front of them: neither in between nor, in a flow, one by one behind its original. */
export function copyInFront(write: Write, nodes: readonly DocNode[]): DocNode[] {
  const copies = new Map<DocNode, DocNode>()
  for (const [parent, set] of byParent(nodes)) {
    const chosen = new Set(set)
    const own = parent.nodes.filter((node) => chosen.has(node))
    const made = write.copy(own, parent, parent.nodes.indexOf(own.at(-1)!) + 1)
    for (const [i, node] of own.entries()) copies.set(node, made[i]!)
  }
  return nodes.map((node) => copies.get(node)!)
}

/** Instances go by their component's name, variants by their values, and texts by their words until someone names them. */
export const hasOwnName = ({ type, parent, rec }: DocNode) =>
  type !== 'INSTANCE' && !(type === 'SYMBOL' && parent?.rec.isStateGroup) && !rec.autoRename

/** "Card" gives "Card copy", that gives "Card copy 2". */
export function copyName(name = ''): string {
  const [, original, number] = /^(.*) copy(?: (\d+))?$/.exec(name) ?? []
  return original === undefined ? `${name} copy` : `${original} copy ${Number(number ?? 1) + 1}`
}
