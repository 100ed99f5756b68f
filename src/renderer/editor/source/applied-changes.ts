/**
 * Tracks which of the store's numbered changes are in the engine's document. When a snapshot is saved, the store
 * discards all changes up to a certain number. The snapshot must contain every one of them, because a number that is
 * too high would lose data.
 */
export class AppliedChanges {
  /** The document contains all changes up to this number. */
  #upTo: number
  /** Numbers of changes that the document contains, although an earlier one is still missing. */
  readonly #beyond = new Set<number>()
  readonly #claims = new Set<OpenClaim>()

  constructor(headSeq: number) {
    this.#upTo = headSeq
  }

  get completeUpTo(): number {
    return this.#upTo
  }

  /**
   * Notes that the store has saved a change of this session. `seq` is its number in the store, `batch` its number in
   * this session.
   */
  noteAcknowledged(seq: number, batch: number): void {
    for (const claim of this.#claims) if (batch <= claim.lastBatch) claim.held.add(seq)
    this.#add(seq)
  }

  /** Notes that the engine has applied a change of another session. */
  noteApplied(seq: number): void {
    this.#add(seq)
  }

  /**
   * Starts tracking which changes a snapshot of the present document contains. These include all changes of this
   * session up to `lastBatch`, even changes that the store acknowledges later.
   */
  trackSnapshot(lastBatch: number): SnapshotTracker {
    const claim: OpenClaim = { from: this.#upTo, held: new Set(this.#beyond), lastBatch }
    this.#claims.add(claim)
    return {
      end: () => {
        this.#claims.delete(claim)
        let seq = claim.from
        while (claim.held.has(seq + 1)) seq++
        return seq
      },
    }
  }

  #add(seq: number) {
    if (seq <= this.#upTo) return
    this.#beyond.add(seq)
    while (this.#beyond.delete(this.#upTo + 1)) this.#upTo++
  }
}

export interface SnapshotTracker {
  /** Returns the number up to which the snapshot contains every change. */
  end(): number
}

interface OpenClaim {
  from: number
  held: Set<number>
  lastBatch: number
}
