import { isNear } from '../../src/shared/document/index.ts'
import { isFlow } from '../../src/shared/document/kinds.ts'
import type { Matrix } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { Trace } from '../doc/trace.ts'
import type { Edits, NodeEdit } from './change.ts'
import { KeptEdits } from './kept.ts'
import type { Step } from './steps.ts'

/*
 * Somebody makes a row of a frame and a frame of it again, and a colleague moves a layer in there. The first undo brings the
 * row back, which puts the layer into its order. The next one ends it, and the layer lies where the colleague left it.
 */

const isBegun = ({ before, after }: NodeEdit = {}) => !isFlow(before?.stackMode) && isFlow(after?.stackMode)
const isEnded = ({ before, after }: NodeEdit) => isFlow(before?.stackMode) && !isFlow(after?.stackMode)

/** Once a step is taken back: `next` are the steps that may follow it, the first of them last. */
export function keepFreed(doc: Doc, step: KeptEdits, undone: Trace, next: readonly Step[]): void {
  for (const [holder, edit] of step.whole) {
    if (!edit.still || !isEnded(edit)) continue
    const places = movedSince(doc, edit.still, undone)
    const begun = places.size > 0 && next.findLast(({ edits }) => isBegun(edits.whole.get(holder)))
    if (begun) begun.edits = new KeptEdits(withPlaces(begun.edits.unpack(), holder, places))
  }
}

/** Where layers lay that somebody moved after a step had left them. */
function movedSince(doc: Doc, still: NonNullable<NodeEdit['still']>, undone: Trace): Map<string, Matrix> {
  const places = new Map<string, Matrix>()
  for (const [key, left] of Object.entries(still)) {
    const node = doc.node(key)
    const place = node && (undone.get(node)?.before.transform ?? node.rec.transform)
    if (place && left && !isNear(place, left)) places.set(key, place)
  }
  return places
}

/** The same step as if it had found layers of a frame there. */
function withPlaces(edits: Edits, holder: string, places: ReadonlyMap<string, Matrix>): Edits {
  const still = { ...edits.get(holder)!.still }
  for (const [key, transform] of places) {
    const edit = edits.get(key)
    if (!edit?.before || !('transform' in edit.before)) still[key] = transform
    else if (!edit.before.parentIndex) edits.set(key, { ...edit, before: { ...edit.before, transform } })
  }
  return edits.set(holder, { ...edits.get(holder), still })
}
