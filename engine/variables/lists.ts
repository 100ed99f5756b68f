import { INTERNAL_CANVAS_GUID, keysBetween, type NodeChange } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import { E_READONLY } from '../engine.ts'
import { type EngineInstance, Failed } from '../instance.ts'
import { byPlace } from './in-order.ts'
import { type Collection, type Shelf, shelfOf } from './shelf.ts'

export { byPlace }

export const isLive = ({ rec }: DocNode) => !rec.isSoftDeleted

/**
 * Returns the hidden page that contains variables, styles and copies of library assets, or null if the document doesn't
 * have it yet.
 */
export function internalCanvas(doc: Doc): DocNode | null {
  return (
    doc.internal ?? (doc.root?.nodes.find(({ rec }) => rec.type === 'CANVAS' && rec.internalOnly) || null)
  )
}

export function ensureInternal(it: EngineInstance): DocNode {
  return (
    internalCanvas(it.doc) ??
    it.steps.write!.create(it.doc.root!, {
      guid: INTERNAL_CANVAS_GUID,
      type: 'CANVAS',
      name: 'Internal Only Canvas',
      internalOnly: true,
      visible: false,
    })
  )
}

const sortPositionOf = (node: DocNode) => node.rec.sortPosition ?? ''

/** Returns the document's collections in order. Includes those from libraries if `includesLibraryCopies` is set. */
export function collectionsOf(doc: Doc, includesLibraryCopies = false): DocNode[] {
  return (internalCanvas(doc)?.nodes ?? [])
    .filter(
      (node) =>
        node.rec.type === 'VARIABLE_SET' &&
        isLive(node) &&
        (includesLibraryCopies || !node.rec.sourceLibraryKey),
    )
    .sort(byPlace)
}

/** Returns a collection's variables in order. Includes deleted ones that are still in use if `includesDeleted` is set. */
export function variablesOf(shelf: Shelf, collection: string, includesDeleted = false): readonly DocNode[] {
  if (!includesDeleted) return shelf.order.of(collection, () => shelf.users(collection))
  return shelf
    .users(collection)
    .filter(({ rec }) => {
      const set = rec.type === 'VARIABLE' && rec.variableSetID?.guid
      return set && `${set.sessionID}:${set.localID}` === collection
    })
    .sort(byPlace)
}

/**
 * Returns sort positions for `count` new items before the item at `index`. If its neighbours have equal positions, all
 * items get new ones first.
 */
export function roomAt(it: EngineInstance, sorted: readonly DocNode[], index: number, count = 1): string[] {
  const at = Math.max(0, Math.min(Math.floor(index), sorted.length))
  const low = at ? sortPositionOf(sorted[at - 1]!) : ''
  const high = at < sorted.length ? sortPositionOf(sorted[at]!) : null
  if (high === null || low < high) return keysBetween(low, high, count)
  const fresh = keysBetween('', null, sorted.length + count)
  const taken = fresh.splice(at, count)
  for (const [i, node] of sorted.entries()) it.steps.write!.set(node, { sortPosition: fresh[i]! })
  return taken
}

/**
 * Returns a node that commands may change. Refuses nodes that came from a library, which only library updates change.
 */
export function needOwn(
  it: EngineInstance,
  id: unknown,
  type: NonNullable<NodeChange['type']> | null,
  what: string,
): DocNode {
  const node = typeof id === 'string' ? it.doc.node(id) : null
  if (!node || (type && node.rec.type !== type)) it.refuse({ code: 'not-found', name: what })
  if (node.rec.sourceLibraryKey) throw new Failed(E_READONLY)
  return node
}

export function needCollection(it: EngineInstance, id: unknown): { node: DocNode; collection: Collection } {
  const node = needOwn(it, id, 'VARIABLE_SET', 'The collection')
  return { node, collection: shelfOf(it.doc).collection(node.key)! }
}

/**
 * Sets the undo label of a command whose label depends on what it did. If the command is part of a larger undo step,
 * that step keeps its label.
 */
export function named(it: EngineInstance, label: string) {
  if (it.steps.open === 'call') it.steps.write!.label = label
}

export const texts = (value: unknown): string[] =>
  (Array.isArray(value) ? value : [value]).filter((each): each is string => typeof each === 'string')
