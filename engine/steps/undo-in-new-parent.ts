import { deepEqual, isNearlySameTransform } from '../../src/shared/document/index.ts'
import {
  boundsOfLayer,
  boxesOverlap,
  invert,
  type Matrix,
  multiply,
  toSinglePrecision,
} from '../../src/shared/geometry/matrix.ts'
import { isInFlow, type SizingNode } from '../../src/shared/geometry/sizing.ts'
import { guidKey } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import { clipsChildren, pageOf, withAncestors } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import { formerParentToPageTransform, hasOtherParent, withoutOriginMove } from './changed-since-step.ts'
import {
  ancestorCountOf,
  childrenToPageTransform,
  type Edits,
  type NodeEdit,
  pageTransformFinder,
} from './node-edits.ts'

/*
 * Undo of a move after other users have put the layer into another parent, for example by grouping it, without moving
 * it on the page. Undo then restores the layer's old position on the page, but leaves it in its new parent.
 */

/** Whether a layer has another parent now than at the end of a step. */
export function hasOtherParentSince({ parent, rec }: DocNode, { after = {}, corner }: NodeEdit): boolean {
  return after.parentIndex ? hasOtherParent(rec, after) : !!corner?.of && corner.of !== parent?.key
}

/**
 * Returns a layer's transform on the page. It is called after the rest of the step was undone, as that can move
 * parents.
 */
type ComputePageTransform = () => Matrix

/**
 * Finds the layers of a step that are now in another parent, and returns where undo must move them on the page.
 * `isPlanned`: whether undo already sets the layer's position in another way.
 */
export function findPositionsToRestore(
  doc: Doc,
  edits: Edits,
  isPlanned: (node: DocNode) => boolean,
): Map<DocNode, ComputePageTransform> {
  const places = new Map<DocNode, ComputePageTransform>()
  for (const [key, edit] of edits) {
    const node = doc.node(key)
    const place = node && !isPlanned(node) && createOldPositionGetter(node, edit, edits)
    if (place) places.set(node, place)
    const { shift, still = {}, corner, after = {} } = edit
    if (!shift) continue
    // This is only for steps of former versions. When the user moved a layer at the edge of a group, these versions
    // moved the group's origin along with it. So the layer's position in the group is unchanged, and its old position
    // on the page follows from that of the group.
    const space = after.transform
      ? corner && multiply(corner, after.transform)
      : node && childrenToPageTransform(node)
    for (const child in still) {
      const [moved, own] = [doc.node(child), still[child]]
      if (!moved || !own || 'transform' in (edits.get(child)?.before ?? {})) continue
      const isThere = moved.parent === node && deepEqual(moved.rec.transform, own)
      if (isThere || isPositionedByAutoLayout(moved)) continue
      const place = childrenToPageTransform(moved)
      const by = edits.get(child)?.shift
      if (space && isNearlySameTransform(multiply(space, own), place))
        places.set(moved, () => multiply(withoutOriginMove(space, shift), own))
      // if other users have moved this nested group since, undo only reverts what the step added to its origin
      else if (by) places.set(moved, () => withoutOriginMove(place, by))
    }
  }
  return places
}

/** Whether the auto layout of its parent determines a layer's position. */
const isPositionedByAutoLayout = ({ parent, rec }: DocNode) =>
  !parent || isInFlow(rec as SizingNode, parent.rec as SizingNode)

/**
 * Returns where a layer was on the page before a step. Null if another user has moved it since; being put into another
 * parent at the same position on the page doesn't count as a move.
 */
export function createOldPositionGetter(
  node: DocNode,
  edit: NodeEdit,
  edits: Edits,
): ComputePageTransform | null {
  const { before = {}, after = {}, corner, left, laid } = edit
  const [old, own] = [before.transform, after.transform]
  if (!corner?.of || !old || !own || laid?.includes('transform')) return null
  const { doc } = node
  // if the step created the parent, undo removes it and handles the layers in it separately
  if (isPositionedByAutoLayout(node) || edits.get(corner.of)?.created) return null
  const around = doc.node(corner.of)
  if (around && pageOf(around) !== pageOf(node)) return null
  const now = childrenToPageTransform(node)
  const isWithin = !!around && isNearlySameTransform(multiply(childrenToPageTransform(around), own), now)
  if (!isWithin && !isNearlySameTransform(multiply(corner, own), now)) return null
  const from = (space: Matrix) => multiply(space, old)
  if (before.parentIndex && hasOtherParent(before, after)) {
    const home = doc.node(before.parentIndex.guid)
    if (home) return pageOf(home) === pageOf(node) ? () => from(childrenToPageTransform(home)) : null
    const shift = edits.get(guidKey(before.parentIndex.guid))?.shift
    return left
      ? () => from(withoutOriginMove(formerParentToPageTransform(left, pageTransformFinder(doc)), shift))
      : null
  }
  return () =>
    from(isWithin ? childrenToPageTransform(around) : withoutOriginMove(corner, edits.get(corner.of!)?.shift))
}

/** Moves layers to the given positions on the page, without changing their parents. */
export function moveToPagePositions(doc: Doc, positions: ReadonlyMap<DocNode, ComputePageTransform>) {
  // outer layers first, because the layers inside move with them
  for (const node of [...positions.keys()].sort((a, b) => ancestorCountOf(a) - ancestorCountOf(b))) {
    const place = positions.get(node)!()
    if (!isNearlySameTransform(place, childrenToPageTransform(node)) && isVisibleAt(node, place))
      doc.setFields(node, {
        transform: toSinglePrecision(multiply(invert(childrenToPageTransform(node.parent!)), place)),
      })
  }
}

/** Whether at least a part of a layer would be visible at this position, and not clipped by one of its ancestors. */
function isVisibleAt({ doc, parent, size }: DocNode, pageTransform: Matrix): boolean {
  return withAncestors(parent).every((up) => {
    if (!clipsChildren(up)) return true
    const box = boundsOfLayer(multiply(invert(doc.pageMatrix(up)), pageTransform), size)
    return boxesOverlap(box, { x: 0, y: 0, width: up.size.x, height: up.size.y })
  })
}
