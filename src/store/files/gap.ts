import { join } from 'node:path'
import type { NodeTable } from '../../shared/document/index.ts'
import { decodeMessage, encodeMessage, SCHEMA_SHA1 } from '../../shared/schema/index.ts'
import { atomicWrite, isMissing, linkOrCopy } from '../disk/atomic.ts'
import { decodeHeader, type FrameRecord, framesFrom } from '../disk/journal.ts'
import { readWhole } from '../disk/read.ts'
import { sha1Of } from '../disk/schemas.ts'
import {
  decodeWithSchemaBytes,
  encodeSnapshot,
  type PackedSnapshot,
  packedSnapshot,
} from '../disk/snapshot-file.ts'
import type { Head } from './actor.ts'
import type { Loader } from './load.ts'
import { acrossGap } from './salvage.ts'
import { generation, snapshotName } from './state.ts'
import { setUndoHistoryAside } from './undo-file.ts'

/** A damaged part of a journal with intact changes after it. */
export interface Gap {
  /** The segment files that are damaged, or come after the damage. */
  segments: string[]
  /** The intact changes after the damage. */
  later: FrameRecord[]
}

/** Looks for intact changes after the last one that could be read. Returns null if there are none. */
export async function findGap(loader: Loader, head: Head, segments: string[]): Promise<Gap | null> {
  const later = await soundChanges(loader, segments, head.lastSeq)
  return later.length > 0 ? { segments, later } : null
}

type JournalFolder = Pick<Loader, 'dir' | 'schemas'>

/** Returns all readable changes after a number, in order. */
export async function soundChanges(
  place: JournalFolder,
  segments: string[],
  afterSeq: number,
): Promise<FrameRecord[]> {
  const changes: FrameRecord[] = []
  for (const name of segments) {
    for (const frame of await readIntactFrames(place, name)) {
      if (frame.seq > (changes.at(-1)?.seq ?? afterSeq)) changes.push(frame)
    }
  }
  return changes
}

/** Returns all readable changes in a segment file. Damaged parts are skipped. */
async function readIntactFrames({ dir, schemas }: JournalFolder, name: string): Promise<FrameRecord[]> {
  let bytes: Uint8Array
  try {
    bytes = await readWhole(join(dir, name))
  } catch (error) {
    if (isMissing(error)) return []
    throw error
  }
  let schema: Uint8Array | null = null
  try {
    const { schemaSha1 } = decodeHeader(bytes)
    if (schemaSha1 !== SCHEMA_SHA1) schema = await schemas.get(schemaSha1)
  } catch {}
  return framesFrom(bytes, 0).flatMap((frame) => {
    try {
      const current = schema ? frame.withMessage(decodeWithSchemaBytes(schema, frame.message)) : frame
      decodeMessage(current.message)
      return [current]
    } catch {
      return []
    }
  })
}

/**
 * Replaces a damaged journal by a new snapshot with all intact changes. It keeps the number of the last change.
 * So an editor that still has the document open can continue, and its next snapshot even restores what was lost here.
 */
export async function bridge(loader: Loader, head: Head, { segments, later }: Gap, snapshot: PackedSnapshot) {
  const decoded = (frames: FrameRecord[]) => frames.map(({ message }) => decodeMessage(message))
  const start = decodeMessage(await snapshot.message())
  const table = acrossGap(start, decoded(head.fresh!.frames), decoded(later))
  await startAnew(loader, head, table, later.at(-1)!, async () => {
    for (const name of segments) await keepDamagedCopy(join(loader.dir, name))
  })
}

/**
 * Makes a document the file's new snapshot, with an empty journal. `saveUnusedFiles` must first save the files that aren't used
 * any more.
 */
export async function startAnew(
  { dir, tmpDir }: Loader,
  head: Head,
  table: NodeTable,
  { seq, hlc }: { seq: number; hlc: string | null },
  saveUnusedFiles: () => Promise<void>,
) {
  const bytes = encodeSnapshot(encodeMessage(table.toMessage({ keepDerived: true })))
  try {
    await saveUnusedFiles()
    // The steps of the undo history may need changes that are lost.
    await setUndoHistoryAside(dir)
    await atomicWrite(tmpDir, join(dir, snapshotName(seq)), bytes)
  } catch (error) {
    head.unsaved = error
  }
  for (const id of table.imageHashes()) head.refs.add(id)
  head.state.head = { ...generation(seq, sha1Of(bytes), [], table.derivedDataVersion), previous: null }
  head.spans = []
  head.lastSeq = seq
  head.lastHlc = hlc
  head.journalBytes = 0
  head.fresh = { snapshot: packedSnapshot(bytes), frames: [] }
  head.stateDirty = true
}

/** Keeps a damaged file under another name. */
const keepDamagedCopy = (path: string) =>
  linkOrCopy(path, `${path}.damaged`).catch((error) => {
    if (!isMissing(error) && error.code !== 'EEXIST') throw error
  })
