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

export interface Loader {
  fileKey: string
  dir: string
  /** On the same disk as `dir`. */
  tmpDir: string
  schemas: SchemaRegistry
  deviceOrdinal: number
  /** A branch's working file takes its session numbers from reserved blocks. */
  isBranch: boolean
  /** The first session number that none of the file's branches was given. */
  afterBranches: () => Promise<number>
  /** Its state isn't where it was written: the folder was copied, or came back from a backup. */
  isMoved: boolean
  /** It has a room. */
  isShared: boolean
  /** Makes a version of what another document takes the place of. */
  keepOutdone: (outdone: Outdone) => Promise<void>
  log: Log
}

/**
 * Reads a file's state, checks its snapshot and indexes its journal. What is damaged is set aside, never
 * deleted, and the rest is used: `recovery` tells what was lost.
 */
export async function loadHead(loader: Loader): Promise<Head> {
  const { dir, fileKey, log } = loader
  const state = await readJsonOrNull<FileState>(join(dir, 'store.json'))
  if (!isState(state)) return withRebuiltState(loader, null)
  const snapshot = await readGeneration(loader, state.head)
  const beside = await besideState(loader, state)
  const journaled = await readHead(loader, state, beside)
  if (snapshot) return loaded(loader, journaled, snapshot, beside)

  const { previous, unsent, ...current } = state.head
  log('warn', `${fileKey}: ${current.snapshot} can't be read`)
  const older = previous && (await readGeneration(loader, previous))
  if (!older) return withRebuiltState(loader, state)
  await rename(join(dir, current.snapshot), join(dir, `${current.snapshot}.damaged`)).catch(() => {})
  // the journal has everything since the document before
  const segments = [...new Set([...previous.segments, ...current.segments])]
  state.head = { ...previous, segments, previous: null, ...(unsent && { unsent }) }
  const fallen = await readHead(loader, state, beside)
  const { truncatedBytes = 0, droppedFrames = 0 } = journaled.head.recovery ?? {}
  note(fallen.head, truncatedBytes, droppedFrames, 'previous')
  fallen.head.stateDirty = true
  return loaded(loader, fallen, older, beside)
}

async function withRebuiltState(loader: Loader, old: FileState | null): Promise<Head> {
  const { state, snapshot } = await rebuildState(loader, old)
  const journaled = await readHead(loader, state)
  journaled.head.stateDirty = true
  return loaded(loader, journaled, snapshot)
}

async function loaded(
  loader: Loader,
  { head, gap }: Journaled,
  snapshot: PackedSnapshot,
  { later, earlier }: Beside = NOTHING,
): Promise<Head> {
  head.fresh!.snapshot = snapshot
  if (head.state.countedMedia !== COUNTED_MEDIA) await countMedia(loader, head, snapshot)
  else if (loader.isMoved) {
    // where it was copied while somebody drew, its list may be older than its journal
    addMedia(head, framesOf(head))
    head.stateDirty = true
  }
  if (gap) {
    await bridge(loader, head, gap, snapshot)
    note(head, 0, gap.later.length)
  }
  const { segments } = head.state.head
  const outdone = [...earlier, ...(loader.isShared ? later : [])].filter((name) => !segments.includes(name))
  const isSetBack = outdone.length > 0 && (await setBack(loader, head, outdone.sort()))
  if (!gap && !isSetBack) await noteLostEnd(loader, head)
  if (head.recovery) loader.log('warn', `${loader.fileKey}: recovered at seq ${head.lastSeq}`, head.recovery)
  return head
}

async function countMedia(loader: Loader, head: Head, snapshot: PackedSnapshot) {
  const older = await Promise.all(pastOf(head.state.head).map((each) => readGeneration(loader, each)))
  const documents = [snapshot, ...older.flatMap((each) => each ?? [])]
  const messages = await Promise.all(documents.map((each) => each.message()))
  addMedia(head, messages)
  addMedia(head, framesOf(head))
  head.state.countedMedia = COUNTED_MEDIA
  head.stateDirty = true
}

const framesOf = ({ fresh }: Head) => fresh!.frames.map(({ message }) => message)

function addMedia(head: Head, messages: readonly Uint8Array[]) {
  for (const message of messages) {
    try {
      for (const id of messageImageHashes(decodeMessage(message))) head.refs.add(id)
    } catch {
      // what nobody can read shows no media, and must not keep the file from opening
    }
  }
}

interface Journaled {
  head: Head
  gap: Gap | null
}

const NOTHING: Beside = { later: [], earlier: [] }

async function readHead(loader: Loader, state: FileState, beside = NOTHING): Promise<Journaled> {
  const head = new Head(state)
  const { snapshotSeq } = state.head
  // the previous generation serves subscribers that are a little behind; its names tell what it holds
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
  // in a folder that was copied while it was written to, the state can be older than the sessions in the journal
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
  // a room tells by itself which of a copy's changes it has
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
      // a folder that was copied while it was written to may know less than its journal holds
      scan = await readSegment(loader, fitting, expected)
      if (!scan?.frames.length) scan = null
      else {
        segments.splice(i, 0, fitting)
        head.stateDirty = true
      }
    }
    if (!scan) {
      const gap = await findGap(loader, head, following(i))
      if (listed && !gap) await setAside(loader, head, segments.splice(i))
      return { frames, gap }
    }
    const name = segments[i]!
    index(head, name, scan)
    for (const frame of await currentFrames(loader, scan)) frames.push(frame)
    head.journalBytes += scan.goodLength
    if (scan.badBytes === 0) continue
    // a torn tail is harmless when the journal goes on right behind it
    const next = segmentName(head.lastSeq + 1)
    const isThere = segments.includes(next) || fresh.includes(next)
    const goesOn = isThere && (await readSegment(loader, next, head.lastSeq + 1))?.frames.length
    const gap = goesOn ? null : await findGap(loader, head, following(i))
    if (gap) return { frames, gap }
    await cutOff(loader, name, scan.goodLength)
    note(head, scan.badBytes, scan.droppedFrames)
  }
}

/** On a full disk the damaged end stays where it is: what is sound can still be read. */
async function cutOff({ dir, fileKey, log }: Loader, name: string, goodLength: number) {
  const path = join(dir, name)
  try {
    await copyFile(path, `${path}.damaged`)
    await cutSegment(path, goodLength)
  } catch (error) {
    log('warn', `${fileKey}: the damaged end of ${name} stays`, error)
  }
}

function index(head: Head, segment: string, scan: SegmentScan) {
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

function note(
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
 * A journal can lose its end without leaving a trace of it. The undo history tells how far it went: that is written
 * only when the journal is on disk up to there.
 */
async function noteLostEnd({ dir, fileKey, log }: Loader, head: Head) {
  const lost = keptUndoSeq(dir) - head.lastSeq
  if (lost <= 0) return
  note(head, 0, Math.max(0, lost - (head.recovery?.droppedFrames ?? 0)))
  // the next changes take the same numbers, and must not be undone by it
  await setUndoHistoryAside(dir).catch((error) => {
    log('warn', `${fileKey}: the undo history of a lost end stays`, error)
  })
}

/** Segments of which nothing can be read. A header alone is what a crash leaves before the first change. */
async function setAside(loader: Loader, head: Head, names: string[]) {
  head.stateDirty = true
  for (const name of names) {
    const path = join(loader.dir, name)
    try {
      const { length } = await readWhole(path)
      note(head, length, length === HEADER_SIZE ? 0 : 1)
      await rename(path, `${path}.dropped`)
    } catch (error) {
      if (!isMissing(error)) throw error
      note(head, 0, 1)
    }
  }
}

/** Null for a segment that is missing, no segment, or starts at another number. */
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
  if (scan?.header.baseSeq === expectSeq && (await isKnown(loader, scan.header.schemaSha1))) return scan
  return segmentSeqOf(name) === expectSeq ? withNewHeader(loader, name, bytes, expectSeq) : null
}

const isKnown = ({ schemas }: Loader, schemaSha1: string) =>
  schemas.get(schemaSha1).then(
    () => true,
    (error) => {
      if (isMissing(error)) return false
      throw error
    },
  )

/** Frames vouch for themselves, their header doesn't: when it is damaged, the rest may be sound. */
async function withNewHeader(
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

async function currentFrames(loader: Loader, scan: SegmentScan): Promise<FrameRecord[]> {
  if (scan.header.schemaSha1 === SCHEMA_SHA1) return scan.frames
  const schema = await loader.schemas.get(scan.header.schemaSha1)
  return scan.frames.map((frame) => frame.withMessage(decodeWithSchemaBytes(schema, frame.message)))
}

async function readGeneration(
  { dir, schemas }: Loader,
  { snapshot, sha1 }: Generation,
): Promise<PackedSnapshot | null> {
  try {
    const packed = await readPackedSnapshot(join(dir, snapshot), sha1)
    // a file that came from another workspace brings the schema that its journal needs, too
    if (!packed.current) await schemas.put(packed.schema).catch(() => {})
    // a digest tells that the file is sound; else only reading it does
    if (!sha1 || !packed.deflated) await packed.message()
    return packed
  } catch {
    return null
  }
}

/** `store.json` is lost, or names documents that are: the folder tells the rest. */
async function rebuildState(
  loader: Loader,
  old: FileState | null,
): Promise<{ state: FileState; snapshot: PackedSnapshot }> {
  const { fileKey, dir, deviceOrdinal, log } = loader
  const names = (await readdir(dir).catch(() => [] as string[])).sort()
  const segments = names.filter((name) => segmentSeqOf(name) !== null)
  for (const name of names.filter((each) => snapshotSeqOf(each) !== null).reverse()) {
    const snapshot = await readGeneration(loader, { snapshot: name, snapshotSeq: 0, segments: [] })
    if (!snapshot) continue
    const snapshotSeq = snapshotSeqOf(name)!
    const table = NodeTable.fromMessage(decodeMessage(await snapshot.message()))
    const refs = new Set([...(old?.blobRefs ?? []), ...table.imageHashes()])
    // every session that ever wrote here counts: those of the snapshot by the layers they made
    let highest = Math.max(highestCounter(table, deviceOrdinal), (old?.sessions.nextLocal ?? 1) - 1)
    for (const segment of segments) {
      const scan = await readSegment(loader, segment, segmentSeqOf(segment)!)
      for (const frame of scan ? await currentFrames(loader, scan) : []) {
        const session = splitSessionId(frame.sessionID)
        if (session.deviceOrdinal === deviceOrdinal) highest = Math.max(highest, session.n)
        for (const id of messageImageHashes(decodeMessage(frame.message))) refs.add(id)
      }
    }
    const after = segments.filter((segment) => segmentSeqOf(segment)! > snapshotSeq)
    const sha1 = sha1Of(await readWhole(join(dir, name)))
    const state = newState(generation(snapshotSeq, sha1, after, table.derivedDataVersion), [...refs].sort())
    state.sessions.nextLocal = Math.max(highest + 1, await loader.afterBranches())
    // a branch whose block is unknown takes a new one
    if (loader.isBranch) state.sessions.blockEnd = old?.sessions.blockEnd ?? state.sessions.nextLocal
    log('warn', `rebuilt store.json of ${fileKey} from its directory`)
    return { state, snapshot }
  }
  throw new StoreError('corrupt', `file ${fileKey} has no ${old ? 'readable ' : ''}snapshot`)
}
