import { LibraryAnalyticsModal } from '../../../library-analytics/LibraryAnalyticsModal.tsx'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { isViewOnly } from '../../controller/modes.ts'
import { librariesOf } from '../../libraries/library-index.ts'

declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    /** Whether the dialog with usage statistics of this library is open. */
    analyticsOpen?: boolean
  }
}

/**
 * Whether usage statistics are available: the file is a published library of an organisation, and the user may edit it.
 */
export const canShowLibraryAnalytics = (ed: EditorController): boolean =>
  ed.source.libraries?.analytics.reports() === true &&
  (librariesOf(ed).get().own?.latestVersion ?? 0) > 0 &&
  !isViewOnly(ed)

export function EditorLibraryAnalytics() {
  const ed = useEditor()
  const isOpen = useUi((ui) => ui.analyticsOpen)
  const name = useUi((ui) => ui.fileName)
  const { libraries } = ed.source
  if (!isOpen || !libraries) return null
  return (
    <LibraryAnalyticsModal
      store={libraries.analytics.views}
      library={libraries.libraryKey}
      name={name}
      orgId={ed.source.fileSpace?.()?.orgId}
      onClose={() => {
        ed.ui.set({ analyticsOpen: false })
        ed.focusCanvas()
      }}
    />
  )
}
