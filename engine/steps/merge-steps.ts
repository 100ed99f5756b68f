import {
  changedItemKeys,
  deepEqual,
  isNearlySameTransform,
  mergeItems,
} from '../../src/shared/document/index.ts'
import { isGroup } from '../../src/shared/document/layer-kinds.ts'
import {
  IDENTITY_MATRIX,
  invert,
  multiply,
  toSinglePrecision,
  translateMatrix,
} from '../../src/shared/geometry/matrix.ts'
import {
  type GUID,
  guidKey,
  type Matrix,
  type NodeChange,
  parseGuid,
  type TextData,
} from '../../src/shared/schema/index.ts'
import { mergeUndoneText } from '../../src/shared/text/merge-undo.ts'
import { layerNameFromText } from '../../src/shared/text/truncate.ts'
import type { Doc } from '../doc/doc.ts'
import { MAX_ANCESTORS } from '../doc/node.ts'
import {
  adaptToMovedOrigins,
  findMergeableTexts,
  hasOtherParent,
  impliedOriginMove,
  originShareOfGrowth,
  sizeToRestore,
  transformToRestore,
  wasEditedSinceCreated,
  withoutOriginMove,
} from './changed-since-step.ts'
import { describeFormerParent, type Edits, type NodeEdit, positionsOfUnmovedChildren } from './node-edits.ts'

/**
 * The state of the document between two steps, just before the second one. It is computed from the current document,
 * which must be as the second step left it.
 */
class StateBetweenSteps {
  constructor(
    readonly doc: Doc,
    readonly first: Edits,
    readonly second: Edits,
  ) {}

  /** Returns a node's record as it was just before the second step. */
  recordOf(ref: GUID | string | undefined): NodeChange | undefined {
    if (!ref) return undefined
    const key = typeof ref === 'string' ? ref : guidKey(ref)
    const edit = this.second.get(key)
    const rec = this.doc.node(ref)?.rec
    return edit?.removed ?? (rec ? { ...rec, ...edit?.before } : this.first.get(key)?.removed)
  }

  /** Returns the record of a layer's parent as it was just before the second step. */
  parentRecordOf = ({ parentIndex }: Partial<NodeChange>) => this.recordOf(parentIndex?.guid)

  /**
   * Returns the transform from the coordinates of a layer's parent to those of the page, just before the second step.
   */
  parentToPageTransform(rec: Partial<NodeChange>): Matrix {
    let space = IDENTITY_MATRIX
    let up = this.parentRecordOf(rec)
    for (let depth = 0; up && up.type !== 'CANVAS' && depth < MAX_ANCESTORS; depth++) {
      space = multiply(up.transform ?? IDENTITY_MATRIX, space)
      up = this.parentRecordOf(up)
    }
    return space
  }

  /**
   * Returns the transform from the coordinates of the node with this id to those of the page, just before the second
   * step.
   */
  toPageTransform = (key: string): Matrix | undefined => {
    const guid = this.recordOf(key) && parseGuid(key)
    return guid && this.parentToPageTransform({ parentIndex: { guid, position: '' } })
  }
}

/**
 * Merges two undo steps into one, with the old values of the first step and the new values of the second. If other
 * users changed a value between the steps, undo of the merged step restores the value that they set. Characters that
 * they typed in a text are merged into the old text. `isByAgent`: the steps belong to an agent. Texts and new layers of
 * the agent that the user changed between the steps are then restored exactly as the user left them. The document must
 * be in the state after the second step.
 */
export function mergeStepEdits(doc: Doc, firstEdits: Edits, secondEdits: Edits, isByAgent = false): Edits {
  const first = rebaseFirstStepEdits(new StateBetweenSteps(doc, firstEdits, secondEdits))
  const merged: Edits = new Map(first)
  const between = new StateBetweenSteps(doc, first, secondEdits)
  if (isByAgent) for (const key of findAgentLayersEditedByUser(between)) merged.delete(key)
  for (const [key, later] of secondEdits) {
    const earlier = merged.get(key)
    if (!earlier) merged.set(key, later)
    else if (earlier.created) {
      if (later.removed) merged.delete(key)
      else {
        const corner = mergedParentTransform(earlier, later)
        const created = withFields(earlier.created, later.after ?? later.created!)
        merged.set(key, { created, ...(corner && { corner }) })
      }
    } else if (earlier.removed) {
      if (later.created) merged.set(key, diffRecords(earlier.removed, later.created))
    } else {
      const own = withoutSupersededMove(earlier, between.recordOf(key)!)
      const before = mergedOldValues(own, later, between, key, isByAgent)
      const { left } = own.before!.parentIndex ? own : later
      if (later.removed) {
        const removed = withFields(later.removed, before)
        merged.set(key, { removed, ancestors: later.ancestors, ...(left && { left }) })
        continue
      }
      const laid = later.laid?.filter((field) => !(field in own.before!) || own.laid?.includes(field))
      const shift = addVectors(own.shift, later.shift)
      const still = (own.still || later.still) && { ...own.still, ...later.still }
      const corner = mergedParentTransform(own, later)
      merged.set(key, {
        before: { ...later.before, ...before },
        after: { ...own.after, ...later.after },
        ...(laid?.length && { laid }),
        ...(corner && { corner }),
        ...(left && { left }),
        ...(shift && { shift }),
        ...(still && { still }),
      })
    }
  }
  // one step may have added a layer to a group while the other moved the group's origin, so collect the positions of
  // unmoved children again
  for (const [key, edit] of merged) {
    const group = edit.shift && doc.node(key)
    if (group)
      merged.set(key, {
        ...edit,
        still: { ...positionsOfUnmovedChildren(group, (child) => merged.get(child.key)), ...edit.still },
      })
  }
  return merged
}

/**
 * Adapts the first step's edits to groups that other users have changed before the second step. For example, the first
 * step moved a layer out of a group, whose origin has moved since. The layer's old position in the group is then
 * converted, so that undo returns the layer to the same place on the page.
 */
function rebaseFirstStepEdits(between: StateBetweenSteps): Edits {
  const { doc, first } = between
  const edits = new Map(adaptToMovedOrigins(first, (key) => between.recordOf(key), between.toPageTransform))
  for (const [key, edit] of edits) {
    if (!edit.left) continue
    const group = doc.node((edit.removed ?? edit.before)?.parentIndex?.guid)
    edits.set(key, { ...edit, left: group ? describeFormerParent(group, between) : edit.left })
  }
  return edits
}

/** Returns the value of `NodeEdit.corner` for the merged step: that of the step which last set the layer's position. */
const mergedParentTransform = (earlier: NodeEdit, later: NodeEdit) =>
  'transform' in (later.after ?? {}) ? later.corner : earlier.corner

/**
 * Returns the ids of layers that an agent created in the first step, that the user then changed, and that the second
 * step overwrote or deleted. Undo must restore the user's version of these layers instead of deleting them. The layers
 * inside them are included, and all layers that were deleted together with them.
 */
function findAgentLayersEditedByUser(between: StateBetweenSteps): Set<string> {
  const { doc, first, second } = between
  const theirs = new Set<string>()
  const isOwn = (key: string) => !!first.get(key)?.created
  const topOf = (key: string) =>
    [key, ...(second.get(key)?.ancestors ?? [])].findLast((each) => isOwn(each) && second.get(each)?.removed)
  const tops = new Set<string | undefined>()
  for (const [key, { before, removed }] of second) {
    const made = first.get(key)?.created
    const rec = made && between.recordOf(key)
    if (removed) {
      // a layer that the first step didn't create belongs to another user, and restoring it requires its parents
      const isTheirs = rec ? wasEditedSinceCreated(rec, between.parentRecordOf(rec), made) : !first.has(key)
      if (isTheirs) tops.add(topOf(key))
    } else if (rec && wasEditedSinceCreated(rec, between.parentRecordOf(rec), made, before)) {
      const tree = [doc.node(key)!]
      for (const node of tree) {
        if (isOwn(node.key)) theirs.add(node.key)
        for (const child of [...node.nodes, ...node.motion]) tree.push(child)
      }
    }
  }
  tops.delete(undefined)
  if (tops.size) for (const key of second.keys()) if (isOwn(key) && tops.has(topOf(key))) theirs.add(key)
  return theirs
}

/**
 * Removes the parent and the position from a step's edit if other users have moved the layer to another parent since.
 * Undo then leaves both as the other users chose them.
 */
function withoutSupersededMove(edit: NodeEdit, rec: NodeChange): NodeEdit {
  if (!edit.before!.parentIndex || !hasOtherParent(rec, edit.after!)) return edit
  const without = ({ parentIndex, transform, ...fields }: Partial<NodeChange>) => fields
  return { ...edit, before: without(edit.before!), after: without(edit.after!) }
}

/**
 * Returns the old values for the merged step. These are the old values of the first step, except for fields that other
 * users changed between the two steps: their values are used instead.
 */
function mergedOldValues(
  earlier: NodeEdit,
  { before: next = {}, removed }: NodeEdit,
  between: StateBetweenSteps,
  key: string,
  isByAgent: boolean,
): Partial<NodeChange> {
  const before = earlier.before as Record<string, unknown>
  const after = earlier.after as Record<string, unknown>
  const values = { ...before }
  const rec = between.recordOf(key)!
  // whether the old position is the one between the steps, and not the one before the first step
  let isPositionBetween = !('transform' in before) && (!!removed || 'transform' in next)
  for (const field in before) {
    const left = after[field]
    const now = (removed ?? next)[field as keyof NodeChange]
    if (!(removed || field in next)) continue
    const housed = field === 'transform' && oldPositionInNewParent(earlier, rec, between)
    if (housed) values[field] = housed
    if (housed || deepEqual(left, now)) continue
    const theirs = changedItemKeys(field, left, now)
    if (theirs) {
      const texts = isByAgent ? [] : findMergeableTexts(field, before[field], left, now)
      values[field] = mergeItems(field, before[field], now, theirs, false, texts, mergeUndoneText)
    } else if (field === 'transform') {
      const old = oldPositionUnlessMoved(earlier, rec, between)
      isPositionBetween = old === null
      values[field] = isPositionBetween ? positionSetByOthers(earlier, rec, between) : old
    } else if (field === 'size')
      values[field] =
        sizeToRestore(rec, between.parentRecordOf(rec), earlier.after!.size, earlier.before!.size) ?? rec.size
    // if the first step changed the parent, undo returns the layer to the old one, however it was reordered since
    else if (field === 'parentIndex')
      values[field] = hasOtherParent(earlier.before!, earlier.after!) ? before[field] : rec[field]
    else values[field] = now
  }
  if (isPositionBetween && 'size' in values) values.size = sizeOfPositionBetween(rec, values, between)
  // a text layer is named after its text, so rename it if the text now contains what several users typed
  const text = values.textData as TextData | undefined
  if ('name' in values && text !== before.textData && rec.autoRename)
    values.name = layerNameFromText(text?.characters ?? '') || values.name
  return values as Partial<NodeChange>
}

/**
 * Returns the old position of a layer that other users have put into another parent between the steps, relative to that
 * parent. Null if they also moved the layer on the page.
 */
function oldPositionInNewParent(
  { before = {}, after = {}, corner }: NodeEdit,
  rec: NodeChange,
  between: StateBetweenSteps,
) {
  const { parentIndex, transform } = rec
  const [old, own] = [before.transform, after.transform]
  if (!corner?.of || !parentIndex || !transform || !old || !own || before.parentIndex) return null
  if (guidKey(parentIndex.guid) === corner.of) return null
  const space = between.parentToPageTransform(rec)
  const now = between.toPageTransform(corner.of)
  const place = multiply(space, transform)
  const from = [now, corner].find((each) => each && isNearlySameTransform(multiply(each, own), place))
  return from ? toSinglePrecision(multiply(invert(space), multiply(from, old))) : null
}

/**
 * Returns the position that a layer had before the first step, if only layout has moved the layer between the two
 * steps. Null if other users moved it.
 */
function oldPositionUnlessMoved(
  { before = {}, after = {}, corner }: NodeEdit,
  rec: NodeChange,
  between: StateBetweenSteps,
) {
  const around = between.parentRecordOf(rec)
  const now = around && isGroup(around) ? between.parentToPageTransform(rec) : undefined
  const originMove = impliedOriginMove(rec, after.transform, corner, now)
  return transformToRestore(rec, around, before, after, originMove)
}

/**
 * Returns the position to which other users moved a layer between the two steps, relative to the parent that undo
 * restores.
 */
function positionSetByOthers({ before = {}, shift }: NodeEdit, rec: NodeChange, between: StateBetweenSteps) {
  const own = withoutOriginMove(rec.transform, shift)
  if (hasOtherParent({ ...rec, ...before }, rec)) {
    const place = multiply(between.parentToPageTransform(rec), own)
    return toSinglePrecision(multiply(invert(between.parentToPageTransform(before)), place))
  }
  // undo moves the group's origin back by this distance, so the layer's position relative to the origin must change as
  // well
  const around = between.parentRecordOf(rec)
  const { x = 0, y = 0 } = (around && between.first.get(guidKey(around.guid!))?.shift) ?? {}
  return translateMatrix(own, x, y)
}

/**
 * Returns the old size for a merged step whose old position is the one that the layer had between the two steps. The
 * origin of a centred text moves when its width changes, so this position is only right together with the width that
 * the text had there. The same applies to other alignments, and to the height. `values` has the other old values.
 */
function sizeOfPositionBetween(rec: NodeChange, values: Partial<NodeChange>, between: StateBetweenSteps) {
  const old = { ...rec, ...values }
  const share =
    originShareOfGrowth(rec, between.parentRecordOf(rec)) &&
    originShareOfGrowth(old, between.parentRecordOf(old))
  const { size } = rec
  const { before, after } = between.first.get(guidKey(rec.guid!))!
  if (!share || !size || !values.size) return values.size
  const lengthOf = (axis: 'x' | 'y') => {
    // the first step only resized the text, so its position also belongs to the old size
    const isOnlyResized = !('transform' in before!) && size[axis] === after!.size?.[axis]
    return (share[axis] && !isOnlyResized ? size : values.size!)[axis]
  }
  return { x: lengthOf('x'), y: lengthOf('y') }
}

function addVectors(a?: { x: number; y: number }, b?: { x: number; y: number }) {
  return a && b ? { x: a.x + b.x, y: a.y + b.y } : (a ?? b)
}

function withFields(rec: NodeChange, fields: Partial<NodeChange>): NodeChange {
  const result: Record<string, unknown> = { ...rec, ...fields }
  for (const field in fields) if (result[field] === undefined) delete result[field]
  return result as NodeChange
}

function diffRecords(oldRec: NodeChange, newRec: NodeChange): NodeEdit {
  const before: Record<string, unknown> = {}
  const after: Record<string, unknown> = {}
  for (const field in { ...oldRec, ...newRec }) {
    const a = oldRec[field as keyof NodeChange]
    const b = newRec[field as keyof NodeChange]
    if (field === 'guid' || deepEqual(a, b)) continue
    before[field] = a
    after[field] = b
  }
  return { before, after }
}
