import { holdsDesigns, isGroup, isLayer, type Kind } from '../document/kinds.ts'
import { refuse } from './input.ts'

/** Which timeline a layer plays on: that of the design it lies in. Sections only hold designs side by side. */

export interface Placed extends Kind {
  /** The id of what it lies in. */
  parent?: string | null
}
export type ReadPlaced = (id: string) => Placed | null

const MAX_DEPTH = 400

export function timelineRootOf(read: ReadPlaced, id: string): string | null {
  let [at, node] = [id, read(id)]
  for (let i = 0; node && i < MAX_DEPTH; i++) {
    if (!node.parent || !isLayer(node.type) || node.type === 'SECTION') return null
    const parent = read(node.parent)
    if (parent && holdsDesigns(parent.type)) return at
    ;[at, node] = [node.parent, parent]
  }
  return null
}

/** The design whose timeline animates the layer; refuses layers that can't be animated. */
export function animatable(read: ReadPlaced, id: string): string {
  if (!read(id)) refuse(`No layer ${id} in this file`)
  const root = timelineRootOf(read, id)
  if (!root) refuse(`${id} isn't on a page: only layers inside a top-level frame can be animated`)
  if (root === id)
    refuse(
      'Do not animate top-level frames: animate their children or descendants instead (the frame is the timeline)',
    )
  return root
}

/** Whether its width and height can be animated: groups and vectors are as large as what they hold. */
export const sizedAs = (kind: Kind): 'group' | 'vector' | 'boolean group' | null => {
  if (isGroup(kind)) return 'group'
  if (kind.type === 'VECTOR') return 'vector'
  return kind.type === 'BOOLEAN_OPERATION' ? 'boolean group' : null
}
