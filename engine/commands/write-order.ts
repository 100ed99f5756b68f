import { isInComponentOrInstance, storedNodeOf } from '../doc/layer-tree.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer } from '../layer.ts'

/**
 * Returns how many instances a layer is inside of, counting itself if it is an instance. A layer with a higher depth
 * can take its values from more components.
 */
function instanceDepthOf({ holder, node }: Layer): number {
  let depth = node.type === 'INSTANCE' ? 1 : 0
  for (let up = holder; up; up = up.holder) depth++
  return depth
}

/** Whether a layer is part of a component, so that instances may show a write to it. */
function isPartOfComponent(layer: Layer): boolean {
  const top = storedNodeOf(layer)
  return isInComponentOrInstance(top.type === 'INSTANCE' ? top.parent! : top)
}

/**
 * Yields the indexes of layers in the order in which they must be written. Layers of components come first, and layout
 * runs before their instances are written. An instance that then shows the new value already gets no override, and
 * continues to follow its component.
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
