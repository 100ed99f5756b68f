import { isNear, sameValue } from '../../src/shared/document/index.ts'
import { isFlow } from '../../src/shared/document/kinds.ts'
import { invert, multiply, storedMatrix } from '../../src/shared/geometry/matrix.ts'
import { isInFlow, type SizingNode } from '../../src/shared/geometry/sizing.ts'
import { guidKey, type Matrix, type NodeChange, type Vector } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import type { Trace } from '../doc/trace.ts'
import { type Edits, type NodeEdit, originalOf, spaceOf, spacesIn } from './change.ts'
import { KeptEdits } from './kept.ts'
import { cornerOfLeft, isElsewhere } from './others.ts'
import type { Step } from './steps.ts'

/*
 * Somebody makes a row of some layers and lets them out of it again, and a colleague moves one. The first undo brings the row
 * back, which puts the layer into its order. The next one ends it, and the layer lies where the colleague left it. So does one
 * that the colleague made there.
 */

/** A layer that somebody moved while no flow held it, or resized while it was none. */
interface Freed {
  key: string
  /** The flow that it lies in again, or is. */
  flow: string
  /** On its page. */
  place?: Matrix
  size?: Vector
}

const isBegun = ({ before, after }: NodeEdit = {}) => !isFlow(before?.stackMode) && isFlow(after?.stackMode)
const isEnded = ({ before, after }: NodeEdit) => isFlow(before?.stackMode) && !isFlow(after?.stackMode)

/** Once a step is taken back: `next` are the steps that may follow it, the first of them last. */
export function keepFreed(doc: Doc, made: Edits, undone: Trace, next: readonly Step[]): void {
  const found = new Map<Step, Freed[]>()
  for (const freed of freedSince(doc, made, undone)) {
    const { key, flow } = freed
    const held = next.findLast(
      ({ edits }) =>
        isBegun(edits.whole.get(flow)) ||
        edits.placed.some((each) => each.key === key && guidKey(each.from) !== flow),
    )
    if (!held) continue
    const known = found.get(held)
    if (known) known.push(freed)
    else found.set(held, [freed])
  }
  for (const [step, freed] of found) step.edits = new KeptEdits(withFreed(doc, step.edits.unpack(), freed))
}

const recordBefore = (node: DocNode, undone: Trace): NodeChange => {
  const notes = undone.get(node)
  return notes ? originalOf(node, notes) : node.rec
}

function freedSince(doc: Doc, made: Edits, undone: Trace): Freed[] {
  const found: Freed[] = []
  /** `left` is where the step left it: nowhere if it only came since. */
  const note = (key: string, around: DocNode | null, left?: Matrix) => {
    const node = doc.node(key)
    if (!node?.parent || !around) return
    if (!isInFlow(node.rec as SizingNode, node.parent.rec as SizingNode)) return
    const was = recordBefore(node, undone)
    // a flow that held it there pushed it: nobody moved it
    if (isInFlow(was as SizingNode, recordBefore(around, undone) as SizingNode)) return
    const place = was.transform
    if (place && !(left && isNear(place, left)))
      found.push({ key, flow: node.parent.key, place: multiply(spaceOf(around), place) })
  }
  /** A flow in which it lies again may stretch it. */
  const noteSize = (key: string, left: Vector | undefined) => {
    const node = doc.node(key)
    const size = node && undone.get(node)?.before.size
    if (!size || !node.parent || (left && sameValue(size, left))) return
    if (isInFlow(node.rec as SizingNode, node.parent.rec as SizingNode))
      found.push({ key, flow: node.parent.key, size })
  }
  for (const [key, edit] of made) {
    const { still, before, after } = edit
    if (still && isEnded(edit)) {
      const node = doc.node(key)
      for (const child of node?.nodes ?? [])
        if (child.key in still || !made.has(child.key)) note(child.key, node, still[child.key])
      const size = node && (undone.get(node)?.before.size ?? node.rec.size)
      if (size && !sameValue(size, after!.size)) found.push({ key, flow: key, size })
    }
    const home = before?.parentIndex && after?.parentIndex
    if (!home || !isElsewhere(before, after)) continue
    note(key, doc.node(home.guid), after.transform)
    noteSize(key, after.size)
  }
  return found
}

/** The same step as if it had found the layers so. */
function withFreed(doc: Doc, edits: Edits, freed: readonly Freed[]): Edits {
  for (const { key, flow, place, size } of freed) {
    const [edit, holder] = [edits.get(key), edits.get(flow)]
    if (size && !(edit?.created || edit?.removed)) {
      const after = { size: doc.node(key)!.rec.size, ...edit?.after }
      edits.set(key, { ...edit, before: { ...edit?.before, size }, after })
    }
    const home = doc.node(edit?.before?.parentIndex?.guid ?? flow)
    if (!place || !home) continue
    const corner = edit?.left ? cornerOfLeft(edit.left, spacesIn(doc)) : spaceOf(home)
    const transform = storedMatrix(multiply(invert(corner), place))
    if (edit?.before && 'transform' in edit.before)
      edits.set(key, { ...edit, before: { ...edit.before, transform } })
    else if (holder?.still) edits.set(flow, { ...holder, still: { ...holder.still, [key]: transform } })
  }
  return edits
}
