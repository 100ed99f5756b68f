import { rehearseEngine } from '../../../../../engine/index.ts'
import { pageFiles } from '../../../../shared/ahead.ts'
import { encodeClipboardKiwi, readClipboard } from '../../../../shared/clipboard/index.ts'
import { encodeMessage } from '../../../../shared/schema/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { Feature } from '../../registry.ts'
import { whenIdle } from '../../session/idle.ts'

/** Opening a file comes first. */
const AFTER_OPEN_MS = 2500
const SLICE_MS = 6
const SLICE_DEADLINE_MS = 1000
const FIELD_PAUSE_MS = 1000

function* rehearse(): Generator<void, void> {
  yield* rehearseEngine()
  const formats = encodeClipboardKiwi(encodeMessage({ type: 'NODE_CHANGES' }), { fileKey: null })
  yield
  readClipboard((type) => formats[type])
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

/** Lets the code of drawing and pasting run in idle moments, before the first stroke needs it. */
function attach(ed: EditorController): () => void {
  const steps = rehearse()
  let cancel = () => {}
  const go = () => {
    if (ed.engine.destroyed) return
    // the gaps between the keys of somebody who steps through a field's values are no idle moments
    if (performance.now() - steppedAt < FIELD_PAUSE_MS) {
      timer = setTimeout(go, FIELD_PAUSE_MS)
      return
    }
    const until = performance.now() + SLICE_MS
    while (!ed.handsBusy && performance.now() < until) if (steps.next().done) return
    cancel = whenIdle(go, SLICE_DEADLINE_MS)
  }
  let timer = setTimeout(() => {
    cancel = rehearseAside(go)
  }, AFTER_OPEN_MS)
  let steppedAt = Number.NEGATIVE_INFINITY
  const onKey = ({ target }: KeyboardEvent) => {
    if (target instanceof HTMLInputElement) steppedAt = performance.now()
  }
  addEventListener('keydown', onKey, true)
  return () => {
    removeEventListener('keydown', onKey, true)
    clearTimeout(timer)
    cancel()
    steps.return()
  }
}

export const feature: Feature = { attach }
