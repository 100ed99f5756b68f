import type { NodeRecord } from '../../../../../../engine/index.ts'
import type { ToolEnv } from '../../calls/tool-env.ts'

/** Maximum number of layers in the result of one tool call. */
const MAX_NODES = 500

export interface LayerTree {
  node: NodeRecord
  children: LayerTree[]
}

export interface LayerTrees {
  roots: LayerTree[]
  count: number
  /** Whether the result is incomplete, because there are more layers. */
  truncated: boolean
}

/**
 * Reads layers with everything inside them, down to a given depth. It reads level by level and stops at `MAX_NODES`,
 * because a page can contain 50,000 layers.
 */
export function readLayerTrees(
  { ed: { engine } }: Pick<ToolEnv, 'ed'>,
  rootIds: readonly string[],
  maxDepth: number,
  fields?: readonly string[],
): LayerTrees {
  const options = { childIds: true, ...(fields && { fields: [...fields] }) }
  const result: LayerTrees = { roots: [], count: 0, truncated: false }
  let level: { id: string; into: LayerTree[] }[] = rootIds.map((id) => ({ id, into: result.roots }))
  for (let at = 0; level.length > 0; at++) {
    const room = MAX_NODES - result.count
    if (level.length > room) result.truncated = true
    const wanted = level.slice(0, room)
    const read = new Map(
      engine.readNodes([...new Set(wanted.map(({ id }) => id))], options).map((node) => [node.guid, node]),
    )
    level = []
    for (const { id, into } of wanted) {
      const node = read.get(id)
      if (!node) continue
      const tree: LayerTree = { node, children: [] }
      into.push(tree)
      result.count++
      const inside = node.childIds ?? []
      if (at < maxDepth) for (const child of inside) level.push({ id: child, into: tree.children })
      else if (inside.length > 0) result.truncated = true
    }
  }
  return result
}

/** Returns the layers of all trees in one list, each before its children. */
export const flattenTrees = (roots: readonly LayerTree[]): LayerTree[] =>
  roots.flatMap((tree) => [tree, ...flattenTrees(tree.children)])
