import type { EditorController } from '../controller/controller.ts'
import type { Fields } from './handlers.ts'

/**
 * Returns an `onPreview` handler for a select. While the user highlights an option, the layers show it, but no undo
 * step is created.
 */
export const previewFields =
  <Value>(ed: EditorController, refs: readonly string[], label: string, fieldsOf: (value: Value) => Fields) =>
  (value: Value | null): void => {
    ed.cancelEdit()
    if (value !== null) ed.edit(label, { final: false }, () => ed.engine.setProps(refs, fieldsOf(value)))
  }

/** Applies the option that the user has chosen, as one undo step. Any preview is reverted first. */
export function cancelPreviewAndApplyFields(
  ed: EditorController,
  layerIds: readonly string[],
  undoLabel: string,
  fields: Fields,
): void {
  ed.cancelEdit()
  ed.setProps(layerIds, fields, undoLabel)
}
