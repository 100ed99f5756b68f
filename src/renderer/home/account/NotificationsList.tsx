/*
 * Shows the notifications in the bell's popover, with tabs to filter them and buttons to answer
 * requests. Reading goes through a `NotificationPages` object for the chosen filter, while marking
 * as read and answering go to the store client. Since that object changes in place, each load is
 * followed by `draw` to render the result. After a change, the first page is loaded again, so the
 * list shows what the service reports rather than a local guess.
 */
import { useEffect, useMemo, useReducer, useState } from 'react'
import { intlLocale, t, tx } from '../../../shared/i18n/index.ts'
import { notificationDate } from '../../../shared/i18n/times.ts'
import {
  describeNotification,
  joinedOrganizationOf,
} from '../../../shared/notifications/notification-texts.ts'
import type { NotificationItem } from '../../../shared/notifications/notification-types.ts'
import type { NotificationQuery } from '../../../shared/store/index.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { Avatar, Button, IconButton, ScrollArea, Tabs, useT } from '../../design/index.ts'
import { runOrShowError } from '../../load-and-run.ts'
import { NotificationPages, type NotificationsService } from './bell.ts'

interface NotificationsListProps {
  service: NotificationsService
  onOpen: (item: NotificationItem) => void
  onSettings?: () => void
  onClose: () => void
}

/**
 * `all` exists just for the tabs. It isn't a filter that the service knows, so it becomes an empty
 * query below.
 */
type Filter = NonNullable<NotificationQuery['filter']> | 'all'

/** Older notifications are loaded when the user has scrolled this close to the end of the list, in px. */
const LOAD_MORE_DISTANCE_PX = 200

/** The kinds of notifications that are requests, which the user can approve or decline in this list. */
const REQUEST_KINDS = new Set([
  'edit-request',
  'guest_request',
  'org_invite',
  'team_join_request',
  'seat_request',
])
/**
 * The kinds of notifications whose `text` is shown. It contains a name, such as that of a team, or a message from the
 * sender.
 */
const KINDS_WITH_TEXT = new Set([
  'seat_request',
  'org_removed',
  'guest_request',
  'org_invite',
  'org_deleted',
  'org_domain_captured',
  'team_invite',
  'project_invite',
  'team_join_request',
  'capacity_warning',
])

/** Returns the result of a request that has been answered, such as "Approved", otherwise an empty text. */
const requestResultOf = ({ kind, state }: NotificationItem): string => {
  // An approved `org_invite` gives "Joined", an approved `guest_request` gives "Approved", and any
  // other state of a request gives "Declined". Without a state the request is still open, and the
  // caller drops the empty text from the line.
  if (!state || !REQUEST_KINDS.has(kind)) return ''
  if (state !== 'approved') return t('Declined')
  return kind === 'org_invite' ? t('Joined') : t('Approved')
}

/** Starts a text with a small letter, because it follows a person's name in the same line. */
const lowerFirstLetter = (line: string) => line.charAt(0).toLocaleLowerCase(intlLocale()) + line.slice(1)

export function NotificationsList({ service, onOpen, onSettings, onClose }: NotificationsListProps) {
  const t = useT()
  const { notifications } = getStoreClient()
  const [filter, setFilter] = useState<Filter>('all')
  // The count itself is never read. Raising it makes React render again, which it wouldn't do by
  // itself when `list.page` changes.
  const [, draw] = useReducer((times: number) => times + 1, 0)
  // Each filter gets its own object, so a late response for the previous tab lands in the old
  // object and can't replace the new tab's items. The new one starts with `page` null, which shows
  // neither items nor the text for an empty list.
  const list = useMemo(
    () => new NotificationPages(service, filter === 'all' ? {} : { filter }),
    [service, filter],
  )
  useEffect(() => {
    // Runs once at the start and again for each event from the service. The function that `watch`
    // returns is the effect's cleanup, so watching ends when the filter changes or the list
    // closes.
    const read = () => void list.loadFirstPage().then(draw)
    read()
    return service.watch(read)
  }, [list, service])
  const { page } = list
  // Read once per render, so that all dates in the list are relative to the same moment.
  const now = Date.now()

  // Loads the first page again to get the new unread count, which also disables the button for
  // marking all as read once it is 0. If marking fails, the rejection is swallowed and nothing is
  // loaded or drawn.
  const markRead = (which: { ids: string[] } | { all: true }) =>
    void notifications
      .markRead(which)
      .then(() => list.loadFirstPage())
      .then(draw, () => {})
  // Loading again after the answer brings the item's new `state`, which hides its two buttons and
  // adds the result to its line.
  const answer = async (item: NotificationItem, approve: boolean) => {
    await runOrShowError(() => notifications.answer(item.id, approve))
    await list.loadFirstPage()
    draw()
  }
  return (
    <div className="home-news">
      <div className="home-news-head">
        <Tabs
          label={t('Notifications')}
          value={filter}
          tabs={[
            { value: 'all', label: t('All') },
            { value: 'unread', label: t('Unread') },
            { value: 'requests', label: t('Requests') },
          ]}
          onChange={setFilter}
        />
        <span>
          <IconButton
            icon="24.check"
            label={t('Mark all as read')}
            disabled={!page?.unread}
            onClick={() => markRead({ all: true })}
          />
          {onSettings && (
            <IconButton
              icon="24.settings"
              label={t('Notification settings')}
              onClick={() => {
                onClose()
                onSettings()
              }}
            />
          )}
        </span>
      </div>
      <ScrollArea
        className="home-news-list"
        onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
          // With a content height of 1000, a visible height of 400 and a scroll position of 450,
          // 150 px remain, so the next page is requested. Scrolling fires this many times, which
          // is fine because `loadNextPage` returns at once while a request is running or when
          // there is no older page.
          if (scrollHeight - scrollTop - clientHeight < LOAD_MORE_DISTANCE_PX)
            void list.loadNextPage().then(draw)
        }}
      >
        {page?.items.length === 0 && <p>{t('You’re all caught up')}</p>}
        {page?.items.map((item) => (
          <div key={item.id} className="home-news-item">
            <button
              type="button"
              disabled={!item.fileKey && !joinedOrganizationOf(item)}
              onClick={() => {
                // The request isn't awaited, so the notification opens without waiting for it or
                // depending on its success.
                markRead({ ids: [item.id] })
                onOpen(item)
                onClose()
              }}
            >
              <Avatar name={item.actor?.name || t('Somebody')} src={item.actor?.picture} size={28} />
              <span>
                {item.kind === 'capacity_warning' ? (
                  describeNotification(item)
                ) : (
                  <>
                    <b>{item.actor?.name || t('Somebody')}</b> {lowerFirstLetter(describeNotification(item))}
                  </>
                )}
                <small>
                  {item.fileName && `${item.fileName} · `}
                  {KINDS_WITH_TEXT.has(item.kind) && item.text && `${item.text} · `}
                  {[notificationDate(item.updatedAt, now), requestResultOf(item)].filter(Boolean).join(' · ')}
                </small>
              </span>
            </button>
            {REQUEST_KINDS.has(item.kind) && !item.state && (
              <span className="home-news-answers">
                <Button onClick={() => void answer(item, false)}>
                  {item.kind === 'org_invite' ? t('Decline') : t('Deny')}
                </Button>
                <Button variant="primary" onClick={() => void answer(item, true)}>
                  {item.kind === 'org_invite' ? tx('invitation', 'Join') : t('Approve')}
                </Button>
              </span>
            )}
          </div>
        ))}
      </ScrollArea>
    </div>
  )
}
