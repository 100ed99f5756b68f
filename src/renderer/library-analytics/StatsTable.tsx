/*
 * Renders the sortable tables of the analytics dialog: one for assets, whose rows can be opened,
 * and one for the modes of variable collections. Both wrap the same generic table, which keeps the
 * sort order and the number of visible rows in its own state and takes headings and cell values
 * from column definitions. A click on a heading changes that state, and the next render sorts all
 * rows before cutting them to the visible number. The asset table gets its rows from the caller,
 * while the mode table loads its own.
 */
import { useState } from 'react'
import type { LibraryAssetFigures, LibraryMode } from '../../shared/cloud/analytics-routes.ts'
import type { AssetType } from '../../shared/library-usage/usage.ts'
import { Button, useT } from '../design/index.ts'
import { useLoadedData } from '../load-and-run.ts'
import type { FiguresStore } from './context.ts'
import { LoadingOrError } from './parts.tsx'
import { COLUMNS, type Column, type Direction, formatCount, MODE_COLUMNS, sortRows } from './usage-figures.ts'

/** Number of rows to render at first. A button shows more. */
const FIRST_ROWS = 100

interface SortHeaderProps {
  label: string
  numeric: boolean
  active: boolean
  direction: Direction
  onSort: () => void
}

function SortHeader({ label, numeric, active, direction, onSort }: SortHeaderProps) {
  // Only the sorted column reports a direction to screen readers. The others say "none", which
  // still marks them as sortable.
  const sort = !active ? 'none' : direction === 'asc' ? 'ascending' : 'descending'
  return (
    <th scope="col" aria-sort={sort} data-numeric={numeric ? '' : undefined}>
      <button type="button" onClick={onSort}>
        {label}
        {active && (direction === 'asc' ? ' ↑' : ' ↓')}
      </button>
    </th>
  )
}

/**
 * `first` is the id of the column sorted at the start, and `rowKey` must be unique within the
 * table because React uses it as the key. Without `onOpen`, rows take neither focus nor clicks.
 */
interface SortedTableProps<Row> {
  label: string
  columns: readonly Column<Row>[]
  rows: readonly Row[]
  first: string
  rowKey: (row: Row) => string
  rowName: (row: Row) => string
  empty: string
  onOpen?: (row: Row) => void
}

function SortableTable<Row>({ columns, rows, rowKey, rowName, onOpen, ...props }: SortedTableProps<Row>) {
  const t = useT()
  // The first sort is descending, so `first` should name a numeric column if the largest values
  // are to come first. Both callers below do this.
  const [sort, setSort] = useState({ column: props.first, direction: 'desc' as Direction })
  // Grows from 100 to 1,100, then 2,100 and so on. Sorting by another column doesn't reset it.
  const [most, setMost] = useState(FIRST_ROWS)
  // The chosen column can disappear when `columns` change, for example "collection" when variables
  // give way to styles in the same table. The first column then takes over, so `columns` must not
  // be empty.
  const by = columns.find(({ id }) => id === sort.column) ?? columns[0]!
  /**
   * Sorts the table by a column, or reverses the order if it is already sorted by this column. Numbers start with the
   * largest and texts with A, because users usually look for these first.
   */
  const sortByColumn = ({ id, numeric }: Column<Row>) =>
    setSort(
      id === sort.column
        ? { column: id, direction: sort.direction === 'asc' ? 'desc' : 'asc' }
        : { column: id, direction: numeric ? 'desc' : 'asc' },
    )
  // This return has to stay below the `useState` calls, since React needs the same hooks in each
  // render.
  if (rows.length === 0) return <p className="figures-nothing">{props.empty}</p>
  return (
    <>
      <table className="figures-table" aria-label={props.label}>
        <thead>
          <tr>
            {columns.map((column) => (
              <SortHeader
                key={column.id}
                label={t(column.label)}
                numeric={column.numeric}
                active={column === by}
                direction={sort.direction}
                onSort={() => sortByColumn(column)}
              />
            ))}
          </tr>
        </thead>
        <tbody>
          {sortRows(rows, by, sort.direction, rowName)
            .slice(0, most)
            .map((row) => (
              <tr
                key={rowKey(row)}
                tabIndex={onOpen && 0}
                onClick={onOpen && (() => onOpen(row))}
                onKeyDown={(event) => {
                  // A table row doesn't react to Enter by itself as a button does, so the key is
                  // handled here to match the click.
                  if (event.key !== 'Enter' || !onOpen) return
                  event.preventDefault()
                  onOpen(row)
                }}
              >
                {columns.map(({ id, numeric, value }) => {
                  // Columns return raw numbers, so that sorting compares values and not formatted
                  // text. They are formatted only here.
                  const shown = value(row)
                  return (
                    <td key={id} data-numeric={numeric ? '' : undefined}>
                      {typeof shown === 'number' ? formatCount(shown) : shown}
                    </td>
                  )
                })}
              </tr>
            ))}
        </tbody>
      </table>
      {rows.length > most && (
        <Button onClick={() => setMost(most + 10 * FIRST_ROWS)}>{t('Show more')}</Button>
      )}
    </>
  )
}

interface StatsTableProps {
  type: AssetType
  rows: readonly LibraryAssetFigures[]
  onOpen: (asset: LibraryAssetFigures) => void
}

/**
 * Sorting starts with "inserts", an id that the columns of all three asset types contain.
 */
export function AssetUsageTable({ type, rows, onOpen }: StatsTableProps) {
  const t = useT()
  return (
    <SortableTable
      label={t('Usage by asset')}
      columns={COLUMNS[type]}
      rows={rows}
      first="inserts"
      rowKey={({ key }) => key}
      rowName={({ name }) => name}
      empty={t('Nothing to show')}
      onOpen={onOpen}
    />
  )
}

interface ModesTableProps {
  analytics: FiguresStore['analytics']
  library: string
  /** Key of the variable collection whose modes are shown, or an empty string for all collections. */
  collection: string
}

export function ModeUsageTable({
  analytics,
  library: libraryKey,
  collection: shownCollectionKey,
}: ModesTableProps) {
  const t = useT()
  // An empty collection key becomes `undefined`, which asks for the modes of all collections. The
  // table of the previous collection stays visible until the new one has loaded.
  const { data, error } = useLoadedData(
    () => analytics.modes(libraryKey, shownCollectionKey || undefined),
    [libraryKey, shownCollectionKey],
  )
  if (!data) return <LoadingOrError error={error} />
  // The row key joins collection and mode, so equal mode ids in two collections don't clash.
  return (
    <SortableTable<LibraryMode>
      label={t('Modes')}
      columns={MODE_COLUMNS}
      rows={data}
      first="instances"
      rowKey={({ collectionKey, modeId }) => `${collectionKey}/${modeId}`}
      rowName={({ modeName }) => modeName}
      empty={t('No modes set in files yet')}
    />
  )
}
