/*
 * Measures how far memory grows while a store opens a large document, takes 1,000 changes and
 * creates a version. The same program runs in two threads: the main thread holds the store, and
 * the worker rewrites journals for it. The store's compactor passes each input to the worker,
 * which replies with the result and its own growth. The main thread samples its peak all the
 * while, and finally sends both figures to the parent process as multiples of the encoded
 * document's size.
 */
import { getHeapStatistics } from 'node:v8'
import { isMainThread, parentPort, Worker } from 'node:worker_threads'
import { encodeMessage } from '../../src/shared/schema/index.ts'
import {
  type CompactionInput,
  type CompactionResult,
  compactJournal,
} from '../../src/store/files/compact-journal.ts'
import { WORKER_MEMORY_LIMITS } from '../../src/store/files/compactor.ts'
import { LocalStore } from '../../src/store/root.ts'
import { newFileKey, newFileRecord } from '../../src/store/workspace/rules.ts'
import { generateDocument } from '../generate-document.ts'

/** Returns the memory that this thread uses, in bytes: its heap, including garbage, and its byte arrays. */
const memoryInUse = () => getHeapStatistics().total_physical_size + process.memoryUsage().external

async function main() {
  let worker = 0
  const thread = new Worker(process.argv[1]!, { resourceLimits: WORKER_MEMORY_LIMITS })
  const store = await LocalStore.open({
    workspaceDir: process.argv[2]!,
    gcDelayMs: null,
    log: () => {},
    compactor: {
      // A reply doesn't say which input it belongs to, so this relies on one compaction at a time.
      compact: (input) =>
        new Promise((resolve) => {
          thread.once('message', ({ out, grown }: { out: CompactionResult; grown: number }) => {
            worker = grown
            resolve(out)
          })
          thread.postMessage(input)
        }),
      close: async () => {},
    },
  })
  const fileKey = newFileKey()
  // The document stays local to this function and only its size gets out. Otherwise it would
  // remain in memory and raise the starting value.
  const makeDocument = async () => {
    const document = generateDocument({ layers: 50_000 })
    await store.documents.files.create(fileKey, document)
    return encodeMessage(document).length
  }
  const documentBytes = await makeDocument()
  await store.ws.addFile(newFileRecord(fileKey, 'Large', null, Date.now()))
  for (let round = 0; round < 3; round++) {
    // `gc` exists only because the parent process passes `--expose-gc`.
    gc!()
    await new Promise((resolve) => setTimeout(resolve, 20))
  }
  const before = memoryInUse()
  let peak = before
  const watch = () => {
    peak = Math.max(peak, memoryInUse())
  }
  setInterval(watch, 1)
  const { files } = store.api({})
  const { sessionID } = await files.open(fileKey, { mode: 'edit' })
  // The timer can't fire while synchronous code runs, so the peak is also sampled by hand after
  // the large steps.
  watch()
  for (let batchSeq = 1; batchSeq <= 1000; batchSeq++) {
    const nodeChanges = [{ guid: { sessionID: 0, localID: 1 }, name: `Page ${batchSeq}` }]
    const message = encodeMessage({ type: 'NODE_CHANGES', sessionID, ackID: 0, nodeChanges })
    await files.append(fileKey, { sessionID, batchSeq, kind: 'edit', message })
  }
  await files.createVersion(fileKey, {})
  watch()
  // With a document of 10 MB, a peak 30 MB above the start is sent as 3.
  process.send!({ store: (peak - before) / documentBytes, worker: worker / documentBytes })
  // The timer and the worker would otherwise keep the process alive.
  process.exit(0)
}

if (isMainThread) {
  await main()
} else {
  // Taken before the first input arrives, so the input itself counts as growth too.
  const before = memoryInUse()
  parentPort!.on('message', async (input: CompactionInput) => {
    const out = await compactJournal(input)
    parentPort!.postMessage({ out, grown: memoryInUse() - before })
  })
}
