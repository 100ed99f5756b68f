import { ORDINALS } from '../shared/cloud/limits.ts'
import type { NodeTable } from '../shared/document/index.ts'
import {
  composeSessionId,
  type Message,
  RESERVED_SESSION_LIMIT,
  splitSessionId,
} from '../shared/schema/index.ts'
import type { SessionBlock } from './files/file-state.ts'

/** Randomly chosen session numbers start here. Numbers that a device counts up or gets from the service are lower. */
const FIRST_RANDOM = RESERVED_SESSION_LIMIT / 2
const RANDOM_BLOCK_SIZE = 200

/**
 * Returns the highest session number below `exclusiveLimit` that a device has used for a document's nodes, or 0.
 * Sessions in a copy of the document must continue after this number. Otherwise, new layers would get the ids of
 * existing ones.
 */
export function highestSessionNumber(
  document: NodeTable | Message,
  deviceOrdinal: number,
  exclusiveLimit = FIRST_RANDOM,
): number {
  const nodes = 'nodes' in document ? document.nodes.values() : (document.nodeChanges ?? [])
  let highest = 0
  for (const { guid } of nodes) {
    if (!guid) continue
    const session = splitSessionId(guid.sessionID)
    if (session.deviceOrdinal === deviceOrdinal && session.n > highest && session.n < exclusiveLimit)
      highest = session.n
  }
  return highest
}

/**
 * Moves the start of a block of session numbers past the numbers that a document's nodes already use. After an older
 * disk image was restored, the service sends layers with numbers that the block still counts as unused. Returns whether
 * the block changed.
 */
export function skipUsedSessions(block: SessionBlock | undefined, document: NodeTable | Message): boolean {
  if (!block) return false
  const next = 1 + highestSessionNumber(document, block.ordinal, block.end)
  if (next <= block.next) return false
  block.next = next
  return true
}

/**
 * Returns a small block of random session numbers. Their device number belongs to no device, so they are very unlikely
 * to collide with other sessions. The block is small, so that a proper one is soon requested from the service.
 */
export function createRandomSessionBlock(): SessionBlock {
  const [a, b] = crypto.getRandomValues(new Uint32Array(2))
  const ordinal = ORDINALS.lastDevice + 1 + (a! % (ORDINALS.lastInFamily - ORDINALS.lastDevice))
  const next = FIRST_RANDOM + (b! % (RESERVED_SESSION_LIMIT - FIRST_RANDOM - RANDOM_BLOCK_SIZE))
  return { ordinal, next, end: next + RANDOM_BLOCK_SIZE }
}

export function randomSessionId(): number {
  const { ordinal, next } = createRandomSessionBlock()
  return composeSessionId(ordinal, next)
}

/** Whether a session's number was chosen at random. Such numbers don't advance the file's own counter. */
export const isRandomSession = (sessionID: number): boolean => splitSessionId(sessionID).n >= FIRST_RANDOM
