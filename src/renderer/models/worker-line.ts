/**
 * Sends requests to a worker that needs a lot of memory. The worker starts with the first request and ends some time
 * after the last response, which frees its memory.
 */

export type Question<Ask> = { reqId: number; ask: Ask } | { reqId: number; cancel: true }
export type Reply<Answer> = { reqId: number } & (
  | { ok: true; output: Answer }
  | { ok: false; message?: string; name?: string }
  | { share: number }
)

interface Waiting<Answer> {
  done(answer: Answer): void
  fail(error: Error): void
  onProgress?: (share: number) => void
}

export interface RequestOptions {
  /** Objects that are moved to the worker instead of being copied. They can't be used here afterwards. */
  transfer?: Transferable[]
  signal?: AbortSignal
  onProgress?: (share: number) => void
}

export interface WorkerClientOptions {
  /** How long the worker keeps running without requests, in ms. */
  idleMs?: number
  /** Error message for a failed request, in case the worker gives no reason. */
  failed?: string
  /** Error message for a crash of the worker, in case the browser gives no reason. */
  gone?: string
}

const IDLE_MS = 30_000

export class WorkerClient<Ask, Answer> {
  readonly #start: () => Worker
  readonly #options: WorkerClientOptions
  readonly #waiting = new Map<number, Waiting<Answer>>()
  #worker: Worker | null = null
  #idle: ReturnType<typeof setTimeout> | undefined
  #last = 0
  /**
   * Whether files that the worker has loaded have changed since. The worker is then stopped after its current requests.
   */
  #stale = false

  /**
   * `start` must contain `new Worker(new URL(…, import.meta.url))` in exactly this form, because the build finds
   * workers by it.
   */
  constructor(start: () => Worker, options: WorkerClientOptions = {}) {
    this.#start = start
    this.#options = options
  }

  ask(request: Ask, { transfer = [], signal, onProgress }: RequestOptions = {}): Promise<Answer> {
    return new Promise<Answer>((done, fail) => {
      signal?.throwIfAborted()
      const worker = this.#running()
      clearTimeout(this.#idle)
      const reqId = ++this.#last
      const cancel = () => this.#cancel(reqId, signal?.reason)
      const end = () => signal?.removeEventListener('abort', cancel)
      signal?.addEventListener('abort', cancel)
      this.#waiting.set(reqId, {
        done(answer) {
          end()
          done(answer)
        },
        fail(error) {
          end()
          fail(error)
        },
        onProgress,
      })
      worker.postMessage({ reqId, ask: request } satisfies Question<Ask>, transfer)
    })
  }

  /**
   * Rejects a request immediately. If no other request is pending, the worker is ended, which also stops its
   * computation.
   */
  #cancel(reqId: number, reason: Error) {
    const asked = this.#waiting.get(reqId)
    this.#waiting.delete(reqId)
    if (this.#waiting.size === 0) this.stop()
    else this.#worker?.postMessage({ reqId, cancel: true } satisfies Question<Ask>)
    asked?.fail(reason)
  }

  #running(): Worker {
    if (this.#worker) return this.#worker
    const worker = this.#start()
    worker.onmessage = ({ data }: MessageEvent<Reply<Answer>>) => this.#handleReply(data)
    worker.onerror = ({ message }) => {
      const { gone = "The model's worker failed." } = this.#options
      const waiting = [...this.#waiting.values()]
      this.#waiting.clear()
      this.stop()
      for (const { fail } of waiting) fail(new Error(message || gone))
    }
    this.#worker = worker
    return worker
  }

  #handleReply(reply: Reply<Answer>) {
    const asked = this.#waiting.get(reply.reqId)
    if (!asked) return
    if ('share' in reply) return asked.onProgress?.(reply.share)
    this.#waiting.delete(reply.reqId)
    if (reply.ok) asked.done(reply.output)
    else {
      const error = new Error(reply.message || this.#options.failed || 'The model failed.')
      asked.fail(Object.assign(error, { name: reply.name ?? 'Error' }))
    }
    if (this.#waiting.size > 0) return
    if (this.#stale) this.stop()
    else this.#idle = setTimeout(() => this.stop(), this.#options.idleMs ?? IDLE_MS)
  }

  /**
   * Ends the worker after its current requests, because the files that it has loaded have changed. The next request
   * starts a new worker.
   */
  restartAfterRequests(): void {
    if (this.#waiting.size > 0) this.#stale = true
    else this.stop()
  }

  stop(): void {
    clearTimeout(this.#idle)
    this.#stale = false
    this.#worker?.terminate()
    this.#worker = null
  }
}

export interface Work {
  signal: AbortSignal
  onProgress(share: number): void
}

/**
 * Handles the requests of a `WorkerClient` inside the worker. `run` computes the output for a request. Objects that it
 * returns in `transfer` are moved to the page instead of being copied.
 */
export function handleWorkerRequests<Ask, Answer>(
  run: (ask: Ask, work: Work) => Promise<{ output: Answer; transfer?: Transferable[] }>,
): void {
  const running = new Map<number, AbortController>()
  const post = self.postMessage.bind(self) as (reply: Reply<Answer>, transfer?: Transferable[]) => void
  self.onmessage = async ({ data }: MessageEvent<Question<Ask>>) => {
    const { reqId } = data
    if ('cancel' in data) return running.get(reqId)?.abort()
    const stop = new AbortController()
    running.set(reqId, stop)
    try {
      const onProgress = (share: number) => post({ reqId, share })
      const { output, transfer } = await run(data.ask, { signal: stop.signal, onProgress })
      post({ reqId, ok: true, output }, transfer)
    } catch (error) {
      const { message, name } = error instanceof Error ? error : { message: String(error), name: 'Error' }
      post({ reqId, ok: false, message, name })
    } finally {
      running.delete(reqId)
    }
  }
}
