import type { RecordedFrame } from '../../../../../engine/index.ts'
import type { GifFrame } from '../../../../shared/export/animated/gif.ts'
import { listFetchedFiles } from '../../../../shared/prefetched-files.ts'
import { settleUntilStalled } from '../../../../shared/settle-in-time.ts'
import { WorkerClient } from '../../../models/worker-line.ts'
import type { FrameToPaint, PaintedFrame } from '../../../workers/film.ts'
import { nextTask } from '../../session/scheduling.ts'

const MAX_THREADS = 6
/**
 * The maximum size of a recorded frame, in bytes. A recording contains its fonts, so larger ones would soon fill the
 * memory of the threads.
 */
const MAX_RECORDING_BYTES = 4 * 2 ** 20
/**
 * How many bytes of recordings a thread may receive before a new thread replaces it. The thread's memory would fill up
 * otherwise, because the drawing library keeps the fonts of each recording for a while.
 */
const MAX_BYTES_PER_THREAD = 128 * 2 ** 20
/** After this time without a response, in ms, a thread counts as crashed. */
const RESPONSE_TIMEOUT_MS = 20_000

const startWorker = () =>
  new Worker(new URL('../../../workers/film.ts', import.meta.url), { type: 'module', name: 'Film' })

/**
 * Draws the frames of a video in several threads, while the page records the next frames. If the threads fail to draw a
 * frame, the page has to draw this frame and all later ones.
 */
export class FrameThreads {
  readonly #threads: { line: WorkerClient<FrameToPaint, PaintedFrame>; bytes: number }[]
  readonly #coming = new Map<number, Promise<GifFrame | null>>()
  #next = 0
  /**
   * How much longer the page has taken to record the frames than the threads to draw them, in ms. If it is above 0, the
   * threads only slow down the export and are no longer used.
   */
  #lost = 0
  #isOver = false

  /** `record` returns null for a frame that can only be drawn by the page. */
  constructor(
    readonly count: number,
    readonly record: (index: number) => RecordedFrame | null,
    readonly signal?: AbortSignal,
  ) {
    const length = Math.min(MAX_THREADS, Math.max(1, (navigator.hardwareConcurrency || 4) - 1))
    this.#threads = Array.from({ length }, () => ({ line: new WorkerClient(startWorker), bytes: 0 }))
  }

  /**
   * Returns a frame, or null if the page has to draw it. Frames have to be requested in order. `sparePixels` is the
   * memory of an earlier frame, which can be used for a new one.
   */
  async getFrame(index: number, sparePixels: GifFrame['pixels']): Promise<GifFrame | null> {
    let into: GifFrame['pixels'] | undefined = sparePixels
    this.#next = Math.max(this.#next, index)
    while (!this.#isOver && this.#next < Math.min(this.count, index + this.#threads.length)) {
      this.#coming.set(this.#next, this.#paint(this.#next, into))
      this.#next++
      into = undefined
      await nextTask()
    }
    const coming = this.#coming.get(index)
    this.#coming.delete(index)
    const [picture = null] = coming ? await settleUntilStalled([coming], RESPONSE_TIMEOUT_MS) : []
    if (!picture) this.#isOver = true
    return picture
  }

  async #paint(index: number, into?: GifFrame['pixels']): Promise<GifFrame | null> {
    const start = performance.now()
    const frame = this.record(index)
    const took = performance.now() - start
    if (!frame || frame.bytes.length > MAX_RECORDING_BYTES) {
      this.#isOver = true
      return null
    }
    const thread = this.#threads[index % this.#threads.length]!
    const isNew = thread.bytes === 0
    thread.bytes += frame.bytes.length
    const transfer = [frame.bytes.buffer, ...(into ? [into.buffer] : [])]
    try {
      const files = isNew ? await listFetchedFiles() : undefined
      const { signal } = this
      const { ms, ...picture } = await thread.line.ask({ files, frame, into }, { transfer, signal })
      // for small frames, recording noise effects and fonts can take longer than drawing; threads don't save any time
      // then
      this.#lost += took - ms
      if (this.#lost > 0) this.#isOver = true
      if (thread.bytes > MAX_BYTES_PER_THREAD) {
        thread.bytes = 0
        thread.line.restartAfterRequests()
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
