import type { EditorController } from '../controller/controller.ts'
import type { Fields } from './handlers.ts'

/** A select's `onPreview`: shows an option on the layers while it rests highlighted, and leaves no step behind. */
export const previewProps =
  <Value>(ed: EditorController, refs: readonly string[], label: string, fieldsOf: (value: Value) => Fields) =>
  (value: Value | null): void => {
    ed.cancelEdit()
    if (value !== null) ed.edit(label, { final: false }, () => ed.engine.setProps(refs, fieldsOf(value)))
  }

/** The choice itself, whatever was previewed before: one step. */
export function pickProps(
  ed: EditorController,
  refs: readonly string[],
  label: string,
  fields: Fields,
): void {
  ed.cancelEdit()
  ed.setProps(refs, fields, label)
}
