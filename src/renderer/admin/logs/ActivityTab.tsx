/*
 * Shows an organization's activity log as a table that grows page by page, with one filter for a
 * person and one for a time range. Both filter states are turned into an `actor` and a `startTime`
 * during render. usePagedLog fetches with them and starts again at the first page when its key,
 * built from the actor and the number of days, changes. The rows then go to the table, where
 * describeChange supplies the small second line of the event column. The button that loads more
 * rows is exported, because the developer log uses it with the same hook result.
 */
import { useState } from 'react'
import { describeEvent, formatUtc, productNameOf } from '../../../shared/cloud/orgs/labels.ts'
import type { ActivityEvent } from '../../../shared/cloud/orgs/records.ts'
import { intlLocale, t } from '../../../shared/i18n/index.ts'
import { normalizeForSearch } from '../../../shared/store/browse.ts'
import { Button, SearchField, Select } from '../../design/index.ts'
import { useAdmin, useAdminData } from '../admin-state.ts'
import { nameOf } from '../labels.ts'
import { Table, type TableColumn } from '../Table.tsx'
import { describeChange } from './describe-change.ts'
import { usePagedLog } from './use-paged-log.ts'

/**
 * One day in seconds, the unit in which `startTime` is sent.
 */
const DAY = 86_400

export function ActivityTab() {
  const { store, orgId, now, exportCsv } = useAdmin()
  const [email, setEmail] = useState('')
  const [days, setDays] = useState(0)
  const { data: people } = useAdminData(() => store.admin.people(orgId), [orgId])
  // the log can only be filtered by email address. If the typed text is part of exactly one person's name, use this
  // person's address
  const wanted = normalizeForSearch(email.trim())
  // An empty search text is part of every name, so this then contains all people. The check of
  // `wanted` in the next line keeps that from being taken for a match.
  const found = people?.items.filter((person) => normalizeForSearch(nameOf(person)).includes(wanted)) ?? []
  // With no match or several matches, the typed text itself is sent as the email filter, in its
  // normalized form.
  const actor = wanted && found.length === 1 ? found[0]?.email : wanted
  // `now()` counts milliseconds, so it is divided by 1000 first. For 7 days, 604,800 seconds are
  // subtracted. The choice "Any time" has the value 0 and leaves the start undefined.
  const startTime = days ? Math.floor(now() / 1000) - days * DAY : undefined
  // The key contains `days` and not `startTime`, because `startTime` moves with the clock and
  // would restart the log whenever a render falls in a new second.
  const log = usePagedLog(
    `${actor}|${days}`,
    async (cursor) => {
      const query = { ...(actor && { email: actor }), startTime, cursor }
      const page = await store.admin.activity(orgId, query)
      // The service tells through `next_page` whether there is more. A null cursor makes `hasMore`
      // false, which hides the button below the table.
      return { rows: page.activity_logs, cursor: page.next_page ? page.cursor : null }
    },
    ({ id }) => id,
  )
  const columns: TableColumn<ActivityEvent>[] = [
    {
      id: 'at',
      label: t('Date (UTC)'),
      width: 160,
      render: ({ timestamp }) => <span className="admin-quiet">{formatUtc(timestamp, intlLocale())}</span>,
    },
    { id: 'who', label: t('Who'), render: ({ actor }) => actor?.name },
    {
      id: 'what',
      label: t('Event'),
      width: 'minmax(200px, 2fr)',
      render: (event) => (
        <span className="admin-lines" title={event.action.type}>
          <b>{t(describeEvent(event.action.type))}</b>
          {describeChange(event) && <small>{describeChange(event)}</small>}
        </span>
      ),
    },
    {
      id: 'on',
      label: t('Concerns'),
      width: 'minmax(0, 1.5fr)',
      render: (event) => (
        <span className="admin-lines" title={event.entity.name}>
          <b>{event.entity.name}</b>
          {productNameOf(event) && <small>{productNameOf(event)}</small>}
        </span>
      ),
    },
    {
      id: 'ip',
      label: t('IP address'),
      width: 120,
      render: ({ context }) => <span className="admin-quiet">{context.ip_address}</span>,
    },
  ]
  return (
    <>
      <div className="admin-toolbar">
        <SearchField value={email} onChange={setEmail} placeholder={t('Person’s name or email')} />
        <Select
          label={t('Time')}
          variant="outlined"
          width={160}
          value={days}
          options={[
            { value: 0, label: t('Any time') },
            { value: 1, label: t('Last 24 hours') },
            { value: 7, label: t('Last 7 days') },
            { value: 30, label: t('Last 30 days') },
          ]}
          onChange={setDays}
        />
        <span />
        <Button icon="24.download" onClick={() => exportCsv('activity', { startTime })}>
          {t('Export')}
        </Button>
      </div>
      <Table
        label={t('Activity')}
        rows={log.rows}
        columns={columns}
        rowKey={({ id }) => id}
        empty={log.loaded ? t('Nothing happened in this time') : t('Loading…')}
      />
      <LoadMoreButton {...log} />
    </>
  )
}

/**
 * Takes the matching part of what usePagedLog returns, so callers can spread the whole result into
 * it. Renders nothing after the last page, and shows the loading state while a page is being
 * fetched.
 */
export const LoadMoreButton = ({
  hasMore,
  busy,
  loadMore,
}: {
  hasMore: boolean
  busy: boolean
  loadMore: () => void
}) =>
  hasMore && (
    <div className="admin-more">
      <Button loading={busy} onClick={loadMore}>
        {t('Load more')}
      </Button>
    </div>
  )
