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

/** A damaged place in a journal, and the sound changes behind it. */
export interface Gap {
  /** The segments that are damaged or lie behind it. */
  segments: string[]
  later: FrameRecord[]
}

/** Null when nothing is behind the last change that was read. */
export async function findGap(loader: Loader, head: Head, segments: string[]): Promise<Gap | null> {
  const later = await soundChanges(loader, segments, head.lastSeq)
  return later.length > 0 ? { segments, later } : null
}

type Place = Pick<Loader, 'dir' | 'schemas'>

/** What can be read of the changes after a number, in their order. */
export async function soundChanges(place: Place, segments: string[], after: number): Promise<FrameRecord[]> {
  const changes: FrameRecord[] = []
  for (const name of segments) {
    for (const frame of await soundFrames(place, name)) {
      if (frame.seq > (changes.at(-1)?.seq ?? after)) changes.push(frame)
    }
  }
  return changes
}

/** All that can be read of a segment, whatever else is in it. */
async function soundFrames({ dir, schemas }: Place, name: string): Promise<FrameRecord[]> {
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
 * What lies behind a damaged place goes on in a new snapshot. Its last change keeps its number, so that a page that
 * still has the document open goes on, and with its next snapshot brings back even what is lost here.
 */
export async function bridge(loader: Loader, head: Head, { segments, later }: Gap, snapshot: PackedSnapshot) {
  const decoded = (frames: FrameRecord[]) => frames.map(({ message }) => decodeMessage(message))
  const start = decodeMessage(await snapshot.message())
  const table = acrossGap(start, decoded(head.fresh!.frames), decoded(later))
  await startAnew(loader, head, table, later.at(-1)!, async () => {
    for (const name of segments) await keepAside(join(loader.dir, name))
  })
}

/** A document becomes the head's snapshot, with nothing before and behind it. `keep` sees to what that makes unreachable. */
export async function startAnew(
  { dir, tmpDir }: Loader,
  head: Head,
  table: NodeTable,
  { seq, hlc }: { seq: number; hlc: string | null },
  keep: () => Promise<void>,
) {
  const bytes = encodeSnapshot(encodeMessage(table.toMessage({ keepDerived: true })))
  try {
    await keep()
    // its steps may need what is lost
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

const keepAside = (path: string) =>
  linkOrCopy(path, `${path}.damaged`).catch((error) => {
    if (!isMissing(error) && error.code !== 'EEXIST') throw error
  })
