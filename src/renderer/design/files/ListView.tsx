/*
 * Renders the heading row and the item rows of a list with columns. Both turn their `columns` into
 * a grid template with `gridTemplateColumnsOf`, so they line up only if the parent gives them the
 * same columns. A click on a sortable heading just reports the column's id; the parent can compute
 * the next order with `sortAfterClick`, and has to order the rows and pass the new `sort` itself.
 * Rows carry the attributes by which `CollectionView` finds its items, and take their mouse and
 * key handling from `collectionItemHandlers`.
 */
import type { ComponentProps, KeyboardEvent, MouseEvent, ReactNode } from 'react'
import { cx } from '../cx.ts'
import { Icon } from '../icons/Icon.tsx'
import { collectionItemHandlers } from './cards.tsx'
import './files.css'

/**
 * With the widths undefined, 120 and undefined, the template is `minmax(0, 2fr) 120px minmax(0,
 * 1fr)`, so the first column gets twice the share of the third. The minimum of 0 lets a column
 * become narrower than its content.
 */
export interface ListColumn {
  id: string
  label: string
  /**
   * The heading becomes a button only if the header also has `onSort`.
   */
  sortable?: boolean
  align?: 'end'
  /** In pixels, or a CSS grid track size. Columns without a width share the remaining space. */
  width?: number | string
}
export interface SortState {
  column: string
  direction: 'ascending' | 'descending'
}

/**
 * Returns a CSS grid template with the widths of the columns. The header and all rows use it, so that their cells line
 * up.
 */
export const gridTemplateColumnsOf = (columns: readonly ListColumn[]): string =>
  columns
    .map(({ width }, at) =>
      typeof width === 'number' ? `${width}px` : (width ?? `minmax(0, ${at === 0 ? 2 : 1}fr)`),
    )
    .join(' ')

/**
 * Returns the sort order after a click on a column's heading. A new column is sorted in ascending order; another click
 * reverses it.
 */
export const sortAfterClick = (sort: SortState | null | undefined, column: string): SortState => ({
  column,
  direction: sort?.column === column && sort.direction === 'ascending' ? 'descending' : 'ascending',
})

export interface ListHeaderProps extends ComponentProps<'div'> {
  columns: readonly ListColumn[]
  sort?: SortState | null
  onSort?: (column: string) => void
}

export function ListHeader({ columns, sort, onSort, className, style, ...rest }: ListHeaderProps) {
  return (
    <div
      role="row"
      data-ds="ListHeader"
      className={cx('ds-list-header', className)}
      style={{ gridTemplateColumns: gridTemplateColumnsOf(columns), ...style }}
      {...rest}
    >
      {columns.map(({ id, label, sortable, align }) => {
        // Undefined for columns that are not the sorted one, so they have no arrow. Their
        // `aria-sort` is `none` if they are sortable and absent otherwise.
        const direction = sort?.column === id ? sort.direction : undefined
        const arrow = direction && <Icon name={direction === 'ascending' ? '16.arrow.up' : '16.arrow.down'} />
        return (
          <div
            key={id}
            role="columnheader"
            aria-sort={direction ?? (sortable ? 'none' : undefined)}
            data-align={align}
            className="ds-list-cell"
          >
            {sortable && onSort ? (
              <button type="button" onClick={() => onSort(id)}>
                {label}
                {arrow}
              </button>
            ) : (
              <>
                {label}
                {arrow}
              </>
            )}
          </div>
        )
      })}
    </div>
  )
}

/**
 * On a `div`, `onSelect` is the browser's text selection event, so it is left out here and
 * declared anew for selecting the row.
 */
export interface ListRowProps extends Omit<ComponentProps<'div'>, 'onSelect' | 'children'> {
  id: string
  columns: readonly ListColumn[]
  /**
   * Content by column id. A column without an entry gets an empty cell.
   */
  cells: Readonly<Record<string, ReactNode>>
  selected?: boolean
  dropTarget?: boolean
  muted?: boolean
  onOpen?: () => void
  onSelect?: (event: MouseEvent<HTMLElement> | KeyboardEvent<HTMLElement>) => void
  forceHover?: boolean
}

export function ListRow({
  id,
  columns,
  cells,
  selected = false,
  dropTarget = false,
  muted = false,
  onOpen,
  onSelect,
  forceHover = false,
  className,
  style,
  ...rest
}: ListRowProps) {
  // `rest` comes after the handlers, so an `onClick`, `onDoubleClick` or `onKeyDown` from the
  // caller replaces the row's own handler instead of running in addition to it.
  return (
    <div
      role="row"
      data-ds="ListRow"
      data-id={id}
      data-collection-item=""
      data-drop-target={dropTarget ? '' : undefined}
      data-muted={muted ? '' : undefined}
      data-hover={forceHover ? '' : undefined}
      aria-selected={selected}
      tabIndex={0}
      className={cx('ds-list-line', className)}
      style={{ gridTemplateColumns: gridTemplateColumnsOf(columns), ...style }}
      {...collectionItemHandlers({ onSelect, onOpen })}
      {...rest}
    >
      {columns.map((column) => (
        <div key={column.id} role="gridcell" data-align={column.align} className="ds-list-cell">
          {cells[column.id]}
        </div>
      ))}
    </div>
  )
}
