import type { DocNode } from '../doc/node.ts'

const sortPositionOf = (node: DocNode) => node.rec.sortPosition ?? ''
export const bySortPosition = (a: DocNode, b: DocNode) =>
  sortPositionOf(a) < sortPositionOf(b)
    ? -1
    : sortPositionOf(a) > sortPositionOf(b)
      ? 1
      : a.guid.sessionID - b.guid.sessionID || a.guid.localID - b.guid.localID

/**
 * Caches the sorted variables of each collection. Without it, an import would sort the whole collection for each
 * variable it creates.
 */
export class VariableOrder {
  readonly #lists = new Map<string, DocNode[]>()

  /**
   * Returns a collection's variables in order. `users` returns the nodes that refer to the collection, and is only
   * called if the list isn't cached.
   */
  variablesInOrder(collection: string, users: () => readonly DocNode[]): readonly DocNode[] {
    let list = this.#lists.get(collection)
    if (!list) {
      list = users().filter((node) => collectionIdOf(node) === collection && !node.rec.isSoftDeleted)
      this.#lists.set(collection, list.sort(bySortPosition))
    }
    return list
  }

  /**
   * Updates the cache after a variable was changed, created or removed. `fields` are the changed fields, or null if it
   * was created or removed.
   */
  follow(node: DocNode, fields: object | null, removed: boolean) {
    if (fields && !('sortPosition' in fields || 'isSoftDeleted' in fields || 'variableSetID' in fields))
      return
    if (fields && 'variableSetID' in fields) return this.#lists.clear()
    const home = collectionIdOf(node) ?? ''
    const last = this.#lists.get(home)?.at(-1)
    if (fields || removed || !last || node.rec.isSoftDeleted || bySortPosition(last, node) >= 0)
      this.#lists.delete(home)
    else this.#lists.get(home)!.push(node)
  }
}

function collectionIdOf({ rec }: DocNode): string | null {
  const set = rec.type === 'VARIABLE' && rec.variableSetID?.guid
  return set ? `${set.sessionID}:${set.localID}` : null
}
