import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import { FieldGroup } from '../engine.ts'
import type { Layer } from '../layer.ts'

/** Texts that are being edited: what is cut short otherwise shows all of its words, past its box. */
const whole = new WeakSet<object>()

/** Inside an instance the record that is shown is what editing and painting have in common; each change makes a new one. */
const keyOf = (text: Layer): object => (text.holder && text.whole) || text

export const isShownWhole = (text: Layer) => whole.has(keyOf(text))

/** Shows all words of a text until `end`. To be told again after each change. */
export class ShownWhole {
  #key: object | null = null

  constructor(readonly doc: Doc) {}

  of(text: Layer) {
    const key = keyOf(text)
    if (key === this.#key) return
    if (this.#key) whole.delete(this.#key)
    whole.add((this.#key = key))
    this.#redraw(text)
  }

  end(text: Layer) {
    if (this.#key) whole.delete(this.#key)
    this.#key = null
    this.#redraw(text)
  }

  #redraw(text: Layer) {
    if (text.get('textTruncation') !== 'ENDING') return
    text.redraw?.()
    let top = text
    while (top.holder) top = top.holder
    this.doc.touch(top as DocNode, FieldGroup.TEXT)
  }
}
