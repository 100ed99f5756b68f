import { size } from '../../shared/design/tokens.ts'

const CARD = size['card-width']
const GAP = size['card-gap']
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
  const pictureHeight = Math.round((cardWidth - 4) * 0.625)
  return { columns, cardWidth, pictureHeight, rowHeight: 2 + pictureHeight + FOOTER + GAP }
}
