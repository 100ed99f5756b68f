import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads'
import { deserializeError, type SerializedError, serializeError } from '../../shared/store/index.ts'
import { type FoldInput, type FoldOutput, foldFiles } from './fold.ts'

export interface Compactor {
  compact(input: FoldInput): Promise<FoldOutput>
  close(): Promise<void>
}

/** Folds on the calling thread. */
export const inlineCompactor: Compactor = { compact: foldFiles, close: async () => {} }

const COMPACTOR_ROLE = 'compactor'

/** A small nursery: folding makes much garbage, and a third less memory is worth a little time here. */
export const THREAD_LIMITS = { maxYoungGenerationSizeMb: 8 }

/** The store's script starts its worker thread from itself and tells it so by this. */
export const isCompactorThread = (): boolean =>
  !isMainThread && (workerData as { quorixStoreRole?: unknown } | null)?.quorixStoreRole === COMPACTOR_ROLE

type Answer = { id: number; ok: true; out: FoldOutput } | { id: number; ok: false; error: SerializedError }

export function runCompactorThread(): void {
  const port = parentPort!
  port.on('message', async ({ id, input }: { id: number; input: FoldInput }) => {
    let answer: Answer
    try {
      answer = { id, ok: true, out: await foldFiles(input) }
    } catch (error) {
      answer = { id, ok: false, error: serializeError(error) }
    }
    const snapshot = answer.ok ? answer.out.snapshot : null
    // the new document is handed over, not copied: both threads together hold it once
    port.postMessage(answer, snapshot && ownsBuffer(snapshot) ? [snapshot.buffer as ArrayBuffer] : [])
  })
}

const ownsBuffer = (bytes: Uint8Array) => bytes.byteLength === bytes.buffer.byteLength

/** Folds on a thread of its own, which is started when it is first needed. */
export function workerCompactor(entry: string): Compactor {
  let worker: Worker | null = null
  let lastId = 0
  const waiting = new Map<number, { resolve: (out: FoldOutput) => void; reject: (error: unknown) => void }>()

  const start = () => {
    const started = new Worker(entry, {
      workerData: { quorixStoreRole: COMPACTOR_ROLE },
      resourceLimits: THREAD_LIMITS,
    })
    started.unref()
    const fail = (error: unknown) => {
      if (worker !== started) return
      worker = null
      for (const request of waiting.values()) request.reject(error)
      waiting.clear()
    }
    started.on('message', (answer: Answer) => {
      const request = waiting.get(answer.id)
      waiting.delete(answer.id)
      if (answer.ok) request?.resolve(answer.out)
      else request?.reject(deserializeError(answer.error))
    })
    started.on('error', fail)
    started.on('exit', () => fail(new Error('the compactor worker exited')))
    return started
  }

  return {
    compact(input) {
      try {
        worker ??= start()
      } catch {
        return foldFiles(input)
      }
      const id = ++lastId
      return new Promise((resolve, reject) => {
        waiting.set(id, { resolve, reject })
        worker!.postMessage({ id, input })
      })
    },
    async close() {
      const old = worker
      worker = null
      await old?.terminate()
    },
  }
}
