import type { NodeTable } from '../../shared/document/index.ts'
import type { BranchRecord, FileMeta, SystemBatchKind, VersionRecord } from '../../shared/store/index.ts'
import type { Timers } from '../files/file-store.ts'
import type { Log } from '../log.ts'
import type { NewVersion } from '../versions.ts'
import type { Person } from './reviews.ts'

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

export type StoredBranch = BranchRecord & { merging?: MergeUnderWay }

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
  patchMeta(fileKey: string, patch: Partial<FileMeta>): Promise<unknown>
  flush(fileKey: string): Promise<void>
  headTable(fileKey: string): Promise<{ table: NodeTable; seq: number }>
  headSeq(fileKey: string): Promise<number>
  addVersion(fileKey: string, version: NewVersion): Promise<VersionRecord>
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
  /** Both write beside the old base and rename over it: a branch without a base can never be merged. */
  writeBaseFromVersion(branchFileKey: string, mainFileKey: string, versionId: string): Promise<void>
  writeBase(branchFileKey: string, snapshot: Uint8Array): Promise<void>
  readBase(branchFileKey: string): Promise<NodeTable>
  libraryVersionOf(libraryKey: string, assetKey: string, versionHash: string): Promise<number | null>
}
