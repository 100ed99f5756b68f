import { firstDifference, isDifferent, NodeTable } from '../../../shared/document/index.ts'
import type { GuidText } from '../../../shared/schema/index.ts'
import type { CloudLinks } from '../links.ts'
import { refusalCode } from '../refusals.ts'
import { applyFrames } from './room-frames.ts'
import type { RoomSnapshot } from './room-snapshot.ts'

/** Says after each change of a document whether it is like another one. */
function likeness(document: NodeTable, changing: NodeTable): () => boolean {
  let different: GuidText | null = null
  return () => {
    // as long as that layer differs nobody has to look at the others
    if (different === null || !isDifferent(document, changing, different))
      different = firstDifference(document, changing)
    return different === null
  }
}

/**
 * The last frame after which a room's document was like another one, as far back as the room keeps what was done in it;
 * null where it never was. `readBefore` reads the room's document that is older than a frame.
 */
export async function lastFrameWith(
  document: NodeTable,
  links: CloudLinks,
  key: string,
  newest: RoomSnapshot,
  readBefore: (seq: number) => Promise<RoomSnapshot>,
): Promise<number | null> {
  let to: number | undefined
  for (let snapshot = newest; ; ) {
    const table = NodeTable.fromMessage(snapshot.document)
    const isLike = likeness(document, table)
    let found = isLike() ? snapshot.seq : null
    await applyFrames(links, key, table, snapshot.seq, to, (seq) => {
      if (isLike()) found = seq
    })
    if (found !== null || snapshot.seq === 0) return found
    to = snapshot.seq
    try {
      snapshot = await readBefore(to)
    } catch (error) {
      if (refusalCode(error) === 'no_snapshot') return null
      throw error
    }
  }
}
