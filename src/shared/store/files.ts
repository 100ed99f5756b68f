import type { FileMeta } from './records.ts'

export type SessionBatchKind = 'edit' | 'undo' | 'redo' | 'restore'
/**
 * Batches that the store creates itself: changes from a shared file's live session, the merge of a branch into its main
 * file, and the update of a branch.
 */
export type SystemBatchKind = 'remote' | 'merge' | 'update'
export type BatchKind = SessionBatchKind | SystemBatchKind

/** The maximum size of an encoded message. Larger changes must be sent as several messages. */
export const MAX_BATCH_BYTES = 256 * 1024 * 1024

export interface ChangeBatch {
  sessionID: number
  /** The number of the batch in its session, starting with 1. */
  batchSeq: number
  /**
   * The number of the previous batch that wasn't rejected. The client sets it. If it is missing, the previous batch is
   * `batchSeq - 1`.
   */
  after?: number
  kind: SessionBatchKind
  label?: string
  /** The changes of layers, as an encoded `Message`. */
  message: Uint8Array
  blobRefsAdded?: string[]
  /** The time when the change was made, in milliseconds on the sender's clock. */
  wallClock?: number
  /** The number of the last journal entry that the sender's document contained when the change was made. */
  seen?: number
}

export interface Acknowledgement {
  seq: number
  hlc: string
  /**
   * Set if the store already had this batch, but no longer knows the number of the change. `seq` may then belong to
   * another change.
   */
  folded?: true
}

export interface FileChange {
  fileKey: string
  seq: number
  /** The session that made the change, or 0 if the store made it. */
  sessionID: number
  /** The number of the batch in its session. */
  batchSeq: number
  kind: BatchKind
  message: Uint8Array
}

export interface PageUi {
  [field: string]: unknown
}

/** The state of the editor's interface, which is stored with each file. */
export interface FileUi {
  currentPageId: string | null
  pages: Record<string, PageUi>
  leftPanelWidth: number
  rightPanelWidth: number
  [field: string]: unknown
}

/** What had to be repaired when a damaged file was opened. */
export interface Recovery {
  truncatedBytes: number
  droppedFrames: number
  fellBackTo: 'previous' | 'version' | null
  /** Set if the file was overwritten with an older copy from a backup. The newer state was saved as a version. */
  isSetBack?: true
}

export interface OpenOptions {
  mode: 'view' | 'edit'
  tabId?: string | null
  subscribe?: boolean
  /**
   * Requests the snapshot in advance, see `SnapshotAhead`. The client sets this number itself, to recognise the
   * snapshot when it arrives.
   */
  ahead?: number
  /** Used inside the store: receives the compressed snapshot if the file contains one. */
  onDeflated?: ((bytes: Uint8Array) => void) | undefined
}

/**
 * The compressed snapshot of a file that is being opened, sent before the response. The page can unpack it while the
 * store is still saving the new session's number. The snapshot in the response is empty then.
 */
export interface SnapshotAhead {
  ahead: number
  bytes: Uint8Array
}

export interface JournalEntry {
  seq: number
  kind: BatchKind
  /** The encoded changes. Several entries often share one buffer. */
  message: Uint8Array
}

export interface OpenedFile {
  meta: FileMeta
  mode: 'view' | 'edit'
  /** The number of the edit session, or 0 if the file was opened for viewing. */
  sessionID: number
  schema: Uint8Array
  snapshot: Uint8Array
  snapshotSeq: number
  derivedDataVersion: number
  journal: JournalEntry[]
  headSeq: number
  ui: FileUi | null
  recovery: Recovery | null
  /**
   * The undo history. Only present if the file is opened for editing and hasn't changed since the history was saved.
   */
  undoHistory?: Uint8Array
  /** Set if the user may view the file but not change it. */
  viewOnly?: true
}

export interface SnapshotSave {
  sessionID: number
  headSeq: number
  message: Uint8Array
  /**
   * Fields that were changed in this session, but whose changes the store has rejected, by layer. "*" means that the
   * layer was created or removed. The snapshot may lack the stored values of these fields.
   */
  refused?: [node: string, fields: string[]][]
}

export interface SnapshotAnswer {
  adopted: boolean
  /** The number of the last change that the store has. */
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
