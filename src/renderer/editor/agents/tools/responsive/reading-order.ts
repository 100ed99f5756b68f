import type { NodeRecord } from '../../../../../../engine/index.ts'

type Placed = Pick<NodeRecord, 'transform' | 'size'>

export const boxOf = ({ transform, size }: Placed) => ({
  x: transform?.m02 ?? 0,
  y: transform?.m12 ?? 0,
  width: size?.x ?? 0,
  height: size?.y ?? 0,
})

/** Layers as they are read: in rows from the top, each from the left. What half overlaps a row stands in it. */
export function readingOrder<T extends Placed>(layers: readonly T[]): T[] {
  const placed = layers.map((layer) => ({ layer, ...boxOf(layer) })).sort((a, b) => a.y - b.y || a.x - b.x)
  const rows: { top: number; bottom: number; items: typeof placed }[] = []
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
  return rows
    .sort((a, b) => a.top - b.top)
    .flatMap(({ items }) => items.sort((a, b) => a.x - b.x).map(({ layer }) => layer))
}
