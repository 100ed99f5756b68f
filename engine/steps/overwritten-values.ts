import {
  areIndependent,
  changedFieldNames,
  deepEqual,
  isReplacedAsWhole,
} from '../../src/shared/document/index.ts'
import { isGroup } from '../../src/shared/document/layer-kinds.ts'
import {
  type GuidText,
  guidKey,
  MODEL,
  type NodeChange,
  type Overruled,
} from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import type { IndexedChangeLog } from '../doc/trace.ts'
import { hasOtherParent, isChangedOnlyByLayout } from './changed-since-step.ts'
import { CompactEdits } from './compact-edits.ts'
import { describeFormerParent, type Edits, groupMovedOutOf, type NodeEdit } from './node-edits.ts'
import type { Step } from './steps.ts'

/** An undo step whose edits are unpacked, so that many values in them can be replaced at once. */
export interface UnpackedStep {
  step: Step
  edits: Edits
  isChanged: boolean
}

/** Unpacks the edits of those steps that changed one of these layers. */
export const unpackStepsOf = (history: readonly Step[], layerIds: ReadonlySet<GuidText>): UnpackedStep[] =>
  history.flatMap((step) =>
    step.edits.changesAnyOf(layerIds) ? [{ step, edits: step.edits.unpack(), isChanged: false }] : [],
  )

/** Saves the unpacked edits in their steps, if they were changed. */
function saveUnpackedSteps(steps: readonly UnpackedStep[]) {
  for (const { step, edits, isChanged } of steps) if (isChanged) step.edits = new CompactEdits(edits)
}

/**
 * Returns the values that a layer's field had before and after a step. Null if the step didn't change the field, or if
 * only layout did.
 */
function valuesAroundStep({ edits }: UnpackedStep, key: GuidText, field: keyof NodeChange) {
  const { before, after, laid } = edits.get(key) ?? {}
  const isOwn = before && after && field in before && !laid?.includes(field)
  return isOwn ? { before: before[field] as unknown, after: after[field] as unknown } : null
}

/**
 * Replaces the old or the new value that a step has stored for a field of a layer. Undo or redo of the step then
 * restores the replacement.
 */
function replaceStepValue(
  step: UnpackedStep,
  key: GuidText,
  field: string,
  side: 'before' | 'after',
  value: unknown,
) {
  const edit = step.edits.get(key)!
  step.edits.set(key, { ...edit, [side]: { ...edit[side], [field]: value } })
  step.isChanged = true
}

/**
 * Runs when another user and this one have set the same field at the same time, and this user's value applies. For
 * example, the opacity was 100 %, the other user set 50 %, and this user set 80 %. Undo of this user's step must then
 * restore 50 %, so the old value in the step is replaced. If the step was undone already, 50 % must be set now: the
 * result contains such fields by node.
 */
export function restoreOthersValuesOnUndo(
  doc: Doc,
  undoSteps: readonly Step[],
  redoSteps: readonly Step[],
  overruled: readonly Overruled[],
): [DocNode, Partial<NodeChange>][] {
  // entries without `ours` are about created and deleted layers, and handled in `edits-in-deleted-parents.ts`
  const met = overruled.flatMap(({ theirs = {}, ours }) =>
    theirs.guid && ours ? [{ key: guidKey(theirs.guid), theirs, ours }] : [],
  )
  if (met.length === 0) return []
  const keys = new Set(met.map(({ key }) => key))
  const [done, undone] = [unpackStepsOf(undoSteps, keys), unpackStepsOf(redoSteps, keys)]
  const all = met.flatMap(({ key, theirs, ours }): [DocNode, Partial<NodeChange>][] => {
    const node = doc.node(key)
    const due: Record<string, unknown> = {}
    for (const name of changedFieldNames(theirs)) {
      const field = name as keyof NodeChange
      const value = theirs[field]
      const newest = (steps: readonly UnpackedStep[], isMeant: (after: unknown) => boolean = () => true) =>
        steps.findLast((step) => {
          const sides = valuesAroundStep(step, key, field)
          return !!sides && isMeant(sides.after)
        })
      const isNow = (after: unknown) => !!node && deepEqual(after, node.rec[field])
      const made = newest(done, (after) => deepEqual(after, ours[field]))
      const back = made ? undefined : newest(undone)
      if (back && isNow(valuesAroundStep(back, key, field)!.after)) {
        replaceStepValue(back, key, field, 'after', value)
        due[field] = value
        continue
      }
      // a step that was merged from several ones only contains the last value, so search for the current value as well
      const step = made ?? newest(done, isNow)
      if (step) replaceStepValue(step, key, field, 'before', value)
    }
    return node && Object.keys(due).length > 0 ? [[node, due as Partial<NodeChange>]] : []
  })
  saveUnpackedSteps([...done, ...undone])
  return all
}

/**
 * Returns the values of a step that undo didn't restore, because other users have overwritten them. For example, the
 * step changed the opacity from 100 % to 50 %, and another user then set 80 %. Undo leaves the 80 %, but the other
 * user's application must be notified: if this user also undoes their change, the opacity must become 100 %, and not 50
 * %. `theirs` contains the old values without a layer id, so that former versions of the application ignore it.
 *
 * The same applies to a layer that both users have moved to other parents. Its parent and transform belong together, so
 * they are in an entry of their own, with the layer's id in `layerKey`. Former versions ignore such entries.
 */
export function findValuesOverwrittenSince(
  doc: Doc,
  undoneEdits: Edits,
  undoLog: IndexedChangeLog,
): Overruled[] {
  const found: Overruled[] = []
  for (const [key, { before, after, laid }] of undoneEdits) {
    const node = before && after && doc.node(key)
    if (!node) continue
    const { rec, parent } = node
    if (
      hasOtherParent(before, after) &&
      hasOtherParent(rec, after) &&
      !undoLog.get(node)?.before.parentIndex
    ) {
      const parentId = after.parentIndex!.guid
      // if the step created the parent, and undo has kept it for the other user's layers, the layer may return to it
      if (!undoneEdits.get(guidKey(parentId))?.created || !doc.node(parentId))
        found.push({ theirs: positionOf(before), ours: { layerKey: node.guid, ...positionOf(after) } })
    }
    const own = (Object.keys(before) as (keyof NodeChange)[]).filter(
      (field) => field !== 'editInfo' && !laid?.includes(field),
    )
    const left = own.filter((field) => {
      // variable bindings are a merged list, but belong to the values that they replace
      if (!isReplacedAsWhole(field) && field !== 'parameterConsumptionMap') return false
      const isBack = field in (undoLog.get(node)?.before ?? {})
      return (
        !isBack &&
        !deepEqual(rec[field], after[field]) &&
        !isChangedOnlyByLayout(rec, parent?.rec, after, field)
      )
    })
    const valuesOf = (fields: typeof own, of: Partial<NodeChange>) =>
      Object.fromEntries(fields.map((field) => [field, of[field]]))
    if (left.length === 0 || !areIndependent(valuesOf(own, after))) continue
    const clearedFields = left.filter((field) => before[field] == null).map((field) => fieldIdOf(field))
    found.push({
      theirs: { ...valuesOf(left, before), clearedFields },
      ours: { guid: node.guid, ...valuesOf(left, after) },
    })
  }
  return found
}

const positionOf = ({ parentIndex, transform }: Partial<NodeChange>) => ({ parentIndex, transform })

const fieldIdOf = (field: string) => MODEL.definition('NodeChange').byName.get(field)!.value

/**
 * Selects the notifications that another user has undone a change whose values this user had already overwritten.
 * `ours` contains the undone values, and `theirs` the values from before the undone change.
 */
function findUndoneValues(doc: Doc, overruled: readonly Overruled[]) {
  return overruled.flatMap(({ theirs = {}, ours = {} }) => {
    const node = doc.node(ours.guid)
    return node && !theirs.guid ? [{ node, theirs, ours }] : []
  })
}

/**
 * Runs when another user has undone a value that this user had overwritten. For example, the other user changed the
 * opacity from 100 % to 50 %, and this user then set 80 %. Undo of this user's step must now restore 100 %, and not 50
 * %. There may be thousands of layers.
 */
export function skipUndoneValuesOnUndo(
  doc: Doc,
  history: readonly Step[],
  overruled: readonly Overruled[],
): void {
  skipUndonePositions(doc, history, overruled)
  const taken = findUndoneValues(doc, overruled)
  if (taken.length === 0) return
  const steps = unpackStepsOf(history, new Set(taken.map(({ node }) => node.key)))
  for (const { node, theirs, ours } of taken)
    for (const name of changedFieldNames(theirs)) {
      const field = name as keyof NodeChange
      const own = steps.flatMap((step) => {
        const sides = valuesAroundStep(step, node.key, field)
        return sides ? [{ step, ...sides }] : []
      })
      let at = own.length - 1
      if (at < 0 || !deepEqual(own[at]!.after, node.rec[field])) continue
      while (at > 0 && deepEqual(own[at]!.before, own[at - 1]!.after)) at--
      const { step, before } = own[at]!
      if (deepEqual(before, ours[field])) replaceStepValue(step, node.key, field, 'before', theirs[field])
    }
  saveUnpackedSteps(steps)
}

/**
 * Runs when another user has undone the move of a layer to another parent, after this user had moved the layer on. Undo
 * of this user's step must now return the layer to its position from before both moves.
 */
function skipUndonePositions(doc: Doc, history: readonly Step[], overruled: readonly Overruled[]) {
  const moved = overruled.flatMap(({ theirs = {}, ours = {} }) => {
    const node = doc.node(ours.layerKey)
    return node && doc.node(theirs.parentIndex?.guid) ? [{ node, theirs, ours }] : []
  })
  if (moved.length === 0) return
  const steps = unpackStepsOf(history, new Set(moved.map(({ node }) => node.key)))
  const formerParents = new Set<GuidText>()
  for (const { node, theirs, ours } of moved) {
    const step = steps.findLast(({ edits }) => {
      const { before = {}, after = {} } = edits.get(node.key) ?? {}
      return hasOtherParent(before, after) && deepEqual(positionOf(before), positionOf(ours))
    })
    if (!step) continue
    const { left, ...edit } = step.edits.get(node.key)!
    const group = groupMovedOutOf(node, theirs)
    step.edits.set(node.key, {
      ...edit,
      before: { ...edit.before, ...positionOf(theirs) },
      ...(group && { left: describeFormerParent(group, step) }),
    })
    step.isChanged = true
    step.step.skipsOthersMove = true
    formerParents.add(guidKey(ours.parentIndex!.guid))
  }
  // if a step deleted a group because its last layer left, and undo returns no layer to it, the group stays deleted
  for (const { edits } of steps)
    for (const key of formerParents) {
      const isEmptied = isGroup(edits.get(key)?.removed ?? {})
      if (isEmptied && ![...edits.values()].some((edit) => isReturnedTo(key, edit))) edits.delete(key)
    }
  saveUnpackedSteps(steps)
}

const isReturnedTo = (parentId: GuidText, { before, removed }: NodeEdit): boolean => {
  const { parentIndex } = removed ?? before ?? {}
  return !!parentIndex && guidKey(parentIndex.guid) === parentId
}

/**
 * Runs when two users have undone their changes of the same field at the same time. For example, the other user had
 * changed the opacity from 100 % to 50 %, and this user had then set 80 %. This user's undo has restored 50 %, which
 * the other user has just undone, so 100 % must be set now. Returns such fields by node.
 */
export function replaceUndoneValues(
  doc: Doc,
  redoSteps: readonly Step[],
  overruled: readonly Overruled[],
): [DocNode, Partial<NodeChange>][] {
  const taken = findUndoneValues(doc, overruled)
  if (taken.length === 0) return []
  const steps = unpackStepsOf(redoSteps, new Set(taken.map(({ node }) => node.key)))
  const all = taken.map(({ node, theirs, ours }): [DocNode, Partial<NodeChange>] => {
    const due: Record<string, unknown> = {}
    for (const name of changedFieldNames(theirs)) {
      const field = name as keyof NodeChange
      const step = steps.findLast((each) => valuesAroundStep(each, node.key, field))
      const isBack = step && deepEqual(valuesAroundStep(step, node.key, field)!.after, ours[field])
      if (!isBack || !deepEqual(node.rec[field], ours[field])) continue
      replaceStepValue(step, node.key, field, 'after', theirs[field])
      due[field] = theirs[field]
    }
    return [node, due]
  })
  saveUnpackedSteps(steps)
  return all.filter(([, due]) => Object.keys(due).length > 0)
}
