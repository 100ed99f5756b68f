import { size } from '../../shared/design/tokens.ts'

const CARD = size['card-width']
export const GAP = size['card-gap']
const FOOTER = size['card-footer']
export const LIST_ROW = size['list-row']
/** Room at both sides of the cards, in px. */
export const MARGIN = 32

/** As many cards in a row as bring each nearest to its own width; whole pixels keep the texts sharp. */
export function cardGrid(width: number) {
  const room = Math.max(0, width - 2 * MARGIN)
  const widthOf = (columns: number) => Math.floor((room - GAP * (columns - 1)) / columns)
  const fewer = Math.max(1, Math.floor((room + GAP) / (CARD + GAP)))
  const columns = CARD - widthOf(fewer + 1) < widthOf(fewer) - CARD ? fewer + 1 : fewer
  const cardWidth = widthOf(columns)
  const pictureHeight = Math.round((cardWidth - 4) * 0.75)
  return { columns, cardWidth, pictureHeight, rowHeight: 2 + pictureHeight + FOOTER + GAP }
}

/** How the items of a list lie: cards in rows, or full rows one below the other. All in px. */
export interface ItemGrid {
  columns: number
  /** From one item's left edge to the next one's, and the item's own width. */
  step: number
  width: number
  rowHeight: number
  height: number
  /** Room before the first item. */
  left: number
  top: number
}

export interface Box {
  left: number
  top: number
  right: number
  bottom: number
}

/** The indices of the items that a box touches, also of those that aren't drawn. */
export function itemsInBox(grid: ItemGrid, count: number, box: Box): number[] {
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
