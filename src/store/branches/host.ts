import type { Person } from '../../shared/branches/reviews.ts'
import type { NodeTable } from '../../shared/document/index.ts'
import type { BranchRecord, FileMeta, SystemBatchKind, VersionRecord } from '../../shared/store/index.ts'
import type { Timers } from '../files/file-store.ts'
import type { Log } from '../log.ts'
import type { NewVersion } from '../versions.ts'

/** A merge that has started. It is saved in the branch's record, so that an interrupted merge can be finished. */
export interface MergeUnderWay {
  /** Number of the main file's last change before the merge. */
  expectSeq: number
  preMergeVersionId: string
  title: string
  description: string | null
  by: Person
  at: number
}

export type BranchBase = BranchRecord['base']

/** An update from the main file that has started. It is saved like `MergeUnderWay`. */
export interface UpdateUnderWay {
  /** Number of the branch's last change before the update. */
  expectSeq: number
  base: BranchBase
}

/** A branch's latest merge into the main file. */
export interface LastMerge {
  /** Number of the merge in the main file's journal. */
  seq: number
  /** Set while the main file is being restored to its state before the merge. */
  undoing?: true
  /** Fields of the branch's record from before the merge was undone. They are restored if the user redoes the merge. */
  undone?: Pick<BranchRecord, 'mergedAt' | 'mergedBy' | 'mergeVersionId' | 'preMergeVersionId' | 'archivedAt'>
}

export interface StoredBranch extends BranchRecord {
  merging?: MergeUnderWay
  updating?: UpdateUnderWay
  /**
   * The state of the main file from which the branch was created. Set once an update has replaced `base`. Older
   * versions of the branch are still compared with this state.
   */
  point?: BranchBase
  merge?: LastMerge
}

export interface BranchFileInput {
  fromFileKey: string
  versionId: string
  name: string
  folderId: string | null
  enabledLibraries: string[]
  branch: { mainFileKey: string; name: string; status: string }
  sessions: { start: number; end: number }
}

/** Everything that the branch service needs from the rest of the store. */
export interface BranchHost extends Timers {
  now(): number
  log: Log
  user(): Person
  getMeta(fileKey: string): FileMeta | undefined
  /** Whether the file or one of its parent folders is in Trash. */
  isTrashed(fileKey: string): boolean
  allFileRecords(): Iterable<FileMeta>
  /**
   * Whether a file was deleted for good, so that its folder no longer exists. If only its record can't be read, returns
   * false, since the file may become readable again.
   */
  isDeleted(fileKey: string): Promise<boolean>
  patchMeta(fileKey: string, patch: Partial<FileMeta>): Promise<unknown>
  /** Turns a branch into a separate file with the same owner. */
  turnIntoSeparateFile(branchFileKey: string): Promise<void>
  flush(fileKey: string): Promise<void>
  headTable(fileKey: string): Promise<{ table: NodeTable; seq: number }>
  headSeq(fileKey: string): Promise<number>
  addVersion(fileKey: string, version: NewVersion): Promise<VersionRecord>
  dropVersion(fileKey: string, id: string): Promise<void>
  appendSystem(
    fileKey: string,
    message: Uint8Array,
    options: { kind: SystemBatchKind; label: string; expectSeq: number; blobRefsAdded: string[] },
  ): Promise<unknown>
  /** Returns the kind of a change in a file's journal, or null if the file has fewer changes. */
  batchKindAt(fileKey: string, seq: number): Promise<string | null>
  /** Reserves `size` session numbers of a file and returns the first. */
  reserveSessionBlock(fileKey: string, size: number): Promise<number>
  createBranchFile(input: BranchFileInput): Promise<FileMeta>
  deleteBranchFile(fileKey: string): Promise<void>
  loadRecord(fileKey: string): Promise<StoredBranch | null>
  saveRecord(record: StoredBranch): Promise<void>
  /**
   * Saves a base: the state of the main file with which merges compare the branch. The base from the branch's creation
   * is saved without `mainSeq`. Each update adds another base, saved under the number of the main file's last change.
   */
  writeBaseFromVersion(
    branchFileKey: string,
    mainFileKey: string,
    versionId: string,
    mainSeq?: number,
  ): Promise<void>
  writeBase(branchFileKey: string, snapshot: Uint8Array, mainSeq?: number): Promise<void>
  readBase(branchFileKey: string, mainSeq?: number): Promise<NodeTable>
  libraryVersionOf(libraryKey: string, assetKey: string, versionHash: string): Promise<number | null>
}
