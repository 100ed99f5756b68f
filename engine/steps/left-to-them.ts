import { removedIn } from '../../src/shared/document/index.ts'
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
 * Somebody deletes a frame while a colleague is at work in it. Undo brings the frame back with what they made of it: what
 * they deleted there stays theirs, and what they drew there lies in it.
 */

type Removal = (key: GuidText) => Step | undefined

const parentOf = ({ parentIndex }: NodeChange = {}) => (parentIndex ? guidKey(parentIndex.guid) : '')

/** A layer that a colleague deleted by itself only went along with the frame: it's their undo that brings it back. */
export function leaveRemoved(message: Message, removal: Removal): void {
  const gone = removedIn(message)
  for (const { theirs } of message.overruled ?? [])
    if (theirs?.phase === 'REMOVED') gone.add(guidKey(theirs.guid!))
  const theirs = new Map<Step, Set<GuidText>>()
  for (const key of gone) {
    const step = removal(key)
    if (!step) continue
    const { whole } = step.edits
    let top = key
    for (let up = parentOf(whole.get(top)?.removed); gone.has(up) && up !== key; ) {
      top = up
      up = parentOf(whole.get(top)?.removed)
    }
    if (!whole.get(parentOf(whole.get(top)?.removed))?.removed) continue
    const keys = theirs.get(step)
    if (keys) keys.add(key)
    else theirs.set(step, new Set([key]))
  }
  for (const [step, keys] of theirs)
    step.edits = step.edits.withWhole(new Map([...step.edits.whole].filter(([key]) => !keys.has(key))))
}

type Home = Pick<NodeChange, 'transform'> & { parentIndex: ParentIndex }

/** The step that removed what a layer was made in puts it there when it is undone, if it still lies where it does now. */
function takeHome({ key, rec }: DocNode, before: Home, removal: Removal) {
  const step = removal(guidKey(before.parentIndex.guid))
  if (!step || step.edits.whole.has(key)) return
  const after = { parentIndex: rec.parentIndex, transform: rec.transform }
  step.edits = step.edits.withWhole(new Map(step.edits.whole).set(key, { before, after }))
}

/** What colleagues put into layers that are deleted here, until merging has found it a place outside. */
export class Homeless {
  readonly #places = new Map<GuidText, Home>()

  met(doc: Doc, { sessionID, nodeChanges = [], overruled = [] }: Message, removal: Removal): void {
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
        // without a position the layer was only reordered, by somebody who still saw it there
        const isPut = phase === 'CREATED' || transform
        if (isPut && removal(guidKey(parentIndex.guid))) this.#places.set(key, { parentIndex, transform })
        continue
      }
      const home = this.#places.get(key)
      this.#places.delete(key)
      // merging speaks for nobody: otherwise somebody put it there
      if (home && (!sessionID || rehoused.has(key))) takeHome(node, home, removal)
    }
  }

  clear(): void {
    this.#places.clear()
  }
}
