/**
 * Questions to a worker that loads a lot: it begins with the first one and ends a while after the last answer, which
 * gives everything back that it had taken.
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

export interface AskOptions {
  /** What moves to the worker and is empty here afterwards. */
  transfer?: Transferable[]
  signal?: AbortSignal
  onProgress?: (share: number) => void
}

export interface WorkerLineOptions {
  /** ms that the worker stays without work. */
  idleMs?: number
  /** What to say where the worker doesn't. */
  failed?: string
  gone?: string
}

const IDLE_MS = 30_000

export class WorkerLine<Ask, Answer> {
  readonly #start: () => Worker
  readonly #options: WorkerLineOptions
  readonly #waiting = new Map<number, Waiting<Answer>>()
  #worker: Worker | null = null
  #idle: ReturnType<typeof setTimeout> | undefined
  #last = 0
  /** What the worker has loaded is out of date. */
  #stale = false

  /** `start` writes out `new Worker(new URL(…, import.meta.url))`: the build knows a worker by that form alone. */
  constructor(start: () => Worker, options: WorkerLineOptions = {}) {
    this.#start = start
    this.#options = options
  }

  ask(ask: Ask, { transfer = [], signal, onProgress }: AskOptions = {}): Promise<Answer> {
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
      worker.postMessage({ reqId, ask } satisfies Question<Ask>, transfer)
    })
  }

  /** Whoever asked is free at once, and so is the computer when nobody else waits for the worker. */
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
    worker.onmessage = ({ data }: MessageEvent<Reply<Answer>>) => this.#hear(data)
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

  #hear(reply: Reply<Answer>) {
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

  /** Files that it may have loaded have changed: it ends, once it has answered what it was asked. */
  renew(): void {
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

/** The worker's end of a line; `run` answers what is sent back, and what of it moves. */
export function answerLine<Ask, Answer>(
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
