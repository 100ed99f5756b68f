import type { EditorController } from './controller.ts'

declare module './ui-state.ts' {
  interface EditorUiState {
    /** The file's owner lets viewers neither copy nor export. Set by whoever knows how the file is shared. */
    exportBlocked?: boolean
    /** The file's name, versions and branches are others' to change. */
    onlyViews?: boolean
  }
}

export const exportAllowed = (ed: Pick<EditorController, 'ui'>): boolean => ed.ui.get().exportBlocked !== true

/** May name the file, save its versions and branch off. */
export const mayManage = (ed: Pick<EditorController, 'ui'>): boolean => ed.ui.get().onlyViews !== true

/** For agents; people read it in their language. */
export const NO_EXPORT = "This file doesn't allow viewers to copy or export (its owner turned it off)."
