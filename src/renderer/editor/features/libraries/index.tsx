/*
 * Connects the library features to the editor: the button for updates, the dialogs, the menu
 * commands and the tools. The commands don't open dialogs directly but set fields of the UI state,
 * which the dialogs placed in `over.libraries` react to. Attaching the feature creates the library
 * index that the button later reads its updates from.
 */
import { RailItem, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { isViewOnly } from '../../controller/modes.ts'
import { useLibraries } from '../../libraries/hooks.ts'
import { librariesOf } from '../../libraries/library-index.ts'
import { withoutRemovals } from '../../libraries/updates.ts'
import { attachLibraryUsage } from '../../libraries/usage/attach.ts'
import type { Feature } from '../../registry.ts'
import { canShowLibraryAnalytics, EditorLibraryAnalytics } from './EditorLibraryAnalytics.tsx'
import { LibrariesDialog } from './LibrariesDialog.tsx'
import { PublishDialog } from './PublishDialog.tsx'

/** A button in the navigation strip that is shown while updates from libraries are available. */
function LibraryUpdatesButton() {
  // Removed assets don't count as updates here. If they are the only ones available, the button
  // stays hidden, although the list in the dialog may still contain them.
  const t = useT()
  const ed = useEditor()
  useLibraries()
  if (withoutRemovals(librariesOf(ed).availableUpdates()).length === 0) return null
  return (
    <RailItem
      compact
      badge
      icon="24.library"
      label={t('Review library updates')}
      onClick={() => ed.ui.set({ librariesDialog: { tab: 'updates' } })}
    />
  )
}

const LibraryDialogs = () => (
  <>
    <LibrariesDialog />
    <PublishDialog />
    <EditorLibraryAnalytics />
  </>
)

export const feature: Feature = {
  // The tools module is imported only when the tools are asked for, which keeps it out of the
  // initial load.
  tools: async () => (await import('./tools.ts')).tools,
  places: { 'rail.library-updates': LibraryUpdatesButton, 'over.libraries': LibraryDialogs },
  commands: [
    {
      id: 'view.team-library',
      label: 'Libraries',
      run: (ed) => ed.ui.set({ librariesDialog: { tab: 'libraries' } }),
      enabled: (ed) => !!ed.source.libraries,
    },
    {
      id: 'file.publish-library',
      label: 'Publish library…',
      run: (ed) => ed.ui.set({ publishOpen: true }),
      // Publishing needs the right to edit as well as a source with libraries. Opening the
      // libraries needs just the latter, so viewers can do that too.
      enabled: (ed) => !!ed.source.libraries && !isViewOnly(ed),
    },
    {
      id: 'file.library-analytics',
      label: 'Library analytics',
      // Both fields are set in one update, so the libraries dialog closes as the analytics open
      // and the two don't overlap.
      run: (ed) => ed.ui.set({ librariesDialog: null, analyticsOpen: true }),
      enabled: canShowLibraryAnalytics,
    },
  ],
  /**
   * Creates the file's library index, which reads the libraries shortly after the file was opened. Pickers then don't
   * have to wait for them.
   */
  attach(ed) {
    librariesOf(ed)
    // The result is passed on to the caller of `attach`, so it must stay the return value.
    return attachLibraryUsage(ed)
  },
}
