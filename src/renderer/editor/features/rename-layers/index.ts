/*
 * Registers the rename command and the place where the dialog for several layers is shown. The
 * command changes nothing but UI state: one selected layer sets `renaming`, while several set
 * `renameLayers`, which is added to the editor's state type here.
 */
import { hasSelection } from '../../commands/index.ts'
import type { Feature } from '../../registry.ts'
import { RenameDialog } from './RenameDialog.tsx'

declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    /** Set while the dialog for renaming several layers is open. */
    renameLayers?: { refs: readonly string[] } | null
  }
}

export const feature: Feature = {
  places: { 'over.rename-layers': RenameDialog },
  commands: [
    {
      id: 'object.rename',
      label: 'Rename',
      enabled: (ed) => hasSelection(ed) && ed.ui.get().mode !== 'dev',
      run(ed) {
        const [ref, ...others] = ed.selection
        if (!ref) return
        // The dialog gets its own list of refs, so a later change of the selection doesn't alter
        // it.
        if (others.length > 0) return ed.ui.set({ renameLayers: { refs: [ref, ...others] } })
        const renaming = { kind: 'layer', id: ref } as const
        ed.ui.set({ renaming, find: null, uiHidden: false, uiMinimized: false, railTab: 'file' })
      },
    },
  ],
}
