import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads'
import { fileTooLargeError, type PreparedFigImport } from '../../shared/interchange/index.ts'
import { deserializeError, type SerializedError, serializeError } from '../../shared/store/index.ts'
import { type Interchange, interchange } from '../interchange.ts'
import { SerialQueue } from '../serial-queue.ts'
import { type CompactionInput, type CompactionResult, compactJournal } from './compact-journal.ts'

/** Merges journals into new snapshots (compaction). */
export interface Compactor {
  compact(input: CompactionInput): Promise<CompactionResult>
  close(): Promise<void>
}

/** Compacts on the calling thread. */
export const inlineCompactor: Compactor = { compact: compactJournal, close: async () => {} }

const WORKER_ROLE = 'compactor'

/**
 * Limits the memory that the worker thread uses for new objects. Compaction creates many short-lived objects. With this
 * limit, it needs a third less memory and takes only slightly longer.
 */
export const WORKER_MEMORY_LIMITS = { maxYoungGenerationSizeMb: 8 }

/** Whether this code runs on a worker thread of the store. Such threads run the same script as the store itself. */
export const isStoreWorkerThread = (): boolean =>
  !isMainThread && (workerData as { quorixStoreRole?: unknown } | null)?.quorixStoreRole === WORKER_ROLE

type Work = { fold: CompactionInput } | { fig: Uint8Array; options: { name: string; sessionID: number } }
type Request = { id: number } & Work
type Answer = { id: number; ok: true; out: unknown } | { id: number; ok: false; error: SerializedError }

const runWork = (work: Work): Promise<CompactionResult | PreparedFigImport> =>
  'fold' in work ? compactJournal(work.fold) : interchange.prepareImport(work.fig, work.options)

export function runStoreWorkerThread(): void {
  const port = parentPort!
  port.on('message', async ({ id, ...work }: Request) => {
    let answer: Answer
    let snapshot: Uint8Array | null = null
    try {
      const out = await runWork(work as Work)
      if ('snapshot' in out) snapshot = out.snapshot
      answer = { id, ok: true, out }
    } catch (error) {
      answer = { id, ok: false, error: serializeError(error) }
    }
    // Transfer the new document instead of copying it, so that it is in memory only once.
    port.postMessage(answer, snapshot && ownsBuffer(snapshot) ? [snapshot.buffer as ArrayBuffer] : [])
  })
}

const ownsBuffer = (bytes: Uint8Array) => bytes.byteLength === bytes.buffer.byteLength

/** Manages a worker thread that starts with the first request, and again after a failure. */
function createThreadOnDemand(scriptPath: string) {
  let worker: Worker | null = null
  let lastId = 0
  const waiting = new Map<number, { resolve: (out: never) => void; reject: (error: unknown) => void }>()

  const refuse = (error: unknown) => {
    worker = null
    for (const request of waiting.values()) request.reject(error)
    waiting.clear()
  }
  const start = () => {
    const started = new Worker(scriptPath, {
      workerData: { quorixStoreRole: WORKER_ROLE },
      resourceLimits: WORKER_MEMORY_LIMITS,
    })
    started.unref()
    const fail = (error: unknown) => {
      if (worker === started) refuse(error)
    }
    started.on('message', (answer: Answer) => {
      const request = waiting.get(answer.id)
      waiting.delete(answer.id)
      if (answer.ok) request?.resolve(answer.out as never)
      else request?.reject(deserializeError(answer.error))
    })
    started.on('error', fail)
    started.on('exit', () => fail(new Error('the compactor worker exited')))
    return started
  }

  return {
    ask<T>(work: Work): Promise<T> {
      try {
        worker ??= start()
      } catch {
        return runWork(work) as Promise<T>
      }
      const id = ++lastId
      return new Promise((resolve, reject) => {
        waiting.set(id, { resolve, reject })
        worker!.postMessage({ id, ...work } satisfies Request)
      })
    },
    /** Stops the thread. If an error is given, all pending requests fail with it. */
    async end(error?: Error) {
      const old = worker
      worker = null
      if (error) refuse(error)
      await old?.terminate()
    },
  }
}

/** Time limit for importing a file, in ms. The largest valid files take a third of it. */
const IMPORT_TIMEOUT_MS = 3 * 60_000
/** How long the import thread is kept after an import, in ms. Files are often imported one after another. */
const IDLE_THREAD_MS = 10_000

/**
 * Compacts journals on one thread, and imports files on another. An imported file may be malicious. Even if it blocks
 * or crashes its thread, the user's work is saved, and other files can be imported afterwards.
 */
export function createWorkerCompactor(
  scriptPath: string,
  importTimeoutMs = IMPORT_TIMEOUT_MS,
): Compactor & Pick<Interchange, 'prepareImport'> {
  const folds = createThreadOnDemand(scriptPath)
  const imports = createThreadOnDemand(scriptPath)
  const queue = new SerialQueue()
  let rest: NodeJS.Timeout | undefined
  return {
    compact: (fold) => folds.ask({ fold }),
    prepareImport: (fig, options) =>
      queue.run(async () => {
        clearTimeout(rest)
        const late = setTimeout(() => void imports.end(fileTooLargeError()), importTimeoutMs)
        try {
          return await imports.ask<PreparedFigImport>({ fig, options })
        } catch (error) {
          throw (error as { code?: unknown }).code === 'ERR_WORKER_OUT_OF_MEMORY'
            ? fileTooLargeError()
            : error
        } finally {
          clearTimeout(late)
          rest = setTimeout(() => void imports.end(), IDLE_THREAD_MS).unref()
        }
      }),
    async close() {
      clearTimeout(rest)
      await Promise.all([folds.end(), imports.end()])
    },
  }
}
