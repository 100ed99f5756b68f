/*
 * Checks how the stored dev status, the owner's plugin data and the edit time combine into the
 * status and time that are shown, and how elapsed time is worded. Tables cover the boundary
 * values, and one longer test passes the result of one write on to the next.
 */
import { expect, test } from 'vitest'
import { editedAgo } from '../i18n/times.ts'
import type { SectionStatusInfo } from '../schema/index.ts'
import { statusIn, statusOf, statusTimestamp, withOwnerStatus } from './statuses.ts'

/**
 * The cast allows stored forms outside the type, such as a numeric status or a missing time.
 */
const info = (status: unknown, at?: number) => ({ status, lastUpdateUnixTimestamp: at }) as SectionStatusInfo

// An edit in the same second as the status is no change, but one second later is. A missing status
// time counts as 0, so any later edit shows as changed.
test.each([
  ['BUILD', 1000, 1000, 'READY_FOR_DEV'],
  ['BUILD', 1000, 1001, 'CHANGED'],
  ['COMPLETED', undefined, 5, 'CHANGED'],
  [2, 1000, undefined, 'COMPLETED'],
  ['NONE', 1000, 2000, null],
])('%s since %s, edited %s: %s', (status, at, lastEditedAt, shown) => {
  expect(statusOf({ sectionStatusInfo: info(status, at), editInfo: { lastEditedAt } })).toBe(shown)
})

test("stores the owner's status with its time, and keeps the data of other plugins", () => {
  const other = { pluginID: 'other', key: 'status', value: 'x' }
  const ready = withOwnerStatus([other], 'ready-to-dev', 77)
  expect(statusIn(ready, 'COMPLETED')).toBe('ready-to-dev')
  expect(statusTimestamp(ready, info('BUILD', 5))).toBe(77)
  // Cancelled designs don't track changes, so 99 isn't stored and the old 77 is dropped. The time
  // then falls back to the 5 of the dev status.
  const cancelled = withOwnerStatus(ready, 'cancelled', 99)
  expect(statusIn(cancelled, null)).toBe('cancelled')
  expect(statusTimestamp(cancelled, info('BUILD', 5))).toBe(5)
  expect(statusTimestamp(cancelled, info('NONE', 5))).toBeNull()
  // The other plugin uses the same key, "status", so entries must be matched by plugin id as well.
  expect(withOwnerStatus(ready, null)).toEqual([other])
  expect(statusIn([other], 'BUILD')).toBe('ready-to-dev')
  expect(statusIn([other], 'NONE')).toBeNull()
})

test.each([
  [-50, 'just now'],
  [59, 'just now'],
  [60, '1 minute ago'],
  [3599, '59 minutes ago'],
  [7 * 86_400, '1 week ago'],
  [30 * 86_400, '4 weeks ago'],
])('%s seconds ago', (seconds, text) => {
  // The edit time is in seconds but the current time is in milliseconds. The row with -50 is an
  // edit that lies ahead of the clock.
  expect(editedAgo(10_000_000, (10_000_000 + seconds) * 1000)).toBe(`Edited ${text}`)
})
