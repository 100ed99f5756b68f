import { warmUpEngine } from '../../../../../engine/index.ts'
import { encodeClipboardMessage, readClipboard } from '../../../../shared/clipboard/index.ts'
import { listFetchedFiles } from '../../../../shared/prefetched-files.ts'
import { encodeMessage } from '../../../../shared/schema/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { Feature } from '../../registry.ts'
import { whenPageVisible, whenViewPainted } from '../../session/scheduling.ts'
import { createIdleWaiter } from './idle-steps.ts'
import { warmUpDesignPanel } from './warm-up-panel.tsx'

/** Time in ms to wait after a file was opened, so that opening it isn't slowed down. */
const AFTER_OPEN_MS = 2500
/**
 * Maximum time in ms that the warm-up may use on the page's main thread. Most code that is needed for a first drag is
 * compiled by then.
 */
const BUDGET_MS = 1500

async function warmUpEditor(whenIdle: () => Promise<void>, signal: AbortSignal): Promise<void> {
  for (const _ of warmUpEngine()) await whenIdle()
  const formats = encodeClipboardMessage(encodeMessage({ type: 'NODE_CHANGES' }), { fileKey: null })
  await whenIdle()
  readClipboard((type) => formats[type])
  await whenIdle()
  await warmUpDesignPanel(whenIdle, signal)
}

/**
 * Runs the engine's code in a worker, so that the browser compiles it before this page needs it. Calls `onDone`
 * afterwards. Returns a function that ends the worker.
 */
function compileEngineInWorker(onDone: () => void): () => void {
  const worker = new Worker(new URL('../../../workers/rehearsal.ts', import.meta.url), {
    type: 'module',
    name: 'Rehearsal',
  })
  void listFetchedFiles().then((files) => worker.postMessage(files))
  // continue after an error too, because the following steps work without the worker, only more slowly
  worker.onmessage = worker.onerror = onDone
  return () => worker.terminate()
}

/**
 * Runs the code for drawing, pasting and editing fields in idle moments, so that the browser has compiled it before the
 * user needs it. This starts when the user looks at the file, and uses a limited amount of time.
 */
function scheduleWarmUp(ed: EditorController): () => void {
  const ended = new AbortController()
  const { signal } = ended
  const start = () => {
    const stop = compileEngineInWorker(() => {
      warmUpEditor(
        createIdleWaiter(() => ed.isUserDragging, BUDGET_MS, ended),
        signal,
      )
        .catch((reason) => signal.aborted || console.warn('[rehearsal]', reason))
        .finally(() => ended.abort())
    })
    signal.addEventListener('abort', stop)
  }
  whenPageVisible(() => {
    // the delay also avoids this work if the user is only passing through this tab
    const timer = setTimeout(whenViewPainted, AFTER_OPEN_MS, ed.engine, start, signal)
    signal.addEventListener('abort', () => clearTimeout(timer))
  }, signal)
  return () => ended.abort()
}

export const feature: Feature = { attach: scheduleWarmUp }
