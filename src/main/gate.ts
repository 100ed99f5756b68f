/**
 * Decides whether files may open. Without a server nobody signs in: the gate stands open, and what came
 * before the first window waits for it.
 */
export class Gate {
  /** No session is needed. */
  readonly bypassed = true
  #open = false
  #queue: { key: string; run: () => void }[] = []

  /** Runs at once when the application is open; a later action of the same key replaces the earlier one. */
  whenOpen(key: string, run: () => void): 'ran' | 'queued' {
    if (this.#open) {
      run()
      return 'ran'
    }
    this.#queue = [...this.#queue.filter((kept) => kept.key !== key), { key, run }].slice(-MOST_KEPT)
    return 'queued'
  }

  open() {
    this.#open = true
    for (const { run } of this.#queue.splice(0)) {
      try {
        run()
      } catch (error) {
        console.error('[gate] a kept link didn’t open:', error)
      }
    }
  }
}

const MOST_KEPT = 20
