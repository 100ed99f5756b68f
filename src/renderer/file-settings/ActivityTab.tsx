/*
 * Shows a file's activity as one list, merged from the events in the file's details and the pages
 * loaded from the service. Two separate counts control its length: how many rows are rendered, and
 * which server page was asked for last. “Show more” raises the first, and moves the second on when
 * the merged list is about to run out.
 */
import { useEffect, useState } from 'react'
import { tp } from '../../shared/i18n/index.ts'
import { formatDateTime, timeAgo } from '../../shared/i18n/times.ts'
import {
  Badge,
  Button,
  EmptyState,
  SearchField,
  Select,
  Spinner,
  tooltipProps,
  useNow,
  useT,
} from '../design/index.ts'
import type { FilesBackend } from '../files/backend.ts'
import {
  ACTIVITY_FILTERS,
  ACTIVITY_PAGE,
  type ActivityEvent,
  type ActivityFilter,
  actionText,
  filterActivity,
  filterLabel,
  mergeActivity,
  type ServerPage,
  serviceKindsOf,
} from './activity-events.ts'
import type { KnownDetails } from './use-file-details.ts'

interface LoadedActivity {
  filter: ActivityFilter
  events: readonly ActivityEvent[]
  /**
   * Cursor of the following page, or null after the last one.
   */
  next: number | null
}

/** Loads the file's activity from the service, one page at a time. */
function useServerActivity(
  source: FilesBackend['fileSettings'],
  fileKey: string,
  isOnServer: boolean,
  filter: ActivityFilter,
) {
  const [read, setRead] = useState<LoadedActivity | null>(null)
  const [cursor, setCursor] = useState({ filter, at: 0 })
  // A cursor that was set under another filter counts as 0, in the same render in which the filter
  // changes.
  const at = cursor.filter === filter ? cursor.at : 0
  useEffect(() => {
    if (!isOnServer) return
    // Turns false once the effect is replaced or unmounted. Otherwise a late answer for an earlier
    // filter would overwrite the current events, and `shown` below would become null.
    let isWanted = true
    // With a cursor above 0, the page is added to the events of the same filter. In other cases it
    // replaces them.
    const put = ({ events, next }: ServerPage) =>
      isWanted &&
      setRead((last) => ({
        filter,
        events: [...(at > 0 && last?.filter === filter ? last.events : []), ...events],
        next,
      }))
    // A null answer or a failed request is stored as an empty last page, so that loading ends.
    source.activity(fileKey, { cursor: at, kinds: serviceKindsOf(filter), limit: ACTIVITY_PAGE }).then(
      (page) => put((page as ServerPage | null) ?? { events: [], next: null }),
      () => put({ events: [], next: null }),
    )
    return () => {
      isWanted = false
    }
  }, [source, fileKey, isOnServer, filter, at])
  const shown = read?.filter === filter ? read : null
  // `more` sets the cursor to `next`, so the two are equal until the new page arrives. With `next`
  // at 100, the cursor becomes 100, and loading lasts until the answer brings another `next` or
  // null.
  const isLoading = isOnServer && (!shown || (at > 0 && shown.next === at))
  return {
    events: shown?.events ?? [],
    next: shown?.next ?? null,
    isLoading,
    more: () => shown?.next != null && setCursor({ filter, at: shown.next }),
  }
}

export function ActivityTab({
  known,
  source,
}: {
  known: KnownDetails
  source: FilesBackend['fileSettings']
}) {
  const t = useT()
  const { remote, details, file } = known
  const [filter, setFilter] = useState<ActivityFilter>('all')
  const [search, setSearch] = useState('')
  const [shown, setShown] = useState(ACTIVITY_PAGE)
  const server = useServerActivity(source, file.fileKey, remote.state === 'ok', filter)
  // The search text isn't sent to the service, so it only finds events that are already loaded.
  const events = filterActivity(mergeActivity(details?.activity ?? [], server.events), filter, search)
  const now = useNow(events[0]?.at)
  const isLoading = server.isLoading || remote.state === 'loading' || details === undefined
  const hint =
    remote.state === 'none' &&
    {
      'signed-out': t(
        'Only this computer’s activity is shown. Log in to see the file’s history on the server.',
      ),
      failed: t('Only this computer’s activity is shown: the server didn’t answer.'),
      local: t('Only this computer’s activity is shown: the file isn’t on the server.'),
    }[remote.reason]
  const showMore = () => {
    setShown(shown + ACTIVITY_PAGE)
    // Compares the raised limit with the filtered list. If one page is shown and three are loaded,
    // this only reveals rows; with two loaded, it also requests the next page.
    if (shown + ACTIVITY_PAGE >= events.length) server.more()
  }
  return (
    <>
      <div className="file-filter">
        <Select
          label={t('Show')}
          width={160}
          value={filter}
          options={ACTIVITY_FILTERS.map((value) => ({ value, label: filterLabel(value) }))}
          onChange={(next) => {
            setFilter(next)
            // The new filter gives a different list, so the row count starts again at one page.
            setShown(ACTIVITY_PAGE)
          }}
        />
        <SearchField
          label={t('Search activity')}
          placeholder={t('Search activity')}
          value={search}
          onChange={setSearch}
        />
      </div>
      {hint && <p className="file-hint">{hint}</p>}
      {events.length === 0 && !isLoading && (
        <EmptyState
          title={t('No activity')}
          body={search || filter !== 'all' ? t('Nothing matches this filter.') : undefined}
        />
      )}
      <ul className="file-people" aria-label={t('Activity')}>
        {events.slice(0, shown).map((event) => (
          <li key={event.id}>
            <div>
              <b>{actionText(event)}</b>
              <span>
                {[
                  event.actor ?? (event.source === 'local' ? t('You') : t('Someone')),
                  event.count !== undefined && tp(event.count, '{n} change', '{n} changes'),
                  event.detail,
                ]
                  .filter(Boolean)
                  .join(' · ')}
              </span>
            </div>
            {event.source === 'local' && <Badge>{t('This computer')}</Badge>}
            <time dateTime={new Date(event.at).toISOString()} {...tooltipProps(formatDateTime(event.at))}>
              {timeAgo(event.at, now)}
            </time>
          </li>
        ))}
      </ul>
      {isLoading ? (
        <Spinner />
      ) : (
        (events.length > shown || server.next !== null) && (
          <Button onClick={showMore}>{t('Show more')}</Button>
        )
      )}
    </>
  )
}
