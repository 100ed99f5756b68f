import { fieldsOfChange, sameValue } from '../../src/shared/document/index.ts'
import type { NodeChange, Overruled } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import type { Step } from './steps.ts'

/** The newest step that wrote a layer's field, and left it as `isMeant` says. */
function newest(
  steps: readonly Step[],
  guid: NonNullable<NodeChange['guid']>,
  field: string,
  isMeant: (after: unknown) => boolean = () => true,
): Step | undefined {
  return steps.findLast(({ edits }) => {
    const sides = edits.sidesOf(guid, field)
    return !!sides && isMeant(sides.after)
  })
}

/**
 * A colleague gave a layer other values at the same moment as this person, whose own count: the step that gave those now
 * goes back to the colleague's. Answers the values that are due at once, since the person's are undone already.
 */
export function keepOverruled(
  doc: Doc,
  undo: readonly Step[],
  redo: readonly Step[],
  { theirs = {}, ours }: Overruled,
): [DocNode, Partial<NodeChange>] | null {
  const { guid } = theirs
  // without a value of this person's it only tells where a layer was made, or that it was deleted there
  if (!guid || !ours) return null
  const node = doc.node(guid)
  const due: Record<string, unknown> = {}
  for (const name of fieldsOfChange(theirs)) {
    const field = name as keyof NodeChange
    const value = theirs[field]
    const isNow = (after: unknown) => !!node && sameValue(after, node.rec[field])
    const made = newest(undo, guid, field, (after) => sameValue(after, ours[field]))
    const undone = made ? undefined : newest(redo, guid, field)
    if (undone && isNow(undone.edits.sidesOf(guid, field)!.after)) {
      undone.edits = undone.edits.withSide(guid, field, 'after', value)
      due[field] = value
      continue
    }
    // a run of steps in one only has the last of their values
    const step = made ?? newest(undo, guid, field, isNow)
    if (step) step.edits = step.edits.withSide(guid, field, 'before', value)
  }
  return node && Object.keys(due).length > 0 ? [node, due as Partial<NodeChange>] : null
}
