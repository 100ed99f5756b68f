import { canContainDesigns, isGroup, isLayer, type LayerKind } from '../document/layer-kinds.ts'
import { throwMotionInputError } from './parse-input.ts'

/**
 * Finds the timeline on which a layer is animated. It belongs to the top-level frame that contains the layer. Sections
 * don't have one, because they only group such frames.
 */

export interface LayerWithParent extends LayerKind {
  /** Id of the layer or page that contains this one. */
  parent?: string | null
}
export type ReadLayer = (id: string) => LayerWithParent | null

const MAX_DEPTH = 400

/**
 * Returns the id of the top-level frame that contains the layer, or the layer's own id if it is one. Returns null for
 * pages and sections.
 */
export function timelineFrameIdOf(readLayer: ReadLayer, id: string): string | null {
  let [at, node] = [id, readLayer(id)]
  for (let i = 0; node && i < MAX_DEPTH; i++) {
    if (!node.parent || !isLayer(node.type) || node.type === 'SECTION') return null
    const parent = readLayer(node.parent)
    if (parent && canContainDesigns(parent.type)) return at
    ;[at, node] = [node.parent, parent]
  }
  return null
}

/** Returns the id of the design whose timeline animates the layer. Throws an error if the layer can't be animated. */
export function requireTimelineFrameId(readLayer: ReadLayer, id: string): string {
  if (!readLayer(id)) throwMotionInputError(`No layer ${id} in this file`)
  const root = timelineFrameIdOf(readLayer, id)
  if (!root)
    throwMotionInputError(`${id} isn't on a page: only layers inside a top-level frame can be animated`)
  if (root === id)
    throwMotionInputError(
      'Do not animate top-level frames: animate their children or descendants instead (the frame is the timeline)',
    )
  return root
}

/**
 * Returns the kind of a layer whose size depends on its content, so that its width and height can't be animated.
 * Returns null for all other layers.
 */
export const contentSizedLayerLabel = (kind: LayerKind): 'group' | 'vector' | 'boolean group' | null => {
  if (isGroup(kind)) return 'group'
  if (kind.type === 'VECTOR') return 'vector'
  return kind.type === 'BOOLEAN_OPERATION' ? 'boolean group' : null
}
