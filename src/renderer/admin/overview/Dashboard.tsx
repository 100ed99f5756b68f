/*
 * Shows an organization's key figures and the first few open requests for seats and guests. Three
 * independent loads feed it, so a part can appear before the others have arrived. The request
 * tables are the ones that the full lists use, which means that requests can be answered right
 * here, and `onView` leads to those lists.
 */
import { SEAT_LABEL } from '../../../shared/cloud/orgs/labels.ts'
import { SEATS } from '../../../shared/cloud/orgs/records.ts'
import { t } from '../../../shared/i18n/index.ts'
import { Button } from '../../design/index.ts'
import { type AreaId, useAdmin, useAdminData } from '../admin-state.ts'
import { formatCount } from '../labels.ts'
import { GuestRequestsTable, SeatRequestsTable } from './requests.tsx'

/** Number of seat and guest requests that the dashboard shows. The "View all" buttons lead to the complete lists. */
const REQUESTS_SHOWN = 5

/**
 * Shows a dash while the value is undefined, so a figure that hasn't loaded can't be mistaken for
 * zero.
 */
export const Count = ({ value, label }: { value: number | undefined; label: string }) => (
  <div className="admin-count">
    <b>{value === undefined ? '–' : formatCount(value)}</b>
    <span>{label}</span>
  </div>
)

export function Dashboard({ onView }: { onView: (area: AreaId) => void }) {
  const { store, orgId } = useAdmin()
  const { data: counts } = useAdminData(() => store.admin.dashboard(orgId), [orgId])
  // Asks for pending requests only, because the table is used here without `showState` and then
  // puts answer buttons on every row. The heading counts the whole list: with 8 requests it says
  // 8, while the table gets 5.
  const { data: seats } = useAdminData(() => store.admin.seatRequests(orgId, 'pending'), [orgId])
  const { data: guests } = useAdminData(() => store.admin.guestRequests(orgId), [orgId])
  return (
    <div className="admin-scroll">
      <div className="admin-counts">
        <Count value={counts?.members} label={t('Members')} />
        <Count value={counts?.guests} label={t('Guests')} />
        <Count value={counts?.teams} label={t('Teams')} />
        <Count value={counts?.workspaces} label={t('Workspaces')} />
        <Count value={counts?.activeLast30Days} label={t('Active in the last 30 days')} />
      </div>
      <div className="admin-counts" data-quiet="">
        {SEATS.map((seat) => (
          <Count key={seat} value={counts?.seats[seat]} label={t(`${SEAT_LABEL[seat]} seats`)} />
        ))}
      </div>
      <section className="admin-section">
        <header>
          <h3>
            {t('Seat requests')} <span>{seats?.length}</span>
          </h3>
          <Button variant="ghost" onClick={() => onView('seatRequests')}>
            {t('View all')}
          </Button>
        </header>
        <SeatRequestsTable rows={seats?.slice(0, REQUESTS_SHOWN) ?? []} />
      </section>
      <section className="admin-section">
        <header>
          <h3>
            {t('Guest requests')} <span>{guests?.length}</span>
          </h3>
          <Button variant="ghost" onClick={() => onView('guestRequests')}>
            {t('View all')}
          </Button>
        </header>
        <GuestRequestsTable rows={guests?.slice(0, REQUESTS_SHOWN) ?? []} />
      </section>
    </div>
  )
}
