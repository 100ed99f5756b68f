import type { DocNode } from '../doc/node.ts'

const sortPositionOf = (node: DocNode) => node.rec.sortPosition ?? ''
export const bySortPosition = (a: DocNode, b: DocNode) =>
  sortPositionOf(a) < sortPositionOf(b)
    ? -1
    : sortPositionOf(a) > sortPositionOf(b)
      ? 1
      : a.guid.sessionID - b.guid.sessionID || a.guid.localID - b.guid.localID

/**
 * Caches the sorted variables of each collection. Otherwise, an import would sort the whole collection again for each
 * variable that it creates.
 */
export class VariableOrder {
  readonly #lists = new Map<string, DocNode[]>()

  /**
   * Returns a collection's variables in order. `getReferringNodes` returns the nodes that refer to the collection, and
   * is only called if the list isn't cached.
   */
  variablesInOrder(collectionId: string, getReferringNodes: () => readonly DocNode[]): readonly DocNode[] {
    let list = this.#lists.get(collectionId)
    if (!list) {
      list = getReferringNodes().filter(
        (node) => collectionIdOf(node) === collectionId && !node.rec.isSoftDeleted,
      )
      this.#lists.set(collectionId, list.sort(bySortPosition))
    }
    return list
  }

  /**
   * Updates the cache after a variable was changed, created or removed. `changedFields` is null if the variable was
   * created or removed.
   */
  handleNodeChange(node: DocNode, changedFields: object | null, isRemoved: boolean) {
    if (
      changedFields &&
      !(
        'sortPosition' in changedFields ||
        'isSoftDeleted' in changedFields ||
        'variableSetID' in changedFields
      )
    )
      return
    if (changedFields && 'variableSetID' in changedFields) return this.#lists.clear()
    const home = collectionIdOf(node) ?? ''
    const last = this.#lists.get(home)?.at(-1)
    if (changedFields || isRemoved || !last || node.rec.isSoftDeleted || bySortPosition(last, node) >= 0)
      this.#lists.delete(home)
    else this.#lists.get(home)!.push(node)
  }
}

function collectionIdOf({ rec }: DocNode): string | null {
  const set = rec.type === 'VARIABLE' && rec.variableSetID?.guid
  return set ? `${set.sessionID}:${set.localID}` : null
}
