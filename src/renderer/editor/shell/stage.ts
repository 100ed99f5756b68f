import { createEngine, type Engine } from '../../../../engine/index.ts'
import { fonts } from '../fonts/index.ts'

/**
 * A canvas with its engine, paused and in no page yet. Neither depends on the file, so both are made while the page
 * still waits for it: graphics contexts, shaders and pixel memory take longer than opening most documents.
 */
export interface Stage {
  canvas: HTMLCanvasElement
  engine: Engine
}

let ahead: Promise<Stage> | null = null

/** The stage that the next document gets. */
export function prepareStage(): Promise<Stage> {
  if (ahead) return ahead
  const canvas = document.createElement('canvas')
  const making = createEngine(canvas, { wire: 'kiwi', fonts }).then((engine) => {
    engine.setPaused(true)
    canvas.addEventListener('webglcontextlost', () => {
      // until an editor looks after it, a new one is simpler than a mended one
      if (forget()) engine.destroy()
    })
    return { canvas, engine }
  })
  const forget = () => {
    if (ahead !== making) return false
    ahead = null
    return true
  }
  making.catch(forget)
  ahead = making
  return making
}

/** Each document has a stage of its own: the last one's may still be letting go of its graphics. */
export function takeStage(): Promise<Stage> {
  const making = prepareStage()
  ahead = null
  return making
}
