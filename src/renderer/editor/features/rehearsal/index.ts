import { rehearseEngine } from '../../../../../engine/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import type { Feature } from '../../registry.ts'
import { whenIdle } from '../../session/idle.ts'

/** Opening a file comes first. */
const AFTER_OPEN_MS = 2500
const STEP_DEADLINE_MS = 100

/** Lets the engine's code run once in idle moments, before the first stroke needs it. */
function attach(ed: EditorController): () => void {
  const steps = rehearseEngine()
  let cancel = () => {}
  const go = () => {
    if (ed.engine.destroyed) return
    if (ed.handsBusy || !steps.next().done) cancel = whenIdle(go, STEP_DEADLINE_MS)
  }
  const timer = setTimeout(go, AFTER_OPEN_MS)
  return () => {
    clearTimeout(timer)
    cancel()
    steps.return()
  }
}

export const feature: Feature = { attach }
