/*
 * Renders a 3 × 3 grid of radio buttons in which the user picks how the children of an auto layout
 * are aligned. A click or a key gives a column and a row, alignmentOfCell turns these into an
 * alignment for the current direction, and the result goes to the parent through onChange. The
 * same function decides which cells are selected and how they are labelled, so these can't
 * disagree. The chosen alignment stays with the parent; the component itself only stores the
 * hovered cell, for the preview.
 */
import { type ComponentProps, type KeyboardEvent, useState } from 'react'
import { useT } from '../../boot/locale.ts'
import { cx } from '../cx.ts'
import './AlignmentMatrix.css'

const POSITIONS = ['MIN', 'CENTER', 'MAX'] as const
type Position = (typeof POSITIONS)[number]

export interface Alignment {
  /** Alignment of the children in the direction of the auto layout. */
  primary: Position | 'SPACE_BETWEEN'
  /** Alignment of the children at a right angle to the direction of the auto layout. */
  counter: Position
}
/**
 * Accepts each string, while editors still suggest 'horizontal'. Each value other than
 * 'horizontal' is handled as vertical.
 */
type Direction = 'horizontal' | (string & {})

/** Returns the alignment that the user chooses by clicking a cell of the 3 × 3 matrix. */
export function alignmentOfCell(
  direction: Direction,
  col: number,
  row: number,
  currentPrimary: Alignment['primary'],
): Alignment {
  // The direction decides which axis of the grid is the primary one. The top right cell (col 2,
  // row 0) gives primary MAX and counter MIN in a horizontal layout, but primary MIN and counter
  // MAX in a vertical one. SPACE_BETWEEN survives the choice of a cell, so only the counter
  // alignment changes then.
  const [along, across] = direction === 'horizontal' ? [col, row] : [row, col]
  return {
    primary: currentPrimary === 'SPACE_BETWEEN' ? currentPrimary : (POSITIONS[along] ?? 'MIN'),
    counter: POSITIONS[across] ?? 'MIN',
  }
}

/**
 * With SPACE_BETWEEN, three cells are selected at once, because alignmentOfCell ignores the
 * position along the primary axis. In a horizontal layout with counter CENTER, these are all cells
 * of row 1.
 */
export function isCellSelected(direction: Direction, col: number, row: number, value: Alignment): boolean {
  const cell = alignmentOfCell(direction, col, row, value.primary)
  return cell.primary === value.primary && cell.counter === value.counter
}

export interface AlignmentMatrixProps extends Omit<ComponentProps<'div'>, 'onChange'> {
  direction: Direction
  value: Alignment
  onChange: (value: Alignment) => void
  disabled?: boolean
  label?: string
  onToggleAutoGap?: () => void
  onToggleBaseline?: () => void
}

const VERTICAL = { MIN: 'top', CENTER: 'center', MAX: 'bottom', SPACE_BETWEEN: 'spaced' }
const HORIZONTAL = { MIN: 'left', CENTER: 'center', MAX: 'right', SPACE_BETWEEN: 'spaced' }

/**
 * Puts the vertical word first and omits it if it is "center": a horizontal layout with primary
 * MIN gives "Align left" for counter CENTER and "Align bottom left" for counter MAX. The results
 * are also the keys passed to t, so a changed wording needs matching translations.
 */
function cellLabel(direction: Direction, { primary, counter }: Alignment): string {
  const [v, h] = direction === 'horizontal' ? [counter, primary] : [primary, counter]
  return `Align ${v === 'CENTER' ? '' : `${VERTICAL[v]} `}${HORIZONTAL[h]}`
}

export function AlignmentMatrix({
  direction,
  value,
  onChange,
  disabled = false,
  label,
  onToggleAutoGap,
  onToggleBaseline,
  className,
  ...rest
}: AlignmentMatrixProps) {
  const t = useT()
  const [hovered, setHovered] = useState<{ col: number; row: number } | null>(null)
  const spaced = value.primary === 'SPACE_BETWEEN'
  const horizontal = direction === 'horizontal'
  // Three cells are selected with SPACE_BETWEEN, but only one may be the tab stop, so the first
  // cell of the line is used.
  const along = value.primary === 'SPACE_BETWEEN' ? 0 : POSITIONS.indexOf(value.primary)
  const across = POSITIONS.indexOf(value.counter)
  const stop = horizontal ? { col: along, row: across } : { col: across, row: along }
  const choose = (col: number, row: number) => onChange(alignmentOfCell(direction, col, row, value.primary))

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // Cells carry their index, so 5 means col 2, row 1. A target without data-cell gives NaN and
    // is ignored.
    const at = Number((event.target as HTMLElement).dataset.cell)
    if (event.metaKey || event.ctrlKey || event.altKey || Number.isNaN(at)) return
    const [col, row] = [at % 3, Math.floor(at / 3)]
    // Only single characters are made lower case, so that W also works with Shift or Caps Lock and
    // names such as ArrowLeft still match.
    const key = event.key.length === 1 ? event.key.toLowerCase() : event.key
    if (key === 'x' || key === 'b') {
      const toggle = key === 'x' ? onToggleAutoGap : onToggleBaseline
      // Without a handler, the key isn't consumed and continues to the parent elements.
      if (!toggle) return
      event.preventDefault()
      event.stopPropagation()
      return toggle()
    }
    const moves: Record<string, readonly [number, number]> = {
      ArrowLeft: [col - 1, row],
      ArrowRight: [col + 1, row],
      ArrowUp: [col, row - 1],
      ArrowDown: [col, row + 1],
      w: [col, 0],
      a: [0, row],
      s: [col, 2],
      d: [2, row],
    }
    const target = moves[key]
    if (!target) return
    event.preventDefault()
    event.stopPropagation()
    // Keeps the target in the grid: ArrowLeft in column 0 asks for -1 and stays at 0. onChange is
    // still called then, with the alignment of the same cell.
    const [nextCol, nextRow] = target.map((index) => Math.min(2, Math.max(0, index))) as [number, number]
    choose(nextCol, nextRow)
    event.currentTarget.querySelector<HTMLElement>(`[data-cell="${nextRow * 3 + nextCol}"]`)?.focus()
  }
  return (
    <div
      data-ds="AlignmentMatrix"
      data-disabled={disabled ? '' : undefined}
      role="radiogroup"
      aria-label={label ?? t('Alignment')}
      className={cx('ds-matrix', className)}
      onPointerLeave={() => setHovered(null)}
      onKeyDown={onKeyDown}
      {...rest}
    >
      {Array.from({ length: 9 }, (_, index) => {
        const [col, row] = [index % 3, Math.floor(index / 3)]
        const selected = isCellSelected(direction, col, row, value)
        // With SPACE_BETWEEN, a click would select the whole line, so the preview covers the line
        // and not only the hovered cell.
        const inLine = hovered && (horizontal ? hovered.row === row : hovered.col === col)
        const under = hovered?.col === col && hovered.row === row
        return (
          <button
            key={index}
            type="button"
            role="radio"
            data-cell={index}
            data-preview={!selected && (spaced ? inLine : under) ? '' : undefined}
            aria-checked={selected}
            aria-label={t(cellLabel(direction, alignmentOfCell(direction, col, row, value.primary)))}
            tabIndex={stop.col === col && stop.row === row ? 0 : -1}
            disabled={disabled}
            onPointerEnter={() => setHovered({ col, row })}
            onClick={() => choose(col, row)}
            onDoubleClick={onToggleAutoGap}
          >
            <AlignmentIcon horizontal={horizontal} col={col} row={row} spaced={spaced} />
          </button>
        )
      })}
    </div>
  )
}

const BAR_LENGTHS = [6, 10, 4]
const BAR_POSITIONS = [3.5, 8, 12.5]

/** The icon in a cell of the matrix: three bars, aligned as the cell would align the children of an auto layout. */
function AlignmentIcon({
  horizontal,
  col,
  row,
  spaced,
}: {
  horizontal: boolean
  col: number
  row: number
  spaced: boolean
}) {
  const counter = POSITIONS[horizontal ? row : col]
  // A spaced cell draws only its own bar, in the middle of the icon, so the three cells of a line
  // together show the three bars spread out.
  const bars = spaced ? [horizontal ? col : row] : [0, 1, 2]
  const lines = bars.map((bar) => {
    const length = BAR_LENGTHS[bar] ?? 0
    const along = spaced ? 8 : (BAR_POSITIONS[bar] ?? 8)
    // Bars lie between 3 and 13 on this axis. For MAX, the bar of length 6 starts at 13 - 6 = 7;
    // its path runs from 8 to 12, and the round ends extend it to 7 and 13.
    const across = counter === 'MIN' ? 3 : counter === 'MAX' ? 13 - length : 8 - length / 2
    // draw the line 2 pixels shorter, because its round ends add 1 pixel on each side
    return horizontal ? `M${along} ${across + 1}v${length - 2}` : `M${across + 1} ${along}h${length - 2}`
  })
  return (
    <svg width={16} height={16} aria-hidden>
      <path d={lines.join('')} stroke="currentColor" strokeWidth={2} strokeLinecap="round" />
    </svg>
  )
}
