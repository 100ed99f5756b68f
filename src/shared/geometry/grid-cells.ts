import type { EngineNodeChange } from '../schema/index.ts'
import { type GridAxis, MAX_GRID_TRACKS, tracksOf } from './grid-tracks.ts'
import { sizingOf } from './sizing.ts'

/** The cells that a child of a grid occupies: its first column and row, and how many columns and rows it spans. */
export interface Place {
  column: number
  row: number
  columns: number
  rows: number
}

/** The cells that are set in a child's own fields. `assignCells` adapts them to the grid. */
export interface RequestedCells {
  /** The index of the column to which the child is anchored, or -1 if there is none. */
  column: number
  row: number
  columns: number
  rows: number
}

/**
 * Returns the cells for each child. Rows are added as needed. Children that extend beyond the last column are cut off.
 * With `shouldReflow`, each child gets the next free cells, and the child's `column` and `row` are ignored.
 */
export function assignCells(
  items: readonly RequestedCells[],
  columnCount: number,
  shouldReflow: boolean,
): Place[] {
  const width = Math.max(1, columnCount)
  if (!shouldReflow) {
    return items.map((item) => {
      const column = Math.min(width - 1, Math.max(0, item.column))
      const row = Math.max(0, item.row)
      return { column, row, columns: Math.min(item.columns, width - column), rows: item.rows }
    })
  }
  const taken: boolean[][] = []
  let row = 0
  let column = 0
  return items.map((item) => {
    const across = Math.min(item.columns, width)
    while (column + across > width || !areCellsFree(taken, row, column, item.rows, across)) {
      column++
      if (column + across <= width) continue
      column = 0
      row++
    }
    for (let r = row; r < row + item.rows; r++) {
      taken[r] ??= []
      for (let c = column; c < column + across; c++) taken[r][c] = true
    }
    const place = { column, row, columns: across, rows: item.rows }
    column += across
    return place
  })
}

function areCellsFree(
  taken: boolean[][],
  row: number,
  column: number,
  rowSpan: number,
  columnSpan: number,
): boolean {
  for (let r = row; r < row + rowSpan; r++)
    for (let c = column; c < column + columnSpan; c++) if (taken[r]?.[c]) return false
  return true
}

export interface GridCellLayout {
  /** The cells of each child, in the order of the children. */
  places: readonly Place[]
  /**
   * Whether each column and row contains only children that fill it. Such columns and rows share the space that the
   * others leave. Automatically added rows are included.
   */
  open: Readonly<Record<GridAxis, readonly boolean[]>>
  /** The number of rows up to the last one with a child. */
  usedRows: number
}

/**
 * Returns which cells the children of a grid occupy. This depends only on the fields in `GRID_CELL_FIELDS` of each
 * child.
 */
export function assignGridCells(
  grid: EngineNodeChange,
  children: readonly EngineNodeChange[],
): GridCellLayout {
  const [columns, rows] = [tracksOf(grid, 'columns'), tracksOf(grid, 'rows')]
  const wanted = children.map((cell) => ({
    column: columns.findIndex(({ id }) => id === cell.gridColumnAnchor),
    row: rows.findIndex(({ id }) => id === cell.gridRowAnchor),
    columns: Math.max(1, cell.gridColumnSpan ?? 1),
    rows: Math.min(Math.max(rows.length, MAX_GRID_TRACKS), Math.max(1, cell.gridRowSpan ?? 1)),
  }))
  const places = assignCells(wanted, columns.length, grid.gridReflowEnabled ?? false)
  const open = { columns: columns.map(() => true), rows: rows.map(() => true) }
  places.forEach((place, i) => {
    const hold = (axis: GridAxis, from: number, span: number) => {
      const fills = sizingOf(children[i], grid, axis === 'columns' ? 'x' : 'y') === 'FILL'
      for (let at = from; at < from + span; at++) open[axis][at] = fills && (open[axis][at] ?? true)
    }
    hold('columns', place.column, place.columns)
    hold('rows', place.row, place.rows)
  })
  const usedRows = places.reduce((used, { row, rows: span }) => Math.max(used, row + span), 0)
  return { places, open, usedRows }
}

export const GRID_CELL_FIELDS = [
  'gridColumnAnchor',
  'gridRowAnchor',
  'gridColumnSpan',
  'gridRowSpan',
  'stackChildPrimaryGrow',
  'stackChildAlignSelf',
  'stackPositioning',
] as const
