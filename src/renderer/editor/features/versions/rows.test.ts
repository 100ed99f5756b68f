/*
 * Checks how the version list is turned into rows, how its limit and its filter for one user
 * combine, and how times are written. The rows are reduced to short id strings, so that each
 * expectation shows order, grouping and open state at once.
 */
import { expect, it } from 'vitest'
import { versionTime } from '../../../../shared/i18n/times.ts'
import type { VersionInfo } from '../../source/document-source.ts'
import { buildHistoryRows, type HistoryRow, visibleVersions } from './rows.ts'

/**
 * Builds an untitled autosave unless `rest` overrides those fields.
 */
const version = (id: string, createdAt: number, rest: Partial<VersionInfo> = {}): VersionInfo => ({
  id,
  createdAt,
  kind: 'autosave',
  title: null,
  description: null,
  ...rest,
})
const named = { kind: 'named' as const, title: 'Named' }
const NONE = new Set<string>()
/**
 * A group appears under its own id, with a plus sign if it is open.
 */
const idsOf = (rows: readonly HistoryRow[]) =>
  rows.map((row) => (row.type === 'group' ? `${row.id}${row.open ? '+' : ''}` : row.version.id))

const HISTORY = [
  version('f', 6),
  version('e', 5, named),
  // Saved while the device's clock was fast, so it seems newer than the versions above it.
  version('d', 9),
  version('c', 3),
  version('b', 2),
  version('a', 1, named),
]

it('groups consecutive autosaves, and expands a group that contains the selected one', () => {
  const show = { showAutosaves: true }
  // The lone autosave `f` stays a plain row, while `d`, `c` and `b` form a group named after its
  // first version.
  expect(idsOf(buildHistoryRows(HISTORY, show, NONE, null))).toEqual(['f', 'e', 'group-d', 'a'])
  expect(idsOf(buildHistoryRows(HISTORY, show, NONE, 'c'))).toEqual(['f', 'e', 'group-d+', 'a'])
  // With nothing but autosaves in the list, the group is open without having been selected or
  // expanded.
  expect(idsOf(buildHistoryRows(HISTORY.slice(2, 5), show, NONE, null))).toEqual(['group-d+'])
  expect(idsOf(buildHistoryRows(HISTORY, { showAutosaves: false }, NONE, null))).toEqual(['e', 'a'])
  const ids = visibleVersions(buildHistoryRows(HISTORY, show, new Set(['group-d']), null)).map(({ id }) => id)
  expect(ids).toEqual(['f', 'e', 'd', 'c', 'b', 'a'])
})

it('limits the number of versions before it leaves out those of other people', () => {
  const list = [
    version('mine', 3, { ...named, editors: ['me'] }),
    version('theirs', 2, { ...named, editors: ['you'] }),
    version('old', 1, named),
  ]
  const filter = { showAutosaves: true, onlyYours: 'me' }
  expect(idsOf(buildHistoryRows(list, filter, NONE, null))).toEqual(['mine', 'old'])
  // The limit of 2 cuts off `old` first, then the filter removes `theirs`, so one row is left.
  expect(idsOf(buildHistoryRows(list, filter, NONE, null, 2))).toEqual(['mine'])
})

it('shows the date only if it isn’t today, and the year only if it isn’t this year', () => {
  // Months count from 0, so this is noon on 15 June 2026.
  const now = new Date(2026, 5, 15, 12).getTime()
  // `\s` also matches the narrow no-break space that some ICU versions put before AM.
  expect(versionTime(new Date(2026, 5, 15, 9, 5).getTime(), now)).toMatch(/^9:05\sAM$/)
  expect(versionTime(new Date(2026, 4, 1, 9, 5).getTime(), now)).toMatch(/^May 1, 9:05/)
  expect(versionTime(new Date(2025, 4, 1, 9, 5).getTime(), now)).toMatch(/^May 1, 2025/)
})
