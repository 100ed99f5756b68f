import { STANDING_FIELDS } from '../../src/shared/components/overrides.ts'
import {
  changedItemKeys,
  deepEqual,
  isNearlySameTransform,
  mergeItems,
  previousTexts,
  readField,
} from '../../src/shared/document/index.ts'
import { isAutoLayoutMode, isGroup, isInstantiable } from '../../src/shared/document/layer-kinds.ts'
import {
  IDENTITY_MATRIX,
  invert,
  multiply,
  toSinglePrecision,
  translateMatrix,
} from '../../src/shared/geometry/matrix.ts'
import { isInFlow, type SizingNode, sizingOf } from '../../src/shared/geometry/sizing.ts'
import {
  guidKey,
  type Matrix,
  type NodeChange,
  type ParentIndex,
  type TextData,
  type Vector,
} from '../../src/shared/schema/index.ts'
import { mergeUndoneText } from '../../src/shared/text/merge-undo.ts'
import { layerNameFromText } from '../../src/shared/text/truncate.ts'
import type { Doc } from '../doc/doc.ts'
import { removeEmptyParentGroups, withAncestors } from '../doc/layer-tree.ts'
import { compareSiblings, type DocNode, MAX_ANCESTORS } from '../doc/node.ts'
import type { IndexedChangeLog } from '../doc/trace.ts'
import { hooks } from '../hooks.ts'
import {
  adaptToMovedOrigins,
  findMergeableTexts,
  formerParentToPageTransform,
  hasOtherParent,
  impliedOriginMove,
  isChangedOnlyByLayout,
  isMovedOnlyByAutoLayout,
  originShareOfGrowth,
  sizeToRestore,
  transformToRestore,
  wasEditedSinceCreated,
  withoutOriginMove,
} from './changed-since-step.ts'
import {
  ancestorCountOf,
  childrenToPageTransform,
  type Edits,
  groupToPageTransform,
  hasAnyField,
  type NodeEdit,
  pageTransformFinder,
  recordBeforeWrite,
} from './node-edits.ts'
import { tryCreatePositionKeys } from './position-keys.ts'
import {
  createOldPositionGetter,
  findPositionsToRestore,
  hasOtherParentSince,
  moveToPagePositions,
} from './undo-in-new-parent.ts'

/** The fields that undo is about to write, by node. */
type PlannedFields = Map<DocNode, Record<string, unknown>>

/**
 * Reverts the edits of a step, except for values that other users have changed since. The document's open change log
 * records what really changed, and the caller creates the redo step from it. `layersToKeep`: layers that stay although
 * the step created them. `stepTime`: when the step was made; undefined if an undone step is being redone.
 */
export function revertEdits(
  doc: Doc,
  stepEdits: Edits,
  layersToKeep: ReadonlySet<DocNode> = new Set(),
  stepTime?: number,
) {
  const edits = adaptToMissingGroups(
    doc,
    adaptToMovedOrigins(stepEdits, (key) => doc.node(key)?.rec, pageTransformFinder(doc)),
  )
  const created: NodeEdit[] = []
  const removed: NodeEdit[] = []
  for (const edit of edits.values()) {
    if (edit.created) created.push(edit)
    else if (edit.removed) removed.push(edit)
  }
  const back = new Set<DocNode>()
  doc.batch(() => {
    for (const edit of removed) {
      // Parents are restored before their children. A layer that the step first moved and then removed returns to its
      // original parent.
      const missing = new Set<NodeEdit>()
      for (let at: NodeEdit | undefined = edit; at?.removed && !doc.node(at.removed.guid); ) {
        if (missing.has(at)) break
        missing.add(at)
        const parent: NodeChange['parentIndex'] = at.removed.parentIndex
        at = parent && edits.get(guidKey(parent.guid))
      }
      for (const each of [...missing].reverse()) back.add(doc.putRecord(withExistingParent(doc, each, edits)))
    }
    for (const edit of removed) {
      const node = doc.node(edit.removed!.guid)!
      if (!node.rec.isSoftDeleted || edit.removed!.isSoftDeleted) continue
      // The component was only hidden and not deleted, because another user had created an instance of it. So it is
      // shown again.
      const { parentIndex, transform } = withExistingParent(doc, edit, edits)
      doc.setFields(node, { parentIndex, transform, isSoftDeleted: undefined })
    }
  })
  const plan: PlannedFields = new Map()
  for (const [key, edit] of edits) {
    const node = edit.before && doc.node(key)
    if (node) plan.set(node, fieldsToRestore(node, edit, edits, stepTime === undefined))
  }
  removeImpossibleMoves(doc, plan)
  const own = new Set(created.flatMap(({ created: rec }) => doc.node(rec!.guid) ?? []))
  for (const node of layersToKeep) own.delete(node)
  planMovesOutOfCreatedLayers(doc, edits, plan, own)
  if (stepTime !== undefined && doc.remotelyMovedLayers.size)
    keepOrderWithAddedLayers(doc, plan, own, stepTime)
  const mains = takeComponentRemovals(plan)
  const filling = positionsInNewComponents([...own, ...layersToKeep, ...mains.keys()], plan)
  for (const [key, { still = {} }] of edits) {
    const holder = hasAnyField(still) && doc.node(key)
    if (holder && 'stackMode' in (plan.get(holder) ?? {})) planPositionsBeforeAutoLayout(holder, still, plan)
  }
  const resting: [DocNode, NonNullable<NodeEdit['shift']>][] = []
  const groups: [DocNode, NodeEdit][] = []
  for (const [key, edit] of edits) {
    const group = edit.shift && doc.node(key)
    const fields = group && plan.get(group)
    if (!fields) continue
    groups.push([group, edit])
    if ('transform' in (edit.before ?? {}) && !('transform' in fields) && !changesParent(group, fields))
      resting.push([group, edit.shift!])
  }
  for (const [group, { shift, still = {} }] of groups) compensateOriginMove(group, shift!, still, plan, back)
  // a group that other users have moved since stays there, and only loses the distance by which the step moved its
  // origin
  for (const [group, shift] of resting) {
    const fields = plan.get(group)!
    fields.transform = withoutOriginMove(
      (fields.transform as Matrix | undefined) ?? group.rec.transform,
      shift,
    )
  }
  const kept = pagePositionsToKeep(doc, plan, edits)
  const places = findPositionsToRestore(doc, edits, (node) => {
    const fields = plan.get(node) ?? {}
    return 'transform' in fields || 'parentIndex' in fields
  })
  keepConstraintReferences(doc, plan, edits, back)
  let moving = 0
  for (const fields of plan.values()) if ('parentIndex' in fields) moving++
  doc.batchIfManyMoves(moving, () => {
    for (const [node, fields] of plan) {
      if (!hasAnyField(fields)) continue
      const actualPagePosition = findActualPagePosition(node, edits.get(node.key))
      doc.setFields(node, fields as Partial<NodeChange>)
      const notes = actualPagePosition && doc.trace?.get(node)
      if (notes) notes.actualPagePosition = actualPagePosition
    }
  })
  // the visible corners of groups must be up to date before positions in them are computed
  if (doc.groupOffsets.size > 0 && kept.length + places.size > 0)
    hooks.layout(doc, doc.pendingForLayout.takeNew())
  for (const [node, place] of kept) {
    doc.setFields(node, {
      transform: toSinglePrecision(multiply(invert(childrenToPageTransform(node.parent!)), place)),
    })
  }
  moveToPagePositions(doc, places)
  // Components and styles that the step created can be removed only now. Undo has just removed the layers of this step
  // that used them, so any other use belongs to someone else.
  revertUnusedComponents(doc, mains, own)
  hooks.spareUsedAssets(doc, own)
  for (const [main, places] of filling)
    if (isInstantiable(main.rec) && !own.has(main))
      for (const [node, place] of places) doc.setFields(node, place as Partial<NodeChange>)
  // the step's new layers are removed, the deepest first, unless they contain a layer that other users created
  const going = new Set<DocNode>()
  /**
   * Returns a node with all its descendants, or null if other users have created some of these. The function isn't
   * recursive, because layers may be nested thousands of levels deep.
   */
  const ownTree = (top: DocNode): DocNode[] | null => {
    const tree = [top]
    for (const node of tree)
      for (const child of [...node.nodes, ...node.motion]) {
        if (!own.has(child)) return null
        if (!going.has(child)) tree.push(child)
      }
    return tree
  }
  for (const { created: rec } of created) {
    const node = doc.node(rec!.guid)
    if (!node || going.has(node) || !own.has(node)) continue
    const tree = ownTree(node)
    if (tree) for (const each of tree.reverse()) going.add(each)
    else if (node.rec.isSlotContent && node.parent) restoreSlotReferences(node.parent, edits)
  }
  doc.batchIfManyMoves(going.size, () => {
    for (const node of going) doc.removeNode(node)
  })
}

/**
 * Removes groups that are empty after an undo, because it moved or removed their last layer, or restored the group
 * without one.
 */
export function removeEmptiedGroups(doc: Doc, undoLog: IndexedChangeLog) {
  const left = new Set<DocNode>()
  undoLog.forEach((notes, node) => {
    if (notes.created) left.add(node)
    const { parentIndex } = notes.removed ? recordBeforeWrite(node, notes) : notes.before
    const from = parentIndex && doc.node(parentIndex.guid)
    if (from) left.add(from)
  })
  removeEmptyParentGroups(left, (group) => {
    const tree = [group]
    for (const each of tree) tree.push(...each.nodes, ...each.motion)
    for (const each of tree.reverse()) doc.removeNode(each)
  })
}

/**
 * Returns the sizes of instances that other users have resized or moved to another parent since the step. These
 * instances must keep their size after undo. Undo restores the old record of an instance, which may contain no size,
 * and the instance would then be as large as its component. So `restoreInstanceSizes` sets these sizes again
 * afterwards.
 */
export function instanceSizesToKeep(doc: Doc, edits: Edits): Map<DocNode, Vector> {
  const sizes = new Map<DocNode, Vector>()
  for (const [key, edit] of edits) {
    const { before, after } = edit
    const node = before && doc.node(key)
    if (!node || (before.type ?? node.type) !== 'INSTANCE') continue
    const isOurs = !after?.size || !hasOtherValue(node, after, 'size')
    const isResized = !isOurs && !isChangedOnlyByLayout(node.rec, node.parent?.rec, after, 'size')
    // a detached instance may have got its size by filling its parent, and then its old record doesn't contain that
    // size
    const isDetached = isOurs && !!after?.size && before.type === 'INSTANCE'
    if (isResized || isDetached || hasOtherParentSince(node, edit)) sizes.set(node, node.size)
  }
  return sizes
}

/**
 * Restores the sizes that instances have lost through undo, except where an instance fills its parent. Returns true if
 * the size of any instance changed.
 */
export function restoreInstanceSizes(doc: Doc, sizes: ReadonlyMap<DocNode, Vector>): boolean {
  let isChanged = false
  for (const [node, { x, y }] of sizes) {
    if (doc.node(node.key) !== node || node.type !== 'INSTANCE') continue
    const now = node.size
    const isFixed = (axis: 'x' | 'y') =>
      sizingOf(node.rec as SizingNode, node.parent?.rec as SizingNode, axis) !== 'FILL'
    const size = { x: isFixed('x') ? x : now.x, y: isFixed('y') ? y : now.y }
    if (Math.abs(size.x - now.x) < 0.001 && Math.abs(size.y - now.y) < 0.001) continue
    doc.setFields(node, hooks.toInstanceRecordFields(node.rec, { size }))
    isChanged = true
  }
  return isChanged
}

/** The fields that make a layer a component or a component set. */
const COMPONENT_FIELDS = ['type', 'isStateGroup', 'componentPropDefs', 'variantPropSpecs'] as const

/**
 * Removes the changes from the plan that would turn components back into plain layers, and returns them. They must be
 * applied last, and only if no other user has instances of the component.
 */
function takeComponentRemovals(plan: PlannedFields): PlannedFields {
  const mains: PlannedFields = new Map()
  for (const [node, fields] of plan) {
    if (!isInstantiable(node.rec) || isInstantiable({ ...node.rec, ...fields })) continue
    const own: Record<string, unknown> = {}
    for (const field of COMPONENT_FIELDS) {
      if (field in fields) own[field] = fields[field]
      delete fields[field]
    }
    mains.set(node, own)
  }
  return mains
}

/** The fields that determine a layer's position and size in its parent. */
const POSITION_FIELDS = ['parentIndex', 'transform', 'size', ...STANDING_FIELDS] as const

/**
 * Returns the current positions of layers in components that the step created, by component. Undo moves these layers
 * out of the component again. But if the component has to stay because other users have instances of it, the layers are
 * put back, as it would be empty without them.
 */
function positionsInNewComponents(
  nodes: readonly DocNode[],
  plan: PlannedFields,
): Map<DocNode, PlannedFields> {
  const found = new Map<DocNode, PlannedFields>()
  const mains = new Set(nodes.filter(({ rec }) => isInstantiable(rec)))
  if (!mains.size) return found
  for (const [node, fields] of plan) {
    if (!changesParent(node, fields)) continue
    const main = withAncestors(node.parent).find((up) => mains.has(up))
    if (!main) continue
    const place = Object.fromEntries(POSITION_FIELDS.map((field) => [field, node.rec[field]]))
    found.set(main, (found.get(main) ?? new Map()).set(node, place))
  }
  return found
}

/** Turns components that a step created back into plain layers, unless other users have instances of them. */
function revertUnusedComponents(
  doc: Doc,
  componentRemovals: PlannedFields,
  createdByStep: ReadonlySet<DocNode>,
) {
  if (!componentRemovals.size) return
  const going = new Set([...createdByStep, ...componentRemovals.keys()])
  hooks.spareUsedAssets(doc, going)
  for (const [node, fields] of componentRemovals)
    if (going.has(node)) doc.setFields(node, fields as Partial<NodeChange>)
}

/**
 * Keeps the content of an instance's slot visible after undo. The content stays because other users have put layers
 * into it, but undo has removed the instance's reference to it. This restores the reference.
 */
function restoreSlotReferences(instance: DocNode, edits: Edits) {
  const { before = {}, after = {} } = edits.get(instance.key) ?? {}
  for (const field of ['componentPropAssignments', 'symbolData'] as const) {
    const items = itemsToRestore(field, instance.rec[field], before[field], after[field])
    if (items.length)
      instance.doc.setFields(instance, {
        [field]: mergeItems(field, instance.rec[field], after[field], items),
      })
  }
}

/**
 * Adapts the edits of layers that the step took out of a group, if the group doesn't exist any more. Undo then moves
 * the layers to their old position on the page, but into the parent that the group was in.
 */
function adaptToMissingGroups(doc: Doc, edits: Edits): Edits {
  let result = edits
  for (const [key, edit] of edits) {
    const { before, after, left } = edit
    const group = before?.parentIndex
    const home = group && left?.around && doc.node(left.around.of)
    if (!home || doc.node(group.guid) || edits.get(guidKey(group.guid))?.removed) continue
    if (!hasOtherParent(before, after!)) continue
    const place = multiply(left.corner, before.transform ?? IDENTITY_MATRIX)
    const transform = toSinglePrecision(multiply(invert(left.around!), place))
    if (result === edits) result = new Map(edits)
    const parentIndex = { guid: home.guid, position: group.position }
    result.set(key, { ...edit, before: { ...before, parentIndex, transform } })
  }
  return result
}

/**
 * Returns the record with which a removed node is restored. If its parent doesn't exist any more, the record is changed
 * to put the node into the nearest former ancestor that does.
 */
function withExistingParent(doc: Doc, edit: NodeEdit, edits: Edits): NodeChange {
  const rec = edit.removed!
  const parent = rec.parentIndex
  if (!parent || doc.node(parent.guid)) return rec
  for (const key of edit.ancestors!) {
    const up = doc.node(key)
    if (!up || up === doc.root) continue
    const found = { ...rec, parentIndex: { guid: up.guid, position: parent.position } }
    if (!edit.left) return found
    // the layer's recorded position is relative to the missing parent, so it is converted for the new one
    const corner = withoutOriginMove(
      formerParentToPageTransform(edit.left, pageTransformFinder(doc)),
      edits.get(guidKey(parent.guid))?.shift,
    )
    const place = multiply(corner, rec.transform ?? IDENTITY_MATRIX)
    return { ...found, transform: toSinglePrecision(multiply(invert(childrenToPageTransform(up)), place)) }
  }
  return rec
}

const changesParent = ({ rec }: DocNode, fields: Record<string, unknown>): boolean =>
  !!fields.parentIndex && hasOtherParent(rec, fields)

/**
 * Runs before undo changes the sizes of containers. If layout has changed a container's width since the step, but the
 * step itself hadn't, the recorded positions of its children belong to the present width. Their constraints must be
 * applied relative to that width, or layout would resize the children twice. The same applies to the height. Containers
 * into which undo returns layers are exempt, because the old positions of these layers belong to the old size.
 */
function keepConstraintReferences(
  doc: Doc,
  plan: PlannedFields,
  edits: Edits,
  restoredNodes: ReadonlySet<DocNode>,
) {
  const refilled = new Set([...restoredNodes].map(({ parent }) => parent))
  for (const [node, fields] of plan)
    if (changesParent(node, fields)) refilled.add(doc.node((fields.parentIndex as ParentIndex).guid))
  for (const [node, fields] of plan) {
    const newSize = fields.size as Vector | undefined
    const { before, after, still } = edits.get(node.key) ?? {}
    const [present, old, left] = [node.rec.size, before?.size, after?.size]
    if (!newSize || !present || !old || !left || still || !node.nodes.length || refilled.has(node)) continue
    const x = old.x === left.x ? present.x : newSize.x
    const y = old.y === left.y ? present.y : newSize.y
    if (x !== newSize.x || y !== newSize.y) hooks.setConstraintReference(node, { x, y })
  }
}

/**
 * Finds layers that undo returns to their old parent, although other users have moved them on the page since. They must
 * stay where they are on the page, so this returns their current transforms.
 */
function pagePositionsToKeep(doc: Doc, plan: PlannedFields, edits: Edits): [DocNode, Matrix][] {
  const kept: [DocNode, Matrix][] = []
  for (const [node, fields] of plan) {
    // a layer that only moves together with its group has no entry in `edits`
    const { before = {}, shift } = edits.get(node.key) ?? {}
    if (changesParent(node, fields) && !('transform' in fields) && 'transform' in before)
      kept.push([node, withoutOriginMove(childrenToPageTransform(node), shift)])
  }
  // outer layers first, because the layers inside move with them
  return kept.sort(([a], [b]) => ancestorCountOf(a) - ancestorCountOf(b))
}

/**
 * Returns the fields that undo restores in a layer, with their old values. These are fields that still have the value
 * from the step, or that only layout has changed since. Lists and texts are restored in part if other users have
 * changed other parts of them.
 */
function fieldsToRestore(
  node: DocNode,
  edit: NodeEdit,
  edits: Edits,
  isRedo: boolean,
): Record<string, unknown> {
  const fields: Record<string, unknown> = {}
  const before = edit.before as Record<string, unknown>
  const after = edit.after as Record<string, unknown>
  const { rec } = node
  const around = node.parent?.rec
  const isAdrift = hasLostStepParent(node, edit)
  for (const field in before) {
    const now = rec[field as keyof NodeChange]
    if (deepEqual(now, after[field]) || (isAdrift && (field === 'parentIndex' || field === 'transform'))) {
      fields[field] = before[field]
      continue
    }
    const items = itemsToRestore(field, now, after[field], before[field], isRedo)
    if (items.length) {
      const texts = previousTexts(field, after[field], items)
      fields[field] = mergeItems(field, now, before[field], items, false, texts, mergeUndoneText)
    } else if (field === 'transform') {
      const place = transformToRestore(
        rec,
        around,
        edit.before!,
        edit.after!,
        groupOriginMoveSince(node, edit, edit.after!),
      )
      const fit = place === null && originMoveByOthers(node, edit)
      if (place !== null) fields.transform = place
      else if (fit) fields.transform = multiply(edit.before!.transform ?? IDENTITY_MATRIX, fit)
    } else if (field === 'size') {
      // skip the size if the step didn't resize this text, and only stored the size that belongs to its position
      if (rec.type === 'TEXT' && deepEqual(edit.before!.size, edit.after!.size)) continue
      if (isEmptiedSince(node, edit)) continue
      const size =
        !hasMovedChildren(node, edits) && sizeToRestore(rec, around, edit.after!.size, edit.before!.size)
      if (size) fields.size = hasLayersAddedSince(node, edit, edits) ? maxSize(size, rec.size!) : size
    } else if (field === 'parentIndex' && isStillInStepParent(node, edit))
      fields.parentIndex = before.parentIndex
  }
  // if other users have put the layer into another parent, the old position would be wrong there
  if (!isAdrift && hasOtherParentSince(node, edit) && !wasReorderedInOldParent(node, edit))
    delete fields.transform
  if ('transform' in fields || 'size' in fields) {
    const size = sizeOfRestoredPosition(node, edit, fields)
    if (size) fields.size = size
  }
  // the layer is named after its text, so update the name if the text now also contains what other users typed
  if ('name' in before && 'textData' in before && rec.autoRename && hasOtherValue(node, after, 'textData')) {
    const text = ('textData' in fields ? fields.textData : rec.textData) as TextData | undefined
    fields.name = layerNameFromText(text?.characters ?? '') || rec.name
  }
  return fields
}

/**
 * Returns the size that undo writes to a text whose origin moves when its characters change, such as a centred text. In
 * the record of such a text, position and size belong together: layout moves the text by the difference between this
 * size and that of its current characters. So if other users have moved the text or changed its characters since the
 * step, undo restores both or neither. An axis on which the origin doesn't move is exempt.
 */
function sizeOfRestoredPosition({ rec, parent }: DocNode, edit: NodeEdit, fields: Partial<NodeChange>) {
  const { size } = rec
  const shareNow = originShareOfGrowth(rec, parent?.rec)
  const share = shareNow && originShareOfGrowth({ ...rec, ...fields }, parent?.rec)
  const [before, after] = [edit.before!, edit.after!]
  const isMovedBack = 'transform' in fields
  if (!size || !share || (isMovedBack && deepEqual(rec.transform, after.transform))) return fields.size
  const free = fields.size ?? size
  const bound = isMovedBack ? (before.size ?? free) : size
  const lengthOf = (axis: 'x' | 'y') => {
    // if the step resized the text without moving it, its position is the same for the old and the new size
    const isOnlyResized = !('transform' in before) && size[axis] === after.size?.[axis]
    return (share[axis] && !isOnlyResized ? bound : free)[axis]
  }
  return { x: lengthOf('x'), y: lengthOf('y') }
}

/**
 * Whether a layer has another parent only because other users deleted the one into which the step had moved it. Its
 * position on the page is still that of the step.
 */
function hasLostStepParent(node: DocNode, { after = {}, corner }: NodeEdit): boolean {
  const { parentIndex, transform } = after
  if (!parentIndex || !transform || !corner || node.doc.node(parentIndex.guid)) return false
  return isNearlySameTransform(multiply(corner, transform), childrenToPageTransform(node))
}

/**
 * Returns how far other users have moved a group's origin since a step, by changing layers at the group's edge. Null if
 * the group itself was moved as well.
 */
function originMoveByOthers({ doc, key, rec }: DocNode, { after, shift }: NodeEdit): Matrix | null {
  const left = after?.transform
  if (!left || !rec.transform || shift) return null
  let fit = IDENTITY_MATRIX
  for (const { x, y } of doc.remoteOriginMoves.get(key)?.toReversed() ?? []) {
    fit = translateMatrix(fit, x, y)
    if (isNearlySameTransform(multiply(left, fit), rec.transform)) return fit
  }
  return null
}

/**
 * Returns how far the origin of a layer's group has moved since a step, if that alone explains the layer's new position
 * in the group. Otherwise returns null.
 */
function groupOriginMoveSince(
  { doc, rec, parent }: DocNode,
  { corner }: NodeEdit,
  { transform }: Partial<NodeChange>,
) {
  if (!corner || !parent) return null
  const by = impliedOriginMove(rec, transform, corner, groupToPageTransform(parent))
  if (by || !transform || !rec.transform || corner.of !== parent.key || !isGroup(parent.rec)) return by
  // the group as a whole may have been moved too, so compare with the sum of the known moves of its origin instead
  const fits = doc.remoteOriginMoves.get(parent.key) ?? []
  let sum = { x: 0, y: 0 }
  for (const { x, y } of fits.toReversed()) {
    sum = { x: sum.x + x, y: sum.y + y }
    if (isNearlySameTransform(translateMatrix(transform, -sum.x, -sum.y), rec.transform)) return sum
  }
  return null
}

/** Whether other users have changed a layer that a step created. */
function wasChangedByOthers(node: DocNode, edit: NodeEdit): boolean {
  const made = edit.created!
  const { transform } = groupOriginMoveSince(node, edit, made) ? node.rec : made
  return wasEditedSinceCreated(node.rec, node.parent?.rec, { ...made, transform })
}

/**
 * Whether a layer is still in the parent into which a step moved it, even if other users have reordered it there. Undo
 * can then return it to its old parent.
 */
const isStillInStepParent = ({ rec }: DocNode, { before, after }: NodeEdit): boolean =>
  !hasOtherParent(rec, after!) && hasOtherParent(before!, after!)

/**
 * Whether another user has only reordered a layer in its old parent, without knowing that a step had moved it out. The
 * layer is then in the old parent again, but still has its position relative to the new one.
 */
const wasReorderedInOldParent = ({ rec }: DocNode, { before = {}, after = {} }: NodeEdit): boolean =>
  !!after.transform &&
  !hasOtherParent(rec, before) &&
  hasOtherParent(before, after) &&
  deepEqual(rec.transform, after.transform)

/**
 * Returns the position on the page where a step left a layer, if `wasReorderedInOldParent` applies to it. Its record
 * gives a wrong position until the other user's client corrects it.
 */
const findActualPagePosition = (node: DocNode, edit: NodeEdit = {}): Matrix | undefined =>
  edit.corner && wasReorderedInOldParent(node, edit)
    ? multiply(edit.corner, edit.after!.transform!)
    : undefined

/**
 * Whether layers in a container have another position or size than a step gave them. If undo restored the container's
 * old size, it could clip them. Layers that auto layout positions don't count.
 */
const hasMovedChildren = (container: DocNode, edits: Edits): boolean =>
  container.nodes.some((child) => {
    const { after = {} } = edits.get(child.key) ?? {}
    if (isInFlow(child.rec as SizingNode, container.rec as SizingNode)) return false
    return (['transform', 'size'] as const).some(
      (field) => field in after && hasOtherValue(child, after, field),
    )
  })

/**
 * Whether other users have deleted the contents of an auto-layout frame that a step resized only through its contents.
 * The frame has kept the size that it had with its last layer, and undo of the contents doesn't change that.
 */
const isEmptiedSince = ({ rec, nodes }: DocNode, { before = {}, laid }: NodeEdit): boolean =>
  isAutoLayoutMode(rec.stackMode) &&
  nodes.length === 0 &&
  !!laid?.includes('size') &&
  !('stackMode' in before)

/**
 * Whether other users have added layers to a container since a step gave it auto layout. If undo made the container
 * smaller, it would clip them.
 */
const hasLayersAddedSince = ({ nodes }: DocNode, { still }: NodeEdit, edits: Edits): boolean =>
  !!still && nodes.some(({ key }) => !(key in still) && !edits.has(key))

const maxSize = (a: Vector, b: Vector): Vector => ({ x: Math.max(a.x, b.x), y: Math.max(a.y, b.y) })

/**
 * Returns the keys of the items in a field that a step changed and that undo can restore. Items that other users have
 * changed since are left out. A text is included although other users have typed in it, unless they rewrote the step's
 * words or the step created the text.
 */
function itemsToRestore(
  field: string,
  currentValue: unknown,
  valueAfterStep: unknown,
  valueBeforeStep: unknown,
  isRedo = false,
): string[] {
  const theirs = new Set(changedItemKeys(field, valueAfterStep, currentValue))
  for (const { key = '' } of findMergeableTexts(field, valueBeforeStep, valueAfterStep, currentValue, isRedo))
    theirs.delete(key)
  return changedItemKeys(field, valueBeforeStep, valueAfterStep)?.filter((key) => !theirs.has(key)) ?? []
}

/**
 * Runs when undo removes the auto layout that a step added to a container. Plans to return its children to their
 * positions from before the step, if only the auto layout has moved them since.
 */
function planPositionsBeforeAutoLayout(
  container: DocNode,
  oldPositions: NonNullable<NodeEdit['still']>,
  plan: PlannedFields,
) {
  for (const child of container.nodes) {
    const fields = plan.get(child) ?? {}
    const place = oldPositions[child.key]
    if (!place || 'transform' in fields || changesParent(child, fields)) continue
    if (isMovedOnlyByAutoLayout(child.rec, container.rec, place))
      plan.set(child, { ...fields, transform: place })
  }
}

/**
 * Plans new positions for the children of a group when undo moves the group's origin back. Otherwise, layers that other
 * users have moved or added since would move on the page together with the origin.
 */
function compensateOriginMove(
  group: DocNode,
  originMove: { x: number; y: number },
  oldPositions: NonNullable<NodeEdit['still']>,
  plan: PlannedFields,
  restoredNodes: ReadonlySet<DocNode>,
) {
  for (const child of group.nodes) {
    // restored layers have positions relative to the old origin already
    if (restoredNodes.has(child)) continue
    const fields = plan.get(child) ?? {}
    const to = fields.parentIndex as NodeChange['parentIndex']
    // layers that return to their old position or leave the group need no correction
    if ('transform' in fields || (to && guidKey(to.guid) !== group.key)) continue
    if (child.key in oldPositions && deepEqual(child.rec.transform, oldPositions[child.key])) continue
    fields.transform = translateMatrix(child.rec.transform ?? IDENTITY_MATRIX, originMove.x, originMove.y)
    plan.set(child, fields)
  }
}

/**
 * Removes impossible changes of the parent from the plan: those where the old parent doesn't exist any more, or where a
 * layer would end up inside itself.
 */
function removeImpossibleMoves(doc: Doc, plan: PlannedFields) {
  const planned = (node: DocNode) => plan.get(node)?.parentIndex as NodeChange['parentIndex']
  const parentOf = (node: DocNode) => (planned(node) ? doc.node(planned(node)!.guid) : node.parent)
  const isStuck = (node: DocNode) => {
    let up = parentOf(node)
    if (!up) return true
    for (let depth = 0; up && up !== node && depth < MAX_ANCESTORS; depth++) up = parentOf(up)
    return up === node
  }
  // a layer that has to keep its parent can make another planned move impossible, so repeat this until nothing changes
  for (let again = true; again; ) {
    again = false
    for (const [node, fields] of plan) {
      if (!fields.parentIndex || !isStuck(node)) continue
      // the old position is relative to the old parent
      if (changesParent(node, fields)) delete fields.transform
      delete fields.parentIndex
      again = true
    }
  }
}

/**
 * Plans moves out of a frame or group that the step created, and that undo will remove. This is only for layers whose
 * old parent doesn't exist any more: they are put next to the frame or group instead.
 */
function planMovesOutOfCreatedLayers(
  doc: Doc,
  edits: Edits,
  plan: PlannedFields,
  createdByStep: ReadonlySet<DocNode>,
) {
  const leaving = new Map<DocNode, DocNode[]>()
  for (const [node, fields] of plan) {
    const old = edits.get(node.key)?.before?.parentIndex
    if (!old || 'parentIndex' in fields || doc.node(old.guid) || !createdByStep.has(node.parent!)) continue
    const top = withAncestors(node.parent).findLast((up) => createdByStep.has(up))!
    const nodes = leaving.get(top)
    if (nodes) nodes.push(node)
    else leaving.set(top, [node])
  }
  for (const [top, nodes] of leaving) {
    // if another user has deleted the parent of this frame or group, wait until that user's changes bring a new one
    if (!top.parent) continue
    for (const node of nodes) delete plan.get(node)!.transform
    planInsertBefore(top, nodes.sort(compareSiblings), plan)
  }
}

/**
 * Corrects the order of layers that undo takes out of a frame or group which the step created. Usually, they return to
 * their old index. But if other users have put layers next to the frame or group since, that index is outdated, and the
 * layers are put where the frame or group is. So a layer that was added in front of the group is also in front of them.
 */
function keepOrderWithAddedLayers(
  doc: Doc,
  plan: PlannedFields,
  createdByStep: ReadonlySet<DocNode>,
  stepTime: number,
) {
  const returning = new Map<DocNode, DocNode[]>()
  const indices = new Map<DocNode, number>()
  /**
   * Whether other users have put layers between the created group `made` and the old position of a layer in it. Returns
   * false if there are also older layers in between.
   */
  const isSplit = (made: DocNode, before: DocNode) => {
    const { nodes } = made.parent!
    if (!indices.has(made)) indices.set(made, nodes.indexOf(made))
    const way = compareSiblings(before, made) < 0 ? -1 : 1
    let count = 0
    for (
      let i = indices.get(made)! + way;
      nodes[i] && compareSiblings(nodes[i]!, before) * way < 0;
      i += way
    ) {
      if (createdByStep.has(nodes[i]!)) continue
      if ((doc.remotelyMovedLayers.get(nodes[i]!.key) ?? 0) < stepTime) return false
      count++
    }
    return count > 0
  }
  for (const [node, fields] of plan) {
    const old = fields.parentIndex as NodeChange['parentIndex']
    const made = node.parent!
    if (!old || !createdByStep.has(made) || made.parent?.key !== guidKey(old.guid)) continue
    if (!isSplit(made, { position: old.position, guid: node.guid } as DocNode)) continue
    const nodes = returning.get(made)
    if (nodes) nodes.push(node)
    else returning.set(made, [node])
  }
  const keyOf = (node: DocNode) => (plan.get(node)!.parentIndex as ParentIndex).position
  for (const [made, nodes] of returning) {
    nodes.sort((a, b) => (keyOf(a) < keyOf(b) ? -1 : 1))
    planInsertBefore(made, nodes, plan)
  }
}

/** Plans to insert nodes into the parent of `sibling`, directly before it. */
function planInsertBefore(sibling: DocNode, nodes: readonly DocNode[], plan: PlannedFields) {
  const { parent, position: own } = sibling
  const keys = tryCreatePositionKeys(parent!.nodes, parent!.nodes.indexOf(sibling), nodes.length)
  for (const [i, node] of nodes.entries()) {
    const position = keys?.[i] ?? own
    plan.set(node, { ...plan.get(node), parentIndex: { guid: parent!.guid, position } })
  }
}

/** Whether a step has no effect, apart from results of layout and the time of the last edit. */
export const hasNoEffect = (edits: Edits): boolean =>
  [...edits.values()].every(({ before, after, laid, shift }) => {
    if (!before || !after || shift?.x || shift?.y) return false
    return Object.keys({ ...before, ...after }).every((name) => {
      const field = name as keyof NodeChange
      return (
        field === 'editInfo' ||
        laid?.includes(field) ||
        deepEqual(withoutEmptyLists(before[field]), withoutEmptyLists(after[field]))
      )
    })
  })

/** Returns an object without its empty lists. A write may leave an empty list where there was none. */
function withoutEmptyLists(value: unknown): unknown {
  if (!value || typeof value !== 'object' || Array.isArray(value)) return value
  return Object.fromEntries(
    Object.entries(value).filter(([, part]) => !(Array.isArray(part) && !part.length)),
  )
}

/**
 * Returns the layers that a step created and that other users have changed since, so that undo doesn't delete them. All
 * layers inside them are included, and parents that the step created. `changedByOthers`: if given, only layers in this
 * set count as changed by other users.
 */
export function createdLayersChangedSince(
  doc: Doc,
  edits: Edits,
  changedByOthers?: ReadonlySet<string>,
): Set<DocNode> {
  const made = new Map<DocNode, NodeEdit>()
  for (const [key, edit] of edits) {
    const node = edit.created && doc.node(key)
    if (node) made.set(node, edit)
  }
  const found = new Set<DocNode>()
  for (const [node, edit] of made) {
    if (found.has(node) || changedByOthers?.has(node.key) === false || !wasChangedByOthers(node, edit))
      continue
    const tree = [node]
    for (const each of tree) {
      found.add(each)
      for (const child of each.nodes) if (!found.has(child)) tree.push(child)
    }
    for (let up = node.parent; up && made.has(up) && !found.has(up); up = up.parent) found.add(up)
  }
  return found
}

/**
 * Returns the ids of a step's layers that other users have changed since, in `refs`. `all` is true if undo of the step
 * would change nothing at all.
 */
export function findOverwrittenLayers(doc: Doc, edits: Edits): { refs: string[]; all: boolean } {
  const refs: string[] = []
  const spared = createdLayersChangedSince(doc, edits)
  const made = new Set<DocNode>()
  let standing = false
  for (const [key, edit] of edits) {
    const node = doc.node(key)
    if (edit.removed) {
      if (node) refs.push(key)
      else standing = true
      continue
    }
    if (!node) {
      refs.push(key)
      continue
    }
    if (edit.created) {
      if (wasChangedByOthers(node, edit)) refs.push(key)
      if (!spared.has(node)) made.add(node)
      continue
    }
    let changed = false
    // a step of a former version may have moved only a group's origin, when the user moved a layer at its edge
    if (hasAnyField(edit.still ?? {}) && !hasOtherValue(node, edit.after!, 'transform')) standing = true
    for (const field in edit.after!) {
      if (field === 'editInfo' || edit.laid?.includes(field)) continue
      if (
        !hasOtherValue(node, edit.after!, field) ||
        (field === 'transform' && groupOriginMoveSince(node, edit, edit.after!))
      )
        standing = true
      else if (!isChangedOnlyByLayout(node.rec, node.parent?.rec, edit.after!, field)) {
        changed = true
        standing ||=
          isPartlyRestorable(node, edit, field) ||
          (field === 'transform' && !!createOldPositionGetter(node, edit, edits))
      }
      if (field === 'parentIndex' && isStillInStepParent(node, edit)) standing = true
    }
    if (changed) refs.push(key)
  }
  if (!standing) hooks.spareUsedAssets(doc, made)
  return { refs, all: !standing && made.size === 0 }
}

/**
 * Whether other users have changed only some items or characters of a field, so that undo can still restore the rest.
 */
function isPartlyRestorable({ rec }: DocNode, { before, after }: NodeEdit, field: string): boolean {
  const [was, left, now] = [before!, after!, rec].map((each) => readField(each, field))
  return itemsToRestore(field, now, left, was).length > 0
}

/** Whether everything that a step wrote is still unchanged, including results of layout. */
export function isUnchangedSinceStep(doc: Doc, edits: Edits): boolean {
  for (const [key, { created, after, removed }] of edits) {
    const [node, left] = [doc.node(key), created ?? after]
    if (!node || !left) {
      if (node || !removed) return false
    } else if (node.rec !== left)
      for (const field in left) if (field !== 'editInfo' && hasOtherValue(node, left, field)) return false
  }
  return true
}

function hasOtherValue(node: DocNode, rec: Partial<NodeChange>, field: string): boolean {
  return !deepEqual(node.rec[field as keyof NodeChange], rec[field as keyof NodeChange])
}
