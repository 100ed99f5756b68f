import type { EditorController } from './controller.ts'

declare module './ui-state.ts' {
  interface EditorUiState {
    /** The file's owner lets viewers neither copy nor export. Set by whoever knows how the file is shared. */
    exportBlocked?: boolean
  }
}

export const exportAllowed = (ed: Pick<EditorController, 'ui'>): boolean => ed.ui.get().exportBlocked !== true

/** For agents; people read it in their language. */
export const NO_EXPORT = "This file doesn't allow viewers to copy or export (its owner turned it off)."
