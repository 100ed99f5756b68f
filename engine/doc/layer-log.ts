import { DETAIL_GROUPS } from '../engine.ts'
import type { Changes } from './doc.ts'
import type { DocNode } from './node.ts'

/** So many changes can be told as a difference; who asks later reads the whole list. */
const KEPT = 8192

/** Which rows of the layer list changed since a version. */
export class LayerLog {
  version = 1
  #entries: { version: number; node: DocNode; page: DocNode | null; listed: boolean }[] = []
  #oldest = 1

  note({ groups, parents, gone }: Changes) {
    const listed = new Set<DocNode>([...parents, ...gone])
    const touched = new Set(listed)
    groups.nodes.forEach((node, i) => {
      if (groups.bits[i]! & DETAIL_GROUPS) touched.add(node)
    })
    if (!touched.size) return
    this.version++
    if (touched.size > KEPT) return this.reset()
    for (const node of touched)
      this.#entries.push({ version: this.version, node, page: node.page, listed: listed.has(node) })
    if (this.#entries.length > KEPT) {
      const cut = this.#entries.length - KEPT
      this.#oldest = this.#entries[cut - 1]!.version
      this.#entries.splice(0, cut)
    }
  }

  reset() {
    this.version++
    this.#oldest = this.version
    this.#entries = []
  }

  /** Changed layers, true with those whose lists changed; null when the version is too old to tell. */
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
