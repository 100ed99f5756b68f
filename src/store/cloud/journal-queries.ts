import { diffTables, NodeTable } from '../../shared/document/index.ts'
import { encodeMessage, type Message } from '../../shared/schema/index.ts'
import { type FileChange, StoreError } from '../../shared/store/index.ts'
import type { Journals } from './cloud-host.ts'
import { containsChangesOf, type EditSessions } from './copies/edit-sessions.ts'
import type { JournalTail } from './link-host.ts'

/**
 * Reads a shared file's journal after the entry `afterSeq`. Returns the changes that were made on this device, and the
 * number of the last change from the service.
 */
export async function readJournalTail(
  journals: Journals,
  fileKey: string,
  afterSeq: number,
): Promise<JournalTail> {
  const { changes, complete } = await journals.changesAfter(fileKey, afterSeq)
  // throw if the journal was shortened: it may lack unsent changes, and these must never count as sent
  if (!complete) throw new StoreError('stale', `${fileKey}: the journal begins after ${afterSeq}`)
  const last = changes.findLast(({ sessionID, batchSeq }) => sessionID === 0 && batchSeq > 0)
  return {
    own: changes.filter(({ kind }) => kind !== 'remote'),
    lastReceivedSeq: last?.batchSeq ?? 0,
    ...(last?.label && { mark: last.label }),
  }
}

/**
 * Returns the document without the changes that were made on this device after the journal entry `afterSeq`. Returns
 * null if the journal doesn't reach back that far.
 */
export async function documentWithoutOwnChanges(
  journals: Journals,
  fileKey: string,
  afterSeq: number,
): Promise<NodeTable | null> {
  const { own } = await readJournalTail(journals, fileKey, afterSeq)
  let table: NodeTable | null = null
  await journals.merge(fileKey, async (readDocumentWithout) => {
    const messages = await readDocumentWithout(own.map(({ seq }) => seq))
    table = messages && buildTable(messages)
    return []
  })
  return table
}

/**
 * Finds the last journal entry that another copy of the document also contains. `otherSessions` contains the last
 * change of each edit session in that copy. Returns null if the journal isn't enough to find out.
 */
export async function findLastCommonSeq(
  journals: Journals,
  fileKey: string,
  otherSessions: EditSessions,
): Promise<number | null> {
  const { changes, headSeq } = await journals.changesAfter(fileKey, 0)
  const isIn = ({ sessionID, batchSeq }: FileChange) =>
    sessionID !== 0 && (otherSessions[sessionID] ?? 0) >= batchSeq
  const last = changes.findLast(isIn)
  if (last) return last.seq
  const before = await journals.editSessionsOf(fileKey)
  for (const { sessionID, batchSeq } of changes.toReversed()) if (sessionID) before[sessionID] = batchSeq - 1
  return containsChangesOf(otherSessions, before) ? (changes[0]?.seq ?? headSeq + 1) - 1 : null
}

function buildTable(messages: Iterable<Message>): NodeTable {
  const table = new NodeTable()
  for (const each of messages) table.apply(each)
  return table
}

/**
 * Replaces the document of an open file as if another user had changed it. Changes that were made on this device after
 * the journal entry `reapplyAfterSeq` are applied again on top. Returns the number of the journal entry before them.
 * `batchSeq` is the number of the last change from the service that the new document contains.
 */
export async function replaceOpenDocument(
  journals: Journals,
  fileKey: string,
  document: Message,
  batchSeq: number,
  reapplyAfterSeq = Number.POSITIVE_INFINITY,
): Promise<number> {
  const readOwn = async () =>
    Number.isFinite(reapplyAfterSeq) ? (await readJournalTail(journals, fileKey, reapplyAfterSeq)).own : []
  const again = (own: JournalTail['own']) => own.map(({ message }) => ({ kind: 'merge' as const, message }))
  const own = await readOwn()
  const last = await journals.merge(fileKey, async (readDocumentWithout) => {
    const change = diffTables(
      buildTable((await readDocumentWithout([])) ?? []),
      NodeTable.fromMessage(document),
    )
    return [{ kind: 'remote', message: encodeMessage(change), batchSeq }, ...again(own)]
  })
  const turned = last - own.length
  // also apply those changes again that were made while the journal was being read
  const late = (await readOwn()).filter(({ seq }) => seq < turned).slice(own.length)
  if (late.length > 0) await journals.merge(fileKey, async () => again(late))
  return turned
}
