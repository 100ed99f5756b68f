import type { EditorController } from '../../controller/controller.ts'

/** The keyboard belongs to the canvas again. */
export function closeActions(ed: EditorController): void {
  ed.ui.set({ actionsOpen: false, actionsTab: undefined })
  ed.focusCanvas()
}
