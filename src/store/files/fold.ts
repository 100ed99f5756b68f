/*
 * Rebuilds a document by applying journal frames, oldest first, to the table of an earlier
 * snapshot, and returns the bytes and figures of a new one. Nothing is written here, so storing
 * the result is up to the caller. The frames have to reach `upTo` without damage before it,
 * otherwise the fold throws. An offered engine document is compared with the finished table, so
 * the journal is folded even when there is an offer.
 */
import { readFile } from 'node:fs/promises'
import { ApplyReport, messageImageHashes, NodeTable } from '../../shared/document/index.ts'
import { decodeMessage, encodeMessage } from '../../shared/schema/index.ts'
import type { SnapshotAnswer } from '../../shared/store/index.ts'
import { decodeWithSchema } from '../disk/foreign.ts'
import { scanSegment } from '../disk/journal.ts'
import { type SchemaCache, schemaBytes, sha1Of } from '../disk/schemas.ts'
import { currentMessage, encodeSnapshot, readSnapshotFile } from '../disk/snapshot-file.ts'
import { checkEngineSnapshot } from '../snapshots.ts'

export interface FoldInput {
  snapshotPath: string
  snapshotSha1?: string
  snapshotSeq: number
  /** Oldest first. */
  segmentPaths: string[]
  schemasDir: string
  /** The last frame to fold in. */
  upTo: number
  /** An engine's whole document, to be taken in place of the folded one unless it would lose something. */
  offer?: Uint8Array
}

export interface FoldOutput {
  /** The new snapshot's file; null when the offer was refused. */
  snapshot: Uint8Array | null
  sha1: string
  blobRefs: string[]
  nodes: number
  frames: number
  derivedDataVersion: number
  anomalies: { missing: number; invalidClears: number; badBlobRefs: number }
  /**
   * Null both when there was no offer and when the offer was accepted.
   */
  losses: SnapshotAnswer['losses'] | null
}

/** Folds a journal into a new snapshot. Reads files alone, so that any thread can do it. */
export async function foldFiles(input: FoldInput): Promise<FoldOutput> {
  const { upTo } = input
  const table = NodeTable.fromMessage(
    currentMessage(await readSnapshotFile(input.snapshotPath, input.snapshotSha1)),
  )
  const report = new ApplyReport()
  const schemas: SchemaCache = new Map()
  // The next number needed. With a snapshot at 10 and `upTo` 12, frames 11 and 12 are applied,
  // `expected` ends at 13, and later segments aren't read.
  let expected = input.snapshotSeq + 1
  let frames = 0
  for (const path of input.segmentPaths) {
    if (expected > upTo) break
    const scan = scanSegment(await readFile(path), expected)
    const schema = await schemaBytes(input.schemasDir, scan.header.schemaSha1, schemas)
    for (const frame of scan.frames) {
      if (frame.seq > upTo) break
      const message = schema ? decodeWithSchema(schema, frame.message).message : decodeMessage(frame.message)
      table.apply(message, report)
      expected = frame.seq + 1
      frames++
    }
    // Damage after `upTo` doesn't matter, because the frames needed were already applied.
    if (scan.badBytes > 0 && expected <= upTo)
      throw new Error(`segment ${path} is damaged before seq ${upTo}`)
  }
  // Also catches segments that simply end too early: if 11 is the last frame and `upTo` is 12,
  // this reports 12..12.
  if (expected <= upTo) throw new Error(`frames ${expected}..${upTo} are missing`)

  const anomalies = {
    missing: report.missing.length,
    invalidClears: report.invalidClears,
    badBlobRefs: report.badBlobRefs,
  }
  if (input.offer) {
    const { message, losses } = checkEngineSnapshot(input.offer, table)
    const snapshot = losses ? null : encodeSnapshot(input.offer)
    // The image ids, node count and derived data version describe the offered document, even if it
    // was refused. `frames` and `anomalies` still come from the fold.
    return {
      snapshot,
      sha1: snapshot ? sha1Of(snapshot) : '',
      blobRefs: [...messageImageHashes(message)].sort(),
      nodes: message.nodeChanges?.length ?? 0,
      frames,
      derivedDataVersion: message.derivedDataVersion ?? 0,
      anomalies,
      losses,
    }
  }
  const snapshot = encodeSnapshot(encodeMessage(table.toMessage({ keepDerived: true })))
  return {
    snapshot,
    sha1: sha1Of(snapshot),
    blobRefs: [...table.imageHashes()].sort(),
    nodes: table.size,
    frames,
    derivedDataVersion: table.derivedDataVersion,
    anomalies,
    losses: null,
  }
}
