import type { EditorController } from './controller.ts'

declare module './ui-state.ts' {
  interface EditorUiState {
    /**
     * Whether the file's owner has forbidden viewers to copy and export. Set by the feature that knows how the file is
     * shared.
     */
    exportBlocked?: boolean
    /** Whether the user isn't allowed to change the file's name, versions and branches. */
    onlyViews?: boolean
  }
}

export const isExportAllowed = (ed: Pick<EditorController, 'ui'>): boolean =>
  ed.ui.get().exportBlocked !== true

/** Whether the user may rename the file, save versions and create branches. */
export const mayManageFile = (ed: Pick<EditorController, 'ui'>): boolean => ed.ui.get().onlyViews !== true

/**
 * The error that agents get if copying and exporting is forbidden. It isn't translated; users see a message in their
 * own language.
 */
export const EXPORT_FORBIDDEN_ERROR =
  "This file doesn't allow viewers to copy or export (its owner turned it off)."
