import { holdsDesigns, isGroup, isLayer, type Kind } from '../document/kinds.ts'
import { refuse } from './input.ts'

/**
 * Finds the timeline on which a layer is animated. It belongs to the top-level frame that contains the layer. Sections
 * don't have one, because they only group such frames.
 */

export interface Placed extends Kind {
  /** Id of the layer or page that contains this one. */
  parent?: string | null
}
export type ReadPlaced = (id: string) => Placed | null

const MAX_DEPTH = 400

/**
 * Returns the id of the top-level frame that contains the layer, or the layer's own id if it is one. Returns null for
 * pages and sections.
 */
export function timelineRootOf(readLayer: ReadPlaced, id: string): string | null {
  let [at, node] = [id, readLayer(id)]
  for (let i = 0; node && i < MAX_DEPTH; i++) {
    if (!node.parent || !isLayer(node.type) || node.type === 'SECTION') return null
    const parent = readLayer(node.parent)
    if (parent && holdsDesigns(parent.type)) return at
    ;[at, node] = [node.parent, parent]
  }
  return null
}

/** Returns the id of the design whose timeline animates the layer. Throws an error if the layer can't be animated. */
export function animatable(readLayer: ReadPlaced, id: string): string {
  if (!readLayer(id)) refuse(`No layer ${id} in this file`)
  const root = timelineRootOf(readLayer, id)
  if (!root) refuse(`${id} isn't on a page: only layers inside a top-level frame can be animated`)
  if (root === id)
    refuse(
      'Do not animate top-level frames: animate their children or descendants instead (the frame is the timeline)',
    )
  return root
}

/**
 * Returns what kind of layer it is if its size follows from its content, so that width and height can't be animated.
 * Returns null for all other layers.
 */
export const sizedAs = (kind: Kind): 'group' | 'vector' | 'boolean group' | null => {
  if (isGroup(kind)) return 'group'
  if (kind.type === 'VECTOR') return 'vector'
  return kind.type === 'BOOLEAN_OPERATION' ? 'boolean group' : null
}
