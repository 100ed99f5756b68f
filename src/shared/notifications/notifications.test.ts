/*
 * Checks the texts, links and dates shown for notifications, and the parsing of stored
 * preferences. The locale is state that the tests share, so it is set back to English after each
 * one.
 */
import { afterEach, expect, test } from 'vitest'
import { setLocale } from '../i18n/index.ts'
import { notificationDate } from '../i18n/times.ts'
import { parseOpenIntent } from '../shared-link.ts'
import { describeNotification, notificationLink } from './notification-texts.ts'
import {
  DEFAULT_NOTIFICATION_PREFS,
  type NotificationItem,
  parseNotificationPrefs,
} from './notification-types.ts'

afterEach(() => setLocale('en'))

/**
 * Starts from a single event at time 0 without optional fields, so each case names only the fields
 * it depends on.
 */
const item = (kind: string, more: Partial<NotificationItem> = {}): NotificationItem => ({
  id: 'n',
  kind,
  count: 1,
  updatedAt: 0,
  ...more,
})

// In `text`, the first line is the design and the next the reason; a count of 2 replaces both with
// a number. `constructor` is a name that plain objects inherit, so an unknown kind must give an
// empty text even then.
test.each([
  [item('comment'), 'Commented'],
  [item('mention', { count: 3 }), '3 comments'],
  [item('invite', { role: 'viewer' }), 'Invited you to view'],
  [
    item('dev_changed', { text: 'Login\nNew colour' }),
    'Marked Login as ready for dev after changes: New colour',
  ],
  [item('dev_changed', { text: 'Login\nx', count: 2 }), 'Marked 2 designs as ready for dev after changes'],
  [item('dev_ready'), 'Marked a design as ready for dev'],
  [item('seat_request', { role: 'dev' }), 'Asked for a Dev seat'],
  [item('constructor'), ''],
])('%j', (entry, line) => {
  expect(describeNotification(entry)).toBe(line)
})

test('links to the comment thread, and to designs that are ready', () => {
  expect(notificationLink(item('reply', { fileKey: 'K', threadId: 'T' }))).toBe(
    'quorix://open?key=K#comment-T',
  )
  // The thread is left out of this link although the item has one.
  const ready = notificationLink(item('dev_ready', { fileKey: 'K', threadId: 'T' }))!
  expect(ready).toBe('quorix://open?key=K&m=dev&dev=ready')
  expect(parseOpenIntent(ready)).toEqual({ mode: 'dev', devMode: 'ready' })
  expect(notificationLink(item('org_invite'))).toBeNull()
})

test('formats dates briefly in the user’s language', () => {
  // Months count from zero, so 4 is May. 00:05 is 23 hours 54 minutes before `now` and still
  // appears as a time.
  const now = +new Date(2026, 4, 20, 23, 59)
  const at = (...date: [number, number, number, number?, number?]) =>
    notificationDate(+new Date(...date), now)
  expect([at(2026, 4, 20, 0, 5), at(2026, 4, 20, 13, 40)]).toEqual(['12:05 AM', '1:40 PM'])
  expect([at(2026, 4, 19), at(2025, 4, 20)]).toEqual(['May 19', 'May 20, 2025'])
  setLocale('tr')
  expect([at(2026, 4, 20, 13, 40), at(2025, 4, 20)]).toEqual(['13:40', '20 May 2025'])
})

test('completes invalid preferences with the defaults', () => {
  // `some` isn't a valid choice and 4 has no fields, so every value falls back to its default.
  expect(parseNotificationPrefs({ desktop: { comments: 'some' }, email: 4 })).toEqual(
    DEFAULT_NOTIFICATION_PREFS,
  )
  const mine = parseNotificationPrefs({ desktop: { enabled: false, comments: 'none' }, devMode: 'none' })
  expect([mine.desktop, mine.devMode]).toEqual([{ enabled: false, comments: 'none' }, 'none'])
})
