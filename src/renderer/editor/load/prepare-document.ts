import type { OpenedFile } from '../../../shared/store/index.ts'
import {
  type DocumentFacts,
  type EngineDocument,
  type PreparedDocument,
  toOpenedBytes,
  type WireFormat,
} from './document.ts'
import { isJournalShort, prepareEngineDocument } from './engine-document.ts'

export interface LoadRequest {
  id: number
  opened: ReturnType<typeof toOpenedBytes>
  format: WireFormat
}

export type LoadReply =
  | ({ id: number; type: 'facts' } & DocumentFacts)
  | { id: number; type: 'done'; document: EngineDocument }
  | { id: number; type: 'error'; error: string }

/** If the worker hasn't responded within this time, the page prepares the document itself. In ms. */
const WORKER_FIRST_REPLY_MS = 15_000

interface Load {
  onFacts(facts: DocumentFacts): void
  resolve(document: EngineDocument): void
  reject(error: Error): void
}

/** The format in which the engine expects documents. */
export const WIRE_FORMAT: WireFormat = 'kiwi'

let worker: Worker | null = null
let hasWorkerFailed = false
let nextId = 1
const pendingLoads = new Map<number, Load>()

/** Ends the worker if it has nothing to do. Otherwise it would occupy memory for as long as the file is open. */
function endIdleWorker(): void {
  if (pendingLoads.size > 0) return
  worker?.terminate()
  worker = null
}

/** Returns the worker, which starts when it is first needed. After a failure, this always returns null. */
function ensureLoadWorker(): Worker | null {
  if (worker || hasWorkerFailed || typeof Worker === 'undefined') return worker
  try {
    worker = new Worker(new URL('../../workers/load.ts', import.meta.url), { type: 'module', name: 'Load' })
  } catch {
    hasWorkerFailed = true
    return null
  }
  worker.onmessage = ({ data }: MessageEvent<LoadReply>) => {
    const load = pendingLoads.get(data.id)
    if (!load) return
    if (data.type === 'facts') {
      const { id, type, ...facts } = data
      return load.onFacts(facts)
    }
    pendingLoads.delete(data.id)
    endIdleWorker()
    if (data.type === 'done') load.resolve(data.document)
    else load.reject(new Error(data.error))
  }
  const fail = () => {
    hasWorkerFailed = true
    worker?.terminate()
    worker = null
    const waiting = [...pendingLoads.values()]
    pendingLoads.clear()
    for (const load of waiting) load.reject(new Error('load worker failed'))
  }
  worker.onerror = fail
  worker.onmessageerror = fail
  return worker
}

/** Prepares an opened file for the engine, in a worker if possible. */
export function prepareDocument(opened: OpenedFile, format: WireFormat = WIRE_FORMAT): PreparedDocument {
  let tellFacts: (facts: DocumentFacts) => void = () => {}
  const facts = new Promise<DocumentFacts>((resolve) => {
    tellFacts = resolve
  })
  const bytes = toOpenedBytes(opened)
  const here = () => Promise.resolve().then(() => prepareEngineDocument(bytes, tellFacts, format))
  let document: Promise<EngineDocument> | undefined
  const prepare = () => {
    if (document) return document
    const thread = ensureLoadWorker()
    document = thread
      ? prepareInWorker(thread, { id: nextId++, opened: bytes, format }, tellFacts).catch(here)
      : here()
    document.then(tellFacts, () => {})
    return document
  }
  // If the engine can read the stored file itself, prepare the document only when the result is requested.
  if (format !== 'kiwi' || !isJournalShort(opened.journal)) void prepare()
  return {
    raw: {
      snapshot: opened.snapshot,
      frames: opened.journal.map(({ message }) => message),
      derivedDataVersion: opened.derivedDataVersion,
    },
    get facts() {
      void prepare()
      return facts
    },
    get document() {
      return prepare()
    },
  }
}

function prepareInWorker(
  loadWorker: Worker,
  request: LoadRequest,
  onFacts: (facts: DocumentFacts) => void,
): Promise<EngineDocument> {
  return new Promise((resolve, reject) => {
    const { id } = request
    const watchdog = setTimeout(() => {
      if (!pendingLoads.delete(id)) return
      endIdleWorker()
      reject(new Error('load worker did not answer'))
    }, WORKER_FIRST_REPLY_MS)
    const settle =
      <T>(done: (value: T) => void) =>
      (value: T) => {
        clearTimeout(watchdog)
        done(value)
      }
    pendingLoads.set(id, { onFacts: settle(onFacts), resolve: settle(resolve), reject: settle(reject) })
    try {
      // Copy the snapshot, which may be part of a much larger buffer. Otherwise the whole buffer would be transferred.
      const snapshot = request.opened.snapshot.slice()
      loadWorker.postMessage({ ...request, opened: { ...request.opened, snapshot } }, [snapshot.buffer])
    } catch (error) {
      pendingLoads.delete(id)
      clearTimeout(watchdog)
      reject(error)
    }
  })
}
