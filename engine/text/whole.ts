import { FieldGroup } from '../engine.ts'
import type { Doc, Node } from '../kernel.ts'
import type { Layer } from '../layer.ts'

/** Texts that are being edited: what is cut short otherwise shows all of its words, past its box. */
const whole = new WeakSet<Layer>()

export const isShownWhole = (layer: Layer) => whole.has(layer)

export function showWhole(doc: Doc, text: Node, on: boolean) {
  if (on) whole.add(text)
  else whole.delete(text)
  if (text.get('textTruncation') === 'ENDING') doc.touch(text, FieldGroup.TEXT)
}
