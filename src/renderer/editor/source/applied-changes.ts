/**
 * Tracks which of the store's numbered changes the engine's document contains. A snapshot is saved with the number up
 * to which it contains every change. The store then discards those changes, so a number that is too high would lose
 * data.
 */
export class AppliedChanges {
  /** The document contains all changes up to this number. */
  #upTo: number
  /** Numbers of changes in the document that come after the first missing one. */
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
   * Starts tracking for a snapshot of the present document. It contains the changes of this session up to `lastBatch`.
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
