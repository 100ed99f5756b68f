/*
 * Checks the texts and data for tabs: relative times, memory sizes, the conversion of a snapshot
 * for the tab strip, and the choice of update notice. The tests call the functions directly with
 * small hand-made inputs and compare English texts, so rewording a message breaks them.
 */
import { expect, test } from 'vitest'
import type { TabsSnapshot, UpdaterState } from '../../shared/bridge.ts'
import { t } from '../../shared/i18n/index.ts'
import { wholeTimeAgo } from '../../shared/i18n/times.ts'
import { memoryText } from './card-texts.ts'
import { toStripGroups, toStripTabs, updaterNoticeFor } from './tab-strip.ts'

const DAY = 86_400_000

test.each([
  [-5000, '0 seconds ago'],
  [1000, '1 second ago'],
  [60_000, '1 minute ago'],
  [DAY, 'yesterday'],
  [59 * DAY, 'last month'],
  [360 * DAY, 'last year'],
  [729 * DAY, 'last year'],
  [730 * DAY, '2 years ago'],
])('%i ms ago reads %s', (age, text) => {
  // The moment is 0 and the current time is `age`, so a negative age is a moment in the future,
  // which reads as 0 seconds. Units are rounded down: 729 days are still last year, and 730 are
  // two years.
  expect(wholeTimeAgo(0, age)).toBe(text)
})

test('shows memory in gigabytes from 1024 MB on', () => {
  expect(memoryText({ kind: 'usage', mb: 1023.6 })).toBe('Memory usage: 1024MB')
  expect(memoryText({ kind: 'usage', mb: 1024 })).toBe('Memory usage: 1.0GB')
  expect(memoryText({ kind: 'freed', mb: 1536 })).toBe('Offloaded tab: 1.5GB freed up')
})

test('lists all tabs except Home with their titles', () => {
  // The cast allows a snapshot with just the fields that the conversion reads.
  const snapshot = {
    tabs: [
      { id: 'home', kind: 'home', title: 'Home', status: 'ready' },
      { id: 'a', kind: 'file', title: 'Poster', status: 'crashed', groupId: 'g' },
      { id: 'b', kind: 'new-tab', title: 'x', status: 'unresponsive', pinned: true },
    ],
    groups: [{ id: 'g', number: 2, name: '', color: 'red' }],
  } as unknown as TabsSnapshot
  // Tab b's own title and status don't show, because a new tab has a fixed title.
  expect(toStripTabs(snapshot, t)).toEqual([
    { id: 'a', kind: 'design', title: 'Poster — crashed', groupId: 'g' },
    { id: 'b', kind: 'new-tab', title: 'New tab', pinned: true },
  ])
  expect(toStripGroups(snapshot, t)).toEqual([{ id: 'g', color: 'red', name: 'Group 2' }])
})

test('shows the progress of an update only if the user started the check', () => {
  const of = (state: UpdaterState, manual: boolean, enabled = true) =>
    updaterNoticeFor({ enabled, manual, current: '1', state })
  const loading = { kind: 'downloading', percent: 4, version: '2' } as const
  expect(of({ kind: 'ready', version: '2' }, false)).toEqual({ kind: 'ready', version: '2' })
  // A disabled updater hides even a downloaded update.
  expect(of({ kind: 'ready', version: '2' }, true, false)).toBeNull()
  expect(of(loading, false)).toBeNull()
  expect(of(loading, true)).toEqual({ kind: 'downloading', percent: 4 })
  expect(of({ kind: 'upToDate', version: '1' }, true)).toBeNull()
})
