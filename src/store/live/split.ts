import { isLaid, laidAmong, rebaseBlobIndices } from '../../shared/document/index.ts'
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
 * A change as messages of at most so many bytes, which give the same when applied in turn. Null when one value alone is
 * larger. The same change is always split the same way: after a reconnection its parts are counted on.
 */
export function splitChange(bytes: Uint8Array, most: number): Uint8Array[] | null {
  if (bytes.length <= most) return [bytes]
  const message = decodeMessage(bytes)
  if (!message.nodeChanges?.length) return told(message, message.overruled ?? [], most)
  const parts: Uint8Array[] = []
  return fill(message, message.nodeChanges ?? [], most, parts) ? parts : null
}

/** A message that changes nothing, and only tells what somebody has taken back: what no frame takes is left out. */
function told(message: Message, overruled: Overruled[], most: number): Uint8Array[] {
  const part = encodeMessage({ ...message, overruled })
  if (part.length <= most || overruled.length === 0) return [part]
  if (overruled.length === 1) return told(message, [], most)
  const middle = overruled.length >> 1
  return [overruled.slice(0, middle), overruled.slice(middle)].flatMap((half) => told(message, half, most))
}

function fill(message: Message, changes: NodeChange[], most: number, out: Uint8Array[]): boolean {
  if (changes.length === 0) return true
  const part = partOf(message, changes)
  if (part.length <= most) return out.push(part) > 0
  const pieces = changes.length > 1 ? changes : piecesOf(changes[0]!)
  if (pieces.length < 2) {
    // what is said of layout only helps others to merge: of a group with very many layers that alone may be too large
    const itemChanges = message.itemChanges?.filter((each) => !isLaid(each))
    if (itemChanges?.length === message.itemChanges?.length) return false
    return fill({ ...message, itemChanges }, changes, most, out)
  }
  const middle = Math.ceil(pieces.length / 2)
  return fill(message, pieces.slice(0, middle), most, out) && fill(message, pieces.slice(middle), most, out)
}

/** What makes or places the node, then its other fields one by one. */
function piecesOf({ guid, phase, type, parentIndex, clearedFields, ...fields }: NodeChange): NodeChange[] {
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

/** A message of these changes alone, with the blobs and the notes on items that concern them. */
function partOf(message: Message, changes: NodeChange[]): Uint8Array {
  const { blobs, itemChanges } = message
  const own = new Set(changes.map(({ guid }) => guid && guidKey(guid)))
  const part: Message = { ...message, nodeChanges: changes }
  if (itemChanges)
    part.itemChanges = itemChanges.flatMap((each) => {
      if (each.guid) return own.has(guidKey(each.guid)) ? each : []
      return isLaid(each) ? laidAmong(each, own) : []
    })
  if (blobs) {
    const used = new Map<number, number>()
    const kept: Blob[] = []
    part.nodeChanges = changes.map((change) =>
      rebaseBlobIndices(MODEL, change, (index) => {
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
