import { join } from 'node:path'
import type { NodeTable } from '../../shared/document/index.ts'
import { decodeMessage, encodeMessage, SCHEMA_SHA1 } from '../../shared/schema/index.ts'
import { atomicWrite, isMissing, linkOrCopy } from '../disk/atomic-files.ts'
import { decodeHeader, type FrameRecord, findIntactFrames } from '../disk/journal-format.ts'
import { readFileBytes } from '../disk/read-file.ts'
import { sha1Of } from '../disk/schemas.ts'
import {
  convertToCurrentSchema,
  encodeSnapshot,
  type PackedSnapshot,
  parseSnapshotFile,
} from '../disk/snapshot-file.ts'
import { createSnapshotRecord, snapshotName } from './file-state.ts'
import type { LoadOptions } from './load-file.ts'
import type { LoadedDocument } from './loaded-file.ts'
import { applyChangesAcrossGap } from './recover-changes.ts'
import { discardUndoHistory } from './undo-file.ts'

/** A damaged part of a journal with intact changes after it. */
export interface JournalDamage {
  /** The segment files that are damaged, or come after the damage. */
  segments: string[]
  /** The intact changes after the damage. */
  later: FrameRecord[]
}

/** Looks for intact changes after the last change that could be read. Returns null if there are none. */
export async function findChangesAfterDamage(
  options: LoadOptions,
  head: LoadedDocument,
  segmentFiles: string[],
): Promise<JournalDamage | null> {
  const later = await readIntactChanges(options, segmentFiles, head.lastSeq)
  return later.length > 0 ? { segments: segmentFiles, later } : null
}

type JournalFolder = Pick<LoadOptions, 'dir' | 'schemas'>

/** Returns all readable changes in these segment files with a number above `afterSeq`, in order. */
export async function readIntactChanges(
  folder: JournalFolder,
  segmentFiles: string[],
  afterSeq: number,
): Promise<FrameRecord[]> {
  const changes: FrameRecord[] = []
  for (const name of segmentFiles) {
    for (const frame of await readIntactFrames(folder, name)) {
      if (frame.seq > (changes.at(-1)?.seq ?? afterSeq)) changes.push(frame)
    }
  }
  return changes
}

/** Returns all readable changes in a segment file. Damaged parts are skipped. */
async function readIntactFrames(
  { dir, schemas }: JournalFolder,
  segmentFile: string,
): Promise<FrameRecord[]> {
  let bytes: Uint8Array
  try {
    bytes = await readFileBytes(join(dir, segmentFile))
  } catch (error) {
    if (isMissing(error)) return []
    throw error
  }
  let schema: Uint8Array | null = null
  try {
    const { schemaSha1 } = decodeHeader(bytes)
    if (schemaSha1 !== SCHEMA_SHA1) schema = await schemas.get(schemaSha1)
  } catch {}
  return findIntactFrames(bytes, 0).flatMap((frame) => {
    try {
      const current = schema ? frame.withMessage(convertToCurrentSchema(schema, frame.message)) : frame
      decodeMessage(current.message)
      return [current]
    } catch {
      return []
    }
  })
}

/**
 * Replaces a damaged journal by a new snapshot with all intact changes. The snapshot gets the number of the last
 * change, so an editor that still has the document open can continue. The next snapshot from that editor even restores
 * the lost changes.
 */
export async function repairDamagedJournal(
  options: LoadOptions,
  head: LoadedDocument,
  { segments, later }: JournalDamage,
  snapshot: PackedSnapshot,
) {
  const decoded = (frames: FrameRecord[]) => frames.map(({ message }) => decodeMessage(message))
  const start = decodeMessage(await snapshot.message())
  const table = applyChangesAcrossGap(start, decoded(head.dataJustRead!.frames), decoded(later))
  await replaceSnapshotAndJournal(options, head, table, later.at(-1)!, async () => {
    for (const name of segments) await keepDamagedCopy(join(options.dir, name))
  })
}

/**
 * Makes a document the file's new snapshot, with an empty journal. Calls `saveUnusedFiles` first, which must keep
 * copies of the files that are no longer used.
 */
export async function replaceSnapshotAndJournal(
  { dir, tmpDir }: LoadOptions,
  head: LoadedDocument,
  table: NodeTable,
  { seq, hlc }: { seq: number; hlc: string | null },
  saveUnusedFiles: () => Promise<void>,
) {
  const bytes = encodeSnapshot(encodeMessage(table.toMessage({ keepDerived: true })))
  try {
    await saveUnusedFiles()
    // Discard the undo history, because its steps may need changes that are lost.
    await discardUndoHistory(dir)
    await atomicWrite(tmpDir, join(dir, snapshotName(seq)), bytes)
  } catch (error) {
    head.saveError = error
  }
  for (const id of table.imageHashes()) head.refs.add(id)
  head.state.head = {
    ...createSnapshotRecord(seq, sha1Of(bytes), [], table.derivedDataVersion),
    previous: null,
  }
  head.segmentRanges = []
  head.lastSeq = seq
  head.lastClockStamp = hlc
  head.journalBytes = 0
  head.dataJustRead = { snapshot: parseSnapshotFile(bytes), frames: [] }
  head.hasUnsavedState = true
}

/** Keeps a copy of a damaged file under another name. */
const keepDamagedCopy = (path: string) =>
  linkOrCopy(path, `${path}.damaged`).catch((error) => {
    if (!isMissing(error) && error.code !== 'EEXIST') throw error
  })
