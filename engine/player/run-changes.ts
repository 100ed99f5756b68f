import { changedItemKeys, deepEqual } from '../../src/shared/document/index.ts'
import type { EngineInstance } from '../instance.ts'
import { mergeStepEdits } from '../steps/merge-steps.ts'
import type { Edits, NodeEdit } from '../steps/node-edits.ts'
import type { Write } from '../steps/write.ts'

/** The purpose of a change that a prototype run makes, and the id of the screen or overlay that it belongs to. */
export interface ChangePurpose {
  what: 'variable' | 'mode' | 'state' | 'text' | 'size' | 'guest'
  design?: string
  /** The instance whose variant is changed. */
  layer?: string
  /**
   * Changes with the same key are merged, because a prototype that runs for hours changes the same few things again and
   * again.
   */
  key?: string
}

export interface RunChange {
  readonly tag: ChangePurpose
  edits: Edits
}

/**
 * The changes that a prototype run makes to the local document. They are reverted when the run ends, except for values
 * that another user has changed in the meantime.
 */
export class RunChanges {
  #made: RunChange[] = []

  constructor(readonly it: EngineInstance) {}

  /** Changes the document. Returns null if nothing was changed. */
  write(purpose: ChangePurpose, fn: (write: Write) => void): RunChange | null {
    const edits = this.it.steps.runPrototypeWrite(fn, purpose.what === 'size')
    if (!edits?.size) return null
    const earlier = purpose.key && this.#mergeableChange(purpose.key, edits)
    if (earlier) {
      earlier.edits = mergeStepEdits(this.it.doc, earlier.edits, edits)
      return earlier
    }
    const made = { tag: purpose, edits }
    this.#made.push(made)
    return made
  }

  /** Returns the earlier change that a new one can be merged with. No change in between may affect the same fields. */
  #mergeableChange(key: string, edits: Edits): RunChange | null {
    for (let at = this.#made.length - 1; at >= 0; at--) {
      const made = this.#made[at]!
      if (made.tag.key === key) return someCommonField(made.edits, edits, changedInBetween) ? null : made
      if (someCommonField(made.edits, edits, changesSameItems)) return null
    }
    return null
  }

  revertChange(change: RunChange) {
    const at = this.#made.indexOf(change)
    if (at < 0) return
    this.#made.splice(at, 1)
    this.it.steps.revertPrototypeWrite(change.edits, change.tag.what === 'size')
  }

  /** Reverts all changes with a matching tag, newest first, because later changes may depend on earlier ones. */
  revertChangesWhere(belongs: (tag: ChangePurpose) => boolean) {
    for (const made of this.#made.filter(({ tag }) => belongs(tag)).reverse()) this.revertChange(made)
  }

  /** Calls `fn` while all changes of the run are reverted, for example to save the document without them. */
  withoutRunChanges<T>(fn: () => T): T {
    const { steps } = this.it
    const forth = [...this.#made].reverse().map(({ edits }) => steps.revertPrototypeWrite(edits))
    try {
      return fn()
    } finally {
      for (const edits of forth.reverse()) steps.revertPrototypeWrite(edits)
    }
  }
}

type FieldPredicate = (field: string, earlier: NodeEdit, later: NodeEdit) => boolean

/**
 * Whether `predicate` is true for any field that both changes have in common. Fields computed by layout are ignored.
 */
function someCommonField(first: Edits, second: Edits, predicate: FieldPredicate): boolean {
  for (const [key, later] of second) {
    const earlier = first.get(key)
    if (!earlier) continue
    if (!earlier.before || !later.before) return true
    for (const field in later.before)
      if (field in earlier.before && !later.laid?.includes(field) && predicate(field, earlier, later))
        return true
  }
  return false
}

const valueOf = (fields: object | undefined, name: string) => (fields as Record<string, unknown>)[name]
const itemsOf = (field: string, { before, after }: NodeEdit) =>
  changedItemKeys(field, valueOf(before, field), valueOf(after, field))

const changesSameItems: FieldPredicate = (field, earlier, later) => {
  const items = itemsOf(field, later)
  return !items || itemsOf(field, earlier)!.some((item) => items.includes(item))
}

/**
 * Whether something else changed the field between the two changes. Lists don't count, because merging compares them
 * item by item.
 */
const changedInBetween: FieldPredicate = (field, { after }, { before }) => {
  const [left, found] = [valueOf(after, field), valueOf(before, field)]
  return !deepEqual(left, found) && !changedItemKeys(field, left, found)
}
