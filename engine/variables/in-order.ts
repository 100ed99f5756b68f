import type { DocNode } from '../doc/node.ts'

const place = (node: DocNode) => node.rec.sortPosition ?? ''
export const byPlace = (a: DocNode, b: DocNode) =>
  place(a) < place(b)
    ? -1
    : place(a) > place(b)
      ? 1
      : a.guid.sessionID - b.guid.sessionID || a.guid.localID - b.guid.localID

/** Collections' variables in their order, kept while they are asked for: an import does for each one it makes. */
export class VariableOrder {
  readonly #lists = new Map<string, DocNode[]>()

  /** `users`: who refers to the collection. */
  of(collection: string, users: () => readonly DocNode[]): readonly DocNode[] {
    let list = this.#lists.get(collection)
    if (!list) {
      list = users().filter((node) => homeOf(node) === collection && !node.rec.isSoftDeleted)
      this.#lists.set(collection, list.sort(byPlace))
    }
    return list
  }

  /** A variable came, went (both without `fields`) or changed these fields. */
  follow(node: DocNode, fields: object | null, removed: boolean) {
    if (fields && !('sortPosition' in fields || 'isSoftDeleted' in fields || 'variableSetID' in fields))
      return
    if (fields && 'variableSetID' in fields) return this.#lists.clear()
    const home = homeOf(node) ?? ''
    const last = this.#lists.get(home)?.at(-1)
    if (fields || removed || !last || node.rec.isSoftDeleted || byPlace(last, node) >= 0)
      this.#lists.delete(home)
    else this.#lists.get(home)!.push(node)
  }
}

function homeOf({ rec }: DocNode): string | null {
  const set = rec.type === 'VARIABLE' && rec.variableSetID?.guid
  return set ? `${set.sessionID}:${set.localID}` : null
}
