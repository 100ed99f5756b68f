import { isAutoLayoutMode } from '../../src/shared/document/layer-kinds.ts'
import type { Layer } from '../layer.ts'

/**
 * Returns a container's children in the order in which they are painted, back to front. If auto layout is set to paint
 * its first child on top, the children that it positions are reversed among themselves. Hidden and absolutely
 * positioned children keep their place in the order.
 */
export function childrenInPaintOrder<T extends Layer>(
  container: Layer,
  children: readonly T[],
): readonly T[] {
  if (!container.get('stackReverseZIndex') || !isAutoLayoutMode(container.get('stackMode'))) return children
  const flows = (child: T) => child.get('visible') && child.get('stackPositioning') !== 'ABSOLUTE'
  const turned = children.filter(flows).reverse()
  let next = 0
  return children.map((child) => (flows(child) ? turned[next++] : child))
}

/**
 * Returns all layers that are being dragged within their auto layout. Returns null if none of them is in `siblings`.
 * The canvas paints dragged layers in front of their siblings, so that the user sees them.
 */
export function draggedAmong(siblings: readonly Layer[]): ReadonlyMap<Layer, unknown> | null {
  const held = siblings[0]?.node.doc.draggedLayoutPositions
  return held && siblings.some((layer) => held.has(layer)) ? held : null
}
