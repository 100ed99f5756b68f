import { afterFrame } from './idle.ts'

/** No job begins once those before it have taken so much of a frame. */
const FRAME_SHARE_MS = 4
/** After a job that took longer the others wait so many times as long, while a marquee selects something else each frame. */
const REST = 3

/**
 * Work that needn't show in the same frame as the canvas. It begins when that frame is on the screen and takes a
 * small share of each one after it: one frame on a quick computer, a few on a slow one.
 */
export class FrameQueue {
  /** A job is running. */
  working = false
  readonly #jobs = new Set<() => void>()
  #running: Promise<void> | null = null
  #restsUntil = 0

  /** Returns what takes the job out again. */
  add(job: () => void): () => void {
    this.#jobs.add(job)
    this.#running ??= new Promise((done) => this.#run(done))
    return () => void this.#jobs.delete(job)
  }

  /** Does all that waits at once, for a hand that reaches for what it would show. */
  readonly hurry = (): void => this.#work(Number.POSITIVE_INFINITY)

  /** Resolves when nothing waits any more. */
  async done(): Promise<void> {
    // React asks for its turns in a microtask after the change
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
      if (end - start > FRAME_SHARE_MS) this.#restsUntil = end + REST * (end - start)
      if (this.#jobs.size > 0) return this.#run(done)
      this.#running = null
      done()
    })
  }

  #work(until: number) {
    if (this.working) return
    this.working = true
    for (const job of this.#jobs) {
      this.#jobs.delete(job)
      try {
        job()
      } catch (error) {
        console.error('editor: a part failed to follow', error)
      }
      if (performance.now() >= until) break
    }
    this.working = false
  }
}
