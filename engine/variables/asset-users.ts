import type { DocNode } from '../doc/node.ts'

const NOBODY: readonly DocNode[] = []

/**
 * Lists the nodes that use each asset. Uses arrays instead of sets, because opening a document adds tens of thousands
 * of nodes at once.
 */
export class AssetUsers {
  readonly #lists = new Map<string, DocNode[]>()
  /** Nodes to remove from the list of each asset. They are removed together when the list is next read. */
  readonly #leaving = new Map<string, Set<DocNode>>()

  /** Returns the nodes that use an asset. The array may grow while the caller iterates over it. */
  nodesUsing(assetId: string): readonly DocNode[] {
    const leaving = this.#leaving.get(assetId)
    if (leaving) {
      this.#leaving.delete(assetId)
      const left = this.#lists.get(assetId)!.filter((node) => !leaving.has(node))
      if (left.length) this.#lists.set(assetId, left)
      else this.#lists.delete(assetId)
    }
    return this.#lists.get(assetId) ?? NOBODY
  }

  /** Records which assets a node uses, and adds the node to or removes it from the lists of these assets. */
  setReferences(node: DocNode, assetIds: readonly string[]) {
    const old = node.refs
    node.refs = assetIds
    if (old === assetIds) return
    const was = old?.length ? new Set(old) : null
    if (was) {
      const is = new Set(assetIds)
      for (const id of was)
        if (!is.has(id) && !this.#leaving.get(id)?.add(node)) this.#leaving.set(id, new Set([node]))
    }
    for (const id of assetIds) {
      if (was?.has(id) || (this.#leaving.size && this.#leaving.get(id)?.delete(node))) continue
      if (!this.#lists.get(id)?.push(node)) this.#lists.set(id, [node])
    }
  }
}
