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

/** Ties a branch's own file to its main file. */
export interface BranchRecord {
  branchFileKey: string
  mainFileKey: string
  /** Rooms of both files; null for a branch on this computer. */
  mainKey: string | null
  branchKey: string | null
  name: string
  createdBy: { id: string | null; name: string | null }
  createdAt: number
  status: BranchStatus
  /** Where the files parted, or where the branch was last updated. */
  base: { mainSeq: number; mainVersionId: string | null; at: number }
  mainSeenSeq: number
  archivedAt: number | null
  mergedAt: number | null
  mergedBy: string | null
  /** The main file's versions after the merge and just before it. */
  mergeVersionId: string | null
  preMergeVersionId?: string | null
  review: BranchReview | null
}

export type BranchEvent =
  /** `merging`: right before the main file gets the changes. */
  | { type: 'branch.updated' | 'branch.merging' | 'branch.merged'; branch: BranchRecord }
  | { type: 'branch.main-changed'; branchFileKey: string; mainHeadSeq: number }

/** A value of a conflict as pages get it; null where a side has none. */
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

/** The picks of a merge by conflict. */
export type Picks = Readonly<Record<string, MergeSide>>

export interface BranchesRepository {
  create(mainFileKey: string, name: string): Promise<BranchRecord>
  list(mainFileKey: string, tab: BranchTab): Promise<BranchRecord[]>
  get(branchFileKey: string): Promise<BranchRecord>
  rename(branchFileKey: string, name: string): Promise<BranchRecord>
  archive(branchFileKey: string): Promise<BranchRecord>
  restore(branchFileKey: string): Promise<BranchRecord>
  /** Whether the main file moved on since the branch was made or last updated. */
  mainStatus(branchFileKey: string): Promise<{ changed: boolean; mainHeadSeq: number; baseSeq: number }>
  preview(branchFileKey: string, direction: MergeDirection, picks?: Picks): Promise<MergePreview>
  /** What comes out of a merge is made with the `picks`, else with those of the preview. */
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
  /** Once the main file is as it was before the merge; "begin" before anybody takes it there. */
  undoMerge(branchFileKey: string, step?: 'begin'): Promise<BranchRecord>
}
