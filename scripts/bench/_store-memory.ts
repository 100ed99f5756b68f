// Measures the memory for a large document, in the store's own thread and in the worker that rewrites the document's
// journal.
import { fork } from 'node:child_process'
import { join } from 'node:path'
import { bundleStore } from './_store-process.ts'

export interface Memory {
  /** Memory of the store's own thread, as a multiple of the encoded document's size. */
  store: number
  /** Memory of the worker, as a multiple of the encoded document's size. */
  worker: number
}

export async function measureStoreMemory(folder: string): Promise<Memory> {
  const entry = await bundleStore('scripts/bench/_store-memory-process.ts')
  return new Promise((resolve, reject) => {
    const child = fork(entry, [join(folder, 'memory')], { execArgv: ['--expose-gc'] })
    child.on('message', (memory: Memory) => resolve(memory))
    child.on('exit', (code) => reject(new Error(`measuring the memory ended with ${code}`)))
  })
}
