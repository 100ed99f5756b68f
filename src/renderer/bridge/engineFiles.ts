import { aheadOfPage, type Fetched } from '../../shared/ahead.ts'
import type { FileReply } from '../workers/engine-files.ts'

/** Has a worker get the files: whichever thread reads and compiles ten megabytes does nothing else for long. */
export function fetchEngineFiles(files: string[]) {
  const worker = new Worker('/_shell/engine-files.js', { name: 'Engine files' })
  const waiting = new Map<string, (file: Fetched | null) => void>()
  aheadOfPage.__fetchedAhead = new Map()
  for (const file of files) {
    const address = new URL(file, location.href).href
    aheadOfPage.__fetchedAhead.set(address, new Promise((done) => waiting.set(address, done)))
  }
  worker.postMessage([...waiting.keys()])
  const settle = ([address, file]: FileReply) => {
    waiting.get(address)?.(file)
    waiting.delete(address)
  }
  worker.onmessage = ({ data }) => settle(data)
  worker.onerror = worker.onmessageerror = () => {
    for (const address of [...waiting.keys()]) settle([address, null])
  }
}
