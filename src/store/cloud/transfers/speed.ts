/** Time over which the speed is averaged, in ms. */
const WINDOW = 5000
/** Minimum time that a speed can be computed from, in ms. */
const LEAST_SPAN = 1000

/** Measures the current speed of a transfer. */
export class Speed {
  #samples: { at: number; bytes: number }[] = []

  addSample(timeMs: number, bytes: number): void {
    const last = this.#samples.at(-1)
    // the request was repeated, so it starts from 0 again
    if (last && bytes < last.bytes) this.#samples = []
    if (last?.at === timeMs && this.#samples.length > 0) last.bytes = bytes
    else this.#samples.push({ at: timeMs, bytes })
    while (this.#samples.length > 2 && timeMs - this.#samples[1]!.at >= WINDOW) this.#samples.shift()
  }

  /**
   * Returns the speed and the remaining time. Returns null until the transfer has run for a second. `totalBytes` is its
   * size in bytes, or 0 if that isn't known.
   */
  estimate(totalBytes: number): { bytesPerSecond: number; secondsLeft: number | undefined } | null {
    const first = this.#samples[0]
    const last = this.#samples.at(-1)
    if (!first || !last || last.at - first.at < LEAST_SPAN) return null
    const bytesPerSecond = ((last.bytes - first.bytes) * 1000) / (last.at - first.at)
    const isMoving = bytesPerSecond > 0 && totalBytes > 0
    return {
      bytesPerSecond,
      secondsLeft: isMoving ? Math.max(0, (totalBytes - last.bytes) / bytesPerSecond) : undefined,
    }
  }
}
