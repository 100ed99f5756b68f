import { deletedLayersIn } from '../../src/shared/document/index.ts'
import {
  type GuidText,
  guidKey,
  type Message,
  type NodeChange,
  type ParentIndex,
} from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import type { Step } from './steps.ts'

/*
 * Undo of a deletion after other users have worked in the deleted frame. Layers that they deleted in it stay deleted,
 * and layers that they added to it are in the frame again.
 */

/** Returns the newest undo step that deleted a layer, and can therefore restore it. */
type FindRemovingStep = (key: GuidText) => Step | undefined

const parentIdOf = ({ parentIndex }: NodeChange = {}) => (parentIndex ? guidKey(parentIndex.guid) : '')

/**
 * Removes layers from this user's deletion steps if another user has deleted the same layers individually, and not with
 * the whole frame. Undo then restores the frame without them, because only the other user's undo may bring them back.
 */
export function skipOthersDeletionsOnUndo(message: Message, findRemovingStep: FindRemovingStep): void {
  const gone = deletedLayersIn(message)
  for (const { theirs } of message.overruled ?? [])
    if (theirs?.phase === 'REMOVED') gone.add(guidKey(theirs.guid!))
  const theirs = new Map<Step, Set<GuidText>>()
  for (const key of gone) {
    const step = findRemovingStep(key)
    if (!step) continue
    const { whole } = step.edits
    let top = key
    for (let up = parentIdOf(whole.get(top)?.removed); gone.has(up) && up !== key; ) {
      top = up
      up = parentIdOf(whole.get(top)?.removed)
    }
    if (!whole.get(parentIdOf(whole.get(top)?.removed))?.removed) continue
    const keys = theirs.get(step)
    if (keys) keys.add(key)
    else theirs.set(step, new Set([key]))
  }
  for (const [step, keys] of theirs)
    step.edits = step.edits.withObjectEdits(new Map([...step.edits.whole].filter(([key]) => !keys.has(key))))
}

type IntendedPlace = Pick<NodeChange, 'transform'> & { parentIndex: ParentIndex }

/**
 * Handles a layer that another user has put into a parent which this user has deleted. Adds the layer to the step that
 * deleted the parent: undo then restores the parent and moves the layer into it, unless the layer was moved elsewhere
 * in the meantime.
 */
function returnToParentOnUndo(
  { key, rec }: DocNode,
  intendedPlace: IntendedPlace,
  findRemovingStep: FindRemovingStep,
) {
  const step = findRemovingStep(guidKey(intendedPlace.parentIndex.guid))
  if (!step || step.edits.whole.has(key)) return
  const after = { parentIndex: rec.parentIndex, transform: rec.transform }
  step.edits = step.edits.withObjectEdits(
    new Map(step.edits.whole).set(key, { before: intendedPlace, after }),
  )
}

/**
 * Layers that other users have put into a parent which is deleted here. Merging soon moves such a layer out of the
 * missing parent. Until then, this remembers the intended parent, so that undo of the deletion can return the layer to
 * it.
 */
export class LayersWithDeletedParent {
  readonly #places = new Map<GuidText, IntendedPlace>()

  /** Processes another user's change after it was applied to the document. */
  processRemoteChange(
    doc: Doc,
    { sessionID, nodeChanges = [], overruled = [] }: Message,
    findRemovingStep: FindRemovingStep,
  ): void {
    const rehoused = new Set<GuidText>()
    for (const { theirs: { guid, parentIndex, transform } = {} } of overruled) {
      if (!guid || !parentIndex) continue
      this.#places.set(guidKey(guid), { parentIndex, transform })
      rehoused.add(guidKey(guid))
    }
    for (const { guid, phase, parentIndex, transform } of nodeChanges) {
      if (!guid || !parentIndex || phase === 'REMOVED') continue
      const key = guidKey(guid)
      const node = doc.node(guid)
      if (!node) continue
      if (!doc.node(parentIndex.guid)) {
        // a change without a transform only reorders a layer that was already in this parent for its author, so there
        // is nothing to remember
        const isPut = phase === 'CREATED' || transform
        if (isPut && findRemovingStep(guidKey(parentIndex.guid)))
          this.#places.set(key, { parentIndex, transform })
        continue
      }
      const home = this.#places.get(key)
      this.#places.delete(key)
      // a message without a session id comes from merging, which moves layers out of missing parents; other messages
      // are decisions of a user
      if (home && (!sessionID || rehoused.has(key))) returnToParentOnUndo(node, home, findRemovingStep)
    }
  }

  clear(): void {
    this.#places.clear()
  }
}
