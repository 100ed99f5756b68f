/**
 * If a frame is more than this many milliseconds late, the window was probably hidden or the computer asleep. The run's
 * clock then skips that time.
 */
const MOST_LATE = 1000

export interface Timer {
  /** Time in the run at which the timer ends, in milliseconds. Null until it is started. */
  due: number | null
  run(): void
}

/** Measures the time of a running prototype, without periods in which it wasn't visible. */
export class RunClock {
  /** Milliseconds since the run started. */
  time = 0
  #last: number | null = null
  #timers = new Set<Timer>()
  /** Whether a timer was added since the last frame. */
  hasNewTimer = false

  /**
   * Advances the clock to a new frame. `isAnimating`: whether something is animated, so that the next frame is expected
   * immediately.
   */
  advance(now: number, isAnimating: boolean) {
    const last = this.#last ?? now
    this.#last = now
    const passed = Math.max(0, now - last)
    const expected = isAnimating ? 0 : (this.msUntilNextTimer ?? Number.POSITIVE_INFINITY)
    this.time += passed > expected + MOST_LATE ? Math.min(passed, Math.max(16, expected)) : passed
  }

  /** Returns the run's time at `now`, which may be later than the last frame. */
  at(now: number): number {
    return this.time + Math.max(0, now - (this.#last ?? now))
  }

  /** Stops the time until the next frame. */
  pause() {
    this.#last = null
  }

  /** Milliseconds until the next timer ends, or null if there is none. */
  get msUntilNextTimer(): number | null {
    let first = Number.POSITIVE_INFINITY
    for (const { due } of this.#timers) if (due !== null && due < first) first = due
    return first === Number.POSITIVE_INFINITY ? null : Math.max(0, first - this.time)
  }

  after(ms: number, run: () => void): Timer {
    return this.addTimer({ due: this.time + ms, run })
  }

  addTimer(timer: Timer): Timer {
    this.#timers.add(timer)
    this.hasNewTimer = true
    return timer
  }

  cancel(timer: Timer | null | undefined) {
    if (timer) this.#timers.delete(timer)
  }

  /** Runs up to `maxCount` timers that have ended, in the order of their end times. Returns how many ran. */
  runDueTimers(maxCount: number): number {
    let count = 0
    for (; count < maxCount; count++) {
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
