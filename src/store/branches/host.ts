import type { Person } from '../../shared/branches/reviews.ts'
import type { NodeTable } from '../../shared/document/index.ts'
import type { BranchRecord, FileMeta, SystemBatchKind, VersionRecord } from '../../shared/store/index.ts'
import type { Timers } from '../files/file-store.ts'
import type { Log } from '../log.ts'
import type { NewVersion } from '../versions.ts'

/** A merge that has begun: kept with the record, so that one cut short can be finished. */
export interface MergeUnderWay {
  /** the main file's head that the merge's batch follows */
  expectSeq: number
  preMergeVersionId: string
  title: string
  description: string | null
  by: Person
  at: number
}

export type BranchBase = BranchRecord['base']

/** An update from main that has begun. */
export interface UpdateUnderWay {
  /** the branch's head that the update's batch follows */
  expectSeq: number
  base: BranchBase
}

/** The last merge of a branch. */
export interface LastMerge {
  /** of its batch in the main file's journal */
  seq: number
  /** The main file is being taken back to before it. */
  undoing?: true
  /** What the record said of it, while it is undone: that can be undone too. */
  undone?: Pick<BranchRecord, 'mergedAt' | 'mergedBy' | 'mergeVersionId' | 'preMergeVersionId' | 'archivedAt'>
}

export interface StoredBranch extends BranchRecord {
  merging?: MergeUnderWay
  updating?: UpdateUnderWay
  /** Where the files parted, once an update moved the base on: older versions of the branch belong there. */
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

/** All that branches need of files, workspace, libraries and disk. */
export interface BranchHost extends Timers {
  now(): number
  log: Log
  user(): Person
  getMeta(fileKey: string): FileMeta | undefined
  /** Whether the file or a folder around it is in Trash. */
  isTrashed(fileKey: string): boolean
  metas(): Iterable<FileMeta>
  /** Whether nothing is left of a file: one whose record can't be read now may come back. */
  isGone(fileKey: string): Promise<boolean>
  patchMeta(fileKey: string, patch: Partial<FileMeta>): Promise<unknown>
  /** From now on a branch is a file of its own, and whose it was. */
  free(branchFileKey: string): Promise<void>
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
  /** What kind of batch stands in a file's journal; null when the file ends before it. */
  batchKindAt(fileKey: string, seq: number): Promise<string | null>
  /** Answers the first number of the block. */
  reserveSessionBlock(fileKey: string, size: number): Promise<number>
  createBranchFile(input: BranchFileInput): Promise<FileMeta>
  deleteBranchFile(fileKey: string): Promise<void>
  loadRecord(fileKey: string): Promise<StoredBranch | null>
  saveRecord(record: StoredBranch): Promise<void>
  /**
   * A branch keeps a base for each update, by the main file's number, and one without a number from where the files
   * parted: older versions of it belong to older bases.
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
