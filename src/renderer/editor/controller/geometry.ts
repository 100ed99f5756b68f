import type { NodeRecord } from '../../../../engine/index.ts'
import { isGroup, isLayer, isSizedByContent } from '../../../shared/document/kinds.ts'
import {
  type Box,
  IDENTITY,
  isFlat,
  type Matrix,
  multiply,
  type Point,
  placedBox,
  unionBoxes,
} from '../../../shared/geometry/matrix.ts'
import type { EditorController } from './controller.ts'

/** Where layers lie on their page, and writes that turn or scale a selection around its middle. */

type Reader = Pick<EditorController, 'store'>

const DEEPEST = 256
const MOST_GROUPS = 64
const NO_SIZE: Point = { x: 0, y: 0 }

const parentOf = ({ store }: Reader, node: NodeRecord): NodeRecord | null => {
  const guid = node.parentIndex?.guid
  return guid ? store.readNode(guid) : null
}

/** A layer and all that it lies in, the nearest first, up to its page and the document. */
export function* upFrom(ed: Reader, ref?: string | null): Generator<NodeRecord> {
  let node = ref ? ed.store.readNode(ref) : null
  for (let level = 0; node && level < DEEPEST; level++) {
    yield node
    node = parentOf(ed, node)
  }
}

/** What the groups around a layer do to it, together. */
export function groupChain(ed: Reader, node: NodeRecord): Matrix {
  let chain = IDENTITY
  let up = parentOf(ed, node)
  for (let level = 0; up && isSizedByContent(up) && level < MOST_GROUPS; level++) {
    chain = multiply(up.transform ?? IDENTITY, chain)
    up = parentOf(ed, up)
  }
  // of a group that motion scales to nothing no place can be told
  return isFlat(chain) ? IDENTITY : chain
}

/** From the layer's own space to the page's. */
export function worldTransform(ed: Reader, node: NodeRecord): Matrix {
  let matrix = node.transform ?? IDENTITY
  let up = parentOf(ed, node)
  for (let level = 0; up && isLayer(up.type) && level < DEEPEST; level++) {
    matrix = multiply(up.transform ?? IDENTITY, matrix)
    up = parentOf(ed, up)
  }
  return matrix
}

/** The same by id; the identity for a layer that isn't there. */
export function pageTransform(ed: Reader, ref: string): Matrix {
  const node = ed.store.readNode(ref)
  return node ? worldTransform(ed, node) : IDENTITY
}

/** The upright box around layers on their page; a group is what its layers are. */
export function pageBounds(ed: Pick<EditorController, 'store' | 'engine'>, refs: readonly string[]) {
  const boxes: Box[] = []
  const visit = (ref: string, depth: number) => {
    const node = depth > MOST_GROUPS ? null : ed.store.readNode(ref)
    if (!node) return
    if (!isGroup(node)) return void boxes.push(placedBox(worldTransform(ed, node), node.size ?? NO_SIZE))
    const inside = ed.engine.readNode(ref, { fields: [], childIds: true })?.childIds ?? []
    for (const child of inside) visit(child, depth + 1)
  }
  for (const ref of refs) visit(ref, 0)
  return unionBoxes(boxes)
}

/** The page's own layer that holds this one. */
export function topLevelOf({ store }: Reader, ref: string): NodeRecord | null {
  let node = store.readNode(ref)
  for (let level = 0; node && level < DEEPEST; level++) {
    const up = parentOf({ store }, node)
    if (!up || up.type === 'CANVAS') return node
    node = up
  }
  return null
}
