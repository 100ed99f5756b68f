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
import { highestCounter } from '../counters.ts'
import { isMissing, readJsonOrNull } from '../disk/atomic.ts'
import {
  encodeHeader,
  type FrameRecord,
  HEADER_SIZE,
  type SegmentScan,
  scanSegment,
} from '../disk/journal.ts'
import { readWhole } from '../disk/read.ts'
import { type SchemaRegistry, sha1Of } from '../disk/schemas.ts'
import { cutSegment } from '../disk/segment-writer.ts'
import { decodeWithSchemaBytes, type PackedSnapshot, readPackedSnapshot } from '../disk/snapshot-file.ts'
import type { Log } from '../log.ts'
import { Head } from './actor.ts'
import { bridge, findGap, type Gap } from './gap.ts'
import { type Beside, besideState, type Outdone, setBack } from './set-back.ts'
import {
  COUNTED_MEDIA,
  type FileState,
  type Generation,
  generation,
  isState,
  newState,
  pastOf,
  segmentName,
  segmentSeqOf,
  snapshotSeqOf,
} from './state.ts'
import { keptUndoSeq, setUndoHistoryAside } from './undo-file.ts'

/** Everything that loading a file needs. */
export interface Loader {
  fileKey: string
  dir: string
  /** A folder for temporary files, on the same disk as `dir`. */
  tmpDir: string
  schemas: SchemaRegistry
  deviceOrdinal: number
  /** Whether the file is a branch. Branches take their session numbers from reserved blocks. */
  isBranch: boolean
  /** Returns the first session number that isn't reserved for a branch of the file. */
  afterBranches: () => Promise<number>
  /** Whether the folder was copied or restored from a backup after the state was saved. */
  isMoved: boolean
  /** Whether the file is shared through the cloud service. */
  isShared: boolean
  /** Saves a version of a document that is replaced while the file is loaded. */
  keepOutdone: (outdone: Outdone) => Promise<void>
  log: Log
}

/**
 * Loads a file: reads its state, checks its snapshot and indexes its journal. Damaged files are renamed, never deleted,
 * and everything intact is used. `recovery` in the result says what was lost.
 */
export async function loadHead(loader: Loader): Promise<Head> {
  const { dir, fileKey, log } = loader
  const state = await readJsonOrNull<FileState>(join(dir, 'store.json'))
  if (!isState(state)) return loadWithRebuiltState(loader, null)
  const snapshot = await readSnapshotOrNull(loader, state.head)
  const beside = await besideState(loader, state)
  const journaled = await indexJournal(loader, state, beside)
  if (snapshot) return finishLoading(loader, journaled, snapshot, beside)

  const { previous, unsent, ...current } = state.head
  log('warn', `${fileKey}: ${current.snapshot} can't be read`)
  const older = previous && (await readSnapshotOrNull(loader, previous))
  if (!older) return loadWithRebuiltState(loader, state)
  await rename(join(dir, current.snapshot), join(dir, `${current.snapshot}.damaged`)).catch(() => {})
  // The previous snapshot needs all changes since then, so the segments of both snapshots are used.
  const segments = [...new Set([...previous.segments, ...current.segments])]
  state.head = { ...previous, segments, previous: null, ...(unsent && { unsent }) }
  const fallen = await indexJournal(loader, state, beside)
  const { truncatedBytes = 0, droppedFrames = 0 } = journaled.head.recovery ?? {}
  noteLoss(fallen.head, truncatedBytes, droppedFrames, 'previous')
  fallen.head.stateDirty = true
  return finishLoading(loader, fallen, older, beside)
}

async function loadWithRebuiltState(loader: Loader, old: FileState | null): Promise<Head> {
  const { state, snapshot } = await rebuildState(loader, old)
  const journaled = await indexJournal(loader, state)
  journaled.head.stateDirty = true
  return finishLoading(loader, journaled, snapshot)
}

async function finishLoading(
  loader: Loader,
  { head, gap }: IndexedJournal,
  snapshot: PackedSnapshot,
  { later, earlier }: Beside = NO_UNLISTED_FILES,
): Promise<Head> {
  head.fresh!.snapshot = snapshot
  if (head.state.countedMedia !== COUNTED_MEDIA) await listMedia(loader, head, snapshot)
  else if (loader.isMoved) {
    // If the folder was copied while a user was editing, the list of images may be older than the journal.
    addMedia(head, messagesJustRead(head))
    head.stateDirty = true
  }
  if (gap) {
    await bridge(loader, head, gap, snapshot)
    noteLoss(head, 0, gap.later.length)
  }
  const { segments } = head.state.head
  const outdone = [...earlier, ...(loader.isShared ? later : [])].filter((name) => !segments.includes(name))
  const isSetBack = outdone.length > 0 && (await setBack(loader, head, outdone.sort()))
  if (!gap && !isSetBack) await detectLostEnd(loader, head)
  if (head.recovery) loader.log('warn', `${loader.fileKey}: recovered at seq ${head.lastSeq}`, head.recovery)
  return head
}

async function listMedia(loader: Loader, head: Head, snapshot: PackedSnapshot) {
  const older = await Promise.all(pastOf(head.state.head).map((each) => readSnapshotOrNull(loader, each)))
  const documents = [snapshot, ...older.flatMap((each) => each ?? [])]
  const messages = await Promise.all(documents.map((each) => each.message()))
  addMedia(head, messages)
  addMedia(head, messagesJustRead(head))
  head.state.countedMedia = COUNTED_MEDIA
  head.stateDirty = true
}

const messagesJustRead = ({ fresh }: Head) => fresh!.frames.map(({ message }) => message)

function addMedia(head: Head, messages: readonly Uint8Array[]) {
  for (const message of messages) {
    try {
      for (const id of messageImageHashes(decodeMessage(message))) head.refs.add(id)
    } catch {
      // A change that can't be decoded shows no images, and must not prevent the file from opening.
    }
  }
}

interface IndexedJournal {
  head: Head
  gap: Gap | null
}

const NO_UNLISTED_FILES: Beside = { later: [], earlier: [] }

async function indexJournal(
  loader: Loader,
  state: FileState,
  beside = NO_UNLISTED_FILES,
): Promise<IndexedJournal> {
  const head = new Head(state)
  const { snapshotSeq } = state.head
  // Editors that are slightly behind still need the changes before the snapshot. The names of the segment files say
  // which changes these contain.
  const folded = pastOf(state.head)
    .flatMap(({ segments }) => segments)
    .filter((name) => segmentSeqOf(name)! <= snapshotSeq)
  head.spans = folded.map((segment, i) => {
    const next = folded[i + 1]
    return { segment, first: segmentSeqOf(segment)!, last: next ? segmentSeqOf(next)! - 1 : snapshotSeq }
  })
  const { frames, gap } = await readJournal(loader, head, beside)
  head.fresh = { snapshot: null, frames }
  for (const { sessionID, batchSeq } of gap?.later ?? []) {
    if (sessionID) head.ledger.raise(sessionID, batchSeq)
  }
  for (const [id, last] of Object.entries(state.sessions.lastBatchSeq)) head.ledger.raise(Number(id), last)
  // If the folder was copied while a user was editing, the state can be older than the journal and lack its latest
  // sessions.
  for (const [sessionID] of head.ledger.lastBatches()) {
    const { deviceOrdinal, n } = splitSessionId(sessionID)
    const { sessions } = state
    if (deviceOrdinal === loader.deviceOrdinal) sessions.nextLocal = Math.max(sessions.nextLocal, n + 1)
    const { block } = sessions
    if (deviceOrdinal === block?.ordinal && n < block.end) block.next = Math.max(block.next, n + 1)
  }
  return { head, gap }
}

async function readJournal(
  loader: Loader,
  head: Head,
  { later, earlier }: Beside,
): Promise<{ frames: FrameRecord[]; gap: Gap | null }> {
  const { segments } = head.state.head
  // For shared files, segments that are older than the state are used too. The service recognises changes that it
  // already has.
  const fresh = loader.isShared ? [...later, ...earlier] : later
  const behindGap = loader.isShared ? [] : later.filter((name) => segmentSeqOf(name) !== null)
  const following = (i: number) => [...new Set([...segments.slice(i), ...behindGap])].sort()
  const frames: FrameRecord[] = []
  for (let i = 0; ; i++) {
    const listed = segments[i]
    const expected = head.lastSeq + 1
    let scan = listed ? await readSegment(loader, listed, expected) : null
    const fitting = segmentName(expected)
    if (!scan && !segments.includes(fitting) && fresh.includes(fitting)) {
      // If the folder was copied while a user was editing, the state may not list the latest segment.
      scan = await readSegment(loader, fitting, expected)
      if (!scan?.frames.length) scan = null
      else {
        segments.splice(i, 0, fitting)
        head.stateDirty = true
      }
    }
    if (!scan) {
      const gap = await findGap(loader, head, following(i))
      if (listed && !gap) await renameUnreadable(loader, head, segments.splice(i))
      return { frames, gap }
    }
    const name = segments[i]!
    indexSegment(head, name, scan)
    for (const frame of await convertFrames(loader, scan)) frames.push(frame)
    head.journalBytes += scan.goodLength
    if (scan.badBytes === 0) continue
    // An incomplete end is harmless if the next segment continues with the next number.
    const next = segmentName(head.lastSeq + 1)
    const isThere = segments.includes(next) || fresh.includes(next)
    const goesOn = isThere && (await readSegment(loader, next, head.lastSeq + 1))?.frames.length
    const gap = goesOn ? null : await findGap(loader, head, following(i))
    if (gap) return { frames, gap }
    await removeDamagedEnd(loader, name, scan.goodLength)
    noteLoss(head, scan.badBytes, scan.droppedFrames)
  }
}

/**
 * Removes the damaged end of a segment file, and keeps a copy of the file. On a full disk the end stays, and the intact
 * part can still be read.
 */
async function removeDamagedEnd({ dir, fileKey, log }: Loader, name: string, goodLength: number) {
  const path = join(dir, name)
  try {
    await copyFile(path, `${path}.damaged`)
    await cutSegment(path, goodLength)
  } catch (error) {
    log('warn', `${fileKey}: the damaged end of ${name} stays`, error)
  }
}

function indexSegment(head: Head, segment: string, scan: SegmentScan) {
  head.segmentSchemas.set(segment, scan.header.schemaSha1)
  const { frames } = scan
  const last = frames.at(-1)
  if (!last) return
  head.spans.push({ segment, first: frames[0]!.seq, last: last.seq })
  head.lastSeq = last.seq
  head.lastHlc = last.hlc
  for (const { sessionID, batchSeq, seq, hlc } of frames) {
    if (sessionID) head.ledger.note(sessionID, batchSeq, { seq, hlc })
  }
}

function noteLoss(
  head: Head,
  truncatedBytes: number,
  droppedFrames: number,
  fellBackTo: 'previous' | null = null,
) {
  head.recovery ??= { truncatedBytes: 0, droppedFrames: 0, fellBackTo }
  head.recovery.truncatedBytes += truncatedBytes
  head.recovery.droppedFrames += droppedFrames
}

/**
 * Detects that the end of the journal is missing, which leaves no trace in the journal itself. The undo history
 * contains the number of the latest change, and is only saved once that change is on disk.
 */
async function detectLostEnd({ dir, fileKey, log }: Loader, head: Head) {
  const lost = keptUndoSeq(dir) - head.lastSeq
  if (lost <= 0) return
  noteLoss(head, 0, Math.max(0, lost - (head.recovery?.droppedFrames ?? 0)))
  // The next changes will get the numbers of the lost ones, so this history must not undo them.
  await setUndoHistoryAside(dir).catch((error) => {
    log('warn', `${fileKey}: the undo history of a lost end stays`, error)
  })
}

/**
 * Renames segment files that can't be read at all. A file with only a header doesn't count as a loss, because a crash
 * before the first change leaves one.
 */
async function renameUnreadable(loader: Loader, head: Head, names: string[]) {
  head.stateDirty = true
  for (const name of names) {
    const path = join(loader.dir, name)
    try {
      const { length } = await readWhole(path)
      noteLoss(head, length, length === HEADER_SIZE ? 0 : 1)
      await rename(path, `${path}.dropped`)
    } catch (error) {
      if (!isMissing(error)) throw error
      noteLoss(head, 0, 1)
    }
  }
}

/**
 * Reads a segment file. Returns null if it is missing, has another format, or starts with another number than expected.
 */
async function readSegment(loader: Loader, name: string, expectSeq: number): Promise<SegmentScan | null> {
  const path = join(loader.dir, name)
  let bytes: Uint8Array
  try {
    bytes = await readWhole(path)
  } catch (error) {
    if (isMissing(error)) return null
    throw error
  }
  let scan: SegmentScan | null = null
  try {
    scan = scanSegment(bytes, expectSeq)
  } catch {}
  if (scan?.header.baseSeq === expectSeq && (await hasSchema(loader, scan.header.schemaSha1))) return scan
  return segmentSeqOf(name) === expectSeq ? repairHeader(loader, name, bytes, expectSeq) : null
}

const hasSchema = ({ schemas }: Loader, schemaSha1: string) =>
  schemas.get(schemaSha1).then(
    () => true,
    (error) => {
      if (isMissing(error)) return false
      throw error
    },
  )

/** Repairs a segment file whose header is damaged. Each journal entry has its own checksum, so the changes may be intact. */
async function repairHeader(
  { dir, fileKey, log }: Loader,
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
  const scan = scanSegment(bytes, baseSeq)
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

async function convertFrames(loader: Loader, scan: SegmentScan): Promise<FrameRecord[]> {
  if (scan.header.schemaSha1 === SCHEMA_SHA1) return scan.frames
  const schema = await loader.schemas.get(scan.header.schemaSha1)
  return scan.frames.map((frame) => frame.withMessage(decodeWithSchemaBytes(schema, frame.message)))
}

async function readSnapshotOrNull(
  { dir, schemas }: Loader,
  { snapshot, sha1 }: Generation,
): Promise<PackedSnapshot | null> {
  try {
    const packed = await readPackedSnapshot(join(dir, snapshot), sha1)
    // If the file comes from another workspace, its journal may need this schema too.
    if (!packed.current) await schemas.put(packed.schema).catch(() => {})
    // A digest proves that the file is intact. Without one, the document must be decompressed to check it.
    if (!sha1 || !packed.deflated) await packed.message()
    return packed
  } catch {
    return null
  }
}

/**
 * Rebuilds a file's state from the files in its folder. Needed if `store.json` is lost, or if all snapshots that it
 * lists are.
 */
async function rebuildState(
  loader: Loader,
  old: FileState | null,
): Promise<{ state: FileState; snapshot: PackedSnapshot }> {
  const { fileKey, dir, deviceOrdinal, log } = loader
  const names = (await readdir(dir).catch(() => [] as string[])).sort()
  const segments = names.filter((name) => segmentSeqOf(name) !== null)
  for (const name of names.filter((each) => snapshotSeqOf(each) !== null).reverse()) {
    const snapshot = await readSnapshotOrNull(loader, { snapshot: name, snapshotSeq: 0, segments: [] })
    if (!snapshot) continue
    const snapshotSeq = snapshotSeqOf(name)!
    const table = NodeTable.fromMessage(decodeMessage(await snapshot.message()))
    const refs = new Set([...(old?.blobRefs ?? []), ...table.imageHashes()])
    // All sessions that ever edited the file count. Those before the snapshot are found by the ids of their layers.
    let highest = Math.max(highestCounter(table, deviceOrdinal), (old?.sessions.nextLocal ?? 1) - 1)
    for (const segment of segments) {
      const scan = await readSegment(loader, segment, segmentSeqOf(segment)!)
      for (const frame of scan ? await convertFrames(loader, scan) : []) {
        const session = splitSessionId(frame.sessionID)
        if (session.deviceOrdinal === deviceOrdinal) highest = Math.max(highest, session.n)
        for (const id of messageImageHashes(decodeMessage(frame.message))) refs.add(id)
      }
    }
    const after = segments.filter((segment) => segmentSeqOf(segment)! > snapshotSeq)
    const sha1 = sha1Of(await readWhole(join(dir, name)))
    const state = newState(generation(snapshotSeq, sha1, after, table.derivedDataVersion), [...refs].sort())
    state.sessions.nextLocal = Math.max(highest + 1, await loader.afterBranches())
    // If the session numbers reserved for a branch are unknown, it has to reserve new ones.
    if (loader.isBranch) state.sessions.blockEnd = old?.sessions.blockEnd ?? state.sessions.nextLocal
    log('warn', `rebuilt store.json of ${fileKey} from its directory`)
    return { state, snapshot }
  }
  throw new StoreError('corrupt', `file ${fileKey} has no ${old ? 'readable ' : ''}snapshot`)
}
