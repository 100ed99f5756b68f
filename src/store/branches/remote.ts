import type { Branch } from '../../shared/cloud/records.ts'
import type { BranchRecord, BranchReview, BranchTab, VersionRecord } from '../../shared/store/index.ts'

/**
 * The numbers of the latest changes to both files that a merge preview includes. Changes are numbered by the files'
 * live sessions at the service.
 */
export interface RoomSeqs {
  mainSeq: number
  branchSeq: number
}

export interface JoinedBranch {
  branchKey: string
  branchFileKey: string
  mainFileKey: string
}

/** The cloud service's interface for branches of shared files. Files are identified by their keys on this device. */
export interface RemoteBranches {
  /** Called when the shared file `fileKey` has got a new local copy, `by`. The old copy is then a separate file. */
  replaced: ((fileKey: string, by: string) => Promise<void>) | null
  /**
   * Called when a branch that was created on another device is opened here. Until then, its local copy is an ordinary
   * file.
   */
  joined: ((branch: JoinedBranch) => Promise<void>) | null
  isShared(fileKey: string): boolean
  /** Connects a local branch with the service again, because a restored backup may lack this connection. */
  reconnect(branch: BranchRecord): Promise<void>
  /** Returns the key of this device's copy of a shared file, or null. `roomKey` is the file's key at the service. */
  localCopyOf(roomKey: string): string | null
  /** Returns the number of the last change from the service that the local copy contains. */
  roomSeq(fileKey: string): number
  /** Whether the local copy and the service currently have all of each other's changes. */
  isCaughtUp(fileKey: string): Promise<boolean>
  /**
   * Connects to the file's live session at the service and waits until the local copy is up to date. The connection
   * stays open until the returned function is called.
   */
  catchUp(fileKey: string, timeoutMs: number): Promise<() => void>
  /** Registers a local file as a new branch of a shared file. The file's content becomes the branch's base. */
  create(branch: {
    mainFileKey: string
    branchFileKey: string
    name: string
    baseSeq: number
  }): Promise<{ branch: Branch; mainVersionId: string }>
  list(mainFileKey: string, tab: BranchTab): Promise<{ branch: Branch; branchFileKey: string }[]>
  get(branchKey: string): Promise<Branch>
  patch(branchKey: string, patch: { name?: string; status?: 'active' | 'archived' }): Promise<Branch>
  /**
   * Downloads the state of the main file from which the branch was updated. `seq` is the number of that state's last
   * change. For 0, returns the state from which the branch was created.
   */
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

/** Converts the service's data about a branch to a record with this device's file keys. */
export function toBranchRecord(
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
