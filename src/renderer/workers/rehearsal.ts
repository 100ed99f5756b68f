/**
 * Worker that runs the engine's functions once before the user needs them. Browsers compile WebAssembly code when it
 * first runs, and all threads that share a module share the compiled code.
 */
import { loadEngine, warmUpEngine } from '../../../engine/index.ts'
import { type FetchedFileEntries, storeFetchedFiles } from '../../shared/prefetched-files.ts'

self.onmessage = async ({ data: files }: MessageEvent<FetchedFileEntries>) => {
  storeFetchedFiles(files)
  try {
    await loadEngine()
    for (const _ of warmUpEngine());
  } finally {
    // tell the page to continue, also after a failure
    self.postMessage(null)
    self.close()
  }
}
