/**
 * Which of the store's changes the engine's document holds. A snapshot may only claim to stand at a change when
 * it holds every one up to it: the store drops what a claim covers, so one change too many would be lost.
 */
export class Ledger {
  /** The document holds everything up to this change. */
  #upTo: number
  /** Changes held beyond the first one that is missing. */
  readonly #beyond = new Set<number>()
  readonly #claims = new Set<OpenClaim>()

  constructor(headSeq: number) {
    this.#upTo = headSeq
  }

  get upTo(): number {
    return this.#upTo
  }

  /** The store took a batch of this session as its change `seq`. */
  acknowledged(seq: number, batch: number): void {
    for (const claim of this.#claims) if (batch <= claim.lastBatch) claim.held.add(seq)
    this.#hold(seq)
  }

  /** The engine applied another session's change. */
  applied(seq: number): void {
    this.#hold(seq)
  }

  /** Starts counting for a snapshot of this moment, which holds this session's batches up to `lastBatch`. */
  claim(lastBatch: number): Claim {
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

  #hold(seq: number) {
    if (seq <= this.#upTo) return
    this.#beyond.add(seq)
    while (this.#beyond.delete(this.#upTo + 1)) this.#upTo++
  }
}

export interface Claim {
  /** The change at which the document of that moment stands. */
  end(): number
}

interface OpenClaim {
  from: number
  held: Set<number>
  lastBatch: number
}
