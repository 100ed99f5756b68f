import { isNear, sameValue } from '../../src/shared/document/index.ts'
import {
  invert,
  type Matrix,
  multiply,
  overlaps,
  placedBox,
  storedMatrix,
} from '../../src/shared/geometry/matrix.ts'
import { isInFlow, type SizingNode } from '../../src/shared/geometry/sizing.ts'
import { guidKey } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import { chain, clipsChildren, pageOf } from '../doc/layers.ts'
import type { DocNode } from '../doc/node.ts'
import { depthOf, type Edits, type NodeEdit, spaceOf, spacesIn } from './change.ts'
import { cornerOfLeft, isElsewhere, withoutShift } from './others.ts'

/*
 * Layers that a step placed, and that others put into something else since without moving them: their old places still
 * count, but from what they lay in then.
 */

/** Whether a layer lies in something else than a step left it in. */
export function isHoused({ parent, rec }: DocNode, { after = {}, corner }: NodeEdit): boolean {
  return after.parentIndex ? isElsewhere(rec, after) : !!corner?.of && corner.of !== parent?.key
}

/** Asked once the rest of the step is taken back. */
type Place = () => Matrix

/** Where such layers go back to on their page; `isPlanned` says of which the place is known already. */
export function placesBefore(
  doc: Doc,
  edits: Edits,
  isPlanned: (node: DocNode) => boolean,
): Map<DocNode, Place> {
  const places = new Map<DocNode, Place>()
  for (const [key, edit] of edits) {
    const node = doc.node(key)
    const place = node && !isPlanned(node) && placeBefore(node, edit, edits)
    if (place) places.set(node, place)
    const { shift, still = {}, corner, after = {} } = edit
    if (!shift) continue
    // one at the edge of a group takes that along, and has the same place in it then
    const space = after.transform ? corner && multiply(corner, after.transform) : node && spaceOf(node)
    for (const child in still) {
      const [moved, own] = [doc.node(child), still[child]]
      if (!moved || !own || 'transform' in (edits.get(child)?.before ?? {})) continue
      const isThere = moved.parent === node && sameValue(moved.rec.transform, own)
      if (isThere || isPlaced(moved)) continue
      const place = spaceOf(moved)
      const by = edits.get(child)?.shift
      if (space && isNear(multiply(space, own), place))
        places.set(moved, () => multiply(withoutShift(space, shift), own))
      // a group that others moved since only loses what fitting had added to its place, as the layers in it do
      else if (by) places.set(moved, () => withoutShift(place, by))
    }
  }
  return places
}

/** Whether the flow around a layer says where it lies. */
const isPlaced = ({ parent, rec }: DocNode) =>
  !parent || isInFlow(rec as SizingNode, parent.rec as SizingNode)

/** Null for a layer that others didn't put into something else, or moved. */
export function placeBefore(node: DocNode, edit: NodeEdit, edits: Edits): Place | null {
  const { before = {}, after = {}, corner, left, laid } = edit
  const [old, own] = [before.transform, after.transform]
  if (!corner?.of || !old || !own || laid?.includes('transform')) return null
  const { doc } = node
  // what a step made goes with it
  if (isPlaced(node) || edits.get(corner.of)?.created) return null
  const around = doc.node(corner.of)
  if (around && pageOf(around) !== pageOf(node)) return null
  const now = spaceOf(node)
  const isWithin = !!around && isNear(multiply(spaceOf(around), own), now)
  if (!isWithin && !isNear(multiply(corner, own), now)) return null
  const from = (space: Matrix) => multiply(space, old)
  if (before.parentIndex && isElsewhere(before, after)) {
    const home = doc.node(before.parentIndex.guid)
    if (home) return pageOf(home) === pageOf(node) ? () => from(spaceOf(home)) : null
    const shift = edits.get(guidKey(before.parentIndex.guid))?.shift
    return left ? () => from(withoutShift(cornerOfLeft(left, spacesIn(doc)), shift)) : null
  }
  return () => from(isWithin ? spaceOf(around) : withoutShift(corner, edits.get(corner.of!)?.shift))
}

/** Puts them there, in what holds them now. */
export function putBack(doc: Doc, places: ReadonlyMap<DocNode, Place>) {
  // one may lie in another
  for (const node of [...places.keys()].sort((a, b) => depthOf(a) - depthOf(b))) {
    const place = places.get(node)!()
    if (!isNear(place, spaceOf(node)) && isSeenAt(node, place))
      doc.assign(node, { transform: storedMatrix(multiply(invert(spaceOf(node.parent!)), place)) })
  }
}

/** Whether nothing that holds the layer would cut all of it off there. */
function isSeenAt({ doc, parent, size }: DocNode, place: Matrix): boolean {
  return chain(parent).every((up) => {
    if (!clipsChildren(up)) return true
    const box = placedBox(multiply(invert(doc.pageMatrix(up)), place), size)
    return overlaps(box, { x: 0, y: 0, width: up.size.x, height: up.size.y })
  })
}
