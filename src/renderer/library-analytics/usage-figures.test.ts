/*
 * Checks the calculations behind the analytics graph and tables with small hand-made data: weeks
 * and line segments, the end of the axis, sorting, and reading variants from CSV.
 */
import { expect, test } from 'vitest'
import type { LibraryAssetFigures } from '../../shared/cloud/analytics-routes.ts'
import { formatCsv } from '../../shared/library-usage/csv.ts'
import { createGraphWeeks, graphSegments } from './graph-weeks.ts'
import { axisMaximum } from './InsertionsGraph.tsx'
import { COLUMNS, sortRows, variantsFromCsv } from './usage-figures.ts'

const series = ['2026-03-01', '2026-03-08', '2026-03-15'].map((week, i) => ({ week, insertions: i + 1 }))

test('the graph continues up to today, marks the incomplete week, and has gaps where data is missing', () => {
  // Weeks missing from the compared series count as 0, but weeks added after the end of the data
  // get null.
  const beside = [{ week: '2026-03-08', insertions: 7 }]
  // The first week ends just as counting starts on 8 March, so it is unavailable. The data ends on
  // a Wednesday, which makes the week of 15 March incomplete.
  const weeks = createGraphWeeks('component', series, beside, '2026-03-18', '2026-03-30', {
    component: '2026-03-08',
  })
  expect(weeks.map(({ week, insertions, compare }) => [week, insertions, compare])).toEqual([
    ['2026-03-01', 1, 0],
    ['2026-03-08', 2, 7],
    ['2026-03-15', 3, 0],
    ['2026-03-22', null, null],
    ['2026-03-29', null, null],
  ])
  const lines = graphSegments(
    weeks,
    ({ insertions }) => insertions,
    (index) => index * 10,
    (value) => value,
  )
  // Five weeks have four gaps between them, but the last two segments touch a week without a value
  // and are left out.
  expect(lines).toEqual([
    { d: 'M0,1L10,2', kind: 'unavailable' },
    { d: 'M10,2L20,3', kind: 'incomplete' },
  ])
  // 21 March 2026 is a Saturday, so the last week is complete.
  const whole = createGraphWeeks('component', series, null, '2026-03-21', '2026-03-21')
  expect(whole.some(({ incomplete, unavailable }) => incomplete || unavailable)).toBe(false)
  // More than 300 weeks lie between these days, so the limit of 60 added weeks applies.
  expect(createGraphWeeks('style', [], null, '2020-01-01', '2026-03-21')).toHaveLength(60)
})

test('the axis ends at a round number that its grid lines divide evenly', () => {
  expect([0, 3, 5, 9, 41, 101, 1999, 12_345].map(axisMaximum)).toEqual([4, 4, 8, 20, 80, 200, 2000, 20_000])
})

test('rows with equal values are sorted by name in both directions', () => {
  const rows = ['b', 'a', 'c'].map((name) => ({
    name,
    insertions: name === 'c' ? 2 : 1,
  })) as LibraryAssetFigures[]
  const by = COLUMNS.component.find(({ id }) => id === 'inserts')!
  const order = (direction: 'asc' | 'desc') =>
    sortRows(rows, by, direction, ({ name }) => name)
      .map(({ name }) => name)
      .join('')
  // Descending order puts "c" first but keeps "a" before "b". Reversing the ascending result would
  // give "cba".
  expect([order('asc'), order('desc')]).toEqual(['abc', 'cab'])
})

test('the variants of a component set are read from the CSV table of components', () => {
  const columns = ['component_key', 'component_name', 'component_set_key', 'insertions']
  // Only the second row qualifies: the others have no set, another set, or the set's own key.
  const rows = [
    ['set', 'Button', '', 9],
    ['a', '=Small', 'set', 4],
    ['b', 'Other', 'another', 4],
    ['set', 'Button', 'set', 9],
  ]
  expect(variantsFromCsv(formatCsv(columns, rows), 'set')).toMatchObject([
    { key: 'a', name: '=Small', componentSetKey: 'set', insertions: 4, instances: 0 },
  ])
})
