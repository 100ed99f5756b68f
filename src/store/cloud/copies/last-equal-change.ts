import { findDifferingLayer, isLayerDifferent, NodeTable } from '../../../shared/document/index.ts'
import type { GuidText } from '../../../shared/schema/index.ts'
import type { CloudLinks } from '../links.ts'
import { refusalCode } from '../refusals.ts'
import { downloadAndApplyChanges } from './room-changes.ts'
import type { RoomSnapshot } from './room-snapshot.ts'

/**
 * Returns a function that checks whether a document is currently equal to `changingDocument`, to which changes are
 * applied between the calls.
 */
function createEqualityCheck(document: NodeTable, changingDocument: NodeTable): () => boolean {
  let different: GuidText | null = null
  return () => {
    // as long as the layer that differed last still differs, no other layer needs to be compared
    if (different === null || !isLayerDifferent(document, changingDocument, different))
      different = findDifferingLayer(document, changingDocument)
    return different === null
  }
}

/**
 * Returns the number of the last change at the service after which a shared file was equal to `document`. Returns null
 * if there is none among the changes that the service still has. `downloadSnapshotBefore` downloads the last snapshot
 * before a change.
 */
export async function findLastEqualChange(
  document: NodeTable,
  links: CloudLinks,
  roomKey: string,
  newestSnapshot: RoomSnapshot,
  downloadSnapshotBefore: (seq: number) => Promise<RoomSnapshot>,
): Promise<number | null> {
  let to: number | undefined
  for (let snapshot = newestSnapshot; ; ) {
    const table = NodeTable.fromMessage(snapshot.document)
    const isLike = createEqualityCheck(document, table)
    let found = isLike() ? snapshot.seq : null
    await downloadAndApplyChanges(links, roomKey, table, snapshot.seq, to, (seq) => {
      if (isLike()) found = seq
    })
    if (found !== null || snapshot.seq === 0) return found
    to = snapshot.seq
    try {
      snapshot = await downloadSnapshotBefore(to)
    } catch (error) {
      if (refusalCode(error) === 'no_snapshot') return null
      throw error
    }
  }
}
