import { deepEqual, deletedLayersIn } from '../../src/shared/document/index.ts'
import { IDENTITY_MATRIX, multiply, toSinglePrecision } from '../../src/shared/geometry/matrix.ts'
import { groupBy } from '../../src/shared/group-by.ts'
import { type GuidText, guidKey, type Message, type NodeChange } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import { hasOtherParent } from './changed-since-step.ts'
import { CompactEdits } from './compact-edits.ts'
import { childrenToPageTransform, type Edits, type NodeEdit } from './node-edits.ts'
import type { Step } from './steps.ts'

/**
 * Layers that this user has moved into a frame, and that another user then deleted together with the frame. Without the
 * move, they would still exist. So their records are kept here, and undo of the move restores them at their old
 * position.
 */
export class LayersDeletedWithParent {
  /** The records of the deleted layers and of all layers inside them, by id. */
  readonly #layers = new Map<GuidText, NodeChange>()

  /**
   * Runs before another user's change is applied. If the change deletes a layer together with its parent, and a step of
   * this user has moved the layer, keeps the layer's record.
   */
  saveLayersBeforeDeletion(doc: Doc, message: Message, histories: Iterable<readonly Step[]>): void {
    const gone = deletedLayersIn(message)
    if (gone.size === 0) return
    if (this.#layers.size > 0) for (const key of gone) this.#layers.delete(key)
    for (const { edits } of [...histories].flat())
      for (const { key } of edits.placed) {
        const node = gone.has(key) && doc.node(key)
        if (node && node.parent && gone.has(node.parent.key)) this.#keepSubtree(node)
      }
  }

  #keepSubtree(top: DocNode) {
    const tree = [top]
    for (const node of tree) {
      this.#layers.set(node.key, node.rec)
      tree.push(...node.nodes, ...node.motion)
    }
  }

  /**
   * Runs before a step is undone. If the step had moved layers that another user has deleted since, restores them at
   * their old position. This is only possible if their old parent still exists. Otherwise, the step is reverted in the
   * records that are kept here.
   */
  restoreMovedLayers(doc: Doc, edits: Edits): RestoredLayers {
    const returned: RestoredLayers = new Map()
    const left = new Set<GuidText>()
    for (const [key, edit] of edits) {
      const rec = this.#layers.get(key)
      if (!rec || doc.node(key)) continue
      if (isStillWhereStepMovedIt(rec, edit, edits) && doc.node(edit.before!.parentIndex!.guid)) {
        const { parentIndex, transform } = edit.before!
        for (const node of this.#restoreSubtree(doc, { ...rec, parentIndex, transform }))
          returned.set(node, null)
        returned.set(doc.node(key)!, edit)
        continue
      }
      const undone = withoutStepChanges(rec, edit, doc)
      if (hasOtherParent(rec, undone)) left.add(guidKey(rec.parentIndex!.guid))
      this.#layers.set(key, undone)
    }
    // forget a deleted group that the step had created, if none of the deleted layers is in it any more
    for (const { parentIndex } of left.size > 0 ? this.#layers.values() : [])
      left.delete(guidKey(parentIndex!.guid))
    for (const key of left) if (edits.get(key)?.created) this.#layers.delete(key)
    return returned
  }

  /**
   * Makes sure that a layer returns to its deleted parent when undo of an earlier step restores that parent. For
   * example, the undone step had moved a layer out of a frame that was deleted since. Undo has therefore put the layer
   * next to where the frame was. So the layer is added to the edits of the earlier step whose undo restores the frame.
   */
  returnToParentOnNextUndo(doc: Doc, undoneEdits: Edits, earlierSteps: readonly Step[]): void {
    const steps = new Map<GuidText, Step | undefined>()
    let movers: ReturnType<typeof lastMovesByLayer> | undefined
    // there may be thousands of layers, so the edits of each step are unpacked only once
    const opened = new Map<Step, Edits>()
    for (const [key, { removed, before, after = {}, left }] of undoneEdits) {
      const [node, old] = [doc.node(key), removed ?? before]
      if (!node?.parent || !old?.parentIndex || doc.node(old.parentIndex.guid)) continue
      // the layer's old group doesn't exist any more, and undo has put the layer into the parent of that group
      const isBack = removed || left?.around?.of === node.parent.key
      if (!isBack && hasOtherParent(node.rec, after)) continue
      const home = guidKey(old.parentIndex.guid)
      if (!steps.has(home)) steps.set(home, this.#lastStepMoving(home, earlierSteps))
      movers ??= lastMovesByLayer(earlierSteps)
      const mover = movers.get(key)
      const step = mover?.into === home ? mover.step : steps.get(home)
      if (!step) continue
      const edits = opened.get(step) ?? step.edits.unpack()
      opened.set(step, edits)
      const own = edits.get(key)
      if (own?.before?.parentIndex) {
        // an earlier step had moved the layer into the deleted parent: its undo must start from the layer's current
        // position
        const { parentIndex, transform } = node.rec
        if (mover?.into === home)
          edits.set(key, {
            ...own,
            after: { ...own.after, parentIndex, transform },
            corner: childrenToPageTransform(node.parent),
          })
        continue
      }
      const { parentIndex, transform } = node.rec
      edits.set(key, {
        before: {
          ...(this.#layers.has(home)
            ? parentAndTransformOf(old)
            : positionBeforeParentMoved(edits.get(home)!, old)),
          ...own?.before,
        },
        after: { ...own?.after, parentIndex, transform },
        corner: childrenToPageTransform(node.parent),
        ...(left && { left }),
      })
    }
    for (const [step, edits] of opened) step.edits = new CompactEdits(edits)
  }

  /**
   * Returns the last step that moved a layer to another parent. If the layer is deleted, a move of one of the deleted
   * layers around it counts as well.
   */
  #lastStepMoving(key: GuidText, steps: readonly Step[]): Step | undefined {
    const around = this.#layers.has(key) ? this.#withDeletedAncestors(key) : new Set([key])
    return steps.findLast(({ edits }) => edits.placed.some((each) => each.into && around.has(each.key)))
  }

  /** Returns the ids of a deleted layer and of the deleted layers that contained it. */
  #withDeletedAncestors(key: GuidText): ReadonlySet<GuidText> {
    const around = new Set<GuidText>()
    for (let up = this.#layers.get(key); up && !around.has(guidKey(up.guid!)); ) {
      around.add(guidKey(up.guid!))
      up = this.#layers.get(guidKey(up.parentIndex!.guid))
    }
    return around
  }

  #restoreSubtree(doc: Doc, top: NodeChange): DocNode[] {
    const inside = groupBy([...this.#layers.values()], ({ parentIndex }) => guidKey(parentIndex!.guid))
    const tree = [top]
    for (const { guid } of tree) tree.push(...(inside.get(guidKey(guid!)) ?? []))
    return tree.map((rec) => {
      this.#layers.delete(guidKey(rec.guid!))
      return doc.putRecord(rec)
    })
  }

  clear(): void {
    this.#layers.clear()
  }
}

/** For each layer, finds the last step that moved it to another parent, and the id of that parent. */
const lastMovesByLayer = (steps: readonly Step[]): ReadonlyMap<GuidText, { step: Step; into: GuidText }> =>
  new Map(
    steps.flatMap((step) =>
      step.edits.placed.flatMap(({ key, into }) =>
        into ? [[key, { step, into: guidKey(into) }] as const] : [],
      ),
    ),
  )

const parentAndTransformOf = ({ parentIndex, transform }: Partial<NodeChange>) => ({ parentIndex, transform })

/**
 * Returns a layer's position relative to its grandparent, as it was before a step moved the layer's parent elsewhere.
 * `parentIndex` in the result refers to that grandparent.
 */
function positionBeforeParentMoved(
  { before = {} }: NodeEdit,
  { transform = IDENTITY_MATRIX }: Partial<NodeChange>,
) {
  const place = multiply(before.transform ?? IDENTITY_MATRIX, transform)
  return { parentIndex: before.parentIndex, transform: toSinglePrecision(place) }
}

/**
 * The deleted layers that undo has restored. The value is what the undone step had done to the layer, or null if the
 * layer only returned together with its parent.
 */
type RestoredLayers = Map<DocNode, NodeEdit | null>

/**
 * Changes the edits of an undo that has restored deleted layers. Redo then moves these layers again, as the original
 * step did, and doesn't delete them: another user may be working on them by then.
 */
export function convertRestoresToMoves(
  undoEdits: CompactEdits,
  restoredLayers: RestoredLayers,
): CompactEdits {
  if (restoredLayers.size === 0) return undoEdits
  const whole = new Map(undoEdits.whole)
  for (const [{ key, rec, parent }, edit] of restoredLayers) {
    whole.delete(key)
    if (!edit || !parent) continue
    const fields = Object.keys(edit.after!) as (keyof NodeChange)[]
    const after = Object.fromEntries(fields.map((field) => [field, rec[field]]))
    whole.set(key, { before: edit.after!, after, laid: edit.laid, corner: childrenToPageTransform(parent) })
  }
  return undoEdits.withObjectEdits(whole)
}

/**
 * Whether a deleted layer was still in the parent into which a step had moved it. Returns false if the step created
 * this parent: someone who deletes a new group wants to delete the layers in it, too.
 */
function isStillWhereStepMovedIt(rec: NodeChange, { before, after }: NodeEdit, edits: Edits): boolean {
  if (!before?.parentIndex || !after?.parentIndex || !hasOtherParent(before, after)) return false
  return !hasOtherParent(rec, after) && !edits.get(guidKey(after.parentIndex.guid))?.created
}

/**
 * Returns the record of a deleted layer without the changes of a step that is being undone. If the layer is restored
 * later, these changes must not return with it.
 */
function withoutStepChanges(rec: NodeChange, { before = {}, after = {} }: NodeEdit, doc: Doc): NodeChange {
  const fields = Object.keys(before) as (keyof NodeChange)[]
  const isStanding = (field: keyof NodeChange) => deepEqual(rec[field], after[field])
  const home = before.parentIndex?.guid
  // The position is relative to the parent. So the old position is only restored together with the old parent. If the
  // old parent still exists, the other user has deleted only the new one, and wants to delete the layers in it, too.
  const isBack = !home || (!doc.node(home) && isStanding('parentIndex') && isStanding('transform'))
  const isOfPlace = (field: keyof NodeChange) => field === 'parentIndex' || field === 'transform'
  const standing = fields.filter((field) => isStanding(field) && (isBack || !isOfPlace(field)))
  return { ...rec, ...Object.fromEntries(standing.map((field) => [field, before[field]])) }
}
