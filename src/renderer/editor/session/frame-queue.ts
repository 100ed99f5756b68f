import { afterFrame } from './scheduling.ts'

/** Time that jobs may take in each frame, in ms. After that, no other job starts. */
const FRAME_SHARE_MS = 4
/**
 * If jobs took longer than `FRAME_SHARE_MS`, the queue pauses for this many times their duration. Otherwise jobs that
 * are added again in each frame would slow down the canvas, for example while a marquee changes the selection.
 */
const PAUSE_FACTOR = 3

/**
 * Runs updates that may appear later than the canvas, such as those of panels. They start when the current frame is on
 * the screen, and then take only a small share of each frame.
 */
export class FrameQueue {
  /** Whether a job is running. */
  isRunning = false
  readonly #jobs = new Set<() => void>()
  #running: Promise<void> | null = null
  #restsUntil = 0

  /** Adds a job. Returns a function that removes it. */
  add(job: () => void): () => void {
    this.#jobs.add(job)
    this.#running ??= new Promise((done) => this.#run(done))
    return () => void this.#jobs.delete(job)
  }

  /** Runs all waiting jobs at once, for example because the user clicks in a panel that isn't up to date yet. */
  readonly runAllNow = (): void => this.#work(Number.POSITIVE_INFINITY)

  /** Resolves when all jobs are done. */
  async whenDone(): Promise<void> {
    // wait for a microtask first, because React only adds its updates to the queue in a microtask after a change
    await null
    await this.#running
  }

  clear(): void {
    this.#jobs.clear()
  }

  #run(done: () => void) {
    afterFrame(() => {
      const start = performance.now()
      if (start < this.#restsUntil && this.#jobs.size > 0) return this.#run(done)
      this.#work(start + FRAME_SHARE_MS)
      const end = performance.now()
      if (end - start > FRAME_SHARE_MS) this.#restsUntil = end + PAUSE_FACTOR * (end - start)
      if (this.#jobs.size > 0) return this.#run(done)
      this.#running = null
      done()
    })
  }

  #work(until: number) {
    if (this.isRunning) return
    this.isRunning = true
    for (const job of this.#jobs) {
      this.#jobs.delete(job)
      try {
        job()
      } catch (error) {
        console.error('editor: a part failed to follow', error)
      }
      if (performance.now() >= until) break
    }
    this.isRunning = false
  }
}
