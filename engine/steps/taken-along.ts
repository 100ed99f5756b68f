import { removedIn, sameValue } from '../../src/shared/document/index.ts'
import { IDENTITY, multiply, storedMatrix } from '../../src/shared/geometry/matrix.ts'
import { groupBy } from '../../src/shared/group-by.ts'
import { type GuidText, guidKey, type Message, type NodeChange } from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import { type Edits, type NodeEdit, spaceOf } from './change.ts'
import { KeptEdits } from './kept.ts'
import { isElsewhere } from './others.ts'
import type { Step } from './steps.ts'

/**
 * Somebody puts a layer into a frame, and a colleague deletes that with all that lies in it. Had it never gone in there, it
 * would still be: undo brings it back to where it was. So what goes that way is kept.
 */
export class TakenAlong {
  readonly #layers = new Map<GuidText, NodeChange>()

  /** A colleague's change is about to be applied. */
  meet(doc: Doc, message: Message, histories: Iterable<readonly Step[]>): void {
    const gone = removedIn(message)
    if (gone.size === 0) return
    if (this.#layers.size > 0) for (const key of gone) this.#layers.delete(key)
    for (const { edits } of [...histories].flat())
      for (const { key } of edits.placed) {
        const node = gone.has(key) && doc.node(key)
        if (node && node.parent && gone.has(node.parent.key)) this.#keep(node)
      }
  }

  #keep(top: DocNode) {
    const tree = [top]
    for (const node of tree) {
      this.#layers.set(node.key, node.rec)
      tree.push(...node.nodes, ...node.motion)
    }
  }

  /** Before a step is undone: what it put into something that is gone lies where it lay, if that is there. */
  putBack(doc: Doc, edits: Edits): Returned {
    const returned: Returned = new Map()
    const left = new Set<GuidText>()
    for (const [key, edit] of edits) {
      const rec = this.#layers.get(key)
      if (!rec || doc.node(key)) continue
      if (isBackFrom(rec, edit, edits) && doc.node(edit.before!.parentIndex!.guid)) {
        const { parentIndex, transform } = edit.before!
        for (const node of this.#putTree(doc, { ...rec, parentIndex, transform })) returned.set(node, null)
        returned.set(doc.node(key)!, edit)
        continue
      }
      const undone = withoutStep(rec, edit, this.#layers)
      if (isElsewhere(rec, undone)) left.add(guidKey(rec.parentIndex!.guid))
      this.#layers.set(key, undone)
    }
    // a group that the step made of them
    for (const { parentIndex } of left.size > 0 ? this.#layers.values() : [])
      left.delete(guidKey(parentIndex!.guid))
    for (const key of left) if (edits.get(key)?.created) this.#layers.delete(key)
    return returned
  }

  /**
   * Once a step is undone: layers that it had taken out of one that is gone now, or deleted in there, lie beside it. They go
   * back into that as soon as an earlier step of `next` brings it back, or where it would lie if that only moved it.
   */
  handOn(doc: Doc, made: Edits, next: readonly Step[]): void {
    const steps = new Map<GuidText, Step | undefined>()
    let movers: ReturnType<typeof moversIn> | undefined
    // there may be thousands of layers
    const opened = new Map<Step, Edits>()
    for (const [key, { removed, before, after = {}, left }] of made) {
      const [node, old] = [doc.node(key), removed ?? before]
      if (!node?.parent || !old?.parentIndex || doc.node(old.parentIndex.guid)) continue
      // it lies in what a group lay in that is gone
      const isBack = removed || left?.around?.of === node.parent.key
      if (!isBack && isElsewhere(node.rec, after)) continue
      const home = guidKey(old.parentIndex.guid)
      if (!steps.has(home)) steps.set(home, this.#moverOf(home, next))
      movers ??= moversIn(next)
      const mover = movers.get(key)
      const step = mover?.into === home ? mover.step : steps.get(home)
      if (!step) continue
      const edits = opened.get(step) ?? step.edits.unpack()
      opened.set(step, edits)
      const own = edits.get(key)
      if (own?.before?.parentIndex) {
        // the step that had put it in there takes it from where it lies now
        const { parentIndex, transform } = node.rec
        if (mover?.into === home)
          edits.set(key, {
            ...own,
            after: { ...own.after, parentIndex, transform },
            corner: spaceOf(node.parent),
          })
        continue
      }
      const { parentIndex, transform } = node.rec
      edits.set(key, {
        before: {
          ...(this.#layers.has(home) ? placeOf(old) : placeIn(edits.get(home)!, old)),
          ...own?.before,
        },
        after: { ...own?.after, parentIndex, transform },
        corner: spaceOf(node.parent),
        ...(left && { left }),
      })
    }
    for (const [step, edits] of opened) step.edits = new KeptEdits(edits)
  }

  /** The last step that put a layer, or what it lay in when it went, into something else. */
  #moverOf(key: GuidText, steps: readonly Step[]): Step | undefined {
    const around = this.#layers.has(key) ? this.#around(key) : new Set([key])
    return steps.findLast(({ edits }) => edits.placed.some((each) => each.into && around.has(each.key)))
  }

  /** A layer that is kept here, and those that it lay in. */
  #around(key: GuidText): ReadonlySet<GuidText> {
    const around = new Set<GuidText>()
    for (let up = this.#layers.get(key); up && !around.has(guidKey(up.guid!)); ) {
      around.add(guidKey(up.guid!))
      up = this.#layers.get(guidKey(up.parentIndex!.guid))
    }
    return around
  }

  #putTree(doc: Doc, top: NodeChange): DocNode[] {
    const inside = groupBy([...this.#layers.values()], ({ parentIndex }) => guidKey(parentIndex!.guid))
    const tree = [top]
    for (const { guid } of tree) tree.push(...(inside.get(guidKey(guid!)) ?? []))
    return tree.map((rec) => {
      this.#layers.delete(guidKey(rec.guid!))
      return doc.put(rec)
    })
  }

  clear(): void {
    this.#layers.clear()
  }
}

/** By layer, the last step that put it into something else, and what that was. */
const moversIn = (steps: readonly Step[]): ReadonlyMap<GuidText, { step: Step; into: GuidText }> =>
  new Map(
    steps.flatMap((step) =>
      step.edits.placed.flatMap(({ key, into }) =>
        into ? [[key, { step, into: guidKey(into) }] as const] : [],
      ),
    ),
  )

const placeOf = ({ parentIndex, transform }: Partial<NodeChange>) => ({ parentIndex, transform })

/** Where a layer would lie that was in one which a step moved, had it lain beside that before. */
function placeIn({ before = {} }: NodeEdit, { transform = IDENTITY }: Partial<NodeChange>) {
  const place = multiply(before.transform ?? IDENTITY, transform)
  return { parentIndex: before.parentIndex, transform: storedMatrix(place) }
}

/** The layers that came back with a step's undo, and what the step had done to those that it had moved. */
type Returned = Map<DocNode, NodeEdit | null>

/** The way forth again moves them, as the step did: removing them would take them from whoever works on them by then. */
export function asMoved(undone: KeptEdits, returned: Returned): KeptEdits {
  if (returned.size === 0) return undone
  const whole = new Map(undone.whole)
  for (const [{ key, rec, parent }, edit] of returned) {
    whole.delete(key)
    if (!edit || !parent) continue
    const fields = Object.keys(edit.after!) as (keyof NodeChange)[]
    const after = Object.fromEntries(fields.map((field) => [field, rec[field]]))
    whole.set(key, { before: edit.after!, after, laid: edit.laid, corner: spaceOf(parent) })
  }
  return undone.withWhole(whole)
}

/** Whether a step put a layer where it lay last, which wasn't made for it: who deletes a new group means what is in it. */
function isBackFrom(rec: NodeChange, { before, after }: NodeEdit, edits: Edits): boolean {
  if (!before?.parentIndex || !after?.parentIndex || !isElsewhere(before, after)) return false
  return !isElsewhere(rec, after) && !edits.get(guidKey(after.parentIndex.guid))?.created
}

/** What else is undone of a layer meanwhile doesn't come back with it. `kept` are all that went along. */
function withoutStep(
  rec: NodeChange,
  { before = {}, after = {} }: NodeEdit,
  kept: ReadonlyMap<GuidText, NodeChange>,
): NodeChange {
  const fields = Object.keys(before) as (keyof NodeChange)[]
  const isStanding = (field: keyof NodeChange) => sameValue(rec[field], after[field])
  const home = before.parentIndex && guidKey(before.parentIndex.guid)
  // its old place counts from what it lay in
  const isBack = !home || (kept.has(home) && isStanding('parentIndex') && isStanding('transform'))
  const isOfPlace = (field: keyof NodeChange) => field === 'parentIndex' || field === 'transform'
  const standing = fields.filter((field) => isStanding(field) && (isBack || !isOfPlace(field)))
  return { ...rec, ...Object.fromEntries(standing.map((field) => [field, before[field]])) }
}
