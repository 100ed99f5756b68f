import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import { FieldGroup } from '../engine.ts'
import type { Layer } from '../layer.ts'

/** Texts that are being edited. They show all of their text, even if they are normally truncated to their box. */
const untruncated = new WeakSet<object>()

/**
 * Returns the object that represents a text in `untruncated`. A layer inside an instance is recreated when needed, so
 * its shown record is used instead, which stays the same until the next change.
 */
const untruncatedKeyOf = (text: Layer): object => (text.containingInstance && text.visibleRecord) || text

export const isShownUntruncated = (text: Layer) => untruncated.has(untruncatedKeyOf(text))

/**
 * Shows the whole text of a truncated layer while it is being edited. Call `showText` again after each change, and
 * `restoreTruncation` when editing ends.
 */
export class UntruncatedText {
  #key: object | null = null

  constructor(readonly doc: Doc) {}

  showText(layer: Layer) {
    const key = untruncatedKeyOf(layer)
    if (key === this.#key) return
    if (this.#key) untruncated.delete(this.#key)
    untruncated.add((this.#key = key))
    this.#redraw(layer)
  }

  restoreTruncation(layer: Layer) {
    if (this.#key) untruncated.delete(this.#key)
    this.#key = null
    this.#redraw(layer)
  }

  #redraw(text: Layer) {
    if (text.get('textTruncation') !== 'ENDING') return
    text.redraw?.()
    let top = text
    while (top.containingInstance) top = top.containingInstance
    this.doc.markChanged(top as DocNode, FieldGroup.TEXT)
  }
}
