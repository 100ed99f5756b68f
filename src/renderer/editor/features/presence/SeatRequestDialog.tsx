/*
 * Connects the general seat dialog to one organisation: it loads the user's current seat, sends
 * the request and reports the outcome.
 */
import { getStoreClient } from '../../../../store/page/index.ts'
import { showToast, useT } from '../../../design/index.ts'
import { RequestSeatDialog } from '../../../home/organizations/dialogs/choice-dialogs.tsx'
import { runOrShowError, useLoadedData } from '../../../load-and-run.ts'

interface SeatRequestProps {
  org: { id: string; name: string }
  onSent: () => void
  onClose: () => void
}

/** A dialog for asking an organisation's admins for a seat that allows editing. */
export default function SeatRequestDialog({ org, onSent, onClose }: SeatRequestProps) {
  const t = useT()
  const { orgs } = getStoreClient()
  // Until the data has loaded, or if it has no seat, the dialog treats the current seat as "view".
  const { data } = useLoadedData(() => orgs.get(org.id), [org.id])
  return (
    <RequestSeatDialog
      orgName={org.name}
      current={data?.seat ?? 'view'}
      onClose={onClose}
      onSend={async (seat, note) => {
        const sent = await runOrShowError(() => orgs.requestSeat(org.id, seat, note))
        // Returning false tells the dialog that nothing was sent; the success message and onSent
        // are skipped.
        if (!sent) return false
        showToast({ message: t('Request sent') })
        onSent()
        return true
      }}
    />
  )
}
