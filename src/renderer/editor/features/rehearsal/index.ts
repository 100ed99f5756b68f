import { rehearseEngine } from '../../../../../engine/index.ts'
import { pageFiles } from '../../../../shared/ahead.ts'
import { encodeClipboardKiwi, readClipboard } from '../../../../shared/clipboard/index.ts'
import { encodeMessage } from '../../../../shared/schema/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { Feature } from '../../registry.ts'
import { whenIdle } from '../../session/idle.ts'
import { rehearseFields } from './spare.tsx'

/** Opening a file comes first. */
const AFTER_OPEN_MS = 2500
/** Of the page's thread. Most of what a first gesture waits for is compiled by then. */
const BUDGET_MS = 1500
const SLICE_MS = 6
/** Short, as some pages are hardly ever called idle: whoever has a hand on the page isn't disturbed anyway. */
const SLICE_DEADLINE_MS = 10
const FIELD_PAUSE_MS = 1000
const HAND_PAUSE_MS = 300
const HANDS = ['keydown', 'pointerdown', 'pointermove', 'wheel']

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
  let cancel = () => {}
  let until = 0
  let restsFrom = 0
  let spent = 0
  let began = 0
  /** Resolves when the page has a few ms to spare, and fails once the file is closed or enough was rehearsed. */
  const rest = () =>
    new Promise<void>((done, fail) => {
      const now = performance.now()
      spent += now - began
      began = now
      if (spent > BUDGET_MS) ended.abort()
      if (signal.aborted) return fail(signal.reason)
      const go = () => {
        const pause = ed.handsBusy || !isShown() ? HAND_PAUSE_MS : restsFrom - performance.now()
        if (pause > 0) {
          timer = setTimeout(go, pause)
          return
        }
        began = performance.now()
        until = began + SLICE_MS
        done()
      }
      if (now < until && !ed.handsBusy) done()
      else cancel = whenIdle(go, SLICE_DEADLINE_MS)
    })
  let timer: ReturnType<typeof setTimeout>
  const start = () => {
    if (!isShown()) return
    document.removeEventListener('visibilitychange', start)
    timer = setTimeout(() => {
      cancel = rehearseAside(() => {
        began = performance.now()
        rehearse(rest, signal)
          .catch((reason) => signal.aborted || console.warn('[rehearsal]', reason))
          .finally(() => ended.abort())
      })
    }, AFTER_OPEN_MS)
  }
  const onHand = ({ type, target }: Event) => {
    // somebody who steps through a field's values looks at each
    const steps = type === 'keydown' && target instanceof HTMLInputElement
    restsFrom = performance.now() + (steps ? FIELD_PAUSE_MS : HAND_PAUSE_MS)
  }
  document.addEventListener('visibilitychange', start, { signal })
  for (const type of HANDS) addEventListener(type, onHand, { capture: true, passive: true, signal })
  signal.addEventListener('abort', () => {
    clearTimeout(timer)
    cancel()
  })
  start()
  return () => ended.abort()
}

const isShown = () => document.visibilityState === 'visible'

export const feature: Feature = { attach }
