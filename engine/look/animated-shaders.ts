import type { DocNode } from '../doc/node.ts'
import type { PaintSettings } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer } from '../layer.ts'

/** Milliseconds between two frames of an animated shader. */
const ANIMATION_FRAME_MS = 33

const shown = new WeakMap<EngineInstance, Set<Layer>>()

/**
 * Returns the time that animated shaders show, in seconds. If an animation is shown, this is its time on the timeline.
 * Otherwise it is 0 in exports, so that repeated exports are identical, and the current time on the canvas.
 */
export function shaderTime({ leaves, instance }: PaintSettings): number {
  const { animation: pose } = instance.doc
  // use the timeline's time, so that shaders start again together with the animation
  if (pose?.shows) return pose.timeUs / 1_000_000
  return leaves ? 0 : performance.now() / 1000
}

const NO_POINTER = [-1, -1] as const

/**
 * Returns the pointer's position in a layer's coordinates, if the pointer is over the layer on the canvas. Otherwise
 * returns (−1, −1), which shaders treat as the middle of the layer.
 */
export function pointerInLayer(settings: PaintSettings, layer: Layer): readonly [x: number, y: number] {
  const it = settings.instance
  const last = settings.leaves || layer.shared ? null : it.input?.last
  if (!last) return NO_POINTER
  const { x, y } = it.toLayer(layer, last.x, last.y)
  const { x: width, y: height } = layer.laid.size
  return x >= 0 && y >= 0 && x <= width && y <= height ? [x, y] : NO_POINTER
}

export function registerAnimatedLayer(settings: PaintSettings, layer: Layer): void {
  if (settings.leaves || settings.instance.doc.animation?.shows) return
  const layers = shown.get(settings.instance)
  if (layers) layers.add(layer)
  else shown.set(settings.instance, new Set([layer]))
}

/**
 * Marks the layers with animated shaders for repainting. Returns the milliseconds until the next frame, or null if
 * there are no such layers or the window has no focus. Sends no change events, because the document stays the same.
 */
export function invalidateAnimatedLayers(instance: EngineInstance): number | null {
  const layers = shown.get(instance)
  if (!layers?.size || !instance.canvas?.element.ownerDocument.hasFocus()) return null
  const doc = instance.doc
  for (const layer of layers) {
    const node = layer.node
    for (let up: DocNode | null = node; up; up = up.parent) {
      up.rev++
      up.appearanceVersion++
    }
    doc.stalePaintOrder.boxes.add(node)
  }
  // Layers that are still visible are added again when they are painted
  layers.clear()
  return ANIMATION_FRAME_MS
}
