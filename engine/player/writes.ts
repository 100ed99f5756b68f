import { changedItems, sameValue } from '../../src/shared/document/index.ts'
import type { EngineInstance } from '../instance.ts'
import type { Edits, NodeEdit } from '../steps/change.ts'
import { mergeEdits } from '../steps/joined.ts'
import type { Write } from '../steps/write.ts'

/** What a write of a run is for, and the design that it belongs to. */
export interface Tag {
  what: 'variable' | 'mode' | 'state' | 'text' | 'size' | 'guest'
  design?: string
  /** The layer that it changes. */
  layer?: string
  /** Writes with one key become one: a prototype that runs for hours changes the same few things. */
  key?: string
}

export interface Made {
  readonly tag: Tag
  edits: Edits
}

/**
 * A run changes its own copy of the document and takes all of it back in the end. What somebody else wrote over it
 * meanwhile stays.
 */
export class Writes {
  #made: Made[] = []

  constructor(readonly it: EngineInstance) {}

  /** Null when nothing came of it. */
  write(tag: Tag, fn: (write: Write) => void): Made | null {
    const edits = this.it.steps.play(fn, tag.what === 'size')
    if (!edits?.size) return null
    const earlier = tag.key && this.#continued(tag.key, edits)
    if (earlier) {
      earlier.edits = mergeEdits(this.it.doc, earlier.edits, edits)
      return earlier
    }
    const made = { tag, edits }
    this.#made.push(made)
    return made
  }

  /** The write that a new one can be part of: nothing since then stands under the new one. */
  #continued(key: string, edits: Edits): Made | null {
    for (let at = this.#made.length - 1; at >= 0; at--) {
      const made = this.#made[at]!
      if (made.tag.key === key) return sharesField(made.edits, edits, isBroken) ? null : made
      if (sharesField(made.edits, edits, overlaps)) return null
    }
    return null
  }

  takeBack(made: Made) {
    const at = this.#made.indexOf(made)
    if (at < 0) return
    this.#made.splice(at, 1)
    this.it.steps.takeBack(made.edits, made.tag.what === 'size')
  }

  /** Newest first, since a later one may stand on an earlier one. */
  takeBackWhere(belongs: (tag: Tag) => boolean) {
    for (const made of this.#made.filter(({ tag }) => belongs(tag)).reverse()) this.takeBack(made)
  }

  /** Shows the document as it is without the run, to whoever stores it. */
  aside<T>(fn: () => T): T {
    const { steps } = this.it
    const forth = [...this.#made].reverse().map(({ edits }) => steps.takeBack(edits))
    try {
      return fn()
    } finally {
      for (const edits of forth.reverse()) steps.takeBack(edits)
    }
  }
}

type Compare = (field: string, earlier: NodeEdit, later: NodeEdit) => boolean

/** Whether that is so for any field that both changed. Layout works its own out again. */
function sharesField(first: Edits, second: Edits, compare: Compare): boolean {
  for (const [key, later] of second) {
    const earlier = first.get(key)
    if (!earlier) continue
    if (!earlier.before || !later.before) return true
    for (const field in later.before)
      if (field in earlier.before && !later.laid?.includes(field) && compare(field, earlier, later))
        return true
  }
  return false
}

const valueOf = (fields: object | undefined, name: string) => (fields as Record<string, unknown>)[name]
const itemsOf = (field: string, { before, after }: NodeEdit) =>
  changedItems(field, valueOf(before, field), valueOf(after, field))

const overlaps: Compare = (field, earlier, later) => {
  const items = itemsOf(field, later)
  return !items || itemsOf(field, earlier)!.some((item) => items.includes(item))
}

/** Somebody else wrote in between; items are told apart when the two become one. */
const isBroken: Compare = (field, { after }, { before }) => {
  const [left, found] = [valueOf(after, field), valueOf(before, field)]
  return !sameValue(left, found) && !changedItems(field, left, found)
}
