import type { NodeTable } from '../shared/document/index.ts'
import { type Message, splitSessionId } from '../shared/schema/index.ts'

/**
 * The highest session counter of a device among the ids of a document's nodes, 0 when there is none.
 * A copy of the document has to count on from it, else its new layers would take the ids of old ones.
 */
export function highestCounter(document: NodeTable | Message, deviceOrdinal: number): number {
  const nodes = 'nodes' in document ? document.nodes.values() : (document.nodeChanges ?? [])
  let highest = 0
  for (const { guid } of nodes) {
    if (!guid) continue
    const session = splitSessionId(guid.sessionID)
    if (session.deviceOrdinal === deviceOrdinal && session.n > highest) highest = session.n
  }
  return highest
}
