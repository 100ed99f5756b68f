import type { DocNode } from '../doc/node.ts'

const NOBODY: readonly DocNode[] = []

/** Who refers to what. Plain lists, since a document that opens enters tens of thousands of nodes at once. */
export class Users {
  readonly #lists = new Map<string, DocNode[]>()
  /** Taken out of a list when it is next read, all in one pass. */
  readonly #leaving = new Map<string, Set<DocNode>>()

  /** The list may grow while it is gone through. */
  of(id: string): readonly DocNode[] {
    const leaving = this.#leaving.get(id)
    if (leaving) {
      this.#leaving.delete(id)
      const left = this.#lists.get(id)!.filter((node) => !leaving.has(node))
      if (left.length) this.#lists.set(id, left)
      else this.#lists.delete(id)
    }
    return this.#lists.get(id) ?? NOBODY
  }

  /** Says what a node refers to from now on. */
  note(node: DocNode, refs: readonly string[]) {
    const old = node.refs
    node.refs = refs
    if (old === refs) return
    const was = old?.length ? new Set(old) : null
    if (was) {
      const is = new Set(refs)
      for (const id of was)
        if (!is.has(id) && !this.#leaving.get(id)?.add(node)) this.#leaving.set(id, new Set([node]))
    }
    for (const id of refs) {
      if (was?.has(id) || (this.#leaving.size && this.#leaving.get(id)?.delete(node))) continue
      if (!this.#lists.get(id)?.push(node)) this.#lists.set(id, [node])
    }
  }
}
