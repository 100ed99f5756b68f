import { createEngine, type Engine, rehearseEngine } from '../../../../../engine/index.ts'
import { pageFiles } from '../../../../shared/ahead.ts'
import { encodeClipboardKiwi, readClipboard } from '../../../../shared/clipboard/index.ts'
import { encodeMessage } from '../../../../shared/schema/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { Feature } from '../../registry.ts'
import { whenIdle } from '../../session/idle.ts'
import { rehearseSteps } from './steps.ts'

/** Opening a file comes first. */
const AFTER_OPEN_MS = 2500
const SLICE_MS = 6
/** Short, as some pages are hardly ever called idle: whoever has a hand on the page isn't disturbed anyway. */
const SLICE_DEADLINE_MS = 50
const FIELD_PAUSE_MS = 1000
const HAND_PAUSE_MS = 300
const HANDS = ['keydown', 'pointerdown', 'pointermove', 'wheel']

function* rehearse(spare: Engine): Generator<void, void> {
  yield* rehearseEngine()
  const formats = encodeClipboardKiwi(encodeMessage({ type: 'NODE_CHANGES' }), { fileKey: null })
  yield
  readClipboard((type) => formats[type])
  yield
  yield* rehearseSteps(spare)
  spare.destroy()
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

/** Lets the code of drawing, pasting and the panel's steps run in idle moments, before a hand needs it. */
function attach(ed: EditorController): () => void {
  let ended = false
  let spare: Engine | undefined
  let steps: Generator<void, void> | undefined
  let cancel = () => {}
  const go = () => {
    if (ed.engine.destroyed) return
    const pause = restsFrom - performance.now()
    if (pause > 0) {
      timer = setTimeout(go, pause)
      return
    }
    const until = performance.now() + SLICE_MS
    while (!ed.handsBusy && performance.now() < until) if (steps?.next().done) return
    cancel = whenIdle(go, SLICE_DEADLINE_MS)
  }
  let timer = setTimeout(() => {
    cancel = rehearseAside(async () => {
      spare = await createEngine(null, { wire: 'kiwi' })
      if (ended) return spare.destroy()
      steps = rehearse(spare)
      go()
    })
  }, AFTER_OPEN_MS)
  let restsFrom = 0
  const onHand = ({ type, target }: Event) => {
    // somebody who steps through a field's values looks at each
    const steps = type === 'keydown' && target instanceof HTMLInputElement
    restsFrom = performance.now() + (steps ? FIELD_PAUSE_MS : HAND_PAUSE_MS)
  }
  for (const type of HANDS) addEventListener(type, onHand, { capture: true, passive: true })
  return () => {
    for (const type of HANDS) removeEventListener(type, onHand, true)
    clearTimeout(timer)
    cancel()
    ended = true
    steps?.return()
    spare?.destroy()
  }
}

export const feature: Feature = { attach }
