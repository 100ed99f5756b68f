import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads'
import type { PreparedFigImport } from '../../shared/interchange/index.ts'
import { deserializeError, type SerializedError, serializeError } from '../../shared/store/index.ts'
import { type Interchange, interchange } from '../interchange.ts'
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

type Work = { fold: FoldInput } | { fig: Uint8Array; options: { name: string; sessionID: number } }
type Request = { id: number } & Work
type Answer = { id: number; ok: true; out: unknown } | { id: number; ok: false; error: SerializedError }

const carryOut = (work: Work): Promise<FoldOutput | PreparedFigImport> =>
  'fold' in work ? foldFiles(work.fold) : interchange.prepareImport(work.fig, work.options)

export function runCompactorThread(): void {
  const port = parentPort!
  port.on('message', async ({ id, ...work }: Request) => {
    let answer: Answer
    let snapshot: Uint8Array | null = null
    try {
      const out = await carryOut(work as Work)
      if ('snapshot' in out) snapshot = out.snapshot
      answer = { id, ok: true, out }
    } catch (error) {
      answer = { id, ok: false, error: serializeError(error) }
    }
    // the new document is handed over, not copied: both threads together hold it once
    port.postMessage(answer, snapshot && ownsBuffer(snapshot) ? [snapshot.buffer as ArrayBuffer] : [])
  })
}

const ownsBuffer = (bytes: Uint8Array) => bytes.byteLength === bytes.buffer.byteLength

/** Folds and imports on a thread of its own, which is started when it is first needed. */
export function workerCompactor(entry: string): Compactor & Pick<Interchange, 'prepareImport'> {
  let worker: Worker | null = null
  let lastId = 0
  const waiting = new Map<number, { resolve: (out: never) => void; reject: (error: unknown) => void }>()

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
      if (answer.ok) request?.resolve(answer.out as never)
      else request?.reject(deserializeError(answer.error))
    })
    started.on('error', fail)
    started.on('exit', () => fail(new Error('the compactor worker exited')))
    return started
  }

  const ask = <T>(work: Work): Promise<T> => {
    try {
      worker ??= start()
    } catch {
      return carryOut(work) as Promise<T>
    }
    const id = ++lastId
    return new Promise((resolve, reject) => {
      waiting.set(id, { resolve, reject })
      worker!.postMessage({ id, ...work } satisfies Request)
    })
  }

  return {
    compact: (fold) => ask({ fold }),
    prepareImport: (fig, options) => ask({ fig, options }),
    async close() {
      const old = worker
      worker = null
      await old?.terminate()
    },
  }
}
