/**
 * Worker that runs the engine's functions once before the user needs them. Browsers compile WebAssembly code when it
 * first runs, which takes time. All threads that share a module also share the compiled code, so the page doesn't have
 * to wait for it later.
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
