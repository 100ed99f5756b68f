import {
  ApplyReport,
  BlobPool,
  decodeOlderMessage,
  messageImageHashes,
  NodeTable,
  restoreDocumentRoot,
  withoutDerived,
} from '../../shared/document/index.ts'
import {
  ByteBuffer,
  decodeMessage,
  encodeMessage,
  guidKey,
  type Message,
  type NodeChange,
} from '../../shared/schema/index.ts'
import type { SnapshotAnswer, SnapshotSave } from '../../shared/store/index.ts'
import { checkEngineSnapshot } from '../check-snapshot.ts'
import { isMissing } from '../disk/atomic-files.ts'
import { parseSegment } from '../disk/journal-format.ts'
import { readFileBytes } from '../disk/read-file.ts'
import { readSchemaUnlessCurrent, type SchemaCache, sha1Of } from '../disk/schemas.ts'
import { encodeSnapshot, readSnapshotFile } from '../disk/snapshot-file.ts'

export interface CompactionInput {
  snapshotPath: string
  snapshotSha1?: string
  snapshotSeq: number
  /** The segment files of the journal, oldest first. */
  segmentPaths: string[]
  schemasDir: string
  /** The number of the last change to include. */
  upTo: number
  /**
   * The complete document from an editor. It is used instead of merging the journal, unless it lacks something that the
   * files contain.
   */
  offer?: Pick<SnapshotSave, 'message' | 'refused'>
  /** Whether the stored document is damaged. `offer` is then accepted even if it lacks parts of the stored document. */
  isDamaged?: boolean
  /** Whether to return no snapshot if converting the document to the current schema would lose data. */
  onlyWhole?: boolean
}

export interface CompactionResult {
  /** The new snapshot file, or null if it would lose data. */
  snapshot: Uint8Array | null
  sha1: string
  blobRefs: string[]
  nodes: number
  frames: number
  derivedDataVersion: number
  anomalies: { missing: number; invalidClears: number; badBlobRefs: number }
  losses: SnapshotAnswer['losses'] | null
}

const SPARE_BYTES = 64 * 1024

/** Merges a journal into a new snapshot. It only reads files, so it can run on any thread. */
export async function compactJournal(input: CompactionInput): Promise<CompactionResult> {
  const { offer } = input
  if (!offer) return encodeResult(await mergeJournal(input), input)
  // Don't compare the editor's document with damaged files, because it contains more than they do.
  const head = input.isDamaged ? null : await mergeJournal(input).catch(nullIfDamaged)
  const { message, losses } = checkEngineSnapshot(offer, head?.table ?? new NodeTable())
  const snapshot = losses ? null : encodeSnapshot(offer.message)
  return {
    snapshot,
    sha1: snapshot ? sha1Of(snapshot) : '',
    blobRefs: [...messageImageHashes(message)].sort(),
    nodes: message.nodeChanges?.length ?? 0,
    frames: head?.frames ?? 0,
    derivedDataVersion: message.derivedDataVersion ?? 0,
    anomalies: countAnomalies(head?.report ?? new ApplyReport()),
    losses,
  }
}

/**
 * Turns the error of a damaged or missing file into null. Throws the error again if the file just can't be read at the
 * moment, because it may be intact.
 */
function nullIfDamaged(error: NodeJS.ErrnoException): null {
  if (error.syscall && !isMissing(error)) throw error
  return null
}

/** A document to which all changes of its journal were applied. */
interface MergedDocument {
  table: NodeTable
  report: ApplyReport
  frames: number
  /** Whether the conversion to the current schema lost nothing. */
  whole: boolean
  /** Approximate size of the encoded document, in bytes. */
  bytes: number
}

async function mergeJournal(input: CompactionInput): Promise<MergedDocument> {
  const { upTo } = input
  const before = await readSnapshotFile(input.snapshotPath, input.snapshotSha1)
  let bytesRead = before.message.length
  let whole = true
  const converted = (schema: Uint8Array, bytes: Uint8Array): Message => {
    const { message, report } = decodeOlderMessage(schema, bytes)
    whole &&= report.isLossless
    return message
  }
  const table = (input.offer ? NodeTable.fromMessage : createTableSharingNodes)(
    converted(before.schema, before.message),
  )
  const report = new ApplyReport()
  const schemas: SchemaCache = new Map()
  let expected = input.snapshotSeq + 1
  let frames = 0
  let damaged: string | null = null
  for (const path of input.segmentPaths) {
    if (expected > upTo) break
    const bytes = await readFileBytes(path)
    bytesRead += bytes.length
    const scan = parseSegment(bytes, expected)
    const schema = await readSchemaUnlessCurrent(input.schemasDir, scan.header.schemaSha1, schemas)
    for (const frame of scan.frames) {
      if (frame.seq > upTo) break
      table.apply(schema ? converted(schema, frame.message) : decodeMessage(frame.message), report)
      expected = frame.seq + 1
      frames++
    }
    // Only remember the damage. If the next segment file continues with the next change, nothing is missing.
    if (scan.badBytes > 0) damaged = path
  }
  if (expected <= upTo) {
    throw new Error(
      damaged
        ? `segment ${damaged} is damaged before seq ${upTo}`
        : `frames ${expected}..${upTo} are missing`,
    )
  }
  return { table, report, frames, whole, bytes: bytesRead }
}

function encodeResult(
  { table, report, frames, whole, bytes }: MergedDocument,
  input: CompactionInput,
): CompactionResult {
  // Allocate the whole buffer at once. If it grows step by step, it needs three times the memory.
  const buffer = new ByteBuffer(new Uint8Array(bytes + SPARE_BYTES))
  encodeMessage(consumeTableAsMessage(table), buffer)
  const snapshot = encodeSnapshot(buffer.data.subarray(0, buffer.position))
  return {
    snapshot: whole || !input.onlyWhole ? snapshot : null,
    sha1: sha1Of(snapshot),
    blobRefs: [...table.imageHashes()].sort(),
    nodes: table.size,
    frames,
    derivedDataVersion: table.derivedDataVersion,
    anomalies: countAnomalies(report),
    losses: null,
  }
}

const countAnomalies = ({ missing, invalidClears, badBlobRefs }: ApplyReport) => ({
  missing: missing.length,
  invalidClears,
  badBlobRefs,
})

/** Creates a table from a snapshot without copying its nodes. They keep their `phase`, which doesn't matter here. */
function createTableSharingNodes(document: Message): NodeTable {
  const { nodeChanges = [], blobs = [], derivedDataVersion = 0 } = restoreDocumentRoot(document)
  const table = new NodeTable()
  table.blobs = BlobPool.fromItems(blobs.map(({ bytes }) => bytes ?? new Uint8Array()))
  table.derivedDataVersion = derivedDataVersion
  for (const node of nodeChanges) {
    table.nodes.set(guidKey(node.guid!), derivedDataVersion ? node : withoutDerived(node))
  }
  return table
}

/**
 * Converts a table to a message without copying its records, because a large document would otherwise be in memory
 * twice. The table can't be used afterwards.
 */
function consumeTableAsMessage(table: NodeTable): Message {
  const dense = table.createMessageBlobs()
  const nodeChanges: NodeChange[] = []
  for (const node of table.snapshotNodes({ keepDerived: true }, dense)) {
    node.phase = 'CREATED'
    nodeChanges.push(node)
  }
  const message: Message = { type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges, blobs: dense.blobs }
  if (table.derivedDataVersion) message.derivedDataVersion = table.derivedDataVersion
  return message
}
