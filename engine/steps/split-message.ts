import { mapBlobIndices } from '../../src/shared/document/index.ts'
import {
  type Blob,
  encodeMessage,
  type Message,
  MODEL,
  type NodeChange,
} from '../../src/shared/schema/index.ts'
import { MAX_BATCH_BYTES } from '../../src/shared/store/index.ts'

/** Size in bytes that is assumed for each encoded record. Few are larger. */
const ASSUMED_RECORD_BYTES = 1000

/**
 * Splits a message that is larger than the store accepts, into parts of at most `maxBytes` bytes. Applying them one
 * after another has the same result.
 */
export function splitMessage(message: Message, maxBytes = MAX_BATCH_BYTES): Message[] {
  const changes = message.nodeChanges ?? []
  // finding out the exact size means encoding the message, which takes too long for each small step
  if (changes.length < 2 || estimateMessageBytes(message) < maxBytes / 4) return [message]
  if (encodeMessage(message).length <= maxBytes) return [message]
  const middle = changes.length >> 1
  return [changes.slice(0, middle), changes.slice(middle)].flatMap((part) =>
    splitMessage(withNodeChanges(message, part), maxBytes),
  )
}

function estimateMessageBytes({ nodeChanges = [], blobs = [] }: Message): number {
  return blobs.reduce(
    (sum, { bytes }) => sum + (bytes?.length ?? 0),
    nodeChanges.length * ASSUMED_RECORD_BYTES,
  )
}

function withNodeChanges(message: Message, changes: readonly NodeChange[]): Message {
  const blobs: Blob[] = []
  const places = new Map<number, number>()
  const index = (old: number) => {
    let place = places.get(old)
    if (place === undefined) places.set(old, (place = blobs.push(message.blobs![old]!) - 1))
    return place
  }
  return { ...message, nodeChanges: changes.map((change) => mapBlobIndices(MODEL, change, index)), blobs }
}
