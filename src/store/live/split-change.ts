import { isComputedFieldsEntry, limitEntryToLayers, mapBlobIndices } from '../../shared/document/index.ts'
import {
  type Blob,
  decodeMessage,
  encodeMessage,
  guidKey,
  type Message,
  MODEL,
  type NodeChange,
  type Overruled,
} from '../../shared/schema/index.ts'

/**
 * Splits a change into messages of at most `maxBytes` bytes, which have the same effect when applied in order. Returns
 * null if a single value is larger. A change is always split in the same way: after a reconnection, only the number of
 * acknowledged parts is known, and the remaining parts must be sent.
 */
export function splitChange(bytes: Uint8Array, maxBytes: number): Uint8Array[] | null {
  if (bytes.length <= maxBytes) return [bytes]
  const message = decodeMessage(bytes)
  if (!message.nodeChanges?.length) return splitOverwrittenValues(message, message.overruled ?? [], maxBytes)
  const parts: Uint8Array[] = []
  return addParts(message, message.nodeChanges ?? [], maxBytes, parts) ? parts : null
}

/**
 * Splits a message that changes no layers, and only lists values that were overwritten (`overruled`). Values that are
 * too large for a message are left out.
 */
function splitOverwrittenValues(message: Message, overruled: Overruled[], maxBytes: number): Uint8Array[] {
  const part = encodeMessage({ ...message, overruled })
  if (part.length <= maxBytes || overruled.length === 0) return [part]
  if (overruled.length === 1) return splitOverwrittenValues(message, [], maxBytes)
  const middle = overruled.length >> 1
  return [overruled.slice(0, middle), overruled.slice(middle)].flatMap((half) =>
    splitOverwrittenValues(message, half, maxBytes),
  )
}

/**
 * Encodes changes as messages and adds these to `out`. The list of changes is halved until each message is small
 * enough. Returns false if a single value is too large.
 */
function addParts(message: Message, changes: NodeChange[], maxBytes: number, out: Uint8Array[]): boolean {
  if (changes.length === 0) return true
  const part = encodePart(message, changes)
  if (part.length <= maxBytes) return out.push(part) > 0
  const pieces = changes.length > 1 ? changes : splitNodeChange(changes[0]!)
  if (pieces.length < 2) {
    // Information about layout only helps other clients to merge the change. For a group with very many layers it can
    // be too large for one message, so it is left out.
    const itemChanges = message.itemChanges?.filter((each) => !isComputedFieldsEntry(each))
    if (itemChanges?.length === message.itemChanges?.length) return false
    return addParts({ ...message, itemChanges }, changes, maxBytes, out)
  }
  const middle = Math.ceil(pieces.length / 2)
  return (
    addParts(message, pieces.slice(0, middle), maxBytes, out) &&
    addParts(message, pieces.slice(middle), maxBytes, out)
  )
}

/** Splits a change to one layer: first what creates or moves the layer, then its other fields one by one. */
function splitNodeChange({
  guid,
  phase,
  type,
  parentIndex,
  clearedFields,
  ...fields
}: NodeChange): NodeChange[] {
  const head: NodeChange = {
    guid,
    ...(phase && { phase }),
    ...(type && { type }),
    ...(parentIndex && { parentIndex }),
  }
  const rest = Object.entries(fields).map(([name, value]): NodeChange => ({ guid, [name]: value }))
  if (clearedFields?.length) return [head, { guid, clearedFields }, ...rest]
  const [first, ...others] = rest
  return [{ ...head, ...first }, ...others]
}

/**
 * Encodes some changes of a message, with only those blobs (binary data) and `itemChanges` entries that concern them.
 */
function encodePart(message: Message, changes: NodeChange[]): Uint8Array {
  const { blobs, itemChanges } = message
  const own = new Set(changes.map(({ guid }) => guid && guidKey(guid)))
  const part: Message = { ...message, nodeChanges: changes }
  if (itemChanges)
    part.itemChanges = itemChanges.flatMap((each) => {
      if (each.guid) return own.has(guidKey(each.guid)) ? each : []
      return isComputedFieldsEntry(each) ? limitEntryToLayers(each, own) : []
    })
  if (blobs) {
    const used = new Map<number, number>()
    const kept: Blob[] = []
    part.nodeChanges = changes.map((change) =>
      mapBlobIndices(MODEL, change, (index) => {
        let at = used.get(index)
        if (at === undefined) {
          at = kept.push(blobs[index] ?? { bytes: new Uint8Array() }) - 1
          used.set(index, at)
        }
        return at
      }),
    )
    part.blobs = kept
  }
  return encodeMessage(part)
}
