import { rehearseEngine } from '../../../../../engine/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { Feature } from '../../registry.ts'
import { whenIdle } from '../../session/idle.ts'

/** Opening a file comes first. */
const AFTER_OPEN_MS = 2500
const STEP_DEADLINE_MS = 100
const FIELD_PAUSE_MS = 1000

/** Lets the engine's code run once in idle moments, before the first stroke needs it. */
function attach(ed: EditorController): () => void {
  const steps = rehearseEngine()
  let cancel = () => {}
  const go = () => {
    if (ed.engine.destroyed) return
    // the gaps between the keys of somebody who steps through a field's values are no idle moments
    if (performance.now() - steppedAt < FIELD_PAUSE_MS) timer = setTimeout(go, FIELD_PAUSE_MS)
    else if (ed.handsBusy || !steps.next().done) cancel = whenIdle(go, STEP_DEADLINE_MS)
  }
  let timer = setTimeout(go, AFTER_OPEN_MS)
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
