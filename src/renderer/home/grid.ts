import { size } from '../../shared/design/tokens.ts'

const CARD = size['card-width']
export const GAP = size['card-gap']
const FOOTER = size['card-footer']
export const LIST_ROW = size['list-row']
/** Space to the left and right of the cards, in px. */
export const MARGIN = 32

/**
 * Computes the number and size of cards per row for a list of this width, in px. Cards are as close as possible to
 * their standard width. Whole pixels keep their text sharp.
 */
export function computeCardGrid(width: number) {
  const room = Math.max(0, width - 2 * MARGIN)
  const widthOf = (columns: number) => Math.floor((room - GAP * (columns - 1)) / columns)
  const fewer = Math.max(1, Math.floor((room + GAP) / (CARD + GAP)))
  const columns = CARD - widthOf(fewer + 1) < widthOf(fewer) - CARD ? fewer + 1 : fewer
  const cardWidth = widthOf(columns)
  const pictureHeight = Math.round((cardWidth - 4) * 0.75)
  return { columns, cardWidth, pictureHeight, rowHeight: 2 + pictureHeight + FOOTER + GAP }
}

/** Positions and sizes of a list's items, in px: either cards in several columns, or rows as wide as the list. */
export interface ItemGrid {
  columns: number
  /** Distance from the left edge of one item to that of the next. */
  step: number
  width: number
  /** Distance from the top of one row to that of the next. */
  rowHeight: number
  height: number
  /** Space to the left of the first item. */
  left: number
  top: number
}

export interface Box {
  left: number
  top: number
  right: number
  bottom: number
}

/**
 * Returns the indices of all items that a selection box touches. This includes items that aren't rendered, because they
 * are outside the visible part.
 */
export function itemIndicesInBox(grid: ItemGrid, count: number, box: Box): number[] {
  const span = (from: number, to: number, step: number, length: number) => {
    const first = Math.max(0, Math.ceil((from - length) / step))
    return { first, last: Math.floor(to / step) }
  }
  const rows = span(box.top - grid.top, box.bottom - grid.top, grid.rowHeight, grid.height)
  const columns = span(box.left - grid.left, box.right - grid.left, grid.step, grid.width)
  const found: number[] = []
  for (let row = rows.first; row <= rows.last; row++)
    for (let column = columns.first; column <= Math.min(columns.last, grid.columns - 1); column++) {
      const index = row * grid.columns + column
      if (index >= count) return found
      found.push(index)
    }
  return found
}
