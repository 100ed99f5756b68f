/** Longer waits than a frame should take mean that nobody was looking: the window was hidden, or the computer slept. */
const MOST_LATE = 1000

export interface Timer {
  /** Milliseconds of the run; null until somebody starts it. */
  due: number | null
  run(): void
}

/** The time of a run: what passes while nobody can see it doesn't count. */
export class Clock {
  /** Milliseconds since the start. */
  time = 0
  #last: number | null = null
  #timers = new Set<Timer>()
  /** A timer was started since the last frame. */
  waits = false

  /** `moving`: frames should come one after another. */
  advance(now: number, moving: boolean) {
    const last = this.#last ?? now
    this.#last = now
    const passed = Math.max(0, now - last)
    const expected = moving ? 0 : (this.wait ?? Number.POSITIVE_INFINITY)
    this.time += passed > expected + MOST_LATE ? Math.min(passed, Math.max(16, expected)) : passed
  }

  /** The time by now, within a frame that may take long. */
  at(now: number): number {
    return this.time + Math.max(0, now - (this.#last ?? now))
  }

  /** Nothing passes until the next frame. */
  pause() {
    this.#last = null
  }

  /** Milliseconds until something is due; null: nothing will be. */
  get wait(): number | null {
    let first = Number.POSITIVE_INFINITY
    for (const { due } of this.#timers) if (due !== null && due < first) first = due
    return first === Number.POSITIVE_INFINITY ? null : Math.max(0, first - this.time)
  }

  after(ms: number, run: () => void): Timer {
    return this.add({ due: this.time + ms, run })
  }

  add(timer: Timer): Timer {
    this.#timers.add(timer)
    this.waits = true
    return timer
  }

  cancel(timer: Timer | null | undefined) {
    if (timer) this.#timers.delete(timer)
  }

  /** By due time, then in the order in which they were started; `most` of them. Answers how many ran. */
  runDue(most: number): number {
    let count = 0
    for (; count < most; count++) {
      let next: Timer | null = null
      for (const timer of this.#timers)
        if (timer.due !== null && timer.due <= this.time && (!next || timer.due < next.due!)) next = timer
      if (!next) break
      this.#timers.delete(next)
      next.run()
    }
    return count
  }
}
