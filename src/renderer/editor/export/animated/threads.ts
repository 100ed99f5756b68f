import type { RecordedFrame } from '../../../../../engine/index.ts'
import { pageFiles } from '../../../../shared/ahead.ts'
import type { Picture } from '../../../../shared/export/animated/gif.ts'
import { inTime } from '../../../../shared/in-time.ts'
import { WorkerLine } from '../../../models/line.ts'
import type { FrameToPaint, PaintedFrame } from '../../../workers/film.ts'
import { nextTask } from '../../session/idle.ts'

const MOST_THREADS = 6
/** A recording brings its fonts along. Larger ones would soon fill the threads' memory. */
const MOST_BYTES = 4 * 2 ** 20
/** The drawing library keeps fonts for a while: after so many bytes a new thread takes over. */
const BYTES_A_THREAD = 128 * 2 ** 20
/** A thread that says nothing for so long is lost. */
const LATE_MS = 20_000

const startWorker = () =>
  new Worker(new URL('../../../workers/film.ts', import.meta.url), { type: 'module', name: 'Film' })

/**
 * A film's frames from threads: some are painted at a time, while the page records the next. After the first one that
 * they don't paint the page does all the others.
 */
export class PaintingThreads {
  readonly #threads: { line: WorkerLine<FrameToPaint, PaintedFrame>; bytes: number }[]
  readonly #coming = new Map<number, Promise<Picture | null>>()
  #next = 0
  /** ms by which recording took longer than painting. */
  #lost = 0
  #isOver = false

  /** `record` answers null for what only the page can paint. */
  constructor(
    readonly count: number,
    readonly record: (index: number) => RecordedFrame | null,
    readonly signal?: AbortSignal,
  ) {
    const length = Math.min(MOST_THREADS, Math.max(1, (navigator.hardwareConcurrency || 4) - 1))
    this.#threads = Array.from({ length }, () => ({ line: new WorkerLine(startWorker), bytes: 0 }))
  }

  /** Asked for in their order; null where the page has to paint. `spare`: pixels that nobody needs any more. */
  async at(index: number, spare: Picture['pixels']): Promise<Picture | null> {
    let into: Picture['pixels'] | undefined = spare
    this.#next = Math.max(this.#next, index)
    while (!this.#isOver && this.#next < Math.min(this.count, index + this.#threads.length)) {
      this.#coming.set(this.#next, this.#paint(this.#next, into))
      this.#next++
      into = undefined
      await nextTask()
    }
    const coming = this.#coming.get(index)
    this.#coming.delete(index)
    const [picture = null] = coming ? await inTime([coming], LATE_MS) : []
    if (!picture) this.#isOver = true
    return picture
  }

  async #paint(index: number, into?: Picture['pixels']): Promise<Picture | null> {
    const start = performance.now()
    const frame = this.record(index)
    const took = performance.now() - start
    if (!frame || frame.bytes.length > MOST_BYTES) {
      this.#isOver = true
      return null
    }
    const thread = this.#threads[index % this.#threads.length]!
    const isNew = thread.bytes === 0
    thread.bytes += frame.bytes.length
    const transfer = [frame.bytes.buffer, ...(into ? [into.buffer] : [])]
    try {
      const files = isNew ? await pageFiles() : undefined
      const { signal } = this
      const { ms, ...picture } = await thread.line.ask({ files, frame, into }, { transfer, signal })
      // noise and fonts can take longer to write down than a small frame to paint
      this.#lost += took - ms
      if (this.#lost > 0) this.#isOver = true
      if (thread.bytes > BYTES_A_THREAD) {
        thread.bytes = 0
        thread.line.renew()
      }
      return picture
    } catch {
      this.#isOver = true
      return null
    }
  }

  end() {
    for (const { line } of this.#threads) line.stop()
  }
}
