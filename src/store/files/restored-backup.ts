import { readdir, rename, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { NodeTable } from '../../shared/document/index.ts'
import { decodeMessage, encodeMessage, type Message } from '../../shared/schema/index.ts'
import { decodeHeader, type FrameRecord } from '../disk/journal-format.ts'
import { readFileBytes } from '../disk/read-file.ts'
import { encodeSnapshot, readPackedSnapshot } from '../disk/snapshot-file.ts'
import { earlierSnapshotsOf, type FileState, segmentSeqOf, snapshotSeqOf } from './file-state.ts'
import type { LoadOptions } from './load-file.ts'
import type { LoadedDocument } from './loaded-file.ts'
import { applyChangesAcrossGap } from './recover-changes.ts'
import { readIntactChanges, replaceSnapshotAndJournal } from './repair-journal.ts'
import { discardUndoHistory } from './undo-file.ts'

/** Journal segments and snapshots in a file's folder that aren't listed in the file's state. */
export interface UnlistedFiles {
  /** Files that are newer than the state in this folder. They continue its journal. */
  later: string[]
  /**
   * Files that were in the folder before the state. This happens if a backup, with an older state, is copied over newer
   * files.
   */
  earlier: string[]
}

/** When a whole folder is copied, its files are created within this time of each other, in ms. */
const COPY_DURATION_MS = 1000

/**
 * Like `COPY_DURATION_MS`, for a folder that the copying itself has created. Large snapshots and slow disks can delay
 * the state by several seconds. Users need longer than that to look at a restored backup and restore another one.
 */
const SLOW_COPY_DURATION_MS = 10_000

/**
 * Returns when a file was written to its current path. A copy may keep the original's modification date and may get any
 * inode number, so only the `ctime` is reliable.
 */
const arrivedAt = (path: string) => stat(path).then(({ ctimeMs }) => ctimeMs)

/**
 * Finds journal segments and snapshots that the file's state doesn't list. Sorts them by whether they are older or
 * newer than the state.
 */
export async function findUnlistedFiles(
  { dir, isMoved }: LoadOptions,
  { head }: FileState,
): Promise<UnlistedFiles> {
  const known = new Set(
    [head, ...earlierSnapshotsOf(head)].flatMap(({ snapshot, segments }) => [snapshot, ...segments]),
  )
  const beside: UnlistedFiles = { later: [], earlier: [] }
  const others = (await readdir(dir)).filter(
    (name) => !known.has(name) && (segmentSeqOf(name) ?? snapshotSeqOf(name)) !== null,
  )
  if (others.length === 0) return beside
  const state = await arrivedAt(join(dir, 'store.json'))
  const since = isMoved ? await estimateCopyStart(dir, known, others, state) : state - COPY_DURATION_MS
  for (const name of others.sort())
    beside[(await arrivedAt(join(dir, name))) < since ? 'earlier' : 'later'].push(name)
  return beside
}

/** Estimates when the copying began that created the state in this folder, for example when a backup was restored. */
async function estimateCopyStart(
  dir: string,
  listedFiles: ReadonlySet<string>,
  unlistedFiles: readonly string[],
  stateArrivedAt: number,
): Promise<number> {
  const isOfCopy = (at: number) => at >= stateArrivedAt - COPY_DURATION_MS
  const { birthtimeMs: folderCreatedAt } = await stat(dir)
  // The folder is as new as the state, so both were created by the same copying.
  if (isOfCopy(folderCreatedAt)) return stateArrivedAt - COPY_DURATION_MS
  if (await areSegmentsOlderThanFolder(dir, folderCreatedAt, unlistedFiles))
    return stateArrivedAt - SLOW_COPY_DURATION_MS
  const arrivals = await Promise.all(
    [...listedFiles].map((name) => arrivedAt(join(dir, name)).catch(() => stateArrivedAt)),
  )
  return Math.min(stateArrivedAt, ...arrivals.filter(isOfCopy))
}

/**
 * Whether journal segments were begun before their folder was created, so they were copied into it. If this is true for
 * all of them, no changes were made in the folder that a backup could have replaced. False if there are no segments.
 */
async function areSegmentsOlderThanFolder(
  dir: string,
  folderCreatedAt: number,
  fileNames: readonly string[],
): Promise<boolean> {
  const segments = fileNames.filter((name) => segmentSeqOf(name) !== null)
  try {
    const headers = await Promise.all(
      segments.map(async (name) => decodeHeader(await readFileBytes(join(dir, name)))),
    )
    return headers.length > 0 && headers.every(({ createdAt }) => createdAt < folderCreatedAt)
  } catch {
    return false
  }
}

/** A document that a restored backup replaces. It exists nowhere else, so it must be saved as a version. */
export interface ReplacedDocument {
  bytes: Uint8Array
  table: NodeTable
  /** Number of the last change in the document. */
  seq: number
  /** When the document was last changed, in ms since 1970. */
  at: number
}

/**
 * Handles a backup that was copied over newer files. The file opens with the document of the backup, as the user
 * expects, and the newer document becomes a version. New changes get numbers after those of both documents, because
 * another backup may contain some of them. A shared file keeps the numbers of the cloud service, which sends all newer
 * changes again. Returns false if there was nothing newer.
 */
export async function acceptRestoredBackup(
  options: LoadOptions,
  head: LoadedDocument,
  replacedFiles: readonly string[],
): Promise<boolean> {
  const { dir, saveReplacedDocument } = options
  const newest = await findNewestSnapshot(options, replacedFiles, head.lastSeq)
  const segments = replacedFiles.filter((name) => segmentSeqOf(name) !== null)
  const later = await readIntactChanges(options, segments, newest?.seq ?? head.lastSeq)
  if (!newest && later.length === 0) return false

  const decoded = (frames: readonly FrameRecord[]) => frames.map(({ message }) => decodeMessage(message))
  const { snapshot, frames } = head.dataJustRead!
  const own = [decodeMessage(await snapshot!.message()), ...decoded(frames)]
  const { seq: from, messages } = newest ?? { seq: head.lastSeq, messages: own }
  const isWhole = later.every(({ seq }, i) => seq === from + 1 + i)
  const table = isWhole
    ? buildTable([...messages, ...decoded(later)])
    : applyChangesAcrossGap(messages[0]!, messages.slice(1), decoded(later))
  const last = later.at(-1)
  const seq = last?.seq ?? from
  const bytes = encodeSnapshot(encodeMessage(table.toMessage({ keepDerived: true })))
  const keep = async () => {
    await saveReplacedDocument({ bytes, table, seq, at: last?.wallClock ?? newest!.at })
    // `replacedFiles` lists snapshots last. If renaming is interrupted, the next start still finds them, and they
    // contain most of the user's work.
    for (const name of replacedFiles) await rename(join(dir, name), join(dir, `${name}.dropped`))
  }
  if (options.isShared) {
    await keep()
      .then(() => discardUndoHistory(dir))
      .catch((error) => {
        head.saveError = error
      })
    return true
  }
  const next = { seq: seq + 1, hlc: last?.hlc ?? head.lastClockStamp }
  await replaceSnapshotAndJournal(options, head, buildTable(own), next, keep)
  head.recovery ??= { truncatedBytes: 0, droppedFrames: 0, fellBackTo: null }
  head.recovery.isSetBack = true
  return true
}

function buildTable(messages: readonly Message[]): NodeTable {
  const [start, ...changes] = messages
  const table = NodeTable.fromMessage(start!)
  for (const change of changes) table.apply(change)
  return table
}

/** Returns the newest readable snapshot after a certain change, or null. */
async function findNewestSnapshot({ dir }: LoadOptions, fileNames: readonly string[], afterSeq: number) {
  for (const name of fileNames.toReversed()) {
    const seq = snapshotSeqOf(name)
    if (seq === null || seq <= afterSeq) continue
    try {
      const path = join(dir, name)
      const packed = await readPackedSnapshot(path)
      return { seq, messages: [decodeMessage(await packed.message())], at: (await stat(path)).mtimeMs }
    } catch {}
  }
  return null
}
