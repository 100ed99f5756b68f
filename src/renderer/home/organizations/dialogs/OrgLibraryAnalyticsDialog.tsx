/*
 * Shows an organization's library analytics in a large dialog; it keeps no state and hands the
 * figures, the organization's id and the callback for opening a library straight to the view
 * inside it.
 */
import { Dialog, useT } from '../../../design/index.ts'
import { type LibraryFigures, OrgLibraryAnalytics } from '../OrgLibraryAnalytics.tsx'

interface OrgLibrariesDialogProps {
  org: { analytics: LibraryFigures }
  orgId: string
  onOpenLibrary: (key: string, name: string) => void
  onClose: () => void
}

export function OrgLibraryAnalyticsDialog({ org, orgId, onOpenLibrary, onClose }: OrgLibrariesDialogProps) {
  const t = useT()
  return (
    <Dialog open size="large" title={t('Libraries')} onClose={onClose}>
      <div className="org-libraries-dialog">
        <OrgLibraryAnalytics analytics={org.analytics} orgId={orgId} onOpenLibrary={onOpenLibrary} />
      </div>
    </Dialog>
  )
}
