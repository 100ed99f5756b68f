import { fieldsOfChange, sameValue, standAlone } from '../../src/shared/document/index.ts'
import { MODEL, type NodeChange, type Overruled } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import type { Trace } from '../doc/trace.ts'
import type { Edits } from './change.ts'
import { KeptEdits } from './kept.ts'
import { followsLayout } from './others.ts'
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

/**
 * What stays of a step that was undone, since somebody else has written over it. Nothing changes by that, but their own undo is
 * to go back to what was before both. No earlier build takes it for more, since `theirs` names no layer.
 */
export function writtenOver(doc: Doc, made: Edits, undone: Trace): Overruled[] {
  const found: Overruled[] = []
  for (const [key, { before, after, laid }] of made) {
    const node = before && after && doc.node(key)
    if (!node) continue
    const { rec, parent } = node
    const own = (Object.keys(before) as (keyof NodeChange)[]).filter(
      (field) => field !== 'editInfo' && !laid?.includes(field),
    )
    const left = own.filter((field) => {
      const isBack = field in (undone.get(node)?.before ?? {}) || sameValue(rec[field], before[field])
      return !isBack && !sameValue(rec[field], after[field]) && !followsLayout(rec, parent?.rec, after, field)
    })
    const valuesOf = (fields: typeof own, of: Partial<NodeChange>) =>
      Object.fromEntries(fields.map((field) => [field, of[field]]))
    if (left.length === 0 || !standAlone(valuesOf(own, after))) continue
    const clearedFields = left.filter((field) => before[field] == null).map((field) => idOf(field))
    found.push({
      theirs: { ...valuesOf(left, before), clearedFields },
      ours: { guid: node.guid, ...valuesOf(left, after) },
    })
  }
  return found
}

const idOf = (field: string) => MODEL.def('NodeChange').byName.get(field)!.value

/**
 * Where this person's values stand over some that a colleague has taken back, undo goes to what was before those. They may
 * have done that to thousands of layers at once.
 */
export function passTakenBack(doc: Doc, history: readonly Step[], overruled: readonly Overruled[]): void {
  const taken = overruled.flatMap(({ theirs = {}, ours = {} }) => {
    const node = doc.node(ours.guid)
    return node && !theirs.guid ? [{ node, theirs, ours }] : []
  })
  if (taken.length === 0) return
  const keys = new Set(taken.map(({ node }) => node.key))
  const steps = history.flatMap((step) =>
    step.edits.touches(keys) ? [{ step, edits: step.edits.unpack(), isChanged: false }] : [],
  )
  for (const { node, theirs, ours } of taken)
    for (const name of fieldsOfChange(theirs)) {
      const field = name as keyof NodeChange
      const own = steps.flatMap((each) => {
        const { before, after, laid } = each.edits.get(node.key) ?? {}
        if (!before || !after || !(field in before) || laid?.includes(field)) return []
        return [{ each, before, after }]
      })
      let at = own.length - 1
      if (at < 0 || !sameValue(own[at]!.after[field], node.rec[field])) continue
      while (at > 0 && sameValue(own[at]!.before[field], own[at - 1]!.after[field])) at--
      const { each, before } = own[at]!
      if (!sameValue(before[field], ours[field])) continue
      const edit = each.edits.get(node.key)!
      each.edits.set(node.key, { ...edit, before: { ...before, [field]: theirs[field] } })
      each.isChanged = true
    }
  for (const { step, edits, isChanged } of steps) if (isChanged) step.edits = new KeptEdits(edits)
}
