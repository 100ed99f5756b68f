import { deepEqual, isNearlySameTransform } from '../../src/shared/document/index.ts'
import { isAutoLayoutMode } from '../../src/shared/document/layer-kinds.ts'
import { invert, multiply, toSinglePrecision } from '../../src/shared/geometry/matrix.ts'
import { isInFlow, type SizingNode } from '../../src/shared/geometry/sizing.ts'
import {
  type GuidText,
  guidKey,
  type Matrix,
  type NodeChange,
  type Vector,
} from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import type { IndexedChangeLog } from '../doc/trace.ts'
import { formerParentToPageTransform, hasOtherParent } from './changed-since-step.ts'
import { CompactEdits } from './compact-edits.ts'
import {
  childrenToPageTransform,
  type Edits,
  type NodeEdit,
  pageTransformFinder,
  recordBeforeWrite,
} from './node-edits.ts'
import { type UnpackedStep, unpackStepsOf } from './overwritten-values.ts'
import type { Step } from './steps.ts'

/*
 * Keeps what other users do to a layer while an auto layout is off between two of this user's steps. Example: Ada adds
 * auto layout to a frame and removes it again. Then Ben moves a layer in the frame. Ada's first undo restores the auto
 * layout, which decides where the layer is. Her second undo removes the auto layout, and the layer must then be where
 * Ben put it, and not where it was before Ada's steps.
 */

/**
 * A layer that another user moved or resized while auto layout was off, or that the restored auto layout has resized.
 */
interface ChangeWhileLayoutOff {
  key: string
  /** The id of the container that has auto layout again: the layer's parent, or the layer itself. */
  flow: string
  /** The layer's position on the page, as the other user chose it. */
  place?: Matrix
  /** The layer's size while auto layout was off. */
  size?: Vector
}

const addedAutoLayout = ({ before, after }: NodeEdit = {}) =>
  !isAutoLayoutMode(before?.stackMode) && isAutoLayoutMode(after?.stackMode)
const removedAutoLayout = ({ before, after }: NodeEdit) =>
  isAutoLayoutMode(before?.stackMode) && !isAutoLayoutMode(after?.stackMode)

/**
 * Runs after undo of a step has restored an auto layout. Other users may have moved or resized layers while it was off.
 * Their positions and sizes are saved in the earlier step whose undo will remove the auto layout again. `earlierSteps`
 * are the steps that can be undone next, the newest last.
 */
export function savePositionsToEarlierSteps(
  doc: Doc,
  undoneEdits: Edits,
  undoLog: IndexedChangeLog,
  earlierSteps: readonly Step[],
): void {
  const found = new Map<Step, ChangeWhileLayoutOff[]>()
  for (const freed of findChangesWhileLayoutOff(doc, undoneEdits, undoLog)) {
    const { key, flow } = freed
    const held = earlierSteps.findLast(
      ({ edits }) =>
        addedAutoLayout(edits.whole.get(flow)) ||
        edits.placed.some((each) => each.key === key && guidKey(each.from) !== flow),
    )
    if (!held) continue
    const known = found.get(held)
    if (known) known.push(freed)
    else found.set(held, [freed])
  }
  for (const [step, freed] of found) {
    const resized = new Set(freed.flatMap(({ key, size }) => (size ? (key as GuidText) : [])))
    const steps =
      resized.size > 0 ? unpackStepsOf(earlierSteps.slice(earlierSteps.indexOf(step)), resized) : []
    const layers = freed.map((each) => ({
      ...each,
      size: each.size && sizeBeforeSteps(steps, each.key, each.size),
    }))
    step.edits = new CompactEdits(replaceOldPositions(doc, step.edits.unpack(), layers))
  }
}

/**
 * Returns the size that undo of `steps` must give a layer, if it has the size `size` after them. A width or height that
 * one of the steps chose is replaced by the one from before that step. Any other was chosen by another user, and stays.
 */
const sizeBeforeSteps = (steps: readonly UnpackedStep[], key: string, size: Vector): Vector =>
  steps.reduceRight((now, { edits }) => {
    const { before, after } = edits.get(key) ?? {}
    if (!before?.size || !after?.size) return now
    const undo = (axis: 'x' | 'y') => (now[axis] === after.size![axis] ? before.size! : now)[axis]
    return { x: undo('x'), y: undo('y') }
  }, size)

const recordBeforeUndo = (node: DocNode, undoLog: IndexedChangeLog): NodeChange => {
  const notes = undoLog.get(node)
  return notes ? recordBeforeWrite(node, notes) : node.rec
}

function findChangesWhileLayoutOff(
  doc: Doc,
  undoneEdits: Edits,
  undoLog: IndexedChangeLog,
): ChangeWhileLayoutOff[] {
  const found: ChangeWhileLayoutOff[] = []
  /**
   * Adds a layer to the result if another user moved it while auto layout was off. `around` was its parent at that
   * time. `left` is its position at the end of the undone step, or undefined if it was added later.
   */
  const note = (key: string, around: DocNode | null, left?: Matrix) => {
    const node = doc.node(key)
    if (!node?.parent || !around) return
    if (!isInFlow(node.rec as SizingNode, node.parent.rec as SizingNode)) return
    const was = recordBeforeUndo(node, undoLog)
    // another user had already moved the layer out of `around`, and undo has left it there
    if (!was.parentIndex || guidKey(was.parentIndex.guid) !== around.key) return
    // the layer's parent had auto layout then as well, so its position wasn't chosen by a user
    if (isInFlow(was as SizingNode, recordBeforeUndo(around, undoLog) as SizingNode)) return
    const place = was.transform
    if (place && !(left && isNearlySameTransform(place, left)))
      found.push({ key, flow: node.parent.key, place: multiply(childrenToPageTransform(around), place) })
  }
  /**
   * Adds a layer to the result if another user resized it while it was outside an auto layout, and undo has now
   * returned it there. Its size must be saved, because the auto layout may stretch the layer. `left` is its size at the
   * end of the undone step.
   */
  const noteSize = (key: string, left: Vector | undefined) => {
    const node = doc.node(key)
    const size = node && undoLog.get(node)?.before.size
    if (!size || !node.parent || (left && deepEqual(size, left))) return
    if (isInFlow(node.rec as SizingNode, node.parent.rec as SizingNode))
      found.push({ key, flow: node.parent.key, size })
  }
  for (const [key, edit] of undoneEdits) {
    const { still, before, after } = edit
    if (still && removedAutoLayout(edit)) {
      const node = doc.node(key)
      for (const child of node?.nodes ?? []) {
        if (child.key in still || !undoneEdits.has(child.key)) note(child.key, node, still[child.key])
        noteSize(child.key, undoneEdits.get(child.key)?.after?.size)
      }
      const size = node && (undoLog.get(node)?.before.size ?? node.rec.size)
      if (size && !deepEqual(size, after!.size)) found.push({ key, flow: key, size })
    }
    const home = before?.parentIndex && after?.parentIndex
    if (!home || !hasOtherParent(before, after)) continue
    note(key, doc.node(home.guid), after.transform)
    noteSize(key, after.size)
  }
  return found
}

/**
 * Returns a step's edits with other old values, as if these layers had had the given positions and sizes before the
 * step. Undo then restores those.
 */
function replaceOldPositions(doc: Doc, edits: Edits, layers: readonly ChangeWhileLayoutOff[]): Edits {
  for (const { key, flow, place, size } of layers) {
    const [edit, holder] = [edits.get(key), edits.get(flow)]
    if (size && !(edit?.created || edit?.removed)) {
      const node = doc.node(key)!
      // The step didn't resize the layer. If its old and new size are equal, undo knows this, and applies the constraints
      // of the layer's children. In a text, equal sizes would mean that undo must ignore them
      const after = { size: node.type === 'TEXT' ? node.rec.size : size, ...edit?.after }
      edits.set(key, { ...edit, before: { ...edit?.before, size }, after })
    }
    const home = doc.node(edit?.before?.parentIndex?.guid ?? flow)
    if (!place || !home) continue
    const corner = edit?.left
      ? formerParentToPageTransform(edit.left, pageTransformFinder(doc))
      : childrenToPageTransform(home)
    const transform = toSinglePrecision(multiply(invert(corner), place))
    if (edit?.before && 'transform' in edit.before)
      edits.set(key, { ...edit, before: { ...edit.before, transform } })
    else if (holder?.still) edits.set(flow, { ...holder, still: { ...holder.still, [key]: transform } })
  }
  return edits
}
