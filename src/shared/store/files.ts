import type { FileMeta } from './records.ts'

export type SessionBatchKind = 'edit' | 'undo' | 'redo' | 'restore'
/** Written by the store itself: a frame of the file's room, a merged branch, an updated branch. */
export type SystemBatchKind = 'remote' | 'merge' | 'update'
export type BatchKind = SessionBatchKind | SystemBatchKind

/** A larger message is refused: who has more to say sends several. */
export const MAX_BATCH_BYTES = 256 * 1024 * 1024

export interface ChangeBatch {
  sessionID: number
  /** 1, 2, … within the session. */
  batchSeq: number
  /** The batch before this one; absent for `batchSeq - 1`. The client fills it in when a number was left out. */
  after?: number
  kind: SessionBatchKind
  label?: string
  /** An encoded `Message` of node changes. */
  message: Uint8Array
  blobRefsAdded?: string[]
  /** Milliseconds on the sender's clock. */
  wallClock?: number
  /** Up to this entry of the journal the sender's document had everything when it made the change. */
  seen?: number
}

export interface Acknowledgement {
  seq: number
  hlc: string
  /** The change was in the journal before, and its own number is no longer known: this one may be somebody else's. */
  folded?: true
}

export interface FileChange {
  fileKey: string
  seq: number
  /** 0 for a batch that the store wrote. */
  sessionID: number
  /** Its number within the session. */
  batchSeq: number
  kind: BatchKind
  message: Uint8Array
}

export interface PageUi {
  [field: string]: unknown
}

/** What the editor keeps of its own state beside a file. */
export interface FileUi {
  currentPageId: string | null
  pages: Record<string, PageUi>
  leftPanelWidth: number
  rightPanelWidth: number
  [field: string]: unknown
}

export interface Recovery {
  truncatedBytes: number
  droppedFrames: number
  fellBackTo: 'previous' | 'version' | null
  /** It is as a backup had it that was copied over a newer one, which is a version now. */
  isSetBack?: true
}

export interface OpenOptions {
  mode: 'view' | 'edit'
  tabId?: string | null
  subscribe?: boolean
  /** Asks for a `SnapshotAhead` with this number. The client sees to this by itself. */
  ahead?: number
  /** The server's side of that: takes the snapshot as raw deflate, where the file has it so. */
  onDeflated?: ((bytes: Uint8Array) => void) | undefined
}

/**
 * The snapshot of a file that is being opened, as raw deflate; that in the answer is empty then. A page unpacks it
 * while the store still waits for the disk to take the new session's number.
 */
export interface SnapshotAhead {
  ahead: number
  bytes: Uint8Array
}

export interface JournalEntry {
  seq: number
  kind: BatchKind
  /** Often a part of a buffer that other entries share. */
  message: Uint8Array
}

export interface OpenedFile {
  meta: FileMeta
  mode: 'view' | 'edit'
  /** 0 in view mode. */
  sessionID: number
  schema: Uint8Array
  snapshot: Uint8Array
  snapshotSeq: number
  derivedDataVersion: number
  journal: JournalEntry[]
  headSeq: number
  ui: FileUi | null
  recovery: Recovery | null
  /** Only for an edit open at the head it was kept for. */
  undoHistory?: Uint8Array
  /** Its person may look at it, but not change it. */
  viewOnly?: true
}

export interface SnapshotSave {
  sessionID: number
  headSeq: number
  message: Uint8Array
  /**
   * The fields that refused changes set or cleared, by node, with "*" for a node made or removed: there the snapshot
   * may lack what the head holds.
   */
  refused?: [node: string, fields: string[]][]
}

export interface SnapshotAnswer {
  adopted: boolean
  /** The store's head. */
  seq: number
  refused?: 'loses-data'
  losses?: { missingNodes: number; droppedFields: Record<string, number>; examples: string[] }
}

export type VersionKind =
  'autosave' | 'named' | 'restore' | 'import' | 'publish' | 'branch' | 'merge' | 'update'

export interface VersionRecord {
  id: string
  kind: VersionKind
  title: string | null
  description: string | null
  createdAt: number
  seq: number
  sizeBytes: number
  blobRefs: string[]
  restoredFrom: string | null
  libraryVersion: number | null
  derivedDataVersion?: number
  editors?: string[]
}

export interface VersionInput {
  kind?: 'named' | 'restore'
  title?: string | null
  description?: string | null
  restoredFrom?: string | null
}

export type BlobKind = 'image' | 'media' | 'other'

export interface StoragePart {
  kind: 'document' | 'images' | 'media' | 'versions' | 'previews' | 'thumbnail' | 'other'
  bytes: number
  count?: number
}

export interface ActivityEntry {
  id: string
  at: number
  kind:
    | 'created'
    | 'imported'
    | 'version'
    | 'restored'
    | 'published'
    | 'branch'
    | 'merged'
    | 'edited'
    | 'preview'
  action: string
  actor: null
  detail: string | null
  count?: number
  source: 'local'
}

export interface FileDetails {
  fileKey: string
  storage: StoragePart[]
  totalBytes: number
  documentHere: boolean
  versions: { total: number; named: number; autosaves: number; latestAt: number | null }
  lastEditAt: number | null
  missingImages: number
  activity: ActivityEntry[]
}
