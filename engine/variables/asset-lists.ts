import { INTERNAL_CANVAS_GUID, keysBetween, type NodeChange } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import { E_READONLY } from '../engine.ts'
import { type EngineInstance, FailedWithStatus } from '../instance.ts'
import { type AssetRegistry, assetRegistryOf, type Collection } from './asset-registry.ts'
import { bySortPosition } from './variable-order.ts'

export { bySortPosition }

export const isNotDeleted = ({ rec }: DocNode) => !rec.isSoftDeleted

/**
 * Returns the hidden page that contains variables, styles and copies of library assets, or null if the document doesn't
 * have it yet.
 */
export function internalPageOf(doc: Doc): DocNode | null {
  return (
    doc.internalPage ?? (doc.root?.nodes.find(({ rec }) => rec.type === 'CANVAS' && rec.internalOnly) || null)
  )
}

export function ensureInternalPage(engine: EngineInstance): DocNode {
  return (
    internalPageOf(engine.doc) ??
    engine.steps.write!.create(engine.doc.root!, {
      guid: INTERNAL_CANVAS_GUID,
      type: 'CANVAS',
      name: 'Internal Only Canvas',
      internalOnly: true,
      visible: false,
    })
  )
}

const sortPositionOf = (node: DocNode) => node.rec.sortPosition ?? ''

/**
 * Returns the document's variable collections in order. With `includesLibraryCopies`, also returns those copied from
 * libraries.
 */
export function collectionsOf(doc: Doc, includesLibraryCopies = false): DocNode[] {
  return (internalPageOf(doc)?.nodes ?? [])
    .filter(
      (node) =>
        node.rec.type === 'VARIABLE_SET' &&
        isNotDeleted(node) &&
        (includesLibraryCopies || !node.rec.sourceLibraryKey),
    )
    .sort(bySortPosition)
}

/**
 * Returns a collection's variables in order. With `includesDeleted`, also returns deleted variables that are still in
 * use.
 */
export function variablesOf(
  registry: AssetRegistry,
  collectionId: string,
  includesDeleted = false,
): readonly DocNode[] {
  if (!includesDeleted)
    return registry.order.variablesInOrder(collectionId, () => registry.nodesUsing(collectionId))
  return registry
    .nodesUsing(collectionId)
    .filter(({ rec }) => {
      const set = rec.type === 'VARIABLE' && rec.variableSetID?.guid
      return set && `${set.sessionID}:${set.localID}` === collectionId
    })
    .sort(bySortPosition)
}

/**
 * Returns sort positions for `count` new items that are inserted before the item at `index`. If the items on both sides
 * have the same position, all existing items get new positions first.
 */
export function allocateSortPositions(
  engine: EngineInstance,
  sorted: readonly DocNode[],
  index: number,
  count = 1,
): string[] {
  const at = Math.max(0, Math.min(Math.floor(index), sorted.length))
  const low = at ? sortPositionOf(sorted[at - 1]!) : ''
  const high = at < sorted.length ? sortPositionOf(sorted[at]!) : null
  if (high === null || low < high) return keysBetween(low, high, count)
  const fresh = keysBetween('', null, sorted.length + count)
  const taken = fresh.splice(at, count)
  for (const [i, node] of sorted.entries()) engine.steps.write!.set(node, { sortPosition: fresh[i]! })
  return taken
}

/**
 * Returns the node with this ID if commands may change it. Refuses copies of library assets, because only a library
 * update may change these.
 */
export function requireEditable(
  engine: EngineInstance,
  id: unknown,
  type: NonNullable<NodeChange['type']> | null,
  nameInError: string,
): DocNode {
  const node = typeof id === 'string' ? engine.doc.node(id) : null
  if (!node || (type && node.rec.type !== type)) engine.refuse({ code: 'not-found', name: nameInError })
  if (node.rec.sourceLibraryKey) throw new FailedWithStatus(E_READONLY)
  return node
}

export function requireEditableCollection(
  engine: EngineInstance,
  id: unknown,
): { node: DocNode; collection: Collection } {
  const node = requireEditable(engine, id, 'VARIABLE_SET', 'The collection')
  return { node, collection: assetRegistryOf(engine.doc).collection(node.key)! }
}

/**
 * Sets the undo label of a command whose label depends on what it did. If the command is part of a larger undo step,
 * that step keeps its label.
 */
export function setUndoLabel(it: EngineInstance, label: string) {
  if (it.steps.open === 'call') it.steps.write!.label = label
}

export const stringsIn = (value: unknown): string[] =>
  (Array.isArray(value) ? value : [value]).filter((each): each is string => typeof each === 'string')
