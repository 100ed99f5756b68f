import type { Recovery } from '../../shared/store/index.ts'
import { BatchLedger, EditSessions } from '../batches.ts'
import type { FrameRecord } from '../disk/journal-format.ts'
import type { SegmentWriter } from '../disk/segment-writer.ts'
import type { PackedSnapshot } from '../disk/snapshot-file.ts'
import { SerialQueue } from '../serial-queue.ts'
import { TreeRepairer } from '../tree-keeper.ts'
import type { FileState } from './file-state.ts'

/** The range of changes in one segment file of a journal, by their numbers. */
export interface SegmentRange {
  segment: string
  first: number
  last: number
}

/**
 * The state of one file as loaded from disk, including an index of its journal. May only be used in tasks of the file's
 * queue.
 */
export class LoadedDocument {
  /** The journal's segment files, oldest first. They go back to the snapshot before the current one. */
  segmentRanges: SegmentRange[] = []
  lastSeq: number
  /** Clock stamp of the latest change. New stamps must be later. */
  lastClockStamp: string | null = null
  readonly savedBatches = new BatchLedger()
  readonly treeKeeper = new TreeRepairer()
  /** Ids of the images and videos that the document uses. */
  refs: Set<string>
  /** The ids in `refs` that were added since the last snapshot. */
  newMediaIds = new Set<string>()
  /** Whether `state` has changes that aren't saved yet. */
  hasUnsavedState = false
  /** Whether `refs` contains ids that aren't saved yet. */
  hasUnsavedMediaIds = false
  writer: SegmentWriter | null = null
  /** For each segment file, the digest of the schema with which its changes were written. */
  readonly segmentSchemas = new Map<string, string>()
  journalBytes = 0
  recovery: Recovery | null = null
  /** The error that prevented a repaired document from being saved. The file can then be viewed, but not changed. */
  saveError: unknown = null
  /** Data that was read while loading. The task that caused the loading can use it instead of reading it again. */
  dataJustRead: { snapshot: PackedSnapshot | null; frames: FrameRecord[] } | null = null

  constructor(readonly state: FileState) {
    this.lastSeq = state.head.snapshotSeq
    this.refs = new Set(state.blobRefs)
  }
}

/** Everything that the store keeps in memory for one file. */
export class FileInMemory {
  readonly queue = new SerialQueue()
  readonly sessions = new EditSessions()
  head: LoadedDocument | null = null
  /** The running compaction, which merges the journal into a new snapshot. Only one runs at a time. */
  compaction: Promise<unknown> | null = null
  /** Whether converting the file to the current schema was already tried. It isn't tried a second time. */
  wasConversionTried = false
  lastCompactionAt = 0
  syncTimer: unknown = null
  updatedAtTimer: unknown = null
  autosaveTimer: unknown = null
  autosaveDueSince = 0
  sizeBytes: number | null = null

  constructor(
    readonly key: string,
    readonly dir: string,
  ) {}
}
