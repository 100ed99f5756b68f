import { INTERNAL_CANVAS_GUID, keysBetween, type NodeChange } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import { E_READONLY } from '../engine.ts'
import { type EngineInstance, Failed } from '../instance.ts'
import { byPlace } from './in-order.ts'
import { type Collection, type Shelf, shelfOf } from './shelf.ts'

export { byPlace }

/** What commands on variables and styles share: finding them, their order, and room for new ones. */

export const isLive = ({ rec }: DocNode) => !rec.isSoftDeleted

/** Where variables, styles and library copies live. Documents from elsewhere may lack it. */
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

const place = (node: DocNode) => node.rec.sortPosition ?? ''

/** The document's own collections in order. */
export function collectionsOf(doc: Doc, copies = false): DocNode[] {
  return (internalCanvas(doc)?.nodes ?? [])
    .filter(
      (node) => node.rec.type === 'VARIABLE_SET' && isLive(node) && (copies || !node.rec.sourceLibraryKey),
    )
    .sort(byPlace)
}

/** A collection's variables in order. */
export function variablesOf(shelf: Shelf, collection: string, deleted = false): readonly DocNode[] {
  if (!deleted) return shelf.order.of(collection, () => shelf.users(collection))
  return shelf
    .users(collection)
    .filter(({ rec }) => {
      const set = rec.type === 'VARIABLE' && rec.variableSetID?.guid
      return set && `${set.sessionID}:${set.localID}` === collection
    })
    .sort(byPlace)
}

/** Order keys for `count` things before the `index`th of a sorted list; equal neighbours get fresh ones first. */
export function roomAt(it: EngineInstance, sorted: readonly DocNode[], index: number, count = 1): string[] {
  const at = Math.max(0, Math.min(Math.floor(index), sorted.length))
  const low = at ? place(sorted[at - 1]!) : ''
  const high = at < sorted.length ? place(sorted[at]!) : null
  if (high === null || low < high) return keysBetween(low, high, count)
  const fresh = keysBetween('', null, sorted.length + count)
  const taken = fresh.splice(at, count)
  for (const [i, node] of sorted.entries()) it.steps.write!.set(node, { sortPosition: fresh[i]! })
  return taken
}

/** A node that may be written; a library's copies are changed by updates alone. */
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

/** Names the step of a command whose name depends on what it did; a step that others opened keeps its own. */
export function named(it: EngineInstance, label: string) {
  if (it.steps.open === 'call') it.steps.write!.label = label
}

export const texts = (value: unknown): string[] =>
  (Array.isArray(value) ? value : [value]).filter((each): each is string => typeof each === 'string')
