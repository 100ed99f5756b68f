import { createEngine, type Engine } from '../../../../engine/index.ts'
import { fonts } from '../fonts/index.ts'

/**
 * A canvas with its engine, prepared before the user opens a file. Creating the graphics context, shaders and pixel
 * buffers takes longer than opening most documents. The engine is paused, and the canvas isn't part of the page yet.
 */
export interface PreparedCanvas {
  canvas: HTMLCanvasElement
  engine: Engine
}

let preparedCanvas: Promise<PreparedCanvas> | null = null

/** Creates the canvas and engine for the next document, unless they are already prepared. */
export function prepareEngineCanvas(): Promise<PreparedCanvas> {
  if (preparedCanvas) return preparedCanvas
  const canvas = document.createElement('canvas')
  const making = createEngine(canvas, { wire: 'kiwi', fonts }).then((engine) => {
    engine.setPaused(true)
    canvas.addEventListener('webglcontextlost', () => {
      // no editor uses this engine yet, so create a new one instead of restoring its graphics
      if (forget()) engine.destroy()
    })
    return { canvas, engine }
  })
  const forget = () => {
    if (preparedCanvas !== making) return false
    preparedCanvas = null
    return true
  }
  making.catch(forget)
  preparedCanvas = making
  return making
}

/**
 * Returns a canvas and engine for a document. Each document gets new ones, because the previous ones may still be
 * releasing their graphics memory.
 */
export function takePreparedCanvas(): Promise<PreparedCanvas> {
  const making = prepareEngineCanvas()
  preparedCanvas = null
  return making
}
