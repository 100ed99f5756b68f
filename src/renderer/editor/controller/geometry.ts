import type { NodeRecord } from '../../../../engine/index.ts'
import { isGroup, isLayer, isSizedByContent } from '../../../shared/document/layer-kinds.ts'
import {
  type Box,
  boundsOfLayer,
  IDENTITY_MATRIX,
  isDegenerate,
  type Matrix,
  multiply,
  type Point,
  unionBoxes,
} from '../../../shared/geometry/matrix.ts'
import type { EditorController } from './controller.ts'

/** Finds the position and the bounds of layers on their page. */

type WithStore = Pick<EditorController, 'store'>

const MAX_DEPTH = 256
const MAX_NESTED_GROUPS = 64
const NO_SIZE: Point = { x: 0, y: 0 }

const parentOf = ({ store }: WithStore, node: NodeRecord): NodeRecord | null => {
  const guid = node.parentIndex?.guid
  return guid ? store.readNode(guid) : null
}

/** Yields a layer and then each of its ancestors, from its parent up to the page and the document. */
export function* layerAndAncestors(ed: WithStore, ref?: string | null): Generator<NodeRecord> {
  let node = ref ? ed.store.readNode(ref) : null
  for (let level = 0; node && level < MAX_DEPTH; level++) {
    yield node
    node = parentOf(ed, node)
  }
}

/** Returns the combined transform of all groups around a layer, up to the nearest frame. */
export function enclosingGroupsTransform(ed: WithStore, node: NodeRecord): Matrix {
  let chain = IDENTITY_MATRIX
  let up = parentOf(ed, node)
  for (let level = 0; up && isSizedByContent(up) && level < MAX_NESTED_GROUPS; level++) {
    chain = multiply(up.transform ?? IDENTITY_MATRIX, chain)
    up = parentOf(ed, up)
  }
  // an animation can scale a group to zero; ignore such a transform, because it can't be inverted
  return isDegenerate(chain) ? IDENTITY_MATRIX : chain
}

/** Returns the transform from a layer's own coordinates to those of its page. */
export function nodeToPageTransform(ed: WithStore, node: NodeRecord): Matrix {
  let matrix = node.transform ?? IDENTITY_MATRIX
  let up = parentOf(ed, node)
  for (let level = 0; up && isLayer(up.type) && level < MAX_DEPTH; level++) {
    matrix = multiply(up.transform ?? IDENTITY_MATRIX, matrix)
    up = parentOf(ed, up)
  }
  return matrix
}

/**
 * Returns the transform from the coordinates of the layer with this id to those of its page, or the identity if there
 * is no such layer.
 */
export function layerToPageTransform(ed: WithStore, ref: string): Matrix {
  const node = ed.store.readNode(ref)
  return node ? nodeToPageTransform(ed, node) : IDENTITY_MATRIX
}

/** Returns the bounding box of the layers in page coordinates. The box of a group is that of the layers inside it. */
export function boundsOnPage(ed: Pick<EditorController, 'store' | 'engine'>, refs: readonly string[]) {
  const boxes: Box[] = []
  const visit = (ref: string, depth: number) => {
    const node = depth > MAX_NESTED_GROUPS ? null : ed.store.readNode(ref)
    if (!node) return
    if (!isGroup(node))
      return void boxes.push(boundsOfLayer(nodeToPageTransform(ed, node), node.size ?? NO_SIZE))
    const inside = ed.engine.readNode(ref, { fields: [], childIds: true })?.childIds ?? []
    for (const child of inside) visit(child, depth + 1)
  }
  for (const ref of refs) visit(ref, 0)
  return unionBoxes(boxes)
}

/** Returns the top-level layer that contains this layer, or the layer itself if it is directly on the page. */
export function topLevelLayerOf({ store }: WithStore, ref: string): NodeRecord | null {
  let node = store.readNode(ref)
  for (let level = 0; node && level < MAX_DEPTH; level++) {
    const up = parentOf({ store }, node)
    if (!up || up.type === 'CANVAS') return node
    node = up
  }
  return null
}
