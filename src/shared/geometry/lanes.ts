import type { Box } from './matrix.ts'

export type Axis = 'x' | 'y'

/**
 * Layers that move together when the spacing along an axis changes: a single layer, or a whole column or row of a grid.
 */
export interface Lane<Item> {
  start: number
  end: number
  items: Item[]
}

/** Positions that differ by less than this count as equal. */
const TOLERANCE = 0.01

const startOf = ({ box }: { box: Box }, axis: Axis) => (axis === 'x' ? box.x : box.y)
const endOf = ({ box }: { box: Box }, axis: Axis) => (axis === 'x' ? box.x + box.width : box.y + box.height)

/** Sorts layers by their start position. Layers with the same start position keep their order. */
export const sortAlongAxis = <Item extends { box: Box }>(items: readonly Item[], axis: Axis): Item[] =>
  items.toSorted((a, b) => startOf(a, axis) - startOf(b, axis))

const SIDES = [0, 0.5, 1] as const

/** Whether all layers are aligned at their first edges, their centres or their last edges. */
const areAligned = (items: readonly { box: Box }[], axis: Axis) =>
  SIDES.some((side) => {
    const places = items.map((item) => startOf(item, axis) * (1 - side) + endOf(item, axis) * side)
    return places.every((place) => Math.abs(place - places[0]!) <= TOLERANCE)
  })

/**
 * Groups layers into lanes. Layers share a lane if they are aligned along this axis and don't overlap along the other
 * one.
 */
export function groupIntoLanes<Item extends { box: Box }>(items: readonly Item[], axis: Axis): Lane<Item>[] {
  const lanes: Lane<Item>[] = []
  for (const item of sortAlongAxis(items, axis)) {
    const [start, end] = [startOf(item, axis), endOf(item, axis)]
    const lane = lanes.at(-1)
    if (lane && (start <= lane.start + TOLERANCE || end <= lane.end + TOLERANCE)) {
      lane.end = Math.max(lane.end, end)
      lane.items.push(item)
    } else lanes.push({ start, end, items: [item] })
  }
  const other = axis === 'x' ? 'y' : 'x'
  return lanes.flatMap((lane) => {
    const areApart = sortAlongAxis(lane.items, other).every((item, at, all) => {
      const before = all[at - 1]
      return !before || startOf(item, other) >= endOf(before, other) - TOLERANCE
    })
    if (areApart && areAligned(lane.items, axis)) return [lane]
    return lane.items.map((item) => ({ start: startOf(item, axis), end: endOf(item, axis), items: [item] }))
  })
}
