import { firstDifference, isDifferent, NodeTable } from '../../../shared/document/index.ts'
import type { CloudLinks } from '../links.ts'
import { refusalCode } from '../refusals.ts'
import { applyFrames } from './room-frames.ts'
import type { RoomSnapshot } from './room-snapshot.ts'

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
    let different = firstDifference(document, table)
    let found = different === null ? snapshot.seq : null
    await applyFrames(links, key, table, snapshot.seq, to, (seq) => {
      // as long as that layer differs nobody has to look at the others
      if (different === null || !isDifferent(document, table, different))
        different = firstDifference(document, table)
      if (different === null) found = seq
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
