import type { EditorController } from '../../controller/controller.ts'

/** Closes the Actions menu and gives the keyboard focus back to the canvas. */
export function closeActionsMenu(ed: EditorController): void {
  ed.ui.set({ actionsOpen: false, actionsTab: undefined })
  ed.focusCanvas()
}
