/**
 * Rehearses the engine beside the page's thread. The browser compiles a library's code when it first runs, and what
 * one thread has compiled is there for all that share the module.
 */
import { loadEngine, rehearseEngine } from '../../../engine/index.ts'
import { type PageFiles, usePageFiles } from '../../shared/ahead.ts'

self.onmessage = async ({ data: files }: MessageEvent<PageFiles>) => {
  usePageFiles(files)
  try {
    await loadEngine()
    for (const _ of rehearseEngine());
  } finally {
    // the page goes on by itself, also after a failure
    self.postMessage(null)
    self.close()
  }
}
