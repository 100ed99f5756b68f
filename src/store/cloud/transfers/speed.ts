/** ms over which the rate is taken, and the least that says anything. */
const WINDOW = 5000
const LEAST_SPAN = 1000

/** How fast the bytes went lately. */
export class Speed {
  #samples: { at: number; bytes: number }[] = []

  note(at: number, bytes: number): void {
    const last = this.#samples.at(-1)
    // a request that is sent again counts from 0
    if (last && bytes < last.bytes) this.#samples = []
    if (last?.at === at && this.#samples.length > 0) last.bytes = bytes
    else this.#samples.push({ at, bytes })
    while (this.#samples.length > 2 && at - this.#samples[1]!.at >= WINDOW) this.#samples.shift()
  }

  /** Null while too little went by; `total` is 0 while nobody knows it. */
  estimate(total: number): { bytesPerSecond: number; secondsLeft: number | undefined } | null {
    const first = this.#samples[0]
    const last = this.#samples.at(-1)
    if (!first || !last || last.at - first.at < LEAST_SPAN) return null
    const bytesPerSecond = ((last.bytes - first.bytes) * 1000) / (last.at - first.at)
    const isMoving = bytesPerSecond > 0 && total > 0
    return {
      bytesPerSecond,
      secondsLeft: isMoving ? Math.max(0, (total - last.bytes) / bytesPerSecond) : undefined,
    }
  }
}
