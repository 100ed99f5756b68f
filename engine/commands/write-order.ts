import { isInComponentOrInstance, storedNodeOf } from '../doc/layer-tree.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer } from '../layer.ts'

/**
 * Returns how many nested instances a layer is in. An instance counts as being in itself. Layers with a higher depth
 * can take their values from more components.
 */
function instanceDepthOf({ containingInstance, node }: Layer): number {
  let depth = node.type === 'INSTANCE' ? 1 : 0
  for (let up = containingInstance; up; up = up.containingInstance) depth++
  return depth
}

/** Whether a layer is part of a component, so that instances may show a write to it. */
function isPartOfComponent(layer: Layer): boolean {
  const top = storedNodeOf(layer)
  return isInComponentOrInstance(top.type === 'INSTANCE' ? top.parent! : top)
}

/**
 * Yields the indexes of layers in the order in which they must be written: layers of components first, then, after a
 * layout update, those of their instances. If an instance already shows the new value by then, it gets no override, and
 * so continues to follow its component.
 */
export function* indexesInWriteOrder(it: EngineInstance, layers: readonly Layer[]): Generator<number> {
  const depths = layers.map(instanceDepthOf)
  const deepest = depths.reduce((most, depth) => Math.max(most, depth), 0)
  const follow = layers.some((layer, i) => depths[i]! < deepest && isPartOfComponent(layer))
  const order = [...layers.keys()]
  if (follow) order.sort((a, b) => depths[a]! - depths[b]!)
  for (const [n, i] of order.entries()) {
    if (follow && n && depths[i]! > depths[order[n - 1]!]!) it.updateDerivedState()
    yield i
  }
}
