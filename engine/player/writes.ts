import type { EngineInstance } from '../instance.ts'
import type { Edits } from '../steps/change.ts'
import { mergeEdits } from '../steps/undo.ts'
import type { Write } from '../steps/write.ts'

/** What a write of a run is for, and the design that it belongs to. */
export interface Tag {
  what: 'variable' | 'mode' | 'state' | 'text' | 'size' | 'guest'
  design?: string
  /** The layer that it changes. */
  layer?: string
  /** Of writes with one key in a row only the first old value matters. */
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
    const last = this.#made.at(-1)
    if (tag.key && last?.tag.key === tag.key && last.tag.what === tag.what) {
      last.edits = mergeEdits(last.edits, edits)
      return last
    }
    const made = { tag, edits }
    this.#made.push(made)
    return made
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
