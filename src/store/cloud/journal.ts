import { diffTables, NodeTable } from '../../shared/document/index.ts'
import { encodeMessage, type Message } from '../../shared/schema/index.ts'
import { StoreError } from '../../shared/store/index.ts'
import type { Kept } from './link-host.ts'
import type { Journals } from './workplace.ts'

/** What a shared file's journal has after an entry: this copy's changes, and how far it heard its room. */
export async function keptAfter(journals: Journals, fileKey: string, after: number): Promise<Kept> {
  const { changes, complete } = await journals.changesAfter(fileKey, after)
  // nobody may take work for sent that was folded into the document
  if (!complete) throw new StoreError('stale', `${fileKey}: the journal begins after ${after}`)
  const last = changes.findLast(({ sessionID, batchSeq }) => sessionID === 0 && batchSeq > 0)
  return {
    own: changes.filter(({ kind }) => kind !== 'remote'),
    heard: last?.batchSeq ?? 0,
    ...(last?.label && { mark: last.label }),
  }
}

/** Makes a document of the one that somebody has open, as though a colleague did it with the room's frame `batchSeq`. */
export async function turnInto(
  journals: Journals,
  fileKey: string,
  document: Message,
  batchSeq: number,
): Promise<void> {
  await journals.merge(fileKey, async (readRoom) => {
    const table = new NodeTable()
    for (const each of (await readRoom([])) ?? []) table.apply(each)
    const change = diffTables(table, NodeTable.fromMessage(document))
    return [{ kind: 'remote', message: encodeMessage(change), batchSeq }]
  })
}
