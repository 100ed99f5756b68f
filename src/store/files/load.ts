import { copyFile, readdir, readFile, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { messageImageHashes, NodeTable } from '../../shared/document/index.ts'
import { decodeMessage, SCHEMA_SHA1, splitSessionId } from '../../shared/schema/index.ts'
import { StoreError } from '../../shared/store/index.ts'
import { highestCounter } from '../counters.ts'
import { isMissing, readJsonOrNull } from '../disk/atomic.ts'
import { type FrameRecord, type SegmentScan, scanSegment } from '../disk/journal.ts'
import { type SchemaRegistry, sha1Of } from '../disk/schemas.ts'
import { cutSegment } from '../disk/segment-writer.ts'
import { currentMessageBytes, decodeWithSchemaBytes, readSnapshotFile } from '../disk/snapshot-file.ts'
import type { Log } from '../log.ts'
import { Head } from './actor.ts'
import {
  type FileState,
  type Generation,
  generation,
  newState,
  segmentName,
  segmentSeqOf,
  snapshotSeqOf,
} from './state.ts'

export interface Loader {
  fileKey: string
  dir: string
  schemas: SchemaRegistry
  deviceOrdinal: number
  /** A branch's working file takes its session numbers from reserved blocks. */
  isBranch: boolean
  log: Log
}

/**
 * Reads a file's state, checks its snapshot and indexes its journal. What is damaged is set aside, never
 * deleted, and the rest is used: `recovery` tells what was lost.
 */
export async function loadHead(loader: Loader): Promise<Head> {
  const { state, snapshot, fellBack } = await readDocument(loader)
  const head = new Head(state)
  head.stateDirty = fellBack
  if (fellBack) head.recovery = { truncatedBytes: 0, droppedFrames: 0, fellBackTo: 'previous' }
  await indexPrevious(loader, head)
  head.fresh = { snapshot, frames: await readJournal(loader, head) }
  for (const [id, last] of Object.entries(state.sessions.lastBatchSeq)) head.ledger.raise(Number(id), last)
  if (head.recovery) loader.log('warn', `${loader.fileKey}: recovered at seq ${head.lastSeq}`, head.recovery)
  return head
}

/** The previous generation's frames serve subscribers that are a little behind. */
async function indexPrevious({ dir }: Loader, head: Head) {
  const { previous, snapshotSeq } = head.state.head
  if (!previous) return
  head.lastSeq = previous.snapshotSeq
  for (const name of previous.segments) {
    const scan = await readSegment(dir, name, head.lastSeq + 1, false)
    if (!scan) break
    index(head, name, scan)
  }
  if (head.lastSeq === snapshotSeq) return
  // frames before a gap say nothing about those after it
  head.frames = []
  head.lastSeq = snapshotSeq
}

async function readJournal(loader: Loader, head: Head): Promise<FrameRecord[]> {
  const { dir } = loader
  const { segments } = head.state.head
  const frames: FrameRecord[] = []
  for (let i = 0; ; i++) {
    if (i === segments.length) {
      // a folder that was copied while it was written to may know less than its journal holds
      const next = segmentName(head.lastSeq + 1)
      const unlisted = segments.includes(next) ? null : await readSegment(dir, next, head.lastSeq + 1, false)
      if (!unlisted?.frames.length) return frames
      segments.push(next)
      head.stateDirty = true
    }
    const name = segments[i]!
    const scan = await readSegment(dir, name, head.lastSeq + 1)
    if (!scan) {
      await setAside(loader, head, segments.splice(i))
      return frames
    }
    index(head, name, scan)
    frames.push(...(await currentFrames(loader, scan)))
    head.journalBytes += scan.goodLength
    if (scan.badBytes === 0) continue
    await copyFile(join(dir, name), join(dir, `${name}.damaged`))
    await cutSegment(join(dir, name), scan.goodLength)
    note(head, scan.badBytes, scan.droppedFrames)
    // a torn tail is harmless when the journal goes on right behind it
    const next = segments[i + 1]
    if (next === undefined || segmentSeqOf(next) === head.lastSeq + 1) continue
    await setAside(loader, head, segments.splice(i + 1))
    return frames
  }
}

function index(head: Head, segment: string, scan: SegmentScan) {
  head.segmentSchemas.set(segment, scan.header.schemaSha1)
  for (const { seq, offset, size, sessionID, batchSeq, hlc } of scan.frames) {
    head.frames.push({ seq, segment, offset, size })
    head.lastSeq = seq
    head.lastHlc = hlc
    if (sessionID) head.ledger.note(sessionID, batchSeq, { seq, hlc })
  }
}

function note(head: Head, truncatedBytes: number, droppedFrames: number) {
  head.recovery ??= { truncatedBytes: 0, droppedFrames: 0, fellBackTo: null }
  head.recovery.truncatedBytes += truncatedBytes
  head.recovery.droppedFrames += droppedFrames
}

/** Segments behind a damaged place: their changes were made to a document that can't be had any more. */
async function setAside(loader: Loader, head: Head, names: string[]) {
  head.stateDirty = true
  for (const name of names) {
    const path = join(loader.dir, name)
    try {
      const bytes = await readFile(path)
      note(head, bytes.length, countFrames(bytes))
      await rename(path, `${path}.dropped`)
    } catch (error) {
      if (!isMissing(error)) throw error
    }
  }
}

function countFrames(bytes: Uint8Array): number {
  try {
    const scan = scanSegment(bytes, undefined, false)
    return scan.frames.length + scan.droppedFrames
  } catch {
    return 0
  }
}

/** Null for a segment that is missing, no segment, or starts at another number. */
async function readSegment(
  dir: string,
  name: string,
  expectSeq: number,
  bodies = true,
): Promise<SegmentScan | null> {
  let bytes: Uint8Array
  try {
    bytes = await readFile(join(dir, name))
  } catch (error) {
    if (isMissing(error)) return null
    throw error
  }
  try {
    const scan = scanSegment(bytes, expectSeq, bodies)
    return scan.header.baseSeq === expectSeq ? scan : null
  } catch {
    return null
  }
}

async function currentFrames(loader: Loader, scan: SegmentScan): Promise<FrameRecord[]> {
  if (scan.header.schemaSha1 === SCHEMA_SHA1) return scan.frames
  const schema = await loader.schemas.get(scan.header.schemaSha1)
  return scan.frames.map((frame) => ({ ...frame, message: decodeWithSchemaBytes(schema, frame.message) }))
}

interface StoredDocument {
  state: FileState
  snapshot: Uint8Array
  fellBack: boolean
}

/** The state with its snapshot, or with the previous generation's when that can't be read: the journal has the rest. */
async function readDocument(loader: Loader): Promise<StoredDocument> {
  const { dir, fileKey, log } = loader
  const state = await readJsonOrNull<FileState>(join(dir, 'store.json'))
  if (!state?.head?.snapshot) return rebuilt(loader, null)
  const { previous, ...current } = state.head
  const snapshot = await readGeneration(dir, current)
  if (snapshot) return { state, snapshot, fellBack: false }
  log('warn', `${fileKey}: ${current.snapshot} can't be read`)
  const older = previous && (await readGeneration(dir, previous))
  if (!older) return rebuilt(loader, state)
  await rename(join(dir, current.snapshot), join(dir, `${current.snapshot}.damaged`)).catch(() => {})
  state.head = { ...previous, segments: [...previous.segments, ...current.segments], previous: null }
  return { state, snapshot: older, fellBack: true }
}

async function readGeneration(dir: string, { snapshot, sha1 }: Generation): Promise<Uint8Array | null> {
  try {
    return currentMessageBytes(await readSnapshotFile(join(dir, snapshot), sha1))
  } catch {
    return null
  }
}

/** `store.json` is lost, or names documents that are: the folder tells the rest. */
async function rebuilt(loader: Loader, old: FileState | null): Promise<StoredDocument> {
  const { fileKey, dir, deviceOrdinal, log } = loader
  const names = (await readdir(dir).catch(() => [] as string[])).sort()
  const segments = names.filter((name) => segmentSeqOf(name) !== null)
  for (const name of names.filter((each) => snapshotSeqOf(each) !== null).reverse()) {
    const snapshot = await readGeneration(dir, { snapshot: name, snapshotSeq: 0, segments: [] })
    if (!snapshot) continue
    const snapshotSeq = snapshotSeqOf(name)!
    const table = NodeTable.fromMessage(decodeMessage(snapshot))
    const refs = new Set([...(old?.blobRefs ?? []), ...table.imageHashes()])
    // every session that ever wrote here counts: those of the snapshot by the layers they made
    let highest = Math.max(highestCounter(table, deviceOrdinal), (old?.sessions.nextLocal ?? 1) - 1)
    for (const segment of segments) {
      const scan = await readSegment(dir, segment, segmentSeqOf(segment)!)
      for (const frame of scan ? await currentFrames(loader, scan) : []) {
        const session = splitSessionId(frame.sessionID)
        if (session.deviceOrdinal === deviceOrdinal) highest = Math.max(highest, session.n)
        for (const id of messageImageHashes(decodeMessage(frame.message))) refs.add(id)
      }
    }
    const after = segments.filter((segment) => segmentSeqOf(segment)! > snapshotSeq)
    const sha1 = sha1Of(await readFile(join(dir, name)))
    const state = newState(generation(snapshotSeq, sha1, after, table.derivedDataVersion), [...refs].sort())
    state.sessions.nextLocal = highest + 1
    // a branch whose block is unknown takes a new one
    if (loader.isBranch) state.sessions.blockEnd = old?.sessions.blockEnd ?? state.sessions.nextLocal
    log('warn', `rebuilt store.json of ${fileKey} from its directory`)
    return { state, snapshot, fellBack: false }
  }
  throw new StoreError('corrupt', `file ${fileKey} has no ${old ? 'readable ' : ''}snapshot`)
}
