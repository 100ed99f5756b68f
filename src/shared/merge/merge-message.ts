/*
 * Compares the receiving file's node table with the merged document and writes the difference as
 * one NODE_CHANGES message. Only the nodes listed in `changedNodes` are looked at: those gone from
 * the merge become removals, and the rest become field updates or full creations. Two depth
 * lookups, one per document, put the changes in order. Blob indices are rewritten through one
 * shared collector while changes are pushed, and its blobs go out with the message.
 */
import {
  canChangeTypeInPlace,
  defaultFieldValue,
  isEquivalentToAbsent,
  mapBlobIndices,
  type NodeTable,
  toCreation,
  valuesEqual,
  withoutDerived,
} from '../document/index.ts'
import {
  compareGuids,
  comparePositionKeys,
  DERIVED,
  type GuidText,
  type Message,
  MODEL,
  type NodeChange,
  parseGuid,
  type SchemaModel,
  UNCLEARABLE,
} from '../schema/index.ts'
import { readField } from './differences.ts'
import { IDENTITY_FIELDS, MISSING_VALUE } from './keyed-fields.ts'
import { BlobCollector, type MergedDocument, parentKeyOf } from './merged-document.ts'

/**
 * Returns the message that turns the receiving file's current document into the merged one. Its changes are sorted so
 * that they can be applied one after another: parents are created before and removed after their children.
 */
export function createMergeMessage(
  target: NodeTable,
  merged: MergedDocument,
  model: SchemaModel = MODEL,
): Message {
  // Later sorts are stable, so this guid order settles their ties and keeps the output independent
  // of the map's insertion order.
  const touched = [...merged.changedNodes.keys()]
    .map((key) => ({ key, guid: parseGuid(key) }))
    .sort((a, b) => compareGuids(a.guid, b.guid))
    .map(({ key }) => key)
  const nodeChanges: NodeChange[] = []

  // Removed nodes no longer exist in the merged document, so their depth has to come from the
  // target's tree.
  const depthBefore = createDepthLookup((key) => target.nodes.get(key))
  const removed = touched.filter((key) => target.nodes.has(key) && !merged.has(key))
  removed.sort((a, b) => depthBefore(b) - depthBefore(a))
  for (const key of removed) nodeChanges.push({ guid: target.get(key)!.guid, phase: 'REMOVED' })

  const depth = createDepthLookup((key) => merged.get(key))
  const position = (key: GuidText) => merged.get(key)?.parentIndex?.position ?? ''
  const live = touched.filter((key) => merged.has(key))
  live.sort((a, b) => depth(a) - depth(b) || comparePositionKeys(position(a), position(b)))
  const list = new BlobCollector((index) => merged.blob(index))
  const push = (change: NodeChange) => nodeChanges.push(mapBlobIndices(model, change, list.index))
  for (const key of live) {
    const record = withoutDerived(merged.get(key)!)
    const old = target.nodes.get(key)
    if (old && canChangeTypeInPlace(old.type, record.type)) {
      const change = createNodeUpdate(old, record, target, merged, model)
      if (change) push(change)
      continue
    }
    // A type that can't change in place needs the old node removed first, then created again under
    // the same key with all its fields.
    if (old) nodeChanges.push({ guid: old.guid, phase: 'REMOVED' })
    push(toCreation(record))
  }
  return { type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges, blobs: list.blobs }
}

function createNodeUpdate(
  oldNode: NodeChange,
  mergedNode: NodeChange,
  target: NodeTable,
  merged: MergedDocument,
  model: SchemaModel,
): NodeChange | undefined {
  const written: Record<string, unknown> = {}
  const cleared: number[] = []
  const { byName } = model.definition('NodeChange')
  // Names from both records are needed: a field present only in the old node is one that the merge
  // dropped.
  for (const name of new Set([...Object.keys(mergedNode), ...Object.keys(oldNode)])) {
    const field = byName.get(name)
    if (!field?.type || IDENTITY_FIELDS.has(name) || DERIVED.has(name)) continue
    const [before, after] = [readField(oldNode, name), readField(mergedNode, name)]
    if (after === MISSING_VALUE) {
      if (before === MISSING_VALUE || UNCLEARABLE.has(name) || isEquivalentToAbsent(name, before, model))
        continue
      // A dropped field is reset to its default if it has one; otherwise its field number is
      // listed in `clearedFields`.
      const usual = defaultFieldValue(name)
      if (usual === undefined) cleared.push(field.value)
      else written[name] = structuredClone(usual)
    } else if (before === MISSING_VALUE) {
      if (!isEquivalentToAbsent(name, after, model)) written[name] = after
    } else if (before !== after) {
      // Each document resolves blob indices itself, so equal numbers may mean different data, and
      // each side needs its own lookup.
      const [blobBefore, blobAfter] = [(i: number) => target.blob(i), (i: number) => merged.blob(i)]
      if (!valuesEqual(model, field.type, field.isArray, before, after, blobBefore, blobAfter))
        written[name] = after
    }
  }
  // The comparator makes the order numeric; a default sort would put 10 before 9.
  if (cleared.length > 0) written.clearedFields = cleared.sort((a, b) => a - b)
  return Object.keys(written).length > 0 ? { guid: mergedNode.guid, ...written } : undefined
}

/**
 * Returns a function that counts a node's ancestors. The results are cached. If damaged ancestors form a loop, the
 * function still ends.
 */
function createDepthLookup(getNode: (key: GuidText) => NodeChange | undefined): (key: GuidText) => number {
  const known = new Map<GuidText, number>()
  return (key) => {
    const way: GuidText[] = []
    const seen = new Set<GuidText>()
    let at: GuidText | undefined = key
    while (at !== undefined && !known.has(at) && !seen.has(at) && getNode(at)) {
      way.push(at)
      seen.add(at)
      at = parentKeyOf(getNode(at))
    }
    // Starting from -1 gives the topmost node depth 0. For c inside b inside a, `way` is [c, b,
    // a], and walking it backwards stores a = 0, b = 1, c = 2.
    let depth = at === undefined ? -1 : (known.get(at) ?? -1)
    for (const each of way.reverse()) known.set(each, ++depth)
    return known.get(key) ?? 0
  }
}
