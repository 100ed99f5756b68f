// How much memory a large document takes: in the store's own thread and in the one that folds its journal.
import { fork } from 'node:child_process'
import { join } from 'node:path'
import { bundleStore } from './_store-process.ts'

export interface Memory {
  /** Both in sizes of the encoded document. */
  store: number
  worker: number
}

export async function measureMemory(folder: string): Promise<Memory> {
  const entry = await bundleStore('scripts/bench/_store-memory-process.ts')
  return new Promise((resolve, reject) => {
    const child = fork(entry, [join(folder, 'memory')], { execArgv: ['--expose-gc'] })
    child.on('message', (memory: Memory) => resolve(memory))
    child.on('exit', (code) => reject(new Error(`measuring the memory ended with ${code}`)))
  })
}
