import { ORDINALS } from '../shared/cloud/limits.ts'
import type { NodeTable } from '../shared/document/index.ts'
import { type Message, RESERVED_SESSION_LIMIT, sessionIdFor, splitSessionId } from '../shared/schema/index.ts'
import type { SessionBlock } from './files/state.ts'

/** Drawn counters begin here: the service and this computer's own count stay below. */
const FIRST_DRAWN = RESERVED_SESSION_LIMIT / 2
const DRAWN = 200

/**
 * The highest session counter of a device among the ids of a document's nodes, 0 when there is none `below` the limit.
 * A copy of the document has to count on from it, else its new layers would take the ids of old ones.
 */
export function highestCounter(
  document: NodeTable | Message,
  deviceOrdinal: number,
  below = FIRST_DRAWN,
): number {
  const nodes = 'nodes' in document ? document.nodes.values() : (document.nodeChanges ?? [])
  let highest = 0
  for (const { guid } of nodes) {
    if (!guid) continue
    const session = splitSessionId(guid.sessionID)
    if (session.deviceOrdinal === deviceOrdinal && session.n > highest && session.n < below)
      highest = session.n
  }
  return highest
}

/**
 * Continues a block of session numbers behind those that made layers of a document. After an older image of the disk was
 * restored, the room brings layers from numbers that the block still calls unused. Returns whether any were.
 */
export function skipUsed(block: SessionBlock | undefined, document: NodeTable | Message): boolean {
  if (!block) return false
  const next = 1 + highestCounter(document, block.ordinal, block.end)
  if (next <= block.next) return false
  block.next = next
  return true
}

/**
 * Draws session numbers that nobody else has, as good as certainly: no device gets such an ordinal. They are few, so that
 * the service is soon asked for others.
 */
export function drawNumbers(): SessionBlock {
  const [a, b] = crypto.getRandomValues(new Uint32Array(2))
  const ordinal = ORDINALS.lastDevice + 1 + (a! % (ORDINALS.lastInFamily - ORDINALS.lastDevice))
  const next = FIRST_DRAWN + (b! % (RESERVED_SESSION_LIMIT - FIRST_DRAWN - DRAWN))
  return { ordinal, next, end: next + DRAWN }
}

export function drawSession(): number {
  const { ordinal, next } = drawNumbers()
  return sessionIdFor(ordinal, next)
}

/** Whether a session's number was drawn: no file counts those. */
export const isDrawn = (sessionID: number): boolean => splitSessionId(sessionID).n >= FIRST_DRAWN
