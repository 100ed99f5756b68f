import type { Hooks } from '../hooks.ts'
import { clipsChildren, drawnBox } from './bounds.ts'
import { hitsLayer } from './hits.ts'
import { setKit } from './kit.ts'
import { paintLayer } from './painter.ts'

/** Gives the engine its painters. */
export function installLook(hooks: Hooks): void {
  hooks.paint = (canvas, layer, look) => {
    setKit(look.kit)
    paintLayer(canvas, layer, look)
  }
  hooks.drawnBox = drawnBox
  hooks.clips = clipsChildren
  hooks.hits = hitsLayer
}

export { paintMasked } from './masks.ts'
export { outline } from './outline.ts'
