import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import type { Look } from '../hooks.ts'
import type { Instance, Layer } from '../kernel.ts'

/** Milliseconds between two pictures of a shader that moves. */
const STEP = 33

const shown = new WeakMap<Instance, Set<Layer>>()

/** Seconds that shaders see: running on the canvas, standing at 0 in all that leaves the engine. */
export const shaderTime = (look: Look): number => (look.leaves ? 0 : performance.now() / 1000)

export function noteMoving(look: Look, layer: Layer): void {
  if (look.leaves) return
  const layers = shown.get(look.instance)
  if (layers) layers.add(layer)
  else shown.set(look.instance, new Set([layer]))
}

/**
 * When the layers of the last frame that move want to be drawn again; null while none do or the window has no
 * focus. Only their pictures get old: nobody is told of a change.
 */
export function nextMove(instance: Instance): number | null {
  const layers = shown.get(instance)
  if (!layers?.size || typeof document === 'undefined' || !document.hasFocus()) return null
  const doc = instance.doc as Doc
  for (const layer of layers) {
    const node = layer.node as DocNode
    for (let up: DocNode | null = node; up; up = up.parent) up.rev++
    doc.stale.boxes.add(node)
  }
  // Those still in view note themselves again.
  layers.clear()
  return STEP
}
