import { copyFile, open, readdir, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { messageImageHashes, NodeTable } from '../../shared/document/index.ts'
import {
  DOCUMENT_FORMAT_VERSION,
  decodeMessage,
  SCHEMA_SHA1,
  splitSessionId,
} from '../../shared/schema/index.ts'
import { StoreError } from '../../shared/store/index.ts'
import { isMissing, readJsonOrNull } from '../disk/atomic-files.ts'
import {
  encodeHeader,
  type FrameRecord,
  HEADER_SIZE,
  parseSegment,
  type SegmentScan,
} from '../disk/journal-format.ts'
import { readFileBytes } from '../disk/read-file.ts'
import { type SchemaRegistry, sha1Of } from '../disk/schemas.ts'
import { truncateSegment } from '../disk/segment-writer.ts'
import { convertToCurrentSchema, type PackedSnapshot, readPackedSnapshot } from '../disk/snapshot-file.ts'
import type { Log } from '../log.ts'
import { highestSessionNumber } from '../session-numbers.ts'
import {
  createFileState,
  createSnapshotRecord,
  earlierSnapshotsOf,
  type FileState,
  isFileState,
  MEDIA_LIST_VERSION,
  type SnapshotAndJournal,
  segmentName,
  segmentSeqOf,
  snapshotSeqOf,
} from './file-state.ts'
import { LoadedDocument } from './loaded-file.ts'
import { findChangesAfterDamage, type JournalDamage, repairDamagedJournal } from './repair-journal.ts'
import {
  acceptRestoredBackup,
  findUnlistedFiles,
  type ReplacedDocument,
  type UnlistedFiles,
} from './restored-backup.ts'
import { discardUndoHistory, lastSeqInUndoHistory } from './undo-file.ts'

export interface LoadOptions {
  fileKey: string
  dir: string
  /** A folder for temporary files, on the same disk as `dir`. */
  tmpDir: string
  schemas: SchemaRegistry
  deviceOrdinal: number
  /** Whether the file is a branch. Branches take their session numbers from reserved blocks. */
  isBranch: boolean
  /** Returns the first session number that isn't reserved for a branch of the file. */
  sessionsAfterBranches: () => Promise<number>
  /** Whether the folder was copied or restored from a backup after the state was saved. */
  isMoved: boolean
  /** Whether the file is shared through the cloud service. */
  isShared: boolean
  /** Saves a document as a version before a restored backup replaces it. */
  saveReplacedDocument: (outdone: ReplacedDocument) => Promise<void>
  log: Log
}

/**
 * Loads a file: reads its state, checks its snapshot and indexes its journal. Damaged files are renamed, never deleted,
 * and everything intact is used. `recovery` in the result describes the lost data.
 */
export async function loadDocument(options: LoadOptions): Promise<LoadedDocument> {
  const { dir, fileKey, log } = options
  const state = await readJsonOrNull<FileState>(join(dir, 'store.json'))
  if (!isFileState(state)) return loadWithRebuiltState(options, null)
  const snapshot = await readSnapshotOrNull(options, state.head)
  const beside = await findUnlistedFiles(options, state)
  const journaled = await indexJournal(options, state, beside)
  if (snapshot) return finishLoading(options, journaled, snapshot, beside)

  const { previous, unsent, ...current } = state.head
  log('warn', `${fileKey}: ${current.snapshot} can't be read`)
  const older = previous && (await readSnapshotOrNull(options, previous))
  if (!older) return loadWithRebuiltState(options, state)
  await rename(join(dir, current.snapshot), join(dir, `${current.snapshot}.damaged`)).catch(() => {})
  // Fall back to the previous snapshot. It needs all changes made after it, so the segments of both snapshots are used.
  const segments = [...new Set([...previous.segments, ...current.segments])]
  state.head = { ...previous, segments, previous: null, ...(unsent && { unsent }) }
  const fallen = await indexJournal(options, state, beside)
  const { truncatedBytes = 0, droppedFrames = 0 } = journaled.head.recovery ?? {}
  addToRecoveryReport(fallen.head, truncatedBytes, droppedFrames, 'previous')
  fallen.head.hasUnsavedState = true
  return finishLoading(options, fallen, older, beside)
}

async function loadWithRebuiltState(
  options: LoadOptions,
  oldState: FileState | null,
): Promise<LoadedDocument> {
  const { state, snapshot } = await rebuildState(options, oldState)
  const journaled = await indexJournal(options, state)
  journaled.head.hasUnsavedState = true
  return finishLoading(options, journaled, snapshot)
}

async function finishLoading(
  options: LoadOptions,
  { head, gap }: IndexedJournal,
  snapshot: PackedSnapshot,
  { later, earlier }: UnlistedFiles = NO_UNLISTED_FILES,
): Promise<LoadedDocument> {
  head.dataJustRead!.snapshot = snapshot
  if (head.state.countedMedia !== MEDIA_LIST_VERSION) await rebuildMediaIds(options, head, snapshot)
  else if (options.isMoved) {
    // If the folder was copied while a user was editing, the list of images may be older than the journal. Add the
    // images of the journal's changes.
    addMediaIds(head, messagesJustRead(head))
    head.hasUnsavedState = true
  }
  if (gap) {
    await repairDamagedJournal(options, head, gap, snapshot)
    addToRecoveryReport(head, 0, gap.later.length)
  }
  const { segments } = head.state.head
  const outdone = [...earlier, ...(options.isShared ? later : [])].filter((name) => !segments.includes(name))
  const isSetBack = outdone.length > 0 && (await acceptRestoredBackup(options, head, outdone.sort()))
  if (!gap && !isSetBack) await handleLostJournalEnd(options, head)
  if (head.recovery)
    options.log('warn', `${options.fileKey}: recovered at seq ${head.lastSeq}`, head.recovery)
  return head
}

async function rebuildMediaIds(options: LoadOptions, head: LoadedDocument, snapshot: PackedSnapshot) {
  const older = await Promise.all(
    earlierSnapshotsOf(head.state.head).map((each) => readSnapshotOrNull(options, each)),
  )
  const documents = [snapshot, ...older.flatMap((each) => each ?? [])]
  const messages = await Promise.all(documents.map((each) => each.message()))
  addMediaIds(head, messages)
  addMediaIds(head, messagesJustRead(head))
  head.state.countedMedia = MEDIA_LIST_VERSION
  head.hasUnsavedState = true
}

const messagesJustRead = ({ dataJustRead }: LoadedDocument) =>
  dataJustRead!.frames.map(({ message }) => message)

function addMediaIds(head: LoadedDocument, messages: readonly Uint8Array[]) {
  for (const message of messages) {
    try {
      for (const id of messageImageHashes(decodeMessage(message))) head.refs.add(id)
    } catch {
      // A change that can't be decoded shows no images, and must not prevent the file from opening.
    }
  }
}

interface IndexedJournal {
  head: LoadedDocument
  gap: JournalDamage | null
}

const NO_UNLISTED_FILES: UnlistedFiles = { later: [], earlier: [] }

async function indexJournal(
  options: LoadOptions,
  state: FileState,
  unlistedFiles = NO_UNLISTED_FILES,
): Promise<IndexedJournal> {
  const head = new LoadedDocument(state)
  const { snapshotSeq } = state.head
  // Also index the changes before the snapshot, because editors that are slightly behind still request them. The files
  // needn't be read for this: each name contains the number of the file's first change.
  const folded = earlierSnapshotsOf(state.head)
    .flatMap(({ segments }) => segments)
    .filter((name) => segmentSeqOf(name)! <= snapshotSeq)
  head.segmentRanges = folded.map((segment, i) => {
    const next = folded[i + 1]
    return { segment, first: segmentSeqOf(segment)!, last: next ? segmentSeqOf(next)! - 1 : snapshotSeq }
  })
  const { frames, gap } = await readJournal(options, head, unlistedFiles)
  head.dataJustRead = { snapshot: null, frames }
  for (const { sessionID, batchSeq } of gap?.later ?? []) {
    if (sessionID) head.savedBatches.markSavedUpTo(sessionID, batchSeq)
  }
  for (const [id, last] of Object.entries(state.sessions.lastBatchSeq))
    head.savedBatches.markSavedUpTo(Number(id), last)
  // Count the sessions in the journal, too. If the folder was copied while a user was editing, the state may be older
  // and lack the latest sessions.
  for (const [sessionID] of head.savedBatches.lastBatchNumbers()) {
    const { deviceOrdinal, n } = splitSessionId(sessionID)
    const { sessions } = state
    if (deviceOrdinal === options.deviceOrdinal) sessions.nextLocal = Math.max(sessions.nextLocal, n + 1)
    const { block } = sessions
    if (deviceOrdinal === block?.ordinal && n < block.end) block.next = Math.max(block.next, n + 1)
  }
  return { head, gap }
}

async function readJournal(
  options: LoadOptions,
  head: LoadedDocument,
  { later, earlier }: UnlistedFiles,
): Promise<{ frames: FrameRecord[]; gap: JournalDamage | null }> {
  const { segments } = head.state.head
  // For shared files, also use unlisted segment files that are older than the state. If the cloud service already has
  // some of their changes, it recognises them.
  const fresh = options.isShared ? [...later, ...earlier] : later
  const behindGap = options.isShared ? [] : later.filter((name) => segmentSeqOf(name) !== null)
  const following = (i: number) => [...new Set([...segments.slice(i), ...behindGap])].sort()
  const frames: FrameRecord[] = []
  for (let i = 0; ; i++) {
    const listed = segments[i]
    const expected = head.lastSeq + 1
    let scan = listed ? await readOrRepairSegment(options, listed, expected) : null
    const fitting = segmentName(expected)
    if (!scan && !segments.includes(fitting) && fresh.includes(fitting)) {
      // If the folder was copied while a user was editing, the state may not list the latest segment.
      scan = await readOrRepairSegment(options, fitting, expected)
      if (!scan?.frames.length) scan = null
      else {
        segments.splice(i, 0, fitting)
        head.hasUnsavedState = true
      }
    }
    if (!scan) {
      const gap = await findChangesAfterDamage(options, head, following(i))
      if (listed && !gap) await renameUnreadableSegments(options, head, segments.splice(i))
      return { frames, gap }
    }
    const name = segments[i]!
    indexSegment(head, name, scan)
    for (const frame of await convertToCurrentFrames(options, scan)) frames.push(frame)
    head.journalBytes += scan.goodLength
    if (scan.badBytes === 0) continue
    // An incomplete end of a segment file is harmless if the next file continues with the next change.
    const next = segmentName(head.lastSeq + 1)
    const isThere = segments.includes(next) || fresh.includes(next)
    const goesOn = isThere && (await readOrRepairSegment(options, next, head.lastSeq + 1))?.frames.length
    const gap = goesOn ? null : await findChangesAfterDamage(options, head, following(i))
    if (gap) return { frames, gap }
    await removeDamagedEnd(options, name, scan.goodLength)
    addToRecoveryReport(head, scan.badBytes, scan.droppedFrames)
  }
}

/**
 * Removes the damaged end of a segment file, and keeps a copy of the file. On a full disk the end stays, and the intact
 * part can still be read.
 */
async function removeDamagedEnd(
  { dir, fileKey, log }: LoadOptions,
  segmentFile: string,
  intactLength: number,
) {
  const path = join(dir, segmentFile)
  try {
    await copyFile(path, `${path}.damaged`)
    await truncateSegment(path, intactLength)
  } catch (error) {
    log('warn', `${fileKey}: the damaged end of ${segmentFile} stays`, error)
  }
}

function indexSegment(head: LoadedDocument, segment: string, scan: SegmentScan) {
  head.segmentSchemas.set(segment, scan.header.schemaSha1)
  const { frames } = scan
  const last = frames.at(-1)
  if (!last) return
  head.segmentRanges.push({ segment, first: frames[0]!.seq, last: last.seq })
  head.lastSeq = last.seq
  head.lastClockStamp = last.hlc
  for (const { sessionID, batchSeq, seq, hlc } of frames) {
    if (sessionID) head.savedBatches.addAcknowledgement(sessionID, batchSeq, { seq, hlc })
  }
}

function addToRecoveryReport(
  head: LoadedDocument,
  truncatedBytes: number,
  droppedFrames: number,
  fellBackTo: 'previous' | null = null,
) {
  head.recovery ??= { truncatedBytes: 0, droppedFrames: 0, fellBackTo }
  head.recovery.truncatedBytes += truncatedBytes
  head.recovery.droppedFrames += droppedFrames
}

/**
 * Detects that changes at the end of the journal were lost. The journal itself doesn't show this, but the undo history
 * does: it contains the number of the latest change, and is only saved once that change is on disk.
 */
async function handleLostJournalEnd({ dir, fileKey, log }: LoadOptions, head: LoadedDocument) {
  const lost = lastSeqInUndoHistory(dir) - head.lastSeq
  if (lost <= 0) return
  addToRecoveryReport(head, 0, Math.max(0, lost - (head.recovery?.droppedFrames ?? 0)))
  // New changes will get the numbers of the lost ones, and the undo history would undo the wrong changes. So discard
  // it.
  await discardUndoHistory(dir).catch((error) => {
    log('warn', `${fileKey}: the undo history of a lost end stays`, error)
  })
}

/**
 * Renames segment files that can't be read at all. A file with only a header doesn't count as a loss, because a crash
 * before the first change leaves one.
 */
async function renameUnreadableSegments(options: LoadOptions, head: LoadedDocument, segmentFiles: string[]) {
  head.hasUnsavedState = true
  for (const name of segmentFiles) {
    const path = join(options.dir, name)
    try {
      const { length } = await readFileBytes(path)
      addToRecoveryReport(head, length, length === HEADER_SIZE ? 0 : 1)
      await rename(path, `${path}.dropped`)
    } catch (error) {
      if (!isMissing(error)) throw error
      addToRecoveryReport(head, 0, 1)
    }
  }
}

/**
 * Reads a segment file. Returns null if it is missing, has another format, or starts with another number than expected.
 */
async function readOrRepairSegment(
  options: LoadOptions,
  segmentFile: string,
  expectedSeq: number,
): Promise<SegmentScan | null> {
  const path = join(options.dir, segmentFile)
  let bytes: Uint8Array
  try {
    bytes = await readFileBytes(path)
  } catch (error) {
    if (isMissing(error)) return null
    throw error
  }
  let scan: SegmentScan | null = null
  try {
    scan = parseSegment(bytes, expectedSeq)
  } catch {}
  if (scan?.header.baseSeq === expectedSeq && (await hasSchema(options, scan.header.schemaSha1))) return scan
  return segmentSeqOf(segmentFile) === expectedSeq
    ? repairHeader(options, segmentFile, bytes, expectedSeq)
    : null
}

const hasSchema = ({ schemas }: LoadOptions, schemaSha1: string) =>
  schemas.get(schemaSha1).then(
    () => true,
    (error) => {
      if (isMissing(error)) return false
      throw error
    },
  )

/**
 * Repairs a segment file whose header is damaged. Each journal entry has a separate checksum, so the changes may be
 * intact.
 */
async function repairHeader(
  { dir, fileKey, log }: LoadOptions,
  name: string,
  bytes: Uint8Array,
  baseSeq: number,
): Promise<SegmentScan | null> {
  const header = encodeHeader({
    formatVersion: 1,
    documentFormatVersion: DOCUMENT_FORMAT_VERSION,
    schemaSha1: SCHEMA_SHA1,
    baseSeq,
    createdAt: 0,
  })
  if (bytes.length <= header.length) return null
  bytes.set(header)
  const scan = parseSegment(bytes, baseSeq)
  try {
    for (const { message } of scan.frames) decodeMessage(message)
  } catch {
    return null
  }
  if (scan.frames.length === 0) return null
  log('warn', `${fileKey}: the header of ${name} was damaged`)
  const file = await open(join(dir, name), 'r+')
  try {
    await file.write(header, 0, header.length, 0)
    await file.datasync()
  } finally {
    await file.close()
  }
  return scan
}

async function convertToCurrentFrames(options: LoadOptions, scan: SegmentScan): Promise<FrameRecord[]> {
  if (scan.header.schemaSha1 === SCHEMA_SHA1) return scan.frames
  const schema = await options.schemas.get(scan.header.schemaSha1)
  return scan.frames.map((frame) => frame.withMessage(convertToCurrentSchema(schema, frame.message)))
}

async function readSnapshotOrNull(
  { dir, schemas }: LoadOptions,
  { snapshot, sha1 }: SnapshotAndJournal,
): Promise<PackedSnapshot | null> {
  try {
    const packed = await readPackedSnapshot(join(dir, snapshot), sha1)
    // If the file comes from another workspace, its journal may need this schema too.
    if (!packed.hasCurrentSchema) await schemas.addSchema(packed.schema).catch(() => {})
    // A digest proves that the file is intact. Without one, the document must be decompressed to check it.
    if (!sha1 || !packed.deflated) await packed.message()
    return packed
  } catch {
    return null
  }
}

/**
 * Rebuilds a file's state from the files in its folder. Needed if `store.json` can't be read, or if none of the
 * snapshots listed in it can.
 */
async function rebuildState(
  options: LoadOptions,
  oldState: FileState | null,
): Promise<{ state: FileState; snapshot: PackedSnapshot }> {
  const { fileKey, dir, deviceOrdinal, log } = options
  const names = (await readdir(dir).catch(() => [] as string[])).sort()
  const segments = names.filter((name) => segmentSeqOf(name) !== null)
  for (const name of names.filter((each) => snapshotSeqOf(each) !== null).reverse()) {
    const snapshot = await readSnapshotOrNull(options, { snapshot: name, snapshotSeq: 0, segments: [] })
    if (!snapshot) continue
    const snapshotSeq = snapshotSeqOf(name)!
    const table = NodeTable.fromMessage(decodeMessage(await snapshot.message()))
    const refs = new Set([...(oldState?.blobRefs ?? []), ...table.imageHashes()])
    // Find the highest session number that was ever used in the file. Sessions from before the snapshot are found
    // through the ids of their layers, which contain the number.
    let highest = Math.max(
      highestSessionNumber(table, deviceOrdinal),
      (oldState?.sessions.nextLocal ?? 1) - 1,
    )
    for (const segment of segments) {
      const scan = await readOrRepairSegment(options, segment, segmentSeqOf(segment)!)
      for (const frame of scan ? await convertToCurrentFrames(options, scan) : []) {
        const session = splitSessionId(frame.sessionID)
        if (session.deviceOrdinal === deviceOrdinal) highest = Math.max(highest, session.n)
        for (const id of messageImageHashes(decodeMessage(frame.message))) refs.add(id)
      }
    }
    const after = segments.filter((segment) => segmentSeqOf(segment)! > snapshotSeq)
    const sha1 = sha1Of(await readFileBytes(join(dir, name)))
    const state = createFileState(
      createSnapshotRecord(snapshotSeq, sha1, after, table.derivedDataVersion),
      [...refs].sort(),
    )
    state.sessions.nextLocal = Math.max(highest + 1, await options.sessionsAfterBranches())
    // If it isn't known which session numbers are reserved for this branch, make it reserve new ones.
    if (options.isBranch) state.sessions.blockEnd = oldState?.sessions.blockEnd ?? state.sessions.nextLocal
    log('warn', `rebuilt store.json of ${fileKey} from its directory`)
    return { state, snapshot }
  }
  throw new StoreError('corrupt', `file ${fileKey} has no ${oldState ? 'readable ' : ''}snapshot`)
}
