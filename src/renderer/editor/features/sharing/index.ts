import { IdleWarning } from '../../../account/IdleWarning.tsx'
import { bridgeFor } from '../../../files/desktop.ts'
import type { Feature } from '../../registry.ts'
import { accessChangesOf } from './access-changes.ts'
import { EditorTransfers } from './EditorTransfers.tsx'
import { applyOpenIntent } from './link-target.ts'
import { ShareDialog } from './ShareDialog.tsx'

/** Sharing: the dialog for access to the file, and the progress of uploads and downloads. */
export const feature: Feature = {
  places: { 'over.share': ShareDialog, 'page.transfers': EditorTransfers, 'page.idle-warning': IdleWarning },
  commands: [
    {
      id: 'file.share-preview',
      label: 'Share…',
      enabled: ({ source }) => source.fileKey !== undefined,
      run: (ed) => ed.ui.set({ shareOpen: true }),
    },
  ],
  tools: async () => (await import('./tools.ts')).tools,
  attach(ed) {
    const { fileKey } = ed.source
    if (!fileKey) return
    accessChangesOf(ed)
    void applyOpenIntent(ed, fileKey)
    // a link or a notification can also lead to a file that is already open, so check for one whenever the tab is shown
    return bridgeFor.editor()?.tab.onVisibility(({ visible }) => {
      if (visible) void applyOpenIntent(ed, fileKey)
    })
  },
}
