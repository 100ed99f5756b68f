import { isFlow } from '../../src/shared/document/kinds.ts'
import type { Layer } from '../layer.ts'

/**
 * Children from back to front as they are painted and hit. A flow may ask for its first child on top: then those
 * in the flow change places among themselves, and all others keep theirs.
 */
export function paintOrder<T extends Layer>(container: Layer, children: readonly T[]): readonly T[] {
  if (!container.get('stackReverseZIndex') || !isFlow(container.get('stackMode'))) return children
  const flows = (child: T) => child.get('visible') && child.get('stackPositioning') !== 'ABSOLUTE'
  const turned = children.filter(flows).reverse()
  let next = 0
  return children.map((child) => (flows(child) ? turned[next++] : child))
}

/**
 * What hangs on the pointer, if some of these siblings do: on the canvas those lie in front of the others, so that
 * people see what they drag. Null otherwise.
 */
export function heldAmong(siblings: readonly Layer[]): ReadonlyMap<Layer, unknown> | null {
  const held = siblings[0]?.node.doc.held
  return held && siblings.some((layer) => held.has(layer)) ? held : null
}
