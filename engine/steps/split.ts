import { rebaseBlobIndices } from '../../src/shared/document/index.ts'
import {
  type Blob,
  encodeMessage,
  type Message,
  MODEL,
  type NodeChange,
} from '../../src/shared/schema/index.ts'
import { MAX_BATCH_BYTES } from '../../src/shared/store/index.ts'

/** Size in bytes that is assumed for each encoded record. Few are larger. */
const RECORD_BYTES = 1000

/**
 * Splits a message that is larger than the store accepts, into parts of at most `most` bytes. Applying them one after
 * another has the same result.
 */
export function splitMessage(message: Message, most = MAX_BATCH_BYTES): Message[] {
  const changes = message.nodeChanges ?? []
  // finding out the exact size means encoding the message, which takes too long for each small step
  if (changes.length < 2 || roughSize(message) < most / 4) return [message]
  if (encodeMessage(message).length <= most) return [message]
  const middle = changes.length >> 1
  return [changes.slice(0, middle), changes.slice(middle)].flatMap((part) =>
    splitMessage(withChanges(message, part), most),
  )
}

function roughSize({ nodeChanges = [], blobs = [] }: Message): number {
  return blobs.reduce((sum, { bytes }) => sum + (bytes?.length ?? 0), nodeChanges.length * RECORD_BYTES)
}

function withChanges(message: Message, changes: readonly NodeChange[]): Message {
  const blobs: Blob[] = []
  const places = new Map<number, number>()
  const index = (old: number) => {
    let place = places.get(old)
    if (place === undefined) places.set(old, (place = blobs.push(message.blobs![old]!) - 1))
    return place
  }
  return { ...message, nodeChanges: changes.map((change) => rebaseBlobIndices(MODEL, change, index)), blobs }
}
