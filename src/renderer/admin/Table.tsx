import {
  type ComponentProps,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  useCallback,
  useContext,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { intlLocale, t } from '../../shared/i18n/index.ts'
import {
  Avatar,
  Checkbox,
  Icon,
  MenuButton,
  type MenuEntry,
  MIXED,
  type SortState,
  sortAfterClick,
  VirtualList,
} from '../design/index.ts'
import { AdminContext } from './admin-state.ts'
import { nameOf } from './labels.ts'

export interface TableColumn<Row> {
  id: string
  /** Translated heading. Empty for columns that contain only menus or buttons. */
  label: string
  /** In pixels, or a CSS grid track size. Columns without a width share the remaining space. */
  width?: number | string
  /** Compares two rows for ascending order. Without it, the table can't be sorted by this column. */
  compare?: (a: Row, b: Row) => number
  align?: 'end'
  render: (row: Row) => ReactNode
}

interface TableProps<Row> {
  label: string
  rows: readonly Row[]
  columns: readonly TableColumn<Row>[]
  rowKey: (row: Row) => string
  /** Keys of the selected rows. Rows can be selected only if `onSelectionChange` is set, too. */
  selection?: ReadonlySet<string>
  onSelectionChange?: (keys: Set<string>) => void
  onRowClick?: (row: Row) => void
  muted?: (row: Row) => boolean
  initialSort?: SortState
  empty?: string
}

/** Height of a row in pixels, enough for two lines of text. */
const ROW_HEIGHT = 44

let collator = { locale: '', compare: (_a: string, _b: string): number => 0 }
/**
 * Creates a comparison of rows by a text, in the alphabetical order of the page's language. Rows without the text come
 * last.
 */
export const compareByText =
  <Row,>(textOf: (row: Row) => string | null | undefined) =>
  (a: Row, b: Row): number => {
    // creating a collator is slow, so it is created once and not for each of thousands of comparisons
    const locale = intlLocale()
    if (collator.locale !== locale)
      collator = { locale, compare: new Intl.Collator(locale, { numeric: true }).compare }
    const [left, right] = [textOf(a), textOf(b)]
    return Number(!left) - Number(!right) || collator.compare(left ?? '', right ?? '')
  }
export const compareByNumber =
  <Row,>(numberOf: (row: Row) => number | null | undefined) =>
  (a: Row, b: Row): number =>
    (numberOf(a) ?? -1) - (numberOf(b) ?? -1)

/** Returns the minimum width of a column in pixels. A flexible column needs at least 80, enough for a short word. */
const minColumnWidth = (width: number | string | undefined): number =>
  typeof width === 'number' ? width : Math.max(80, Number(/^minmax\((\d+)px/.exec(width ?? '')?.[1] ?? 0))
const GAP = 16

/** Elements in a row that handle clicks themselves, so that clicking them doesn't open the row. */
const CONTROLS_SELECTOR = 'button, label, input, a, [role="menu"]'

interface TableRowProps extends ComponentProps<'div'> {
  isActive: boolean
}

/**
 * A row of a table. The Tab key reaches only the active row and its controls, so that it doesn't stop at every button
 * of a long list.
 */
function TableRow({ isActive, ...props }: TableRowProps) {
  const row = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    for (const control of row.current?.querySelectorAll<HTMLElement>('button, input, a') ?? [])
      control.tabIndex = isActive ? 0 : -1
  })
  return <div ref={row} role="row" tabIndex={isActive ? 0 : -1} className="admin-row" {...props} />
}

/**
 * The table for all lists in the console. It is as high as its rows if there is enough space, and renders only the rows
 * that are visible.
 */
export function Table<Row>(props: TableProps<Row>) {
  const { label, rows, columns, rowKey, selection, onSelectionChange, onRowClick, muted } = props
  const failure = useContext(AdminContext)?.failure
  const [sort, setSort] = useState<SortState | undefined>(props.initialSort)
  const [active, setActive] = useState(0)
  const [wanted, setWanted] = useState<{ index: number }>()
  const root = useRef<HTMLDivElement>(null)
  const compare = columns.find(({ id }) => id === sort?.column)?.compare
  const down = sort?.direction === 'descending'
  const order = compare && sort?.column
  const shown = useMemo(() => {
    if (!compare) return rows
    const sorted = rows.toSorted(compare)
    return down ? sorted.reverse() : sorted
  }, [rows, order, down])

  const chooses = selection !== undefined && onSelectionChange !== undefined
  const tracks = columns.map(({ width }) =>
    typeof width === 'number' ? `${width}px` : (width ?? 'minmax(0, 1fr)'),
  )
  const gridTemplateColumns = [...(chooses ? ['24px'] : []), ...tracks].join(' ')
  // in a narrow window the table scrolls sideways, so that its buttons aren't cut off
  const minWidth = columns.reduce((sum, { width }) => sum + minColumnWidth(width) + GAP, chooses ? 40 : 0)
  const chosen = chooses ? rows.reduce((count, row) => count + Number(selection.has(rowKey(row))), 0) : 0

  const renderRow = useCallback(
    (index: number) => {
      const row = shown[index]
      if (row === undefined) return null
      const key = rowKey(row)
      const choose = () => {
        const next = new Set(selection)
        if (!next.delete(key)) next.add(key)
        onSelectionChange?.(next)
      }
      const open = (event: MouseEvent<HTMLElement>) => {
        if (!(event.target as Element).closest(CONTROLS_SELECTOR)) onRowClick?.(row)
      }
      return (
        <TableRow
          isActive={index === Math.min(active, shown.length - 1)}
          aria-rowindex={index + 2}
          aria-selected={chooses ? selection.has(key) : undefined}
          data-muted={muted?.(row) ? '' : undefined}
          data-opens={onRowClick ? '' : undefined}
          data-row={index}
          style={{ gridTemplateColumns }}
          onFocus={() => setActive(index)}
          onClick={onRowClick && open}
          onKeyDown={(event) => {
            if (event.target !== event.currentTarget) return
            if (event.key === 'Enter' && onRowClick) onRowClick(row)
            else if (event.key === ' ' && chooses) choose()
            else return
            event.preventDefault()
          }}
        >
          {chooses && (
            <div role="gridcell">
              <Checkbox label={t('Select')} hideLabel checked={selection.has(key)} onChange={choose} />
            </div>
          )}
          {columns.map((column) => (
            <div key={column.id} role="gridcell" data-align={column.align} className="admin-cell">
              {column.render(row)}
            </div>
          ))}
        </TableRow>
      )
    },
    [shown, columns, selection, onSelectionChange, onRowClick, muted, active],
  )

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (!(event.target as Element).matches('.admin-row')) return
    const last = shown.length - 1
    const page = Math.max(1, Math.floor((root.current?.clientHeight ?? ROW_HEIGHT) / ROW_HEIGHT) - 2)
    const steps: Record<string, number> = { ArrowDown: 1, ArrowUp: -1, PageDown: page, PageUp: -page }
    const next =
      event.key === 'Home' ? 0 : event.key === 'End' ? last : active + (steps[event.key] ?? Number.NaN)
    if (Number.isNaN(next)) return
    event.preventDefault()
    const index = Math.min(last, Math.max(0, next))
    setActive(index)
    setWanted({ index })
    // wait for the next frame, because the row may not be rendered yet
    requestAnimationFrame(() => root.current?.querySelector<HTMLElement>(`[data-row="${index}"]`)?.focus())
  }

  return (
    <div
      ref={root}
      role="grid"
      aria-label={label}
      aria-rowcount={rows.length + 1}
      aria-multiselectable={chooses || undefined}
      className="admin-table"
      onKeyDown={onKeyDown}
    >
      <div role="row" className="admin-table-head" style={{ gridTemplateColumns, minWidth }}>
        {chooses && (
          <div role="columnheader">
            <Checkbox
              label={t('Select all')}
              hideLabel
              disabled={rows.length === 0}
              checked={chosen > 0 && (chosen === rows.length || MIXED)}
              onChange={(on) => onSelectionChange(new Set(on ? rows.map(rowKey) : []))}
            />
          </div>
        )}
        {columns.map((column) => {
          const direction = sort?.column === column.id ? sort.direction : undefined
          return (
            <div
              key={column.id}
              role="columnheader"
              aria-sort={column.compare && (direction ?? 'none')}
              data-align={column.align}
              className="admin-cell"
            >
              {column.compare ? (
                <button type="button" onClick={() => setSort(sortAfterClick(sort, column.id))}>
                  {column.label}
                  {direction && <Icon name={direction === 'ascending' ? '16.arrow.up' : '16.arrow.down'} />}
                </button>
              ) : (
                column.label || <span className="admin-hidden">{t('Actions')}</span>
              )}
            </div>
          )
        })}
      </div>
      {rows.length === 0 ? (
        <p className="admin-table-empty">{!failure && (props.empty ?? t('Nothing to show'))}</p>
      ) : (
        <div
          role="presentation"
          className="admin-table-rows"
          style={{ height: rows.length * ROW_HEIGHT, minWidth }}
        >
          <VirtualList
            role="rowgroup"
            count={rows.length}
            rowHeight={ROW_HEIGHT}
            renderRow={renderRow}
            scrollToIndex={wanted}
          />
        </div>
      )}
    </div>
  )
}

interface PersonCellProps {
  person: { name: string | null; email: string; picture?: string | null }
  badge?: ReactNode
}

/** Shows a person with picture, name and email address in a table cell. */
export function PersonCell({ person, badge }: PersonCellProps) {
  return (
    <span className="admin-who">
      <Avatar name={nameOf(person)} src={person.picture} />
      <span>
        <span>
          <b>{nameOf(person)}</b>
          {badge}
        </span>
        {person.name && <small>{person.email}</small>}
      </span>
    </span>
  )
}

interface RowMenuProps {
  label: string
  /**
   * The menu's entries, or a function that creates them when the menu opens. A function saves creating the menus of
   * thousands of rows.
   */
  entries: readonly MenuEntry[] | (() => readonly MenuEntry[])
  onSelect: (id: string) => void
}

export const RowMenu = ({ label, entries, onSelect }: RowMenuProps) => (
  <MenuButton label={label} entries={entries} align="end" className="admin-row-menu" onSelect={onSelect}>
    <Icon name="24.more" />
  </MenuButton>
)
