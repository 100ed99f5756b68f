import { type FetchedFile, prefetchGlobals } from '../../shared/prefetched-files.ts'
import type { FileReply } from '../workers/engine-files.ts'
import { startWorker } from '../workers/start-worker.ts'

/** Fetches the engine's files in a worker. Reading and compiling ten megabytes would block the page for a long time. */
export function prefetchEngineFiles(fileUrls: string[]) {
  const waiting = new Map<string, (file: FetchedFile | null) => void>()
  prefetchGlobals.__fetchedAhead = new Map()
  for (const file of fileUrls) {
    const address = new URL(file, location.href).href
    prefetchGlobals.__fetchedAhead.set(address, new Promise((done) => waiting.set(address, done)))
  }
  const worker = startWorker('engine-files', 'Engine files', [...waiting.keys()])
  const settle = ([address, file]: FileReply) => {
    waiting.get(address)?.(file)
    waiting.delete(address)
  }
  worker.onmessage = ({ data }) => settle(data)
  worker.onerror = worker.onmessageerror = () => {
    for (const address of [...waiting.keys()]) settle([address, null])
  }
}
