import type { MergeChunk, MergeConflict, MergeDirection, MergeSide, MergeStats } from '../merge/index.ts'
import type { OpenedFile, VersionRecord } from './files.ts'

export type BranchStatus = 'active' | 'archived' | 'merged'
export type BranchTab = 'active' | 'archived' | 'yours'
export type ReviewVerdict = 'approved' | 'changes-suggested'

export interface BranchReviewer {
  userId: string
  name: string | null
  verdict: 'pending' | ReviewVerdict
  comment: string
  at: number | null
}

export interface BranchReview {
  id: string
  state: 'in-review' | ReviewVerdict | 'closed'
  requestedBy: string | null
  description: string
  createdAt: number
  reviewers: BranchReviewer[]
}

/** A branch of a file. The branch is stored as a separate file, and this record connects it to the main file. */
export interface BranchRecord {
  branchFileKey: string
  mainFileKey: string
  /** The key of the main file at the service. Null if the branch exists only on this device. */
  mainKey: string | null
  /** The key of the branch's file at the service. Null if the branch exists only on this device. */
  branchKey: string | null
  name: string
  createdBy: { id: string | null; name: string | null }
  createdAt: number
  status: BranchStatus
  /** The state of the main file from which the branch was created or last updated. */
  base: { mainSeq: number; mainVersionId: string | null; at: number }
  mainSeenSeq: number
  archivedAt: number | null
  mergedAt: number | null
  mergedBy: string | null
  /** The version of the main file that the merge created. */
  mergeVersionId: string | null
  /** The version of the main file from right before the merge, for undoing it. */
  preMergeVersionId?: string | null
  review: BranchReview | null
}

export type BranchEvent =
  /** `branch.merging` is sent right before the main file receives the changes. */
  | { type: 'branch.updated' | 'branch.merging' | 'branch.merged'; branch: BranchRecord }
  | { type: 'branch.main-changed'; branchFileKey: string; mainHeadSeq: number }

/** One side's value in a merge conflict, or null if that side has none. */
export type ConflictValue = { value: unknown } | null

export type PreviewConflict = Omit<MergeConflict, MergeSide | 'base'> &
  Record<MergeSide | 'base', ConflictValue>

export interface MergePreview {
  previewId: string
  direction: MergeDirection
  mainHeadSeq: number
  branchHeadSeq: number
  chunks: MergeChunk[]
  conflicts: PreviewConflict[]
  unresolved: string[]
  stats: MergeStats
}

/** Which side the user has chosen for each conflict, by the conflict's id. */
export type Picks = Readonly<Record<string, MergeSide>>

export interface BranchesRepository {
  create(mainFileKey: string, name: string): Promise<BranchRecord>
  list(mainFileKey: string, tab: BranchTab): Promise<BranchRecord[]>
  get(branchFileKey: string): Promise<BranchRecord>
  rename(branchFileKey: string, name: string): Promise<BranchRecord>
  archive(branchFileKey: string): Promise<BranchRecord>
  restore(branchFileKey: string): Promise<BranchRecord>
  /** Tells whether the main file has changed since the branch was created or last updated. */
  mainStatus(branchFileKey: string): Promise<{ changed: boolean; mainHeadSeq: number; baseSeq: number }>
  preview(branchFileKey: string, direction: MergeDirection, picks?: Picks): Promise<MergePreview>
  /**
   * Opens one side of a merge, or the merged result, for viewing. `picks` replaces the choices made for the preview.
   */
  openSide(previewId: string, side: 'base' | 'merged' | MergeSide, picks?: Picks): Promise<OpenedFile>
  applyUpdate(branchFileKey: string, input: { previewId: string; resolutions?: Picks }): Promise<BranchRecord>
  merge(
    branchFileKey: string,
    input: { previewId: string; resolutions?: Picks; title?: string; description?: string },
  ): Promise<{ branch: BranchRecord; version: VersionRecord }>
  requestReview(
    branchFileKey: string,
    input: { reviewerIds: string[]; description?: string },
  ): Promise<BranchReview>
  answerReview(
    branchFileKey: string,
    input: { verdict: ReviewVerdict; comment?: string },
  ): Promise<BranchReview>
  withdrawReview(branchFileKey: string): Promise<BranchReview>
  closeReview(branchFileKey: string): Promise<BranchReview>
  /**
   * Marks a merged branch as active again. Call it with "begin" before the main file is restored to the version before
   * the merge, and without a step afterwards.
   */
  undoMerge(branchFileKey: string, step?: 'begin'): Promise<BranchRecord>
}
