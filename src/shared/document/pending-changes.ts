import {
  decodeMessage,
  encodeMessage,
  type GuidText,
  guidKey,
  type ItemChange,
  type Message,
  MODEL,
  type NodeChange,
  nodeFieldName,
} from '../schema/index.ts'
import { hasChangedParts, itemChangesByNode } from './merge-items.ts'
import { NodeTable, toCreation } from './node-table.ts'
import { mapBlobIndices } from './schema-values.ts'

/**
 * The fields that changes set or clear, by layer. "*" means that the layer itself was created or removed, and
 * "field#key" means a single item of a field.
 */
export type ChangedFieldsByLayer = Map<GuidText, Set<string>>

const META: ReadonlySet<string> = new Set(['guid', 'phase', 'clearedFields'])

/** Collects the fields that a message changes, and adds them to `into`. */
export function collectChangedFields(
  message: Message,
  into: ChangedFieldsByLayer = new Map(),
): ChangedFieldsByLayer {
  const itemChanges = itemChangesByNode(message)
  for (const change of message.nodeChanges ?? []) {
    if (!change.guid) continue
    const key = guidKey(change.guid)
    let fields = into.get(key)
    if (!fields) into.set(key, (fields = new Set()))
    if (change.phase) fields.add('*')
    for (const name of changedFieldNames(change)) {
      const items = itemChanges.get(key)?.find(({ field }) => field === name)
      if (!items || items.others) fields.add(name)
      else for (const item of items.keys ?? []) fields.add(`${name}#${item}`)
    }
  }
  return into
}

/** Returns the names of the fields that a change sets or clears. */
export const changedFieldNames = (change: NodeChange): string[] => [
  ...Object.keys(change).filter((name) => !META.has(name)),
  ...(change.clearedFields ?? []).flatMap((id) => nodeFieldName(id) ?? []),
]

/**
 * Removes from another client's change what this client's unacknowledged changes also set. The service will apply the
 * local changes later, so their values win. Returns the same bytes if nothing was removed, and undefined if nothing
 * remains.
 */
export function removePendingFields(
  encodedMessage: Uint8Array,
  pendingFields: ChangedFieldsByLayer,
): Uint8Array | undefined {
  if (pendingFields.size === 0) return encodedMessage
  const message = decodeMessage(encodedMessage)
  let cut = false
  const nodeChanges: NodeChange[] = []
  const byNode = itemChangesByNode(message)
  for (const change of message.nodeChanges ?? []) {
    const key = change.guid ? guidKey(change.guid) : ''
    const fields = pendingFields.get(key)
    const kept = !fields ? change : removeFields(change, fields)
    if (kept !== change) cut = true
    if (kept) nodeChanges.push(kept)
    const narrowed = kept && fields && removePendingItems(kept, byNode.get(key) ?? [], fields)
    if (!narrowed) continue
    byNode.set(key, narrowed)
    cut = true
  }
  if (!cut) return encodedMessage
  const itemChanges = byNode.size > 0 ? [...byNode.values()].flat() : undefined
  return nodeChanges.length > 0 ? encodeMessage({ ...message, nodeChanges, itemChanges }) : undefined
}

/**
 * Applies local changes again to layers that another client's change has just created again. Such a change replaces the
 * whole layer on this client, but the service will apply the unacknowledged local changes (`getPendingMessages`) to the
 * new layer.
 */
export function reapplyPendingToRecreatedLayers(
  encodedMessage: Uint8Array,
  pendingFields: ChangedFieldsByLayer,
  getPendingMessages: () => Iterable<Uint8Array>,
): Uint8Array {
  const message = decodeMessage(encodedMessage)
  const remade = message.nodeChanges?.filter(
    ({ phase, guid }) => phase === 'CREATED' && guid && pendingFields.has(guidKey(guid)),
  )
  if (!remade?.length) return encodedMessage
  const table = NodeTable.fromMessage({ nodeChanges: remade, blobs: message.blobs })
  for (const own of getPendingMessages()) table.apply(decodeMessage(own))
  const blobs = [...(message.blobs ?? [])]
  const appended = (index: number) => blobs.push({ bytes: table.blob(index)! }) - 1
  const changed = new Set(remade)
  const nodeChanges = message.nodeChanges!.map((change) => {
    const record = changed.has(change) && table.get(change.guid!)
    return record ? mapBlobIndices(MODEL, toCreation(record), appended) : change
  })
  return encodeMessage({ ...message, nodeChanges, blobs })
}

/**
 * Removes from a change the items that unacknowledged local changes also set. Returns the remaining items, or null if
 * nothing had to be removed.
 */
function removePendingItems(
  change: NodeChange,
  itemChanges: readonly ItemChange[],
  pendingFields: ReadonlySet<string>,
): ItemChange[] | null {
  let narrowed: ItemChange[] | null = null
  for (const field of changedFieldNames(change)) {
    const waiting = [...pendingFields].flatMap((name) =>
      name.startsWith(`${field}#`) ? [name.slice(field.length + 1)] : [],
    )
    if (waiting.length === 0) continue
    // a change that doesn't list its items changes all of them
    const whole: ItemChange = { others: true }
    const { keys = [], others, texts } = itemChanges.find((each) => each.field === field) ?? whole
    const left = others
      ? [...keys, ...waiting]
      : keys.filter((key) => !waiting.includes(key) && !hasChangedParts(key, keys))
    const rest: ItemChange[] = (narrowed ?? itemChanges).filter((each) => each.field !== field)
    const apart = texts?.filter(({ key = '' }) => !waiting.includes(key))
    narrowed = [...rest, { guid: change.guid, field, keys: left, others, ...(apart && { texts: apart }) }]
  }
  return narrowed
}

function removeFields(change: NodeChange, fields: ReadonlySet<string>): NodeChange | undefined {
  // the unacknowledged change creates or removes the whole layer, so nothing of the other change remains
  if (fields.has('*')) return undefined
  if (change.phase === 'REMOVED') return change
  const kept: Record<string, unknown> = { guid: change.guid }
  if (change.phase) kept.phase = change.phase
  let [count, cut] = [0, false]
  for (const [name, value] of Object.entries(change)) {
    if (META.has(name)) continue
    if (fields.has(name)) cut = true
    else {
      kept[name] = value
      count++
    }
  }
  const cleared = change.clearedFields?.filter((id) => {
    const name = nodeFieldName(id)
    return name === undefined || !fields.has(name)
  })
  if (cleared?.length) {
    kept.clearedFields = cleared
    count++
  }
  if (!cut && cleared?.length === change.clearedFields?.length) return change
  return count > 0 || change.phase === 'CREATED' ? (kept as NodeChange) : undefined
}
