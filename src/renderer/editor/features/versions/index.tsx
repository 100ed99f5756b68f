import { useUi } from '../../controller/hooks.ts'
import { mayManageFile } from '../../controller/permissions.ts'
import type { Feature } from '../../registry.ts'
import type { VersionInfo } from '../../source/document-source.ts'
import { closeHistory } from './history.ts'
import { VersionFormDialog } from './VersionFormDialog.tsx'
import { VersionHistoryPanel } from './VersionHistoryPanel.tsx'
import { VersionPagesAndLayers } from './VersionPagesAndLayers.tsx'
import { VersionPreview } from './VersionPreview.tsx'

declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    /** The id of the earlier version that is shown over the document. */
    historyVersion?: string | null
    /**
     * Set while the dialog for version titles is open. The dialog edits the given version, or saves a new one if
     * `version` is null.
     */
    savepoint?: { version: VersionInfo | null } | null
  }
}

function Dialogs() {
  const savepoint = useUi((ui) => ui.savepoint)
  return savepoint ? <VersionFormDialog version={savepoint.version} /> : null
}

/** The version history, where users view and restore earlier states of the file. */
export const feature: Feature = {
  places: {
    'right.versions': VersionHistoryPanel,
    'tab.version': VersionPagesAndLayers,
    'canvas.version-preview': VersionPreview,
    'over.versions': Dialogs,
  },
  commands: [
    {
      id: 'file.version-history',
      label: 'Show version history',
      enabled: ({ source }) => source.listVersions !== undefined,
      run: (ed) =>
        ed.ui.get().versionDialog === 'history'
          ? closeHistory(ed)
          : ed.ui.set({
              versionDialog: 'history',
              historyVersion: null,
              uiHidden: false,
              uiMinimized: false,
            }),
    },
    {
      id: 'file.save-version',
      label: 'Save to version history…',
      enabled: (ed) => ed.source.saveVersion !== undefined && mayManageFile(ed),
      run: (ed) => ed.ui.set({ savepoint: { version: null } }),
    },
  ],
  tools: async () => (await import('./tools.ts')).tools,
}
