import { inComponent, storedAround } from '../doc/layers.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer } from '../layer.ts'

/** How many components say something about a layer before what is written to it. */
function depthOf({ holder, node }: Layer): number {
  let depth = node.type === 'INSTANCE' ? 1 : 0
  for (let up = holder; up; up = up.holder) depth++
  return depth
}

/** Whether instances may show what is written to a layer. */
function isShownElsewhere(layer: Layer): boolean {
  const top = storedAround(layer)
  return inComponent(top.type === 'INSTANCE' ? top.parent! : top)
}

/**
 * The places of layers that are written together, in order. Those of components come first and show in their instances
 * before these have their turn: what they show by then needs no change of their own, and they go on following.
 */
export function* inTurns(it: EngineInstance, layers: readonly Layer[]): Generator<number> {
  const depths = layers.map(depthOf)
  const deepest = depths.reduce((most, depth) => Math.max(most, depth), 0)
  const follow = layers.some((layer, i) => depths[i]! < deepest && isShownElsewhere(layer))
  const order = [...layers.keys()]
  if (follow) order.sort((a, b) => depths[a]! - depths[b]!)
  for (const [n, i] of order.entries()) {
    if (follow && n && depths[i]! > depths[order[n - 1]!]!) it.settle()
    yield i
  }
}
