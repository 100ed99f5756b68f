import { DETAIL_GROUPS } from '../engine.ts'
import type { DocumentChanges } from './doc.ts'
import type { DocNode } from './node.ts'

/** Maximum number of logged changes. Readers that are further behind read the whole list of layers again. */
const MAX_ENTRIES = 8192

/**
 * Logs which layers changed, so that the layers panel only updates their rows. Each set of changes gets a version
 * number.
 */
export class LayerChangeLog {
  version = 1
  #entries: { version: number; node: DocNode; page: DocNode | null; listed: boolean }[] = []
  #oldest = 1

  addChanges({ groups, parents, gone }: DocumentChanges) {
    const listed = new Set<DocNode>([...parents, ...gone])
    const touched = new Set(listed)
    groups.nodes.forEach((node, i) => {
      if (groups.bits[i]! & DETAIL_GROUPS) touched.add(node)
    })
    if (!touched.size) return
    this.version++
    if (touched.size > MAX_ENTRIES) return this.reset()
    for (const node of touched)
      this.#entries.push({ version: this.version, node, page: node.page, listed: listed.has(node) })
    if (this.#entries.length > MAX_ENTRIES) {
      const cut = this.#entries.length - MAX_ENTRIES
      this.#oldest = this.#entries[cut - 1]!.version
      this.#entries.splice(0, cut)
    }
  }

  reset() {
    this.version++
    this.#oldest = this.version
    this.#entries = []
  }

  /**
   * Returns the layers of a page that changed after a version, and the ids of layers that left the page. The map's
   * value is true if the layer's list of children changed, too. Null if the log doesn't go back that far.
   */
  since(page: DocNode, version: number): { changed: Map<DocNode, boolean>; removed: string[] } | null {
    if (version < this.#oldest || version > this.version) return null
    const changed = new Map<DocNode, boolean>()
    const removed = new Set<string>()
    for (const entry of this.#entries) {
      if (entry.version <= version) continue
      const { node, listed } = entry
      if (node.page === page) changed.set(node, listed || !!changed.get(node))
      else removed.add(node.key)
    }
    return { changed, removed: [...removed] }
  }
}
