import type { DocNode } from '../doc/node.ts'
import type { Look } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer } from '../layer.ts'

/** Milliseconds between two pictures of a shader that moves. */
const STEP = 33

const shown = new WeakMap<EngineInstance, Set<Layer>>()

/** Seconds that shaders see: a timeline's, else running on the canvas, standing at 0 in all that leaves the engine. */
export function shaderTime({ leaves, instance }: Look): number {
  const { pose } = instance.doc
  // with the timeline they come round as it does
  if (pose?.shows) return pose.timeUs / 1_000_000
  return leaves ? 0 : performance.now() / 1000
}

const NO_POINTER = [-1, -1] as const

/** The pointer in a layer's own space while it is over it on the canvas; without one shaders take the middle. */
export function pointerIn(look: Look, layer: Layer): readonly [x: number, y: number] {
  const it = look.instance
  const last = look.leaves || layer.shared ? null : it.input?.last
  if (!last) return NO_POINTER
  const { x, y } = it.toLayer(layer, last.x, last.y)
  const { x: width, y: height } = layer.laid.size
  return x >= 0 && y >= 0 && x <= width && y <= height ? [x, y] : NO_POINTER
}

export function noteMoving(look: Look, layer: Layer): void {
  if (look.leaves || look.instance.doc.pose?.shows) return
  const layers = shown.get(look.instance)
  if (layers) layers.add(layer)
  else shown.set(look.instance, new Set([layer]))
}

/**
 * When the layers of the last frame that move want to be drawn again; null while none do or the window has no
 * focus. Only their pictures get old: nobody is told of a change.
 */
export function nextMove(instance: EngineInstance): number | null {
  const layers = shown.get(instance)
  if (!layers?.size || !instance.canvas?.element.ownerDocument.hasFocus()) return null
  const doc = instance.doc
  for (const layer of layers) {
    const node = layer.node
    for (let up: DocNode | null = node; up; up = up.parent) {
      up.rev++
      up.look++
    }
    doc.stale.boxes.add(node)
  }
  // Those still in view note themselves again.
  layers.clear()
  return STEP
}
