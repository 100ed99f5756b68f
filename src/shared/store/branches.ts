import type { MergeChunk, MergeConflict, MergeDirection, MergeSide, MergeStats } from '../merge/index.ts'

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
  | { type: 'branch.updated' | 'branch.merged'; branch: BranchRecord }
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
