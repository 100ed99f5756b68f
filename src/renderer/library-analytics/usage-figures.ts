/*
 * Defines what the analytics tables show and how figures become text. Column definitions pair a
 * heading with a function that reads the raw value, and `sortRows` uses the same function to order
 * the rows. Other helpers pick the top teams, turn the CSV table of components into asset rows for
 * a set's variants, and format counts, shares and days in the user's locale.
 */
import type { LibraryAssetFigures, LibraryMode, LibraryTeam } from '../../shared/cloud/analytics-routes.ts'
import { intlLocale, t, tp } from '../../shared/i18n/index.ts'
import { parseDay } from '../../shared/library-usage/calendar.ts'
import { parseCsv, unprotectCell } from '../../shared/library-usage/csv.ts'
import type { AssetType, Range } from '../../shared/library-usage/usage.ts'

export type Direction = 'asc' | 'desc'

/**
 * `id` identifies the column in the table's sort state and serves as its React key, so it must be
 * unique within one table.
 */
export interface Column<Row> {
  id: string
  /** The column's heading in English. It is translated when it is shown. */
  label: string
  /**
   * Controls the cell's `data-numeric` attribute and the direction of the first sort. The
   * comparison itself goes by the type of the values.
   */
  numeric: boolean
  value: (row: Row) => string | number
}

const NAME = { id: 'name', label: 'Name', numeric: false, value: (row: LibraryAssetFigures) => row.name }
const USAGE_COLUMNS: readonly Column<LibraryAssetFigures>[] = [
  { id: 'inserts', label: 'Insertions', numeric: true, value: (row) => row.insertions },
  { id: 'detaches', label: 'Detachments', numeric: true, value: (row) => row.detachments },
  { id: 'instances', label: 'Instances', numeric: true, value: (row) => row.instances },
  { id: 'teams', label: 'Teams', numeric: true, value: (row) => row.teamsUsing },
  { id: 'files', label: 'Files', numeric: true, value: (row) => row.filesUsing },
]
/**
 * The name comes first in each list because the table falls back to the first column when the
 * sorted one is missing.
 */
export const COLUMNS: Readonly<Record<AssetType, readonly Column<LibraryAssetFigures>[]>> = {
  component: [NAME, ...USAGE_COLUMNS],
  style: [NAME, ...USAGE_COLUMNS],
  variable: [
    NAME,
    { id: 'collection', label: 'Collection', numeric: false, value: (row) => row.collectionName ?? '' },
    ...USAGE_COLUMNS,
  ],
}
export const MODE_COLUMNS: readonly Column<LibraryMode>[] = [
  { id: 'mode', label: 'Mode', numeric: false, value: (row) => row.modeName },
  { id: 'collection', label: 'Collection', numeric: false, value: (row) => row.collectionName },
  { id: 'instances', label: 'Instances', numeric: true, value: (row) => row.instances },
  { id: 'files', label: 'Files', numeric: true, value: (row) => row.files },
]

export const TYPE_LABEL: Readonly<Record<AssetType, string>> = {
  component: 'Components',
  style: 'Styles',
  variable: 'Variables',
}
export const RANGE_LABEL: Readonly<Record<Range, string>> = {
  30: 'Last 30 days',
  60: 'Last 60 days',
  90: 'Last 90 days',
  365: 'Last year',
}

/** Sorts the rows of a table by one column. Rows with equal values are sorted by name. */
export function sortRows<Row>(
  rows: readonly Row[],
  { value }: Pick<Column<Row>, 'value'>,
  direction: Direction,
  rowName: (row: Row) => string,
): Row[] {
  // With `numeric`, digits inside a text compare as numbers, so "Button 2" comes before "Button
  // 10".
  const compare = new Intl.Collator(intlLocale(), { numeric: true }).compare
  const turn = direction === 'asc' ? 1 : -1
  return rows.toSorted((a, b) => {
    const [left, right] = [value(a), value(b)]
    // Numbers are subtracted. If either value is a text, both are compared as texts.
    const order =
      typeof left === 'number' && typeof right === 'number'
        ? left - right
        : compare(String(left), String(right))
    // `turn` applies only to the column's own order. When that is 0, the name decides, and it runs
    // from A to Z in both directions.
    return order * turn || compare(rowName(a), rowName(b))
  })
}

/** Whether tables list the asset in a separate row. Variants are counted in the row of their component set. */
export const hasOwnRow = (row: LibraryAssetFigures): boolean => !row.componentSetKey

const TOP_TEAM_COUNT = 5

/**
 * Teams without insertions are dropped first, so the result can have fewer than five entries or
 * none. Teams with equal numbers keep their given order.
 */
export const topTeamsOf = (teams: readonly LibraryTeam[]): LibraryTeam[] =>
  teams
    .filter(({ insertions }) => insertions > 0)
    .toSorted((a, b) => b.insertions - a.insertions)
    .slice(0, TOP_TEAM_COUNT)

/**
 * Returns the usage figures of a component set's variants. `csv` is a table of all components in the library, and `set`
 * is the key of the component set.
 */
export function variantsFromCsv(csv: string, set: string): LibraryAssetFigures[] {
  // Each CSV row gives either one asset or an empty array, which `flatMap` removes, so filtering
  // and converting happen in one pass.
  return parseCsv(csv).flatMap((row): LibraryAssetFigures[] => {
    // A missing column reads as an empty text. `unprotectCell` restores names such as "=Small",
    // which the test writes with `formatCsv` and expects back unchanged.
    const cell = (name: string) => unprotectCell(row[name] ?? '')
    // Missing, empty and unreadable numbers all become 0, so no NaN reaches the sorting or the
    // totals.
    const number = (name: string) => Number(row[name]) || 0
    const key = cell('component_key')
    // Skips components outside the set, rows without a key, and the row of the set itself, which
    // would otherwise be listed among its own variants.
    if (cell('component_set_key') !== set || !key || key === set) return []
    return [
      {
        key,
        name: cell('component_name'),
        description: '',
        type: 'component',
        componentSetKey: set,
        componentSetName: cell('component_set_name'),
        instances: number('instances'),
        insertions: number('insertions'),
        detachments: number('detachments'),
        teamsUsing: number('teams_using'),
        filesUsing: number('files_using'),
      },
    ]
  })
}

export const formatCount = (count: number): string => count.toLocaleString(intlLocale())

/**
 * Takes a fraction and rounds it to whole percent: 0.256 becomes 26% in English.
 */
export const formatShare = (share: number): string =>
  share.toLocaleString(intlLocale(), { style: 'percent', maximumFractionDigits: 0 })

/**
 * Formatting in UTC keeps the device's time zone from moving the date to a neighbouring day.
 * `options` come last, so callers can add a year or replace a default.
 */
export const formatShortDay = (day: string, options: Intl.DateTimeFormatOptions = {}): string =>
  new Date(parseDay(day)).toLocaleDateString(intlLocale(), {
    timeZone: 'UTC',
    month: 'short',
    day: 'numeric',
    ...options,
  })

/**
 * `tp` receives the plain count to choose between singular and plural, and the formatted one to
 * insert into the text.
 */
export const insertionsText = (count: number): string =>
  tp(count, '{count} insertion', '{count} insertions', { count: formatCount(count) })
export const detachmentsText = (count: number): string =>
  tp(count, '{count} detachment', '{count} detachments', { count: formatCount(count) })
export const instancesText = (count: number): string =>
  tp(count, '{count} instance', '{count} instances', { count: formatCount(count) })
export const variablesText = (count: number): string =>
  tp(count, '{count} variable', '{count} variables', { count: formatCount(count) })
export const filesText = (count: number): string =>
  tp(count, '{count} file', '{count} files', { count: formatCount(count) })

/** Returns the name of a team. Figures without a team come from drafts and from teams that the user may not see. */
export const teamNameOf = ({ teamId, teamName }: Pick<LibraryTeam, 'teamId' | 'teamName'>): string =>
  teamId === null ? t('Drafts and other teams') : teamName
