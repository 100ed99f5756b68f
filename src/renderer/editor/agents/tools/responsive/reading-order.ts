import type { NodeRecord } from '../../../../../../engine/index.ts'
import { isText } from '../../../../../shared/document/layer-kinds.ts'

type Placed = Pick<NodeRecord, 'transform' | 'size'> & Partial<Pick<NodeRecord, 'type' | 'fontSize'>>
/** Maximum distance between an image and its caption below, in px. */
const MAX_CAPTION_DISTANCE = 60
/** How far a caption may start to the left of the layer that it describes, in px. */
const TOLERANCE = 8

export const boxOf = ({ transform, size }: Placed) => ({
  x: transform?.m02 ?? 0,
  y: transform?.m12 ?? 0,
  width: size?.x ?? 0,
  height: size?.y ?? 0,
})

interface Row<T> {
  top: number
  bottom: number
  items: (ReturnType<typeof boxOf> & { layer: T })[]
}

/** Whether a row consists of captions: each of its texts belongs to the layer above it in the previous row. */
function isCaptionRow(row: Row<Placed>, above: Row<Placed>): boolean {
  if (row.items.length < 2 || row.items.length !== above.items.length) return false
  if (row.top - above.bottom > MAX_CAPTION_DISTANCE) return false
  return row.items.every(({ layer, x }, i) => {
    const over = above.items[i]!
    if (!isText(layer.type) || x < over.x - TOLERANCE || x >= over.x + over.width) return false
    return !isText(over.layer.type) || (layer.fontSize ?? 0) < (over.layer.fontSize ?? 0)
  })
}

/**
 * Returns layers in reading order: row by row, from left to right. The image, name and text of a card stay together. A
 * layer belongs to a row if the two overlap by more than half of the smaller one's height.
 */
export function sortInReadingOrder<T extends Placed>(layers: readonly T[]): T[] {
  const placed = layers.map((layer) => ({ layer, ...boxOf(layer) })).sort((a, b) => a.y - b.y || a.x - b.x)
  const rows: Row<T>[] = []
  for (const item of placed) {
    const bottom = item.y + item.height
    const row = rows.find(
      (each) =>
        Math.min(each.bottom, bottom) - Math.max(each.top, item.y) >
        Math.min(item.height, each.bottom - each.top) / 2,
    )
    if (!row) rows.push({ top: item.y, bottom, items: [item] })
    else {
      row.top = Math.min(row.top, item.y)
      row.bottom = Math.max(row.bottom, bottom)
      row.items.push(item)
    }
  }
  rows.sort((a, b) => a.top - b.top)
  for (const { items } of rows) items.sort((a, b) => a.x - b.x)
  const cards: Row<T>[][] = []
  for (const [i, row] of rows.entries())
    if (i > 0 && isCaptionRow(row, rows[i - 1]!)) cards.at(-1)!.push(row)
    else cards.push([row])
  return cards.flatMap((card) =>
    card[0]!.items.flatMap((_, column) => card.map(({ items }) => items[column]!.layer)),
  )
}
