import type { Branch } from '../../shared/cloud/records.ts'
import type { BranchRecord, BranchReview, BranchTab, VersionRecord } from '../../shared/store/index.ts'

/** The room positions that a preview was made at. */
export interface RoomSeqs {
  mainSeq: number
  branchSeq: number
}

export interface JoinedBranch {
  branchKey: string
  branchFileKey: string
  mainFileKey: string
}

/** Branches of shared files as the cloud service keeps them; files go by their keys on this computer. */
export interface RemoteBranches {
  /** Set by the branches: a fresh copy of a file took over its room, and the old one is a file of its own. */
  replaced: ((fileKey: string, by: string) => Promise<void>) | null
  /** The same: a branch that was made elsewhere is open here. Until then its copy is an ordinary file. */
  joined: ((branch: JoinedBranch) => Promise<void>) | null
  isShared(fileKey: string): boolean
  /** A branch of this computer goes on in its room, of which a backup that came here may know nothing. */
  linkAgain(branch: BranchRecord): Promise<void>
  /** This computer's copy of a room's file. */
  copyOf(roomKey: string): string | null
  /** The last frame of its room that a copy holds. */
  roomSeq(fileKey: string): number
  /** Whether a copy holds all of its room and the room all of it, now. */
  isCaughtUp(fileKey: string): Promise<boolean>
  /** Joins the room until that is so, and until what it answers is called. */
  catchUp(fileKey: string, timeoutMs: number): Promise<() => void>
  /** Makes a file of this computer the first copy of a new branch; its content is the base. */
  create(branch: {
    mainFileKey: string
    branchFileKey: string
    name: string
    baseSeq: number
  }): Promise<{ branch: Branch; mainVersionId: string }>
  list(mainFileKey: string, tab: BranchTab): Promise<{ branch: Branch; branchFileKey: string }[]>
  get(branchKey: string): Promise<Branch>
  patch(branchKey: string, patch: { name?: string; status?: 'active' | 'archived' }): Promise<Branch>
  /** The main file as the branch got it at a frame; 0 for the first of all. */
  base(branchKey: string, seq: number): Promise<{ seq: number; snapshot: Uint8Array }>
  update(record: BranchRecord, seqs: RoomSeqs, base: Uint8Array, batch: Uint8Array): Promise<Branch>
  merge(
    record: BranchRecord,
    seqs: RoomSeqs,
    texts: { title: string; description: string | null },
    batch: Uint8Array,
  ): Promise<{ branch: Branch; mainSeq: number; versionId: string }>
  version(fileKey: string, versionId: string): Promise<VersionRecord>
  requestReview(branchKey: string, reviewerIds: string[], description: string): Promise<BranchReview>
  answerReview(record: BranchRecord, verdict: string, comment: string): Promise<BranchReview>
  withdrawReview(record: BranchRecord): Promise<BranchReview>
  closeReview(record: BranchRecord): Promise<BranchReview>
}

/** What the service said of a branch, over what this computer knows of it. */
export function recordOf(
  branch: Branch,
  files: { branchFileKey: string; mainFileKey: string },
): BranchRecord {
  const { baseSeq, createdAt, createdBy, ...said } = branch
  return {
    ...said,
    ...files,
    createdAt,
    createdBy: { id: createdBy.id, name: createdBy.name },
    base: { mainSeq: baseSeq, mainVersionId: null, at: createdAt },
  }
}
