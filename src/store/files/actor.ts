import type { Recovery } from '../../shared/store/index.ts'
import { BatchLedger, EditSessions } from '../batches.ts'
import type { FrameRecord } from '../disk/journal.ts'
import type { SegmentWriter } from '../disk/segment-writer.ts'
import type { PackedSnapshot } from '../disk/snapshot-file.ts'
import { SerialQueue } from '../queue.ts'
import { TreeKeeper } from '../tree-keeper.ts'
import type { FileState } from './state.ts'

/** The frames that a segment holds. */
export interface Span {
  segment: string
  first: number
  last: number
}

/** A file's state and journal as loaded. Everything that touches it runs in the file's queue. */
export class Head {
  /** The journal, oldest first, as far back as the previous generation's snapshot. */
  spans: Span[] = []
  lastSeq: number
  /** The stamp of the newest frame read; the clock goes on from it. */
  lastHlc: string | null = null
  readonly ledger = new BatchLedger()
  readonly tree = new TreeKeeper()
  /** Blob ids that the head refers to. */
  refs: Set<string>
  /** Those that came since the last snapshot was adopted. */
  pendingRefs = new Set<string>()
  stateDirty = false
  refsUnsaved = false
  writer: SegmentWriter | null = null
  /** Segment to the schema its messages were written under. */
  readonly segmentSchemas = new Map<string, string>()
  journalBytes = 0
  recovery: Recovery | null = null
  /** Why the repaired document couldn't be written: it can be looked at, but nothing may build on it. */
  unsaved: unknown = null
  /** What loading has read anyway, for the task that loaded. */
  fresh: { snapshot: PackedSnapshot | null; frames: FrameRecord[] } | null = null

  constructor(readonly state: FileState) {
    this.lastSeq = state.head.snapshotSeq
    this.refs = new Set(state.blobRefs)
  }
}

/** What the store process keeps in memory for one file. */
export class FileActor {
  readonly queue = new SerialQueue()
  readonly sessions = new EditSessions()
  head: Head | null = null
  /** The running fold of the journal into a snapshot; one at a time. */
  folding: Promise<unknown> | null = null
  /** Its conversion to the current schema was tried. */
  renewed = false
  lastFoldAt = 0
  syncTimer: unknown = null
  updatedAtTimer: unknown = null
  checkpointTimer: unknown = null
  checkpointDueSince = 0
  sizeBytes: number | null = null

  constructor(
    readonly key: string,
    readonly dir: string,
  ) {}
}
