import type { NodeTable } from '../document/index.ts'
import { DOCUMENT_GUID, type GuidText, guidKey } from '../schema/index.ts'
import { type MergedDocument, parentKeyOf } from './merged-document.ts'

const DOCUMENT_KEY = guidKey(DOCUMENT_GUID)
const MAX_REPORTED_NODES = 5

/** Thrown if the merged document would be invalid. Nothing has been written then. */
export class MergeInvalidError extends Error {
  override readonly name = 'MergeInvalidError'
  readonly guids: GuidText[]

  constructor(found: Iterable<GuidText>) {
    const guids = [...found]
    super(
      `The merged file would break the document's rules at ${guids.slice(0, MAX_REPORTED_NODES).join(', ')}`,
    )
    this.guids = guids.sort()
  }
}

/**
 * Checks whether a node's chain of parents leads into a loop. Returns the layers on the loop, or null if there is none.
 */
export function findParentCycle(merged: MergedDocument, startKey: GuidText): GuidText[] | null {
  const way = new Map<GuidText, number>()
  for (let key: GuidText | undefined = startKey; key !== undefined; key = parentKeyOf(merged.get(key))) {
    const first = way.get(key)
    if (first !== undefined) return [...way.keys()].slice(first)
    way.set(key, way.size)
  }
  return null
}

/** Throws a `MergeInvalidError` if a node's parent is missing, a page is inside a layer, or a layer contains itself. */
export function validateMergedDocument(merged: MergedDocument, target: NodeTable) {
  const invalid = new Set<GuidText>()
  for (const [key, record] of merged.changedNodes) {
    if (record === null) {
      if (target.nodes.has(key)) for (const child of merged.childrenOf(key)) invalid.add(child)
      continue
    }
    if (key === DOCUMENT_KEY) continue
    const parent = parentKeyOf(record)
    const above = parent === undefined ? undefined : merged.get(parent)
    if (!above || (record.type === 'CANVAS' && above.type !== 'DOCUMENT') || findParentCycle(merged, key))
      invalid.add(key)
  }
  if (invalid.size > 0) throw new MergeInvalidError(invalid)
}
