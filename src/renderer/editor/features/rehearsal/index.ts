import { rehearseEngine } from '../../../../../engine/index.ts'
import { pageFiles } from '../../../../shared/ahead.ts'
import { encodeClipboardKiwi, readClipboard } from '../../../../shared/clipboard/index.ts'
import { encodeMessage } from '../../../../shared/schema/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { Feature } from '../../registry.ts'
import { whenSharp, whenShown } from '../../session/idle.ts'
import { spareMoments } from './moments.ts'
import { rehearseFields } from './spare.tsx'

/** Opening a file comes first. */
const AFTER_OPEN_MS = 2500
/** Of the page's thread. Most of what a first gesture waits for is compiled by then. */
const BUDGET_MS = 1500

async function rehearse(rest: () => Promise<void>, signal: AbortSignal): Promise<void> {
  for (const _ of rehearseEngine()) await rest()
  const formats = encodeClipboardKiwi(encodeMessage({ type: 'NODE_CHANGES' }), { fileKey: null })
  await rest()
  readClipboard((type) => formats[type])
  await rest()
  await rehearseFields(rest, signal)
}

/** Compiles the libraries' code in another thread. Returns what ends that. */
function rehearseAside(then: () => void): () => void {
  const worker = new Worker(new URL('../../../workers/rehearsal.ts', import.meta.url), {
    type: 'module',
    name: 'Rehearsal',
  })
  void pageFiles().then((files) => worker.postMessage(files))
  // without it the steps here only take longer
  worker.onmessage = worker.onerror = then
  return () => worker.terminate()
}

/**
 * Lets the code of drawing, pasting and the panel's steps run in idle moments, before a hand needs it: once somebody
 * looks at the file, and for a short while altogether.
 */
function attach(ed: EditorController): () => void {
  const ended = new AbortController()
  const { signal } = ended
  const start = () => {
    const stop = rehearseAside(() => {
      rehearse(
        spareMoments(() => ed.handsBusy, BUDGET_MS, ended),
        signal,
      )
        .catch((reason) => signal.aborted || console.warn('[rehearsal]', reason))
        .finally(() => ended.abort())
    })
    signal.addEventListener('abort', stop)
  }
  whenShown(() => {
    // who only passes by on the way to another tab needs none of it
    const timer = setTimeout(whenSharp, AFTER_OPEN_MS, ed.engine, start, signal)
    signal.addEventListener('abort', () => clearTimeout(timer))
  }, signal)
  return () => ended.abort()
}

export const feature: Feature = { attach }
