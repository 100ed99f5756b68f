import {
  decodeMessage,
  encodeMessage,
  type GuidText,
  guidKey,
  type Message,
  type NodeChange,
} from '../schema/index.ts'
import { nodeFieldName } from './values.ts'

/** By node, the fields that changes set or clear; "*" stands for the node itself, created or removed. */
export type Touched = Map<GuidText, Set<string>>

const META: ReadonlySet<string> = new Set(['guid', 'phase', 'clearedFields'])

/** What a message touches, added to `into` when given. */
export function touchedBy(message: Message, into: Touched = new Map()): Touched {
  for (const change of message.nodeChanges ?? []) {
    if (!change.guid) continue
    const key = guidKey(change.guid)
    let fields = into.get(key)
    if (!fields) into.set(key, (fields = new Set()))
    if (change.phase) fields.add('*')
    for (const name of Object.keys(change)) if (!META.has(name)) fields.add(name)
    for (const id of change.clearedFields ?? []) {
      const name = nodeFieldName(id)
      if (name !== undefined) fields.add(name)
    }
  }
  return into
}

/**
 * Another session's change without the fields that this copy's waiting changes set: those will be ordered
 * after it. The same bytes when nothing was taken out, nothing at all when nothing is left.
 */
export function withoutPending(bytes: Uint8Array, touched: Touched): Uint8Array | undefined {
  if (touched.size === 0) return bytes
  const message = decodeMessage(bytes)
  let cut = false
  const nodeChanges: NodeChange[] = []
  for (const change of message.nodeChanges ?? []) {
    const fields = change.guid && touched.get(guidKey(change.guid))
    const kept = !fields ? change : withoutFields(change, fields)
    if (kept !== change) cut = true
    if (kept) nodeChanges.push(kept)
  }
  if (!cut) return bytes
  return nodeChanges.length > 0 ? encodeMessage({ ...message, nodeChanges }) : undefined
}

function withoutFields(change: NodeChange, fields: ReadonlySet<string>): NodeChange | undefined {
  // the waiting change makes it anew, or removes it too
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
